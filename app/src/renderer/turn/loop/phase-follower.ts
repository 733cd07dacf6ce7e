// Turns the phases that the main process reports of one run into its live trace, its usage and its toasts.

import { stripToolCallMarkup } from '../../../agent/catalog/tool-call-fallback.ts'
import { isMutatingAgentTool, normalizeAgentToolName } from '../../../agent/catalog/tool-names.ts'
import type { LoopPhase } from '../../../agent/run/loop-runner.ts'
import { pendingToolRow } from '../../../agent/tool-results/tool-row.ts'
import type { PagePhases } from '../../../agent/turn/chat-turn.ts'
import { upsertSynthesisTraceRound } from '../../../agent/turn/turn-delivery.ts'
import { fieldsOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { addUsageStats, extractUsageStats, type UsageStats } from '../../../foundation/llm/llm-usage-stats.ts'
import type { TraceTool } from '../../../foundation/messages/run-events.ts'
import { closeUnansweredCards } from '../../chat/cards/clarify-card.ts'
import { settleAssistantBubbleAfterLoop, unsettleAssistantBubble } from '../../chat/live-run.ts'
import { maybeShowProposeToolPreview } from '../../knowledge/map-upkeep.ts'
import { noteComposerSessionUsage } from '../../panes/context/session-usage.ts'
import { sessionActiveRuns } from '../../sessions/chat-state.ts'
import { bootStepDone, bootStepSkip } from '../../trace/rounds/boot-steps.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { noteBrowserToolUse } from '../prepare/browser-task.ts'
import { describeTokenChange, tellOfCompaction } from '../prepare/compaction-preflight.ts'
import { maybeSaveRunningTraceCheckpoint } from '../records/trace-checkpoint.ts'
import { captureTurnBatchCheckpoint } from '../records/turn-undo.ts'
import type { SegmentOptions } from '../turn-state.ts'
import { maybeShowLlmReconnectToast, remainingMinutes, waitSeconds } from './connection-toasts.ts'
import type { LiveTrace } from './live-trace.ts'
import { createLlmWaitTimer, formatLlmWaitLabel } from './wait-note.ts'

/** What the phases have told besides the trace. */
export interface RunFacts {
  coreRunId: string | null
  tokenUsage: UsageStats
  failedCheckpoint: PagePhases['loop_failed']['checkpoint'] | null
}

const CHECKPOINT_WAIT_MS = 5000

/**
 * Each handler takes the payload of its own phase. A phase may go without one, and `follow` then
 * passes over it.
 */
type PhaseHandlers = { [P in LoopPhase]?: (data: PagePhases[P]) => void }

export function createPhaseFollower(live: LiveTrace, bodyModel: string, run: SegmentOptions) {
  const { sessionId } = run
  // The count begins with the usage that `run` brings along, and each response that reports usage
  // adds to it.
  const facts: RunFacts = { coreRunId: null, tokenUsage: addUsageStats(run.tokenUsage), failedCheckpoint: null }
  const waitTimer = createLlmWaitTimer(live.setLiveNote)
  // Turned off by `stop`, so that a checkpoint which arrives later no longer touches the trace.
  let following = true
  // Grows with each tool batch into one promise for all captures so far; `settleCheckpoints` waits
  // for it.
  let capturing: Promise<unknown> = Promise.resolve()

  function onRequest({ model }: PagePhases['llm_request']) {
    closeUnansweredCards(sessionId)
    live.patchBootSteps((steps) => {
      bootStepSkip(steps, 'compact_loop', '无需压缩')
      bootStepDone(steps, 'loop_init')
      bootStepDone(steps, 'llm_handoff')
    })
    live.finishBootDisplay()
    live.beginRound(formatLlmWaitLabel(run.hasImages ? 'vision' : 'text', model || bodyModel))
    // Starting again forgets when the last text came, so each request counts towards its own first
    // word.
    waitTimer.start('已请求模型，等待首字')
  }

  function onDelta({ reasoning, content, contentChannel, hasToolCalls }: PagePhases['llm_delta']) {
    // From here on the timer reports silence since the last text, no longer the wait for the
    // first.
    waitTimer.noteText()
    live.finishBootDisplay()
    const text = stripToolCallMarkup(content)
    const thinksInContent = contentChannel === 'reasoning'
    // Text beside both reasoning and tool calls is narration: it belongs to the round's row, not
    // to the answer.
    const narrates = Boolean(reasoning && hasToolCalls)
    // With reasoning "R" and content "C", "R" is the thought; "C" goes to the row if there are
    // tool calls, else to the answer. With no reasoning and the channel `reasoning`, "C" itself is
    // the thought and the answer stays empty.
    const thought = reasoning || (thinksInContent ? text : '')
    if (thought) live.pushLive(thought, narrates && text ? { visibleContent: text } : {})
    else live.pushPlaceholder('生成中…')
    live.setContent(narrates || thinksInContent ? '' : text)
  }

  function onResponse({ usage, model, toolCalls, content }: PagePhases['llm_response']) {
    waitTimer.clear()
    live.endModelOutput()
    if (usage) {
      // The composer is given this round's usage alone, while `facts` keeps the sum.
      const roundUsage = extractUsageStats(usage, model || bodyModel)
      facts.tokenUsage = addUsageStats(facts.tokenUsage, roundUsage)
      noteComposerSessionUsage(sessionId, roundUsage)
    }
    if (toolCalls > 0) {
      // Falls back on the streamed text when the response carries none, so it has to be read
      // before `setContent('')` below empties it. Text beside tool calls moves to the row; without
      // tool calls it stays as the answer.
      const visibleContent = stripToolCallMarkup(content || live.content).trim()
      if (visibleContent) live.patchLive({ visibleContent })
      live.setContent('')
    } else live.patchLive({ answerPhase: true })
    live.deliverNow()
  }

  function onCompacted(counts: PagePhases['compacted']) {
    live.patchBootSteps((steps) => bootStepDone(steps, 'compact_loop', describeTokenChange(counts)))
    tellOfCompaction(counts, sessionId, t('turn_history_summarized'))
  }

  /** A round without a checkpoint can still be taken back with its whole turn. */
  async function captureCheckpoint(index: number, tools: TraceTool[]) {
    const { undoTurnId: turnId, runWorkspaceRoot } = run
    // Only a batch with a mutating tool is captured, and only in a turn that has an id to undo by.
    if (!turnId || !tools.some(({ name }) => isMutatingAgentTool(name))) return
    // Rows are indexed from 0 and rounds counted from 1: the row at index 0 is captured as round
    // 1.
    const captured = await captureTurnBatchCheckpoint({ sessionId, turnId, round: index + 1, tools, runWorkspaceRoot })
    const checkpointId = textOf(fieldsOf(captured).batchId)
    // `stop` may have run during the await, so `following` is tested here and not at the start.
    if (!checkpointId || !following) return
    live.patchRow(index, { checkpointId })
    live.deliverNow()
  }

  function onToolBatch({ delegates }: PagePhases['delegate_start']) {
    const tools = delegates.map(pendingToolRow)
    // The argument is evaluated first: the live row is frozen with its pending tools at once, and
    // its index tells the capture which row to patch. The catch turns a failed capture into a
    // warning, so it cannot reject the joined promise.
    const capture = captureCheckpoint(live.freezeLiveWithTools(tools), tools).catch(console.warn)
    // The earlier promise is taken in, so waiting for the newest also waits for every batch before
    // it.
    capturing = Promise.all([capturing, capture])
  }

  function onToolResult(event: PagePhases['delegate_result']) {
    const { name } = normalizeAgentToolName(event.name, event.arguments)
    noteBrowserToolUse(name, sessionId)
    live.finishTool(event)
    maybeShowProposeToolPreview(name, event.result)
  }

  function onReconnectWait({ attempt, waitMs, remainingMs, error }: PagePhases['llm_reconnect_wait']) {
    live.pushPlaceholder('等待模型连接恢复，恢复后将从当前进度继续…')
    // Each report of a wait starts the count anew, so the note shows the time since the latest
    // one.
    waitTimer.start(`${error}。等待模型连接恢复，已等`) // half an hour is long for who does not know what to mend
    // Without time remaining the limit is left out of the text, rather than told as zero minutes.
    const budget = remainingMs > 0 ? `，最长再等 ${remainingMinutes(remainingMs)} 分钟` : ''
    const text = `${error}。${waitSeconds(waitMs)}s 后自动重试${budget}，无需手动点「继续」`
    maybeShowLlmReconnectToast('模型连接中断', text, { force: attempt <= 1 })
  }

  /** The main process may check the turn for seconds before it answers; the bubble must not go on generating. */
  function settleBubble(hitRoundLimit = false) {
    live.deliverNow()
    settleAssistantBubbleAfterLoop(sessionId, null, { content: live.content, trace: live.trace, hitRoundLimit })
    const shown = sessionActiveRuns.get(sessionId)
    const { trace, content: streamContent } = live
    // The checkpoint is saved only while the session's active run is this very one; otherwise this
    // trace would be stored under another run's id.
    if (shown?.runId && shown.runId === run.runId)
      maybeSaveRunningTraceCheckpoint(shown, { runId: shown.runId, sessionId, trace, streamContent })
  }

  function onDone({ content, hitRoundLimit }: PagePhases['done']) {
    // Final content that is empty, or nothing but tool call markup, leaves the streamed text in
    // place. It is set before `settleBubble`, which reads `live.content`.
    live.setContent(stripToolCallMarkup(content) || live.content)
    waitTimer.clear()
    settleBubble(hitRoundLimit)
  }

  function onSynthesisStart() {
    // `done` may have settled the bubble already, so it is opened again for the synthesis and
    // settled once more in `onSynthesisDone`.
    unsettleAssistantBubble(sessionId)
    live.replaceRows(upsertSynthesisTraceRound(live.rows, { streaming: true }))
    live.deliverNow()
  }

  function onSynthesisDone({ content, failed }: PagePhases['synthesis_done']) {
    live.replaceRows(upsertSynthesisTraceRound(live.rows, { streaming: false, failed }))
    live.setContent(content || live.content)
    settleBubble()
  }

  const handlers: PhaseHandlers = {
    start: () =>
      live.patchBootSteps((steps) => {
        bootStepDone(steps, 'ipc_start')
        bootStepDone(steps, 'loop_init')
      }),
    llm_request: onRequest,
    llm_delta: onDelta,
    llm_response: onResponse,
    llm_reconnect_wait: onReconnectWait,
    compacted: onCompacted,
    delegate_start: onToolBatch,
    delegate_result: onToolResult,
    done: onDone,
    synthesis_start: onSynthesisStart,
    // An empty delta keeps the text shown so far.
    synthesis_delta: ({ content }) => live.setContent(content || live.content),
    synthesis_done: onSynthesisDone,
    turn_overflow_stopped({ llmError }) {
      live.deliverNow()
      // As the upstream gave it: an oversized image and too many tokens call for opposite remedies.
      showAgentToast('本轮已停止', llmError.trim() || '上游未返回错误详情', { variant: 'warn' })
    },
    loop_failed({ checkpoint }) {
      facts.failedCheckpoint = checkpoint
    },
  }

  function follow<P extends LoopPhase>({ phase, data }: { phase: P; data: PagePhases[P] }) {
    // Noted before the handler runs, and also for phases that have no handler.
    if ('runId' in data) facts.coreRunId = data.runId
    handlers[phase]?.(data)
  }

  // Captures under way are not cancelled, but their ids are dropped from here on. A caller that
  // wants them shown has to await `settleCheckpoints` first.
  function stop() {
    following = false
    waitTimer.clear()
    live.deliverNow()
  }

  /** A short turn can end before its checkpoints are known, and would show no way back to them. */
  const settleCheckpoints = () => withTimeout(capturing, CHECKPOINT_WAIT_MS, { mode: 'null' })

  return { facts, follow, settleCheckpoints, stop }
}
