// Follows a growing answer. Everybody only asks; one chain of frames writes the scroll position, once per frame.

import { clamp } from '../../../foundation/base/clamp.ts'
import { chatList, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { getChatAutoFollow } from '../../sessions/view-state.ts'
import { isThinkingDampedFlow } from '../../trace/trace-prefs.ts'
import { SCROLL_DAMP_TAU_MS } from '../../ui/display-constants.ts'
import { motionMs } from '../../ui/dom.ts'
import { pinChatToBottom } from './pin.ts'
import { maxChatScroll } from './position.ts'
import { withSessionScrollCaptureSuppressed } from './saved-positions.ts'
import { isUserScrollingChat } from './user-scroll.ts'

const FRAME_MS = 16
const TRANSITION_MARGIN_MS = 40
const THINKING_PARTS =
  '.msg-thinking-outer, .msg-thinking-step, .msg-thinking-round-details, .msg-thinking-round, .msg-thinking-beat'

let chatBottomFollowRaf = 0
let chatBottomFollowHoldUntil = 0
/** 0 between two chases. */
let chatDampLastTs = 0

/** How much of its gap a glide closes in one frame. It goes by the time passed, so it is the same at any frame rate. */
export function dampedShare(lastFrameAt: number, now: number) {
  const elapsed = lastFrameAt ? clamp(now - lastFrameAt, 8, 64) : FRAME_MS
  return 1 - Math.exp(-elapsed / SCROLL_DAMP_TAU_MS)
}

function dampedChatFollowStep() {
  const now = performance.now()
  const from = chatList.scrollTop
  const gap = maxChatScroll() - from
  if (Math.abs(gap) > 1) chatList.scrollTop = from + gap * dampedShare(chatDampLastTs, now)
  const moved = chatList.scrollTop !== from
  chatDampLastTs = moved ? now : 0
  return moved
}

/** True while the bottom is not reached. */
function pinStreamingChatToBottom() {
  if (!getChatAutoFollow()) return false
  if (isUserScrollingChat() || (isThinkingDampedFlow() && dampedChatFollowStep())) return true
  pinChatToBottom()
  return false
}

function followTick() {
  const again = pinStreamingChatToBottom() || performance.now() < chatBottomFollowHoldUntil
  chatBottomFollowRaf = again ? requestAnimationFrame(followTick) : 0
}

/** Reads no layout, so it may be called for every streamed piece. */
function requestChatBottomFollow(holdMs = 0) {
  chatBottomFollowHoldUntil = Math.max(chatBottomFollowHoldUntil, performance.now() + holdMs)
  if (!chatBottomFollowRaf) chatBottomFollowRaf = requestAnimationFrame(followTick)
}

export const followChatStreamGrowth = () => requestChatBottomFollow()

/** Fonts, images and diagrams can settle a frame late. */
export const scheduleStreamingChatFollow = () => requestChatBottomFollow(2 * FRAME_MS)

export const startThinkingTransitionPin = () =>
  requestChatBottomFollow(motionMs('--motion-slow') + TRANSITION_MARGIN_MS)

/** Opening or closing can scroll the summary into view, which must not count as leaving the bottom. True on a change. */
export function setStreamingDetailsOpen(details: HTMLDetailsElement, nextOpen: boolean) {
  if (details.open === nextOpen) return false
  details.open = nextOpen
  if (getChatAutoFollow()) withSessionScrollCaptureSuppressed(startThinkingTransitionPin)
  return true
}

export function bindThinkingTransitionFollow() {
  const isFollowedFold = ({ propertyName, target }: TransitionEvent) =>
    propertyName === 'grid-template-rows' &&
    isCurrentSessionSending() &&
    target instanceof Element &&
    target.closest(THINKING_PARTS)
  chatList.addEventListener('transitionstart', (event) => isFollowedFold(event) && startThinkingTransitionPin())
  chatList.addEventListener('transitionend', (event) => isFollowedFold(event) && requestChatBottomFollow())
}
