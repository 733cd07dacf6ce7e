// Each session's reading position, kept for as long as the page lives.

import { chatList, currentSessionId } from '../../sessions/chat-state.ts'
import { setChatAutoFollow } from '../../sessions/view-state.ts'
import { cancelChatScrollToBottom, updateLastTurnFloat } from './overlays.ts'
import { isChatNearBottom, maxChatScroll } from './position.ts'
import { startChatFollowSettle } from './settle.ts'

const SAVE_DELAY_MS = 150
/** The scroll events of a programmatic scroll arrive after the code that caused them has ended. */
const SUPPRESSION_TAIL_MS = 120

interface SessionScrollPosition {
  scrollTop: number
  atBottom: boolean
}

const sessionScrollPositions = new Map<string, SessionScrollPosition>()
let suppressionDepth = 0
let saveTimer: number | undefined

export const isSessionScrollCaptureSuppressed = () => suppressionDepth > 0

export function beginSessionScrollCaptureSuppression() {
  suppressionDepth++
}

export function endSessionScrollCaptureSuppression() {
  setTimeout(() => suppressionDepth--, SUPPRESSION_TAIL_MS)
}

export function withSessionScrollCaptureSuppressed<T>(scroll: () => T): T {
  beginSessionScrollCaptureSuppression()
  try {
    return scroll()
  } finally {
    endSessionScrollCaptureSuppression()
  }
}

export function captureSessionScrollPosition(sessionId: string, { force = false } = {}) {
  if ((isSessionScrollCaptureSuppressed() && !force) || !chatList.scrollHeight) return
  sessionScrollPositions.set(sessionId, { scrollTop: chatList.scrollTop, atBottom: isChatNearBottom() })
}

export function scheduleSessionScrollSave(sessionId: string) {
  clearTimeout(saveTimer)
  saveTimer = setTimeout(() => sessionId === currentSessionId && captureSessionScrollPosition(sessionId), SAVE_DELAY_MS)
}

export function clearSessionScrollPosition(sessionId: string) {
  sessionScrollPositions.delete(sessionId)
}

/** A session that was left at its bottom, or never seen, opens at the bottom. */
export function restoreSessionScrollPosition(sessionId: string) {
  cancelChatScrollToBottom()
  withSessionScrollCaptureSuppressed(() => {
    const saved = sessionScrollPositions.get(sessionId)
    const atBottom = saved?.atBottom ?? true
    chatList.scrollTop = saved && !atBottom ? saved.scrollTop : maxChatScroll()
    setChatAutoFollow(isChatNearBottom())
    if (atBottom) startChatFollowSettle()
    updateLastTurnFloat()
  })
}
