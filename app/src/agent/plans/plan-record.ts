// What a plan is: a stored task with its trigger, and the result of one run of it.
import { randomBytes } from 'node:crypto'
import { codedError } from '../../foundation/base/coded-error.ts'
import { localTimeZone } from '../../foundation/base/local-time-zone.ts'
import { fieldsOf, isGiven, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import {
  assertRunnableChecks,
  type GoalHolder,
  type GoalOutcome,
  normalizeBudget,
  normalizeClaimList,
  normalizeCount,
  normalizeEvidenceList,
  normalizeGoal,
  normalizeIso,
  normalizeOutcome,
  nowIso,
  TODOS_MAX,
} from '../goals/goal-record.ts'

const SKILLS_MAX = 8
const SUMMARY_MAX_CHARS = 4000

/** A run whose user turn is stored and has no answer yet. It outlives a process that is killed. */
export interface PlanRunState {
  runId: string
  sessionId: string
  startedAt: string
}

export interface PlanRecord extends GoalHolder {
  id: string
  name: string
  enabled: boolean
  trigger: 'schedule' | 'idle' | 'goal'
  /** Without "RRULE:". */
  rrule: string
  /** Wins over the rule. */
  onceAt: string
  /** Only told: all times are those of this machine's clock. */
  tz: string
  /** The rule's anchor. */
  dtstart: string
  prompt: string
  todos: string[]
  skillIds: string[]
  model: string
  modelRoute: string
  /**
   * `isChat`: a conversation of the user's. It keeps its workspace, and the plan works there. `project` is the first one
   * that the plan has found there: the user may delete the conversation or move it to another, and the plan stays.
   */
  deliver: { type: 'session'; sessionId: string; isChat?: true; project?: string }
  /** Empty: that of its chat, or the one that is open when it runs. */
  workspace: string
  runState: PlanRunState | null
  /** The earliest time of a goal's next round; null: at once. */
  nextRunAt: string | null
  createdAt: string
  updatedAt: string
  lastRunAt: string | null
  lastRunOk: boolean | null
  lastRunSummary: string
}

export interface PlanRunResult {
  ok: boolean
  summary?: string
  content?: string
  error?: string
  /** Of every round of a goal. */
  outcome?: GoalOutcome | null
  /** The user stopped it. */
  aborted?: boolean
  /** It came to the limit of a turn, or did not reach its host to the last: what it has answered is no result. */
  cutOff?: boolean
  /** It has told what it could not do, and has done the rest: run again by itself, it would send that rest once more. */
  isPartial?: boolean
  /** The program ended before it did. */
  interrupted?: boolean
  /** Where it was written. */
  sessionId?: string
  modelId?: string
  mutatingToolCalls?: number
}

const textsOf = (raw: unknown, max: number) => listOf(raw).map(trimmed).filter(Boolean).slice(0, max)

/** With `sessionId` alone, a chat has asked for the plan. */
function normalizeDeliver({ deliver, sessionId }: Record<string, unknown>): PlanRecord['deliver'] {
  const { sessionId: stored, isChat, project } = fieldsOf(deliver)
  const id = trimmed(stored || sessionId)
  if (!id || (stored && !isChat)) return { type: 'session', sessionId: id }
  return { type: 'session', sessionId: id, isChat: true, ...(trimmed(project) && { project: trimmed(project) }) }
}

function normalizeRunState(raw: unknown): PlanRunState | null {
  const { runId, sessionId, startedAt } = fieldsOf(raw)
  if (!trimmed(runId) && !trimmed(sessionId)) return null
  return { runId: trimmed(runId), sessionId: trimmed(sessionId), startedAt: trimmed(startedAt) || nowIso() }
}

export function normalizePlan(raw: unknown): PlanRecord {
  const plan = fieldsOf(raw)
  const now = nowIso()
  return {
    id: textOf(plan.id) || randomBytes(8).toString('hex'),
    name: trimmed(plan.name) || '未命名计划',
    enabled: plan.enabled !== false,
    trigger: plan.trigger === 'idle' || plan.trigger === 'goal' ? plan.trigger : 'schedule',
    rrule: trimmed(plan.rrule),
    onceAt: trimmed(plan.onceAt).replace(/^\d{4}-\d\d-\d\d$/, '$&T00:00:00'), // a bare date would be one of UTC
    tz: localTimeZone(),
    dtstart: trimmed(plan.dtstart) || now,
    prompt: trimmed(plan.prompt),
    todos: textsOf(plan.todos, TODOS_MAX),
    skillIds: textsOf(plan.skillIds, SKILLS_MAX),
    model: trimmed(plan.model),
    modelRoute: trimmed(plan.modelRoute),
    deliver: normalizeDeliver(plan),
    workspace: trimmed(plan.workspace),
    goal: normalizeGoal(plan.goal),
    budget: normalizeBudget(plan.budget),
    runState: normalizeRunState(plan.runState),
    attempt: normalizeCount(plan.attempt),
    attemptStartedAt: normalizeIso(plan.attemptStartedAt),
    nextRunAt: normalizeIso(plan.nextRunAt),
    outcome: normalizeOutcome(plan.outcome),
    evidence: normalizeEvidenceList(plan.evidence),
    claims: normalizeClaimList(plan.claims),
    createdAt: textOf(plan.createdAt) || now,
    updatedAt: now,
    lastRunAt: textOf(plan.lastRunAt) || null,
    lastRunOk: isGiven(plan.lastRunOk) ? Boolean(plan.lastRunOk) : null,
    lastRunSummary: textOf(plan.lastRunSummary).slice(0, SUMMARY_MAX_CHARS),
  }
}

export function assertStorable(plan: PlanRecord) {
  if (plan.trigger === 'schedule' && !plan.rrule && !plan.onceAt)
    throw codedError('INVALID_SCHEDULE', 'rrule 或 onceAt 至少填一项（空闲/目标触发计划除外）')
  if (!plan.prompt) throw codedError('INVALID_PROMPT', 'prompt 必填')
  assertRunnableChecks(plan.goal)
}

/** 2024/1/5 08:03:09 */
export const planTimeText = (at: Date) => at.toLocaleString('zh-CN', { hourCycle: 'h23' })

/** 2024/1/5 08:03:09（Europe/Berlin）, for a model that works out times. */
export const zonedTimeText = (at: Date) => `${planTimeText(at)}（${localTimeZone()}）`
