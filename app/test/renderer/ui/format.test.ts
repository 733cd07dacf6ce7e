/*
 * Checks the text helpers for times, sizes, progress bars and remote paths against fixed expected
 * strings. The clock is set to one instant before each test, and ages are counted back from that
 * instant, so the expected words hold on whatever day the tests run.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  fmtBar,
  fmtBytes,
  fmtClock,
  fmtMonthDayClock,
  fmtRelAgo,
  fmtRelShort,
  parentRemotePath,
} from '../../../src/renderer/ui/format.ts'

const NOW = new Date(2026, 2, 21, 9, 5).getTime()
const [SECOND, MINUTE, HOUR, DAY] = [1000, 60_000, 3_600_000, 86_400_000]

beforeEach(() => void vi.setSystemTime(NOW))

test.each([
  [-HOUR, '刚刚', '刚刚'],
  [29.9 * SECOND, '刚刚', '刚刚'],
  [30 * SECOND, '1m', '刚刚'],
  [59.5 * MINUTE, '1h', '59 分钟前'],
  [23 * HOUR + 29.5 * MINUTE, '1d', '23 小时前'],
  [6 * DAY + 11 * HOUR + 29 * MINUTE, '6d', '6 天前'],
  [7 * DAY, '3/14', '2026-03-14'],
  [372 * DAY, '2025/3/14', '2025-03-14'],
])('a time %d ms ago reads %s in lists and %s in histories', (elapsed, short, long) => {
  // The short form rounds where the long one cuts off: 59.5 minutes are already '1h' in a list but
  // still 59 minutes in a history.
  expect([fmtRelShort(NOW - elapsed), fmtRelAgo(NOW - elapsed, { fallback: 'date' })]).toEqual([short, long])
})

test('clock times, and the empty text for what is no time', () => {
  expect([fmtClock(NOW), fmtMonthDayClock(new Date(NOW).toISOString())]).toEqual(['09:05', '03-21 09:05'])
  expect([fmtClock(0), fmtClock(1e20), fmtMonthDayClock('soon'), fmtRelShort(undefined)]).toEqual(['', '', '', ''])
})

test('sizes and bars', () => {
  // The unit is chosen before rounding, so one byte less than a megabyte reads '1024.0 KB' and not
  // '1.0 MB'.
  const sizes = [undefined, -1, 1023.5, 1280, 1024 ** 2 - 1, 1024 ** 2, 5e9].map(fmtBytes)
  expect(sizes).toEqual(['', '', '1024 B', '1.3 KB', '1024.0 KB', '1.0 MB', '4.66 GB'])
  expect([fmtBar(-3, 4), fmtBar(3.6), fmtBar(140, 2)]).toEqual(['▒▒▒▒ 0%', '█▒▒▒▒▒▒▒▒▒▒▒▒▒ 4%', '██ 100%'])
})

test('remote parents', () => {
  expect(['/home/u/proj/', '/home', '', 'a/b'].map((path) => parentRemotePath(path))).toEqual([
    '/home/u',
    '/',
    '/',
    '/a',
  ])
})
