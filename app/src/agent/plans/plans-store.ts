// Keeps the plans and what their runs have left. It decides neither when one fires nor whether a goal is reached.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { advanceAttempt, nowIso } from '../goals/goal-record.ts'
import { assertStorable, normalizePlan, type PlanRecord, type PlanRunResult, type PlanRunState } from './plan-record.ts'
import { openPlansFile } from './plans-file.ts'
import { assertRuleHolds, assertRuns, neverRuns, nextRun, zonedStart } from './recurrence.ts'
import { parseRruleParts, splitRuleStart } from './rule-text.ts'

const { plansMaxCount, goalCompletedKeep } = AGENT_LIMITS_DEFAULTS

export type PlansStore = ReturnType<typeof createPlansStore>

const isCountLimited = ({ trigger, rrule }: PlanRecord) => trigger === 'schedule' && 'COUNT' in parseRruleParts(rrule)

/**
 * So that a count counts the runs that are still to come, however many the rule has behind it. One with none behind it
 * keeps its start: three Mondays, made Wednesdays at once, would else begin a week late.
 */
function alignCountLimitedStart(plan: PlanRecord): PlanRecord {
  if (!isCountLimited(plan)) return plan
  const uncounted = { ...plan, rrule: plan.rrule.replace(/(^|;)\s*COUNT\s*=[^;]*/i, ''), enabled: true }
  const next = nextRun(uncounted)
  return next && next !== nextRun(uncounted, 0) ? { ...plan, dtstart: new Date(next).toISOString() } : plan
}

/** One that is to begin later, at six, and now at five, would else begin a day or two weeks after that. */
function withEarlierStart(plan: PlanRecord): PlanRecord {
  const start = new Date(plan.dtstart)
  if (!(start.getTime() > Date.now()) || !('BYHOUR' in parseRruleParts(plan.rrule))) return plan
  start.setHours(0)
  return { ...plan, dtstart: start.toISOString() }
}

/** Its last run has switched it off, and not the user: another time brings it back, or a reminder put off never comes. */
const isOver = (plan: PlanRecord) => !plan.enabled && neverRuns({ ...plan, enabled: true })

/** Only runs write these: the copy from which a caller has made its change may be older than the last one. */
function recordOfRuns(stored: PlanRecord) {
  const { createdAt, runState, attempt, attemptStartedAt, nextRunAt, outcome, evidence, claims } = stored
  const { lastRunAt, lastRunOk, lastRunSummary } = stored
  const rounds = { attempt, attemptStartedAt, nextRunAt, outcome, evidence, claims }
  return { createdAt, runState, ...rounds, lastRunAt, lastRunOk, lastRunSummary }
}

/** `ran` is the plan as it was started. Another time that it has been given meanwhile is still to come. */
function resultOfRun(plan: PlanRecord, ran: PlanRecord, result: PlanRunResult) {
  const { ok, cutOff, isPartial, outcome, summary, error } = result
  const lastRunOk = outcome === undefined ? ok && !cutOff : outcome === 'complete'
  const runsOnce = plan.onceAt ? plan.onceAt === ran.onceAt : plan.trigger === 'idle'
  const isLastRun = lastRunOk || (plan.trigger === 'idle' && isPartial === true)
  const isUsedUp = (runsOnce && isLastRun) || (isCountLimited(plan) && nextRun(plan) === null)
  return { lastRunAt: nowIso(), lastRunOk, lastRunSummary: summary || error || '', enabled: plan.enabled && !isUsedUp }
}

export function createPlansStore(userData: string, onDamage: (message: string) => void) {
  const file = openPlansFile(userData, onDamage)

  const get = (id: string) => structuredClone(file.read().find((plan) => plan.id === id) ?? null)

  /**
   * Creates or changes a plan. What the patch leaves out takes its default, so callers pass the whole record. Whoever will
   * tell the user that the plan runs has one refused that never does.
   */
  function upsert(given: unknown, { mustRun = false } = {}): PlanRecord {
    const patch = { ...fieldsOf(given), ...(mustRun && splitRuleStart(textOf(fieldsOf(given).rrule))) }
    let plan = normalizePlan(patch)
    assertStorable(plan)
    file.write((plans) => {
      const stored = plans.find(({ id }) => id === plan.id)
      if (!stored && plans.length >= plansMaxCount)
        throw codedError('PLANS_LIMIT', `计划条数已达上限（${plansMaxCount} 条）：先删掉不再需要的计划，再建新的`)
      if (stored) plan = { ...plan, ...recordOfRuns(stored), dtstart: trimmed(patch.dtstart) || stored.dtstart }
      // A save that leaves the rule as it was must not refill its count.
      if (plan.rrule.toUpperCase() !== stored?.rrule.toUpperCase())
        plan = alignCountLimitedStart(stored?.dtstart === plan.dtstart ? withEarlierStart(plan) : plan)
      if (plan.dtstart !== stored?.dtstart) plan = { ...plan, dtstart: zonedStart(plan.dtstart) }
      if (stored && isOver(stored) && !isOver(plan)) plan = { ...plan, enabled: true }
      if (mustRun) assertRuleHolds(plan)
      if (mustRun) assertRuns(plan)
      return stored ? plans.with(plans.indexOf(stored), plan) : [...plans, plan]
    })
    return structuredClone(plan)
  }

  /** Null for a plan that is gone, which this never brings back. */
  function update(id: string, change: (plan: PlanRecord) => Partial<PlanRecord>): PlanRecord | null {
    file.write((plans) => {
      const stored = plans.find((plan) => plan.id === id)
      return stored ? plans.with(plans.indexOf(stored), normalizePlan({ ...stored, ...change(stored) })) : null
    })
    return get(id)
  }

  const without = (plans: readonly PlanRecord[], gone: readonly PlanRecord[]) =>
    gone.length ? plans.filter((plan) => !gone.includes(plan)) : null

  /** A blocked goal stays: it is a problem that nobody has looked at yet. Gives the number that went. */
  function pruneFinishedGoals(): number {
    let oldest: PlanRecord[] = []
    const endOf = (plan: PlanRecord) => plan.claims.at(-1)?.at ?? plan.updatedAt
    file.write((plans) => {
      oldest = plans
        .filter(({ trigger, outcome, enabled }) => trigger === 'goal' && outcome === 'complete' && !enabled)
        .sort((a, b) => endOf(a).localeCompare(endOf(b)))
        .slice(0, -goalCompletedKeep)
      return without(plans, oldest)
    })
    return oldest.length
  }

  return {
    list: (): PlanRecord[] => structuredClone([...file.read()]),
    get,
    upsert,
    update,
    delete: (id: string) =>
      file.write((plans) =>
        without(
          plans,
          plans.filter((plan) => plan.id === id),
        ),
      ),
    pruneFinishedGoals,
    setEnabled: (id: string, enabled: boolean) => update(id, () => ({ enabled, ...(enabled && { nextRunAt: null }) })),
    updateRunResult: (ran: PlanRecord, result: PlanRunResult) =>
      update(ran.id, (plan) => resultOfRun(plan, ran, result)),
    beginAttempt: (id: string) => update(id, (plan) => ({ ...advanceAttempt(plan), nextRunAt: null, outcome: null })),
    scheduleNextAttempt: (id: string, delayMs: number) =>
      update(id, () => ({ nextRunAt: new Date(Date.now() + delayMs).toISOString() })),
    clearGoalRuntime: (id: string) =>
      update(id, () => ({
        attempt: 0,
        attemptStartedAt: null,
        nextRunAt: null,
        outcome: null,
        evidence: [],
        claims: [],
      })),
    /** Once the run's user turn is stored. */
    beginRun: (id: string, run: Omit<PlanRunState, 'startedAt'>) =>
      update(id, () => ({ runState: { ...run, startedAt: nowIso() } })),
    /** Once its answer is stored, or can't be. */
    endRun: (id: string) => update(id, () => ({ runState: null })),
  }
}
