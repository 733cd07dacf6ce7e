// The title that a session shows in the list.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { MESSAGE_META_PREFIX, unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'

export const UNTITLED_SESSION = '对话'
const PLACEHOLDER_TITLES = ['新对话', UNTITLED_SESSION]
const TITLE_MAX_CHARS = 48
/** What plan runs and letters of peers put in front of their text. */
const HEADER_LINE =
  /^\[计划 · .+\]$| · (?:定时触发|目标续跑)$|^【内网 Agent 来信 · .+】$|^来源 peerId：|^【.+ 的回复】$/
const FIRST_SENTENCE = /^[^。！？.!?]+[。！？.!?]?/

const linesOf = (text: string) => text.split('\n').map(oneLine).filter(Boolean)

function stripMessageMetaForTitle(raw: string) {
  // Only the start is trimmed: an envelope without a body ends in the line feed that it is recognised by.
  const { content, meta } = unpackMessageMeta(raw.trimStart())
  if (meta) return meta.trigger?.planName?.trim() || content.trim() || meta.inputText?.trim() || ''
  return content.startsWith(MESSAGE_META_PREFIX) ? '' : content.trim()
}

function formatSessionTitleSlice(text: string) {
  const [line = ''] = linesOf(text)
  return [...(FIRST_SENTENCE.exec(line)?.[0] ?? line)].slice(0, TITLE_MAX_CHARS).join('')
}

export function titleFromPreview(preview: string) {
  const text = stripMessageMetaForTitle(preview)
  return linesOf(text).find((line) => !HEADER_LINE.test(line)) ?? oneLine(text)
}

export function sessionListTitle({ title = '', preview = '' }: { title?: string; preview?: string }) {
  const stored = stripMessageMetaForTitle(title)
  const text = stored && !PLACEHOLDER_TITLES.includes(stored) ? stored : titleFromPreview(preview)
  return formatSessionTitleSlice(text) || UNTITLED_SESSION
}
