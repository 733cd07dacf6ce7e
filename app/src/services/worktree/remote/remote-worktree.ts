// The copy in which a session works on an SSH host, so that sessions never write into each other's files.
import { WORKTREES_DIR } from '../../../foundation/workspace/own-folder.ts'
import { type EnsureFailure, isInUse, keepInProject, removeCopy } from '../agent-copy.ts'
import { branchOf, isSessionKey, remoteWorktreeKey, SESSION_ROLE } from '../layout.ts'
import { keepsOnlyResults } from './copy-results.ts'
import {
  catchUpHostCopy,
  ensureHostCopy,
  hostCopyAt,
  hostCopyPath,
  hostRepo,
  listHostFolders,
  listIdle,
  type WorktreeHost,
  withDetail,
} from './host-repo.ts'

const ENSURE_HINTS: Record<EnsureFailure, string> = {
  WT_NOT_GIT: '远端工作目录不是 git 仓库，无法创建 worktree',
  WT_NOT_TOP: '远端工作目录不是 git 仓库的顶层目录，无法创建 worktree',
  WT_BAD_BASE: '基线提交解析不出来（仓库可能还没有任何提交）',
  WT_ADD_FAILED: 'git worktree add 失败',
  WT_IN_PROJECT: '会话一开始就在项目目录里工作，继续留在那里',
  WT_UNKNOWN: '远端 worktree 脚本无输出',
}

const copyIdOf = (sessionId: string) => ({ runId: remoteWorktreeKey(sessionId), roleId: SESSION_ROLE })

/** Empty without a session. */
export const remoteWorktreePath = (repoPath: string, sessionId: string) =>
  sessionId.trim() && hostCopyPath(repoPath, copyIdOf(sessionId))

export const remoteWorktreeBranch = (sessionId: string) => sessionId.trim() && branchOf(copyIdOf(sessionId))

export type SessionCopy =
  { ok: true; path: string; reused: boolean } | { ok: false; reason?: EnsureFailure; error: string }

/** After a prune the copy comes back with the commits of its branch. */
export async function ensureRemoteWorktree(
  host: WorktreeHost,
  { repoPath, sessionId }: { repoPath: string; sessionId: string },
): Promise<SessionCopy> {
  const path = remoteWorktreePath(repoPath, sessionId)
  if (!path) return { ok: false, error: '缺少 sessionId' }
  const made = await ensureHostCopy({ repo: hostRepo(host, repoPath), ...copyIdOf(sessionId) })
  if (made.ok) return { ok: true, path, reused: made.reused }
  return { ok: false, reason: made.reason, error: withDetail(ENSURE_HINTS[made.reason], made.detail) }
}

/**
 * When a turn begins in a session's copy: what the user has committed since, or applied from other sessions, would be
 * missing in it, and the agent would say that there is no such thing. With a session only if the copy is its own.
 */
export async function catchUpWithProject(host: WorktreeHost, root: string, sessionId?: string) {
  const copy = hostCopyAt(host, root)
  if (!copy || !isSessionKey(copy.runId)) return
  if (sessionId === undefined || copy.runId === remoteWorktreeKey(sessionId)) await catchUpHostCopy(copy)
}

export const keepSessionInProject = (host: WorktreeHost, repoPath: string, sessionId: string) =>
  keepInProject({ repo: hostRepo(host, repoPath), ...copyIdOf(sessionId) })

export interface SessionPrune {
  ok: boolean
  reason: '' | 'WT_NOT_GIT' | 'SESSIONS_UNAVAILABLE' | 'PRUNE_FAILED'
  /** Session keys. */
  pruned: string[]
  keptDirty: string[]
}

export const noSessionPrune = (reason: SessionPrune['reason']): SessionPrune => ({
  ok: !reason,
  reason,
  pruned: [],
  keptDirty: [],
})

/**
 * Removes the copies of all other sessions that no computer has used for so long, unless they hold uncommitted changes
 * or results that are nowhere else, or a server runs there. No branch is deleted.
 */
export async function pruneRemoteWorktrees(
  host: WorktreeHost,
  { repoPath, keepKeys, idleDays }: { repoPath: string; keepKeys: readonly string[]; idleDays: number },
): Promise<SessionPrune> {
  const repo = hostRepo(host, repoPath)
  const folders = await listHostFolders(repo, WORKTREES_DIR, 'by-name')
  const report = noSessionPrune(folders ? '' : 'WT_NOT_GIT')
  const others = folders?.filter((name) => isSessionKey(name) && !keepKeys.includes(name)) ?? []
  for (const key of await listIdle(repo, others, idleDays)) {
    const copy = { repo, runId: key, roleId: SESSION_ROLE }
    const isKept = (await isInUse(copy).catch(() => true)) || (await keepsOnlyResults(host, copy).catch(() => true))
    const removal = isKept ? null : await removeCopy(copy).catch(() => null)
    report[removal?.removed ? 'pruned' : 'keptDirty'].push(key)
  }
  return report
}
