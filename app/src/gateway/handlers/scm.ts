// The source control pane's methods. Each works on the repository of its own call, here or on an SSH host.

import { codedError } from '../../foundation/base/coded-error.ts'
import { normalizeRemotePath, sshTargetKey } from '../../foundation/workspace/target.ts'
import { createGitTarget, type GitTarget } from '../../services/git/git-target.ts'
import {
  type CommitParams,
  type DiscardEntry,
  getScmFileDiff,
  getScmStatus,
  readContentMark,
  scmCommit,
  scmDiscard,
  scmStage,
  scmUnstage,
} from '../../services/git/scm.ts'
import { getScmCommitDiff, getScmCommitFiles, getScmLog } from '../../services/git/scm-log.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/**
 * Runs source control requests against the repository that holds the call's workspace, on this
 * machine or on an SSH host. Each handler first passes the read or write gate, then a git target
 * is built for the workspace and moved to the repository's top folder, and the git service does
 * the work there. Most handlers take this path through `withGit`, which looks the top up on every
 * call. `scm.status` has its own path, because it remembers the tops of host repositories for 60
 * seconds in the shared map `tops`.
 */
const TOP_KNOWN_MS = 60_000

export function createScmHandlers({
  assertFsReadEnabled,
  assertFsWriteEnabled,
  resolveCallWorkspaceTarget,
  isSshConnectedForCall,
  requireSshForCall,
  turnUndo,
}: RpcHandlerDeps) {
  /** The tops of repositories on hosts, by workspace. */
  const tops = new Map<string, { top: string; until: number }>()

  // Null stands for two cases, no workspace or an SSH workspace without a connection, and
  // `requireGitTarget` turns both into the same coded error.
  function resolveGitTarget(): GitTarget | null {
    const workspace = resolveCallWorkspaceTarget()
    if (!workspace) return null
    if (workspace.kind !== 'ssh') return createGitTarget({ root: workspace.path })
    // Asked before `requireSshForCall`, so that a lost connection ends as null here and gets the
    // pane's own error.
    if (!isSshConnectedForCall()) return null
    const ssh = requireSshForCall()
    return createGitTarget({
      kind: 'ssh',
      root: normalizeRemotePath(workspace.remotePath),
      sshExec: (command, cwd, timeoutMs) => ssh.exec(command, cwd, timeoutMs),
    })
  }

  function requireGitTarget(): GitTarget {
    const target = resolveGitTarget()
    if (!target) throw codedError('SCM_NO_WORKSPACE', '当前工作区不可用：未选择工作区，或 SSH 未连接')
    return target
  }

  /** The workspace may be a folder inside the repository, and a commit takes what is staged anywhere in it. */
  async function findTop(target: GitTarget): Promise<string | null> {
    const { ok, stdout } = await target.run(['rev-parse', '--show-toplevel'])
    // Takes off just the line end that git prints. A full trim would also cut spaces that belong
    // to the folder's name. A failed command, as in a folder outside any repository, gives null.
    return ok ? stdout.replace(/\r?\n$/, '') : null
  }

  // Without a top the operation still runs, at the workspace folder itself, and its own git
  // commands decide the answer.
  async function withGit<T>(operate: (target: GitTarget) => Promise<T>): Promise<T> {
    const target = requireGitTarget()
    const top = await findTop(target)
    return operate(top ? target.atRoot(top) : target)
  }

  /** The pane asks often, and on a host each question is a round trip. */
  async function status() {
    const target = requireGitTarget()
    // The key joins the workspace's target key with the root, so a change of either leads to
    // another entry.
    const place = `${sshTargetKey(resolveCallWorkspaceTarget())}|${target.root}`
    // Only SSH targets use a remembered top; a local one is looked up each time.
    const known = target.kind === 'ssh' && tops.get(place)
    // A top stored at 0 ms is used up to 59,999 ms and looked up again from 60,000 ms. A hit
    // doesn't extend the time.
    if (known && Date.now() < known.until) {
      // The repository may have moved since its top was stored. A rejected status therefore
      // becomes null and falls through to a fresh lookup, whose own failure does reach the caller.
      const answer = await getScmStatus(target.atRoot(known.top), { isTop: true }).catch(() => null)
      if (answer) return answer
    }
    const top = await findTop(target)
    if (top) tops.set(place, { top, until: Date.now() + TOP_KNOWN_MS })
    return top ? getScmStatus(target.atRoot(top), { isTop: true }) : getScmStatus(target)
  }

  return {
    async 'scm.status'() {
      assertFsReadEnabled()
      return status()
    },

    async 'scm.file_diff'({ path, group, status, origPath }: Parameters<typeof getScmFileDiff>[1]) {
      assertFsReadEnabled()
      return withGit((target) => getScmFileDiff(target, { path, group, status, origPath }))
    },

    async 'scm.content_mark'({ path }: { path?: string }) {
      assertFsReadEnabled()
      return withGit(async (target) => ({ ok: true as const, mark: await readContentMark(target, path) }))
    },

    async 'scm.stage'({ paths }: { paths?: string[] }) {
      assertFsWriteEnabled()
      return withGit((target) => scmStage(target, paths))
    },

    async 'scm.unstage'({ paths }: { paths?: string[] }) {
      assertFsWriteEnabled()
      return withGit((target) => scmUnstage(target, paths))
    },

    async 'scm.discard'({ entries, deleteUntracked }: { entries?: DiscardEntry[]; deleteUntracked?: boolean }) {
      assertFsWriteEnabled()
      return withGit((target) => scmDiscard(target, { entries, deleteUntracked }))
    },

    async 'scm.commit'({ message, paths, commitMark }: CommitParams) {
      assertFsWriteEnabled()
      // Taken before the commit and from the unmoved target: `turnUndo` is told the workspace
      // folder, which may lie below the repository's top that `withGit` works at.
      const { kind, root } = requireGitTarget()
      const answer = await withGit((target) => scmCommit(target, { message, paths, commitMark }))
      if (answer.ok) turnUndo.noteUserCommit(kind, root)
      return answer
    },

    async 'scm.log'({ limit, skip, resume }: { limit?: number; skip?: number; resume?: string[] }) {
      assertFsReadEnabled()
      return withGit((target) => getScmLog(target, { limit, skip, resume }))
    },

    async 'scm.commit_files'({ sha }: { sha?: string }) {
      assertFsReadEnabled()
      return withGit((target) => getScmCommitFiles(target, { sha }))
    },

    async 'scm.commit_diff'({ sha, path }: { sha?: string; path?: string }) {
      assertFsReadEnabled()
      return withGit((target) => getScmCommitDiff(target, { sha, path }))
    },
  } satisfies RpcHandlers
}
