// What becomes of a plan's worktrees: offered for review, applied, put back from the backup, or given up.

import { messageOf } from '../../../../foundation/base/unknown-value.ts'
import type { WorktreeChange } from '../../../../services/worktree/run-changes.ts'
import { bridge } from '../../../core/bridge.ts'
import { gatewayCall } from '../../../core/gateway.ts'
import { reportKnowledgePlanOutcome } from '../../../knowledge/plan-outcome.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { maybeEnforceWorktreeCleanupPolicy } from '../../../settings/worktrees/cleanup-policy.ts'
import { giveUpResumeCheckpoint } from '../../../turn/planner/resume-checkpoint.ts'
import { capturePlanApplyForUndo } from '../../../turn/records/turn-undo.ts'
import { startGoalTurn } from '../../../turn/run-turn.ts'
import { confirmDialog } from '../../../ui/dialogs.ts'
import { t } from '../../../ui/i18n.ts'
import { showAgentToast } from '../../../ui/toast.ts'
import { invalidateWorkspaceArtifacts } from '../../files/lifecycle.ts'
import { getSessionChangeRows } from '../changes-pane.ts'
import { forgetLastApply, lastApplyOf, rememberLastApply, viewedLastApply } from './last-apply.ts'
import { getPendingWorktreeApply, removePendingRow, rowUnderReview, updatePendingRow } from './pending-row.ts'
import { openWorktreeReviewPane, reloadChangesPane } from './plan-tracking.ts'
import { hasChangesToReview, readRunChanges } from './review.ts'

interface ReviewedRun {
  runId: string
  sessionId: string
  undoTurnId: string | null
}

const DISCARD = { archive: false, allowDiscardUncommitted: true, deleteBranches: true }

const distinct = <T>(values: readonly T[]) => [...new Set(values)]

/** Archives the run unless told otherwise. Answers why its worktrees are still there, if they are. */
async function closeReview({ runId, sessionId }: ReviewedRun, options?: typeof DISCARD): Promise<string> {
  const cleanup = await bridge
    .worktreeCleanupRun?.(runId, { ...options, sessionId })
    .catch((error) => ({ error: messageOf(error) }))
  void maybeEnforceWorktreeCleanupPolicy()
  if (getPendingWorktreeApply(sessionId)?.runId === runId) removePendingRow(sessionId)
  const blocked = cleanup && 'blocked' in cleanup ? cleanup.blocked[0]?.error : undefined
  const failure = blocked ?? cleanup?.error ?? ''
  // An impatient second click must not throw away what has just come into the place of the first.
  if (options === DISCARD) return failure
  if (blocked) showAgentToast(t('review_left_behind', runId), blocked, { variant: 'warn', duration: 15_000 })
  await restorePendingReview(sessionId, runId)
  return failure
}

function waitForReview({ sessionId, runId, undoTurnId }: ReviewedRun) {
  updatePendingRow(sessionId, { runId, undoTurnId, live: false, traceFallbackReason: '' })
}

/** False when there is nothing to review. */
export async function openWorktreeReviewAfterPlan(runId: string, sessionId: string, undoTurnId?: string | null) {
  const run = { runId, sessionId, undoTurnId: undoTurnId ?? getPendingWorktreeApply(sessionId)?.undoTurnId ?? null }
  updatePendingRow(sessionId, { ...run, live: false })
  if (await hasChangesToReview(run)) {
    waitForReview(run)
    if (sessionId === currentSessionId) openWorktreeReviewPane()
    showAgentToast(t('review_waiting'), t('review_waiting_body'), { variant: 'info' })
    return true
  }
  const isNotGit = getPendingWorktreeApply(sessionId)?.traceFallbackReason === 'not_git'
  await closeReview(run)
  reportKnowledgePlanOutcome(sessionId, 'no_changes')
  reloadChangesPane()
  if (sessionId === currentSessionId && getSessionChangeRows().length) {
    openWorktreeReviewPane()
    const body = t(isNotGit ? 'plan_done_not_git' : 'plan_done_nothing')
    showAgentToast(t('plan_done'), body, { variant: 'info' })
  }
  return false
}

/**
 * Once the session's workspace is bound, and whenever a review has ended: a later plan or message may have come before
 * another. The stored status outlives the user's decision, so the worktrees are asked too.
 */
export async function restorePendingReview(sessionId: string, decidedRunId = '') {
  if (getPendingWorktreeApply(sessionId)) return
  try {
    const { plans } = await gatewayCall('agent.plans_in_review', { sessionId })
    for (const plan of plans.filter(({ runId }) => runId !== decidedRunId)) {
      const run = { ...plan, sessionId }
      const { changes, applied } = await readRunChanges(run)
      if (getPendingWorktreeApply(sessionId)) return
      if (!changes.length) continue
      waitForReview(run)
      // An apply that the end of the program has cut: a part of the changes is in the workspace, and can go back.
      if (applied && !lastApplyOf(sessionId))
        rememberLastApply(sessionId, { ...run, ...applied, roleIds: distinct(changes.map(({ roleId }) => roleId)) })
      return reloadChangesPane()
    }
  } catch (error) {
    console.warn('恢复待应用变更失败:', error)
  }
}

/** From another workspace nothing of a plan could be applied; back in its own the plan waits again. */
export async function followReviewToWorkspace(sessionId: string) {
  if (getPendingWorktreeApply(sessionId)?.live) return
  removePendingRow(sessionId)
  await restorePendingReview(sessionId)
  reloadChangesPane()
}

/** After a switch to the session. */
export async function showPendingPlanReview(sessionId: string) {
  await restorePendingReview(sessionId)
  if (sessionId === currentSessionId && getPendingWorktreeApply()?.runId) openWorktreeReviewPane()
}

// ---- The user's decision -----------------------------------------------------------------------------------------

/** Asks until nothing is left that the user has not been asked about: files may change behind the question. */
async function agreeOnOverwrites(run: ReviewedRun, changeIds: readonly string[]) {
  const agreed = new Set<string>()
  while (true) {
    const { changes } = await readRunChanges(run)
    const dirty = changes.filter(({ changeId, mainDirty }) => mainDirty && changeIds.includes(changeId))
    const paths = distinct(dirty.map(({ repoPath }) => repoPath)).filter((path) => !agreed.has(path))
    if (!paths.length) return { changes, allowOverwriteMainDirty: dirty.length > 0 }
    const question = t('review_overwrite_confirm', paths.length, paths.map((path) => `· ${path}`).join('\n'))
    if (!(await confirmDialog(question))) return null
    for (const path of paths) agreed.add(path)
  }
}

async function applyChanges(run: ReviewedRun, selected: readonly WorktreeChange[]) {
  const { runId, sessionId, undoTurnId } = run
  const changeIds = selected.map(({ changeId }) => changeId)
  const agreement = await agreeOnOverwrites(run, changeIds)
  if (!agreement) return
  const { changes, allowOverwriteMainDirty } = agreement

  const paths = distinct(selected.map(({ repoPath }) => repoPath))
  const forceChangeIds = selected.filter(({ conflict }) => conflict).map(({ changeId }) => changeId)
  const request = { runId, sessionId, paths, changeIds, forceChangeIds, allowOverwriteMainDirty }
  if (undoTurnId) await capturePlanApplyForUndo({ sessionId, turnId: undoTurnId, paths })
  const answer = await bridge.worktreeApplyRun!(request)
  const done = 'applied' in answer ? answer : null

  if (done?.backupDir) {
    const written = done.appliedChanges?.map(({ repoPath }) => repoPath) ?? []
    if (undoTurnId) await capturePlanApplyForUndo({ sessionId, turnId: undoTurnId, paths: written, written: true })
    const roleIds = distinct(changes.map(({ roleId }) => roleId))
    rememberLastApply(sessionId, { runId, undoTurnId, roleIds, backupDir: done.backupDir, count: done.applied })
    invalidateWorkspaceArtifacts()
  }
  const isWritten = Boolean(done?.ok && done.applied)
  if (done && isWritten) {
    const left = distinct(changes.map(({ repoPath }) => repoPath)).length - paths.length
    const rest = left ? t('review_applied_rest', left, t('review_restore')) : ''
    showAgentToast(t('review_applied'), t('review_applied_body', done.applied) + rest, { duration: left && 8000 })
    await closeReview(run)
    if (!rowUnderReview()) void startGoalTurn(sessionId) // it has waited for this
  } else {
    const reason = done?.errors[0]?.error || answer.error || t('review_list_nothing') // its copies may have been archived
    const partly = done?.applied ? t('review_applied_partly', done.applied, done.errors.length) : ''
    showAgentToast(t('review_apply_failed'), partly + reason, { variant: 'error' })
    void maybeEnforceWorktreeCleanupPolicy()
  }
  reportKnowledgePlanOutcome(sessionId, isWritten ? 'applied' : 'skipped', isWritten ? paths : undefined)
  reloadChangesPane()
}

/** The review ends when all that was ticked is written; the rest stays on the run's branches. */
export async function applyWorktreeReview(selected: readonly WorktreeChange[]) {
  const row = getPendingWorktreeApply()
  if (!row?.runId) return
  if (row.live) return showAgentToast(t('review_plan_running'), t('review_plan_running_body'), { variant: 'info' })
  if (!selected.length)
    return showAgentToast(t('review_none_selected'), t('review_none_selected_body'), { variant: 'warn' })
  await applyChanges({ ...row, runId: row.runId }, selected).catch((error) =>
    showAgentToast(t('review_apply_failed'), messageOf(error), { variant: 'error' }),
  )
}

/** The only road on which work is thrown away. While the plan runs it only closes the review. */
export async function dismissWorktreeReview() {
  const row = getPendingWorktreeApply()
  if (!row) return
  if (row.live || !row.runId) removePendingRow(row.sessionId)
  else {
    const { changes, error } = await readRunChanges(row)
    if ((changes.length || error) && !(await confirmDialog(t('review_dismiss_confirm')))) return
    await giveUpResumeCheckpoint(row.runId, row.sessionId) // first: it must never outlast the work that it counts on
    const failure = await closeReview({ ...row, runId: row.runId }, DISCARD)
    reportKnowledgePlanOutcome(row.sessionId, 'skipped')
    showAgentToast(t('review_dismissed'), failure || t('review_dismissed_body'), { variant: 'warn' })
  }
  reloadChangesPane()
}

/** With its turn a plan goes too, whether it waits for review or could go on. Its work stays on its branches. */
export async function takeBackPlans(sessionId: string, undoTurnIds: readonly string[], filesAreBack: boolean) {
  const listed = await bridge.agentCheckpointList?.(undefined, sessionId).catch(() => null)
  const row = getPendingWorktreeApply(sessionId)
  if (filesAreBack && undoTurnIds.includes(lastApplyOf(sessionId)?.undoTurnId ?? '')) forgetLastApply(sessionId)
  for (const { runId, undoTurnId } of [...(row ? [row] : []), ...(listed?.items ?? [])]) {
    if (!runId || !undoTurnId || !undoTurnIds.includes(undoTurnId)) continue
    await bridge.agentCheckpointDelete?.(runId)
    await closeReview({ runId, sessionId, undoTurnId })
  }
  reloadChangesPane()
}

/** Puts the workspace back as it was before the newest apply, and offers the run's changes again. */
export async function restoreLastApply() {
  const [sessionId, apply] = [currentSessionId, viewedLastApply()]
  if (!apply) return
  const { runId, undoTurnId, roleIds, backupDir } = apply
  // Before the files: once they are back, a plan without its copies is in no review, also after a crash.
  const lost: string[] = []
  for (const roleId of roleIds) {
    const copy = await bridge.worktreeCreate!({ sessionId, runId, roleId })
    if (!copy.ok) lost.push(`${roleId}: ${copy.error}`)
  }
  const answer = await bridge.worktreeRestoreApplyBackup!({ sessionId, backupDir })
  const done = 'restored' in answer ? answer : null
  invalidateWorkspaceArtifacts()
  if (done?.setAside) {
    const body = t('review_set_aside_body', done.setAside.backupDir)
    showAgentToast(t('review_set_aside', done.setAside.paths.length), body, { variant: 'warn', duration: 15_000 })
  }
  if (!done?.ok) {
    const reason = answer.error || `${done?.errors[0]?.repoPath}: ${done?.errors[0]?.error}`
    return showAgentToast(t('review_restore_failed'), reason, { variant: 'error' })
  }
  forgetLastApply(sessionId)
  waitForReview({ runId, sessionId, undoTurnId })
  if (lost.length) showAgentToast(t('review_load_failed'), lost.join('\n'), { variant: 'warn' })
  showAgentToast(t('review_restored'), t('review_restored_body', done.restored.length))
  reloadChangesPane()
}
