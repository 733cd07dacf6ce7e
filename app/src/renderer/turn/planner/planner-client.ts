// Runs one segment of a turn on the planner, through the main process, and follows it until it has an answer.

import type {
  PlannerPhaseMessage,
  PlannerProgressReport,
  PlannerRunRequest,
} from '../../../agent/planner/planner-turn.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { sealTraceRow, type TraceEntry } from '../../../foundation/messages/run-events.ts'
import { bridge } from '../../core/bridge.ts'
import { getPendingWorktreeApply, updatePendingRow } from '../../panes/changes/plan/pending-row.ts'
import {
  abandonPlanWorktreeTracking,
  beginPlanWorktreeTracking,
  schedulePlanWorktreeChangesRefresh,
  syncPlanPreviewFromPlan,
} from '../../panes/changes/plan/plan-tracking.ts'
import { restorePendingReview } from '../../panes/changes/plan/review-actions.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { cancelActiveAgentBackendsForSession, registerActiveAgentBackendCancel, throwIfAgentAborted } from '../abort.ts'
import { createRendererProgressFlush } from '../loop/live-trace.ts'
import { isUserAbortError, userAbortError } from '../loop/user-abort.ts'
import type { SegmentOptions } from '../turn-state.ts'

/** Every report brings all rows anew. One that has not changed stays the same record, which is not drawn a second time. */
function createRowKeeper() {
  let known = new Map<string, TraceEntry>()
  return (trace: TraceEntry[]) => {
    const rows = trace.map((row) => {
      const text = JSON.stringify(row)
      return [text, known.get(text) ?? sealTraceRow(row)] as const
    })
    known = new Map(rows)
    return rows.map(([, row]) => row)
  }
}

export async function runPlannerPipelineViaMain(
  request: PlannerRunRequest,
  { sessionId, signal, onProgress }: Pick<SegmentOptions, 'sessionId' | 'signal' | 'onProgress'>,
) {
  if (!bridge.agentPlannerRun) throw new Error('planner 通道不可用')
  throwIfAgentAborted(signal)
  const cancelToken = `pl-${Date.now()}-${randomSuffix()}`
  const keepRows = createRowKeeper()
  const progress = createRendererProgressFlush(showProgress, ({ trace }) => String(trace.length))

  function showProgress(report: PlannerProgressReport) {
    const trace = keepRows(report.trace)
    onProgress(trace, '')
    if (report.plan) syncPlanPreviewFromPlan(report.plan, sessionId)
    if (sessionId === currentSessionId) schedulePlanWorktreeChangesRefresh()
  }

  function follow({ phase, data }: PlannerPhaseMessage) {
    if (phase === 'progress') progress.push(data)
    if (phase === 'started') beginPlanWorktreeTracking(data.coordinatorRunId, sessionId)
  }

  function cancelBackends() {
    cancelActiveAgentBackendsForSession(sessionId)
    // The session's next turn may begin while the plan's work is still being put away, and is no plan that goes on.
    if (getPendingWorktreeApply(sessionId)) updatePendingRow(sessionId, { live: false })
  }
  const unregisterCancel = registerActiveAgentBackendCancel(sessionId, () =>
    bridge.agentPlannerCancel?.({ cancelToken }),
  )
  const unsubscribe = bridge.onAgentPlannerPhase?.((message) => {
    if (message.cancelToken === cancelToken && !signal.aborted) follow(message)
  })
  signal.addEventListener('abort', cancelBackends, { once: true })
  const rowBefore = getPendingWorktreeApply(sessionId)
  beginPlanWorktreeTracking(null, sessionId)
  try {
    const reply = await bridge.agentPlannerRun({ ...request, sessionId, cancelToken })
    if ('aborted' in reply) throw userAbortError() // the bridge has done so
    progress.flushNow()
    if ('plannerFallback' in reply) abandonPlanWorktreeTracking(sessionId, rowBefore)
    return { ...reply, trace: keepRows(reply.trace) }
  } catch (error) {
    // Its copies are put away by now. A run that goes on already has the pane.
    if (isUserAbortError(error) && !getPendingWorktreeApply(sessionId)?.live) {
      const wasItsOwn = rowBefore?.runId === request.resumeFromRunId // it went on after a failure or at its budget
      abandonPlanWorktreeTracking(sessionId, wasItsOwn ? null : rowBefore)
      void restorePendingReview(sessionId)
    }
    throw error
  } finally {
    progress.flushNow()
    unregisterCancel()
    unsubscribe?.()
    signal.removeEventListener('abort', cancelBackends)
  }
}
