/*
 * Checks the channels through which a page asks for model answers, streamed or whole. A fake core
 * takes the place of the bridge and records each call, and a fake page records the events sent to
 * it. A test starts a request, drives the recorded call by hand with increments, a result or a
 * failure, and then compares the events with the answer of the request. Both ends are built anew
 * for each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CoreEvent } from '../../../src/foundation/core-client/core-protocol.ts'
import { type LlmCompleteBridge, setLlmCompleteBridge } from '../../../src/foundation/llm/llm-complete.ts'
import { type RequestingPage, registerLlmIpc } from '../../../src/foundation/llm/llm-ipc.ts'

/**
 * One request as the core received it, with the means to answer it. The promise stays open until
 * the test settles it.
 */
interface Call {
  params: { url: string; body: Record<string, unknown>; runId: string; stream: boolean; llm: object }
  answer: PromiseWithResolvers<unknown>
  /** An increment as the core sends it, for this call unless another run is named. */
  delta(content: string, runId?: string): void
}

/** The page's end of the channels, in front of a core that answers when the test says so. */
function connect() {
  const listeners = new Set<(event: CoreEvent) => void>()
  const calls: Call[] = []
  setLlmCompleteBridge({
    invoke: (_method: string, params: Call['params']) => {
      const answer = Promise.withResolvers<unknown>()
      calls.push({
        params,
        answer,
        delta: (content, runId = params.runId) => {
          // Every listener hears every increment, as all runs share one event channel; sorting
          // them by runId is left to the code under test.
          for (const listener of listeners) listener({ type: 'agent.delta', runId, content, reasoning: '' })
        },
      })
      return answer.promise
    },
    onCoreEvent: (listener: (event: CoreEvent) => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } as unknown as LlmCompleteBridge)

  const sent: object[] = []
  // isDestroyed reads the property at each call, so a test can make the page disappear in the
  // middle of a request.
  const page = {
    destroyed: false,
    isDestroyed: () => page.destroyed,
    send: (_channel: string, event: object) => sent.push(event),
  }
  const handlers = new Map<string, (page: RequestingPage, payload: unknown) => unknown>()
  registerLlmIpc({ handle: (channel, handler) => handlers.set(channel, handler) })
  // The handler runs at once up to its first await, so a test can use the recorded call right
  // after asking. Being async, this also turns a thrown error into a rejection.
  const request = async (channel: string, payload: object) => handlers.get(channel)!(page, payload)
  // The extra fields come last and can replace a default, such as the channel by an empty string.
  const stream = (more: object = {}) =>
    request('llm:stream-chat', { streamId: 's', channel: 'c', url: 'http://x', ...more })
  return { page, sent, calls, listeners, request, stream }
}

let host: ReturnType<typeof connect>
beforeEach(() => {
  host = connect()
})
afterEach(() => setLlmCompleteBridge(null))

const result = { content: 'hello' }

test('a stream forwards its own increments and ends with the result', async () => {
  const answered = host.stream({ body: '{"model":"m"}' })
  const call = host.calls[0]!
  expect(call.params).toMatchObject({ url: 'http://x', stream: true, body: { model: 'm' }, llm: { headers: {} } })
  call.delta('he')
  // This increment belongs to another run and must be missing from the events below.
  call.delta('other', 'run-of-the-agent')
  call.answer.resolve(result)
  expect(await answered).toEqual({ ok: true, result })
  expect(host.sent).toEqual([
    { type: 'delta', content: 'he', reasoning: '' },
    { type: 'done', result },
  ])
  // The subscription to core events ends with the stream; otherwise each request would leave a
  // listener behind.
  expect(host.listeners.size).toBe(0)
})

test('a stop silences the stream, and the answer alone tells of it', async () => {
  const answered = host.stream()
  expect(await host.request('llm:stream-abort', { streamId: 's' })).toEqual({ ok: true })
  host.calls[0]!.delta('late')
  // The core never answers here, so it is the stop alone that ends the request.
  expect(await answered).toEqual({ ok: false, aborted: true })
  expect(host.sent).toEqual([])
  // Stopping a stream that has already ended is answered the same way, so a page need not know
  // whether it came too late.
  expect(await host.request('llm:stream-abort', { streamId: 's' })).toEqual({ ok: true })
})

test('failures reach the page as an event and an answer; a page that is gone gets nothing', async () => {
  const failing = host.stream()
  host.calls[0]!.answer.reject(Object.assign(new Error('no'), { code: 'X', statusCode: 500 }))
  expect(await failing).toEqual({ ok: false, error: 'no' })
  const cancelled = host.stream()
  // This abort comes from the core and not from the page. The answer says aborted as after a stop,
  // but here the page also gets an event, with a fixed message and code in place of the core's
  // text.
  host.calls[1]!.answer.reject(Object.assign(new Error('已停止'), { name: 'AbortError' }))
  expect(await cancelled).toEqual({ ok: false, aborted: true })
  expect(host.sent).toEqual([
    { type: 'error', message: 'no', code: 'X', statusCode: 500 },
    { type: 'error', message: 'aborted', code: 'ABORT_ERR' },
  ])
  const orphan = host.stream()
  host.page.destroyed = true
  host.calls[2]!.delta('x')
  host.calls[2]!.answer.resolve(result)
  await orphan
  // Still the two events from before: neither the increment nor the result was sent to the
  // destroyed page.
  expect(host.sent).toHaveLength(2)
})

test('a whole answer, with refused images replaced before anything is sent', async () => {
  const body = { messages: [{ role: 'user', content: [{ type: 'image_url', image_url: { url: 'http://x/a.svg' } }] }] }
  const answered = host.request('llm:chat-completion', { requestId: 'r', body })
  const { params, answer } = host.calls[0]!
  expect(params.stream).toBe(false)
  expect(JSON.stringify(params.body)).not.toContain('svg')
  answer.resolve(result)
  expect(await answered).toEqual({ ok: true, result })

  const stopped = host.request('llm:chat-completion', { requestId: 'r', body: ' ' })
  // A body of blanks is taken as an empty object, unlike broken JSON, which is refused.
  expect(host.calls[1]!.params.body).toEqual({})
  await host.request('llm:chat-completion-abort', { requestId: 'r' })
  // A stopped whole answer also carries an error text, which a stopped stream does not.
  expect(await stopped).toEqual({ ok: false, aborted: true, error: '已取消' })
})

test.each([
  ['no channel', { channel: '' }, 'streamId/channel 必填'],
  ['a broken body', { body: '{"a":' }, 'LLM 请求体不是合法 JSON：'],
])('a request with %s fails before anything is sent', async (_why, more, message) => {
  // These mistakes reject the request itself, whereas a failure in the core is answered with ok
  // false.
  await expect(host.stream(more)).rejects.toThrow(message)
  expect(host.calls).toEqual([])
})

test('without a core there is nobody to send requests', async () => {
  setLlmCompleteBridge(null)
  await expect(host.stream()).rejects.toThrow('LLM 请求只能由 core 发')
})
