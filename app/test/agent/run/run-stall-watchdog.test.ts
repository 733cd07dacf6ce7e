/*
 * Asks a stall watchdog for its level at invented times: check takes the time as an argument, so
 * no clock is faked, and note reports progress.
 */
import { expect, test } from 'vitest'
import { createRunStallWatchdog } from '../../../src/agent/run/run-stall-watchdog.ts'

/**
 * The extra second puts the time clearly past the full minute, so the few milliseconds since the
 * watchdog was made do not matter.
 */
const minutes = (count: number) => Date.now() + count * 60_000 + 1000

test('one warning for each quiet stretch, one abort for each run, never both at once', () => {
  const watchdog = createRunStallWatchdog()
  watchdog.note('delegate')
  const levels = (...times: number[]) => times.map((time) => watchdog.check(minutes(time), 'r')?.level)
  // The first look at 60 minutes gives only the warning, the second the abort, the third nothing.
  // After the next note the warning can come again, the abort cannot.
  expect(levels(-10, 4, 60, 60, 60)).toEqual([undefined, undefined, 'warn', 'abort', undefined])
  watchdog.note('')
  expect(levels(5, 60, 60)).toEqual(['warn', undefined, undefined])
  expect(watchdog.stage).toBe('delegate')
})

// An abortMs of 1 does not fire after one second, while no warning is due yet. Values of -1 and
// NaN leave the first warning at five minutes.
test.each([
  [{ warnMs: 3_600_000 }, 59, 60],
  [{ warnMs: 60_000, abortMs: 1 }, 0, 1],
  [{ warnMs: -1, abortMs: Number.NaN }, 4, 5],
])('thresholds %o: quiet at %s minutes, warned at %s', (options, quiet, warned) => {
  const watchdog = createRunStallWatchdog(options)
  expect(watchdog.check(minutes(quiet))).toBeNull()
  expect(watchdog.check(minutes(warned))?.message).toMatch(/^RUN_STALL run=\? stage=start idleMs=\d+ /)
})
