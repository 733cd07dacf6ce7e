// What the window can do with the copy in which a session works on an SSH host: look at its changes, and apply them.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import type { SshConnectionPool } from '../../services/ssh/ssh-connection-pool.ts'
import { branchOf, locateCopy } from '../../services/worktree/layout.ts'
import type { WorktreeHost } from '../../services/worktree/remote/host-repo.ts'
import {
  applyRemoteWorktree,
  type ChangedFile,
  previewRemoteWorktree,
} from '../../services/worktree/remote/remote-worktree-apply.ts'
import type { LocalGateway } from '../local-gateway.ts'
import type { OfSession } from './worktree-actions.ts'

export interface SessionCopyDeps {
  gateway: Pick<
    LocalGateway,
    'activeSessionId' | 'getSessionWorkspaceTarget' | 'hydrateSessionWorkspaceContext' | 'turnUndo'
  >
  sshConnectionPool: Pick<SshConnectionPool, 'getConnectedManager'>
}

export interface SessionCopyFailure {
  ok: false
  code:
    | 'no_session'
    | 'not_remote'
    | 'not_session_worktree'
    | 'ssh_not_connected'
    | 'preview_failed'
    | 'changed_since_seen'
    | 'apply_failed'
  error: string
  files: never[]
}

const failure = (code: SessionCopyFailure['code'], error: string): SessionCopyFailure => ({
  ok: false,
  code,
  error,
  files: [],
})

export interface ApplyCopy extends OfSession {
  /** Those that the user agreed to. A turn may be at work in the copy. */
  files?: ChangedFile[]
}

const sameFiles = (one: ChangedFile[], other: ChangedFile[]) =>
  new Set(one.map(({ path }) => path)).symmetricDifference(new Set(other.map(({ path }) => path))).size === 0

export type SessionCopyActions = ReturnType<typeof createSessionCopyActions>

export function createSessionCopyActions({ gateway, sshConnectionPool }: SessionCopyDeps) {
  /** Never another session's or another host's copy, and never a new connection. */
  async function resolveRemoteSessionWorktree(
    request: OfSession,
  ): Promise<{ ok: true; sessionId: string; wtPath: string; branch: string; host: WorktreeHost } | SessionCopyFailure> {
    const sessionId = (request.sessionId || gateway.activeSessionId || '').trim()
    if (!sessionId) return failure('no_session', '没有活动会话')
    await gateway.hydrateSessionWorkspaceContext(sessionId) // it need not have been viewed since the start
    const target = gateway.getSessionWorkspaceTarget(sessionId)
    if (target?.kind !== 'ssh') return failure('not_remote', '当前会话不是 SSH 远程工作区')
    const wtPath = normalizeRemotePath(target.remotePath)
    const place = locateCopy(wtPath)
    if (!place) return failure('not_session_worktree', '当前会话的工作区就是主目录，没有独立副本')
    const host = sshConnectionPool.getConnectedManager(target)
    if (!host) return failure('ssh_not_connected', 'SSH 未连接')
    // A goal's plan has a conversation of its own, but works in the copy of the one that has set it.
    return { ok: true, sessionId, wtPath, branch: branchOf(place), host }
  }

  return {
    async preview(request: OfSession) {
      const copy = await resolveRemoteSessionWorktree(request)
      if (!copy.ok) return copy
      try {
        const preview = await previewRemoteWorktree(copy.host, copy)
        return { ...preview, branch: preview.branch || copy.branch, sessionId: copy.sessionId }
      } catch (error) {
        return failure('preview_failed', messageOf(error))
      }
    },

    async apply(request: ApplyCopy) {
      const copy = await resolveRemoteSessionWorktree(request)
      if (!copy.ok) return copy
      const { sessionId, host } = copy
      try {
        const now = request.files && (await previewRemoteWorktree(host, copy))
        if (now?.ok && !sameFiles(request.files!, now.files))
          return failure('changed_since_seen', '副本里的文件刚刚又有变化，没有应用：请等任务结束，核对后再应用')
        const answer = await applyRemoteWorktree(host, { ...copy, message: `zolvar: 会话产出（${sessionId}）` })
        if (answer.commit) gateway.turnUndo.noteUserCommit('ssh', copy.wtPath)
        if (answer.ok) gateway.turnUndo.noteUserCommit('ssh', answer.repoPath)
        return { ...answer, sessionId }
      } catch (error) {
        return failure('apply_failed', messageOf(error))
      }
    },
  }
}
