/*
 * Checks when a request to a model is given up after 600 seconds and when it lives on. The service
 * and its connections are real while the timers are fake, so a test first waits for a real event,
 * such as a request or a piece, and then moves the clock. Real timers are put back when a test
 * ends.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { askModel } from '../../src/zolvar-core/llm/request.ts'
import { startModelService } from '../fixtures/agent/model-service.ts'
import { waitFor } from '../fixtures/waiting.ts'

const MINUTE = 60_000

test('a slow model of a run may write for an hour, at a text or at a file; only silence ends it', async () => {
  const pause = Array.from({ length: 6 }, () => Promise.withResolvers<void>())
  // The first piece comes at once and each later one waits for its own promise; the sixth is never
  // resolved, which makes the final silence.
  const holdBefore = Object.fromEntries(pause.map(({ promise }, at) => [at + 1, promise]))
  const toolCalls = [{ name: 'fs_write_file', args: { filePath: 'a.txt', content: 'x'.repeat(200) } }]
  const service = await startModelService(() => ({ text: ['a', 'b', 'c'], toolCalls, holdBefore }))
  onTestFinished(service.close)
  const call = { headers: {}, body: { model: 'm', messages: [] }, stream: true, signal: new AbortController().signal }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())

  const onGrowth = vi.fn()
  const ofRun = askModel({ ...call, url: service.chatUrl, onPiece() {}, onGrowth })
  // This one fails during the loop, long before it is awaited, so the catch is attached at once to
  // avoid an unhandled rejection.
  const single = askModel({ ...call, url: service.chatUrl, onPiece() {} }).catch((error) => error.message)
  for (const [at, { resolve }] of pause.slice(0, 5).entries()) {
    // The piece must have arrived before the clock moves, or the nine minutes would count for the
    // wait before it. Five such gaps make 45 minutes, but none of them reaches ten.
    await waitFor(() => expect(onGrowth).toHaveBeenCalledTimes(at + 1))
    vi.advanceTimersByTime(9 * MINUTE)
    resolve()
  }
  expect(await single).toContain('600 秒内没有完成回答')
  await waitFor(() => expect(onGrowth).toHaveBeenCalledTimes(6))
  vi.advanceTimersByTime(11 * MINUTE)
  await expect(ofRun).rejects.toThrow('600 秒内没有完成回答')
})

test('a request that the machine slept through is waited for, and goes out again when its connection is dead', async () => {
  const dead = Promise.withResolvers<void>()
  const service = await startModelService([{ holdStart: dead.promise, drop: true }, { text: 'the answer' }])
  onTestFinished(service.close)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { signal } = new AbortController()
  const body = { model: 'm', messages: [] }
  const asked = askModel({ url: service.chatUrl, headers: {}, body, stream: true, signal, onPiece() {}, resend: true })
  await waitFor(() => expect(service.requests).toHaveLength(1))
  // The date jumps by an hour and no timer fires, as after a sleep. The ten minutes that then run
  // out must not end the request.
  vi.setSystemTime(Date.now() + 60 * MINUTE)
  vi.advanceTimersByTime(10 * MINUTE)
  dead.resolve()
  await waitFor(() => {
    // A resend may wait on a fake timer, so each try moves the clock by a second.
    vi.advanceTimersByTime(1000)
    expect(service.requests).toHaveLength(2)
  })
  expect((await asked).content).toBe('the answer')
})

test('on a busy machine, where timers are late, a silent model is given up all the same', async () => {
  const service = await startModelService([{ holdStart: new Promise(() => {}) }])
  onTestFinished(service.close)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { signal } = new AbortController()
  const asked = askModel({ url: service.chatUrl, headers: {}, body: {}, stream: true, signal, onPiece() {} })
  await waitFor(() => expect(service.requests).toHaveLength(1))
  // Two seconds stand for a late timer; so small a jump must not pass for a sleep.
  vi.setSystemTime(Date.now() + 2000)
  vi.advanceTimersByTime(10 * MINUTE)
  await expect(asked).rejects.toThrow('600 秒内没有完成回答')
})
