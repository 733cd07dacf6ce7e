// The user's plans with their runs, and the goal of a session.
import type { GoalPanelView } from '../../agent/goals/goal-view.ts'
import type { CreatePlanRequest } from '../../agent/plans/plan-from-words.ts'
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'
import type { AgentRunEvent } from '../../foundation/messages/run-events.ts'
import { type IpcReply, push, request } from '../channel.ts'

export interface RunningPlan {
  planId: string
  runId: string
  sessionId: string
  startedAt: number
}

/** The further fields are those of a run that goes on in this process. */
export interface ListedPlan extends PlanRecord {
  running?: true
  runId?: string
  runningSessionId?: string
  runningSince?: number
}

/** Without an id it is a new plan. */
export type PlanPatch = Partial<Omit<PlanRecord, 'goal'>> & { goal?: object }

export interface PlanRanPayload {
  planId: string
  planName: string
  sessionId: string | null
  ok: boolean
  stopped: boolean
  /** A round of a goal that went well, with the next to follow: the user hears of the last one. */
  isUntold: boolean
  summary: string
  error: string
}

export interface SessionGoalRequest {
  sessionId: string
  action?: 'pause' | 'resume' | 'clear'
}

export const PLAN_CHANNELS = {
  plansList: request<void, ListedPlan[]>()('plans:list'),
  /** `neverRuns`: it is on, but its time has passed or its rule gives none. */
  plansSave: request<PlanPatch, { ok: true; plan: PlanRecord; neverRuns: boolean }>()('plans:save'),
  plansDelete: request<string, { ok: true }>()('plans:delete'),
  /** Answers when the run has ended. */
  plansRunNow: request<string, PlanRunResult>()('plans:run-now'),
  plansCancel: request<string, IpcReply>()('plans:cancel'),
  plansCreateFromText: request<Omit<CreatePlanRequest, 'sessionId'>, { ok: true; plan: PlanRecord }>()(
    'plans:create-from-text',
  ),
  /** Its `meta` names the plan. */
  onPlanPhase: push<AgentRunEvent>()('plans:phase'),
  onPlanRan: push<PlanRanPayload>()('plans:ran'),

  /** Without an action it answers with the goal. */
  sessionGoalPanel: request<SessionGoalRequest, IpcReply<{ goal?: GoalPanelView | null }>>()(
    'agent:session-goal-panel',
  ),
}
