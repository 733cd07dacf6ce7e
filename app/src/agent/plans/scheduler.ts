// Decides when plans run: a timer for each that has a time, one poll for those that wait for idleness or pursue a goal.
import { DAY_MS } from '../../foundation/base/durations.ts'
import { noticeNewTimeZone } from '../../foundation/base/local-time-zone.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PlanClaims } from './plan-claims.ts'
import type { PlanRecord, PlanRunResult } from './plan-record.ts'
import { lastRun, nextRun, toInstant } from './recurrence.ts'

/** Timers stand still while the machine sleeps and ignore changes of the clock, so a wait looks at the clock this often. */
const WAIT_SEGMENT_MS = 60_000
/** Every run is a whole turn of a model, whatever the rule says. */
const MIN_RUN_GAP_MS = 60_000

export interface PlanStart {
  /** Of an occurrence: it may be long past, after a sleep for instance. */
  dueAt?: number
  /** The plan as it stands by now. Null when it has been deleted, put off or switched off since the start. */
  wanted(): PlanRecord | null
  /** Aborted as soon as it is not: a run that waited on would be in the way of the plan's new time. */
  withdrawn: AbortSignal
}

export interface PlansSchedulerDeps {
  getPlans(): PlanRecord[]
  runPlan(plan: PlanRecord, start: PlanStart): Promise<PlanRunResult>
  claims: PlanClaims
  /** Other work of the agent goes on. */
  isBusy(): boolean
  idlePollMs: number
  idleQuietMs: number
  log(line: string): void
}

interface ArmedPlan {
  /** What `at` was worked out from. */
  schedule: string
  /** Null: never. */
  at: number | null
  timer?: NodeJS.Timeout
}

type IsWanted = (plan: PlanRecord) => boolean

const scheduleOf = (plan: PlanRecord) =>
  plan.enabled && plan.trigger === 'schedule' ? [plan.rrule, plan.onceAt, plan.dtstart].join('|') : ''

const isDueGoal = ({ enabled, trigger, nextRunAt }: PlanRecord) =>
  enabled && trigger === 'goal' && (!nextRunAt || Date.parse(nextRunAt) <= Date.now())

const isIdlePlan = ({ enabled, trigger }: PlanRecord) => enabled && trigger === 'idle'

export function createPlansScheduler(deps: PlansSchedulerDeps) {
  const { getPlans, runPlan, claims, isBusy, idlePollMs, idleQuietMs, log } = deps
  const armed = new Map<string, ArmedPlan>()
  /** Of idle plans that failed: each failure in a row doubles the wait, or a weekend would pay for hundreds of them. */
  const rests = new Map<string, { failures: number; until: number }>()
  /** One for each run. */
  const withdrawals = new Set<() => void>()
  let runningCount = 0
  let lastBusyAt = performance.now()
  let poll: NodeJS.Timeout | undefined
  let isStopped = false
  let zoneOffset = new Date().getTimezoneOffset()
  let lastTickAt = Date.now()
  /** When the plans were last looked through. */
  let seenAt = Date.now()

  const findPlan = (id: string) => getPlans().find((plan) => plan.id === id)

  function noteRest(id: string, isOk: boolean) {
    const failures = isOk ? 0 : (rests.get(id)?.failures ?? 0) + 1
    const wait = Math.min(idleQuietMs * 2 ** (failures - 1), DAY_MS)
    rests.set(id, { failures, until: isOk ? 0 : performance.now() + wait })
  }

  /** Null when the plan runs already, here or elsewhere. `isWanted` sees it as it stands once nobody else can start it. */
  function start(id: string, isWanted: IsWanted, dueAt?: number): Promise<PlanRunResult> | null {
    const release = claims.hold(id)
    if (!release) return null
    let run: Promise<PlanRunResult> | undefined
    try {
      const wanted = () => {
        const now = findPlan(id)
        return now && isWanted(now) ? now : null
      }
      const plan = wanted()
      if (!plan || (dueAt !== undefined && !claims.takeOccurrence(plan, dueAt))) return null
      runningCount++
      let isOk = false
      const withdrawal = new AbortController()
      const withdrawIfUnwanted = () => wanted() ?? withdrawal.abort()
      withdrawals.add(withdrawIfUnwanted)
      const play = async () => {
        const result = await runPlan(plan, { dueAt, wanted, withdrawn: withdrawal.signal })
        isOk = result.ok && !result.cutOff
        return result
      }
      run = play().finally(() => {
        runningCount--
        withdrawals.delete(withdrawIfUnwanted)
        lastBusyAt = performance.now()
        noteRest(id, isOk)
        release()
      })
      return run
    } finally {
      if (!run) release()
    }
  }

  /** Nobody waits for such a run, so its failure ends here. False when it did not start. */
  function startUnattended({ id, name }: PlanRecord, kind: string, isWanted: IsWanted, dueAt?: number): boolean {
    const report = (error: unknown) => log(`${kind}执行失败 ${name}: ${messageOf(error)}`)
    try {
      return start(id, isWanted, dueAt)?.catch(report) !== undefined
    } catch (error) {
      report(error)
      return false
    }
  }

  // ---- Plans with a time -------------------------------------------------------------------------------------------

  function disarm(id: string) {
    clearTimeout(armed.get(id)?.timer)
    armed.delete(id)
  }

  function arm(plan: PlanRecord, after = Date.now()) {
    disarm(plan.id)
    const entry = { schedule: scheduleOf(plan), at: nextRun(plan, after) }
    armed.set(plan.id, entry)
    if (entry.at !== null) wait(plan, entry, entry.at)
  }

  function wait(plan: PlanRecord, entry: ArmedPlan, at: number) {
    const since = Date.now()
    function lookAtClock() {
      if (Date.now() >= at) followClock(getPlans()) // woken in another place, it may be earlier there
      if (armed.get(plan.id) !== entry) return
      if (Date.now() >= at) fire(plan, at)
      else if (Date.now() < since)
        arm(plan) // set back: an earlier occurrence may lie ahead again
      else wait(plan, entry, at)
    }
    entry.timer = setTimeout(lookAtClock, Math.min(at - since, WAIT_SEGMENT_MS)).unref()
  }

  /**
   * However many occurrences a sleep has passed over, this is their one run, and that of the newest: today's pills are not
   * those of Friday. One that finds the plan running is skipped.
   */
  function fire(plan: PlanRecord, at: number) {
    const dueAt = lastRun(plan, at, Date.now()) ?? at
    arm(plan, Math.max(Date.now(), dueAt + MIN_RUN_GAP_MS - 1))
    startUnattended(plan, '计划', (now) => scheduleOf(now) === scheduleOf(plan), dueAt)
  }

  /** A plan whose schedule is unchanged keeps its timer, and so an occurrence that is due this very moment. */
  function syncTimers(plans: PlanRecord[], onceAfter = Date.now()) {
    seenAt = Date.now()
    for (const withdrawIfUnwanted of withdrawals) withdrawIfUnwanted()
    const timed = plans.filter((plan) => scheduleOf(plan))
    for (const id of armed.keys()) if (!timed.some((plan) => plan.id === id)) disarm(id)
    for (const plan of timed)
      if (armed.get(plan.id)?.schedule !== scheduleOf(plan)) arm(plan, plan.onceAt ? onceAfter : Date.now())
  }

  /**
   * The clock means other times now, or was set back: what had passed may lie ahead again. One that is due by the new
   * clock too still has its run, and so has one that a journey to the east has passed over.
   */
  function followClock(plans: PlanRecord[]) {
    noticeNewTimeZone()
    const [zoneBefore, tickBefore] = [zoneOffset, lastTickAt]
    zoneOffset = new Date().getTimezoneOffset()
    lastTickAt = Date.now()
    if (zoneOffset === zoneBefore && lastTickAt >= tickBefore) return
    const seen = Math.min(toInstant(tickBefore - zoneBefore * 60_000), lastTickAt)
    for (const plan of plans) {
      const { schedule, at = null } = armed.get(plan.id) ?? {}
      if (schedule === scheduleOf(plan)) arm(plan, at === null ? lastTickAt : Math.min(seen, at - 1))
    }
  }

  // ---- The poll ----------------------------------------------------------------------------------------------------

  /** Starts at most one plan. A goal takes no quiet time: at night it goes on round after round. */
  function tick() {
    const plans = getPlans()
    followClock(plans)
    // Another process or the user may have written into their file, also a single time that has come since.
    syncTimers(plans, Math.min(seenAt, Date.now()))
    if (runningCount || isBusy()) {
      lastBusyAt = performance.now()
      return
    }
    if (plans.filter(isDueGoal).some((plan) => startUnattended(plan, '目标型计划', isDueGoal))) return
    if (performance.now() - lastBusyAt < idleQuietMs) return
    const isRested = ({ id }: PlanRecord) => performance.now() >= (rests.get(id)?.until ?? 0)
    plans
      .filter((plan) => isIdlePlan(plan) && isRested(plan))
      .some((plan) => startUnattended(plan, '闲时计划', isIdlePlan))
  }

  return {
    /** At the start, and after every change of a plan. */
    reload() {
      if (isStopped) return
      rests.clear() // the change may have mended what failed
      syncTimers(getPlans())
      poll ??= setInterval(() => Promise.try(tick).catch((error) => log(messageOf(error))), idlePollMs).unref()
    },

    /** For good. Runs that have begun go on. */
    clearAll() {
      isStopped = true
      clearInterval(poll)
      for (const id of armed.keys()) disarm(id)
    },

    /** Whether the plan is enabled or not. */
    async runNow(id: string): Promise<PlanRunResult> {
      if (!findPlan(id)) throw new Error('计划不存在')
      const run = start(id, () => true)
      if (!run) throw new Error('计划正在执行')
      return run
    },
  }
}
