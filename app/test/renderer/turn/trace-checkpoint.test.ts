/*
 * Puts the checkpoint code on a fake clock with a mock in place of the save, and checks which part
 * of a run's trace is written and when. Each step moves the clock, offers the whole trace so far
 * and reads the saves made since the step before. An expected value can therefore hold an earlier
 * offer that a timer has sent late. One `live` object goes through all steps of a test, and its
 * closed flag ends the saving.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TraceEntry } from '../../../src/foundation/messages/run-events.ts'
import type { SessionActiveRun } from '../../../src/renderer/sessions/chat-state.ts'
import { saveAssistantTraceRecord } from '../../../src/renderer/turn/records/run-records.ts'
import { maybeSaveRunningTraceCheckpoint } from '../../../src/renderer/turn/records/trace-checkpoint.ts'

vi.mock('../../../src/renderer/turn/records/run-records.ts', () => ({ saveAssistantTraceRecord: vi.fn() }))
const save = vi.mocked(saveAssistantTraceRecord)

beforeEach(() => {
  vi.useFakeTimers()
  save.mockReset().mockResolvedValue(true)
})
afterEach(() => vi.useRealTimers())

/** `offer` gives a trace of one round for each thought, and answers what was sent for it as "from: thoughts". "send" acts. */
function startRun() {
  const live: SessionActiveRun = {
    runId: 'r',
    trace: [],
    streamContent: '',
    placeholderEl: null,
    agentServiceRequestId: '',
    abortController: null,
    workspacePath: null,
  }
  async function sent() {
    // Moving the clock by zero lets promises that have already settled run their callbacks, so a
    // save that follows another is counted too.
    await vi.advanceTimersByTimeAsync(0)
    const texts = save.mock.calls.map(
      ([{ traceFrom, trace }]) => `${traceFrom}: ${(trace as TraceEntry[]).map(({ thought }) => thought).join(' ')}`,
    )
    // Only the recorded calls go; the answer that the mock gives stays.
    save.mockClear()
    return texts.join()
  }
  async function offer(afterMs: number, thoughts: string) {
    await vi.advanceTimersByTimeAsync(afterMs)
    const trace = thoughts.split(' ').map((thought, i) => {
      const tools = [{ name: thought === 'send' ? 'host_exec' : 'grep', summary: '' }]
      return { round: i + 1, thought, fullThought: thought, tools }
    })
    maybeSaveRunningTraceCheckpoint(live, { runId: 'r', sessionId: 's', trace, streamContent: '' })
    return sent()
  }
  return { live, offer, sent }
}

test('checkpoints are throttled, and send only the tail behind what the ledger is known to hold', async () => {
  const { live, offer } = startRun()
  expect(await offer(0, 'a')).toBe('0: a')
  expect(await offer(1000, 'a b')).toBe('')
  expect(await offer(1600, 'a b c')).toBe('0: a b') // which nothing may have followed for long
  // The timer sent 'a b c' during the wait, before 'cc' was offered. It starts at 1 because the
  // last round held, 'b', goes again with what follows it.
  expect(await offer(29_000, 'a b cc')).toBe('1: b c')
  expect(await offer(2000, 'a b ccc')).toBe('') // only text grew
  // Growth of text alone waits longer than a new round does.
  expect(await offer(2000, 'a b cccc')).toBe('2: cccc')
  // A changed first round, or a trace shorter than the one held, is sent from 0.
  expect(await offer(3000, 'retried b c d')).toBe('0: retried b c d')
  expect(await offer(3000, 'retried b')).toBe('0: retried b')

  save.mockResolvedValueOnce(false)
  expect(await offer(3000, 'retried b c')).toBe('1: b c')
  // After the failed save nothing counts as held, so the tail starts at 0 again.
  expect(await offer(3000, 'retried b c d')).toBe('0: retried b c d')

  live.traceCheckpointClosed = true
  expect(await offer(60_000, 'x')).toBe('')
})

test('a call that changes something is stored at once, for a crash may follow', async () => {
  const { offer } = startRun()
  expect(await offer(0, 'a')).toBe('0: a')
  expect(await offer(10, 'a send')).toBe('0: a send')
  expect(await offer(10, 'a send b')).toBe('')
  // The first 'send' is already stored and did not hurry the step before; the new one does.
  expect(await offer(10, 'a send b send')).toBe('1: send b send')
})

// 'a b' is replaced while it waits, so it never shows up in either case.
test.each([
  [false, '0: a b c'],
  [true, ''],
])('behind a slow save only the newest request waits (closed meanwhile: %s)', async (isClosed, expected) => {
  const { live, offer, sent } = startRun()
  const slow = Promise.withResolvers<boolean>()
  save.mockReturnValueOnce(slow.promise)
  expect([await offer(0, 'a'), await offer(3000, 'a b'), await offer(3000, 'a b c')]).toEqual(['0: a', '', ''])
  live.traceCheckpointClosed = isClosed
  slow.resolve(true)
  expect(await sent()).toBe(expected)
})

test('what a recovered reply is made of holds its text, and none of the bytes of an attached photo', async () => {
  const { live, offer } = startRun()
  const photo = { originalName: 'a.png', path: '/a.png', _base64: 'its-bytes' }
  Object.assign(live, { streamContent: 'half', turnMeta: { modelId: 'eyes', attachments: [photo] } })
  const kept: unknown[] = []
  // `push` returns the new length, here 1, so the save answers true.
  save.mockImplementationOnce(async ({ stateSnapshot }) => kept.push(stateSnapshot) > 0)
  await offer(0, 'a')
  expect(kept).toMatchObject([{ partialReply: 'half', turnMeta: { modelId: 'eyes' } }])
  expect(JSON.stringify(kept)).not.toContain('its-bytes')
})
