// Follows a running plan for the changes pane: whether it has worktrees, what it plans to change, and when to look again.

import type { Plan } from '../../../../foundation/core-client/planner-protocol.ts'
import { bridge } from '../../../core/bridge.ts'
import { isOtherPaneInUse, openSidePanel } from '../../../frame/side-panel.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { getUndoTurnIdForSession } from '../../../turn/records/turn-undo.ts'
import { t } from '../../../ui/i18n.ts'
import { showAgentToast } from '../../../ui/toast.ts'
import { patchChangesPane } from '../changes-pane.ts'
import { logPlanBegin, logPlanWorktreeMode } from './diff-log.ts'
import { forgetLastApply } from './last-apply.ts'
import {
  getPendingWorktreeApply,
  type PendingWorktreeRow,
  removePendingRow,
  rowUnderReview,
  type TraceFallbackReason,
  updatePendingRow,
  worksOnHost,
} from './pending-row.ts'
import { buildPlanPreviewState } from './planned-targets.ts'
import { invalidateWorktreeReviewCache } from './review.ts'

const LIVE_REFRESH_MS = 1200

let isRefreshDue = false

/** Reads the run's changes again, and draws the pane. */
export function reloadChangesPane() {
  invalidateWorktreeReviewCache()
  patchChangesPane()
}

export function openWorktreeReviewPane() {
  invalidateWorktreeReviewCache()
  if (!isOtherPaneInUse('changes')) openSidePanel({ tab: 'changes' })
  patchChangesPane()
}

async function probePlanWorktreeSupport(sessionId: string): Promise<TraceFallbackReason | ''> {
  if (worksOnHost(sessionId)) return 'ssh'
  const listing = await bridge.worktreeList?.(sessionId).catch(() => null)
  if (!listing || listing.ok) return ''
  const code = 'code' in listing ? listing.code : undefined
  return code ? (code === 'remote_workspace' ? 'ssh' : 'no_workspace') : 'not_git'
}

async function refreshPlanWorktreeMode(sessionId: string) {
  const traceFallbackReason = await probePlanWorktreeSupport(sessionId)
  if (!getPendingWorktreeApply(sessionId)?.live) return
  updatePendingRow(sessionId, { traceFallbackReason })
  if (sessionId !== currentSessionId) return
  logPlanWorktreeMode()
  if (!traceFallbackReason) return
  const body = t('plan_trace_fallback', t(`plan_fallback_${traceFallbackReason}`))
  showAgentToast(t('plan_preview_toast'), body, { variant: 'info' })
  reloadChangesPane()
}

/** Before the planner starts, and again whenever it names its run. */
export function beginPlanWorktreeTracking(runId: string | null, sessionId: string) {
  const isNew = !getPendingWorktreeApply(sessionId)?.live
  updatePendingRow(sessionId, {
    live: true,
    ...(isNew && { planPreview: null }),
    ...(runId && { runId, undoTurnId: getUndoTurnIdForSession(sessionId) }),
  })
  if (sessionId === currentSessionId) logPlanBegin()
  if (!isNew) return reloadChangesPane()
  forgetLastApply(sessionId)
  void refreshPlanWorktreeMode(sessionId)
  if (sessionId === currentSessionId) openWorktreeReviewPane()
}

/** The planner has left nothing to review, as it gave the turn back or was stopped: the pane shows what it did before. */
export function abandonPlanWorktreeTracking(sessionId: string, rowBefore: PendingWorktreeRow | null) {
  if (rowBefore) updatePendingRow(sessionId, rowBefore)
  else removePendingRow(sessionId)
  reloadChangesPane()
}

/** At every progress of a run; the worktrees are read at most once in a while. */
export function schedulePlanWorktreeChangesRefresh() {
  if (isRefreshDue || !rowUnderReview()?.live) return
  isRefreshDue = true
  setTimeout(() => {
    isRefreshDue = false
    reloadChangesPane()
  }, LIVE_REFRESH_MS)
}

/** The pane shows it until there are real changes, and then still why an attempt was kept. */
export function syncPlanPreviewFromPlan(plan: Plan, sessionId: string) {
  const row = getPendingWorktreeApply(sessionId)
  const planPreview = buildPlanPreviewState(plan)
  if (!row || JSON.stringify(row.planPreview) === JSON.stringify(planPreview)) return
  updatePendingRow(sessionId, { planPreview })
  if (sessionId === currentSessionId) patchChangesPane()
}
