// Folds the phases of one inner loop into its card while it runs.
import type { CardRound, IsolatedCard } from '../../foundation/messages/run-events.ts'
import { stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import type { LoopPhaseListener, LoopPhases, LoopResult } from '../run/loop-runner.ts'
import { createProgressFlush } from '../run/progress-flush.ts'
import { noteSubagentActivity } from '../tool-calls/subagent-activity.ts'
import { pendingToolRow, withToolOutcome } from '../tool-results/tool-row.ts'
import { buildIsolatedCard, type CardMeta, finishIsolatedCard } from './isolated-card.ts'

/**
 * Cuts only `thought`; `fullThought` keeps the whole text.
 */
export const LIVE_THOUGHT_CHARS = 2000
/** Every token reaches the tracker, and every frame copies the whole card. */
const LIVE_TRACE_MIN_INTERVAL_MS = 120
const LIVE_ANSWER_CHARS = 800

export type CardListener = (card: IsolatedCard, streamContent: string) => void

/**
 * Holds the rows of one loop. Phases change the row at `current`, and each frame rebuilds the card
 * from all rows.
 */
function createLiveLoopTraceTracker(meta: CardMeta, onUpdate: CardListener) {
  const rounds: CardRound[] = []
  /** From 0, as the phases count. Tools belong to the round that has just answered. */
  let current = 0
  // Only the newest delta waits here. Each carries the text so far, so an older one can be dropped
  // unread.
  let pendingDelta: LoopPhases['llm_delta'] | null = null
  let answer = ''
  let isFinished = false

  const frames = createProgressFlush<void>({
    minIntervalMs: LIVE_TRACE_MIN_INTERVAL_MS,
    flush() {
      // Must come before the card is built, or the frame would show the text of the one before.
      flushPendingDelta()
      noteSubagentActivity()
      onUpdate(buildIsolatedCard(meta, rounds), answer)
    },
  })

  // Makes the row on first use: phase round 0 becomes row 0, shown as round 1.
  const getRound = () => (rounds[current] ??= { round: current + 1, thought: '', fullThought: '', tools: [] })

  function sendNow() {
    frames.push()
    frames.flushNow()
  }

  // The flag matters later: `finishIsolatedCard` ignores the thought of a placeholder row, so this
  // text never stays in a finished card.
  function showPlaceholder(thought: string) {
    Object.assign(getRound(), { thought, fullThought: '', placeholder: true })
  }

  /** Once a frame: stripping the whole text for every token would cost the square of its length. */
  function flushPendingDelta() {
    if (!pendingDelta) return
    const { content, reasoning, contentChannel } = pendingDelta
    pendingDelta = null
    const text = stripToolCallMarkup(content)
    // Content that arrives on the reasoning channel, with no separate reasoning, is the thought
    // itself. It then goes to the card and the answer stays empty.
    const thinksInContent = contentChannel === 'reasoning' && !reasoning
    const fullThought = thinksInContent ? text || content : reasoning
    answer = thinksInContent ? '' : text.slice(0, LIVE_ANSWER_CHARS)
    if (!fullThought) return showPlaceholder('生成中…')
    Object.assign(getRound(), { thought: fullThought.slice(0, LIVE_THOUGHT_CHARS), fullThought, placeholder: false })
  }

  function onRequest({ round, model }: LoopPhases['llm_request']) {
    current = round
    // A repeated request for the same round keeps its first start time.
    getRound().startedAt ??= Date.now()
    showPlaceholder(model.trim() ? `请求 LLM · ${model.trim()}…` : '请求 LLM…')
    sendNow()
  }

  function onToolBatch({ delegates }: LoopPhases['delegate_start']) {
    if (!delegates.length) return
    const row = getRound()
    row.tools = delegates.map(pendingToolRow)
    // Tool rows take the place of waiting text, while a real thought stays beside them.
    if (row.placeholder) Object.assign(row, { thought: '', placeholder: false })
    sendNow()
  }

  function onToolResult(event: LoopPhases['delegate_result']) {
    const row = getRound()
    row.tools = withToolOutcome(row.tools, event)
    sendNow()
  }

  const handlePhase: LoopPhaseListener = (phase, data) => {
    // A late phase would otherwise send a card without `runDone` after the last one.
    if (isFinished) return
    if (phase === 'llm_delta') {
      pendingDelta = data
      return frames.push()
    }
    // The waiting delta belongs to the round in `current`. If `onRequest` moved on first, the end
    // of round 1 would be written into round 2.
    flushPendingDelta()
    if (phase === 'llm_request') onRequest(data)
    else if (phase === 'llm_response') getRound().endedAt ??= Date.now()
    else if (phase === 'delegate_start') onToolBatch(data)
    else if (phase === 'delegate_result') onToolResult(data)
  }

  function start() {
    showPlaceholder('启动…')
    sendNow()
  }

  function finish(result?: LoopResult) {
    isFinished = true
    // The cancelled frame would have folded in the last delta, so that is done by hand next.
    frames.cancel()
    flushPendingDelta()
    // A loop that threw, or ended with empty content, leaves the answer as last streamed.
    onUpdate(finishIsolatedCard(meta, rounds, result), result?.content.slice(0, LIVE_ANSWER_CHARS) || answer)
  }

  return { start, handlePhase, finish }
}

/** The card shows before the first request, and its last form has `runDone`, however the loop ends. */
export async function runWithLiveCard(
  meta: CardMeta,
  onUpdate: CardListener,
  runLoop: (onPhase: LoopPhaseListener) => Promise<LoopResult>,
): Promise<LoopResult> {
  const tracker = createLiveLoopTraceTracker(meta, onUpdate)
  // Stays undefined when the loop throws; `finish` then marks the card as cut short, and the error
  // still reaches the caller.
  let result: LoopResult | undefined
  tracker.start()
  try {
    result = await runLoop(tracker.handlePhase)
    return result
  } finally {
    tracker.finish(result)
  }
}
