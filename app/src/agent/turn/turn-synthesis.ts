// Writes the answer of a turn that called tools, thought, and then ended without a text for the user: one model call
// without tools, from the task and what the tools reported. The model's reasoning never goes into it.

import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage, CoreEvent } from '../../foundation/core-client/core-protocol.ts'
import {
  completeOnce,
  currentLlmCompleteBridge,
  type LlmCallConfig,
  type LlmCompleteBridge,
} from '../../foundation/llm/llm-complete.ts'
import { createAbortError, isAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { truncateText } from '../context/completion-fold.ts'
import { unwrapCurrentTaskPlainText } from '../context/system-prompt-pack.ts'
import {
  deliverableAnswer,
  needsAssistantReplySynthesis,
  reasoningTextFromTrace,
  resolveTurnDelivery,
  synthesizedReplyIsUsable,
  type Trace,
  textsInPassing,
  traceToolsOf,
  upsertSynthesisTraceRound,
} from './turn-delivery.ts'

const TEMPERATURE = 0.3
const MAX_OUTPUT_TOKENS = 2048
const TASK_MAX_CHARS = 2500
const WRITTEN_MAX_CHARS = 4000
const FACT_MAX_CHARS = 240
const FEWEST_FACT_CHARS = 60
const DIGEST_MAX_CHARS = 8000
/** Openings of user messages that the program writes itself. */
const OWN_MESSAGE_OPENINGS = ['[系统]', '【完成验收】']

const SYSTEM_TEXT = `你是 Zolvar Agent 的最终汇总助手。工具执行的细节已经显示在上方的折叠区里，你的任务是写出用户直接阅读的最终答复。

要求：
- 直接回答【用户任务】里的问题，不要只写「已完成。」或空话。
- 说明做了什么、关键结果是什么；有代码或文件改动时简要列出。
- 文件没有写成或工具失败时，如实说明是权限、路径还是工作空间的问题，不要假装成功。
- 适合时使用简短的 Markdown 列表或表格。
- 不要粘贴原始命令输出、长日志或 tool_call XML。
- 不要写「已完成工具调用」之类的系统提示语。
- 【已经写出的文字】里有答案时，原样写进答复；其中只是推测的，以工具结果为准。
- 任务没有完成或失败时，如实写明卡点和建议的下一步。`

/** A finished run, as far as its delivery goes. */
export interface FinishedTurn {
  runId?: string
  content?: string | null
  trace?: Trace
  messages?: readonly ChatMessage[] | null
  model?: string | null
  overflowStopped?: boolean
  hitRoundLimit?: boolean
  aborted?: boolean
}

export interface SynthesisRequest {
  body: Record<string, unknown>
  signal: AbortSignal
}

export interface TurnSynthesisOptions<T extends FinishedTurn> {
  done: T
  onPhase?: (phase: string, data: object) => void
  llm?: LlmCallConfig
  signal?: AbortSignal | null
  userData?: string | null
  /** Wins over the model of `done`. */
  model?: string | null
  coreBridge?: Pick<LlmCompleteBridge, 'invoke'> & Partial<Pick<LlmCompleteBridge, 'onCoreEvent'>>
  /** In place of the model call. */
  fetchSynthesisOnce?: (request: SynthesisRequest) => Promise<{ content?: string | null } | null>
}

// ---- What the model is given -------------------------------------------------------------------------------------

/** The last thing that the user wrote, or ''. */
export function extractLastUserMessageText(messages?: readonly ChatMessage[] | null): string {
  for (const message of (messages ?? []).toReversed()) {
    if (message?.role !== 'user') continue
    const { content } = message
    const text = Array.isArray(content)
      ? content.flatMap((part) => (part?.type === 'text' && part.text ? [part.text] : [])).join('\n')
      : (content ?? '')
    const trimmed = text.trim()
    if (trimmed && !OWN_MESSAGE_OPENINGS.some((opening) => trimmed.startsWith(opening))) return trimmed
  }
  return ''
}

/**
 * One line for each tool call, as the tool layer recorded it. Of too many the first ones go: what has failed there may have
 * been mended since.
 */
export function buildTraceFactsDigest(trace?: Trace): string {
  const tools = traceToolsOf(trace)
  const factChars = Math.min(FACT_MAX_CHARS, Math.max(FEWEST_FACT_CHARS, Math.floor(DIGEST_MAX_CHARS / tools.length)))
  const lines = tools.map(({ name, summary, argsBrief }) => {
    const fact = trimmed(summary) || trimmed(argsBrief) || '已执行'
    return `- 工具 ${name}: ${fact.slice(0, factChars)}`
  })
  let room = DIGEST_MAX_CHARS
  const omitted = lines.findLastIndex((line) => (room -= line.length + 1) < 0) + 1
  return [...(omitted ? [`- （更早的 ${omitted} 次从略）`] : []), ...lines.slice(omitted)].join('\n')
}

export function buildAgentSynthesisBody({
  model,
  messages,
  trace,
  maxOutputTokens,
}: {
  model?: string | null
  messages?: readonly ChatMessage[] | null
  trace?: Trace
  maxOutputTokens?: number
}): Record<string, unknown> {
  // The question often follows a long text that it is about.
  const task = truncateText(unwrapCurrentTaskPlainText(extractLastUserMessageText(messages)), TASK_MAX_CHARS, true)
  const written = textsInPassing(trace).join('\n\n')
  const userText = [
    ...(task ? [`【用户任务】\n${task}`] : []),
    `【Agent 执行过程摘要】\n${buildTraceFactsDigest(trace) || '(无详细 trace)'}`,
    ...(written ? [`【已经写出的文字】\n${truncateText(written, WRITTEN_MAX_CHARS, true)}`] : []),
    '请根据以上信息，用面向用户的 Markdown 写出最终答复。',
  ].join('\n\n')
  const ownMax = Number(maxOutputTokens)
  return {
    model: model || 'unknown',
    messages: [
      { role: 'system', content: SYSTEM_TEXT },
      { role: 'user', content: userText.toWellFormed() }, // a cut may have gone through a character
    ],
    temperature: TEMPERATURE,
    max_tokens: ownMax > 0 ? Math.min(ownMax, MAX_OUTPUT_TOKENS) : MAX_OUTPUT_TOKENS,
  }
}

// ---- The call ----------------------------------------------------------------------------------------------------

/** The finished run as it is, with its reasoning in place of an answer, or with an answer written now. */
export async function applyTurnEndSynthesis<T extends FinishedTurn>(options: TurnSynthesisOptions<T>): Promise<T> {
  const { done } = options
  const { trace, overflowStopped, hitRoundLimit, aborted } = done
  const truncated = !!(overflowStopped || hitRoundLimit || aborted)
  const delivery = resolveTurnDelivery({
    answer: deliverableAnswer(done.content, trace),
    reasoning: reasoningTextFromTrace(trace) || (truncated ? '' : textsInPassing(trace).join('\n\n')),
    truncated,
  })
  if (delivery.state === 'reasoning-fallback') return { ...done, content: delivery.text }
  if (delivery.state !== 'synthesis' || !needsAssistantReplySynthesis(done.content, trace)) return done
  return synthesize(options)
}

async function synthesize<T extends FinishedTurn>(options: TurnSynthesisOptions<T>): Promise<T> {
  const { done, onPhase, signal, fetchSynthesisOnce } = options
  const { runId, trace, messages } = done
  const coreBridge = options.coreBridge ?? currentLlmCompleteBridge() ?? undefined
  const synthesisRunId = `${runId || 'run'}-synthesis`
  const model = (options.model || done.model || '').trim()
  const body = buildAgentSynthesisBody({ model, messages, trace })
  onPhase?.('synthesis_start', { runId, trace: upsertSynthesisTraceRound(trace, { streaming: true }) })

  const child = new AbortController()
  const cancel = () => child.abort()
  const timer = setTimeout(cancel, getAgentLimits(options.userData).synthesisTimeoutMs)
  if (signal?.aborted) cancel()
  else signal?.addEventListener('abort', cancel, { once: true })

  let streamed = ''
  function takeDelta(event: CoreEvent) {
    if (event.type !== 'agent.delta' || event.runId !== synthesisRunId || !event.content) return
    streamed += event.content
    onPhase?.('synthesis_delta', { runId, content: streamed.trim() })
  }
  const unsubscribe = fetchSynthesisOnce ? undefined : coreBridge?.onCoreEvent?.(takeDelta)

  let text = ''
  let failed = false
  try {
    const answer = fetchSynthesisOnce
      ? await fetchSynthesisOnce({ body, signal: child.signal })
      : await completeOnce({
          coreBridge,
          llm: options.llm,
          body,
          stream: true,
          runId: synthesisRunId,
          signal: child.signal,
        })
    text = (answer?.content || streamed).trim()
    failed = !synthesizedReplyIsUsable(text)
  } catch (error) {
    // When only the time is up, what has come so far may do as an answer.
    const isTimeUp = child.signal.aborted && !signal?.aborted
    if (isAbortError(error) && !isTimeUp) throw createAbortError()
    text = streamed.trim()
    failed = true
  } finally {
    unsubscribe?.()
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
  }

  const newTrace = upsertSynthesisTraceRound(trace, { failed })
  onPhase?.('synthesis_done', failed ? { runId, failed, trace: newTrace } : { runId, content: text, trace: newTrace })
  return { ...done, trace: newTrace, ...(synthesizedReplyIsUsable(text) && { content: text }) }
}
