// Bounds a request in characters: older history becomes one short message, and each message and the whole are cut to
// their caps. The current task is never folded or dropped.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import type { ChatContentPart, ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { isChatImagePart } from '../../foundation/llm/outbound-images.ts'
import { IMAGE_PART_EQUIV_CHARS } from '../../foundation/llm/token-estimate.ts'
import { FOLDED_HISTORY_HEADER, isTextPart, messageContentText } from '../../foundation/messages/message-text.ts'
import { shortenCalls } from '../../foundation/messages/shorten-calls.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { findCurrentTaskIndex, joinTurnRide, splitTurnRide } from './system-prompt-pack.ts'

export interface CompletionCaps {
  /** The history before the current task, together. */
  historyMaxChars: number
  /** One message of the history. */
  messageMaxChars: number
  lastUserMaxChars: number
  turnRideMaxChars: number
  /** The whole request: what the endpoint or its proxy accepts, not when history is compacted. */
  requestMaxChars: number
  /** How many messages folding keeps word for word. */
  recentTurns: number
  foldedMaxChars: number
  /** One tool result after the current task. */
  toolResultMaxChars: number
}

const CAP_LIMIT_KEYS = {
  historyMaxChars: 'completionHistoryMaxChars',
  messageMaxChars: 'completionMessageMaxChars',
  lastUserMaxChars: 'completionLastUserMaxChars',
  turnRideMaxChars: 'completionTurnRideMaxChars',
  requestMaxChars: 'llmRequestMaxChars',
  recentTurns: 'completionRecentTurns',
  foldedMaxChars: 'completionFoldedMaxChars',
  toolResultMaxChars: 'toolResultMaxJson',
} as const satisfies Record<keyof CompletionCaps, keyof typeof AGENT_LIMITS_DEFAULTS>
const CAP_NAMES = Object.keys(CAP_LIMIT_KEYS) as (keyof CompletionCaps)[]

function capsFrom(capOf: (name: keyof CompletionCaps) => number): CompletionCaps {
  return Object.fromEntries(CAP_NAMES.map((name) => [name, capOf(name)])) as unknown as CompletionCaps
}

const DEFAULT_COMPLETION_CAPS: Readonly<CompletionCaps> = Object.freeze(
  capsFrom((name) => {
    const value = Number(AGENT_LIMITS_DEFAULTS[CAP_LIMIT_KEYS[name]])
    // A missing cap would silently shrink the context.
    if (!(value > 0))
      throw new Error(`agent-limits 缺少上限键 ${CAP_LIMIT_KEYS[name]}（session-context 的默认预算从这里取）`)
    return value
  }),
)

/** The caps that a tier's limits set. */
export const completionCapsOf = (limits: AgentLimits): CompletionCaps =>
  capsFrom((name) => limits[CAP_LIMIT_KEYS[name]])

/** Filled in for the caller; stored with the request snapshot of the run. */
export interface ContextAudit {
  fold?: {
    foldedCount: number
    keptRecentTurns: number
    foldedChars: number
    foldMaxChars: number
    cutRole: string | null
  }
  /** Only when something was dropped or shortened. */
  trim?: {
    droppedByHistoryBudget: number
    droppedByRequestCap: number
    perMessageTruncated: number
    messagesIn: number
    messagesOut: number
    systemMessages: number
    requestMaxChars: number
  }
  [field: string]: unknown
}

export interface CompletionCapOptions extends Partial<CompletionCaps> {
  audit?: ContextAudit
}

export interface FoldHelpers {
  compactPlainText?: (text: string, maxChars: number) => string
}

export const resolveCompletionCaps = (opts: CompletionCapOptions): CompletionCaps =>
  capsFrom((name) => {
    const value = opts[name]
    return typeof value === 'number' && Number.isFinite(value) && value > 0
      ? Math.max(1, Math.floor(value))
      : DEFAULT_COMPLETION_CAPS[name]
  })

// ---- Lengths -----------------------------------------------------------------------------------------------------

function partCharLen(part: unknown): number {
  if (typeof part === 'string') return part.length
  if (typeof part !== 'object' || part === null) return 0
  if (isChatImagePart(part)) return IMAGE_PART_EQUIV_CHARS
  return isTextPart(part) ? part.text.length : JSON.stringify(part).length
}

/** Images count by a fixed equivalent, not by their encoded size. */
export function contentCharLen(content: unknown): number {
  if (content === null || content === undefined) return 0
  if (Array.isArray(content)) return content.reduce<number>((sum, part) => sum + partCharLen(part), 0)
  return typeof content === 'object' ? JSON.stringify(content).length : String(content).length
}

const toolCallsText = (message: ChatMessage | null) =>
  message?.tool_calls?.length ? JSON.stringify(message.tool_calls) : ''

// Every request measures the whole transcript again, and nobody changes a list of calls.
const callLengths = new WeakMap<object, number>()

function toolCallsCharLen(message: ChatMessage | null): number {
  const calls = message?.tool_calls
  return calls?.length ? callLengths.getOrInsertComputed(calls, () => toolCallsText(message).length) : 0
}

const requestCharLen = (message: ChatMessage | null) => contentCharLen(message?.content) + toolCallsCharLen(message)

// ---- Cutting one message -----------------------------------------------------------------------------------------
// Half a surrogate pair at a cut would make some endpoints refuse the whole request, hence toWellFormed.

const CUT_NOTE_RE = /\n…（已截断(?:中间|，原文) \d+ 字符）/
const CUT_NOTE_CHARS = 40
const WHOLE_TEXT_HINT_CHARS = 80
/** What stands before the digest of older history. */
const FOLDED_HEAD_CHARS = 120

export function truncateText(text: string, maxChars: number, keepTail = false, hint = ''): string {
  if (maxChars <= 0) return ''
  if (text.length <= maxChars) return text
  // A second cut would replace the note of the first, and tell of a few missing characters only.
  if (text.length <= maxChars + CUT_NOTE_CHARS && CUT_NOTE_RE.test(text)) return text
  if (keepTail && maxChars >= 400) {
    const head = Math.floor(maxChars * 0.7)
    const tail = Math.max(64, maxChars - head)
    const note = `\n…（已截断中间 ${text.length - head - tail} 字符${hint}）\n`
    return text.slice(0, head).toWellFormed() + note + text.slice(-tail).toWellFormed()
  }
  return `${text.slice(0, maxChars).toWellFormed()}\n…（已截断，原文 ${text.length} 字符）`
}

/** Says where the rest is: a user who has the translation above saved wants it whole. */
export function cutStoredText(text: string, maxChars: number, messageId: number): string {
  if (text.length <= maxChars) return text
  const hint = `；要用原文，先用 session_recall 取全文：messageId=${messageId}`
  return truncateText(text, maxChars - CUT_NOTE_CHARS - WHOLE_TEXT_HINT_CHARS, true, hint)
}

/** Images stay, in their place; the text parts share the cap in order. */
function truncateParts(parts: unknown[], maxChars: number): ChatContentPart[] | '' {
  let total = 0
  const kept = parts.flatMap((part) => {
    if (isChatImagePart(part)) return [part]
    if (total >= maxChars) return []
    const room = maxChars - total
    const length = partCharLen(part)
    total = Math.min(maxChars, total + length)
    if (length <= room) return [part]
    const cut = (text: string) => `${text.slice(0, room).toWellFormed()}\n…（已截断）`
    if (isTextPart(part)) return [{ ...part, text: cut(part.text) }]
    return typeof part === 'string' ? [cut(part)] : []
  })
  if (kept.length === parts.length && kept.every((part, i) => part === parts[i])) return parts as ChatContentPart[]
  return kept.length ? (kept as ChatContentPart[]) : ''
}

function truncateContent(content: unknown, maxChars: number, keepTail = false): ChatMessage['content'] {
  if (content === null || content === undefined) return ''
  if (Array.isArray(content)) return maxChars > 0 ? truncateParts(content, maxChars) : content
  return truncateText(typeof content === 'object' ? JSON.stringify(content) : String(content), maxChars, keepTail)
}

/** The digest of older history has been cut to a cap of its own. */
const cutHistoryContent = (message: ChatMessage, { messageMaxChars }: CompletionCaps) =>
  isFoldedHistory(message) ? message.content : truncateContent(message?.content, messageMaxChars, true)

type TaskCaps = Pick<CompletionCaps, 'lastUserMaxChars' | 'turnRideMaxChars'>

/**
 * Cuts task and ride each to its own cap, so that a long ride never costs the task. The question often follows a long text
 * that it is about.
 */
function truncateLastUserKeepingTask(content: unknown, caps: TaskCaps): ChatMessage['content'] {
  const squeeze = (text: string) => {
    const { task, ride } = splitTurnRide(text)
    return joinTurnRide(truncateText(task, caps.lastUserMaxChars, true), truncateText(ride, caps.turnRideMaxChars))
  }
  if (!Array.isArray(content)) return squeeze(messageContentText(content))
  const parts = content as ChatContentPart[]
  const at = parts.findIndex(isTextPart)
  if (at < 0) return truncateContent(parts, caps.lastUserMaxChars + caps.turnRideMaxChars)
  const text = squeeze(parts[at]!.text!)
  return text === parts[at]!.text ? parts : parts.with(at, { ...parts[at]!, text })
}

const SHORT_ROUND_CHARS = 400

function shortenRound(message: ChatMessage): ChatMessage {
  const { content, tool_calls: calls } = message
  const short = { ...message, content: truncateContent(content, SHORT_ROUND_CHARS, true) }
  return calls ? { ...short, tool_calls: shortenCalls(calls, SHORT_ROUND_CHARS) } : short
}

// ---- Folding -----------------------------------------------------------------------------------------------------

function clip(text: string, maxChars: number) {
  return text.length <= maxChars ? text : `${text.slice(0, maxChars - 1).toWellFormed()}…`
}

const isFoldedHistory = (message: ChatMessage | null | undefined) =>
  messageContentText(message?.content).startsWith(FOLDED_HISTORY_HEADER)

function snippetOf(message: ChatMessage | null, maxChars: number, { compactPlainText }: FoldHelpers) {
  const calls = toolCallsText(message)
  const whole = messageContentText(message?.content) + (calls && `\n${calls}`)
  // By itself: a code block that a cut has left open would take the messages after it along.
  const text = compactPlainText?.(whole, whole.length) ?? whole
  // Runs over the whole history at every request, and the beginning of a message nearly always fills its snippet.
  let line = oneLine(text.slice(0, 4 * maxChars))
  if (line.length <= maxChars) line = oneLine(text)
  return `[${message?.role || '?'}] ${clip(line, maxChars)}`
}

/** How many of the texts fit, from the first one on. */
function countWithin(lengths: readonly number[], maxChars: number) {
  let room = maxChars
  const at = lengths.findIndex((length) => (room -= length) < 0)
  return at < 0 ? lengths.length : at
}

/** The greatest cap for each text with which all of them take no more than `room`. */
function fairShare(lengths: readonly number[], room: number): number {
  let left = room
  for (const [i, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = left / (lengths.length - i)
    if (length > share) return share
    left -= length
  }
  return room
}

const SNIPPET_MAX_CHARS = 800
const SNIPPET_MIN_CHARS = 80
/** Of the role in front of a snippet, and its line end. */
const SNIPPET_HEAD_CHARS = 13

/**
 * How much stays of each message. What the user has laid down holds for all that follows, above all in the first message,
 * and is mostly short: it gets its room before the answers, which can be looked up.
 */
function snippetLengths(older: readonly ChatMessage[], foldedMaxChars: number): number[] {
  const lengths = older.map(({ content }) => contentCharLen(content))
  const opening = older.findIndex(({ role }) => role === 'user')
  const isAnswer = (i: number) => older[i]!.role !== 'user'
  const answers = lengths.filter((_, i) => isAnswer(i))
  const questions = lengths.filter((_, i) => !isAnswer(i) && i !== opening)
  const sum = (texts: number[], max: number) => texts.reduce((total, length) => total + Math.min(length, max), 0)

  const openingMax = foldedMaxChars / 4 - SNIPPET_HEAD_CHARS // as much as `joinWithin` keeps of the beginning
  const room = foldedMaxChars - SNIPPET_HEAD_CHARS * older.length - Math.min(lengths[opening] ?? 0, openingMax)
  const capFor = (texts: number[], share: number) =>
    Math.floor(Math.min(SNIPPET_MAX_CHARS, Math.max(SNIPPET_MIN_CHARS, fairShare(texts, share))))
  const question = capFor(questions, Math.max(room / 2, room - sum(answers, SNIPPET_MAX_CHARS)))
  const answer = capFor(answers, room - sum(questions, question))
  return older.map((_, i) => (i === opening ? Math.floor(openingMax) : isAnswer(i) ? answer : question))
}

/** Of too many lines the middle goes: the first ones tell what the user is after, the last ones how it stands. */
function joinWithin(lines: readonly string[], maxChars: number): string {
  const all = lines.join('\n')
  if (all.length <= maxChars) return all
  const lengths = lines.map((line) => line.length + 1)
  const first = countWithin(lengths, maxChars / 4)
  const last = countWithin(lengths.slice(first).reverse(), (maxChars * 3) / 4 - CUT_NOTE_CHARS)
  const omitted = lines.length - first - last
  return [...lines.slice(0, first), `…（中间 ${omitted} 条略）`, ...lines.slice(first + omitted)].join('\n')
}

/** How many of the messages before the task can go word for word; the digest of the others needs room too. */
function countKeptWhole(history: readonly ChatMessage[], caps: CompletionCaps): number {
  const lengths = history.map((message) => contentCharLen(cutHistoryContent(message, caps)))
  if (countWithin(lengths, caps.historyMaxChars) === lengths.length) return lengths.length
  return Math.max(1, countWithin(lengths.reverse(), caps.historyMaxChars - caps.foldedMaxChars - FOLDED_HEAD_CHARS))
}

/** Replaces the older history by one user message; the very input list when there is nothing to fold. */
export function foldOlderCompletionMessages(
  messages: ChatMessage[],
  helpers: FoldHelpers = {},
  opts: CompletionCapOptions = {},
): ChatMessage[] {
  const caps = resolveCompletionCaps(opts)
  const { recentTurns, foldedMaxChars } = caps
  const rest = messages.filter((message) => message?.role !== 'system')
  const task = findCurrentTaskIndex(rest)
  const bookLength = task < 0 ? rest.length : task + 1
  const historyLength = Math.max(0, bookLength - 1)
  // Tool results stay with the assistant message that called for them, or go with it when there is no room.
  let fitting = historyLength - countKeptWhole(rest.slice(0, historyLength), caps)
  while (rest[fitting]?.role === 'tool') fitting++
  let cut = Math.max(bookLength - recentTurns, fitting)
  while (cut > fitting && rest[cut]?.role === 'tool') cut--
  if (cut <= 0) return messages

  const older = rest.slice(0, cut)
  // History that came folded and is longer by just that message: a digest of the digest would lose nearly all of it.
  if (cut === 1 && isFoldedHistory(older[0])) return messages
  const allowances = snippetLengths(older, foldedMaxChars)
  const lines = older.map((message, i) => snippetOf(message, allowances[i]!, helpers))
  if (opts.audit) {
    opts.audit.fold = {
      foldedCount: older.length,
      keptRecentTurns: recentTurns,
      foldedChars: older.reduce((sum, message) => sum + requestCharLen(message), 0),
      foldMaxChars: foldedMaxChars,
      cutRole: rest[cut]?.role ?? null,
    }
  }
  const content = [
    FOLDED_HISTORY_HEADER,
    `此前 ${older.length} 条已折叠。用本段恢复目标、约束、已改文件和未完成项；与【当前任务】冲突时以当前任务为准。`,
    '',
    joinWithin(lines, foldedMaxChars),
  ].join('\n')
  const system = messages.filter((message) => message?.role === 'system')
  return [...system, { role: 'user', content }, ...rest.slice(cut)]
}

// ---- Trimming ----------------------------------------------------------------------------------------------------

/** Cuts every message to its cap and drops the oldest history that does not fit. What needs no cut is not copied. */
export function fitMessagesToCharBudget(messages: ChatMessage[], opts: CompletionCapOptions = {}): ChatMessage[] {
  if (!messages.length) return messages
  const caps = resolveCompletionCaps(opts)
  const system = messages.filter((message) => message?.role === 'system')
  const rest = messages.filter((message) => message?.role !== 'system')
  let shortened = 0

  function withContent(message: ChatMessage, content: ChatMessage['content']): ChatMessage {
    if (content === message.content) return message
    if (contentCharLen(content) < contentCharLen(message.content)) shortened++
    return { ...message, content }
  }
  function cutTo(message: ChatMessage, maxChars: number) {
    return withContent(message, truncateContent(message.content, maxChars, true))
  }

  const realTask = findCurrentTaskIndex(rest)
  const taskAt = realTask < 0 ? rest.length - 1 : realTask
  const history: ChatMessage[] = []
  let historyChars = 0
  for (let i = taskAt - 1; i >= 0; i--) {
    const message = rest[i]
    if (!message) continue
    const cut = withContent(message, cutHistoryContent(message, caps))
    historyChars += contentCharLen(cut.content)
    const fits = historyChars <= caps.historyMaxChars
    if (fits || !history.length) history.push(cut)
    if (!fits) break
  }
  // What the model has written in this turn it may be about to save, and no tool could bring it back.
  const roundCaps = { tool: caps.toolResultMaxChars, assistant: caps.historyMaxChars }
  const tail = rest.slice(Math.max(0, taskAt)).flatMap((message, i) => {
    if (!message) return []
    if (i === 0) return [withContent(message, truncateLastUserKeepingTask(message.content, caps))]
    return [cutTo(message, roundCaps[message.role as 'tool' | 'assistant'] ?? caps.messageMaxChars)]
  })
  const bounded = [...history.reverse(), ...tail]
  const droppedByHistoryBudget = rest.length - bounded.length

  // The hard cap of the whole request: oldest first, never the task, never the last message. The rounds of the task go last,
  // and are cut short before: a model that no longer sees the mail it has sent sends it again.
  const lengths = bounded.map(requestCharLen)
  let total = system.reduce((sum, message) => sum + requestCharLen(message), 0)
  for (const length of lengths) total += length
  const protectedAt = findCurrentTaskIndex(bounded)
  const last = bounded.length - 1
  const slots: (ChatMessage | null)[] = [...bounded]
  function makeRoom(from: number, to: number, shrink: (message: ChatMessage) => ChatMessage | null) {
    for (let i = from; i < to && total > caps.requestMaxChars; i++) {
      slots[i] = shrink(slots[i]!)
      const length = requestCharLen(slots[i]!)
      total += length - lengths[i]!
      lengths[i] = length
    }
  }
  makeRoom(0, protectedAt, () => null)
  makeRoom(protectedAt + 1, last, shortenRound)
  makeRoom(protectedAt + 1, last, () => null)
  const kept = slots.filter((message) => message !== null)
  const lastMessage = kept.at(-1)
  if (lastMessage && total > caps.requestMaxChars) {
    const room = Math.max(4000, caps.requestMaxChars - (total - lengths[last]!) - 80)
    const content = truncateLastUserKeepingTask(lastMessage.content, {
      turnRideMaxChars: Math.min(caps.turnRideMaxChars, Math.max(2000, Math.floor(room * 0.45))),
      lastUserMaxChars: Math.min(caps.lastUserMaxChars, Math.max(2000, Math.floor(room * 0.55))),
    })
    kept[kept.length - 1] = { ...lastMessage, content }
    shortened++
  }

  const droppedByRequestCap = bounded.length - kept.length
  if (opts.audit && (droppedByHistoryBudget || droppedByRequestCap || shortened)) {
    opts.audit.trim = {
      droppedByHistoryBudget,
      droppedByRequestCap,
      perMessageTruncated: shortened,
      messagesIn: rest.length,
      messagesOut: kept.length,
      systemMessages: system.length,
      requestMaxChars: caps.requestMaxChars,
    }
  }
  return [...system, ...kept]
}

/** The same in messages of its own, which the caller may change. */
export function trimMessagesToCharBudget(messages: ChatMessage[], opts: CompletionCapOptions = {}): ChatMessage[] {
  return messages.length ? fitMessagesToCharBudget(messages, opts).map((message) => ({ ...message })) : messages
}
