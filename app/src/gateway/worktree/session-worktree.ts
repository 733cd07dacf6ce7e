// Moves a session on an SSH host into a copy of its own, and gives back the room of sessions that nobody uses any more.
import { DAY_MS } from '../../foundation/base/durations.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { buildSshUri, normalizeRemotePath, type SshTarget } from '../../foundation/workspace/target.ts'
import { remoteWorktreeKey } from '../../services/worktree/layout.ts'
import { repoRemotePathOf, type WorktreeHost } from '../../services/worktree/remote/host-repo.ts'
import {
  ensureRemoteWorktree,
  noSessionPrune,
  pruneRemoteWorktrees,
  remoteWorktreePath,
  type SessionPrune,
} from '../../services/worktree/remote/remote-worktree.ts'
import type { GatewayCaller } from '../methods.ts'
import { bindSessionWorkspace } from '../session-workspace-bind.ts'

const SESSION_WORKTREE_KEEP_DAYS = 7
const SESSIONS_QUERY_LIMIT = 100

export const isWorktreeOf = (sessionId: string, { remotePath }: SshTarget) =>
  normalizeRemotePath(remotePath) === remoteWorktreePath(repoRemotePathOf(remotePath), sessionId)

export interface SessionOnHost {
  gateway: GatewayCaller
  ssh: WorktreeHost
  sessionId: string
  listLeasedSessionIds?: () => readonly string[]
  log: (line: string) => void
}

/**
 * Answers where the session works from now on: where no copy can be made, in the workspace that it has. Null when the
 * host did not say.
 */
export async function ensureSessionWorktree(session: SessionOnHost & { target: SshTarget }): Promise<SshTarget | null> {
  const { gateway, ssh, target, log } = session
  const sessionId = session.sessionId.trim()
  if (!sessionId) return target
  const repoPath = repoRemotePathOf(target.remotePath)
  const copy = await ensureRemoteWorktree(ssh, { repoPath, sessionId }).catch((error) =>
    log(`session worktree: ${messageOf(error)}`),
  )
  if (!copy) return null
  if (!copy.ok) {
    log(`session worktree: ${copy.reason === 'WT_NOT_GIT' ? `${repoPath} 不是 git 仓库，沿用原目录` : copy.error}`)
    return target
  }

  const effective = { ...target, remotePath: copy.path }
  if (!copy.reused) void pruneStaleSessionWorktrees({ ...session, repoPath })
  if (normalizeRemotePath(target.remotePath) === copy.path) return effective
  await bindSessionWorkspace(gateway, sessionId, buildSshUri(effective)).catch((error) =>
    log(`session worktree 持久化失败: ${messageOf(error)}`),
  )
  log(`session worktree: ${copy.reused ? '复用' : '新建'} ${copy.path}`)
  return effective
}

/** Null when the table can't be read, which must not make every session look stale. */
async function listRecentSessions(gateway: GatewayCaller) {
  const list = (archived: boolean) =>
    gateway.invokeRpc('memory.sessions_list', { limit: SESSIONS_QUERY_LIMIT, archived })
  const both = await Promise.all([list(false), list(true)]).catch(() => null)
  return both?.every(Array.isArray) ? both.flat() : null
}

/** By the sessions of this computer. What others have used lately stays as well. */
export function sessionKeysToKeep(
  sessions: readonly { id: string; updatedAt: number }[],
  idsInUse: readonly string[],
  nowMs = Date.now(),
): string[] {
  const recent = sessions.filter(({ updatedAt }) => updatedAt >= nowMs - SESSION_WORKTREE_KEEP_DAYS * DAY_MS)
  const keys = [...idsInUse, ...recent.map(({ id }) => id)].map(remoteWorktreeKey)
  return [...new Set(keys)].filter(Boolean).sort()
}

async function pruneStaleSessionWorktrees(session: SessionOnHost & { repoPath: string }): Promise<SessionPrune> {
  const { gateway, ssh, repoPath, sessionId, listLeasedSessionIds, log } = session
  try {
    const sessions = await listRecentSessions(gateway)
    if (!sessions) {
      log('session worktree: 回收跳过（拿不到会话表，宁可不删）')
      return noSessionPrune('SESSIONS_UNAVAILABLE')
    }
    const keepKeys = sessionKeysToKeep(sessions, [sessionId, ...(listLeasedSessionIds?.() ?? [])])
    const result = await pruneRemoteWorktrees(ssh, { repoPath, keepKeys, idleDays: SESSION_WORKTREE_KEEP_DAYS })
    const { ok, reason, pruned, keptDirty } = result
    if (!ok) log(`session worktree: 回收跳过（${reason}）`)
    if (pruned.length) log(`session worktree: 回收 ${pruned.length} 份过期 worktree（${pruned.join(', ')}）`)
    if (keptDirty.length) log(`session worktree: ${keptDirty.length} 份有未提交改动，保留（${keptDirty.join(', ')}）`)
    return result
  } catch (error) {
    log(`session worktree 回收失败: ${messageOf(error)}`)
    return noSessionPrune('PRUNE_FAILED')
  }
}
