// Starts the plans of a process, tells of runs that its absence cut off or prevented, and offers what window and tools do.
import { createPlanClaims } from '../../agent/plans/plan-claims.ts'
import { type CreatePlanRequest, parsePlanFromText } from '../../agent/plans/plan-from-words.ts'
import { type PlanRecord, type PlanRunResult, planTimeText } from '../../agent/plans/plan-record.ts'
import { createPlanSessions } from '../../agent/plans/plan-session.ts'
import { lastPlanChange } from '../../agent/plans/plans-file.ts'
import { createPlansStore } from '../../agent/plans/plans-store.ts'
import { createPlansScheduler } from '../../agent/plans/scheduler.ts'
import { getActiveAgentLoopCount } from '../../agent/run/loop-runner.ts'
import type { ListedPlan, PlanPatch } from '../../bridge/channels/plans.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { AgentRunEvent } from '../../foundation/messages/run-events.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { Services } from '../services.ts'
import { createPlanTurns } from './plan-turns.ts'

const RECOVERY_RETRIES = 3
const RECOVERY_RETRY_MS = 5000

/** Where a program has a window to tell. */
export interface PlanListeners {
  onEvent?(event: AgentRunEvent): void
  /** Once for every run, however it ended, when its result is stored. */
  onFinished?(plan: PlanRecord, result: PlanRunResult): void
  onHeldUp?(plan: PlanRecord): void
  /** Their time came while no program ran, and the user may believe that they did. */
  onMissed?(plans: PlanRecord[]): void
  onDamage?(message: string): void
}

export type PlansRuntime = ReturnType<typeof bootPlansRuntime>

export function bootPlansRuntime(services: Services, listeners: PlanListeners = {}) {
  const { userData, log, gateway } = services
  const startedAt = Date.now()
  const changedAt = lastPlanChange(userData)
  let isEnding = false

  const plansStore = createPlansStore(userData, (message) => {
    log.warn(message)
    listeners.onDamage?.(message)
  })
  const claims = createPlanClaims(userData)
  const sessions = createPlanSessions({ gateway, plansStore, warn: log.warn })
  const turns = createPlanTurns({
    ...services,
    plansStore,
    sessions,
    onEvent: (event) => listeners.onEvent?.(event),
    onFinished: (plan, result) => listeners.onFinished?.(plan, result),
    onHeldUp: (plan) => listeners.onHeldUp?.(plan),
    isEnding: () => isEnding,
  })
  const { plansIdlePollMs, plansIdleQuietMs } = getAgentLimits(userData)
  const { reload, clearAll, ...scheduler } = createPlansScheduler({
    getPlans: plansStore.list,
    runPlan: turns.runPlan,
    claims,
    isBusy: () => getActiveAgentLoopCount() > 0,
    idlePollMs: plansIdlePollMs,
    idleQuietMs: plansIdleQuietMs,
    log: log.info,
  })

  /** A run that somebody holds is not interrupted: it goes on, here or in another process. */
  async function recover(planId: string) {
    const release = claims.hold(planId)
    if (!release) return
    try {
      const plan = plansStore.get(planId)
      if (plan?.runState) await turns.closeInterruptedRun(plan)
    } finally {
      release()
    }
  }

  /** None is made up for, maybe hours late: that is for the user to say. */
  function recordMissed() {
    const missed = plansStore.list().filter((plan) => {
      const release = plan.runState ? null : claims.hold(plan.id)
      const at = release && claims.missedTime(plan, startedAt, changedAt)
      if (at) {
        const lastRunSummary = `到点时程序没有运行，这次没有执行（${planTimeText(new Date(at))}）`
        // The time of its last run stays: the clean-up of the default workspace goes by it to keep what that has written.
        const first = plan.lastRunAt ? {} : { lastRunAt: new Date().toISOString(), lastRunOk: false }
        plansStore.update(plan.id, () => ({ lastRunSummary, ...first }))
      }
      release?.()
      return at
    })
    if (missed.length) listeners.onMissed?.(missed)
  }

  async function recoverInterruptedRuns(retriesLeft = RECOVERY_RETRIES) {
    let failures = 0
    for (const { id, name } of plansStore.list().filter(({ runState }) => runState))
      await recover(id).catch((error) => {
        failures++
        log.warn(`计划中断回执写入失败，保留待下次启动重试 ${name}: ${messageOf(error)}`)
      })
    if (!failures || isEnding) return
    if (retriesLeft) setTimeout(recoverInterruptedRuns, RECOVERY_RETRY_MS, retriesLeft - 1).unref()
    else log.warn(`仍有 ${failures} 条计划运行未收尾，留待下次启动恢复`)
  }

  function listPlansWithRuntime(): ListedPlan[] {
    return plansStore.list().map((plan) => {
      const run = turns.runOf(plan.id)
      if (!run) return plan
      return { ...plan, running: true, runId: run.runId, runningSessionId: run.sessionId, runningSince: run.startedAt }
    })
  }

  /** A goal that the user switches on again starts from nothing: its budget is spent and its facts are old. */
  async function savePlan(patch: PlanPatch): Promise<PlanRecord> {
    const wasDisabled = plansStore.get(patch.id ?? '')?.enabled === false
    const saved = plansStore.upsert(patch)
    const restarts = wasDisabled && saved.enabled && saved.trigger === 'goal'
    const plan = (restarts && plansStore.clearGoalRuntime(saved.id)) || saved
    reload()
    return sessions.ensurePlanSession(plan).catch((error) => {
      log.warn(`计划绑定会话失败: ${messageOf(error)}`)
      return plan
    })
  }

  async function createFromText(request: CreatePlanRequest): Promise<PlanRecord> {
    const plan = plansStore.upsert(await parsePlanFromText(userData, request), { mustRun: true })
    reload()
    return sessions.ensurePlanSession(plan)
  }

  /** Answers when the run has ended. A refusal is closed like a run that failed. */
  async function runNow(id: string): Promise<PlanRunResult> {
    try {
      return await scheduler.runNow(id)
    } catch (error) {
      const result = { ok: false, error: messageOf(error) }
      const plan = plansStore.get(id)
      if (plan) await turns.finishPlanRun(plan, result)
      return result
    }
  }

  const runtime = {
    plansStore,
    reload,
    listPlansWithRuntime,
    savePlan,
    createFromText,
    runNow,
    cancelPlanRun: turns.cancelPlanRun,
    /** Before the other services stop. */
    stop() {
      isEnding = true
      clearAll()
      turns.abortAll() // a model whose command is ended with the program would start the next one
    },
  }
  services.toolServices.plans = runtime
  reload()
  Promise.try(recordMissed).catch((error) => log.warn(`错过的计划未能记下: ${messageOf(error)}`))
  void recoverInterruptedRuns()
  return runtime
}
