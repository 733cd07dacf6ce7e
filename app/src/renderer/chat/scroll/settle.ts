// Holds the chat at the bottom for a few seconds in which a finished answer still grows: diagrams, images, fonts.

import { currentSessionId } from '../../sessions/chat-state.ts'
import { getChatAutoFollow } from '../../sessions/view-state.ts'
import { pinChatToBottom } from './pin.ts'
import { lastAssistantBubble } from './position.ts'
import { captureSessionScrollPosition } from './saved-positions.ts'

const CHAT_FOLLOW_SETTLE_MAX_MS = 5000

let settling: { anchor: Element; sessionId: string; observer: ResizeObserver; deadline: number } | null = null

export const isChatFollowSettling = () => settling !== null

export function startChatFollowSettle() {
  stopChatFollowSettle({ capture: false })
  const anchor = lastAssistantBubble()
  if (!anchor) return
  const observer = new ResizeObserver(nudgeChatFollowSettle)
  observer.observe(anchor)
  const deadline = setTimeout(stopChatFollowSettle, CHAT_FOLLOW_SETTLE_MAX_MS)
  settling = { anchor, sessionId: currentSessionId, observer, deadline }
}

export function stopChatFollowSettle({ capture = true } = {}) {
  if (!settling) return
  const { anchor, sessionId, observer, deadline } = settling
  settling = null
  clearTimeout(deadline)
  observer.disconnect()
  // A list that was emptied for another session says nothing about anybody's reading position.
  if (capture && anchor.isConnected && sessionId === currentSessionId)
    captureSessionScrollPosition(sessionId, { force: true })
}

export function nudgeChatFollowSettle() {
  if (!settling) return
  if (settling.anchor !== lastAssistantBubble()) stopChatFollowSettle()
  else if (getChatAutoFollow()) pinChatToBottom()
  else stopChatFollowSettle({ capture: false })
}
