// The window's road to the worktree actions, which the agent's tool takes too.
import type { Handlers } from '../../bridge/channel.ts'
import type { WORKTREE_CHANNELS } from '../../bridge/channels/worktree.ts'
import { createSessionCopyActions } from '../../gateway/worktree/session-copy-actions.ts'
import { createWorktreeActions } from '../../gateway/worktree/worktree-actions.ts'
import type { MainServices } from '../main-services.ts'

export function createWorktreeHandlers(services: MainServices) {
  const actions = createWorktreeActions(services.gateway)
  const sessionCopy = createSessionCopyActions(services)
  return {
    'worktree:list': (_page, request) => actions.list(request),
    'worktree:create': (_page, request) => actions.create(request),
    'worktree:remove': (_page, request) => actions.remove(request),
    'worktree:cleanup-run': (_page, request) => actions.cleanupRun(request),
    'worktree:prune-branches': (_page, request) => actions.pruneBranches(request),
    'worktree:list-managed': (_page, request) => actions.listManaged(request),
    'worktree:enforce-cleanup': (_page, request) => actions.enforceCleanup(request),
    'worktree:restore-apply-backup': (_page, request) => actions.restoreBackup(request),
    'worktree:preview-run': (_page, request) => actions.previewRun(request),
    'worktree:apply-run': (_page, request) => actions.applyRun(request),
    'worktree:change-diff': (_page, request) => actions.changeDiff(request),
    'worktree:remote-preview': (_page, request) => sessionCopy.preview(request),
    'worktree:remote-apply': (_page, request) => sessionCopy.apply(request),
  } satisfies Handlers<typeof WORKTREE_CHANNELS>
}
