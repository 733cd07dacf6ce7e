// What keeps a plan from running twice, whichever processes share the data directory and whatever their clocks do.
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { tryFileLock } from '../../foundation/base/file-lock.ts'
import { fileNameOf } from '../../foundation/base/file-name.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { listOf } from '../../foundation/base/unknown-value.ts'
import type { PlanRecord } from './plan-record.ts'
import { planLockPath } from './plans-file.ts'
import { lastRun, toWallClock } from './recurrence.ts'
import { countsHours } from './rule-text.ts'

/** More than the hour by which clocks are set back, for a plan of every minute. */
const OCCURRENCES_KEPT = 200

const isOften = ({ rrule, onceAt }: PlanRecord) => !onceAt && countsHours(rrule)

/** Nine o'clock comes once a day, also to a traveller. What runs every hour would else be silent for as many as he gains. */
const occurrenceOf = (plan: PlanRecord, at: number) => (isOften(plan) ? new Date(at).toJSON() : toWallClock(at))

export type PlanClaims = ReturnType<typeof createPlanClaims>

export function createPlanClaims(userData: string) {
  const firedPath = ({ id }: PlanRecord) => planLockPath(userData, `fired-${fileNameOf(id)}.json`)
  const firedOf = (plan: PlanRecord) => listOf(readJsonFile(firedPath(plan)))

  return {
    /** The sole right to run the plan, until it is released or this process ends. Null while it runs anywhere. */
    hold: (planId: string) => tryFileLock(planLockPath(userData, `run-${fileNameOf(planId)}`)),

    /**
     * For whoever holds the plan; false for an occurrence that has had its run. They are listed one by one: with only the
     * newest, a clock that was once far ahead would silence the plan until then.
     */
    takeOccurrence(plan: PlanRecord, at: number): boolean {
      const fired = firedOf(plan)
      const occurrence = occurrenceOf(plan, at)
      if (fired.includes(occurrence)) return false
      atomicWriteFileSync(firedPath(plan), JSON.stringify([...fired, occurrence].slice(-OCCURRENCES_KEPT)))
      return true
    },

    /**
     * The newest time that came while no program ran, unless there is one every hour. `changedAt` is when a program last
     * wrote the plans: what was due before then has had its run.
     */
    missedTime(plan: PlanRecord, startedAt: number, changedAt: number): number | null {
      const { trigger, createdAt, lastRunAt } = plan
      if (trigger !== 'schedule' || isOften(plan)) return null
      const at = lastRun(plan, Math.max(Date.parse(lastRunAt ?? createdAt), changedAt), startedAt)
      return at === null || firedOf(plan).includes(occurrenceOf(plan, at)) ? null : at
    },
  }
}
