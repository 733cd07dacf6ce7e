// The frames of a smart bot's long connection: those that it sends, and what it reads from those that it gets.
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { fieldsOf, isRecord, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'

const REPLY_STREAM_PREFIX = 's-'
const SINGLE_CHAT_PREFIX = 'single:'

export interface WecomCredentials {
  botId: string
  secret: string
}

/** What a test of them has found. */
export interface ProbeResult {
  ok: boolean
  errcode?: number
  errmsg?: string
  error?: string
  raw?: string
}

export interface OutboundFrame {
  cmd: string
  headers: { req_id: string }
  body: object
}

export interface InboundFrame {
  cmd: string
  reqId: string
  body: Record<string, unknown>
  /** In the answer to a frame of ours, where 0 or none means that it was accepted. */
  errcode: number | undefined
  errmsg: string
}

export interface ChannelAttachment {
  kind: 'image' | 'file'
  url: string
  name: string
  /** What its download is encrypted with; empty for a plain one. */
  aeskey: string
}

const timeId = (randomChars: number) => Date.now().toString(36) + randomSuffix(randomChars)
const frame = (cmd: string, body: object, req_id = timeId(8)): OutboundFrame => ({ cmd, headers: { req_id }, body })
const textBody = (content: string) => ({ msgtype: 'text', text: { content } })

export const newStreamId = () => REPLY_STREAM_PREFIX + timeId(6)

export const subscribeFrame = ({ botId, secret }: WecomCredentials) =>
  frame('aibot_subscribe', { bot_id: botId, secret })

export const pingFrame = () => frame('ping', {})

/** Each frame of a stream carries its whole text so far. */
export const streamFrame = (reqId: string, stream: { id: string; finish: boolean; content: string }) =>
  frame('aibot_respond_msg', { msgtype: 'stream', stream }, reqId)

export const welcomeFrame = (reqId: string, text: string) => frame('aibot_respond_welcome_msg', textBody(text), reqId)

export function pushFrame(conversationKey: string, text: string) {
  const isSingle = conversationKey.startsWith(SINGLE_CHAT_PREFIX)
  const target = isSingle ? { userid: conversationKey.slice(SINGLE_CHAT_PREFIX.length) } : { chatid: conversationKey }
  return frame('aibot_send_msg', { ...textBody(text), ...target })
}

export function parseFrame(text: string): InboundFrame | null {
  try {
    const value: unknown = JSON.parse(text)
    if (!isRecord(value)) return null
    return {
      cmd: textOf(value.cmd),
      reqId: textOf(fieldsOf(value.headers).req_id),
      body: fieldsOf(value.body),
      errcode: value.errcode === undefined ? undefined : Number(value.errcode),
      errmsg: textOf(value.errmsg),
    }
  } catch {
    return null
  }
}

/** A message is one item, or a mix of several. Of a voice message the service sends the transcript. */
export function normalizeInboundBody(body: Record<string, unknown>) {
  const texts: string[] = []
  const attachments: ChannelAttachment[] = []
  for (const item of body.msgtype === 'mixed' ? listOf(fieldsOf(body.mixed).msg_item).map(fieldsOf) : [body]) {
    const kind = textOf(item.msgtype)
    const { content, url, pic_url, name, filename, aeskey } = fieldsOf(item[kind])
    if (kind === 'text' || kind === 'voice') texts.push(trimmed(content))
    else if (kind === 'image' || kind === 'file')
      attachments.push({ kind, url: trimmed(url || pic_url), name: trimmed(name || filename), aeskey: trimmed(aeskey) })
  }
  return { text: texts.filter(Boolean).join('\n'), attachments: attachments.filter(({ url }) => url) }
}

export const senderOf = ({ from }: Record<string, unknown>) => trimmed(fieldsOf(from).userid)

export const isGroupChat = (conversationKey: string) => !conversationKey.startsWith(SINGLE_CHAT_PREFIX)

/** A message that names neither chat nor sender gets a conversation of its own, and never joins somebody's. */
export function conversationKeyOf(body: Record<string, unknown>, reqId: string) {
  const { chatid, chattype } = body
  const userId = senderOf(body)
  return trimmed(chatid) || (userId ? `${trimmed(chattype) || 'single'}:${userId}` : `unknown:${reqId || 'anon'}`)
}
