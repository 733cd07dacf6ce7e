/*
 * Checks the cache of trace rows against a mocked gateway, which answers with one row or with
 * many, depending on the parameters. Peeking shows what is kept without a call. Nothing here
 * empties the cache between tests, so each test uses run ids of its own.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  invalidateAgentTraceRead,
  peekAgentTraceRead,
  readAgentTraceRecord,
  readAgentTraceRecords,
  upgradeAgentTraceRecord,
} from '../../../src/renderer/turn/records/trace-read-cache.ts'

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this value by then.
 */
const gatewayCall = vi.hoisted(() => vi.fn())
vi.mock('../../../src/renderer/core/gateway.ts', () => ({ gatewayCall }))

const DISPLAY = { shape: 'display' } as const
const rowOf = (runId: string, shape = 'full') => ({
  runId,
  trace: runId === 'empty' ? [] : [{ thought: runId === 'huge' ? 'x'.repeat(20_000_000) : shape }],
})

beforeEach(() => {
  gatewayCall.mockReset().mockImplementation(async (_method, { runId, runIds, shape }) => {
    return runIds
      ? { rows: Object.fromEntries(runIds.map((id: string) => [id, rowOf(id, shape)])) }
      : rowOf(runId, shape)
  })
})

test('a screen of replies takes one call, which single reads join; a full row then serves both shapes', async () => {
  await readAgentTraceRecord('a', DISPLAY)
  const [rows, joined] = await Promise.all([
    readAgentTraceRecords(['a', 'a', ' ', 'b', 'empty'], DISPLAY),
    readAgentTraceRecord('b', DISPLAY),
  ])
  expect([[...rows.keys()], rows.get('b')]).toEqual([['a', 'b', 'empty'], joined])
  // The first call, for 'a', is left out. The cached 'a', its double and the blank id are not
  // asked for.
  expect(gatewayCall.mock.calls.slice(1)).toEqual([['agent.traces_get', { runIds: ['b', 'empty'], ...DISPLAY }]])
  // The caller got this row, but an empty trace is not kept.
  expect(peekAgentTraceRead('empty', DISPLAY)).toBeNull()
  await upgradeAgentTraceRecord('a')
  expect(peekAgentTraceRead('a', DISPLAY)).toEqual(rowOf('a'))
})

test('neither a failure nor a row that a save has overtaken is kept', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  gatewayCall.mockRejectedValueOnce(new Error('down'))
  expect((await readAgentTraceRecords(['c'])).get('c')).toBeNull()
  const overtaken = readAgentTraceRecord('c')
  // The read is still under way here: its caller gets the row, the cache does not.
  invalidateAgentTraceRead('c')
  expect([await overtaken, peekAgentTraceRead('c')]).toEqual([rowOf('c'), null])
})

test('a row above the budget stays alone until the next one comes', async () => {
  const cached = () => ['d', 'huge', 'e'].filter((runId) => peekAgentTraceRead(runId))
  await readAgentTraceRecord('d')
  await readAgentTraceRecord('huge')
  // 'huge' pushes out 'd' but not itself.
  expect(cached()).toEqual(['huge'])
  await readAgentTraceRecord('e')
  expect(cached()).toEqual(['e'])
})
