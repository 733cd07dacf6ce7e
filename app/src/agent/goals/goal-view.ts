// What the goal tab shows of a session's goal. Every number is worked out here, by the rules of the judgement.
import { isSyntheticLoopUserContent } from '../../foundation/messages/message-text.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { factsForCheck, goalCheckProgress } from './goal-judgement.ts'
import { type GoalCheck, resolveGoalBudget } from './goal-record.ts'
import { loadGoal, type SessionGoal } from './session-goal.ts'

/**
 * Limits the display only; progress and check results are worked out from all the stored facts.
 */
const EVIDENCE_SHOWN = 10
/** The tab asks every two seconds, and each message comes with its whole text. */
const RECENT_MESSAGES = 5

export type GoalPanelView = ReturnType<typeof toPanelView>

/**
 * The newest accepted claim with the same outcome gives the closing time. If none is stored, the
 * newest fact stands in, and `updatedAt` comes last because every later patch of the goal moves
 * it.
 */
function closingTimeOf({ outcome, claims, evidence, updatedAt }: SessionGoal): string | null {
  if (!outcome) return null
  return claims.findLast((claim) => claim.accepted && claim.outcome === outcome)?.at ?? evidence.at(-1)?.at ?? updatedAt
}

/**
 * Facts are matched by command, so a check whose command has changed starts again at 0 runs. `ok`
 * is null for a check without facts, which keeps it apart from a failed one. `runs` counts stored
 * facts only, and older ones may have been dropped.
 */
function checkView({ evidence }: SessionGoal, check: GoalCheck) {
  const facts = factsForCheck(evidence, check)
  const { ok = null, note = '', exitCode = null, at = null, round = 0 } = facts.at(-1) ?? {}
  return { ...check, runs: facts.length, ok, note, exitCode, at, round }
}

function progressOf(goal: SessionGoal) {
  const { passed: checksPassed, total: checksTotal } = goalCheckProgress(goal)
  const todosTotal = goal.goal.todos.length
  const todosDone = goal.goal.todos.filter(({ done }) => done).length
  const counts = { todosDone, todosTotal, checksPassed, checksTotal }
  if (checksTotal) return { ...counts, progress: checksPassed / checksTotal, progressFrom: 'checks' as const }
  if (todosTotal) return { ...counts, progress: todosDone / todosTotal, progressFrom: 'todos' as const }
  return { ...counts, progress: goal.outcome === 'complete' ? 1 : 0, progressFrom: 'outcome' as const }
}

/**
 * A `lastUserMessageAt` of 0 leaves `superseded` false. The listed facts go without their tails to
 * keep the answer small, while `lastFact` keeps its own.
 */
function toPanelView(goal: SessionGoal, limits: AgentLimits, lastUserMessageAt: number) {
  const { status, outcome, attempt, startedAt, attemptStartedAt, updatedAt, evidence } = goal
  const { objective, checks, todos } = goal.goal
  const completedAt = closingTimeOf(goal)
  return {
    objective,
    status,
    outcome,
    completedAt,
    /** The user has spoken since it was closed: it is history. */
    superseded: completedAt !== null && lastUserMessageAt > Date.parse(completedAt),
    attempt,
    ...resolveGoalBudget(goal, limits),
    startedAt,
    attemptStartedAt,
    updatedAt,
    unverified: !checks.length,
    checks: checks.map((check) => checkView(goal, check)),
    todos,
    ...progressOf(goal),
    evidence: evidence.slice(-EVIDENCE_SHOWN).map(({ tail: _tail, checkId: _checkId, ...fact }) => fact),
    lastFact: evidence.at(-1) ?? null,
  }
}

/** 0 when none is at hand. */
async function readLastUserMessageAt(gateway: GatewayCaller, sessionId: string): Promise<number> {
  // A failed read counts as no messages, so the panel still appears and the goal is merely not
  // marked as superseded. Messages with the user role that the loop itself produced are skipped,
  // since they do not show that the user has spoken.
  const rows = await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: RECENT_MESSAGES }).catch(() => [])
  return rows.findLast(({ role, content }) => role === 'user' && !isSyntheticLoopUserContent(content))?.createdAt ?? 0
}

export async function readGoalView(gateway: GatewayCaller, sessionId: string, limits: AgentLimits) {
  const goal = await loadGoal(gateway, sessionId)
  // Messages are fetched only for a goal with an outcome, as an open one cannot be superseded.
  // Without a goal the answer is null; a failed goal read rejects.
  return goal && toPanelView(goal, limits, goal.outcome ? await readLastUserMessageAt(gateway, sessionId) : 0)
}
