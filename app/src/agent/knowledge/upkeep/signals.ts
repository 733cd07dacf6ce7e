// Condenses what a finished run did into plain text, and decides whether it is worth a consolidation. It goes by
// structure only: no words are looked for in a conversation or in a tool's output.

import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import type { AgentLimits } from '../../../foundation/settings/agent-limits-schema.ts'
import type { ApiConfig } from '../../../foundation/settings/model-api-config.ts'
import { factsOf } from '../../catalog/tool-catalog.ts'
import { normalizeAgentToolName } from '../../catalog/tool-names.ts'
import { compactPlainText } from '../../context/recall.ts'
import { traceToolsOf } from '../../turn/turn-delivery.ts'

const MAX_CHANGED_FILES = 14
const MAX_COMMANDS = 10
const MAX_PLAN_STEPS = 12
const MAX_APPLIED_PATHS = 12

/** What a loop hands over when a run has ended. */
export interface FinishedRun {
  result: {
    content: string
    trace?: readonly TraceEntry[]
    runId?: string | null
    readiness?: { ok?: boolean } | null
    plan?: { subtasks: readonly { id: string; title?: string }[] } | null
    review?: { accepted?: boolean; notes?: string } | null
    /** Its changes wait in worktrees for the user's verdict. */
    deferWorktreeCleanup?: boolean
  }
  opts: { sessionId: string; workspacePath: string; model: string; apiConfig: ApiConfig; userText: string }
}

export type KnowledgeSignals = ReturnType<typeof collectKnowledgeSignals>

export function collectKnowledgeSignals({ result, opts }: FinishedRun, limits: AgentLimits) {
  const tools = traceToolsOf(result.trace).filter(({ pending }) => !pending)
  const succeeded = tools
    .map((tool) => ({ ...tool, name: normalizeAgentToolName(tool.name, tool.toolArgs).name.toLowerCase() }))
    .filter(({ failed }) => !failed)
  const written = Map.groupBy(
    succeeded.filter((tool) => factsOf(tool.name).writes && toolPathOf(tool)),
    toolPathOf,
  )
  return {
    userText: compactPlainText(opts.userText, 1400),
    assistantText: compactPlainText(result.content, 1800),
    toolTrace: listed(tools, limits.knowledgeTraceLinesMax, ({ name, argsBrief, summary }) =>
      `- ${name || 'tool'} ${argsBrief ?? ''}`.trimEnd().concat(': ', compactPlainText(summary, 180)),
    ),
    changes: listed([...written], MAX_CHANGED_FILES, ([path, [first]]) => `- ${path} (${first?.name})`),
    execLines: listed(
      succeeded.filter(({ name }) => name === 'host_exec'),
      MAX_COMMANDS,
      ({ name, argsBrief, summary }) => `- ${argsBrief || name} → ${compactPlainText(summary, 140)}`,
    ),
    planSummary: listed(
      result.plan?.subtasks ?? [],
      MAX_PLAN_STEPS,
      ({ id, title }, at) => `${at + 1}. ${compactPlainText(title || id, 120)}`,
    ),
    reviewNotes: compactPlainText(result.review?.notes, 600),
    appliedPaths: '',
    hasForgotten: succeeded.some(({ name }) => name === 'memory_forget'),
  }
}

export const withAppliedPaths = (signals: KnowledgeSignals, paths: readonly string[]): KnowledgeSignals => ({
  ...signals,
  appliedPaths: listed(paths, MAX_APPLIED_PATHS, (path) => path),
})

const listed = <Item>(items: readonly Item[], most: number, lineOf: (item: Item, at: number) => string) =>
  items.slice(0, most).map(lineOf).join('\n')

/** Never guessed from a summary: a file may be missing from the list, but none is invented. */
const toolPathOf = ({ toolArgs }: TraceTool) => trimmed(toolArgs?.filePath || toolArgs?.path)

/**
 * Any work counts; a mere conversation only when both sides said something. Who asks for a fact to be forgotten names it,
 * and it must not be learned from that.
 */
export function shouldRunKnowledgeMaintenance(signals: KnowledgeSignals, limits: AgentLimits): boolean {
  if (signals.hasForgotten) return false
  if (signals.toolTrace || signals.planSummary) return true
  return (
    signals.userText.length >= limits.knowledgeMinUserChars &&
    signals.assistantText.length >= limits.knowledgeMinReplyChars
  )
}
