/*
 * Feeds the reporter a fake page, fixed process figures and a fake clock, and reads the lines it
 * logs. A second `newPage()` is like the main page in all but identity, and its beats and reports
 * must change nothing.
 */
import { expect, test, vi } from 'vitest'
import { createRendererFreezeReporter } from '../../../src/main/ipc/renderer-freeze.ts'

const newPage = () => ({ send: () => true, isDestroyed: () => false, gone: new AbortController().signal })

function createReporter() {
  vi.useFakeTimers()
  const lines: string[] = []
  const page = newPage()
  // Chosen to show the rounding: 99.96 becomes 100, and 2600 KB, about 2.54 MB, becomes 3.
  const processFigures = () => ({ pid: 7, cpuPercent: 99.96, workingSetKB: 2600, privateKB: 1024 })
  const log = { error: (line: string) => lines.push(line) }
  return { ...createRendererFreezeReporter({ log, getMainWindow: () => ({ page, processFigures }) }), lines, page }
}

test("a line tells the silence since the main page's last heartbeat, its figures and a bounded payload", () => {
  const { handlers, reportRendererFreeze, resetRendererBeat, lines, page } = createReporter()
  handlers['renderer:freeze-beat'](page)
  vi.advanceTimersByTime(2500)
  handlers['renderer:freeze-beat'](newPage())
  reportRendererFreeze('unresponsive')
  resetRendererBeat()
  // The opening quote and 3999 letters make 4000 characters, after which the payload is cut.
  reportRendererFreeze('unresponsive', 'x'.repeat(5000))

  const metrics = 'metrics={"pid":7,"cpuPercent":100,"workingSetMB":3,"privateMB":1}'
  expect(lines).toEqual([
    `[zolvar:renderer] freeze unresponsive silentMs=2500 ${metrics} payload={}`,
    `[zolvar:renderer] freeze unresponsive silentMs=n/a ${metrics} payload="${'x'.repeat(3999)}…`,
  ])
})

test('of the snapshots of one kind, session and second only the first is written', () => {
  const { handlers, lines, page } = createReporter()
  const report = (kind: string, at: number, from = page) =>
    handlers['renderer:freeze-report'](from, { kind, sessionId: 's', at })
  report('longtask', 5000)
  report('longtask', 5999)
  report('beat-lag', 5001)
  // The clock sets the second, not `at`: 5002 is written once 1000 ms have passed, though 5001
  // lies in the same second.
  vi.advanceTimersByTime(1000)
  report('beat-lag', 5002)
  report('longtask', 9000, newPage())
  expect(lines.map((line) => /"at":(\d+)/.exec(line)?.[1])).toEqual(['5000', '5001', '5002'])
})
