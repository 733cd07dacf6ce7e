// Whether the recorded facts bear out a claim to finish, and whether a goal gets another round.
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import {
  type GoalCheck,
  type GoalEvidence,
  type GoalHolder,
  type GoalOutcome,
  resolveGoalBudget,
} from './goal-record.ts'

export type GoalStop = 'done' | 'blocked' | 'attempts' | 'budget'
export type GoalContinuation = { cont: true; stop: null; delayMs: number } | { cont: false; stop: GoalStop }

/** By the command alone: a check that has kept its id and got another command has not been run yet. */
export const factsForCheck = (evidence: readonly GoalEvidence[], check: GoalCheck) =>
  evidence.filter(({ command }) => command === check.command)

export const latestFactFor = (evidence: readonly GoalEvidence[], check: GoalCheck) =>
  factsForCheck(evidence, check).at(-1) ?? null

export function goalCheckProgress({ goal: { checks }, evidence }: GoalHolder) {
  const pending = checks.filter((check) => !latestFactFor(evidence, check)?.ok)
  return { total: checks.length, passed: checks.length - pending.length, pending }
}

export const factResult = ({ exitCode, note }: GoalEvidence) => (exitCode === null ? note : `exit ${exitCode}`)

/** Empty when nothing speaks against it. */
function reasonAgainstCompletion(holder: GoalHolder): string {
  const { evidence } = holder
  const { total, pending } = goalCheckProgress(holder)
  const newest = evidence.at(-1)
  if (!newest) return total ? '还没有任何检查事实：先调用 goal_check 跑一次检查，再申请完成' : ''
  const itemOf = (check: GoalCheck) => {
    const fact = latestFactFor(evidence, check)
    return `「${check.command}」→ ${fact ? factResult(fact) : '没有结果'}`
  }
  if (pending.length) return `检查还没通过：${pending.map(itemOf).join('；')}`
  return newest.ok ? '' : `最近一次检查「${newest.command}」没通过（${factResult(newest)}），不能按完成收尾`
}

/** Whether the checks prove the objective is for the model and the user to say. */
export function judgeGoalFinish(holder: GoalHolder, outcome: GoalOutcome) {
  const { total, passed } = goalCheckProgress(holder)
  const newest = holder.evidence.at(-1)
  const reason = outcome === 'blocked' ? '' : reasonAgainstCompletion(holder)
  const facts = {
    evidenceCount: holder.evidence.length,
    lastOk: newest?.ok ?? false,
    lastExitCode: newest?.exitCode ?? null,
    declaredChecks: total,
    checksPassed: passed,
    unverified: total === 0,
  }
  return { accept: !reason, facts, reason }
}

/** 0 before the first round. */
export const elapsedMs = ({ attemptStartedAt }: GoalHolder) =>
  attemptStartedAt ? Math.max(0, Date.now() - Date.parse(attemptStartedAt)) : 0

/** A budget that has run out never counts as a goal that was reached. */
export function decideContinuation(holder: GoalHolder, limits: AgentLimits, interrupted = false): GoalContinuation {
  const { maxAttempts, maxWallMs } = resolveGoalBudget(holder, limits)
  if (holder.outcome) return { cont: false, stop: holder.outcome === 'complete' ? 'done' : 'blocked' }
  if (holder.attempt >= maxAttempts) return { cont: false, stop: 'attempts' }
  if (elapsedMs(holder) >= maxWallMs) return { cont: false, stop: 'budget' }
  return { cont: true, stop: null, delayMs: interrupted ? limits.goalRetryBackoffMs : 0 }
}
