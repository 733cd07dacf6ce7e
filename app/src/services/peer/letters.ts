// How a peer's words stand in a session: under a fixed head that tells the model, and later the page, who speaks.
import { oneLine } from '../../foundation/base/unknown-value.ts'
import type { PeerEnvelope } from './wire.ts'

const CLOSING_LINE = '（你的最终回复会原样回传给对方；需要继续追问可直接再发 peer_send。）'
const LETTER_HEAD = /^(?:【内网 Agent 来信 · .+】\n来源 peerId：.*|【.+ 的回复】)(?:\n\n|$)/
const REPLY_HEAD = /^【.+ 的回复】(?:\n\n|$)/

export function inboundText({ from, hops, text }: PeerEnvelope, roomTitle?: string) {
  const role = from.role && `（自称：${from.role}）`
  const room = roomTitle ? ` · 房间「${roomTitle}」` : ''
  return [
    `【内网 Agent 来信 · ${from.name || from.peerId}${role}${room}】`,
    `来源 peerId：${from.peerId}；对端会话：${oneLine(from.sessionId) || '-'}；跳数：${hops}`,
    '',
    text,
    '',
    CLOSING_LINE,
  ].join('\n')
}

const replyHead = (name: string) => `【${name} 的回复】`
export const replyText = ({ from, text }: PeerEnvelope) => `${replyHead(from.name || from.peerId)}\n\n${text}`
export const isReplyOf = (name: string, content: string) => content.startsWith(replyHead(name))

export interface AskingPeer {
  name: string
  id: string
}

/** Whose letter the newest question is, if not the user's own. What peers have answered meanwhile asks for nothing. */
export function askingPeerIn(questions: readonly string[]): AskingPeer | undefined {
  const newest = questions.findLast((text) => !REPLY_HEAD.test(text)) ?? ''
  const head = /^【内网 Agent 来信 · (.+?)(?:（自称：.*| · 房间「.*)?】\n来源 peerId：(.*?)；/.exec(newest)
  return head ? { name: head[1]!, id: head[2]! } : undefined
}

/** The peer's own words in a stored message; null for a message that came from no peer. */
export function peerWordsIn(content: string) {
  if (!LETTER_HEAD.test(content)) return null
  return content.replace(LETTER_HEAD, '').replace(CLOSING_LINE, '').trim()
}
