// Folds the phases of a loop that no page drives into the rows and the streamed answer that live views show.
import { fieldsOf, isGiven, isRecord } from '../../foundation/base/unknown-value.ts'
import type { TraceEntry, TraceTool } from '../../foundation/messages/run-events.ts'
import { stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import type { LoopPhaseListener, LoopPhases } from '../run/loop-runner.ts'
import { LIVE_THOUGHT_CHARS } from '../subagents/live-loop-trace.ts'
import { compactDiffForTrace } from '../tool-results/compact-diff.ts'

const RESULT_KEYS = [
  ...['ok', 'error', 'errorCode', 'suggestedFix', 'path', 'diff', 'replacements', 'rowCount', 'truncated'],
  ...['code', 'exitCode', 'stdout', 'stderr', 'message', 'content'],
]
const RESULT_STRING_CAP = 1200

export interface RunProgress {
  trace: TraceEntry[]
  streamContent: string
}

export interface PlanRunTraceOptions {
  phaseLabel: string
  onUpdate(progress: RunProgress): void
}

/** Every update carries all rows, so no row holds a whole result. */
function compactToolResult(result: unknown): unknown {
  if (!isRecord(result)) return result
  const compact = (key: string, value: unknown) => {
    if (typeof value === 'string') return value.slice(0, RESULT_STRING_CAP)
    return key === 'diff' ? compactDiffForTrace(value) : value
  }
  return Object.fromEntries(RESULT_KEYS.flatMap((key) => (key in result ? [[key, compact(key, result[key])]] : [])))
}

export function createPlanRunTrace({ phaseLabel, onUpdate }: PlanRunTraceOptions) {
  const rows: TraceEntry[] = []
  /** From 0, as the phases count. Tools belong to the round that has just answered. */
  let current = 0
  let streamContent = ''

  const currentRow = () =>
    (rows[current] ??= { round: current + 1, phase: phaseLabel, thought: '', fullThought: '', tools: [] })

  const showStatus = (thought: string) => Object.assign(currentRow(), { thought, placeholder: true })

  function showThought(text: string) {
    const thought = text.slice(0, LIVE_THOUGHT_CHARS)
    Object.assign(currentRow(), { thought, fullThought: thought, placeholder: false })
  }

  function onRequest({ round, model }: LoopPhases['llm_request']) {
    current = round
    showStatus(model.trim() ? `请求 LLM · ${model.trim()}…` : '请求 LLM…')
  }

  function onDelta({ content, reasoning, contentChannel }: LoopPhases['llm_delta']) {
    const text = stripToolCallMarkup(content)
    const thinksInContent = contentChannel === 'reasoning'
    if (reasoning) showThought(reasoning)
    else if (thinksInContent) {
      showThought(text)
      streamContent = ''
    } else if (!text && !currentRow().thought) showStatus('生成中…')
    if (text && !thinksInContent) streamContent = text
  }

  function onToolBatch({ delegates }: LoopPhases['delegate_start']) {
    const row = currentRow()
    for (const { id, name, arguments: given } of delegates) {
      const args = fieldsOf(given)
      if (!id || !row.tools.some((tool) => tool.id === id))
        row.tools.push({ id, name: name || 'tool', args, toolArgs: args, pending: true })
    }
    if (row.placeholder) Object.assign(row, { thought: '', placeholder: false })
  }

  function findTool({ id, name }: LoopPhases['delegate_result']) {
    const { tools } = currentRow()
    return tools.find((tool) => id && tool.id === id) ?? tools.find((tool) => tool.pending && tool.name === name)
  }

  function settleTool(tool: TraceTool, { arguments: given, result, error }: LoopPhases['delegate_result']) {
    const { path } = fieldsOf(result)
    const args = { ...(!!path && { filePath: path }), ...tool.args, ...given }
    Object.assign(tool, { pending: false, args, toolArgs: args })
    if (isGiven(result)) tool.result = compactToolResult(result)
    if (error) tool.error = error
  }

  const snapshot = (): TraceEntry[] =>
    rows.filter(Boolean).map((row) => ({
      ...row,
      fullThought: row.fullThought || row.thought,
      tools: row.tools.map((tool) => ({ ...tool })),
    }))

  const handlePhase: LoopPhaseListener = (phase, data) => {
    if (phase === 'start') showStatus('启动…')
    else if (phase === 'llm_request') onRequest(data)
    else if (phase === 'llm_delta') onDelta(data)
    else if (phase === 'llm_response') {
      if (data.toolCalls > 0) streamContent = '' // it was the narration of a tool round, not the answer
    } else if (phase === 'delegate_start' && data.delegates.length) onToolBatch(data)
    else if (phase === 'delegate_result') {
      const tool = findTool(data)
      if (!tool) return
      settleTool(tool, data)
    } else if (phase === 'llm_reconnect_wait')
      showStatus(`连接中断，${Math.max(1, Math.round(data.waitMs / 1000))}s 后自动重试…`)
    else if (phase !== 'compacted') return
    onUpdate({ trace: snapshot(), streamContent })
  }

  return { handlePhase, snapshot, getStreamContent: () => streamContent }
}
