// Decides whether the changes pane shows a plan, as its worktrees or as its expected files, and draws it then.
import { t } from '../../../ui/i18n.ts'
import { patchChangesPane } from '../changes-pane.ts'
import { getPendingWorktreeApply, rowUnderReview } from './pending-row.ts'
import { leavePlanPreviewPane, renderPlanPreviewPane, renderPlanWaitingPane } from './preview-pane.ts'
import { loadWorktreeReviewIfNeeded, type WorktreeReview } from './review.ts'
import { leaveWorktreeReviewPane, renderWorktreeReviewPane } from './review-pane.ts'
import { syncWorktreeReviewToolbar } from './review-toolbar.ts'

/** So that the next drawing starts from nothing. */
export function leavePlanPane() {
  leaveWorktreeReviewPane()
  leavePlanPreviewPane()
}

function reviewToShow(): WorktreeReview | null {
  const row = rowUnderReview()
  if (!row) return null
  const known = loadWorktreeReviewIfNeeded(row, patchChangesPane)
  const error = row.live ? '' : t('review_loading')
  return known ?? { runId: row.runId, live: row.live, changes: [], error, accepted: new Set() }
}

/** Answers the pane's summary line; null when the session's own changes are to be shown. */
export function patchPlanPane({ hasSessionChanges }: { hasSessionChanges: boolean }): string | null {
  const row = getPendingWorktreeApply()
  const review = reviewToShow()
  const hasRealChanges = review ? review.changes.length > 0 : hasSessionChanges
  const preview = row?.live && row.planPreview?.targets.length && !hasRealChanges ? row.planPreview : null
  if (preview) {
    leaveWorktreeReviewPane()
    syncWorktreeReviewToolbar(review, t('plan_preview_meta', preview.targets.length))
    return renderPlanPreviewPane(preview)
  }
  leavePlanPreviewPane()
  if (review) return renderWorktreeReviewPane(review)
  leaveWorktreeReviewPane()
  syncWorktreeReviewToolbar(null)
  return row?.live && !row.planPreview && !hasSessionChanges ? renderPlanWaitingPane() : null
}
