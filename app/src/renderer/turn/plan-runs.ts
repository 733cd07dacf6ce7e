// Follows the runs of plans, which the main process starts, as live runs of their sessions: bubble, list and stop button.

import type { ListedPlan, PlanRanPayload } from '../../bridge/channels/plans.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { AgentRunEvent, AgentRunEventType, TraceEntry } from '../../foundation/messages/run-events.ts'
import { finishSessionActiveRun, reconcileSessionLiveRunUi } from '../chat/live-run.ts'
import { dispatchAgentRunEvent, scheduleHistoryListRefresh, updateSessionRunProgress } from '../chat/run-dispatch.ts'
import { bridge } from '../core/bridge.ts'
import { isSessionBusy, sessionActiveRuns } from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { loadChatFromGateway, refreshSessionAfterBackgroundTurn } from '../sessions/load-session.ts'
import { invalidateSessionMessageCache } from '../sessions/message-cache.ts'
import { shownReport, t } from '../ui/i18n.ts'
import { replyPreviewText, showTrayBalloon } from '../ui/toast.ts'
import { registerActiveAgentBackendCancel } from './abort.ts'
import { saveAssistantTraceRecord } from './records/run-records.ts'

const TRACE_SAVE_WAIT_MS = 1500
const TRACE_STATUSES: Partial<Record<AgentRunEventType, 'completed' | 'failed' | 'stopped'>> = {
  done: 'completed',
  error: 'failed',
  stopped: 'stopped',
}

export interface PlanLiveRun {
  planId: string
  runId: string
  sessionId: string
  trace: TraceEntry[]
  stopping: boolean
  /** Seen in the list of plans, after a reload for instance; a later list may end it. */
  fromList?: boolean
  unregisterCancel?: () => void
}

export interface PlanRunListeners {
  /** A run has begun, gone on or ended. */
  onChange(): void
  /** Its result is stored. */
  onRan(): unknown
}

const planLiveRuns = new Map<string, PlanLiveRun>()
let listeners: PlanRunListeners

export const getPlanLiveRun = (planId: string) => planLiveRuns.get(planId)

/** The session's live run, when it is this one. */
function liveOf({ sessionId, runId }: PlanLiveRun) {
  const live = sessionActiveRuns.get(sessionId)
  return live?.runId === runId ? live : undefined
}

export async function stopPlanRun(planId: string) {
  const markStopping = (stopping: boolean) => {
    const run = planLiveRuns.get(planId)
    if (run) run.stopping = stopping
    listeners.onChange()
  }
  markStopping(true)
  try {
    const answer = await bridge.plansCancel?.(planId)
    if (answer?.ok === false) throw new Error(answer.error)
  } catch (error) {
    markStopping(false)
    throw error
  }
}

/** A session that is busy with another run keeps its bubble; the plan then shows only on its tile. */
function bindPlanRunSession(run: PlanLiveRun) {
  const { planId, sessionId, runId } = run
  if (!sessionId || sessionActiveRuns.has(sessionId) || isSessionBusy(sessionId)) return
  sessionActiveRuns.set(sessionId, {
    runId,
    trace: [],
    streamContent: '',
    placeholderEl: null,
    agentServiceRequestId: '',
    abortController: null,
    workspacePath: null,
    planRun: true,
  })
  run.unregisterCancel?.()
  run.unregisterCancel = registerActiveAgentBackendCancel(sessionId, () => stopPlanRun(planId))
  syncComposerForActiveSession()
  invalidateSessionMessageCache(sessionId) // so that the run's user turn stands above its bubble
  void loadChatFromGateway(null, sessionId).then(() => reconcileSessionLiveRunUi(sessionId))
}

function follow(planId: string, runId: string, sessionId: string): PlanLiveRun {
  const run = planLiveRuns.get(planId) ?? { planId, runId, sessionId, trace: [], stopping: false }
  if (run.runId !== runId || run.sessionId !== sessionId) {
    endPlanLiveRun(run)
    return follow(planId, runId, sessionId)
  }
  planLiveRuns.set(planId, run)
  bindPlanRunSession(run)
  return run
}

function forget(run: PlanLiveRun) {
  run.unregisterCancel?.()
  if (planLiveRuns.get(run.planId) === run) planLiveRuns.delete(run.planId)
  listeners.onChange()
}

function endPlanLiveRun(run: PlanLiveRun) {
  forget(run)
  if (!liveOf(run)) return
  finishSessionActiveRun(run.sessionId, run.runId)
  scheduleHistoryListRefresh()
  syncComposerForActiveSession()
  void refreshSessionAfterBackgroundTurn(run.sessionId)
}

/** The trace is stored first, under the id that the stored answer names, so that the reload finds it. */
async function finishPlanLiveRun(run: PlanLiveRun, event: AgentRunEvent) {
  const { runId, sessionId } = run
  const live = liveOf(run)
  forget(run)
  if (live) {
    live.traceCheckpointClosed = true
    const record = { runId, sessionId, trace: live.trace, status: TRACE_STATUSES[event.type], summary: event.summary }
    await withTimeout(saveAssistantTraceRecord(record), TRACE_SAVE_WAIT_MS, { mode: 'null' })
    dispatchAgentRunEvent(sessionId, event)
  }
  endPlanLiveRun(run)
}

function handlePlanPhase(event: AgentRunEvent) {
  const planId = textOf(event.meta?.planId)
  if (event.type in TRACE_STATUSES) {
    const ended = planLiveRuns.get(planId)
    if (ended) void finishPlanLiveRun(ended, event)
    return
  }
  const run = follow(planId, event.runId ?? '', event.sessionId ?? '')
  if (event.trace) {
    run.trace = event.trace
    updateSessionRunProgress(run.sessionId, run.trace, event.streamContent, { runId: run.runId })
  } else dispatchAgentRunEvent(run.sessionId, event)
  listeners.onChange()
}

export function syncPlanRunningFromList(plans: readonly ListedPlan[]) {
  for (const run of planLiveRuns.values())
    if (run.fromList && !plans.some(({ runId }) => runId === run.runId)) endPlanLiveRun(run)
  for (const { id, runId, runningSessionId = '' } of plans)
    if (runId && !planLiveRuns.has(id)) follow(id, runId, runningSessionId).fromList = true
}

function handlePlanRan({ planId, planName, sessionId, ok, stopped, summary, error }: PlanRanPayload) {
  // Either its last event was lost, or it goes on and a second start was refused: the list tells which.
  const run = planLiveRuns.get(planId)
  if (run) run.fromList = true
  listeners.onRan()
  const title = stopped ? 'automation_notice_stopped' : ok ? 'automation_notice_done' : 'automation_notice_failed'
  void showTrayBalloon(
    t(title, planName),
    replyPreviewText(summary || shownReport(error)),
    stopped ? 'info' : ok ? 'success' : 'error',
  )
  if (sessionId) void refreshSessionAfterBackgroundTurn(sessionId)
}

export function initPlanRuns(given: PlanRunListeners) {
  listeners = given
  bridge.onPlanPhase?.(handlePlanPhase)
  bridge.onPlanRan?.(handlePlanRan)
}
