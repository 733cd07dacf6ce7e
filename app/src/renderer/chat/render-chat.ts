// Turns the viewed session's messages into the column of the chat list.

import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { trackArtifactsFromStoredTrace } from '../panes/files/store/trace-artifacts.ts'
import { refreshGoalPanelIfVisible } from '../panes/goal/goal-pane.ts'
import {
  chatList,
  currentSessionId,
  isActiveSessionSwitch,
  isSessionSending,
  messages,
  type ViewMessage,
} from '../sessions/chat-state.ts'
import { renderChatHistoryEdge } from '../sessions/older-messages.ts'
import { getUnansweredPause, hasAgentContinueCheckpoint } from '../turn/continue-state.ts'
import { FAILED_REPLY_START } from '../turn/turn-failure.ts'
import type { AgentContinueState } from '../turn/turn-state.ts'
import { userMessageIndexOf } from '../turn/user-turn.ts'
import { revokeAnswerFigureBlobs } from './answer/answer-figures.ts'
import { keepAnswerSelection } from './answer/answer-selection.ts'
import { appendBubble, appendUserTurn } from './bubbles/bubbles.ts'
import { appendTriggerNotice } from './bubbles/trigger-notice.ts'
import { resolveCheckpointRestoreForAssistant, resolveUserFooterMeta } from './bubbles/turn-facts.ts'
import { buildMsgTurnFooter } from './bubbles/turn-footer.ts'
import { focusChatInput } from './focus-input.ts'
import { attachLiveRunBubble, resolveRunPlaceholder } from './live-run.ts'
import { beginHiddenChatRender, endHiddenChatRender } from './scroll/hidden-render.ts'
import { updateLastTurnFloat } from './scroll/overlays.ts'
import { scrollChatToBottom } from './scroll/pin.ts'
import {
  beginSessionScrollCaptureSuppression,
  endSessionScrollCaptureSuppression,
  restoreSessionScrollPosition,
} from './scroll/saved-positions.ts'
import { hydrateAssistantTraceFromStore, peekStoredTrace, prefetchSessionTraces, readReply } from './stored-traces.ts'

/**
 * Length of a slice in the yielding render, in messages. With 60 messages the loop pauses once,
 * after index 23, because 60 - 23 = 37 is more than 24; at index 47 only 13 are counted, so the
 * last 36 go in one piece. Up to 47 messages are drawn without a pause.
 */
const CHAT_HISTORY_RENDER_YIELD_EVERY = 24

export interface ChatRenderOptions {
  /** False brings the reader's saved place back. */
  forceScroll?: boolean
  /** Fade in at the end; only without `forceScroll`. */
  transition?: boolean
  /**
   * Defaults to the viewed session. A render asked for any other session draws nothing.
   */
  sessionId?: string
}

function appendQuestion(row: ViewMessage, index: number) {
  const { content, meta } = unpackMessageMeta(row.content)
  const text = row.displayContent || meta?.inputText || content
  const footerMeta = resolveUserFooterMeta(row, index)
  // A question gets its footer once an answer follows it or its run is paused here. While the run
  // still works, the question stands without one.
  const hasEnded = messages[index + 1]?.role === 'assistant' || isPausedHere(index)
  const footer = hasEnded ? buildMsgTurnFooter(row, footerMeta) : null
  const trigger = meta?.trigger
  if (!trigger) return appendUserTurn(text, { attachments: footerMeta.attachments, footer, skipScroll: true })
  // A missing or unreadable trigger time parses to NaN, which is falsy, so the row's own creation
  // time is used.
  const ts = Date.parse(trigger.at ?? '') || row.created_at
  return appendTriggerNotice(text, { trigger, ts, footer, skipScroll: true })
}

function appendReply(row: ViewMessage, index: number) {
  const { content, storedRunId, ...own } = readReply(row)
  // An unanswered pause is left out because appendUnansweredPause draws a bubble of its own with
  // the round limit mark; otherwise the offer would show twice.
  const isPaused = index === messages.length - 1 && hasAgentContinueCheckpoint() && !getUnansweredPause()
  const offers = { ...resolveCheckpointRestoreForAssistant(index), hitRoundLimit: isPaused }
  const cached = storedRunId ? peekStoredTrace(storedRunId) : null
  const error = content.startsWith(FAILED_REPLY_START)
  // Later spreads win: a cached trace replaces what the row itself carries, and the offers worked
  // out here replace both.
  const bubble = appendBubble('assistant', content, { ...own, ...cached, error, ...offers, skipScroll: true })
  trackArtifactsFromStoredTrace(cached?.trace ?? own.trace, { storedAt: row.created_at, traceRunId: storedRunId })
  if (!storedRunId) return
  bubble.dataset.traceRunId = storedRunId
  // Not awaited, so the column is complete before the stored trace arrives. The offers go along
  // again for the bubble's later filling.
  if (!cached) void hydrateAssistantTraceFromStore(bubble, storedRunId, { content, ...offers })
}

/** Turns of others may have followed it. The turn of a goal has no question, and stands last. */
function isPausedHere(index: number) {
  const turn = getUnansweredPause()?.turn
  // For a turn without a user message the last row counts. With no messages that is -1, which
  // matches no index.
  return turn !== undefined && index === (turn.userMessage ? userMessageIndexOf(turn) : messages.length - 1)
}

function appendUnansweredPause({ turn, partialResult }: AgentContinueState) {
  const { content, trace } = partialResult
  // A rebuild throws the old elements away, so the turn has to be pointed at the bubble that now
  // stands in the page.
  turn.placeholder = appendBubble('assistant', content, { trace, hitRoundLimit: true, skipScroll: true })
}

/** The one way by which a stored message gets into the page. It never scrolls. */
export function appendRenderedMessageAtIndex(index: number) {
  const row = messages[index]
  // Taken before anything is drawn, so that the catch below can tell this row's elements from
  // those that were there already.
  const { childElementCount } = chatList
  try {
    if (row?.role === 'user') appendQuestion(row, index)
    else if (row) appendReply(row, index)
  } catch (error) {
    console.error('message drawn without its facts', error) // damaged ones must not cost the conversation
    // A row can fail after it has appended something. Removing down to the old count keeps the
    // plain fallback bubble from standing beside a half-drawn one.
    while (chatList.childElementCount > childElementCount) chatList.lastElementChild?.remove()
    appendBubble(row!.role, unpackMessageMeta(row!.content).content, { skipScroll: true })
  }
  // Stands outside the try, so a pause is still shown when its question had to fall back to plain
  // text.
  if (isPausedHere(index)) appendUnansweredPause(getUnansweredPause()!)
}

function startColumn() {
  prefetchSessionTraces()
  // Works on the list itself, so it has to run before replaceChildren takes the old answers out.
  revokeAnswerFigureBlobs(chatList)
  const edge = messages.length ? renderChatHistoryEdge() : null
  // Empties the list and, when there are messages, leaves the history edge as the first child,
  // above every row that follows.
  chatList.replaceChildren(...(edge ? [edge] : []))
}

/**
 * Runs once all rows stand, because the live bubble belongs below them and the scroll position
 * depends on the full height. The caller ends the rebuild only afterwards, so a hidden list
 * appears with its saved place already set.
 */
function finalizeChatRenderAfterMessages(sessionId: string, forceScroll: boolean) {
  if (isSessionSending(sessionId)) attachLiveRunBubble(sessionId, { force: !resolveRunPlaceholder(sessionId) })
  refreshContextProgress()
  void refreshGoalPanelIfVisible()
  if (forceScroll) scrollChatToBottom({ force: true })
  else restoreSessionScrollPosition(sessionId)
  updateLastTurnFloat()
  if (!messages.length) focusChatInput()
}

/** The scrolling that a rebuild causes is not the user's, and a rebuild that restores a place is not seen. */
function beginRebuild({ forceScroll = true, transition = false }: ChatRenderOptions) {
  // Both this and the hiding are counted, so rebuilds may overlap, but each begin needs exactly
  // one end. The returned function closes over the options, so it undoes just what was begun.
  beginSessionScrollCaptureSuppression()
  if (!forceScroll) beginHiddenChatRender()
  return function endRebuild() {
    endSessionScrollCaptureSuppression()
    if (!forceScroll) endHiddenChatRender({ transition })
  }
}

/** A newer rebuild ends one that is waiting between two slices. */
let rebuildCount = 0

export function renderChatFromMessages(options: ChatRenderOptions = {}) {
  const { forceScroll = true, sessionId = currentSessionId } = options
  if (sessionId !== currentSessionId) return
  // Tells a sliced render that is waiting to stop, or it would append its remaining rows below
  // this finished column.
  rebuildCount++
  const endRebuild = beginRebuild(options)
  try {
    keepAnswerSelection(chatList, () => {
      startColumn()
      for (const index of messages.keys()) appendRenderedMessageAtIndex(index)
    })
    finalizeChatRenderAfterMessages(sessionId, forceScroll)
  } finally {
    // Runs on a throw as well; without it the list could stay hidden and the user's scrolling
    // would no longer be saved.
    endRebuild()
  }
}

/** Renders in slices, so that a newer switch can overtake it. False when it was overtaken. */
export async function renderChatFromMessagesYielding(options: ChatRenderOptions & { switchGen?: number | null } = {}) {
  const { switchGen, forceScroll = true, sessionId = currentSessionId } = options
  // Read again after every pause, since both the switch and the viewed session can change while
  // the loop waits.
  const isWanted = () => isActiveSessionSwitch(switchGen) && sessionId === currentSessionId
  if (!isWanted()) return false
  const rebuild = ++rebuildCount
  const endRebuild = beginRebuild(options)
  try {
    startColumn()
    for (const index of messages.keys()) {
      appendRenderedMessageAtIndex(index)
      // A short rest goes with the slice before it: a first page is painted in one frame.
      const isRestShort = messages.length - index <= CHAT_HISTORY_RENDER_YIELD_EVERY
      if ((index + 1) % CHAT_HISTORY_RENDER_YIELD_EVERY || isRestShort) continue
      // A timer rather than a resolved promise: microtasks would run before the browser gets to
      // handle input or paint.
      await new Promise((resolve) => setTimeout(resolve))
      // Leaves without finalizing, so the scroll position of a session now in view is not touched.
      // The half-built column is cleared by the newer rebuild's startColumn, and endRebuild still
      // runs.
      if (!isWanted() || rebuild !== rebuildCount) return false
    }
    finalizeChatRenderAfterMessages(sessionId, forceScroll)
    return true
  } finally {
    endRebuild()
  }
}
