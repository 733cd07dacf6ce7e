// The short document with which a new session takes over from an old one: the model's summary, then what was really said.
// The reader keeps only its beginning, so the summary comes first.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { MessageRow } from '../../foundation/core-client/core-protocol.ts'
import { isContextOverflowError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { HISTORY_OPENING_MESSAGES, markHistoryGap, withDaySaid } from '../context/session-transcript.ts'
import { chatCompletion } from '../run/chat-completion.ts'

const RECENT_MESSAGES = 200
const SNAPSHOT_MESSAGE_MAX_CHARS = 600
const SUMMARY_MESSAGE_MAX_CHARS = 1200
const FEWEST_SUMMARY_CHARS = 75
/** Of an earlier handoff, in messages. */
const FORMER_MAX_MESSAGES = 3
const HANDOFF_COMMENTARY_HEADER = '## 归纳（模型整理，可能有误）'
const SNAPSHOT_HEADER = '## 原文快照（未经模型改写）'
const ROLE_LABELS: Partial<Record<string, string>> = { user: '用户', assistant: '助手' }

type HandoffMessage = Pick<MessageRow, 'role' | 'content'>

function lineOf(role: string, text: string, maxChars: number): string {
  const shown = text.length > maxChars ? `${text.slice(0, maxChars).toWellFormed()}…` : text
  return `[${ROLE_LABELS[role] ?? '系统'}] ${shown}`
}

const HANDOFF = {
  SYSTEM: `你是会话交接摘要助手：把给出的对话整理成一份交接文档，供接手的会话继续工作。
只依据对话里的事实，不推测、不补全；输出纯 Markdown（不要包在代码块里），结构固定如下：
## 目标（一句话）
## 已完成（要点列表，含关键文件/提交）
## 未完成（要点列表，按优先级）
## 关键上下文（决策、约束、坑；没有则写「无」）
## 下一步建议（最多 3 条）
全文 600 字以内。`,
  USER: (title: string, former: string, messages: readonly HandoffMessage[], maxChars: number) =>
    [
      `会话标题：${title || '（无）'}`,
      ...(former
        ? [
            '更早的交接（其中仍然有效的目标、约束和未完成项要带进新的交接；与下面的对话冲突时以对话为准）：',
            former.slice(0, FORMER_MAX_MESSAGES * maxChars).toWellFormed(),
          ]
        : []),
      '对话记录：',
      ...messages.filter(({ content }) => content.trim()).map(({ role, content }) => lineOf(role, content, maxChars)),
    ].join('\n'),
}

/** The newest messages that fit the budget, oldest first; empty when not even one does. */
function buildSnapshot(messages: readonly HandoffMessage[], budgetChars: number): string {
  const lines: string[] = []
  let used = 0
  for (const { role, content } of messages.toReversed()) {
    if (!content.trim()) continue
    const line = lineOf(role, content.trim(), SNAPSHOT_MESSAGE_MAX_CHARS)
    used += line.length + 1
    if (used > budgetChars) break
    lines.unshift(line)
  }
  return lines.length ? [SNAPSHOT_HEADER, ...lines].join('\n') : ''
}

/** A conversation is often handed off because it has become long: less is told of each message until the model takes it. */
async function summarize(
  userData: string,
  { title, former, messages }: { title: string; former: string; messages: readonly HandoffMessage[] },
): Promise<string> {
  for (let maxChars = SUMMARY_MESSAGE_MAX_CHARS; ; maxChars /= 2) {
    try {
      return (await chatCompletion(userData, HANDOFF.USER(title, former, messages, maxChars), HANDOFF.SYSTEM)).trim()
    } catch (error) {
      if (maxChars <= FEWEST_SUMMARY_CHARS || !isContextOverflowError(error)) throw error
    }
  }
}

export type SessionHandoff = Awaited<ReturnType<typeof generateSessionHandoff>>

/**
 * Replaces the session's earlier handoff, and carries on what that one says: it may be the one that the session has taken
 * over, whose rules stand in none of its own messages.
 */
export async function generateSessionHandoff(
  { userData, gateway }: { userData: string; gateway: GatewayCaller },
  options: { sessionId?: string },
) {
  const sessionId = options.sessionId?.trim()
  if (!sessionId) throw codedError('INVALID_PARAMS', 'sessionId 必填')
  const title = (await gateway.invokeRpc('memory.session_get', { sessionId }))?.title ?? ''
  const rows = await gateway.invokeRpc('memory.messages_recent', {
    sessionId,
    limit: RECENT_MESSAGES,
    opening: HISTORY_OPENING_MESSAGES,
  })
  // Without their envelopes: that of an answer repeats the question, which would take the answer's place.
  const messages = markHistoryGap(rows, RECENT_MESSAGES).map(({ role, content, createdAt }) => {
    const text = unpackMessageMeta(content).content
    return { role, content: role === 'user' ? withDaySaid(text, createdAt) : text }
  })
  if (!messages.length) throw codedError('EMPTY_SESSION', '会话没有消息，无交接可生成')

  const former = (await gateway.invokeRpc('memory.handoff_get', { sessionId }))?.payload ?? ''
  const summary = await summarize(userData, { title, former, messages })
  if (!summary) throw codedError('EMPTY_HANDOFF', '模型未返回交接正文')
  const snapshot = buildSnapshot(messages, getAgentLimits(userData).handoffSnapshotMaxChars)
  const payload = snapshot ? `${HANDOFF_COMMENTARY_HEADER}\n${summary}\n\n${snapshot}` : summary
  const saved = await gateway.invokeRpc('memory.handoff_save', { sessionId, title, payload })
  return { ok: true as const, sessionId, payload, saved }
}
