// When a plan fires next. Its times are those of this machine's clock; the evaluator sees them as if that were UTC.

import { createRequire } from 'node:module'
import { codedError } from '../../foundation/base/coded-error.ts'
import { DAY_MS, HOUR_MS } from '../../foundation/base/durations.ts'
import { type PlanRecord, zonedTimeText } from './plan-record.ts'
import { countsHours, parseRruleParts, ruleTimeText, untilInstant } from './rule-text.ts'

/** Above the largest count that the form offers. A rule without any occurrence ends here, as an error. */
const MAX_ITERATIONS = 10_500

export type PlanSchedule = Pick<PlanRecord, 'enabled' | 'onceAt' | 'rrule' | 'dtstart'>

const offsetAt = (instant: number) => -new Date(instant).getTimezoneOffset() * 60_000

export const toWallClock = (instant: number) => instant + offsetAt(instant)

/** A time that the change to summer time skips comes after the change, never before it. */
export function toInstant(wallClock: number): number {
  const first = wallClock - offsetAt(wallClock)
  const corrected = wallClock - offsetAt(first)
  return toWallClock(corrected) === wallClock ? corrected : Math.max(first, corrected)
}

/**
 * A plan's start with the offset of the place where it was set. A traveller's "every other Monday" counts from that Monday,
 * though it was still Sunday where he is now.
 */
export function zonedStart(dtstart: string): string {
  const start = Date.parse(dtstart)
  if (Number.isNaN(start)) return dtstart
  const offset = offsetAt(start)
  const hours = new Date(Math.abs(offset)).toISOString().slice(11, 16)
  return new Date(start + offset).toISOString().replace('Z', `${offset < 0 ? '-' : '+'}${hours}`)
}

const wallClockOfStart = ({ rrule, dtstart }: PlanSchedule) =>
  /[+-]\d\d:\d\d$/.test(dtstart) && !countsHours(rrule)
    ? Date.parse(`${dtstart.slice(0, -6)}Z`)
    : toWallClock(Date.parse(dtstart))

function evaluatorOf(plan: PlanSchedule) {
  const { RRuleTemporal } = createRequire(import.meta.url)('rrule-temporal') as typeof import('rrule-temporal')
  const line = plan.rrule.split('\n').find((text) => /FREQ\s*=/i.test(text)) ?? ''
  const { DTSTART: _ignored, ...parts } = parseRruleParts(line)
  if (parts.UNTIL) parts.UNTIL = ruleTimeText(toWallClock(untilInstant(parts.UNTIL).getTime()))
  const anchor = ruleTimeText(wallClockOfStart(plan)).replace('Z', '')
  const rule = Object.entries(parts).map(([name, value]) => `${name}=${value}`)
  const rruleString = `DTSTART;TZID=UTC:${anchor}\nRRULE:${rule.join(';')}`
  return new RRuleTemporal({ rruleString, maxIterations: MAX_ITERATIONS })
}

/** Strictly after `after`; null when it never fires again, also for a rule that can't be evaluated. */
export function nextRun(plan: PlanSchedule, after = Date.now()): number | null {
  if (!plan.enabled) return null
  if (plan.onceAt) return Date.parse(plan.onceAt) > after ? Date.parse(plan.onceAt) : null
  if (!plan.rrule) return null
  try {
    const evaluator = evaluatorOf(plan)
    // In the hour that the end of summer time repeats, a later time of the clock may be an earlier instant.
    for (let cursor = toWallClock(after); ; ) {
      const occurrence = evaluator.next(new Date(cursor))
      if (!occurrence || occurrence.epochMilliseconds <= cursor) return null
      cursor = occurrence.epochMilliseconds
      if (toInstant(cursor) > after) return toInstant(cursor)
    }
  } catch {
    return null
  }
}

/**
 * The newest time after `since` that has come by `until`, of at most a year. Searched backwards, or every time of a long
 * absence would have to be worked out.
 */
export function lastRun(plan: PlanSchedule, since: number, until: number): number | null {
  for (const days of [0, 1, 7, 31, 366]) {
    let last: number | null = null
    const from = Math.max(since, until - days * DAY_MS - HOUR_MS) // the longest day has an hour more
    for (let at = nextRun(plan, from); at !== null && at <= until; at = nextRun(plan, at)) last = at
    if (last !== null || from === since) return last
  }
  return null
}

/** Enabled, and waiting for a time that never comes. */
export const neverRuns = (plan: PlanRecord) => plan.enabled && plan.trigger === 'schedule' && nextRun(plan) === null

/** For whoever promises the user that the plan will run. */
export function assertRuns(plan: PlanRecord) {
  if (!neverRuns(plan)) return
  const { onceAt, rrule } = plan
  const message = `「${onceAt || rrule}」没有以后的执行时间。本机现在是 ${zonedTimeText(new Date())}`
  throw codedError('PLAN_NEVER_RUNS', message)
}

/** Dates to leave out are not kept to: the plan would run in the holidays. */
export function assertRuleHolds({ rrule }: PlanRecord) {
  if (!/\b(?:DTSTART|EXDATE|EXRULE|RDATE)\b/i.test(rrule)) return
  const message = '规则里只能有 RRULE，前面可加 DTSTART=20270107；不执行的日子写进任务说明'
  throw codedError('PLAN_RULE_UNSUPPORTED', message)
}

/** How often a plan will run, for the model and the user to see. */
export function scheduleFacts(plan: PlanSchedule, now = Date.now()) {
  const first = nextRun(plan, now)
  if (first === null) return null
  const intervalMs = (nextRun(plan, first) ?? first) - first
  const runsPerDay = intervalMs && Math.round((DAY_MS / intervalMs) * 100) / 100
  return { nextAt: new Date(first).toISOString(), intervalMs, runsPerDay, once: Boolean(plan.onceAt) }
}
