// What keeps a plan from running twice, whichever processes share the data directory and whatever their clocks do.
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { tryFileLock } from '../../foundation/base/file-lock.ts'
import { fileNameOf } from '../../foundation/base/file-name.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { listOf } from '../../foundation/base/unknown-value.ts'
import type { PlanRecord } from './plan-record.ts'
import { planLockPath } from './plans-file.ts'
import { nextRun, toWallClock } from './recurrence.ts'

/** More than the hour by which clocks are set back, for a plan of every minute. */
const OCCURRENCES_KEPT = 200

export type PlanClaims = ReturnType<typeof createPlanClaims>

export function createPlanClaims(userData: string) {
  const occurrencesPath = (planId: string) => planLockPath(userData, `fired-${fileNameOf(planId)}.json`)
  const occurrencesOf = (planId: string) => listOf(readJsonFile(occurrencesPath(planId)))

  return {
    /** The sole right to run the plan, until it is released or this process ends. Null while it runs anywhere. */
    hold: (planId: string) => tryFileLock(planLockPath(userData, `run-${fileNameOf(planId)}`)),

    /**
     * For whoever holds the plan; false for an occurrence that has had its run. They are listed one by one: with only the
     * newest, a clock that was once far ahead would silence the plan until then.
     */
    takeOccurrence(planId: string, at: number): boolean {
      const fired = occurrencesOf(planId)
      const occurrence = toWallClock(at)
      if (fired.includes(occurrence)) return false
      atomicWriteFileSync(occurrencesPath(planId), JSON.stringify([...fired, occurrence].slice(-OCCURRENCES_KEPT)))
      return true
    },

    /** The last time of a plan that came while no program ran. It never comes again, and somebody may rely on it. */
    missedTime(plan: PlanRecord, startedAt: number): number | null {
      const { id, trigger, createdAt, lastRunAt } = plan
      if (trigger !== 'schedule' || nextRun(plan, startedAt) !== null) return null
      const at = nextRun(plan, Date.parse(lastRunAt ?? createdAt))
      return at === null || at > startedAt || occurrencesOf(id).includes(toWallClock(at)) ? null : at
    },
  }
}
