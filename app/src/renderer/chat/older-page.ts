// Puts an older page of messages above those on screen, and holds the reader's place while it settles.

import { chatList, currentSessionId } from '../sessions/chat-state.ts'
import { getChatAutoFollow } from '../sessions/view-state.ts'
import { layoutChatNav } from './chat-nav.ts'
import { appendRenderedMessageAtIndex } from './render-chat.ts'
import { topInChatList } from './scroll/position.ts'
import { captureSessionScrollPosition } from './scroll/saved-positions.ts'
import { chatUserScrollSeq, isUserScrollingChat } from './scroll/user-scroll.ts'

const HOLD_FRAMES = 72
const HOLD_SIZE_WATCH_MS = 1500

export interface PrependScrollBase {
  /** The first message before the insert, and how far below the list's top edge it stood. */
  anchor: Element
  portTopBefore: number
  inserted: Element[]
}

/** For rows that were just put at the front of `messages`. Null: the caller must rebuild the column. */
export function prependOlderMessagesIncrementally(olderCount: number): PrependScrollBase | null {
  const anchor = chatList.querySelector(':scope > :is(.msg-turn, .msg)')
  if (!anchor) return null
  const portTopBefore = topInChatList(anchor)
  const countBefore = chatList.childElementCount
  const appended = () => [...chatList.children].slice(countBefore)
  try {
    for (let index = 0; index < olderCount; index++) appendRenderedMessageAtIndex(index)
  } catch (error) {
    console.warn('增量插入失败，退回整屏重渲染:', error)
    for (const element of appended()) element.remove()
    return null
  }
  const inserted = appended()
  if (!inserted.length) return null
  anchor.before(...inserted)
  layoutChatNav()
  return { anchor, portTopBefore, inserted }
}

/** Images, diagrams and thinking areas go on growing above the reader, so the drift is corrected for a while. */
export function holdChatScrollAfterPrepend({ anchor, portTopBefore, inserted }: PrependScrollBase) {
  let wanted = portTopBefore
  let applied = chatList.scrollTop
  let userSeq = chatUserScrollSeq

  function correct() {
    if (!anchor.isConnected) return
    const moved = chatList.scrollTop - applied
    if (moved && (userSeq !== chatUserScrollSeq || isUserScrollingChat() || getChatAutoFollow())) wanted -= moved
    userSeq = chatUserScrollSeq
    const drift = topInChatList(anchor) - wanted
    if (Math.abs(drift) >= 1) {
      chatList.scrollTop += drift
      captureSessionScrollPosition(currentSessionId, { force: true })
    }
    applied = chatList.scrollTop
  }

  function holdFor(frames: number) {
    correct()
    if (frames) requestAnimationFrame(() => holdFor(frames - 1))
  }
  holdFor(HOLD_FRAMES)

  const observer = new ResizeObserver(correct)
  for (const element of inserted) observer.observe(element)
  setTimeout(() => observer.disconnect(), HOLD_SIZE_WATCH_MS)
}
