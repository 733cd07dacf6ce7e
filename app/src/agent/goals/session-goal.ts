// The one goal that a chat session may have: reading and writing it, counting its rounds, and what follows a turn.
import { codedError } from '../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { decideContinuation } from './goal-judgement.ts'
import {
  advanceAttempt,
  type GoalHolder,
  newestFacts,
  normalizeBudget,
  normalizeClaimList,
  normalizeCount,
  normalizeEvidenceList,
  normalizeGoal,
  normalizeIso,
  normalizeOutcome,
  nowIso,
  resolveGoalBudget,
} from './goal-record.ts'

const STATUSES = ['active', 'paused', 'stalled', 'blocked'] as const

export interface SessionGoal extends GoalHolder {
  /** Only whether it goes on by itself; a finish is told by `outcome` alone. */
  status: (typeof STATUSES)[number]
  startedAt: string
  updatedAt: string
}

/** Whether the session's goal asks for one more turn by itself. */
export interface GoalTurnVerdict {
  active: true
  cont: boolean
  stop: string | null
  attempt: number
  max: number
}

const inSessionOrder = createKeyedQueue()

export function normalizeSessionGoal(raw: unknown): SessionGoal {
  const fields = fieldsOf(raw)
  return {
    goal: normalizeGoal(fields.goal),
    budget: normalizeBudget(fields.budget),
    evidence: normalizeEvidenceList(fields.evidence),
    claims: normalizeClaimList(fields.claims),
    outcome: normalizeOutcome(fields.outcome),
    status: STATUSES.find((status) => status === fields.status) ?? 'active',
    attempt: normalizeCount(fields.attempt),
    attemptStartedAt: normalizeIso(fields.attemptStartedAt),
    startedAt: normalizeIso(fields.startedAt) ?? nowIso(),
    updatedAt: normalizeIso(fields.updatedAt) ?? nowIso(),
  }
}

export const isActiveGoal = ({ status, outcome }: SessionGoal) => status === 'active' && !outcome

/** A read that fails is an error: taken for no goal, it would let a new goal replace one that is there. */
export async function loadGoal({ invokeRpc }: GatewayCaller, sessionId: string): Promise<SessionGoal | null> {
  const stored = await invokeRpc('memory.session_goal_get', { sessionId })
  try {
    const goal = normalizeSessionGoal(JSON.parse(stored?.goalJson ?? 'null'))
    return goal.goal.objective ? goal : null
  } catch (error) {
    console.warn(`会话目标 JSON 损坏（按无目标处理）: ${messageOf(error)}`)
    return null
  }
}

/** Gives up what is least useful first. The judgement needs the newest fact. */
function fitGoalToBudget(goal: SessionGoal): string {
  const isTooLarge = () => JSON.stringify(goal).length > AGENT_LIMITS_DEFAULTS.goalBlobMaxChars
  for (const fact of goal.evidence) if (isTooLarge()) fact.tail = ''
  const fewest = newestFacts(goal.evidence, goal.goal, 0).length
  while (goal.evidence.length > fewest && isTooLarge())
    goal.evidence = newestFacts(goal.evidence, goal.goal, goal.evidence.length - 1)
  for (const list of [goal.claims, goal.evidence]) while (list.length > 1 && isTooLarge()) list.shift()
  if (isTooLarge()) throw codedError('GOAL_TOO_LARGE', '目标超出存储上限（goalBlobMaxChars）')
  return JSON.stringify(goal)
}

/** `change` gives the goal to store, or nothing to leave it as it is. The answer is the goal as it now stands. */
export function patchGoal(
  gateway: GatewayCaller,
  sessionId: string,
  change: (goal: SessionGoal | null) => SessionGoal | null | false,
): Promise<SessionGoal | null> {
  return inSessionOrder(sessionId, async () => {
    const stored = await loadGoal(gateway, sessionId)
    const changed = change(stored)
    if (!changed) return stored
    const goal = normalizeSessionGoal({ ...changed, updatedAt: nowIso() })
    await gateway.invokeRpc('memory.session_goal_put', { sessionId, goalJson: fitGoalToBudget(goal) })
    return goal
  })
}

export const clearGoal = (gateway: GatewayCaller, sessionId: string) =>
  inSessionOrder(sessionId, () => gateway.invokeRpc('memory.session_goal_put', { sessionId, goalJson: null }))

const haltGoal = (gateway: GatewayCaller, sessionId: string, status: 'paused' | 'stalled') =>
  patchGoal(gateway, sessionId, (goal) => goal && isActiveGoal(goal) && { ...goal, status })

export const pauseGoal = (gateway: GatewayCaller, sessionId: string) => haltGoal(gateway, sessionId, 'paused')

/** With a fresh budget; facts and list stay. */
export const resumeGoal = (gateway: GatewayCaller, sessionId: string) =>
  patchGoal(
    gateway,
    sessionId,
    (goal) => goal && !goal.outcome && { ...goal, status: 'active', attempt: 0, attemptStartedAt: nowIso() },
  )

/** Only turns that nobody asked for count: the budget guards unattended spending. */
export const countGoalTurn = (gateway: GatewayCaller, sessionId: string) =>
  patchGoal(gateway, sessionId, (goal) => goal && isActiveGoal(goal) && { ...goal, ...advanceAttempt(goal) })

/** Null when the session has no goal that goes on by itself. */
export async function judgeAfterTurn(
  gateway: GatewayCaller,
  sessionId: string,
  limits: AgentLimits,
): Promise<GoalTurnVerdict | null> {
  const goal = await loadGoal(gateway, sessionId)
  if (!goal || !isActiveGoal(goal)) return null
  const attemptStartedAt = goal.attemptStartedAt ?? goal.startedAt
  const { cont, stop } = decideContinuation({ ...goal, attemptStartedAt }, limits)
  if (!cont) await haltGoal(gateway, sessionId, 'stalled').catch(() => {}) // the next turn judges again
  return { active: true, cont, stop, attempt: goal.attempt, max: resolveGoalBudget(goal, limits).maxAttempts }
}
