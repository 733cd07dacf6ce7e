// What keeps a plan from running twice, whichever processes share the data directory and whatever their clocks do.
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { DAY_MS, HOUR_MS } from '../../foundation/base/durations.ts'
import { tryFileLock } from '../../foundation/base/file-lock.ts'
import { fileNameOf } from '../../foundation/base/file-name.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { listOf } from '../../foundation/base/unknown-value.ts'
import type { PlanRecord } from './plan-record.ts'
import { planLockPath } from './plans-file.ts'
import { lastRun, nextRun, toWallClock } from './recurrence.ts'
import { countsHours } from './rule-text.ts'

/** More than the hour by which clocks are set back, for a plan of every minute. */
const OCCURRENCES_KEPT = 200
/** The longest day has an hour more. */
const DAILY_MS = DAY_MS + HOUR_MS

const isOften = ({ rrule, onceAt }: PlanRecord) => !onceAt && countsHours(rrule)

/** Nine o'clock comes once a day, also to a traveller. What runs every hour would else be silent for as many as he gains. */
const occurrenceOf = (plan: PlanRecord, at: number) => (isOften(plan) ? new Date(at).toJSON() : toWallClock(at))

export type PlanClaims = ReturnType<typeof createPlanClaims>

export function createPlanClaims(userData: string) {
  const listPath = (list: 'fired' | 'told', planId: string) =>
    planLockPath(userData, `${list}-${fileNameOf(planId)}.json`)
  const hasFired = (plan: PlanRecord, at: number) =>
    listOf(readJsonFile(listPath('fired', plan.id))).includes(occurrenceOf(plan, at))

  /** They are listed one by one: with only the newest, a clock that was once far ahead would silence the plan until then. */
  function addTo(list: 'fired' | 'told', plan: PlanRecord, at: number): boolean {
    const path = listPath(list, plan.id)
    const listed = listOf(readJsonFile(path))
    const occurrence = occurrenceOf(plan, at)
    if (listed.includes(occurrence)) return false
    atomicWriteFileSync(path, JSON.stringify([...listed, occurrence].slice(-OCCURRENCES_KEPT)))
    return true
  }

  return {
    /** The sole right to run the plan, until it is released or this process ends. Null while it runs anywhere. */
    hold: (planId: string) => tryFileLock(planLockPath(userData, `run-${fileNameOf(planId)}`)),

    /** For whoever holds the plan; false for an occurrence that has had its run. */
    takeOccurrence: (plan: PlanRecord, at: number) => addTo('fired', plan, at),

    /**
     * A time that came while no program ran, and that somebody may rely on: the last of a plan, or one that does not come
     * again the next day. `changedAt` is when a program last wrote the plans: what was due before then has had its run.
     */
    missedTime(plan: PlanRecord, startedAt: number, changedAt: number): number | null {
      const { trigger, createdAt, lastRunAt } = plan
      if (trigger !== 'schedule') return null
      const since = Date.parse(lastRunAt ?? createdAt)
      const isOver = nextRun(plan, startedAt) === null
      const first = nextRun(plan, isOver ? since : Math.max(since, changedAt))
      if (first === null || first > startedAt) return null
      if (!isOver && nextRun(plan, first)! - first <= DAILY_MS) return null
      const at = lastRun(plan, first, startedAt) ?? first
      return hasFired(plan, at) ? null : at
    },

    /**
     * As above, of one that comes again within a day, or did: the second of two days in a row. True once for the last.
     * Such a time may still have its run: many a clock is ahead until the network has set it.
     */
    takeMissedDay(plan: PlanRecord, startedAt: number, changedAt: number): boolean {
      const { trigger, onceAt, createdAt, lastRunAt } = plan
      if (trigger !== 'schedule' || onceAt || isOften(plan)) return false
      const since = Math.max(Date.parse(lastRunAt ?? createdAt), changedAt)
      const last = lastRun(plan, since, startedAt)
      return last !== null && !hasFired(plan, last) && addTo('told', plan, last)
    },
  }
}
