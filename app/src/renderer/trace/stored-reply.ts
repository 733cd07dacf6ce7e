// The reply of a turn as it is shown and stored, and the thinking that older versions stored as text in front of it.

import { stripToolCallMarkup } from '../../agent/catalog/tool-call-fallback.ts'
import { textsBefore } from '../../agent/turn/turn-account.ts'
import { pickNormalizedAssistantReply, reasoningTextFromTrace } from '../../agent/turn/turn-delivery.ts'
import type { TraceEntry, TraceTool } from '../../foundation/messages/run-events.ts'
import { buildToolTraceFallbackReply } from '../chat/bubbles/tool-summary-reply.ts'

/**
 * Chooses the text that stands as a turn's reply, and takes an older stored body apart into reply
 * and trace rows. The parser reads line by line and depends on the exact marker, separator, indent
 * and arrow below, so changing one of them makes stored bodies unreadable to it.
 */
const THINKING_MARKER = '【思考过程】'
const REPLY_SEPARATOR = '\n\n---\n\n'
const TOOL_LINE_START = '  · '
const ARROW = ' → '

/** The answer; without one the reasoning, else an account of the tool calls. */
export function normalizeAssistantReplyForStorage(reply: string, trace: readonly TraceEntry[]): string {
  return pickNormalizedAssistantReply(stripToolCallMarkup(reply.trim()), trace, {
    reasoningFallback: reasoningTextFromTrace(trace),
    toolFallback: [buildToolTraceFallbackReply(trace), textsBefore('', trace)].filter(Boolean).join('\n\n'),
  })
}

function parseToolLine(text: string): TraceTool[] {
  // Splits at the last arrow, since the arguments may hold one too: "grep(a → b) → 3 hits" gives
  // the name "grep", the arguments "a → b" and the summary "3 hits".
  const arrow = text.lastIndexOf(ARROW)
  if (arrow < 0) return []
  const call = text.slice(0, arrow)
  // A call without parentheses does not match, and then its whole text becomes the name.
  const [, name = call, argsBrief = ''] = /^([^(]+)\((.*)\)$/.exec(call) ?? []
  return [{ name, argsBrief, summary: text.slice(arrow + ARROW.length) }]
}

function parseTraceFromPersisted(thinkingBlock: string): TraceEntry[] {
  const rows: TraceEntry[] = []
  const open = (fields: Pick<TraceEntry, 'round' | 'phase'>) =>
    rows.push({ ...fields, thought: '', fullThought: '', tools: [] })

  for (const line of thinkingBlock.replace(THINKING_MARKER, '').split('\n')) {
    // Lines belong to the row opened last. Before the first row, a tool line is dropped, while
    // other text opens round 1 as its phase.
    const row = rows.at(-1)
    const round = /^第 (\d+) 轮$/.exec(line)?.[1]
    if (round) open({ round: Number(round) })
    else if (line.startsWith(TOOL_LINE_START)) row?.tools.push(...parseToolLine(line.slice(TOOL_LINE_START.length)))
    else if (!line.trim()) continue
    else if (row) row.thought += row.thought ? `\n${line}` : line
    else open({ round: 1, phase: line.trim() })
  }
  return rows
}

/** `raw` is a stored body without its envelope. */
export function splitPersistedAssistantTrace(raw: string) {
  // The first separator ends the thinking, so later ones stay in the reply. Without marker or
  // separator the body is returned whole.
  const end = raw.startsWith(THINKING_MARKER) ? raw.indexOf(REPLY_SEPARATOR) : -1
  if (end < 0) return { content: raw, trace: null, thinkingRaw: null }
  const thinkingRaw = raw.slice(0, end)
  return { content: raw.slice(end + REPLY_SEPARATOR.length), trace: parseTraceFromPersisted(thinkingRaw), thinkingRaw }
}
