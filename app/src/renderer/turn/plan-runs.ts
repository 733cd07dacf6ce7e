// Follows the runs of plans, which the main process starts: on their tiles, and as live runs of their sessions.

import type { ListedPlan, PlanRanPayload } from '../../bridge/channels/plans.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'
import type { AgentRunEvent } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'
import { refreshSessionAfterBackgroundTurn } from '../sessions/load-session.ts'
import { shownReport, t } from '../ui/i18n.ts'
import { replyPreviewText, showTrayBalloon } from '../ui/toast.ts'
import {
  type BackgroundRun,
  endBackgroundRun,
  followBackgroundRun,
  isLastEvent,
  showBackgroundRun,
} from './background-runs.ts'

export interface PlanLiveRun extends BackgroundRun {
  planId: string
  /**
   * Set as soon as a stop is asked for, and taken back if the request fails.
   */
  stopping: boolean
  /** Seen in the list of plans, after a reload for instance; a later list may end it. */
  fromList?: boolean
}

export interface PlanRunListeners {
  /** A run has begun, gone on or ended. */
  onChange(): void
  /** Its result is stored. */
  onRan(): unknown
}

/**
 * Keyed by plan id, so a plan has at most one live run here.
 */
const planLiveRuns = new Map<string, PlanLiveRun>()
/**
 * Set by `initPlanRuns`, which must come first: the functions below call it without a test.
 */
let listeners: PlanRunListeners

export const getPlanLiveRun = (planId: string) => planLiveRuns.get(planId)

export async function stopPlanRun(planId: string) {
  const markStopping = (stopping: boolean) => {
    // Looked up anew at each call, since the run may end while the cancel request is awaited.
    const run = planLiveRuns.get(planId)
    if (run) run.stopping = stopping
    listeners.onChange()
  }
  markStopping(true)
  try {
    const answer = await bridge.plansCancel?.(planId)
    // A refusal is thrown, so that it takes the same way as a failed call: the mark is removed and
    // the caller learns of it.
    if (answer?.ok === false) throw new Error(answer.error)
  } catch (error) {
    markStopping(false)
    throw error
  }
}

function follow(planId: string, runId: string, sessionId: string): PlanLiveRun {
  const stop = () => stopPlanRun(planId)
  const run = planLiveRuns.get(planId) ?? { planId, runId, sessionId, trace: [], stopping: false, stop }
  // The plan has moved on to another run or session. Ending the old record removes it from the
  // map, so the second call creates a fresh one that matches, and goes no deeper.
  if (run.runId !== runId || run.sessionId !== sessionId) {
    endPlanLiveRun(run)
    return follow(planId, runId, sessionId)
  }
  planLiveRuns.set(planId, run)
  showBackgroundRun(run)
  return run
}

function endPlanLiveRun(run: PlanLiveRun, event?: AgentRunEvent) {
  // Compared by identity, so that ending an old record cannot remove a newer one of the same plan.
  if (planLiveRuns.get(run.planId) === run) planLiveRuns.delete(run.planId)
  listeners.onChange()
  void endBackgroundRun(run, event)
}

function handlePlanPhase(event: AgentRunEvent) {
  const planId = textOf(event.meta?.planId)
  if (isLastEvent(event)) {
    const ended = planLiveRuns.get(planId)
    if (ended) endPlanLiveRun(ended, event)
    return
  }
  followBackgroundRun(follow(planId, event.runId ?? '', event.sessionId ?? ''), event)
  listeners.onChange()
}

/**
 * Ending comes before adding: if the list now shows r2 where r1 was taken from an earlier list, r1
 * is removed first and r2 can then be followed. Runs known only from events are left alone, as the
 * list may be older than they are.
 */
export function syncPlanRunningFromList(plans: readonly ListedPlan[]) {
  for (const run of planLiveRuns.values())
    if (run.fromList && !plans.some(({ runId }) => runId === run.runId)) endPlanLiveRun(run)
  for (const { id, runId, runningSessionId = '' } of plans)
    if (runId && !planLiveRuns.has(id)) follow(id, runId, runningSessionId).fromList = true
}

function noticeOf({ ok, stopped }: PlanRanPayload) {
  // Tested before `ok`, so a stopped run is told neither as done nor as failed.
  if (stopped) return ['automation_notice_stopped', 'info'] as const
  return ok ? (['automation_notice_done', 'success'] as const) : (['automation_notice_failed', 'error'] as const)
}

function handlePlanRan(ran: PlanRanPayload) {
  const { planId, planName, sessionId, summary, error } = ran
  // Either its last event was lost, or it goes on and a second start was refused: the list tells which.
  const run = planLiveRuns.get(planId)
  // Marked before `onRan`, so that a list fetched in answer to it can already end this run.
  if (run) run.fromList = true
  listeners.onRan()
  const [title, variant] = noticeOf(ran)
  if (!ran.isUntold) void showTrayBalloon(t(title, planName), replyPreviewText(summary || shownReport(error)), variant)
  if (sessionId) void refreshSessionAfterBackgroundTurn(sessionId)
}

export function initPlanRuns(given: PlanRunListeners) {
  // Stored before subscribing, because both handlers call the listeners.
  listeners = given
  bridge.onPlanPhase?.(handlePlanPhase)
  bridge.onPlanRan?.(handlePlanRan)
}
