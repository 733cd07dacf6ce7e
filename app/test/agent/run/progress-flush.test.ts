/*
 * Drives a throttle for progress payloads with a fake clock and, where a test asks for them,
 * frames that are run by hand. The flush callback records each delivered text, so a test pushes
 * payloads, moves time or frames forward and compares what came out.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createProgressFlush } from '../../../src/agent/run/progress-flush.ts'

beforeEach(() => void vi.useFakeTimers())

interface Payload {
  rows: number
  text: string
}
const payload = (rows: number, text: string): Payload => ({ rows, text })

function start(withFrames: boolean) {
  const delivered: string[] = []
  const frames = new Map<number, () => void>()
  let lastFrame = 0
  const flush = createProgressFlush<Payload>({
    flush: ({ text }) => void delivered.push(text),
    minIntervalMs: 100,
    // A payload with the same row count as before passes as mere text; a changed count marks it as
    // structure, which has to wait for the interval.
    signature: ({ rows }) => String(rows),
    ...(withFrames && {
      // `Map.set` returns the map, which is truthy, so the expression yields the new handle.
      requestFrame: (run) => frames.set(++lastFrame, run) && lastFrame,
      cancelFrame: (frame) => void frames.delete(frame as number),
    }),
  })
  const nextFrame = () => {
    // The callbacks are copied and the map emptied before they run, so a frame requested by one of
    // them waits for the next call.
    const due = [...frames.values()]
    frames.clear()
    for (const run of due) run()
  }
  return { flush, delivered, frames, nextFrame }
}

test('the first payload goes out at once, then only the newest of each interval', () => {
  const { flush, delivered } = start(false)
  flush.push(payload(1, 'A'))
  expect(delivered).toEqual(['A'])
  vi.advanceTimersByTime(10)
  for (const text of ['B', 'C', 'D']) flush.push(payload(1, text))
  // 10 + 89 ms is one short of the interval, so D is still held. The next millisecond releases it,
  // while B and C have been replaced.
  vi.advanceTimersByTime(89)
  expect([delivered.length, flush.hasPending]).toEqual([1, true])
  vi.advanceTimersByTime(1)
  expect(delivered).toEqual(['A', 'D'])
  vi.advanceTimersByTime(1000)
  expect(delivered).toEqual(['A', 'D'])
})

test('on a page text follows the frames, and structure waits for its interval and then for a frame', () => {
  const { flush, delivered, frames, nextFrame } = start(true)
  flush.push(payload(1, 'A'))
  flush.push(payload(1, 'text'))
  nextFrame()
  expect(delivered).toEqual(['A', 'text'])

  flush.push(payload(1, 'more'))
  // The new row count supersedes the waiting text and leaves no frame requested; one is asked for
  // only after the 100 ms.
  flush.push(payload(2, 'row'))
  expect(frames.size).toBe(0)
  vi.advanceTimersByTime(100)
  expect(delivered).toEqual(['A', 'text'])
  nextFrame()
  expect(delivered).toEqual(['A', 'text', 'row'])
})

test('what is pending can be sent now, or dropped', () => {
  const { flush, delivered } = start(false)
  flush.push(payload(1, 'A'))
  flush.push(payload(2, 'B'))
  flush.flushNow()
  flush.flushNow()
  flush.push(payload(2, 'C'))
  // C is dropped together with its timer, so the last `flushNow` finds nothing to send.
  flush.cancel()
  flush.flushNow()
  expect([delivered, flush.hasPending, vi.getTimerCount()]).toEqual([['A', 'B'], false, 0])
})
