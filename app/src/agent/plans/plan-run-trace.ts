// Folds the phases of a loop that no page drives into the rows and the streamed answer that live views show.
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import type { LoopPhaseListener, LoopPhases } from '../run/loop-runner.ts'
import { LIVE_THOUGHT_CHARS } from '../subagents/live-loop-trace.ts'
import { pendingToolRow, withToolOutcome } from '../tool-results/tool-row.ts'

export interface PlanRunTraceOptions {
  phaseLabel: string
  /** After each change. Few of them are shown: a snapshot holds the whole turn. */
  onUpdate(): void
}

/**
 * State for one run: phases go in through `handlePhase`, which changes the rows in place and then
 * calls `onUpdate`; the listener pulls what it needs through `snapshot` and `getStreamContent`.
 */
export function createPlanRunTrace({ phaseLabel, onUpdate }: PlanRunTraceOptions) {
  const rows: TraceEntry[] = []
  /** From 0, as the phases count. Tools belong to the round that has just answered. */
  let current = 0
  let streamContent = ''

  // Makes the row on first use. `rows` is indexed by round, so a round that was skipped leaves a
  // hole, which `snapshot` drops.
  const currentRow = () =>
    (rows[current] ??= { round: current + 1, phase: phaseLabel, thought: '', fullThought: '', tools: [] })

  // Leaves `fullThought` alone: a status shown after real thinking replaces only the short text.
  const showStatus = (thought: string) => Object.assign(currentRow(), { thought, placeholder: true })

  function showThought(text: string) {
    const thought = text.slice(0, LIVE_THOUGHT_CHARS)
    Object.assign(currentRow(), { thought, fullThought: thought, placeholder: false })
  }

  function onRequest({ round, model }: LoopPhases['llm_request']) {
    current = round
    showStatus(model.trim() ? `请求 LLM · ${model.trim()}…` : '请求 LLM…')
  }

  // Each delta replaces what the one before it showed; nothing is appended here.
  function onDelta({ content, reasoning, contentChannel }: LoopPhases['llm_delta']) {
    const text = stripToolCallMarkup(content)
    const thinksInContent = contentChannel === 'reasoning'
    // Reasoning of its own wins over content marked as reasoning. The status appears only while
    // the row has no thought, so it can't overwrite one.
    if (reasoning) showThought(reasoning)
    else if (thinksInContent) {
      showThought(text)
      streamContent = ''
    } else if (!text && !currentRow().thought) showStatus('生成中…')
    if (text && !thinksInContent) streamContent = text
  }

  function onToolBatch({ delegates }: LoopPhases['delegate_start']) {
    const row = currentRow()
    row.tools = delegates.map(pendingToolRow)
    // A waiting status would else stay as the thought of a round that is already running tools.
    if (row.placeholder) Object.assign(row, { thought: '', placeholder: false })
  }

  function onToolResult(event: LoopPhases['delegate_result']) {
    const row = currentRow()
    row.tools = withToolOutcome(row.tools, event)
  }

  // Rows and tools are copied, since later phases go on changing the originals.
  const snapshot = (): TraceEntry[] =>
    rows.filter(Boolean).map((row) => ({
      ...row,
      fullThought: row.fullThought || row.thought,
      tools: row.tools.map((tool) => ({ ...tool })),
    }))

  // A phase that is not handled, or a `delegate_start` without delegates, returns before
  // `onUpdate`. A reconnect wait of 400 ms rounds to 0 and is shown as 1s.
  const handlePhase: LoopPhaseListener = (phase, data) => {
    if (phase === 'start') showStatus('启动…')
    else if (phase === 'llm_request') onRequest(data)
    else if (phase === 'llm_delta') onDelta(data)
    else if (phase === 'llm_response') {
      // Without tool calls the streamed text stays, as the answer.
      if (data.toolCalls > 0) {
        // It was the narration of a tool round, not the answer.
        if (streamContent) currentRow().visibleContent = streamContent
        streamContent = ''
      }
    } else if (phase === 'delegate_start' && data.delegates.length) onToolBatch(data)
    else if (phase === 'delegate_result') onToolResult(data)
    else if (phase === 'llm_reconnect_wait')
      showStatus(`连接中断，${Math.max(1, Math.round(data.waitMs / 1000))}s 后自动重试…`)
    else if (phase !== 'compacted') return
    onUpdate()
  }

  return { handlePhase, snapshot, getStreamContent: () => streamContent }
}
