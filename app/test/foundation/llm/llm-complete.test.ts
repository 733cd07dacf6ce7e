/*
 * Checks single, non-streaming model calls and the counting of their tokens. completeOnce builds
 * the request and hands it to a bridge, either the one in its options or the one in a shared slot,
 * and races the answer against an abort signal. Usage then goes to one recorder and to any number
 * of listeners. Slot and recorder are module state, so they are cleared after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  completeOnce,
  currentLlmCompleteBridge,
  type LlmCompleteBridge,
  onLlmUsage,
  recordLlmUsage,
  setLlmCompleteBridge,
  setLlmUsageRecorder,
} from '../../../src/foundation/llm/llm-complete.ts'
import { isAbortError } from '../../../src/foundation/llm/llm-reconnect-retry.ts'

afterEach(() => {
  setLlmCompleteBridge(null)
  setLlmUsageRecorder(null)
})

/**
 * The cast is needed because this object has just the two methods used here. Wrapping invoke in a
 * mock lets a test inspect the arguments and the number of calls.
 */
function bridgeThat(invoke: (method: string, params: object, timeoutMs?: number) => unknown) {
  return { invoke: vi.fn(invoke), onCoreEvent: () => () => {} } as unknown as LlmCompleteBridge & {
    invoke: ReturnType<typeof vi.fn<typeof invoke>>
  }
}

// In the first row the trimmed url wins over baseUrl and the model comes from the body. In the
// second the path is appended to baseUrl and the key becomes a Bearer header.
test.each([
  [
    'a resolved address and complete headers go out as they are',
    { url: ' http://x/chat ', llm: { baseUrl: 'http://y', apiKey: 'k', headers: { A: '1' } }, body: { model: 'b' } },
    { url: 'http://x/chat', llm: { model: 'b', headers: { A: '1' } } },
  ],
  [
    'address and authentication come from the configuration',
    { llm: { baseUrl: 'http://y', apiKey: 'k', model: 'm' }, body: {} },
    {
      url: 'http://y/v1/chat/completions',
      llm: { model: 'm', headers: { 'Content-Type': 'application/json', Authorization: 'Bearer k' } },
    },
  ],
])('completeOnce: %s', async (_why, options, expected) => {
  const answer = { content: 'hi' }
  const coreBridge = bridgeThat(async () => answer)
  expect(await completeOnce({ ...options, coreBridge, timeoutMs: 65_000 })).toBe(answer)
  const [method, params, timeoutMs] = coreBridge.invoke.mock.calls[0]!
  expect([method, timeoutMs]).toEqual(['llm.complete', 65_000])
  expect(params).toMatchObject({ ...expected, stream: false, includeRaw: false, runId: '' })
  // The body is passed on as the same object, not as a copy.
  expect((params as { body: object }).body).toBe(options.body)
})

test('without a bridge every call fails, and only a bridge fills the slot', async () => {
  setLlmCompleteBridge(bridgeThat(async () => ({})))
  expect(currentLlmCompleteBridge()).not.toBeNull()
  // An object without the needed methods empties the slot instead of leaving the earlier bridge in
  // place, so the next call fails with the message for a missing bridge.
  setLlmCompleteBridge({} as LlmCompleteBridge)
  await expect(completeOnce({})).rejects.toThrow('llm.complete 需要 core 桥（先 setLlmCompleteBridge）')
})

test('an abort ends the waiting at once; without one the bridge’s own failure arrives unchanged', async () => {
  const pending = Promise.withResolvers<never>()
  const coreBridge = bridgeThat(() => pending.promise)
  const controller = new AbortController()
  // The handler is attached before the abort, so the rejection is never unhandled and the error
  // can be examined as a value.
  const call = completeOnce({ coreBridge, signal: controller.signal }).catch((error) => error)
  controller.abort()
  const stopped = await call
  expect([stopped.message, isAbortError(stopped)]).toEqual(['已取消', true])

  await expect(completeOnce({ coreBridge, signal: controller.signal })).rejects.toThrow('已取消')
  // The count is still one: with a signal that is already aborted the bridge is not called at all.
  expect(coreBridge.invoke).toHaveBeenCalledTimes(1)

  const refused = Object.assign(new Error('HTTP 500'), { code: 'LLM_HTTP' })
  const failing = completeOnce({ coreBridge, signal: new AbortController().signal })
  // The aborted first call was waiting for this same promise, so its late failure must not surface
  // as an unhandled rejection.
  pending.reject(refused)
  await expect(failing).rejects.toBe(refused)
})

test('the usage of each call is counted once: as reported, else estimated, and never for a page that counts itself', async () => {
  const counted: unknown[] = []
  setLlmUsageRecorder(({ total_tokens }, model) => counted.push([total_tokens, model]))
  // Answers are handed out in the order of the calls. The third does report usage, so it is
  // reportsUsage that keeps it from being counted, not a missing figure.
  const answers = [{ content: 'hi', usage: { total_tokens: 9 } }, { content: 'hi' }, { usage: { total_tokens: 5 } }]
  const coreBridge = bridgeThat(async () => answers.shift())
  const options = { coreBridge, llm: { model: 'm' }, body: { messages: [{ role: 'user', content: 'hello' }] } }
  await completeOnce(options)
  await completeOnce(options)
  await completeOnce({ ...options, reportsUsage: true })
  // The second answer has no usage, so its number is an estimate and only its type is checked.
  expect(counted).toEqual([
    [9, 'm'],
    [expect.any(Number), 'm'],
  ])
})

test('usage reaches the receiver and every listener, whatever one of them does', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const seen: string[] = []
  // The recorder fails on both records. The listener still gets the first one, and each failure
  // ends as a warning instead of reaching the caller.
  setLlmUsageRecorder(() => {
    throw new Error('disk full')
  })
  const remove = onLlmUsage((usage, model) => seen.push(`${model}:${usage.total_tokens}`))
  recordLlmUsage({ total_tokens: 3 }, 'm')
  remove()
  recordLlmUsage({ total_tokens: 4 }, 'm')
  expect(seen).toEqual(['m:3'])
  expect(warn).toHaveBeenCalledTimes(2)
})
