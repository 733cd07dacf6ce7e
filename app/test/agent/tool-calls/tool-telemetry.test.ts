/*
 * Writes telemetry rows to a temporary folder and checks the figures computed from them. A summary
 * has two ranges: the general figures cover only a window of the newest rows, while the index
 * usage covers all rows. The last test needs no file, as it only converts given counts into their
 * display form.
 */
import { appendFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import {
  clearToolTelemetry,
  describeIndexInjections,
  recordToolTelemetry,
  summarizeTelemetry,
  telemetryPath,
} from '../../../src/agent/tool-calls/tool-telemetry.ts'
import { flushLog } from '../../../src/foundation/logs/rotating-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

function record(dir: string, tool: string, errorCode = 'ok', attempt = 0) {
  recordToolTelemetry(dir, {
    tool,
    ok: errorCode === 'ok',
    errorCode,
    model: 'm',
    sessionId: 's',
    durationMs: 5,
    attempt,
  })
}

test('the window and the index usage of all rows', () => {
  const dir = tempDir()
  const before = Date.now()
  // The five loose rows below bring the total to 250. The window holds the newest 200, so exactly
  // these 50 fall out of it and show up only in the index usage.
  for (let n = 0; n < 50; n++) record(dir, 'codebase_search')
  for (let n = 0; n < 195; n++) record(dir, 'grep')
  record(dir, 'read_symbol', 'NOT_FOUND')
  record(dir, 'graph', 'ok', 2)
  record(dir, 'grep', 'REPEAT_BLOCK')
  record(dir, 'grep', '')
  record(dir, 'grep', 'err')
  flushLog(telemetryPath(dir))
  // The torn line goes in after the flush, so it stands last. It must be skipped without spoiling
  // the rows before it.
  appendFileSync(telemetryPath(dir), '{"ts":1,"tool":"gr') // a process that was killed while writing

  const { indexUsage, ...summary } = summarizeTelemetry(dir)
  // Rates are percentages with one decimal: 196 of 200 is 98, and 195 of 198 is 98.5. grep::err
  // counts two rows, but topErrors leaves that code out.
  expect(summary).toEqual({
    windowRows: 200,
    total: 200,
    ok: 196,
    failed: 4,
    successRate: 98,
    repeatBlocks: 1,
    retries: 1,
    byTool: [
      { tool: 'grep', total: 198, ok: 195, failed: 3, repeatBlocks: 1, successRate: 98.5 },
      { tool: 'read_symbol', total: 1, ok: 0, failed: 1, repeatBlocks: 0, successRate: 0 },
      { tool: 'graph', total: 1, ok: 1, failed: 0, repeatBlocks: 0, successRate: 100 },
    ],
    topErrors: [
      { errorCode: 'NOT_FOUND', count: 1 },
      { errorCode: 'REPEAT_BLOCK', count: 1 },
    ],
    rows: [
      { key: 'grep::ok', count: 195 },
      { key: 'grep::err', count: 2 },
      { key: 'read_symbol::NOT_FOUND', count: 1 },
      { key: 'graph::ok', count: 1 },
      { key: 'grep::REPEAT_BLOCK', count: 1 },
    ],
  })
  // 50 codebase_search rows, one graph and one read_symbol make 52. Shares refer to all 250 rows,
  // so 2 calls are 0.8 percent.
  expect(indexUsage).toMatchObject({ total: 250, indexCalls: 52 })
  expect(indexUsage.since).toBeGreaterThanOrEqual(before)
  expect(indexUsage.groups).toMatchObject([
    { id: 'codebase', calls: 50, share: 20, successRate: 100, topErrors: [] },
    {
      id: 'graph',
      calls: 2,
      ok: 1,
      failed: 1,
      share: 0.8,
      successRate: 50,
      byTool: [
        { tool: 'graph', calls: 1 },
        { tool: 'read_symbol', calls: 1 },
      ],
      topErrors: [{ errorCode: 'NOT_FOUND', count: 1 }],
    },
  ])
})

test('nothing recorded, and everything cleared with the rows that were still on their way', () => {
  const dir = tempDir()
  const empty = summarizeTelemetry(dir)
  expect(empty).toMatchObject({ windowRows: 200, total: 0, successRate: 0, byTool: [], topErrors: [], rows: [] })
  expect(empty.indexUsage).toMatchObject({ total: 0, since: null, until: null, groups: [{ calls: 0 }, { calls: 0 }] })

  for (const code of ['ok', 'ok', 'E']) record(dir, 'grep', code)
  // No flush is needed first: the summary already includes rows that were just recorded.
  expect(summarizeTelemetry(dir, 3)).toMatchObject({ total: 3, successRate: 66.7 })
  // This row is recorded right before the clearing and must not reappear afterwards.
  record(dir, 'grep')
  expect(clearToolTelemetry(dir)).toBe(true)
  expect(summarizeTelemetry(dir)).toEqual(empty)
  expect(clearToolTelemetry('')).toBe(false)
})

test('automatic injections in their display form', () => {
  const audit = { rounds: 10, total: 12, since: 5, until: 9, repoMap: 4, codeAuto: 2, codeExplicit: 1 }
  // Shares are taken from the 10 rounds, not from the total of 12: 4 gives 40, and 2 + 1 gives 30.
  expect(describeIndexInjections(audit)).toEqual({ ...audit, code: 3, repoMapShare: 40, codeShare: 30 })
  // A count that came as text is taken as 0, and without rounds the share is 0 instead of a
  // division by zero.
  expect(describeIndexInjections({ repoMap: '4' })).toMatchObject({
    rounds: 0,
    repoMap: 0,
    repoMapShare: 0,
    since: null,
  })
  expect(describeIndexInjections(null)).toBeNull()
})
