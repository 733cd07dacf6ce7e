// Whether a failed model request is worth sending again, how long to wait, and how a user's stop ends every wait.

import { messageOf } from '../base/unknown-value.ts'
import { contextOverflowPatterns, llmErrors } from '../settings/shared-constants.ts'

/** Carried by transport failures of model requests, which are always worth a retry. */
export const LLM_TRANSPORT_CODE = llmErrors.transportCode
export const LLM_RECONNECT_EXHAUSTED = 'LLM_RECONNECT_EXHAUSTED'
const LLM_RECONNECT_SHORT_BASE_MS = 800
const LLM_RECONNECT_MAX_DELAY_MS = 60_000
const BASE_FLOOR_MS = 200
const ABORT_POLL_MS = 50

// A page has no process.
const env = (globalThis as { process?: { env?: Record<string, string | undefined> } }).process?.env ?? {}
const LLM_RECONNECT_MAX_RETRIES = Number(env.LLM_RECONNECT_MAX_RETRIES) || 3
const DEFAULT_MAX_WAIT_MS = Number(env.LLM_RECONNECT_MAX_WAIT_MS) || 0

/** An AbortSignal, or a plain object whose flag is read from time to time. */
export interface AbortSignalLike {
  readonly aborted: boolean
  addEventListener?(type: 'abort', listener: () => void, options?: { once?: boolean }): void
  removeEventListener?(type: 'abort', listener: () => void): void
}

export interface LlmReconnectWait {
  /** Number of the retry about to be made, from 1. */
  attempt: number
  waitMs: number
  error: unknown
  elapsedMs: number
  /** 0 when only the time budget limits the retries. */
  maxRetries: number
  /** 0 when only the retry count limits them. */
  maxWaitMs: number
  remainingMs: number
}

export interface LlmReconnectOptions {
  signal?: AbortSignalLike | null
  onWait?: (wait: LlmReconnectWait) => unknown
  isTransient?: (error: unknown) => boolean
  maxRetries?: number
  baseDelayMs?: number
  maxDelayMs?: number
  /** A positive budget replaces the retry count. */
  maxWaitMs?: number
}

interface FailureFields {
  name?: unknown
  message?: unknown
  code?: unknown
  statusCode?: unknown
  cause?: unknown
}

const fieldsOf = (error: unknown): FailureFields => (typeof error === 'object' && error !== null ? error : {})

/** The failure and its causes; a chain that loops back ends at the first repeated link. */
export function* causeChain(error: unknown) {
  const seen = new Set<unknown>()
  for (let link = error; link !== undefined && link !== null && !seen.has(link); link = fieldsOf(link).cause) {
    seen.add(link)
    yield link
  }
}

export function parseHttpStatus(error: unknown): number {
  const { statusCode } = fieldsOf(error)
  if (typeof statusCode === 'number' && statusCode > 0) return statusCode
  return Number(/\bHTTP\s+(\d{3})\b/i.exec(messageOf(error))?.[1] ?? 0)
}

export function isAbortError(error: unknown): boolean {
  for (const link of causeChain(error)) {
    const { name, code } = fieldsOf(link)
    if (name === 'AbortError' || code === 'ABORT_ERR') return true
    // A stop that crossed the page bridge keeps only its text, at the end of the bridge's own.
    const message = messageOf(link).toLowerCase()
    if (message === 'aborted' || message.includes('已停止')) return true
  }
  return false
}

const QUOTA_RE = /quota|billing|额度|余额不足|usage.?limit/s
const REFUSED_OR_TOO_LONG_RE =
  /content.?policy|内容审核|风险规则|maximum context|too many tokens|prompt is too long|context.?length|token.?limit/s

function isNonRetryableLlmError(error: unknown): boolean {
  if (!error) return false
  const message = messageOf(error).toLowerCase()
  const status = parseHttpStatus(error)
  if (status === 400 || status === 401 || status === 403) return true
  return (status === 429 && QUOTA_RE.test(message)) || REFUSED_OR_TOO_LONG_RE.test(message)
}

export function isContextOverflowError(error: unknown): boolean {
  if (!error || isAbortError(error)) return false
  const message = messageOf(error).toLowerCase()
  return contextOverflowPatterns.some((pattern) => message.includes(pattern))
}

const TRANSIENT_STATUS = new Set([429, 502, 503, 504])
const NETWORK_CODE_RE = /^(?:ECONN|ENOTFOUND|ETIMEDOUT|EAI|EPIPE|EHOST|ENET|UND_ERR_)/i
// The last two are our own prefixes: a code is lost when an error crosses the page bridge, its message is not.
const TRANSIENT_MESSAGE_RE = new RegExp(
  [
    'fetch failed|network error|failed to fetch|network request failed|socket hang up',
    'econnreset|connection reset|connection aborted|connection_error',
    'etimedout|timedout|first_token|enotfound|getaddrinfo',
    'http\\s+(?:429|502|503|504)\\b',
    '模型接口传输失败|已自动重连',
  ].join('|'),
)

export function isTransientLlmError(error: unknown): boolean {
  if (!error || isAbortError(error)) return false
  const { code } = fieldsOf(error)
  if (code === LLM_RECONNECT_EXHAUSTED || isNonRetryableLlmError(error)) return false
  if (code === LLM_TRANSPORT_CODE || TRANSIENT_STATUS.has(parseHttpStatus(error))) return true
  for (const link of causeChain(error)) {
    const linkCode = fieldsOf(link).code
    if (typeof linkCode === 'string' && NETWORK_CODE_RE.test(linkCode)) return true
  }
  return TRANSIENT_MESSAGE_RE.test(messageOf(error).toLowerCase())
}

export function createAbortError(message = '已停止'): Error {
  return Object.assign(new Error(message), { name: 'AbortError' })
}

export function throwIfAborted(signal?: AbortSignalLike | null): void {
  if (signal?.aborted) throw createAbortError()
}

/** Calls back once on abort, at once when it has already happened; returns how to stop watching. */
function watchAbort(signal: AbortSignalLike, onAbort: () => void): () => void {
  if (signal.aborted) {
    onAbort()
    return () => {}
  }
  if (signal.addEventListener) {
    signal.addEventListener('abort', onAbort, { once: true })
    return () => signal.removeEventListener?.('abort', onAbort)
  }
  const poll = setInterval(() => {
    if (!signal.aborted) return
    clearInterval(poll)
    onAbort()
  }, ABORT_POLL_MS)
  return () => clearInterval(poll)
}

export function sleepMs(ms: number, signal?: AbortSignalLike | null): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(createAbortError())
    const timer = setTimeout(
      () => {
        unwatch?.()
        resolve()
      },
      Math.max(0, Number(ms) || 0),
    )
    const unwatch =
      signal &&
      watchAbort(signal, () => {
        clearTimeout(timer)
        reject(createAbortError())
      })
  })
}

/** Stops waiting when the signal aborts; ending the operation itself is up to `onAbort`. */
export function raceAbortable<T>(
  operation: T | PromiseLike<T>,
  signal?: AbortSignalLike | null,
  onAbort?: () => unknown,
): Promise<T> {
  const outcome = Promise.resolve(operation)
  if (!signal) return outcome
  return new Promise((resolve, reject) => {
    const unwatch = watchAbort(signal, () => {
      new Promise((done) => done(onAbort?.())).catch(() => {}) // a failed cancellation must not hide the stop
      reject(createAbortError())
    })
    outcome.then(
      (result) => {
        unwatch()
        resolve(result)
      },
      (error) => {
        unwatch()
        reject(error)
      },
    )
  })
}

export function resolveRetryWaitMs(retryAttempt: number, baseDelayMs?: number, maxDelayMs?: number): number {
  const base = Math.max(BASE_FLOOR_MS, Number(baseDelayMs) || LLM_RECONNECT_SHORT_BASE_MS)
  const cap = Math.max(base, Number(maxDelayMs) || LLM_RECONNECT_MAX_DELAY_MS)
  return Math.min(cap, base * 2 ** Math.max(0, retryAttempt - 1))
}

function exhaustedError(last: unknown): Error {
  const error = last instanceof Error ? last : new Error(messageOf(last) || 'LLM 重连超时')
  // Defined rather than assigned: the code of a DOMException has no setter.
  return Object.defineProperty(error, 'code', {
    value: LLM_RECONNECT_EXHAUSTED,
    configurable: true,
    enumerable: true,
    writable: true,
  })
}

export async function runWithLlmReconnectRetry<T>(
  runOnce: () => T | PromiseLike<T>,
  {
    signal,
    onWait,
    isTransient = isTransientLlmError,
    maxRetries = LLM_RECONNECT_MAX_RETRIES,
    baseDelayMs,
    maxDelayMs,
    maxWaitMs = DEFAULT_MAX_WAIT_MS,
  }: LlmReconnectOptions = {},
): Promise<T> {
  const retryCap = Math.max(0, Number(maxRetries) || 0)
  const budgetMs = Math.max(0, Number(maxWaitMs) || 0)
  const timed = budgetMs > 0
  /** From the first failure on. A wait that the machine has slept through counts as it was meant. */
  let elapsedMs = 0

  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal)
    const startedAt = Date.now()
    let lastError: unknown
    try {
      return await runOnce()
    } catch (error) {
      if (isAbortError(error) || !isTransient(error)) throw error
      lastError = error
    }

    if (attempt > 1) elapsedMs += Date.now() - startedAt
    const waitMs = resolveRetryWaitMs(attempt, baseDelayMs, maxDelayMs)
    // In time mode, no retry that would start after the budget.
    if (timed ? budgetMs - elapsedMs <= waitMs : attempt > retryCap) throw exhaustedError(lastError)
    await onWait?.({
      attempt,
      waitMs,
      error: lastError,
      elapsedMs,
      maxRetries: timed ? 0 : retryCap,
      maxWaitMs: budgetMs,
      remainingMs: timed ? budgetMs - elapsedMs : 0,
    })
    await sleepMs(waitMs, signal)
    elapsedMs += waitMs
  }
}
