// Brings the chat to its exact bottom: at once, throttled, or when the layout has come to rest.

import { chatList, currentSessionId } from '../../sessions/chat-state.ts'
import { getChatAutoFollow, setChatAutoFollow } from '../../sessions/view-state.ts'
import { updateLastTurnFloat } from './overlays.ts'
import { isChatNearBottom, maxChatScroll } from './position.ts'
import { captureSessionScrollPosition } from './saved-positions.ts'
import { startChatFollowSettle } from './settle.ts'

const SCROLL_CHAT_THROTTLE_MS = 100
const LAYOUT_WAIT_MAX_MS = 80

let throttleTimer: number | undefined
let pinFrame = 0

export function pinChatToBottom() {
  chatList.scrollTop = maxChatScroll()
  updateLastTurnFloat()
}

function pinAndFollow() {
  setChatAutoFollow(true)
  pinChatToBottom()
  captureSessionScrollPosition(currentSessionId, { force: true })
}

/** Without `force`, a user who has left the bottom stays where they are. */
export function scrollChatToBottomNow({ force = false } = {}) {
  if (!force && !getChatAutoFollow() && !isChatNearBottom()) return updateLastTurnFloat()
  const sessionId = currentSessionId
  cancelAnimationFrame(pinFrame)
  pinFrame = requestAnimationFrame(() => sessionId === currentSessionId && pinAndFollow())
}

export function scrollChatToBottom({ force = false } = {}) {
  if (force) {
    clearTimeout(throttleTimer)
    throttleTimer = undefined
    return scrollChatToBottomNow({ force })
  }
  throttleTimer ??= setTimeout(() => {
    throttleTimer = undefined
    scrollChatToBottomNow()
  }, SCROLL_CHAT_THROTTLE_MS)
}

const afterTwoFrames = (step: () => void) => requestAnimationFrame(() => requestAnimationFrame(step))

/** Shows the end of the last answer, unless the user is reading further up. */
export async function ensureChatScrollAfterLayout() {
  // A hidden page gets no frames, and the end of a turn must not wait for one.
  if (!document.hidden)
    await new Promise<void>((resolve) => {
      afterTwoFrames(resolve)
      setTimeout(resolve, LAYOUT_WAIT_MAX_MS)
    })
  if (!getChatAutoFollow()) return
  pinAndFollow()
  startChatFollowSettle()
}
