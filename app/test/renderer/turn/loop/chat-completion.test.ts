// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChatCompletionOptions, StreamChatOptions } from '../../../../src/bridge/channels/llm.ts'
import { replaceSettings } from '../../../../src/renderer/models/settings-store.ts'
import { fetchChatCompletion, streamChatCompletion } from '../../../../src/renderer/turn/loop/chat-completion.ts'
import { userAbortError } from '../../../../src/renderer/turn/loop/user-abort.ts'
import { showAgentToast } from '../../../../src/renderer/ui/toast.ts'

/**
 * The mock factories are hoisted above the imports, so the object they hand out has to be hoisted
 * as well.
 */
const host = vi.hoisted(() => ({ llmChatCompletion: vi.fn(), streamChatViaMain: vi.fn(), addTokens: vi.fn() }))
vi.mock('../../../../src/renderer/core/bridge.ts', () => ({ bridge: host }))
vi.mock('../../../../src/renderer/ui/toast.ts')

/**
 * No key is given here although the settings hold one; a request to this address must go out
 * without it.
 */
const apiConfig = { baseUrl: 'http://keyless.example' }
const request = { model: 'm', messages: [{ role: 'user' as const, content: '问' }] }

beforeEach(() => {
  vi.useFakeTimers()
  // Resetting also drops answers queued by an earlier test, so the default for addTokens has to be
  // set after it.
  vi.resetAllMocks()
  host.addTokens.mockResolvedValue(undefined)
  replaceSettings({ baseUrl: 'http://stored.example', apiKey: 'stored-key', textModel: 'stored' })
})
afterEach(() => vi.useRealTimers())

async function settled<T>(call: Promise<T>) {
  // The handler is attached before the clock moves, so a rejection during the 60 fake seconds of
  // retry waits comes back as a value and is never unhandled.
  const outcome = call.catch((error: Error) => error)
  await vi.advanceTimersByTimeAsync(60_000)
  return outcome
}

test('a call is retried, never with the key of another endpoint, and warns from the second failure in a row', async () => {
  host.llmChatCompletion.mockImplementation(() => Promise.reject(new Error('HTTP 503')))
  const call = () => settled(fetchChatCompletion({ ...request, apiConfig }))
  expect(await call()).toMatchObject({ code: 'LLM_RECONNECT_EXHAUSTED', message: expect.stringContaining('繁忙') })
  expect(JSON.stringify(host.llmChatCompletion.mock.calls)).not.toContain('stored-key')
  // The count of failures outlives a call: the first exhausted call stays silent, and the second
  // brings the toast with 2.
  expect(showAgentToast).not.toHaveBeenCalled()
  await call()
  expect(vi.mocked(showAgentToast).mock.lastCall?.[1]).toMatch(/^已连续 2 次失败，建议切换：.*（stored.example）/)

  // One failure and then a success: the retry answers, the blank content becomes the placeholder,
  // and the tokens are booked once.
  host.llmChatCompletion.mockRejectedValueOnce(new Error('socket hang up'))
  host.llmChatCompletion.mockResolvedValue({ content: ' ', usage: { total_tokens: 9 } })
  expect(await call()).toBe('(空响应)')
  expect(host.addTokens).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ totalTokens: 9 }))
})

test('a stop reaches the main process', async () => {
  // The request settles only through the abort handed to onControl, so a stop that isn't passed on
  // would leave it pending.
  host.llmChatCompletion.mockImplementation(
    ({ onControl }: ChatCompletionOptions) =>
      new Promise((_resolve, reject) => onControl?.({ abort: () => reject(userAbortError()) })),
  )
  const stop = new AbortController()
  const call = settled(fetchChatCompletion({ ...request, signal: stop.signal }))
  stop.abort()
  expect(await call).toMatchObject({ name: 'AbortError' })
})

test('a stream reports its texts so far, and an estimate where the model tells no usage', async () => {
  host.streamChatViaMain.mockRejectedValueOnce(new Error('fetch failed'))
  host.streamChatViaMain.mockImplementation(async ({ onDelta }: StreamChatOptions) => {
    // Deltas are pieces, while the listener hears the text so far: two deltas give '你' and '你好',
    // and the full text is reported once more.
    for (const content of ['你', '好']) onDelta?.({ content, reasoning: '' })
    return { result: { content: '你好', toolCalls: [{ id: '1', name: 'grep', arguments: '{}' }], usage: null } }
  })
  const heard: string[] = []
  const result = await settled(
    streamChatCompletion({ ...request, _apiConfig: apiConfig }, undefined, ({ content }) => heard.push(content)),
  )
  expect(heard).toEqual(['你', '你好', '你好'])
  expect(result).toMatchObject({ hasToolCalls: true, toolCalls: [{ type: 'function', function: { name: 'grep' } }] })
  expect(host.streamChatViaMain.mock.lastCall?.[0].body).not.toContain('_apiConfig')
  expect(vi.mocked(showAgentToast).mock.lastCall?.[1]).toBe('1s 后自动重试（第 1 次，最长再等 30 分钟）')
  expect(host.addTokens).toHaveBeenCalledOnce()
})
