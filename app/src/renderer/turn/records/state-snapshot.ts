// The few words about a run that are stored with it and that later turns read back as their working memory.

import { oneLine } from '../../../foundation/base/unknown-value.ts'
import type { RunStatus } from '../../../foundation/core-client/core-protocol.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import type { ViewMessageMeta } from '../../sessions/chat-state.ts'
import type { PlanRun } from '../turn-state.ts'

const SUMMARY_MAX_CHARS = 200
const TRACE_LABEL_MAX_CHARS = 60
const TRACE_LABELS = 5
const PLAN_SUMMARY_MAX_CHARS = 160
const TASK_LABEL_MAX_CHARS = 80
const LISTED_TASKS = 8
const LISTED_FAILURES = 5
const TASK_STAGES: Partial<Record<RunStatus, string>> = { stopped: '暂停', failed: '失败' }

/** The run has ended before its answer. */
export const wasCutShort = (status: string | null) =>
  status === 'stopped' || status === 'failed' || status === 'interrupted'

interface AgentStateSnapshot {
  taskStage: string
  /** These four tell of a plan; a chat turn has none. */
  planSummary: string
  completedSubtasks: string[]
  pendingItems: string[]
  importantConstraints: string[]
  lastTracePhases: string[]
  /** The planner run whose copies hold the changes of the turn. */
  planRunId?: string
}

export interface RunOutcome {
  reply: string
  trace: TraceEntry[]
  status: RunStatus
  planRun?: PlanRun
}

/** For a reply that is recovered. Its question has the attachments, whose bytes would go into the ledger with each save. */
export const metaToRecover = ({ attachments: _attachments, ...meta }: ViewMessageMeta = {}): ViewMessageMeta => meta

export function compactPlainText(text: string, maxChars = SUMMARY_MAX_CHARS): string {
  return oneLine(text.replace(/```.*?```/gs, '[代码块]'))
    .slice(0, maxChars)
    .toWellFormed()
}

function planFactsOf({ runId, plan, results }: PlanRun) {
  const { planSummary = '', todos = [], subtasks = [] } = plan ?? {}
  const labelOf = (text: string) => compactPlainText(text, TASK_LABEL_MAX_CHARS)
  const titleOf = (taskId: string) => subtasks.find(({ id }) => id === taskId)?.title || taskId
  const completedSubtasks = results
    .flatMap(({ id, error }) => (error ? [] : labelOf(titleOf(id))))
    .slice(0, LISTED_TASKS)
  const failed = results.flatMap(({ id, error }) => (error ? labelOf(id) : [])).slice(0, LISTED_FAILURES)
  const open = todos.filter((todo) => !completedSubtasks.some((label) => todo.includes(label))).slice(0, LISTED_TASKS)
  return {
    planRunId: runId,
    planSummary: compactPlainText(planSummary, PLAN_SUMMARY_MAX_CHARS),
    completedSubtasks,
    pendingItems: failed.length ? failed : open,
  }
}

export function buildAgentStateSnapshot({ reply, trace, status, planRun }: RunOutcome) {
  const lastTracePhases = trace
    .map(({ phase, thought }) => phase || thought)
    .filter((label) => /\S/.test(label))
    .slice(-TRACE_LABELS)
    .map((label) => compactPlainText(label, TRACE_LABEL_MAX_CHARS))
  const stateSnapshot: AgentStateSnapshot = {
    taskStage: TASK_STAGES[status] ?? (planRun?.results.some(({ error }) => error) ? '验证' : '完成'),
    planSummary: '',
    completedSubtasks: [],
    pendingItems: [],
    importantConstraints: [],
    lastTracePhases,
    ...(planRun && planFactsOf(planRun)),
  }
  const summary = planRun?.plan?.planSummary || planRun?.review?.notes || reply || lastTracePhases.join(' / ')
  return { summary: compactPlainText(summary), stateSnapshot }
}
