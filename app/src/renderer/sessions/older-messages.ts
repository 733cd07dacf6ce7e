// Pages back through the viewed session, and draws the row at the top of the chat that tells how that stands.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { holdChatScrollAfterPrepend, prependOlderMessagesIncrementally } from '../chat/older-page.ts'
import { renderChatFromMessages } from '../chat/render-chat.ts'
import { gwState } from '../core/gateway.ts'
import { t } from '../ui/i18n.ts'
import { elementOf, html } from '../ui/markup.ts'
import { isChatLoadingPlaceholder } from './chat-placeholder.ts'
import { canMutateViewMessages, chatList, currentSessionId, messages } from './chat-state.ts'
import {
  CHAT_INITIAL_LOAD_LIMIT,
  gatewayRowsToMessages,
  getSessionCacheHasMore,
  setSessionCacheHasMore,
  updateSessionMessageCache,
} from './message-cache.ts'
import type { MessagePage } from './message-pages.ts'
import { readOlderPage } from './message-pages.ts'

/**
 * Extends the viewed window backwards: a call made while the list is near its top, or a press of
 * the row's button, reads the page before the oldest message held, puts it in front of the shared
 * `messages` and draws it without moving what the user is reading. What the reads told is kept by
 * session id, and the mode of the top row is worked out from it afresh at a redraw. So that state
 * has to change before the row is redrawn.
 */
const NEAR_TOP_PX = 96

type ChatHistoryEdgeMode = 'loading' | 'error' | 'more' | 'start' | 'none'

/** Only the user retries after a failure. */
const chatOlderLoadErrors = new Map<string, string>()
/**
 * Sessions whose first message a read has reached. The 'start' label depends on this set, not
 * merely on the cache having no more to offer.
 */
const chatOlderExhaustedSessions = new Set<string>()
/** One older page loads at a time in the whole page. */
let loadingOlderSessionId = ''

/** Records what a read of the ledger told about the rows in front of the window. */
export function noteMessagePageRead(sessionId: string, exhausted: boolean) {
  // A read that succeeded lifts the block that an earlier failure put on loading by scroll
  // position.
  chatOlderLoadErrors.delete(sessionId)
  setSessionCacheHasMore(sessionId, !exhausted)
  if (exhausted) chatOlderExhaustedSessions.add(sessionId)
  else chatOlderExhaustedSessions.delete(sessionId)
}

// ---- Loading -----------------------------------------------------------------------------------------------------

const oldestMessageId = () => messages[0]?.id ?? messages[0]?.localMsgId

/**
 * The last condition keeps a list that barely scrolls from loading by itself, since it is near its
 * top all the time. With a clientHeight of 600, a scrollHeight of 690 is not due even at scrollTop
 * 0, while 700 is.
 */
const isOlderPageDue = (sessionId: string) =>
  getSessionCacheHasMore(sessionId) &&
  !chatOlderLoadErrors.has(sessionId) &&
  chatList.scrollTop <= NEAR_TOP_PX &&
  chatList.scrollHeight > chatList.clientHeight + NEAR_TOP_PX

export async function maybeLoadOlderChatMessages({ force = false } = {}) {
  const sessionId = currentSessionId
  const beforeId = oldestMessageId()
  // The user may also have left and come back to a window that was read anew.
  const isSameWindow = () => canMutateViewMessages(sessionId) && oldestMessageId() === beforeId
  // `force` skips the scroll and error conditions below, but not these. Nothing is awaited between
  // this check and taking `loadingOlderSessionId`, so two calls in quick succession can't both
  // start a read.
  if (loadingOlderSessionId || !gwState.authed || beforeId === undefined || !isSameWindow()) return
  if (!force && !isOlderPageDue(sessionId)) return

  loadingOlderSessionId = sessionId
  syncChatHistoryEdgeNode()
  try {
    const page = await readOlderPage(sessionId, beforeId)
    // A page that comes back to a changed window is dropped whole, with its `exhausted`, as its
    // rows would no longer join on to the oldest message.
    if (isSameWindow()) prependPage(sessionId, page)
  } catch (error) {
    console.error('加载更早消息失败:', error)
    // Kept under the session that was being read, even if another is in view by now.
    chatOlderLoadErrors.set(sessionId, messageOf(error))
  } finally {
    // Must be cleared before the redraw, or the row would stay at 'loading' with its button
    // disabled.
    loadingOlderSessionId = ''
    syncChatHistoryEdgeNode()
  }
}

function prependPage(sessionId: string, { rows, exhausted }: MessagePage) {
  const older = gatewayRowsToMessages(rows)
  // A page that yields no messages counts as the end too. Otherwise the oldest id would stay the
  // same and the same read would be due again.
  noteMessagePageRead(sessionId, exhausted || !older.length)
  if (!older.length) return
  // The array is changed in place and before any drawing: the incremental prepend is told only how
  // many messages are new.
  messages.unshift(...older)
  updateSessionMessageCache(sessionId, messages)

  // Measured before the list grows. If the full render is needed, a scrollTop of 40 with a height
  // going from 2000 to 3200 becomes 40 + 1200 = 1240, which leaves the same message under the
  // user's eyes.
  const { scrollTop, scrollHeight } = chatList
  const base = prependOlderMessagesIncrementally(older.length)
  if (base) return holdChatScrollAfterPrepend(base)
  renderChatFromMessages({ forceScroll: false })
  chatList.scrollTop = scrollTop + Math.max(0, chatList.scrollHeight - scrollHeight)
}

/**
 * Serves the 'more' button as well as the 'error' one; without a stored error the delete does
 * nothing.
 */
function retryOlderChatMessages() {
  chatOlderLoadErrors.delete(currentSessionId)
  syncChatHistoryEdgeNode()
  return maybeLoadOlderChatMessages({ force: true })
}

// ---- The row at the top ------------------------------------------------------------------------------------------

function chatHistoryEdgeMode(sessionId: string): ChatHistoryEdgeMode {
  if (!gwState.authed) return 'none'
  // Comes before the error and has-more checks, because a session being read usually still has
  // more to load.
  if (loadingOlderSessionId === sessionId) return 'loading'
  if (chatOlderLoadErrors.has(sessionId)) return 'error'
  if (getSessionCacheHasMore(sessionId)) return 'more'
  // A short conversation that was whole from the start needs no sign.
  return chatOlderExhaustedSessions.has(sessionId) && messages.length >= CHAT_INITIAL_LOAD_LIMIT ? 'start' : 'none'
}

const EDGE_LABELS = {
  loading: 'chat_history_loading_older',
  error: 'chat_history_retry_older',
  more: 'chat_history_load_older',
  start: 'chat_history_start',
} as const

function edgeButton(mode: 'loading' | 'error' | 'more') {
  const button = elementOf<HTMLButtonElement>(
    html`<button type="button" class="chat-history-edge-btn" data-i18n="${EDGE_LABELS[mode]}">${t(EDGE_LABELS[mode])}</button>`,
  )
  // The reason goes into the tooltip only; the label stays a fixed text that `data-i18n` names.
  const reason = chatOlderLoadErrors.get(currentSessionId)
  if (mode === 'error') button.title = t('chat_history_load_failed') + (reason ? `（${reason}）` : '')
  button.disabled = mode === 'loading'
  button.addEventListener('click', retryOlderChatMessages)
  return button
}

export function renderChatHistoryEdge(): HTMLElement | null {
  const mode = chatHistoryEdgeMode(currentSessionId)
  if (mode === 'none') return null
  const edge = elementOf(
    html`<div class="chat-history-edge" data-mode="${mode}">${[
      mode === 'loading' && html`<span class="chat-history-edge-spinner" aria-hidden="true"></span>`,
      mode === 'start' &&
        html`<span class="chat-history-edge-label" data-i18n="${EDGE_LABELS.start}">${t(EDGE_LABELS.start)}</span>`,
    ]}</div>`,
  )
  if (mode !== 'start') edge.append(edgeButton(mode))
  return edge
}

/** An unchanged row is left alone: it may hold the focus. */
function syncChatHistoryEdgeNode() {
  // Limited to direct children, so that nothing nested inside a message can match.
  const shown = chatList.querySelector<HTMLElement>(':scope > .chat-history-edge')
  const next = renderChatHistoryEdge()
  if (!next) shown?.remove()
  else if (shown) {
    // A new row goes in only above drawn messages, not into an empty list or on top of the loading
    // placeholder.
    if (shown.dataset.mode !== next.dataset.mode) shown.replaceWith(next)
  } else if (messages.length && !isChatLoadingPlaceholder()) chatList.prepend(next)
}
