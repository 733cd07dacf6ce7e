// The bubble of a session's running turn: finding it again after the list was rebuilt, drawing it, and closing it.

import { type AgentRunEvent, isPrepOnlyTrace, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { isPaneVisible } from '../frame/side-panel.ts'
import { resetActiveRunContextUiState, scheduleContextProgressRefresh } from '../panes/context/context-estimate.ts'
import { noteComposerSessionRunEnd } from '../panes/context/session-usage.ts'
import { settleArtifactsAfterRun } from '../panes/files/store/trace-artifacts.ts'
import { refreshWorkspaceMenuItems } from '../panes/ssh/ssh-pane.ts'
import { scheduleSubagentPanelRefresh } from '../panes/subagents/trace-pane.ts'
import {
  chatList,
  currentSessionId,
  isStaleSessionRunEvent,
  type SessionActiveRun,
  sessionActiveRuns,
} from '../sessions/chat-state.ts'
import { renderAssistantBubbleContent } from '../trace/bubble-content.ts'
import { collapseChatThinkingTraces, resetThinkingUiState } from '../trace/thinking-area.ts'
import { finishAgentPrepPhase } from '../turn/prepare/checklist.ts'
import { releaseSessionRemoteLease } from '../turn/remote-lease.ts'
import { appendBubble } from './bubbles/bubbles.ts'
import { checkpointRestoreOf } from './bubbles/turn-facts.ts'
import { closeUnansweredCards, showOpenClarifyCards } from './cards/clarify-card.ts'
import { followChatStreamGrowth } from './scroll/follow.ts'
import { scrollChatToBottom, scrollChatToBottomNow } from './scroll/pin.ts'
import { startChatFollowSettle } from './scroll/settle.ts'

export interface RunOutcome {
  content?: string
  trace?: TraceEntry[] | null
  hitRoundLimit?: boolean
}

type Bubble = HTMLElement | null | undefined

const inPage = (bubble: Bubble) => (bubble?.isConnected ? bubble : null)

const loadingBubbles = () => [...chatList.querySelectorAll<HTMLElement>(':scope > .msg.assistant.loading')]

const findAssistantLoadingBubble = (sessionId = currentSessionId) =>
  loadingBubbles().find(({ dataset }) => dataset.runSessionId === sessionId) ?? null

/** A bubble that a caller holds may be from before a rebuild, so the record and the page are asked first. */
export function resolveRunPlaceholder(sessionId: string, fallback?: Bubble): HTMLElement | null {
  const live = sessionActiveRuns.get(sessionId)
  const bubble = inPage(live?.placeholderEl) ?? findAssistantLoadingBubble(sessionId)
  if (live && bubble) live.placeholderEl = bubble
  return bubble ?? inPage(fallback)
}

function removeStrayAssistantLoadingBubbles(keep?: Bubble) {
  for (const bubble of loadingBubbles()) if (bubble !== keep) bubble.remove()
}

// ---- While it runs -----------------------------------------------------------------------------------------------

const isStreaming = (live: SessionActiveRun) => !live.loopReturned && !live.finished

function drawLiveRun(sessionId: string, live: SessionActiveRun, bubble: HTMLElement) {
  const loading = isStreaming(live)
  const stopped = live.lastEvent?.type === 'stopped'
  const request = { content: live.streamContent, trace: live.trace, loading, stopped }
  bubble.classList.toggle('loading', loading)
  renderAssistantBubbleContent(bubble, { ...request, ...checkpointRestoreOf(live.undoTurnId) })
  if (loading) showOpenClarifyCards(sessionId, bubble)
}

export function attachLiveRunBubble(sessionId: string, { force = false, allowFinished = false } = {}) {
  const live = sessionActiveRuns.get(sessionId)
  if (!live || (live.finished && !allowFinished)) return
  const loading = isStreaming(live)
  if (force) live.placeholderEl = null
  // Whoever rebuilt the list decides where it stands.
  const bubble =
    resolveRunPlaceholder(sessionId) ?? appendBubble('assistant', '', { loading, sessionId, skipScroll: true })
  // A rebuild in slices may have put rows behind a bubble that an event made between two of them.
  if (loading && bubble !== chatList.lastElementChild) chatList.append(bubble)
  live.placeholderEl = bubble
  if (force) resetThinkingUiState(bubble)
  drawLiveRun(sessionId, live, bubble)
}

export function renderLiveRunFromEvent(sessionId: string, live: SessionActiveRun, event?: AgentRunEvent) {
  if (sessionId !== currentSessionId) return
  if (event?.type === 'stopped' && isPrepOnlyTrace(live.trace)) live.trace = []
  const bubble = resolveRunPlaceholder(sessionId)
  if (!bubble) return attachLiveRunBubble(sessionId, { allowFinished: true })
  drawLiveRun(sessionId, live, bubble)
  if (live.finished) return
  // The preparation panel grows in one block, faster than a glide keeps up with.
  if (event?.type === 'prep') scrollChatToBottomNow()
  else followChatStreamGrowth()
}

/** When a session comes into view. */
export function reconcileSessionLiveRunUi(sessionId: string) {
  const live = sessionActiveRuns.get(sessionId)
  if (sessionId !== currentSessionId || !live || live.finished) return
  if (live.streamContent) finishAgentPrepPhase(sessionId)
  if (resolveRunPlaceholder(sessionId)) renderLiveRunFromEvent(sessionId, live, live.lastEvent)
  else attachLiveRunBubble(sessionId, { force: true })
  scheduleContextProgressRefresh()
  if (live.streamContent) followChatStreamGrowth()
  else scrollChatToBottom()
}

// ---- At its end --------------------------------------------------------------------------------------------------

/** The model has answered. The run is not finished yet: what its checks find belongs to the same turn. */
export function settleAssistantBubbleAfterLoop(sessionId: string, fallback: Bubble, outcome: RunOutcome) {
  const live = sessionActiveRuns.get(sessionId)
  const content = outcome.content ?? live?.streamContent ?? ''
  const trace = outcome.trace ?? live?.trace ?? []
  if (live) Object.assign(live, { loopReturned: true, streamContent: content, trace })
  const bubble = resolveRunPlaceholder(sessionId, fallback)
  if (!bubble) return null
  bubble.classList.remove('loading')
  renderAssistantBubbleContent(bubble, { content, trace, hitRoundLimit: outcome.hitRoundLimit })
  collapseChatThinkingTraces()
  scrollChatToBottomNow()
  startChatFollowSettle()
  return bubble
}

/** The loop has left no answer, and one is being written after all. */
export function unsettleAssistantBubble(sessionId: string) {
  const live = sessionActiveRuns.get(sessionId)
  if (live) live.loopReturned = false
}

/** The session's record, unless a newer run than the caller's has taken it over. */
function ownedLiveRun(sessionId: string, ownerRunId?: string | null) {
  const live = sessionActiveRuns.get(sessionId)
  return isStaleSessionRunEvent(live, ownerRunId) ? undefined : live
}

/** For a turn that was stopped, failed or paused. A caller that was overtaken touches only its own bubble. */
export function finalizeAssistantBubble(
  sessionId: string,
  fallback: Bubble,
  outcome: RunOutcome & { error?: boolean; stopped?: boolean; ownerRunId?: string | null },
) {
  const { content, hitRoundLimit, error = false, stopped = false, ownerRunId } = outcome
  const trace = !outcome.trace || (stopped && isPrepOnlyTrace(outcome.trace)) ? [] : outcome.trace
  const live = ownedLiveRun(sessionId, ownerRunId)
  if (live) live.finished = true
  if (live && stopped && !trace.length) Object.assign(live, { trace, inPrepPhase: false })

  const bubble = live ? resolveRunPlaceholder(sessionId, fallback) : inPage(fallback)
  if (!bubble) return null
  bubble.classList.remove('loading')
  bubble.classList.toggle('error', error)
  renderAssistantBubbleContent(bubble, {
    content,
    trace,
    hitRoundLimit,
    stopped,
    ...checkpointRestoreOf(live?.undoTurnId),
  })
  if (!live) return bubble

  live.placeholderEl = bubble
  removeStrayAssistantLoadingBubbles(bubble)
  collapseChatThinkingTraces({ exceptBubble: stopped && trace.length ? bubble : undefined })
  scrollChatToBottomNow()
  return bubble
}

/** A switch tears bubbles down, but that alone never ends a run: only a record without any sign of life goes. */
export function cleanupStaleSessionRun(sessionId: string) {
  const live = sessionActiveRuns.get(sessionId)
  if (!live) return
  const hasBegun = live.runId || live.agentServiceRequestId || live.streamContent || live.trace.length
  const isAlive = hasBegun || sessionId !== currentSessionId || resolveRunPlaceholder(sessionId)
  if (live.finished || !isAlive) sessionActiveRuns.delete(sessionId)
}

/** Never removes the record of a newer run. */
export function finishSessionActiveRun(sessionId: string, runId?: string | null) {
  const live = sessionActiveRuns.get(sessionId)
  if (live?.runId && live.runId !== runId) return
  sessionActiveRuns.delete(sessionId)
  closeUnansweredCards(sessionId)
  releaseSessionRemoteLease(sessionId)
  if (live) scheduleSubagentPanelRefresh(sessionId, live)
  resetActiveRunContextUiState(sessionId)
  settleArtifactsAfterRun(sessionId)
  if (isPaneVisible('ssh')) void refreshWorkspaceMenuItems() // the session's copy may have changed
  noteComposerSessionRunEnd(sessionId) // the composer stops only the clock of the session in view
}
