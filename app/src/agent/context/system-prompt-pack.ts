// The two halves of a turn's prompt, and the layout of the user message that carries the task and the per-turn half.

import type { ChatContentPart, ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import {
  COMPACTION_ARCHIVE_HEADER,
  isSyntheticLoopUserContent,
  isTextPart,
  messageContentText,
} from '../../foundation/messages/message-text.ts'

export const TURN_RIDE_HEADER = '【本轮上下文 / Turn Context】'
export const SESSION_HISTORY_HEADER =
  '【本会话近期对话 — 同一会话内已发生的真实往来，追问「刚才说了什么/继续上文」时以此为准】'
export const ATTACHMENT_SECTION_MARKER = '【用户附件】'

const CURRENT_TASK_OPENING = '【当前任务'
const CURRENT_TASK_HEAD = '【当前任务 / Current Task】\n你本轮只需要完成下面这个问题：'
const USAGE_SECTION_MARKER = '【使用上文的方式】'
const USAGE_SECTION = `${USAGE_SECTION_MARKER}
此前的对话、摘要与本轮上下文都只是背景：需要时引用，不要重复执行其中已完成的旧任务；用户在当前任务里改了说法的，以当前任务为准。`
const COMPACTION_ARCHIVE_NOTE =
  '以下是较早轮次的压缩背景（目标、约束、已改文件、未完成项）。与【当前任务】冲突时以当前任务原文为准。'
const COMPACTION_ARCHIVE_MAX_CHARS = 2400
// What may follow the archive block inside a ride.
const AFTER_ARCHIVE_RE = /\n\n(?=【工作记忆模板】|【相关技能 · )/

export interface SystemPromptPack {
  /** The system message: the same over many turns. */
  stable: string
  /** What changes from turn to turn; rides on the user message with the current task. */
  turnRide: string
  /** Both as one text. */
  content: string
}

export type MessageContent = ChatMessage['content'] | undefined

const BLANK_LINE = '\n\n'

export function joinPromptChunks(chunks: unknown): string {
  if (!Array.isArray(chunks)) return ''
  return chunks
    .map((chunk) => String(chunk ?? '').trim())
    .filter(Boolean)
    .join(BLANK_LINE)
}

// ---- Text of a message -------------------------------------------------------------------------------------------

/** A copy of the parts with the first text changed, or with a text put in front when there is none. */
function withFirstText(parts: ChatContentPart[], change: (text: string) => string): ChatContentPart[] {
  const at = parts.findIndex(isTextPart)
  if (at < 0) return [{ type: 'text', text: change('') }, ...parts]
  return parts.with(at, { ...parts[at]!, text: change(parts[at]!.text!) })
}

/** Index of the last user message that a person wrote, or -1. */
export function findCurrentTaskIndex(messages: readonly ({ role?: unknown; content?: unknown } | null)[]): number {
  return messages.findLastIndex((message) => message?.role === 'user' && !isSyntheticLoopUserContent(message.content))
}

// ---- The current task and its ride -------------------------------------------------------------------------------
// Written as task, blank line, ride. Older stored messages have the ride first.

/** Reads both orders; the ride keeps its header. */
export function splitTurnRide(text: string): { task: string; ride: string } {
  if (text.startsWith(TURN_RIDE_HEADER)) {
    const marked = text.indexOf(BLANK_LINE + CURRENT_TASK_OPENING)
    const at = marked < 0 ? text.indexOf(BLANK_LINE) : marked
    return at < 0 ? { task: '', ride: text } : { task: text.slice(at + BLANK_LINE.length), ride: text.slice(0, at) }
  }
  const at = text.indexOf(BLANK_LINE + TURN_RIDE_HEADER)
  return at < 0 ? { task: text, ride: '' } : { task: text.slice(0, at), ride: text.slice(at + BLANK_LINE.length) }
}

export const joinTurnRide = (task: string, ride: string) => [task, ride.trim()].filter(Boolean).join(BLANK_LINE)

function stripTurnRide(text: string): string {
  const { task, ride } = splitTurnRide(text)
  return ride === text ? text : task
}

export function attachTurnRideToUserContent(userContent: MessageContent, turnRide: unknown): MessageContent {
  const ride = String(turnRide ?? '').trim()
  if (!ride) return userContent
  const block = `${TURN_RIDE_HEADER}\n${ride}`
  if (Array.isArray(userContent)) {
    const hasText = userContent.some(isTextPart)
    return withFirstText(userContent, (text) => (hasText ? text.trim() + BLANK_LINE + block : block))
  }
  return joinTurnRide(String(userContent ?? '').trim(), block)
}

/** A copy of the list whose current task carries exactly this ride. */
export function applyTurnRideToCompletionMessages(messages: readonly ChatMessage[], turnRide: unknown): ChatMessage[] {
  const copy = messages.map((message) => ({ ...message }))
  const task = copy[findCurrentTaskIndex(copy)]
  if (!task) return copy
  const { content } = task
  const bare = Array.isArray(content)
    ? content.some(isTextPart)
      ? withFirstText(content, stripTurnRide)
      : content
    : stripTurnRide(String(content ?? ''))
  task.content = attachTurnRideToUserContent(bare, turnRide) ?? ''
  return copy
}

/** The task alone, out of a message in either order. */
export function unwrapCurrentTaskPlainText(raw: unknown): string {
  const text = (
    Array.isArray(raw)
      ? messageContentText(raw.some(isTextPart) ? withFirstText(raw, stripTurnRide) : raw)
      : stripTurnRide(String(raw ?? ''))
  ).trim()
  if (!text.startsWith(CURRENT_TASK_HEAD)) return text
  const task = text.slice(CURRENT_TASK_HEAD.length)
  const end = task.indexOf(BLANK_LINE + USAGE_SECTION_MARKER)
  return (end < 0 ? task : task.slice(0, end)).trim()
}

/** Wrapping a text that is wrapped already changes nothing. */
export function buildCurrentTaskText(text: unknown): string {
  const given = String(text ?? '').trim()
  const task = given.startsWith(CURRENT_TASK_HEAD) ? unwrapCurrentTaskPlainText(given) : given
  return `${CURRENT_TASK_HEAD}\n${task}${BLANK_LINE}${USAGE_SECTION}`
}

/** The prepared parts of a turn that sends images, with the task in place of their first text. */
export const wrapCurrentTaskParts = (parts: ChatContentPart[], task: unknown): ChatContentPart[] =>
  withFirstText(parts, () => buildCurrentTaskText(task))

// ---- The compaction archive inside the ride ----------------------------------------------------------------------

/** The newest archive that has a summary, as a block of the ride. */
export function formatCompactionArchiveBlock(rows: unknown, maxChars?: number): string {
  if (!Array.isArray(rows)) return ''
  const cap = maxChars && maxChars > 0 ? maxChars : COMPACTION_ARCHIVE_MAX_CHARS
  for (const row of rows as ({ summary_text?: unknown; summaryText?: unknown } | null)[]) {
    const summary = String(row?.summary_text || row?.summaryText || '').trim()
    if (!summary) continue
    const kept = summary.length > cap ? `${summary.slice(0, cap).toWellFormed()}…` : summary
    return `${COMPACTION_ARCHIVE_HEADER}\n${COMPACTION_ARCHIVE_NOTE}\n${kept}`
  }
  return ''
}

/** Puts the archive block into a ride, in place of the one that it holds. */
export function mergeCompactionBlockIntoTurnRide(turnRide: unknown, archiveBlock: unknown): string {
  const ride = String(turnRide ?? '').trim()
  const block = String(archiveBlock ?? '').trim()
  const at = block ? ride.indexOf(COMPACTION_ARCHIVE_HEADER) : -1
  if (at < 0) return joinPromptChunks([ride, block])
  const after = ride.slice(at).split(AFTER_ARCHIVE_RE).slice(1)
  return joinPromptChunks([ride.slice(0, at), block, ...after])
}
