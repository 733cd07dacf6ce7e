// One run of a plan as a turn of its session, from the user turn to the recorded result, and the close of one that was cut off.
import { renderEvidenceBlock } from '../../agent/goals/goal-blocks.ts'
import { decideContinuation } from '../../agent/goals/goal-judgement.ts'
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'
import { type PlayedPlan, runPlanAgentLoop } from '../../agent/plans/plan-run.ts'
import { assistantReplyText, type PlanSessions, type PlanTurnFacts } from '../../agent/plans/plan-session.ts'
import type { PlansStore } from '../../agent/plans/plans-store.ts'
import type { PlanStart } from '../../agent/plans/scheduler.ts'
import type { LoopPhaseListener } from '../../agent/run/loop-runner.ts'
import { askerOf, takeSessionTurn } from '../../agent/turn/session-turns.ts'
import { keepTurnProgress } from '../../agent/turn/stored-answer.ts'
import { withFailureBefore, withNoteAfter } from '../../agent/turn/turn-delivery.ts'
import { createTurnReport, type TurnReport } from '../../agent/turn/turn-report.ts'
import type { RunningPlan } from '../../bridge/channels/plans.ts'
import { HOUR_MS } from '../../foundation/base/durations.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { AgentRunEvent, TraceEntry } from '../../foundation/messages/run-events.ts'
import { type AgentLimits, getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { Services } from '../services.ts'

export interface PlanTurnDeps extends Pick<Services, 'userData' | 'log' | 'gateway' | 'turnContext'> {
  plansStore: PlansStore
  sessions: PlanSessions
  onEvent(event: AgentRunEvent): void
  onFinished(plan: PlanRecord, result: PlanRunResult): void
  /** Its time has come, and somebody else's turn has its session, maybe for an hour, or no model can be reached. */
  onHeldUp(plan: PlanRecord): void
  /** The program is ending, and its core with it. */
  isEnding(): boolean
}

interface Run extends RunningPlan {
  controller: AbortController
  /** While it has its session to itself. */
  place?: Disposable
  /** While it waited for that, the plan was deleted, put off or switched off. */
  isWithdrawn?: boolean
  isHeldUp?: boolean
  /** The model has answered: from here on it is at work, and only a stop ends it. */
  isAnswered?: boolean
}

const STOPPED_WHILE_WAITING = { ok: false, aborted: true, error: '已停止', summary: '已停止' }
const STOPPED_BY_USER = { cont: false, stop: 'stopped' } as const

/** Reminders of one time follow each other within it. */
const PLAN_AHEAD_MS = 30_000

const seconds = (ms: number) => Math.round(ms / 1000)

export function createPlanTurns(deps: PlanTurnDeps) {
  const { userData, log, gateway, plansStore, sessions } = deps
  const runningPlans = new Map<string, Run>()
  /** Of goals: the rounds in a row that a model or a host has refused. */
  const refusals = new Map<string, number>()

  /** Once, and only of what has a time: a reminder says all that matters with its text. */
  function tellHeldUp(plan: PlanRecord, run: Run, dueAt?: number) {
    if (dueAt === undefined || run.isHeldUp) return
    run.isHeldUp = true
    deps.onHeldUp(plan)
  }

  /** The session list shows only sessions with messages, so the user turn is stored before the run is announced. */
  async function openTurn(given: PlanRecord, run: Run, limits: AgentLimits, { dueAt, wanted, withdrawn }: PlanStart) {
    withdrawn.addEventListener('abort', () => {
      if (run.isAnswered) return
      run.isWithdrawn = !run.place
      run.controller.abort()
    })
    try {
      if (given.runState) await writeInterruption(given) // of a process that died while this one ran
      const bound = await sessions.ensurePlanSession(given)
      run.sessionId = bound.deliver.sessionId
      // Its time has passed: should the program end while the session is still busy, the next start has to tell.
      if (bound.trigger === 'schedule') plansStore.beginRun(bound.id, { runId: run.runId, sessionId: '' })
      const { kind = 'plan' } = askerOf(run.sessionId) ?? {}
      const wait = setTimeout(tellHeldUp, kind === 'plan' ? PLAN_AHEAD_MS : 0, bound, run, dueAt)
      run.place = await takeSessionTurn(run.sessionId, {
        asker: { kind: 'plan', name: bound.name },
        signal: run.controller.signal,
        stop: () => run.controller.abort(),
      }).finally(() => clearTimeout(wait))
      const plan = wanted()
      if (!plan) {
        run.isWithdrawn = true
        return null
      }
      const workspacePath = (await sessions.workspaceOfRun(plan)) ?? gateway.getWorkspace().workspacePath ?? ''
      const turn = await sessions.writeUserTurn(plan, limits, dueAt)
      plansStore.beginRun(plan.id, { runId: run.runId, sessionId: run.sessionId })
      return { ...turn, plan, workspacePath }
    } catch (error) {
      log.warn(`计划会话准备失败: ${messageOf(error)}`)
      return null
    }
  }

  /** Announces the run and follows it to its result. */
  async function play(
    plan: PlanRecord,
    run: Run,
    report: TurnReport,
    limits: AgentLimits,
    start: PlanStart,
  ): Promise<PlayedPlan & PlanTurnFacts> {
    try {
      const turn = await openTurn(plan, run, limits, start)
      if (run.isWithdrawn || (!run.place && run.controller.signal.aborted)) {
        run.sessionId = '' // nothing of it stands there
        return { result: STOPPED_WHILE_WAITING }
      }
      report.begin()
      if (plan.trigger === 'goal') plansStore.beginAttempt(plan.id)
      // Without its user turn the model would take the session's last question for its task.
      if (!turn) throw new Error('计划会话未就绪：Main 未能在运行前准备计划专用会话')
      const { runId, sessionId } = run
      const asked = { runId, sessionId, userMessageId: turn.userMessageId }
      const keepProgress = keepTurnProgress(gateway, asked, report.traceSoFar)
      const onPhase: LoopPhaseListener = (...event) => {
        report.onPhase(...event)
        if (event[0] === 'llm_delta' || event[0] === 'llm_response') run.isAnswered = true
        if (event[0] === 'llm_reconnect_wait') tellHeldUp(turn.plan, run, start.dueAt)
        keepProgress(...event)
      }
      const context = { ...deps.turnContext(), ...turn, sessionId, signal: run.controller.signal, onPhase }
      const played = await runPlanAgentLoop(context, turn.plan)
      if (played.result.ok) log.info(`计划 Agent 完成: ${plan.name} · session ${run.sessionId}`)
      return { ...played, userMessageId: turn.userMessageId }
    } catch (error) {
      return { result: { ok: false, error: messageOf(error) } }
    }
  }

  /**
   * Every end of a goal switches its plan off. Each refusal in a row doubles the wait, or one short night without the
   * host would use up all the rounds.
   */
  function continueOrStopGoal(plan: PlanRecord, result: PlanRunResult, limits: AgentLimits) {
    const { aborted, ok, cutOff, mutatingToolCalls } = result
    const isRefused = !ok || (cutOff === true && !mutatingToolCalls)
    const before = refusals.get(plan.id) ?? 0
    refusals.set(plan.id, isRefused ? before + 1 : 0)
    const decision = aborted ? STOPPED_BY_USER : decideContinuation(plan, limits, isRefused)
    if (decision.cont) {
      const delayMs = Math.min(decision.delayMs * 2 ** before, Math.max(decision.delayMs, HOUR_MS))
      plansStore.scheduleNextAttempt(plan.id, delayMs)
      return { ...decision, delayMs }
    }
    refusals.delete(plan.id)
    plansStore.setEnabled(plan.id, false)
    const pruned = decision.stop === 'done' && plansStore.pruneFinishedGoals()
    if (pruned) log.info(`已清理较早的已完成目标型计划 ${pruned} 条`)
    return decision
  }

  /** Whoever has changed its objective during the round still waits for the new one, whatever the round has finished. */
  function goalAfterRound(plan: PlanRecord): PlanRecord {
    const goal = plansStore.get(plan.id) ?? plan
    if (!goal.outcome || goal.goal.objective === plan.goal.objective) return goal
    return plansStore.update(plan.id, () => ({ outcome: null })) ?? goal
  }

  /** The window loads the session on the last event, so the answer is stored before it. */
  async function closeTurn(
    plan: PlanRecord,
    run: Run,
    report: TurnReport,
    played: PlayedPlan & PlanTurnFacts,
    limits: AgentLimits,
  ) {
    const { sessionId, runId, place } = run
    const { result: ended, ...turn } = played
    const cutShort: PlanTurnFacts = { trace: report.traceSoFar(), status: ended.aborted ? 'stopped' : 'failed' }
    const goal = plan.trigger === 'goal' ? goalAfterRound(plan) : null
    const result = { ...ended, ...(sessionId && { sessionId }), ...(goal && { outcome: goal.outcome }) }
    const facts = goal ? `\n\n${renderEvidenceBlock(goal, limits, { writes: result.mutatingToolCalls })}` : ''
    const reply = assistantReplyText(result)
    const withTextSoFar = ended.aborted ? withNoteAfter : withFailureBefore
    const text = (ended.ok ? reply : withTextSoFar(report.textSoFar(), reply)) + facts
    try {
      if (sessionId)
        await sessions.writeAnswer(plan, sessionId, result, {
          ...turn,
          ...(!ended.ok && cutShort),
          text,
          traceRunId: runId,
        })
    } catch (error) {
      log.warn(`计划会话落库失败: ${messageOf(error)}`)
    }
    try {
      plansStore.endRun(plan.id)
      if (goal?.trigger === 'goal') {
        const decision = continueOrStopGoal(goal, result, limits)
        const next = decision.cont ? `${seconds(decision.delayMs)}s 后续跑` : `停止(${decision.stop})`
        log.info(`目标型第 ${goal.attempt} 轮收尾: ${plan.name} / ${goal.outcome ?? '未收尾'} → ${next}`)
      }
    } finally {
      const { ok, aborted: stopped, summary, error } = result
      const fields = { streamContent: text, summary, error, stopped }
      place?.[Symbol.dispose]()
      report.end(stopped ? 'stopped' : ok ? 'done' : 'error', fields)
    }
    return result
  }

  async function runPlan(plan: PlanRecord, start: PlanStart): Promise<PlanRunResult> {
    log.info(`计划开始: ${plan.name}`)
    const limits = getAgentLimits(userData)
    const startedAt = Date.now()
    const runId = `plan-${plan.id}-${startedAt.toString(36)}`
    const controller = new AbortController()
    const run: Run = { planId: plan.id, runId, sessionId: plan.deliver.sessionId, startedAt, controller }
    const report = createTurnReport({
      runId,
      getSessionId: () => run.sessionId,
      meta: { planId: plan.id, planName: plan.name, startedAt },
      phaseLabel: '执行计划',
      minIntervalMs: limits.agentProgressFlushMs,
      onEvent: deps.onEvent,
    })
    runningPlans.set(plan.id, run)
    const played = await play(plan, run, report, limits, start).finally(() => runningPlans.delete(plan.id))
    if (deps.isEnding()) return played.result // nothing can be written any more; the next start closes the turn
    const result = await closeTurn(plan, run, report, played, limits)
    if (!run.isWithdrawn) await finishPlanRun(plan, result)
    log.info(`计划结束: ${plan.name} ${result.aborted ? 'stopped' : result.ok ? 'ok' : result.error}`)
    return result
  }

  /** For a run that was refused: the user finds its outcome where the others are. */
  async function deliverPlanResult(plan: PlanRecord, result: PlanRunResult) {
    const { sessionId } = plan.deliver
    if (!sessionId) return
    await sessions.writeUserTurn(plan, getAgentLimits(userData))
    await sessions.writeAnswer(plan, sessionId, result)
  }

  /** Never fails. A stop leaves the last result as it was. */
  async function finishPlanRun(plan: PlanRecord, result: PlanRunResult) {
    try {
      if (!result.aborted) plansStore.updateRunResult(plan, result)
      if (!result.sessionId && !result.aborted)
        await deliverPlanResult(plan, result).catch((error) => log.warn(`计划投递会话失败: ${messageOf(error)}`))
      deps.onFinished(plansStore.get(plan.id) ?? plan, result)
    } catch (error) {
      log.warn(`计划收尾失败: ${messageOf(error)}`)
    }
  }

  async function writeInterruption(plan: PlanRecord): Promise<PlanRunResult> {
    const stored = await sessions.readStoredResult(plan)
    if (stored) {
      plansStore.endRun(plan.id)
      return stored
    }
    const sessionId = plan.runState?.sessionId || plan.deliver.sessionId
    const error = `应用在计划执行期间退出或重启（${plan.runState?.startedAt}）`
    const result = { ok: false, interrupted: true, error, sessionId }
    const { runId = '' } = plan.runState ?? {}
    const record = runId ? await gateway.invokeRpc('agent.trace_get', { runId }) : null
    const done = record?.status === 'running' && {
      trace: record.trace as TraceEntry[],
      traceRunId: runId,
      status: 'failed' as const,
    }
    const isThere = await gateway.invokeRpc('memory.session_get', { sessionId })
    if (isThere && plan.runState?.sessionId) await sessions.writeAnswer(plan, sessionId, result, { ...done })
    else if (isThere) await deliverPlanResult(plan, result) // it was still waiting for its session
    plansStore.endRun(plan.id)
    return result
  }

  /** The run is never run again. */
  async function closeInterruptedRun(plan: PlanRecord) {
    const result = await writeInterruption(plan)
    const decision =
      plan.trigger === 'goal' && plan.enabled && continueOrStopGoal(plan, result, getAgentLimits(userData))
    await finishPlanRun(plan, result)
    if (decision)
      log.info(
        decision.cont
          ? `目标型计划上次未收尾，已排下一轮（${seconds(decision.delayMs)}s 后）: ${plan.name}`
          : `目标型计划上次未收尾且预算已尽，已停用: ${plan.name}（${decision.stop}）`,
      )
    log.info(`计划上次未收尾，已补写中断回执: ${plan.name}`)
  }

  return {
    runPlan,
    finishPlanRun,
    closeInterruptedRun,
    runOf: (planId: string): RunningPlan | undefined => runningPlans.get(planId),
    /** Only this run: the plan stays as it is, unless it pursues a goal. */
    cancelPlanRun(planId: string) {
      const run = runningPlans.get(planId)
      run?.controller.abort()
      return run ? { ok: true as const } : { ok: false as const, error: '计划未在运行' }
    },
    abortAll() {
      for (const { controller } of runningPlans.values()) controller.abort()
    },
  }
}
