// The few words about a run that are stored with it and that later turns read back as their working memory.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import type { RunStatus } from '../../../foundation/core-client/core-protocol.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'

const SUMMARY_MAX_CHARS = 200
const TRACE_LABEL_MAX_CHARS = 60
const TRACE_LABELS = 5
const TASK_STAGES: Partial<Record<RunStatus, string>> = { stopped: '暂停', failed: '失败' }

export interface AgentStateSnapshot {
  taskStage: string
  /** These four tell of a plan; a chat turn has none. */
  planSummary: string
  completedSubtasks: string[]
  pendingItems: string[]
  importantConstraints: string[]
  lastTracePhases: string[]
}

export interface RunOutcome {
  reply: string
  trace: TraceEntry[]
  status: RunStatus
}

export function compactPlainText(text: string, maxChars = SUMMARY_MAX_CHARS): string {
  return oneLine(text.replace(/```.*?```/gs, '[代码块]'))
    .slice(0, maxChars)
    .toWellFormed()
}

export function buildAgentStateSnapshot({ reply, trace, status }: RunOutcome) {
  const lastTracePhases = trace
    .map(({ phase, thought }) => phase || thought)
    .filter((label) => /\S/.test(label))
    .slice(-TRACE_LABELS)
    .map((label) => compactPlainText(label, TRACE_LABEL_MAX_CHARS))
  const stateSnapshot: AgentStateSnapshot = {
    taskStage: TASK_STAGES[status] ?? '完成',
    planSummary: '',
    completedSubtasks: [],
    pendingItems: [],
    importantConstraints: [],
    lastTracePhases,
  }
  return { summary: compactPlainText(reply || lastTracePhases.join(' / ')), stateSnapshot }
}
