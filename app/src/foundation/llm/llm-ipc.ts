// Forwards the model requests that the window's page makes itself to the core, and streams the increments back.

import { randomSuffix } from '../base/random-suffix.ts'
import { messageOf } from '../base/unknown-value.ts'
import type { LlmCompleteResult } from '../core-client/core-protocol.ts'
import { completeOnce, currentLlmCompleteBridge } from './llm-complete.ts'
import { isAbortError } from './llm-reconnect-retry.ts'
import { sanitizeChatBodyImagesForApi } from './outbound-images.ts'

/** The page that sent a request. */
export interface RequestingPage {
  send(channel: string, event: object): void
  isDestroyed(): boolean
}

/**
 * Handlers may return a promise: both request handlers do, while the two stop handlers answer at
 * once.
 */
export interface RequestChannelRegistry {
  handle(channel: string, handler: (page: RequestingPage, payload: unknown) => unknown): void
}

export interface ChatCompletionRequest {
  /** Without an id the request can't be stopped. */
  requestId?: string
  url?: string
  /** The complete header map. */
  headers?: Record<string, string>
  body?: string | Record<string, unknown>
}

/**
 * Both fields are optional because the payload comes unchecked from the page; `runStreamChat`
 * refuses a request that lacks either.
 */
interface StreamChatRequest extends Omit<ChatCompletionRequest, 'requestId'> {
  streamId?: string
  /** The page event channel on which the events of this request go back. */
  channel?: string
}

/**
 * `done` or `error` comes after the increments. A `statusCode` of 0 means that the failure carried
 * no usable status.
 */
export type LlmStreamEvent =
  | { type: 'delta'; content: string; reasoning: string }
  | { type: 'done'; result: LlmCompleteResult }
  | { type: 'error'; message: string; code: string; statusCode?: number }

/**
 * A failed model call comes back as a value. Only what goes wrong before the call, such as a
 * missing bridge or a body that isn't JSON, rejects instead.
 */
export type LlmAnswer = { ok: true; result: LlmCompleteResult } | { ok: false; aborted?: true; error?: string }

/** Running requests of both kinds by the id that the page gave them. */
const running = new Map<string, AbortController>()

/**
 * Looked up at each request, so the handlers may be registered before the bridge is installed.
 */
function requireBridge() {
  const bridge = currentLlmCompleteBridge()
  if (!bridge) throw new Error('LLM 请求只能由 core 发：入口应先 setLlmCompleteBridge(coreBridge)')
  return bridge
}

function prepareBody(given: unknown): Record<string, unknown> {
  let body = given
  // An object passes as it is; anything else is read as JSON text. Null, undefined and blank text
  // become an empty body, while `{"model":` throws.
  if (typeof given !== 'object' || given === null) {
    const text = String(given ?? '').trim()
    if (!text) return {}
    try {
      body = JSON.parse(text)
    } catch (error) {
      throw new Error(`LLM 请求体不是合法 JSON：${messageOf(error)}`)
    }
  }
  // The result of this call isn't used, so its changes count only where they are made in `body`
  // itself.
  sanitizeChatBodyImagesForApi(body)
  return body as Record<string, unknown>
}

async function runStreamChat(page: RequestingPage, request: StreamChatRequest): Promise<LlmAnswer> {
  const streamId = String(request?.streamId ?? '')
  const channel = String(request?.channel ?? '')
  if (!streamId || !channel) throw new Error('streamId/channel 必填')
  const coreBridge = requireBridge()
  // The core marks increments with this id, while the page knows the request by `streamId`; the
  // closure below links the two.
  const runId = `llm-stream-${Date.now()}-${randomSuffix(8)}`
  const body = prepareBody(request.body)
  const controller = new AbortController()
  const { signal } = controller
  // Entered only after the body has been parsed: a throw up there would skip the `finally` and
  // leave the entry behind.
  running.set(streamId, controller)

  // After a stop nothing more goes out, late increments included; the page then learns the outcome
  // from the returned answer.
  const send = (event: LlmStreamEvent) => {
    try {
      if (!signal.aborted && !page.isDestroyed()) page.send(channel, event)
    } catch {
      // the page went away meanwhile; the answer has nobody left either
    }
  }
  // Before the call: the core pushes the first increments before it answers.
  const unsubscribe = coreBridge.onCoreEvent((event) => {
    // The listener also hears the events of other runs, so without the id check parallel streams
    // would mix their text.
    if (event.type === 'agent.delta' && event.runId === runId)
      send({ type: 'delta', content: event.content ?? '', reasoning: event.reasoning ?? '' })
  })
  try {
    // An empty map still counts as given, so `completeOnce` adds no authentication: the request
    // carries just the headers that the page sent.
    const llm = { headers: request.headers ?? {} }
    const url = String(request.url ?? '')
    const result = await completeOnce({ coreBridge, url, llm, body, stream: true, runId, signal, reportsUsage: true })
    send({ type: 'done', result })
    return { ok: true, result }
  } catch (error) {
    if (isAbortError(error)) {
      send({ type: 'error', message: 'aborted', code: 'ABORT_ERR' })
      return { ok: false, aborted: true }
    }
    const message = messageOf(error)
    // `Object()` lets even a thrown null or string be destructured. An error with status 429 and
    // no code is sent as `code: ''` and `statusCode: 429`.
    const { code, statusCode } = Object(error) as { code?: unknown; statusCode?: unknown }
    send({ type: 'error', message, code: String(code ?? ''), statusCode: Number(statusCode) || 0 })
    return { ok: false, error: message }
  } finally {
    // Runs on success, failure and stop alike; otherwise each finished stream would leave a
    // listener on the bridge.
    unsubscribe()
    running.delete(streamId)
  }
}

async function runChatCompletion(request: ChatCompletionRequest): Promise<LlmAnswer> {
  const requestId = String(request?.requestId ?? '')
  const coreBridge = requireBridge()
  const body = prepareBody(request?.body)
  const controller = new AbortController()
  // Requests without an id stay out of the map, where they would all share the empty key.
  if (requestId) running.set(requestId, controller)
  try {
    const llm = { headers: request.headers ?? {} }
    const url = String(request.url ?? '')
    const { signal } = controller
    return { ok: true, result: await completeOnce({ coreBridge, url, llm, body, signal, reportsUsage: true }) }
  } catch (error) {
    const message = messageOf(error)
    return isAbortError(error)
      ? { ok: false, aborted: true, error: message || 'aborted' }
      : { ok: false, error: message }
  } finally {
    // Harmless without an id, since the empty key is never stored.
    running.delete(requestId)
  }
}

/** Stops the waiting for a request of either kind; an unknown id changes nothing. */
function abortStream(id: string): void {
  running.get(id)?.abort()
}

export function registerLlmIpc(registry: RequestChannelRegistry): void {
  // Answers ok for an unknown id too, because a request may finish just before its stop arrives.
  const stop = (id: unknown) => {
    abortStream(String(id ?? ''))
    return { ok: true }
  }
  registry.handle('llm:stream-chat', (page, payload) => runStreamChat(page, payload as StreamChatRequest))
  registry.handle('llm:stream-abort', (_page, payload) => stop((payload as { streamId?: unknown } | null)?.streamId))
  registry.handle('llm:chat-completion', (_page, payload) => runChatCompletion(payload as ChatCompletionRequest))
  // Both kinds share one map, so ids must differ between streams and plain completions as well.
  registry.handle('llm:chat-completion-abort', (_page, payload) =>
    stop((payload as { requestId?: unknown } | null)?.requestId),
  )
}
