// Single model calls that the page makes outside the agent's loop. The main process has the core send them.

import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import type { ChatMessage, CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import {
  LLM_RECONNECT_EXHAUSTED,
  type LlmReconnectWait,
  runWithLlmReconnectRetry,
  throwIfAborted,
} from '../../../foundation/llm/llm-reconnect-retry.ts'
import { buildLlmHeadersFromConfig, resolveLlmEndpoint } from '../../../foundation/llm/llm-request.ts'
import {
  estimateStreamCompletionUsage,
  extractUsageStats,
  hasUsageStats,
} from '../../../foundation/llm/llm-usage-stats.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import type { ApiConfig } from '../../../foundation/settings/model-api-config.ts'
import { bridge } from '../../core/bridge.ts'
import { settings } from '../../models/settings-store.ts'
import { noteComposerSessionUsage, resolveComposerUsageSessionId } from '../../panes/context/session-usage.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { normalizeToolCallsForApi, sanitizeMessagesForChatApi } from '../prepare/chat-api-messages.ts'
import {
  maybeShowLlmReconnectToast,
  noteLlmFailure,
  noteLlmSuccess,
  remainingMinutes,
  waitSeconds,
} from './connection-toasts.ts'
import { enrichFetchError, isTransientFetchError } from './model-errors.ts'

/**
 * Whatever stands here besides `apiConfig` and `signal` is serialized into the request body, so a
 * new field that is not meant for the model's endpoint must also be taken out in
 * `fetchChatCompletion`.
 */
export interface ChatCompletionRequest {
  model: string
  messages: ChatMessage[]
  temperature?: number
  max_tokens?: number
  response_format?: object
  apiConfig?: Partial<ApiConfig>
  signal?: AbortSignal
}

export interface StreamChatBody {
  model: string
  messages: ChatMessage[]
  tools?: CoreToolSchema[]
  stream_options?: object
  /** Not sent: it says where to and how. */
  _apiConfig?: Partial<ApiConfig>
  /**
   * Fields without a declaration pass through to the endpoint unchanged.
   */
  [field: string]: unknown
}

/** The texts so far. */
export type StreamListener = (texts: { content: string; reasoning: string; hasToolCalls: boolean }) => void

/**
 * `baseUrl` serves only error texts and the advice after failures; the address of the request
 * itself comes from `targetOf`.
 */
interface Retry {
  baseUrl: string
  /** Names the kind of call in an error text. */
  phase: string
  signal?: AbortSignal
  /** A positive budget replaces the count of retries. */
  maxWaitMs?: number
  onWait?: (wait: LlmReconnectWait) => void
}

/** The stored key goes only to the stored address. */
function targetOf(apiConfig: Partial<ApiConfig> = {}) {
  // Address and key come from one source as a pair. An `apiConfig` with a key but no address gets
  // both from the settings; one with an address but no key is left without a key.
  const { baseUrl = '', apiKey } = apiConfig.baseUrl ? apiConfig : settings
  // The key comes after the spread so that it replaces the one in `apiConfig`, even with
  // undefined.
  const headers = buildLlmHeadersFromConfig({ ...apiConfig, apiKey }, { sessionId: currentSessionId })
  return { baseUrl, url: resolveLlmEndpoint(baseUrl, 'chat'), headers }
}

/**
 * Usage without any counts is dropped. The rest goes both to the session's display and to the main
 * process; a failure there is only logged, because the answer has already arrived and must not be
 * lost over it.
 */
function reportTokensToMain(usage: unknown, model: string) {
  const stats = extractUsageStats(usage, model)
  if (!hasUsageStats(stats)) return
  noteComposerSessionUsage(resolveComposerUsageSessionId(), stats)
  bridge.addTokens(stats).catch(console.warn)
}

/** A signal can't cross the bridge; the request hands back a handle for it to pull. */
async function withMainAbort<T>(
  signal: AbortSignal | undefined,
  request: (onControl: (control: { abort(): void }) => void) => Promise<T>,
) {
  // Aborted once the request has ended, which takes the listener off the caller's signal.
  // Otherwise a signal that outlives many calls would gather their handles.
  const settled = new AbortController()
  try {
    const result = await request(({ abort }) => signal?.addEventListener('abort', abort, { signal: settled.signal }))
    // A reply that arrives after a stop is discarded here instead of being returned as a success.
    throwIfAborted(signal)
    return result
  } finally {
    settled.abort()
  }
}

/**
 * Limits are read anew for each call, so changed settings take effect with the next one. Any
 * success resets the shared failure count and toast clock.
 */
async function runRendererLlmReconnectRetry<T>(attempt: () => Promise<T>, { baseUrl, phase, ...retry }: Retry) {
  const limits = getAgentLimits()
  try {
    const result = await runWithLlmReconnectRetry(attempt, {
      ...retry,
      isTransient: isTransientFetchError,
      baseDelayMs: limits.llmRetryBaseMs,
      maxRetries: limits.streamRoundMaxAttempts,
    })
    noteLlmSuccess()
    return result
  } catch (error) {
    // Only a used-up retry budget counts towards the warning; an error that isn't transient is
    // passed on without raising the count.
    if (fieldsOf(error).code === LLM_RECONNECT_EXHAUSTED) noteLlmFailure(error, baseUrl)
    throw enrichFetchError(error, baseUrl, phase)
  }
}

export function fetchChatCompletion({ apiConfig, signal, ...request }: ChatCompletionRequest): Promise<string> {
  const { baseUrl, url, headers } = targetOf(apiConfig)
  const { model, messages } = request
  // Serialized once, outside `attempt`, so each retry sends the same body.
  const body = JSON.stringify({ ...request, messages: sanitizeMessagesForChatApi(messages, false, model) })
  async function attempt() {
    const result = await withMainAbort(signal, (onControl) =>
      bridge.llmChatCompletion({ url, headers, body, onControl }),
    )
    reportTokensToMain(result.usage, model)
    // Callers get this marker instead of an empty string, so a check for emptiness would not
    // notice a blank reply.
    return result.content.trim() || '(空响应)'
  }
  return runRendererLlmReconnectRetry(attempt, { baseUrl, phase: '对话请求', signal })
}

async function streamChatCompletionOnce(
  { _apiConfig, ...request }: StreamChatBody,
  signal: AbortSignal | undefined,
  onText: StreamListener,
) {
  const { url, headers } = targetOf(_apiConfig)
  // The program's own fields follow the spreads and therefore win: a caller can add stream
  // options, but can't switch off streaming or the usage report.
  const sent = {
    ...request,
    messages: sanitizeMessagesForChatApi(request.messages, Boolean(request.tools?.length), request.model),
    stream: true,
    stream_options: { ...request.stream_options, include_usage: true },
  }
  // Made anew for each attempt, so after a reconnect the texts start from empty again and don't
  // repeat the beginning of the broken stream.
  const heard = { content: '', reasoning: '', hasToolCalls: false }
  function onDelta(delta: { content: string; reasoning: string }) {
    heard.content += delta.content
    heard.reasoning += delta.reasoning
    // A copy with the whole text so far: the deltas "Hel" and "lo" are heard as "Hel", then
    // "Hello". Listeners should replace what they show, not append to it.
    onText({ ...heard })
  }
  const { result } = await withMainAbort(signal, (onControl) =>
    bridge.streamChatViaMain({ url, headers, body: JSON.stringify(sent), onDelta, onControl }),
  )

  const content = result.content.trim()
  // Only a missing reasoning falls back to the streamed one; an empty string in the result stands.
  const reasoning = (result.reasoning ?? heard.reasoning).trim()
  // The bridge gives flat calls; the chat format wants everything but the id nested under
  // `function`.
  const toolCalls = normalizeToolCallsForApi(
    result.toolCalls.map(({ id, ...call }) => ({ id, type: 'function' as const, function: call })),
  )
  const texts = { content, reasoning, hasToolCalls: toolCalls.length > 0 }
  // The last report carries the trimmed final texts and is the first that can have `hasToolCalls`
  // set.
  onText(texts)
  // The estimate feeds the counters only. The returned `usage` stays undefined, so the caller can
  // tell that the endpoint reported none.
  reportTokensToMain(result.usage ?? estimateStreamCompletionUsage(sent, content, reasoning), request.model)
  return { ...texts, toolCalls, usage: result.usage }
}

/**
 * With a time budget the toast tells the minutes left, otherwise the attempt out of the maximum. A
 * wait of 3000 ms with 90,000 ms remaining reads as 3s and 2 minutes. Only the first attempt is
 * forced through; later ones obey the toast interval.
 */
function showReconnectWait({ attempt, waitMs, remainingMs, maxRetries }: LlmReconnectWait) {
  const progress =
    remainingMs > 0
      ? `第 ${attempt} 次，最长再等 ${remainingMinutes(remainingMs)} 分钟`
      : `第 ${attempt}/${maxRetries} 次`
  maybeShowLlmReconnectToast('模型连接中断', `${waitSeconds(waitMs)}s 后自动重试（${progress}）`, {
    force: attempt === 1,
  })
}

export function streamChatCompletion(
  body: StreamChatBody,
  signal: AbortSignal | undefined,
  onText: StreamListener,
  { maxWaitMs = 0, onReconnectWait = showReconnectWait } = {},
) {
  // Each attempt resolves its target again, whereas the `baseUrl` used for errors is fixed here at
  // the start.
  return runRendererLlmReconnectRetry(() => streamChatCompletionOnce(body, signal, onText), {
    baseUrl: targetOf(body._apiConfig).baseUrl,
    phase: '流式对话',
    signal,
    maxWaitMs: maxWaitMs || getAgentLimits().llmReconnectMaxWaitMs,
    onWait: onReconnectWait,
  })
}
