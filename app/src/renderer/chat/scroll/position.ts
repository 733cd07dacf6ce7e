// Where the chat list stands.

import { CHAT_AUTO_SCROLL_THRESHOLD, chatList } from '../../sessions/chat-state.ts'

export const maxChatScroll = () => Math.max(0, chatList.scrollHeight - chatList.clientHeight)

export const isChatNearBottom = (box = chatList, threshold = CHAT_AUTO_SCROLL_THRESHOLD) =>
  box.scrollHeight - box.scrollTop - box.clientHeight <= threshold

/** In the unit of the scroll position: the page's zoom enlarges rectangles, but not that. */
export const topInChatList = (element: Element) =>
  (element.getBoundingClientRect().top - chatList.getBoundingClientRect().top) / chatList.currentCSSZoom

/** Looks from the end, so that a long chat costs nothing more. */
export function lastInChatList(selector: string) {
  let child = chatList.lastElementChild
  while (child && !child.matches(selector)) child = child.previousElementSibling
  return child
}

export const lastAssistantBubble = () => lastInChatList('.msg.assistant')
