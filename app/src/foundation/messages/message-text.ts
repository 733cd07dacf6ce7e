// The text of a chat message, and the fixed openings of user messages that no person wrote.
import type { ChatContentPart } from '../core-client/core-protocol.ts'

export const COMPACTION_ARCHIVE_HEADER = '【本会话压缩摘要 / Compaction】'
export const FOLDED_HISTORY_HEADER = '【较早对话 · 已折叠】'
/** Opens the request of a goal turn that the page continues by itself. */
export const GOAL_CONTINUE_USER_PREFIX = '[系统] 目标尚未收尾'
/** Opens the vitals block of a heartbeat wake turn. */
export const ALIVE_STATE_PREFIX = '[系统] 生命体征'

const SYNTHETIC_OPENINGS = [
  FOLDED_HISTORY_HEADER,
  COMPACTION_ARCHIVE_HEADER,
  '【对话摘要',
  '【完成验收】',
  GOAL_CONTINUE_USER_PREFIX,
  ALIVE_STATE_PREFIX,
  '[系统] 本段工具轮次已达上限',
  '[系统] 上一轮回复像中间检查过程',
  '[系统] 修改/修复类任务禁止反复只输出',
]

export const isTextPart = (part: unknown): part is ChatContentPart & { text: string } =>
  typeof (part as ChatContentPart | null)?.text === 'string'

/** Parts without text add nothing but their separator. */
export function messageContentText(content: unknown): string {
  if (!Array.isArray(content)) return String(content ?? '')
  return content.map((part) => (typeof part === 'string' ? part : isTextPart(part) ? part.text : '')).join('\n')
}

/**
 * True for nudges, summaries and status texts of our own. A stored text with its envelope always counts as real, and so does
 * one that only quotes such words: else the task before it would be done again in its place.
 */
export function isSyntheticLoopUserContent(content: unknown): boolean {
  const text = messageContentText(content).trim()
  return SYNTHETIC_OPENINGS.some((opening) => text.startsWith(opening))
}

export const isGoalContinueUserContent = (content: unknown): boolean =>
  messageContentText(content).trim().startsWith(GOAL_CONTINUE_USER_PREFIX)
