// Projects the stored messages of a session into what the model reads of them, and builds the messages of a turn.

import type { ChatContentPart, ChatMessage, MessageRow } from '../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { messageContentText } from '../../foundation/messages/message-text.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { stripReadinessNotes } from '../tool-calls/tool-guardrails.ts'
import { persistableTurnText, TURN_EMPTY_REPLY_TEXT } from '../turn/turn-delivery.ts'
import {
  type CompletionCapOptions,
  cutStoredText,
  foldOlderCompletionMessages,
  resolveCompletionCaps,
  trimMessagesToCharBudget,
} from './completion-fold.ts'
import {
  ATTACHMENT_SECTION_MARKER,
  applyTurnRideToCompletionMessages,
  attachTurnRideToUserContent,
  buildCurrentTaskText,
  findCurrentTaskIndex,
  SESSION_HISTORY_HEADER,
  unwrapCurrentTaskPlainText,
  wrapCurrentTaskParts,
} from './system-prompt-pack.ts'

/** So far back a turn's history reaches. Most of it is folded. */
export const HISTORY_MESSAGES_MAX = 120
/** What the user laid down on the first day holds for a conversation of weeks. */
export const HISTORY_OPENING_MESSAGES = 20
/** Short enough to stand whole in a digest. */
const GAP_NOTE = '（程序提示：中间的对话从这里略去，前面的要求后来可能改过；拿不准先用 session_recall 按关键词查）'
/** In place of a message's id, which the one being sent may not have yet. */
export const NEWEST_QUESTION = 0

const WEAK_ASSISTANT_REPLIES: ReadonlySet<string> = new Set(['', '(空响应)', '已停止生成。'])
const TRANSCRIPT_ROLES: ReadonlySet<unknown> = new Set(['user', 'assistant'])
const TRANSCRIPT_FIELDS = [
  'id',
  'role',
  'content',
  'created_at',
  'tool_calls',
  'tool_call_id',
  'name',
  'reasoning',
] as const

/** A message as the ledger or a view holds it; a view adds fields of its own. */
export interface StoredMessage {
  role?: string
  /** With its envelope; the message being sent may hold parts. */
  content?: unknown
  reasoning?: unknown
  meta?: unknown
  [field: string]: unknown
}

export interface TranscriptMessage {
  /** Missing until the message is stored. */
  id?: number
  role: 'user' | 'assistant'
  content?: unknown
  created_at?: unknown
  tool_calls?: unknown
  tool_call_id?: unknown
  name?: unknown
  reasoning?: string
}

/** How a page or the main process reads stored texts. */
export interface HistoryHelpers {
  unpackUserContent?: (raw: string) => string
  unpackAssistantMeta?: (raw: string) => { content: string; meta?: unknown }
  /** Splits off a thinking trace that is stored inside the text. */
  splitPersistedAssistantTrace?: (raw: string) => { content: string; trace: unknown }
  /** A reply told from the tool facts of a trace. */
  toolFallback?: (trace: unknown[]) => string
  compactPlainText?: (text: string, maxChars: number) => string
}

/** The current task as the composer prepared it; used when images are to be sent. */
export interface PreparedTask {
  content?: unknown
  hasImages?: boolean
  textForStorage?: string
  /** What the user typed, alone. */
  multimodalPlainText?: string
}

export function completionHistoryHelpers(): HistoryHelpers {
  return {
    unpackUserContent: (raw) => unpackMessageMeta(raw).content,
    unpackAssistantMeta: (raw) => ({ content: unpackMessageMeta(raw).content, meta: null }),
    compactPlainText: (text, maxChars) => text.slice(0, maxChars),
  }
}

/** Only what people and the model said, without envelopes opened or view fields kept. */
export function transcriptFromMessages(messages: unknown): TranscriptMessage[] {
  if (!Array.isArray(messages)) return []
  return (messages as (StoredMessage | null)[]).flatMap((message) => {
    if (!message || !TRANSCRIPT_ROLES.has(message.role)) return []
    const kept: Record<string, unknown> = {}
    for (const field of TRANSCRIPT_FIELDS) if (message[field] !== undefined) kept[field] = message[field]
    const reasoning = typeof message.reasoning === 'string' ? message.reasoning.trim() : ''
    if (reasoning) kept.reasoning = reasoning
    else delete kept.reasoning
    return [kept as unknown as TranscriptMessage]
  })
}

const isWeakAssistantReply = (text: unknown): boolean => WEAK_ASSISTANT_REPLIES.has(String(text ?? '').trim())

const replyFromTrace = (trace: unknown, helpers: HistoryHelpers) =>
  Array.isArray(trace) && trace.length ? (helpers.toolFallback?.(trace) ?? '') : ''

/** What a stored reply said to the user. Its thinking never becomes text of a later turn. */
export function assistantTextFromMessage(message: { content?: unknown }, helpers: HistoryHelpers = {}): string {
  const raw = messageContentText(message.content)
  const body = helpers.unpackAssistantMeta?.(raw).content ?? raw
  const { content, trace } = helpers.splitPersistedAssistantTrace?.(body) ?? { content: body, trace: null }
  let text = content.trim()
  if (isWeakAssistantReply(text)) text = replyFromTrace(trace, helpers).trim() || text
  const reply = stripReadinessNotes(text)
  if (reply) return reply
  return text.includes('完成验收') ? TURN_EMPTY_REPLY_TEXT : ''
}

/** The text to store for a reply, so that the next turn needs nothing but it. */
export function persistableAssistantText(reply: unknown, trace?: unknown, helpers: HistoryHelpers = {}): string {
  const text = String(reply ?? '')
  return persistableTurnText((isWeakAssistantReply(text) && replyFromTrace(trace, helpers)) || text)
}

// ---- Whose history -----------------------------------------------------------------------------------------------

/** A snapshot that later changes of the messages or their meta don't reach. */
export function cloneHistoryMessages<T>(list: readonly T[] | null | undefined): T[] {
  return (list ?? []).map((entry) => {
    if (typeof entry !== 'object' || entry === null) return entry
    const { meta } = entry as StoredMessage
    return typeof meta === 'object' && meta !== null ? { ...entry, meta: { ...meta } } : { ...entry }
  })
}

/**
 * `rows` are the newest `limit` ones, and before them those with which the conversation began. Side by side they would tell
 * of a rule that was changed in between as if it held, and that nothing else was ever said.
 */
export function markHistoryGap(rows: readonly MessageRow[], limit: number): MessageRow[] {
  const at = rows.length - limit
  const next = rows[at]
  if (at < HISTORY_OPENING_MESSAGES || !next) return [...rows]
  return rows.toSpliced(at, 0, { ...next, id: 0, role: 'user', createdAt: 0, content: GAP_NOTE, reasoning: null })
}

export interface RecentTurnMessage {
  id: number
  role: 'user' | 'assistant'
  content: string
  created_at: unknown
}

/**
 * The history of a turn without a window, oldest first. With `lastId` it ends there: another process may have gone on in
 * the session meanwhile.
 */
export async function loadRecentTurnMessages(
  gateway: GatewayCaller,
  sessionId: string,
  limit = HISTORY_MESSAGES_MAX,
  lastId = Number.POSITIVE_INFINITY,
): Promise<RecentTurnMessage[]> {
  const rows = await gateway.invokeRpc('memory.messages_recent', {
    sessionId,
    limit,
    opening: HISTORY_OPENING_MESSAGES,
  })
  if (!Array.isArray(rows)) return []
  return (markHistoryGap(rows, limit) as (MessageRow & { created_at?: unknown })[])
    .filter((row) => (row.role === 'user' || row.role === 'assistant') && !(row.id > lastId))
    .map((row) => ({
      id: row.id,
      role: row.role as 'user' | 'assistant',
      content: String(row.content ?? ''),
      created_at: row.createdAt ?? row.created_at,
    }))
}

// ---- The messages of a turn --------------------------------------------------------------------------------------

/** The task without the attachment listing that the composer wrote after it. */
function typedTaskText(prepared: PreparedTask, stored: string) {
  const typed = prepared.multimodalPlainText?.trim()
  if (typed) return typed
  const attachments = stored.indexOf(`\n${ATTACHMENT_SECTION_MARKER}`)
  return attachments < 0 ? stored : stored.slice(0, attachments).trim()
}

let days: Intl.DateTimeFormat | undefined // the first one of a process takes 15 ms to make
const dayOf = (at?: number) => (days ??= new Intl.DateTimeFormat('zh-CN', { dateStyle: 'full' })).format(at)

/** 'Tomorrow' follows the day on which it was said, and may be read weeks later. */
export const withDaySaid = (text: string, at: number) => (at ? `（说于${dayOf(at)}）\n${text}` : text)

/**
 * System message, history, current task with its ride; folded and trimmed. The history includes the message being sent,
 * as it was stored.
 */
export function buildCompletionMessagesFromHistory(
  messages: unknown,
  sysContent: string,
  prepared?: PreparedTask | null,
  includeImages = false,
  helpers: HistoryHelpers = {},
  turnRide = '',
  capOpts: CompletionCapOptions = {},
): ChatMessage[] {
  const transcript = transcriptFromMessages(messages)
  const real = findCurrentTaskIndex(transcript)
  const taskAt = real < 0 ? transcript.findLastIndex((message) => message.role === 'user') : real

  const { messageMaxChars, lastUserMaxChars } = resolveCompletionCaps(capOpts)
  const taskMaxChars = lastUserMaxChars - buildCurrentTaskText('').length
  const cutTask = (text: string) => cutStoredText(text, taskMaxChars, NEWEST_QUESTION)
  const result: ChatMessage[] = sysContent ? [{ role: 'system', content: sysContent }] : []
  for (const [i, message] of transcript.entries()) {
    const stored = messageContentText(message.content)
    const text =
      message.role === 'user'
        ? (helpers.unpackUserContent?.(stored) ?? stored)
        : assistantTextFromMessage(message, helpers)
    if (i === taskAt) {
      const task =
        includeImages && Array.isArray(prepared?.content)
          ? wrapCurrentTaskParts(prepared.content as ChatContentPart[], cutTask(typedTaskText(prepared, text)))
          : buildCurrentTaskText(cutTask(text))
      result.push({ role: 'user', content: attachTurnRideToUserContent(task, turnRide) ?? '' })
    } else {
      const { id, role, reasoning } = message
      const said = id ? cutStoredText(text, messageMaxChars, id) : text
      const at = Number(message.created_at)
      const isOfEarlierDay = role === 'user' && i < taskAt && at && dayOf(at) !== dayOf()
      const content = isOfEarlierDay ? withDaySaid(said, at) : said
      result.push(reasoning ? { role, content, reasoning } : { role, content })
    }
  }
  return trimMessagesToCharBudget(foldOlderCompletionMessages(result, helpers, capOpts), capOpts)
}

/**
 * What a request tells of the conversation before the message being sent, as one text for the planner. 'Yes, build it' means
 * a list that stands there, and its workers need all of that.
 */
export function buildSessionChatHistoryFromMessages(request: readonly ChatMessage[]): string {
  const sending = request.findLastIndex(({ role }) => role === 'user')
  const rows = request.slice(0, Math.max(0, sending)).flatMap(({ role, content }) => {
    const text = role === 'user' ? unwrapCurrentTaskPlainText(content) : messageContentText(content).trim()
    return text && role !== 'system' ? `[${role}]\n${text}` : []
  })
  return rows.length ? `${SESSION_HISTORY_HEADER}\n${rows.join('\n\n')}` : ''
}

// ---- Continuing a paused run -------------------------------------------------------------------------------------

/** Everything up to and including the current task. */
function extractBookPrefixMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  const task = findCurrentTaskIndex(messages)
  return task < 0 ? [...messages] : messages.slice(0, task + 1)
}

/** What the run added after the current task. */
function extractInTurnLoopTail(liveMessages: readonly ChatMessage[]): ChatMessage[] {
  const task = findCurrentTaskIndex(liveMessages)
  return task < 0 ? [] : liveMessages.slice(task + 1)
}

/**
 * The request of a continued run: the turn's messages as first built, with the present ride, and the run's own rounds.
 * History that was compacted inside the run is dropped, for the archive in the ride stands for it.
 */
export function reprojectContinueLoopMessages(options: {
  prefixMessages?: readonly ChatMessage[] | null
  liveLoopMessages?: readonly ChatMessage[] | null
  turnRide?: string
}): ChatMessage[] {
  const live = options.liveLoopMessages ?? []
  // Behind the task stand the answers of a goal's earlier turns, and the run has them too.
  const prefix = extractBookPrefixMessages(options.prefixMessages?.length ? options.prefixMessages : live)
  if (!prefix.length) return [...live]
  return [...applyTurnRideToCompletionMessages(prefix, options.turnRide), ...extractInTurnLoopTail(live)]
}
