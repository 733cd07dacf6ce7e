// Reads a session's messages from the ledger in pages that begin where a turn begins.

import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { MessageRow } from '../../foundation/core-client/core-protocol.ts'
import { gatewayCall } from '../core/gateway.ts'
import {
  CHAT_INITIAL_LOAD_LIMIT,
  CHAT_LOAD_MORE_LIMIT,
  CHAT_TURN_ALIGN_FETCH,
  CHAT_TURN_ALIGN_MAX_ROWS,
} from './message-cache.ts'

const HISTORY_TIMEOUT_MS = 45_000

export interface MessagePage {
  /** Oldest first. */
  rows: MessageRow[]
  /** The rows reach the session's first one. */
  exhausted: boolean
}

type HistoryMethod = 'memory.messages_recent' | 'memory.messages_older'

async function gatewayCallHistoryWithTimeout(
  method: HistoryMethod,
  params: { sessionId: string; limit: number; beforeId?: number },
): Promise<MessageRow[]> {
  const rows = (await withTimeout(gatewayCall(method, params), HISTORY_TIMEOUT_MS, { message: `${method} 超时` })) ?? []
  // A broken answer must not pass for an empty conversation.
  if (!Array.isArray(rows)) throw new Error(`${method} 返回了非数组`)
  return rows
}

/** Adds the beginning of the turn that the page starts in. A turn longer than the limit keeps its cut head. */
export async function alignRowsToTurnStart(
  { rows, exhausted }: MessagePage,
  fetchOlder: (beforeId: number, limit: number) => Promise<MessageRow[]>,
): Promise<MessagePage> {
  for (let pulled = 0; pulled + CHAT_TURN_ALIGN_FETCH <= CHAT_TURN_ALIGN_MAX_ROWS; ) {
    const [head] = rows
    if (exhausted || !head || head.role === 'user') break
    const batch = await fetchOlder(head.id, CHAT_TURN_ALIGN_FETCH)
    pulled += batch.length
    const turnStart = Math.max(
      0,
      batch.findLastIndex(({ role }) => role === 'user'),
    )
    rows = [...batch.slice(turnStart), ...rows]
    // What the batch holds in front of the turn is still to be paged in.
    exhausted = batch.length < CHAT_TURN_ALIGN_FETCH && turnStart === 0
  }
  return { rows, exhausted }
}

const olderRowsOf = (sessionId: string) => (beforeId: number, limit: number) =>
  gatewayCallHistoryWithTimeout('memory.messages_older', { sessionId, beforeId, limit })

export async function readNewestPage(sessionId: string) {
  const limit = CHAT_INITIAL_LOAD_LIMIT
  const rows = await gatewayCallHistoryWithTimeout('memory.messages_recent', { sessionId, limit })
  return alignRowsToTurnStart({ rows, exhausted: rows.length < limit }, olderRowsOf(sessionId))
}

export async function readOlderPage(sessionId: string, beforeId: number) {
  const fetchOlder = olderRowsOf(sessionId)
  const rows = await fetchOlder(beforeId, CHAT_LOAD_MORE_LIMIT)
  return alignRowsToTurnStart({ rows, exhausted: rows.length < CHAT_LOAD_MORE_LIMIT }, fetchOlder)
}
