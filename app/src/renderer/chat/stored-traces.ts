// The thinking of earlier replies: where a reply's trace is, and fetching those that lie in the trace store.

import { textOf } from '../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { gwState } from '../core/gateway.ts'
import { trackArtifactsFromStoredTrace } from '../panes/files/store/trace-artifacts.ts'
import { messages, type ViewMessage } from '../sessions/chat-state.ts'
import type { AssistantBubbleRequest } from '../trace/bubble-content.ts'
import { renderAssistantBubbleContent } from '../trace/bubble-content.ts'
import { splitPersistedAssistantTrace } from '../trace/stored-reply.ts'
import { tracePrefs } from '../trace/trace-prefs.ts'
import { wasCutShort } from '../turn/records/state-snapshot.ts'
import type { AgentTraceRecord } from '../turn/records/trace-read-cache.ts'
import { peekAgentTraceRead, readAgentTraceRecord, readAgentTraceRecords } from '../turn/records/trace-read-cache.ts'
import { t } from '../ui/i18n.ts'
import { elementOf, html } from '../ui/markup.ts'

/** Without titles the rounds are open from the start, and a trimmed thought would have no way to be expanded. */
const replayTraceShape = () => (tracePrefs.showTitles ? 'display' : 'full')

/** `storedRunId` is set only when the trace is not at hand: neither inside the text nor left from the run. */
export function readReply(row: ViewMessage) {
  const { content: body, meta } = unpackMessageMeta(row.content)
  const inline = splitPersistedAssistantTrace(body)
  const trace: TraceEntry[] = inline.trace?.length ? inline.trace : (row.transientTrace ?? [])
  return {
    content: inline.content,
    trace,
    cutShort: row.cutShort,
    storedRunId: trace.length ? undefined : textOf(meta?.traceRunId) || undefined,
  }
}

export const peekStoredTrace = (runId: string) => replayOf(peekAgentTraceRead(runId, { shape: replayTraceShape() }))

function replayOf(record: AgentTraceRecord | null) {
  return record && { trace: record.trace, cutShort: wasCutShort(record.status) }
}

/** One request for the whole column; the reads of the single bubbles join it. */
export function prefetchSessionTraces() {
  const runIds = messages.flatMap((row) => (row.role === 'assistant' && readReply(row).storedRunId) || [])
  if (gwState.authed && runIds.length) void readAgentTraceRecords(runIds, { shape: replayTraceShape() })
}

function attachThinkingHydratePlaceholder(bubble: HTMLElement) {
  const summary = html`<summary class="msg-thinking-outer-summary">${t('chat_thinking_loading')}</summary>`
  const row = elementOf(html`<details class="msg-thinking-outer msg-thinking-hydrating">${summary}</details>`)
  bubble.prepend(row)
  return row
}

/** A bubble whose trace can't be had keeps its answer alone; the next render asks again. */
export async function hydrateAssistantTraceFromStore(
  bubble: HTMLElement,
  runId: string,
  reply: AssistantBubbleRequest,
) {
  if (!gwState.authed) return
  const placeholder = attachThinkingHydratePlaceholder(bubble)
  try {
    const replay = replayOf(await readAgentTraceRecord(runId, { shape: replayTraceShape() }))
    if (!replay?.trace.length || !bubble.isConnected) return
    renderAssistantBubbleContent(bubble, { ...reply, ...replay })
    trackArtifactsFromStoredTrace(replay.trace, { traceRunId: runId })
  } catch (error) {
    console.warn('加载思考过程失败:', error)
  } finally {
    placeholder.remove()
  }
}
