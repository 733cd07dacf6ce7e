// Tells the user's scrolling from the program's, and lets only the user's decide whether the chat follows new output.

import { chatList, currentSessionId, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { maybeLoadOlderChatMessages } from '../../sessions/older-messages.ts'
import { setChatAutoFollow } from '../../sessions/view-state.ts'
import { isChatRenderHidden } from './hidden-render.ts'
import { isChatScrollingToBottom, updateLastTurnFloat } from './overlays.ts'
import { isChatNearBottom } from './position.ts'
import { isSessionScrollCaptureSuppressed, scheduleSessionScrollSave } from './saved-positions.ts'
import { isChatFollowSettling, stopChatFollowSettle } from './settle.ts'

const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ', 'Tab'])
/** One turn of the wheel is many scroll events. The gesture is over when none has come for this long. */
const GESTURE_REST_MS = 150

/** Counts what the user did to move the view. */
export let chatUserScrollSeq = 0

let gestureUntil = 0
let pointerHeld = false
let lastScrollTop = 0

/** Also while a button is held in the list: the scroll bar is being dragged, or text selected. Following waits. */
export const isUserScrollingChat = () => pointerHeld || performance.now() < gestureUntil

function prolongGesture() {
  gestureUntil = performance.now() + GESTURE_REST_MS
}

export function markChatUserScrollIntent() {
  chatUserScrollSeq++
  prolongGesture()
}

function updateChatAutoFollowFromScroll() {
  const movedDown = chatList.scrollTop >= lastScrollTop
  lastScrollTop = chatList.scrollTop
  const byUser = isUserScrollingChat() && !isChatRenderHidden()
  const running = isCurrentSessionSending()
  const byProgram = running || isSessionScrollCaptureSuppressed() || isChatFollowSettling() || isChatScrollingToBottom()
  if (!byUser && byProgram) return

  if (byUser) {
    markChatUserScrollIntent()
    stopChatFollowSettle({ capture: false })
  }
  // Whoever scrolls down after a growing answer has not left it, however far it has run ahead.
  if (isChatNearBottom()) setChatAutoFollow(true)
  else if (!(running && movedDown)) setChatAutoFollow(false)
  scheduleSessionScrollSave(currentSessionId)
  void maybeLoadOlderChatMessages()
}

export function bindChatUserScrollIntent() {
  const passive = { passive: true }
  chatList.addEventListener('wheel', markChatUserScrollIntent, passive)
  chatList.addEventListener('touchmove', markChatUserScrollIntent, passive)
  chatList.addEventListener('keydown', ({ key }) => {
    if (SCROLL_KEYS.has(key)) markChatUserScrollIntent()
  })
  chatList.addEventListener('pointerdown', ({ button, target, offsetX }) => {
    pointerHeld = button === 0
    if (target === chatList && offsetX / chatList.currentCSSZoom >= chatList.clientWidth) markChatUserScrollIntent()
  })
  // A release outside the window shows only in the next move.
  for (const type of ['pointerup', 'pointercancel', 'pointermove'] as const)
    window.addEventListener(type, ({ buttons }) => (pointerHeld &&= buttons !== 0), { capture: true, passive: true })

  chatList.addEventListener('scroll', () => {
    updateChatAutoFollowFromScroll()
    updateLastTurnFloat()
  })
}
