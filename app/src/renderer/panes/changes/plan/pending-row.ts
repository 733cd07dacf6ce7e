// The plan run whose changes a session's changes pane shows: from the planner's start to the user's decision.
import { isRemoteWorkspacePath } from '../../../../foundation/workspace/target.ts'
import { currentSessionId, isSessionSending } from '../../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../../sessions/session-workspace.ts'
import type { PlanPreviewState } from './planned-targets.ts'

export type TraceFallbackReason = 'ssh' | 'not_git' | 'no_workspace'

export interface PendingWorktreeRow {
  sessionId: string
  /** Null until the planner has told it. */
  runId: string | null
  /** An apply is recorded in this turn. */
  undoTurnId: string | null
  /** The plan still runs. */
  live: boolean
  /** Why there are no worktrees to review here, so that the changes are those of the trace. */
  traceFallbackReason: TraceFallbackReason | ''
  planPreview: PlanPreviewState | null
}

const pendingWorktreeBySession = new Map<string, PendingWorktreeRow>()

export function getPendingWorktreeApply(sessionId = currentSessionId): Readonly<PendingWorktreeRow> | null {
  const row = pendingWorktreeBySession.get(sessionId)
  // A plan ends by many roads, and none of them has to say so.
  if (row?.live && !isSessionSending(sessionId)) row.live = false
  return row ?? null
}

/** What is not named stays as it was, or starts empty. */
export function updatePendingRow(sessionId: string, fields: Partial<PendingWorktreeRow>) {
  const empty = { runId: null, undoTurnId: null, live: false, traceFallbackReason: '', planPreview: null } as const
  pendingWorktreeBySession.set(sessionId, { ...empty, ...getPendingWorktreeApply(sessionId), ...fields, sessionId })
}

export function removePendingRow(sessionId: string) {
  pendingWorktreeBySession.delete(sessionId)
}

export const worksOnHost = (sessionId: string) => isRemoteWorkspacePath(resolveSessionWorkspacePathSync(sessionId))

/** The viewed session's row, unless it belongs to no run at all. */
function viewedPlanRow() {
  const row = getPendingWorktreeApply()
  return row && (row.live || row.runId) ? row : null
}

/** Whether its workers have worktrees on this machine. */
export const hasLocalWorktrees = ({ traceFallbackReason, sessionId }: PendingWorktreeRow) =>
  traceFallbackReason === '' && !worksOnHost(sessionId)

export function shouldPlanUseTraceDiffFallback(): boolean {
  const row = viewedPlanRow()
  return row !== null && !hasLocalWorktrees(row)
}

/** The row whose worktrees the pane shows. */
export const rowUnderReview = () => (shouldPlanUseTraceDiffFallback() ? null : viewedPlanRow())

/** What workers write in their worktrees is not in the workspace yet. */
export const shouldSuppressPlanTraceDiff = () => rowUnderReview()?.live === true
