/*
 * Checks how failed LLM requests are judged and retried: which errors are worth another attempt,
 * how long to wait, when to give up, and how a stop breaks off a wait. Fake timers let the waits
 * pass without real time, so a test starts the loop, advances the clock and awaits the outcome
 * last. Awaiting a loop that has to wait first would hang, because nothing would move the clock.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  isAbortError,
  isContextOverflowError,
  isTransientLlmError,
  type LlmReconnectWait,
  raceAbortable,
  resolveRetryWaitMs,
  runWithLlmReconnectRetry,
  sleepMs,
} from '../../../src/foundation/llm/llm-reconnect-retry.ts'

beforeEach(() => void vi.useFakeTimers())

const withCode = (message: string, code: string) => Object.assign(new Error(message), { code })
/**
 * Two errors that name each other as cause; a walk along the causes without a check for repeats
 * would not end.
 */
const looped = new Error('outer')
looped.cause = Object.assign(new Error('inner'), { cause: looped })

// The signs have a rank: a refusing status, an exhausted code or a stop in the cause outweighs
// words such as fetch failed, which alone would be retried.
test.each<[error: unknown, expected: boolean, why: string]>([
  [new Error('模型返回 HTTP 503'), true, 'a status in the message'],
  [new Error('HTTP 400: network error'), false, 'a refused request, whatever else it says'],
  [Object.assign(new Error('slow down'), { statusCode: 429 }), true, 'a rate limit'],
  [new Error('HTTP 429 insufficient_quota'), false, 'no quota left'],
  [new Error('HTTP 503 prompt is too long'), false, 'a context that will not shrink by itself'],
  [new Error('https://x/v1', { cause: withCode('reset', 'ECONNRESET') }), true, 'a network code in the cause'],
  [withCode('fetch failed', 'LLM_RECONNECT_EXHAUSTED'), false, 'already given up'],
  [withCode('?', 'LLM_TRANSPORT'), true, 'a transport failure of the core'],
  [new Error('Error invoking remote method: 模型接口传输失败'), true, 'the same without its code'],
  [new Error('fetch failed', { cause: Object.assign(new Error('x'), { name: 'AbortError' }) }), false, 'a stop'],
  [new TypeError('x is not a function'), false, 'a programming fault'],
  [looped, false, 'causes in a circle'],
  [undefined, false, 'nothing'],
])('transient: %s is %s (%s)', (error, expected) => {
  expect(isTransientLlmError(error)).toBe(expected)
})

test('a stop is known by its text after the page bridge; an overflow by the provider’s wording', () => {
  // The stop is recognised by its text inside a longer message; the word aborted alone is not
  // enough.
  expect(isAbortError(new Error('Error invoking remote method: 已停止'))).toBe(true)
  expect(isAbortError(new Error('request aborted by peer'))).toBe(false)
  for (const words of ["This model's Maximum Context length is 8192", 'Prompt 超长'])
    expect(isContextOverflowError(new Error(words))).toBe(true)
})

test('waits double from the base to the cap', () => {
  // The wait is 800 * 2^(n - 1), so n = 7 gives 51,200, and n = 8 would give 102,400 but is cut to
  // 60,000; n = 0 counts as 1.
  expect([0, 1, 2, 3, 7, 8].map((n) => resolveRetryWaitMs(n))).toEqual([800, 800, 1600, 3200, 51_200, 60_000])
  // A base of 100 is raised to 200, a base of 0 falls back to 800, and a cap of 10 gives way to
  // the larger base of 900.
  expect([resolveRetryWaitMs(1, 100), resolveRetryWaitMs(1, 0), resolveRetryWaitMs(3, 900, 10)]).toEqual([
    200, 800, 900,
  ])
})

/** Runs attempts that all fail and reports how the loop ended. */
async function failing(options: Parameters<typeof runWithLlmReconnectRetry>[1]) {
  const waits: LlmReconnectWait[] = []
  const attempt = vi.fn(async () => {
    throw new Error('fetch failed')
  })
  const outcome = runWithLlmReconnectRetry(attempt, { ...options, onWait: (wait) => waits.push(wait) }).catch((e) => e)
  await vi.runAllTimersAsync()
  return { error: await outcome, attempts: attempt.mock.calls.length, waits }
}

test('gives up after the last retry, or at once without any', async () => {
  const counted = await failing({ maxRetries: 3 })
  expect(counted.error).toMatchObject({ message: 'fetch failed', code: 'LLM_RECONNECT_EXHAUSTED' })
  expect(counted.attempts).toBe(4)
  expect(counted.waits.map((wait) => [wait.attempt, wait.waitMs, wait.maxRetries, wait.maxWaitMs])).toEqual([
    [1, 800, 3, 0],
    [2, 1600, 3, 0],
    [3, 3200, 3, 0],
  ])
  expect(await failing({ maxRetries: 0 })).toMatchObject({ attempts: 1, waits: [] })
})

test('a time budget replaces the count and is never overrun by a wait', async () => {
  // Waits of 800 and 1600 leave 2600 of the 5000 ms; the next would take 3200, so the loop gives
  // up. remainingMs is what was left before the wait.
  const { error, waits } = await failing({ maxRetries: 0, maxWaitMs: 5000 })
  expect(error.code).toBe('LLM_RECONNECT_EXHAUSTED')
  expect(waits.map((wait) => [wait.waitMs, wait.maxRetries, wait.remainingMs])).toEqual([
    [800, 0, 5000],
    [1600, 0, 4200],
  ])
})

test('the machine’s sleep uses up no time budget, be it during the first request or a wait', async () => {
  // Moves the clock an hour on without firing timers, as a suspended machine would; a budget
  // measured by elapsed clock time would be gone at once.
  const sleep = () => void vi.setSystemTime(Date.now() + 3_600_000)
  let calls = 0
  const attempt = async () => {
    if (++calls === 1) sleep()
    if (calls < 3) throw new Error('fetch failed')
    return 'answer'
  }
  const result = runWithLlmReconnectRetry(attempt, { maxWaitMs: 5000, onWait: sleep })
  await vi.runAllTimersAsync()
  expect(await result).toBe('answer')
})

test('returns the first success, and passes on what a retry cannot help', async () => {
  let calls = 0
  const result = runWithLlmReconnectRetry(async () => {
    if (++calls < 3) throw new Error('HTTP 502')
    return 'answer'
  })
  await vi.runAllTimersAsync()
  expect(await result).toBe('answer')

  const refused = new Error('HTTP 401')
  await expect(runWithLlmReconnectRetry(() => Promise.reject(refused))).rejects.toBe(refused)
})

test('a stop ends a wait at once, with a real signal and with a plain flag', async () => {
  const controller = new AbortController()
  const sleeping = sleepMs(60_000, controller.signal).catch((e) => e)
  controller.abort()
  expect(isAbortError(await sleeping)).toBe(true)

  const flag = { aborted: false }
  // A plain flag sends no event, so the sleep has to poll it; 50 ms must be enough to notice.
  const polled = sleepMs(60_000, flag).catch((e) => e)
  flag.aborted = true
  await vi.advanceTimersByTimeAsync(50)
  expect(isAbortError(await polled)).toBe(true)
  expect(vi.getTimerCount()).toBe(0)
})

test('a race stops waiting, calls for the cancellation once and survives its failure', async () => {
  const controller = new AbortController()
  const cancel = vi.fn(async () => {
    throw new Error('the core is gone')
  })
  const late = Promise.withResolvers<string>()
  const race = raceAbortable(late.promise, controller.signal, cancel).catch((e) => e)
  controller.abort()
  // The promise fails after the stop; its rejection must neither replace the stop nor go
  // unhandled.
  late.reject(new Error('too late'))
  expect((await race).message).toBe('已停止')
  expect(cancel).toHaveBeenCalledTimes(1)

  const done = new AbortController()
  expect(await raceAbortable(Promise.resolve('kept'), done.signal, cancel)).toBe('kept')
  // An abort after the race is settled must no longer reach cancel, hence still one call.
  done.abort()
  expect(cancel).toHaveBeenCalledTimes(1)
})
