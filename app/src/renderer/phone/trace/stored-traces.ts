// The traces of earlier answers: each is fetched once, and opens from a button above its answer.
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { $ } from '../../ui/dom.ts'
import { html, insertHtml } from '../../ui/markup.ts'
import type { MessageRow } from '../conversation/messages.ts'
import { messagesFollower } from '../frame/follow-scroll.ts'
import { t } from '../language.ts'
import { call } from '../link/connection.ts'
import { showSheet } from './trace-sheet.ts'

const historicalTraceCache = new Map<number, readonly TraceEntry[]>()

export function traceEntryHtml(messageId: number) {
  const rounds = historicalTraceCache.get(messageId)?.length
  return html`${rounds && html`<button type="button" class="msg-thinking-entry">${t('trace_rounds', rounds)} ▸</button>`}`
}

export const openTraceSheetForMessage = (messageId: number) => showSheet(historicalTraceCache.get(messageId) ?? null)

/** From the newest answer back. No session is named: that would ask for its running task instead. */
export async function attachHistoricalTraces(rows: readonly MessageRow[], overtaken: AbortSignal) {
  for (const { id: messageId, role } of [...rows].reverse()) {
    if (role !== 'assistant' || historicalTraceCache.has(messageId)) continue
    const record = await call('trace.get', { messageId }).catch(() => null)
    if (overtaken.aborted) return
    if (!record?.trace.length) continue
    historicalTraceCache.set(messageId, record.trace as TraceEntry[])
    const bubble = $('messages').querySelector(`[data-message-id="${messageId}"] .bubble`)
    if (bubble) insertHtml(bubble, 'beforebegin', traceEntryHtml(messageId))
    messagesFollower.schedule()
  }
}
