// The worktrees of runs in a local workspace, and the copy in which a session works on an SSH host.
import type { ApplyCopy, SessionCopyActions } from '../../gateway/worktree/session-copy-actions.ts'
import type { OfSession, WorktreeActions } from '../../gateway/worktree/worktree-actions.ts'
import { request, shaped } from '../channel.ts'

/**
 * Each channel here takes its types from the gateway's action interfaces: the request is the first
 * parameter of the action that the row names, and the answer is what that action's promise
 * resolves to. A changed signature there therefore shows up in these rows at compile time. Where
 * callers pass plain arguments, `shaped` folds them into the one object that is sent.
 */
type WorktreeRequest<Action extends keyof WorktreeActions> = Parameters<WorktreeActions[Action]>[0]
export type WorktreeAnswer<Action extends keyof WorktreeActions> = Awaited<ReturnType<WorktreeActions[Action]>>
type SessionCopyAnswer<Action extends keyof SessionCopyActions> = Awaited<ReturnType<SessionCopyActions[Action]>>

/**
 * The action and the channel's name are given separately at each row, so whoever adds a row must
 * pair them correctly.
 */
const forwarded = <Action extends keyof WorktreeActions>() => request<WorktreeRequest<Action>, WorktreeAnswer<Action>>()

/**
 * In `worktreeCleanupRun` the options are spread first, so the `runId` argument wins: ('r1', {
 * runId: 'r2' }) sends 'r1'.
 */
export const WORKTREE_CHANNELS = {
  worktreeList: shaped(forwarded<'list'>()('worktree:list'), (sessionId?: string) => ({ sessionId })),
  worktreeCreate: forwarded<'create'>()('worktree:create'),
  worktreeRemove: shaped(forwarded<'remove'>()('worktree:remove'), (path: string) => ({ path })),
  worktreeCleanupRun: shaped(
    forwarded<'cleanupRun'>()('worktree:cleanup-run'),
    (runId: string, options?: WorktreeRequest<'cleanupRun'>) => ({ ...options, runId }),
  ),
  worktreePruneBranches: forwarded<'pruneBranches'>()('worktree:prune-branches'),
  worktreeListManaged: shaped(forwarded<'listManaged'>()('worktree:list-managed'), () => ({})),
  worktreeEnforceCleanup: forwarded<'enforceCleanup'>()('worktree:enforce-cleanup'),
  worktreeRestoreApplyBackup: forwarded<'restoreBackup'>()('worktree:restore-apply-backup'),
  worktreePreviewRun: shaped(
    forwarded<'previewRun'>()('worktree:preview-run'),
    (runId: string, sessionId?: string) => ({
      runId,
      sessionId,
    }),
  ),
  worktreeApplyRun: forwarded<'applyRun'>()('worktree:apply-run'),
  worktreeChangeDiff: shaped(
    forwarded<'changeDiff'>()('worktree:change-diff'),
    (change: WorktreeRequest<'changeDiff'>['change']) => ({ change }),
  ),
  worktreeRemotePreview: request<OfSession, SessionCopyAnswer<'preview'>>()('worktree:remote-preview'),
  worktreeRemoteApply: request<ApplyCopy, SessionCopyAnswer<'apply'>>()('worktree:remote-apply'),
}
