// The last message window of recently viewed sessions, and the marks that say whether it may be used.
import type { MessageRow } from '../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { ViewMessage } from './chat-state.ts'

/** Rows of a session's first page, and the largest window that is kept when the user leaves. */
export const CHAT_INITIAL_LOAD_LIMIT = 32
export const CHAT_LOAD_MORE_LIMIT = 30
/** Wider than a page, so that one step usually reaches the turn's user message. */
export const CHAT_TURN_ALIGN_FETCH = 100
export const CHAT_TURN_ALIGN_MAX_ROWS = 500
const MAX_CACHED_SESSIONS = 16

/** In order of use, the most recent last. */
const sessionMessageCache = new Map<string, ViewMessage[]>()
/** Outlasts the cached window: the one on screen is still only the tail of its session. */
const sessionCacheHasMore = new Set<string>()
/** The ledger changed behind the view. */
const sessionMessageCacheStale = new Set<string>()
/** A reload was put off because the session's run was live. */
const sessionCacheDiverged = new Set<string>()

export function gatewayRowsToMessages(rows: readonly MessageRow[]): ViewMessage[] {
  return rows.flatMap(({ id, role, content, reasoning, createdAt }) => {
    if (role !== 'user' && role !== 'assistant') return []
    const { meta } = unpackMessageMeta(content)
    return {
      id,
      localMsgId: id,
      role,
      content,
      ...(meta?.inputText && { displayContent: meta.inputText }),
      ...(meta && { meta }),
      ...(reasoning?.trim() && { reasoning }),
      created_at: createdAt,
    }
  })
}

const cloneChatMessage = (message: ViewMessage): ViewMessage => ({
  ...message,
  ...(message.meta && { meta: { ...message.meta } }),
})

function touchSessionCacheLru(sessionId: string, window: ViewMessage[]) {
  sessionMessageCache.delete(sessionId)
  sessionMessageCache.set(sessionId, window)
}

function trimSessionMessageCache() {
  for (const sessionId of sessionMessageCache.keys())
    if (sessionMessageCache.size > MAX_CACHED_SESSIONS) sessionMessageCache.delete(sessionId)
}

export function saveSessionMessageCache(sessionId: string, messageList: readonly ViewMessage[]) {
  touchSessionCacheLru(sessionId, messageList.map(cloneChatMessage))
  sessionMessageCacheStale.delete(sessionId)
  trimSessionMessageCache()
}

/** Copies; null without a window or for an empty one. */
export function getSessionMessageCache(sessionId: string): ViewMessage[] | null {
  const window = sessionMessageCache.get(sessionId)
  if (!window?.length) return null
  touchSessionCacheLru(sessionId, window)
  return window.map(cloneChatMessage)
}

/** A stale session has no window. */
export const sessionHasPaintableCache = (sessionId: string) => Boolean(sessionMessageCache.get(sessionId)?.length)

export const getSessionCacheHasMore = (sessionId: string) => sessionCacheHasMore.has(sessionId)

export function setSessionCacheHasMore(sessionId: string, hasMore: boolean) {
  if (hasMore) sessionCacheHasMore.add(sessionId)
  else sessionCacheHasMore.delete(sessionId)
}

export function invalidateSessionMessageCache(sessionId: string) {
  sessionMessageCache.delete(sessionId)
  sessionMessageCacheStale.add(sessionId)
}

export const isSessionMessageCacheStale = (sessionId: string) => sessionMessageCacheStale.has(sessionId)

/** Follows a change that the view made to its own window. A session that is stale stays so. */
export function updateSessionMessageCache(sessionId: string, messageList: readonly ViewMessage[]) {
  if (!isSessionMessageCacheStale(sessionId)) saveSessionMessageCache(sessionId, messageList)
}

export function markSessionCacheDiverged(sessionId: string) {
  sessionCacheDiverged.add(sessionId)
}

export const isSessionCacheDiverged = (sessionId: string) => sessionCacheDiverged.has(sessionId)

export function clearSessionCacheDiverged(sessionId: string) {
  sessionCacheDiverged.delete(sessionId)
}
