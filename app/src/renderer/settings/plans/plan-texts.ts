// What a plan's tile says of it, and the category in which it stands.

import { factResult } from '../../../agent/goals/goal-judgement.ts'
import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { parseRruleParts } from '../../../agent/plans/rule-text.ts'
import { clipped } from '../../../foundation/base/clipped.ts'
import { historyWorkspaceLabel } from '../../sessions/list/history-folders.ts'
import type { PlanLiveRun } from '../../turn/plan-runs.ts'
import { getLanguage, shownReport, t } from '../../ui/i18n.ts'

/**
 * An id is compared with what resolveAutomationCategory returns and also completes the label key
 * `automation_kind_…`, so a new category needs all three. The tabs are built from this list in
 * this order.
 */
export const AUTOMATION_TAXONOMY = ['periodic', 'interval', 'once', 'idle', 'goal', 'disabled'] as const

const DESCRIPTION_MAX_CHARS = 72
const SUMMARY_CHARS = 36
const THOUGHT_CHARS = 60

/**
 * Empty, false and undefined pieces drop out, so callers can pass `condition && text` without
 * leaving a stray separator.
 */
const joined = (...pieces: (string | false | undefined)[]) => pieces.filter(Boolean).join(' · ')
const timeText = (time: string) => new Date(time).toLocaleString(getLanguage())

/**
 * The order of the tests decides: a disabled goal stands under `disabled`, and `onceAt` is asked
 * before the rule is parsed.
 */
export function resolveAutomationCategory({ enabled, trigger, onceAt, rrule }: PlanRecord) {
  if (!enabled) return 'disabled'
  if (trigger !== 'schedule') return trigger
  if (onceAt) return 'once'
  const { FREQ, INTERVAL } = parseRruleParts(rrule)
  // `FREQ=DAILY;INTERVAL=3` is an interval, while `FREQ=DAILY;BYHOUR=9;BYMINUTE=0` is periodic. A
  // weekly rule stays periodic even with an INTERVAL.
  return FREQ === 'MINUTELY' || FREQ === 'HOURLY' || (INTERVAL && FREQ !== 'WEEKLY') ? 'interval' : 'periodic'
}

function goalState({ outcome, evidence, goal }: PlanRecord) {
  // A recorded outcome outranks the checks. Without one the latest evidence speaks, and without
  // evidence only whether the goal has checks at all.
  if (outcome) return t(`automation_outcome_${outcome}`)
  const fact = evidence.at(-1)
  if (fact) return t(fact.ok ? 'automation_check_passed' : 'automation_check_failed', factResult(fact))
  return t(goal.checks.length ? 'automation_unchecked' : 'automation_unverified')
}

function scheduleLabelPlan(plan: PlanRecord): string {
  const { trigger, onceAt, rrule, attempt, budget } = plan
  if (trigger === 'idle') return t('automation_when_idle')
  if (trigger === 'goal') {
    // A `maxAttempts` of 0 or none means that only the rounds so far are told, without a total.
    const rounds = budget.maxAttempts
      ? t('goal_round_of', attempt, budget.maxAttempts)
      : t('automation_rounds', attempt)
    return joined(t('automation_kind_goal'), rounds, goalState(plan))
  }
  if (onceAt) return joined(t('automation_kind_once'), timeText(onceAt))
  // Without a COUNT this is NaN, and `NaN > 0` is false, so `joined` drops the piece.
  const count = Number(parseRruleParts(rrule).COUNT)
  return joined(rrule || '—', count > 0 && t('automation_count', count))
}

/**
 * A goal is described by its objective, else by its prompt as other plans are. If the clipped text
 * is empty, the schedule stands in.
 */
export const automationPlanDesc = (plan: PlanRecord) =>
  clipped((plan.trigger === 'goal' && plan.goal.objective) || plan.prompt, DESCRIPTION_MAX_CHARS) ||
  scheduleLabelPlan(plan)

function lastRunText({ trigger, lastRunOk, lastRunSummary }: PlanRecord, at: string) {
  // For a goal, `lastRunOk` tells whether the round closed it, so a false one reads as still open
  // and not as failed.
  const goalStatus = lastRunOk ? 'automation_round_closed' : 'automation_round_open'
  const status = trigger === 'goal' ? goalStatus : lastRunOk ? 'automation_last_ok' : 'automation_last_failed'
  return joined(`${t(status)} ${timeText(at)}`, shownReport(lastRunSummary).slice(0, SUMMARY_CHARS))
}

/**
 * A plan that has run tells of its last run. One that hasn't shows its schedule, or without a
 * prompt the hint to open it.
 */
export function automationPlanHint(plan: PlanRecord): string {
  const { lastRunAt, deliver, workspace } = plan
  return joined(
    lastRunAt ? lastRunText(plan, lastRunAt) : plan.prompt ? scheduleLabelPlan(plan) : t('automation_open_hint'),
    deliver.sessionId && t('automation_session_note', deliver.sessionId.slice(-10)),
    workspace && t('automation_workspace_note', historyWorkspaceLabel(workspace)),
  )
}

export function planRunHintText({ stopping, trace }: PlanLiveRun): string {
  const row = trace.at(-1)
  const thought = (row?.fullThought || row?.thought)?.trim().slice(0, THOUGHT_CHARS)
  // A run with an empty trace already counts as at its first step, so the text never says 0.
  return joined(stopping ? t('automation_stopping_hint') : t('automation_running', trace.length || 1), thought)
}

/**
 * The result is in lower case, so the query must be too. The schedule label is included as
 * displayed, which lets a search find the words seen on a tile.
 */
export function searchTextOf(plan: PlanRecord): string {
  const { id, name, prompt, rrule, onceAt, workspace, goal, lastRunSummary } = plan
  const commands = goal.checks.map(({ command }) => command)
  return [
    id,
    name,
    prompt,
    rrule,
    onceAt,
    workspace,
    goal.objective,
    ...commands,
    lastRunSummary,
    scheduleLabelPlan(plan),
  ]
    .filter(Boolean)
    .join(' ')
    .toLowerCase()
}
