// Decides when memory is consolidated: a while after a finished run, every few hours, and never two at once. Nobody
// waits for it, and none of its timers keeps the process alive.
import { HOUR_MS } from '../../../foundation/base/durations.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { strangerIn } from '../../turn/session-turns.ts'
import { watchForgotten } from '../forgotten.ts'
import { forgetLearnedInProjects } from './apply.ts'
import type { KnowledgeContext } from './context.ts'
import { isUsersOwn } from './own-words.ts'
import {
  findQuestion,
  type KnowledgeRunFacts,
  type KnowledgeRunResult,
  runPeriodicMaintenance,
  runTaskMaintenance,
  summaryOf,
} from './run.ts'
import { type KnowledgeSettings, readKnowledgeSettings, writeKnowledgeSettings } from './settings.ts'
import { runSharedMemoryConsolidation } from './shared-memory.ts'
import {
  collectKnowledgeSignals,
  type FinishedRun,
  shouldRunKnowledgeMaintenance,
  withAppliedPaths,
} from './signals.ts'

const MIN_DELAY_MS = 1000
/** From the start of the schedule to a periodic run that is due. */
const KICK_DELAY_MS = 90_000

export interface KnowledgeMaintainerDeps
  extends Pick<KnowledgeContext, 'gateway' | 'userData' | 'sharedMemory' | 'log'> {
  getAgentBusy(): boolean
  /** For a periodic run, which has no session. */
  getWorkspacePath(): string
  onSettings(settings: KnowledgeSettings): void
  /**
   * A periodic run is reported without a sessionId.
   */
  onDone(result: KnowledgeRunResult & { sessionId?: string }): void
}

/** What became of the changes of a plan. */
export type PlanOutcome = 'applied' | 'no_changes' | 'skipped'
/**
 * An accepted run is either queued, with the queue's new length, or deferred until its plan is
 * answered, or dropped because its changes were not taken.
 */
export type HandOff = { ok: true; queued?: number; deferred?: true; dropped?: true } | { ok: false; reason: string }
export type KnowledgeMaintainer = ReturnType<typeof createKnowledgeMaintainer>

const refused = (reason: string): HandOff => ({ ok: false, reason })

export function createKnowledgeMaintainer(deps: KnowledgeMaintainerDeps) {
  const { userData, log, getAgentBusy } = deps
  // Oldest first, and emptied one entry at a time by pump.
  const queue: KnowledgeRunFacts[] = []
  /** By session: plans whose changes the user has yet to apply or discard. */
  const held = new Map<string, KnowledgeRunFacts>()
  // By name: pump, idle, interval, kick, and one "held:" name for each session with a held plan. A
  // name has at most one timer.
  const timers = new Map<string, NodeJS.Timeout>()
  // One object for the maintainer's whole life, handed to each periodic run, so that what one
  // leaves in it is there for the next.
  const known = { corpus: '' }
  let running = false
  // Minus infinity lets the first run start without a cooldown. The value is compared with
  // performance.now(), which a change of the system clock doesn't move; lastRunAt is saved with
  // the settings and so needs Date.now().
  let lastEndedAt = Number.NEGATIVE_INFINITY

  const limits = () => getAgentLimits(userData)
  const warn = (error: unknown) => log.warn(`[zolvar:memory] knowledge maintenance ${messageOf(error)}`)
  const getSettings = () => readKnowledgeSettings(userData)
  // The limits are read anew for each context, so a changed limit holds from the next run on.
  const contextOf = (workspacePath = '', sessionId = '') => ({ ...deps, limits: limits(), workspacePath, sessionId })
  const isDue = ({ lastRunAt, intervalHours }: KnowledgeSettings) => Date.now() - lastRunAt >= intervalHours * HOUR_MS

  function cancel(name: string) {
    clearTimeout(timers.get(name))
    timers.delete(name)
  }

  // Arming a name again replaces its timer and starts the delay over. The name is deleted before
  // the action runs, because pump and armInterval arm their own name again, and a late delete
  // would lose the new timer.
  function arm(name: string, delayMs: number, action: () => unknown) {
    cancel(name)
    const fire = () => {
      timers.delete(name)
      action()
    }
    timers.set(name, setTimeout(fire, delayMs).unref())
  }

  // Also used after a periodic run, so onSettings hears of the new lastRunAt too.
  function writeSettings(patch: unknown) {
    const settings = writeKnowledgeSettings(userData, patch)
    deps.onSettings(settings)
    return settings
  }

  // The callers check `running` first. It is set here before anything is awaited, so no second run
  // can slip in between. Errors, also those of onDone, end in the log; otherwise `running` would
  // stay true and nothing would run again. The shared consolidation is started for any result that
  // has memorySaved, even 0, and is not waited for.
  async function runAlone(ctx: KnowledgeContext, trigger: string, run: () => Promise<KnowledgeRunResult>) {
    running = true
    try {
      const result = await run()
      deps.onDone({ ...result, sessionId: ctx.sessionId || undefined })
      if ('memorySaved' in result) void runSharedMemoryConsolidation(ctx, trigger)
    } catch (error) {
      warn(error)
    }
    running = false
    lastEndedAt = performance.now()
    pump()
  }

  // ---- After a run of the agent ----

  /** Returns at once, and never fails the run that calls it. */
  function afterAgentRun(run: FinishedRun): HandOff {
    if (!run.opts.sessionId) return refused('no_session')
    // A peer's task that goes on after a restart has only "go on" for its question.
    if (!isUsersOwn(run.opts.userText) || strangerIn(run.opts.sessionId)) return refused('not_the_user')
    if (getSettings().mode === 'off') return refused('disabled')
    try {
      // The run is queued first: maybeRunIdlePeriodic does nothing while the queue has an entry,
      // so a task's own maintenance goes before the periodic one. A run that was refused can still
      // set off a periodic run that is due.
      const handOff = takeRun(run)
      maybeRunIdlePeriodic()
      return handOff
    } catch (error) {
      warn(error)
      return refused('error')
    }
  }

  function takeRun(run: FinishedRun): HandOff {
    const { readiness, plan, review, runId, deferWorktreeCleanup } = run.result
    const { sessionId, workspacePath, model, apiConfig } = run.opts
    const signals = collectKnowledgeSignals(run, limits())
    if (!shouldRunKnowledgeMaintenance(signals, limits())) return refused('skip')
    // Only an explicit false refuses; a run without a readiness verdict passes.
    if (readiness?.ok === false) return refused('not_completed')
    if (plan && !review?.accepted) return refused('plan_not_accepted')

    const source = plan ? 'plan-completed' : 'task-completed'
    const questionId = findQuestion(deps, sessionId)
    const facts: KnowledgeRunFacts = {
      source,
      runId,
      signals,
      questionId,
      hasForgottenSince: watchForgotten(deps.gateway.invokeRpc, workspacePath),
      sessionId,
      workspacePath,
      model,
      apiConfig,
    }
    if (!deferWorktreeCleanup) return schedule(facts)
    // A later plan of the same session takes the place of the one held, and its timer starts over.
    held.set(sessionId, facts)
    // What counts as the outcome if nobody answers within knowledgePlanApplyWaitMs: an accepted
    // run is still learned from, as one without changes, and any other is dropped.
    const unanswered = review?.accepted ? 'no_changes' : 'skipped'
    arm(`held:${sessionId}`, limits().knowledgePlanApplyWaitMs, () =>
      resolveKnowledgePlanOutcome(sessionId, unanswered),
    )
    return { ok: true, deferred: true }
  }

  // Called by the timer or from outside, whichever is first. The entry is removed before anything
  // else, so a second answer gets "none" and a plan is never queued twice.
  function resolveKnowledgePlanOutcome(sessionId: string, outcome: PlanOutcome, paths: string[] = []): HandOff {
    const facts = held.get(sessionId)
    if (!facts) return refused('none')
    held.delete(sessionId)
    cancel(`held:${sessionId}`)
    if (outcome === 'no_changes') return schedule({ ...facts, source: 'plan-completed' })
    if (outcome !== 'applied') return { ok: true, dropped: true }
    return schedule({ ...facts, source: 'plan-worktree-applied', signals: withAppliedPaths(facts.signals, paths) })
  }

  /** The delay begins anew with each entry, so that a busy user is not competed with. */
  function schedule(facts: KnowledgeRunFacts): HandOff {
    const { knowledgeMaintenanceQueueMax, knowledgeMaintenanceDelayMs, knowledgeMaintenanceDelayMaxMs } = limits()
    // Checked before the timer is armed, so that a refused entry doesn't put off those already
    // waiting. The delay is raised to MIN_DELAY_MS and then capped: 200 ms becomes 1000, unless
    // the maximum is lower still.
    if (queue.length >= knowledgeMaintenanceQueueMax) return refused('queue_full')
    arm('pump', Math.min(Math.max(knowledgeMaintenanceDelayMs, MIN_DELAY_MS), knowledgeMaintenanceDelayMaxMs), pump)
    return { ok: true, queued: queue.push(facts) }
  }

  // May be called at any time: it does nothing during a run or with an empty queue, and runAlone
  // calls it again at the end. If a run ended 10 s ago and the cooldown is 60 s, it comes back in
  // 50 s. The entry leaves the queue only after these checks, so waiting loses nothing.
  function pump() {
    const [facts] = queue
    if (running || !facts) return
    const cooldownMs = lastEndedAt + limits().knowledgeMaintenanceCooldownMs - performance.now()
    if (cooldownMs > 0) return arm('pump', cooldownMs, pump)
    queue.shift()
    const ctx = contextOf(facts.workspacePath, facts.sessionId)
    void runAlone(ctx, 'after_task_maintenance', () => runTaskMaintenance(ctx, facts))
  }

  // ---- Periodically ----

  async function runPeriodic(reason: string) {
    const settings = getSettings()
    // Only the idle mode gives way to a busy agent; any other mode that is not off runs beside it.
    if (running || settings.mode === 'off' || (settings.mode === 'idle' && getAgentBusy())) return
    const ctx = contextOf(deps.getWorkspacePath())
    await runAlone(ctx, 'after_periodic_maintenance', async () => {
      const result = await runPeriodicMaintenance(ctx, settings, reason, known)
      // Written for a result that isn't ok as well, so such a run waits a full interval for the
      // next. A run that throws writes nothing and stays due.
      writeSettings({ lastRunAt: Date.now(), lastRunOk: result.ok, lastRunSummary: summaryOf(result) })
      return result
    })
  }

  /** Makes up for a periodic run that was missed. */
  function maybeRunIdlePeriodic() {
    // Queued task runs go first. With a busy agent one retry is armed; if the agent is still busy
    // then, the retry ends, and the next finished run or the interval tries again.
    if (running || queue.length || !isDue(getSettings())) return
    if (!getAgentBusy()) void runPeriodic('idle_after_run')
    else if (!timers.has('idle'))
      arm('idle', limits().knowledgeIdleRetryMs, () => getAgentBusy() || maybeRunIdlePeriodic())
  }

  function armInterval(hours: number) {
    // The next round is armed before this one runs, so a run that is skipped or fails doesn't stop
    // the schedule.
    arm('interval', hours * HOUR_MS, () => {
      armInterval(hours)
      return runPeriodic('periodic')
    })
  }

  // Starting anew drops queued runs and held plans as well, through stopSchedule. With
  // `reschedule` a periodic run follows after KICK_DELAY_MS even if none is due.
  function startSchedule({ reschedule = false } = {}) {
    stopSchedule()
    const settings = getSettings()
    if (settings.mode === 'off') return
    armInterval(settings.intervalHours)
    if (reschedule || isDue(settings)) arm('kick', KICK_DELAY_MS, () => runPeriodic('periodic'))
  }

  /** Forgets whatever waits. A run that has begun goes on. */
  function stopSchedule() {
    // Deleting from a Map while its keys are iterated is well defined: each remaining key is still
    // visited.
    for (const name of timers.keys()) cancel(name)
    held.clear()
    queue.length = 0
  }

  function updateSettings(patch: unknown) {
    const settings = writeSettings(patch)
    startSchedule({ reschedule: true })
    return settings
  }

  return {
    afterAgentRun,
    // No workspace is given, since each learned entry names its own.
    forgetLearned: (sessionId: string, messageIds: readonly number[]) =>
      forgetLearnedInProjects(contextOf('', sessionId), messageIds),
    resolveKnowledgePlanOutcome,
    startSchedule,
    stopSchedule,
    getSettings,
    updateSettings,
    /** On the user's request: at once, and in every mode. */
    consolidateSharedMemory: () => runSharedMemoryConsolidation(contextOf(), 'manual'),
  }
}
