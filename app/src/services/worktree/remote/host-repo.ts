// A repository on an SSH host, as the operations on its copies reach it.

import { posix } from 'node:path'
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { WORKTREES_DIR } from '../../../foundation/workspace/own-folder.ts'
import { normalizeRemotePath, stripWorktreeSuffix } from '../../../foundation/workspace/target.ts'
import { createGitTarget } from '../../git/git-target.ts'
import type { SshSession } from '../../ssh/ssh-session-manager.ts'
import { catchUp, type EnsureOutcome, ensureCopy } from '../agent-copy.ts'
import { askRepo, type Copy } from '../copy-script.ts'
import { type CopyId, copyFolderOf, idProblem, locateCopy, USED_NOTE } from '../layout.ts'

export type WorktreeHost = Pick<SshSession, 'exec'>

const LIST_TIMEOUT_MS = 30_000

/** Of a copy's path its repository; a repository's path comes back as it is. */
export const repoRemotePathOf = (remotePath: string) => stripWorktreeSuffix(normalizeRemotePath(remotePath)) || '/'

export const hostRepo = (host: WorktreeHost, repoPath: string) =>
  createGitTarget({
    kind: 'ssh',
    root: normalizeRemotePath(repoPath),
    sshExec: (command, cwd, timeoutMs) => host.exec(command, cwd, timeoutMs),
  })

export const hostCopyPath = (repoPath: string, id: CopyId) =>
  posix.join(normalizeRemotePath(repoPath), copyFolderOf(id))

/** Null for a path that is no copy's. */
export function hostCopyAt(host: WorktreeHost, wtPath: string): Copy | null {
  const place = locateCopy(normalizeRemotePath(wtPath))
  return place && { ...place, repo: hostRepo(host, place.repoPath) }
}

/** The last lines of git's complaint, behind a colon. */
export function withDetail(text: string, detail: string): string {
  const tail = detail.trim().split('\n').slice(-3).join(' / ')
  return tail ? `${text}：${tail}` : text
}

const inOrder = createKeyedQueue()

/** In turn: a second caller would take a copy that is just being made for one that was cut off, and remove it. */
export const ensureHostCopy = (copy: Copy, baseRef = 'HEAD'): Promise<EnsureOutcome> =>
  inOrder(hostCopyPath(copy.repo.root, copy), () => ensureNow(copy, baseRef))

/** In turn as well: the next turn begins on whole files. */
export const catchUpHostCopy = (copy: Copy) => inOrder(hostCopyPath(copy.repo.root, copy), () => catchUp(copy))

/** A folder that is not there is no repository; a host that does not answer is a failure. */
async function ensureNow(copy: Copy, baseRef: string): Promise<EnsureOutcome> {
  try {
    return await ensureCopy(copy, baseRef)
  } catch (error) {
    const { ok, code, stderr } = await copy.repo.run(['rev-parse', '--git-dir'])
    if (ok || code === null) throw error
    return { ok: false, reason: 'WT_NOT_GIT', detail: stderr }
  }
}

// A repository may bring a link of that name along, and what that leads to is not ours to remove.
const FOLDERS = `
  quietly git rev-parse --git-dir || answer WT_NOT_GIT
  say listed
  [ ! -h .zolvar ] && [ ! -h ${WORKTREES_DIR} ] && [ ! -h "$1" ] && quietly cd "$1" || exit 0
  ls -1 $2 | while IFS= read -r name; do if [ -d "$name" ] && [ ! -h "$name" ]; then say "$name"; fi; done`

/** Null outside a repository. */
export async function listHostFolders(repo: Copy['repo'], folder: string, order: 'by-name' | 'newest-first') {
  const args = [folder, order === 'newest-first' ? '-t' : '']
  const [outcome, ...names] = await askRepo(repo, FOLDERS, args, { timeoutMs: LIST_TIMEOUT_MS })
  return outcome === 'listed' ? names.filter((name) => !idProblem(name)) : null
}

// A copy of an earlier version has no note: for us its last use is now. One that its owner has closed to us is his.
const IDLE = `
  days=$1
  shift
  for run; do
    note=${WORKTREES_DIR}/$run/${USED_NOTE}
    [ -e "$note" ] || quietly touch "$note" || continue
    [ "$(find "$note" -mtime "-$days")" ] || say "$run"
  done`

/** Those of the runs' and sessions' folders that no computer has used for so long. */
export const listIdle = async (repo: Copy['repo'], names: readonly string[], days: number) =>
  names.length ? askRepo(repo, IDLE, [String(days), ...names], { timeoutMs: LIST_TIMEOUT_MS }) : []
