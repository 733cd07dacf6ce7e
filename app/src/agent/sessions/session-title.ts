// Gives a session, once, a short title written by the model. It is decoration: a failure leaves the old one, and the next
// turn tries again.
import { messageOf, oneLine } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage, TitleSource } from '../../foundation/core-client/core-protocol.ts'
import { completeOnce, type LlmCallConfig } from '../../foundation/llm/llm-complete.ts'
import { buildLlmHeadersFromConfig } from '../../foundation/llm/llm-request.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { messageContentText } from '../../foundation/messages/message-text.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'

const TITLE_SOURCE_AI = 'ai'
const TITLE_SOURCE_LOCKED: ReadonlySet<TitleSource | undefined> = new Set([TITLE_SOURCE_AI, 'user'])
const TITLE_USER_TEXT_MAX = 2000
const TITLE_REPLY_TEXT_MAX = 1200
const TITLE_TOKENS_MAX = 64
const SHORTEST_ASKED_CHARS = 8
const SHORTEST_CUT_CHARS = 4
const WIDE_CHAR_RE = /[\u1100-\u115f\u2e80-\uffdc\u{1f300}-\u{3ffff}]/u

const SYSTEM_TEXT = `你是会话标题生成器：读用户的需求（和本轮答复节选），给出一个让人一眼认出这段对话的短标题。
要求：
- 只输出标题本身：一行纯文本，不带引号、书名号、冒号，不以标点结尾
- 使用用户需求所用的语言
- 点明具体的任务对象（改哪个文件、查什么事、做什么功能），不写「关于…的帮助」「用户咨询…」这类空话
- 不出现「对话」「会话」「标题」「需求」这些字眼
- 不用 Markdown，不解释，不列多个候选`

export interface SessionTitleOptions {
  gateway: GatewayCaller
  userData: string
  /** That of the turn, with its configured headers. */
  llm: LlmCallConfig
  sessionId: string
  userText: string
  messages?: readonly ChatMessage[]
  done: { content: string; aborted?: boolean }
  signal: AbortSignal
}

interface SessionTitleRequest {
  model?: string
  userText: string
  replyText: string
  maxChars: number
}

const plainText = (content: unknown) => unpackMessageMeta(messageContentText(content)).content.trim()

function resolveReplyText({ done, messages = [] }: SessionTitleOptions): string {
  const earlier = messages.findLast(({ role, content }) => role === 'assistant' && plainText(content))
  return done.content.trim() || plainText(earlier?.content)
}

function buildSessionTitleBody({ model, userText, replyText, maxChars }: SessionTitleRequest) {
  const limit = Math.max(SHORTEST_ASKED_CHARS, maxChars)
  const parts = [
    `【用户需求】\n${userText.slice(0, TITLE_USER_TEXT_MAX)}`,
    replyText && `【本轮答复节选】\n${replyText.slice(0, TITLE_REPLY_TEXT_MAX)}`,
    `请用不超过 ${limit} 个字给出这段对话的标题。`,
  ]
  return {
    model: model?.trim() || 'unknown',
    messages: [
      { role: 'system', content: SYSTEM_TEXT },
      { role: 'user', content: parts.filter(Boolean).join('\n\n').toWellFormed() },
    ],
    temperature: 0.2,
    max_tokens: Math.min(TITLE_TOKENS_MAX, limit * 2),
    stream: false,
  }
}

/** Empty when nothing of the answer can serve. */
function cleanGeneratedTitle(answer: string, maxChars: number): string {
  const title = oneLine(answer.split('\n').find((line) => line.trim()))
    .replace(/^(?:标题|title)[:：]\s*/i, '')
    .replace(/^[「『“”‘’《【[("']+|[」』“”‘’》】\])"']+$/g, '')
    .trim()
    .replace(/[。．.,，;；:：、\s]+$/, '')
  return cutToWidth(title, Math.max(SHORTEST_CUT_CHARS, maxChars))
}

/** The limit counts Chinese characters, and two of any other script take the room of one. */
function cutToWidth(text: string, maxWidth: number): string {
  const chars = [...text]
  let room = maxWidth
  const kept = chars.findIndex((char) => (room -= WIDE_CHAR_RE.test(char) ? 1 : 0.5) < 0)
  if (kept < 0) return text
  const cut = chars.slice(0, kept).join('')
  const isInWord = /^[\p{L}\p{N}]$/u.test(chars[kept]!) && !WIDE_CHAR_RE.test(chars[kept]!)
  return ((isInWord && /^(.*\S)\s+\S*$/u.exec(cut)?.[1]) || cut).trimEnd()
}

/** The stored title, or null when there is no new one. Never rejects. */
export async function maybeGenerateSessionTitle(options: SessionTitleOptions): Promise<string | null> {
  const { gateway, userData, llm, sessionId, done, signal } = options
  const userText = plainText(options.userText)
  if (done.aborted || signal.aborted || !llm.baseUrl?.trim() || !userText) return null
  const limits = getAgentLimits(userData)
  const limitOf = (name: 'sessionTitleMaxChars' | 'sessionTitleTimeoutMs') =>
    limits[name] >= 1 ? Math.floor(limits[name]) : AGENT_LIMITS_DEFAULTS[name]
  const maxChars = limitOf('sessionTitleMaxChars')
  const stored = () => gateway.invokeRpc('memory.session_get', { sessionId })
  try {
    const session = await stored()
    if (TITLE_SOURCE_LOCKED.has(session?.titleSource)) return null
    // Its name alone tells a chat's conversation from the user's own, and its members can ask for what he writes there.
    if (session?.triggerKind === 'channel') return null
    const answer = await completeOnce({
      llm: { ...llm, headers: buildLlmHeadersFromConfig(llm) },
      body: buildSessionTitleBody({ model: llm.model, userText, replyText: resolveReplyText(options), maxChars }),
      signal: AbortSignal.any([signal, AbortSignal.timeout(limitOf('sessionTitleTimeoutMs'))]),
    })
    const title = cleanGeneratedTitle(answer.content, maxChars)
    // The user may have named the session while the model was thinking.
    if (!title || (await stored())?.titleSource === 'user') return null
    await gateway.invokeRpc('memory.session_set_title', { sessionId, title, source: TITLE_SOURCE_AI })
    return title
  } catch (error) {
    console.warn(`[zolvar:agent] session title skip: ${messageOf(error)}`)
    return null
  }
}
