// What a goal is, in a plan as in a session: its objective and checks, the facts that they leave, its claims and its budget.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, isFilled, isRecord, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import {
  AGENT_LIMITS_DEFAULTS,
  type AgentLimits,
  SCHEMA_BY_KEY,
} from '../../foundation/settings/agent-limits-schema.ts'

export const GOAL_CHECK_MAX_CHARS = 2000
export const CHECK_TOO_LONG = `检查命令超过 ${GOAL_CHECK_MAX_CHARS} 字符，不会被执行：把它写进脚本文件，再用一条短命令运行`
const OBJECTIVE_MAX_CHARS = 400
const CHECK_ID_CHARS = 40
const TODO_MAX_CHARS = 200
export const TODOS_MAX = 50
const FACT_NOTE_MAX_CHARS = 40
const TAIL_MAX_CHARS = 8000
const CLAIM_NOTE_MAX_CHARS = 1000

export type GoalOutcome = 'complete' | 'blocked'

export interface GoalCheck {
  id: string
  command: string
}

export interface GoalSpec {
  objective: string
  checks: GoalCheck[]
  /** For people only: no judgement reads it. */
  todos: { text: string; done: boolean }[]
  cwd: string
}

/** What one run of a check has shown. */
export interface GoalEvidence {
  at: string
  round: number
  /** Empty for a command that is no declared check. */
  checkId: string
  command: string
  ok: boolean
  exitCode: number | null
  /** `pass`, `fail`, `timeout`, `blocked` (it was refused), `error` or `missing` (there was no command). */
  note: string
  tail: string
}

/** The model's request to finish, accepted or not. */
export interface GoalClaim {
  at: string
  outcome: GoalOutcome
  round: number
  accepted: boolean
  note: string
}

/** 0: the limits decide. */
export interface GoalBudget {
  maxAttempts: number
  maxWallMs: number
}

export interface GoalHolder {
  goal: GoalSpec
  budget: GoalBudget
  /** Oldest first, as the claims. */
  evidence: GoalEvidence[]
  claims: GoalClaim[]
  /** Set only by an accepted claim. */
  outcome: GoalOutcome | null
  /** The rounds that have begun. */
  attempt: number
  attemptStartedAt: string | null
}

export const nowIso = () => new Date().toISOString()

export const normalizeIso = (raw: unknown) => (Number.isNaN(Date.parse(trimmed(raw))) ? null : trimmed(raw))

/** A whole number from 0. */
export const normalizeCount = (raw: unknown) =>
  Number.isFinite(Number(raw)) ? Math.max(0, Math.floor(Number(raw))) : 0

export const normalizeOutcome = (raw: unknown): GoalOutcome | null =>
  raw === 'complete' || raw === 'blocked' ? raw : null

/** A command is never cut: the first part of one is another command. */
function normalizeChecks(raw: unknown): GoalCheck[] {
  const checks: GoalCheck[] = []
  for (const item of listOf(raw)) {
    const command = trimmed(isRecord(item) ? item.command : item)
    if (!command) continue
    const wanted = trimmed(fieldsOf(item).id) || command.slice(0, CHECK_ID_CHARS).trimEnd()
    let id = wanted
    for (let suffix = 2; checks.some((check) => check.id === id); suffix++) id = `${wanted}#${suffix}`
    checks.push({ id, command })
  }
  return checks
}

export function normalizeGoal(raw: unknown): GoalSpec {
  const { objective, checks, todos, cwd } = fieldsOf(raw)
  const todoOf = (item: unknown) => ({
    text: trimmed(isRecord(item) ? item.text : item).slice(0, TODO_MAX_CHARS),
    done: fieldsOf(item).done === true,
  })
  return {
    objective: trimmed(objective).slice(0, OBJECTIVE_MAX_CHARS),
    checks: normalizeChecks(checks),
    todos: listOf(todos)
      .map(todoOf)
      .filter(({ text }) => text)
      .slice(0, TODOS_MAX),
    cwd: trimmed(cwd),
  }
}

/** A goal with a check that is never run could never be reached. */
export function assertRunnableChecks({ checks }: GoalSpec) {
  if (checks.some(({ command }) => command.length > GOAL_CHECK_MAX_CHARS))
    throw codedError('GOAL_CHECK_TOO_LONG', CHECK_TOO_LONG)
}

function normalizeEvidence(raw: unknown): GoalEvidence | null {
  const { at, round, checkId, command, ok, exitCode, note, tail } = fieldsOf(raw)
  if (!trimmed(command) && !normalizeIso(at)) return null
  return {
    at: normalizeIso(at) ?? nowIso(),
    round: normalizeCount(round),
    checkId: trimmed(checkId),
    command: trimmed(command).slice(0, GOAL_CHECK_MAX_CHARS),
    ok: ok === true,
    exitCode: isFilled(exitCode) && Number.isFinite(Number(exitCode)) ? Number(exitCode) : null,
    note: trimmed(note).slice(0, FACT_NOTE_MAX_CHARS),
    tail: textOf(tail).slice(-TAIL_MAX_CHARS).toWellFormed(), // the error stands at its end
  }
}

function normalizeClaim(raw: unknown): GoalClaim | null {
  const fields = fieldsOf(raw)
  const [at, outcome] = [normalizeIso(fields.at), normalizeOutcome(fields.outcome)]
  if (!at || !outcome) return null
  const note = trimmed(fields.note).slice(0, CLAIM_NOTE_MAX_CHARS)
  return { at, outcome, round: normalizeCount(fields.round), accepted: fields.accepted === true, note }
}

export const normalizeEvidenceList = (raw: unknown) => listOf(raw).flatMap((item) => normalizeEvidence(item) ?? [])

export const normalizeClaimList = (raw: unknown) => listOf(raw).flatMap((item) => normalizeClaim(item) ?? [])

export function normalizeBudget(raw: unknown): GoalBudget {
  const { maxAttempts, maxWallMs } = fieldsOf(raw)
  return { maxAttempts: normalizeCount(maxAttempts), maxWallMs: normalizeCount(maxWallMs) }
}

/** The budget in force. */
export function resolveGoalBudget({ budget }: GoalHolder, limits: AgentLimits): GoalBudget {
  const resolve = (stored: number, key: 'goalMaxAttempts' | 'goalMaxWallMs') =>
    Math.min(stored || limits[key] || AGENT_LIMITS_DEFAULTS[key], SCHEMA_BY_KEY.get(key)?.max ?? Infinity)
  return {
    maxAttempts: resolve(budget.maxAttempts, 'goalMaxAttempts'),
    maxWallMs: resolve(budget.maxWallMs, 'goalMaxWallMs'),
  }
}

// ---- The steps of a round. Each gives the fields that it changes. -------------------------------------------------

export const advanceAttempt = ({ attempt, attemptStartedAt }: GoalHolder) => ({
  attempt: attempt + 1,
  attemptStartedAt: attemptStartedAt ?? nowIso(),
})

/** The oldest facts go first, but never the newest of a declared check: without it the goal could not finish. */
export function newestFacts(evidence: readonly GoalEvidence[], { checks }: GoalSpec, keep: number): GoalEvidence[] {
  const needed = new Set(checks.map((check) => evidence.findLast(({ command }) => command === check.command)))
  needed.add(evidence.at(-1))
  let spare = evidence.length - keep
  return evidence.filter((fact) => needed.has(fact) || spare-- <= 0)
}

export const pushEvidence = ({ evidence, goal }: GoalHolder, fact: GoalEvidence, keep: number) => ({
  evidence: newestFacts(normalizeEvidenceList([...evidence, fact]), goal, keep),
})

/** An accepted claim closes the goal in the same step. */
export const recordClaim = (holder: GoalHolder, claim: Pick<GoalClaim, 'outcome' | 'accepted' | 'note'>) => ({
  claims: normalizeClaimList([...holder.claims, { ...claim, at: nowIso(), round: holder.attempt }]).slice(
    -AGENT_LIMITS_DEFAULTS.goalEvidenceKeep,
  ),
  outcome: claim.accepted ? claim.outcome : holder.outcome,
})
