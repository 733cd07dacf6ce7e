// The worktree of one role of a run on this machine, so that workers who run side by side never write the main checkout.
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { readGitStatus } from '../../git/git-status.ts'
import { ensureCopy, fillCopy, pendingRefusal, type RemoveOptions, removeCopy, startOver } from '../agent-copy.ts'
import type { Copy } from '../copy-script.ts'
import { branchOf, copyFolderOf, idProblem, locateCopy } from '../layout.ts'
import {
  inRepoQueue,
  isGitRepo,
  makeCopyInTurn,
  markIfHeld,
  readRunBases,
  realPathOf,
  recordRunBase,
  repoAt,
} from './run-folders.ts'

/**
 * Also ends longer messages, so it has to read on after a word such as `worktree`.
 */
export const NOT_A_REPOSITORY = '不是 git 仓库'

export interface WorktreeEntry {
  path: string
  /** The full name of the ref. */
  branch: string | null
  head: string | null
}

/**
 * Outside a repository the list is still there, but empty, so a caller can read `worktrees`
 * without looking at `ok`.
 */
export async function listWorktrees(repoPath: string) {
  const worktrees: WorktreeEntry[] = []
  if (!(await isGitRepo(repoPath))) return { ok: false as const, error: NOT_A_REPOSITORY, worktrees }
  // In git's porcelain form a blank line parts one worktree from the next, and each attribute has
  // a line of its own.
  for (const entry of (await repoAt(repoPath).textOrThrow(['worktree', 'list', '--porcelain'])).split('\n\n')) {
    // The `m` flag lets `^` and `$` match at each line of the entry. From `branch refs/heads/x`
    // comes `refs/heads/x`; a detached worktree has no such line and gets null.
    const field = (name: string) => new RegExp(`^${name} (.*)$`, 'm').exec(entry)?.[1] ?? null
    worktrees.push({ path: field('worktree') ?? '', branch: field('branch'), head: field('HEAD') })
  }
  return { ok: true as const, worktrees }
}

export interface CreateOptions {
  runId?: string
  roleId?: string
  baseRef?: string
}

/**
 * `skipped` is the answer for a folder that is not the top of a repository. Other failures are
 * thrown.
 */
export type CreatedWorktree =
  | { ok: true; path: string; branch: string; baseSha: string; reused: boolean }
  | { ok: false; error: string; skipped: true }

const skipped = (error: string): CreatedWorktree => ({ ok: false, error, skipped: true })

async function registerCopy(repoPath: string, copy: Copy, baseRef: string | undefined): Promise<CreatedWorktree> {
  // Asks for `.git` in the folder itself, so a subfolder of a repository is refused too, with a
  // message that says so.
  if (!(await copy.repo.pathExists('.git')))
    return skipped(`工作空间不是 git 仓库${(await isGitRepo(repoPath)) ? '的顶层目录' : ''}，无法创建 worktree`)

  markIfHeld(repoPath, copy.runId)
  const ensureAt = (ref: string) => ensureCopy(copy, ref, { empty: true })
  let made = await ensureAt(baseRef || 'HEAD')
  // A base that can't be resolved gives way to HEAD, but only if the caller named one. If HEAD
  // fails as well, there is no commit to start from.
  if (!made.ok && made.reason === 'WT_BAD_BASE' && baseRef) made = await ensureAt('HEAD')
  if (!made.ok) throw new Error(made.reason === 'WT_BAD_BASE' ? '仓库还没有任何提交' : made.detail || made.reason)

  const branch = branchOf(copy)
  const recorded = readRunBases(repoPath, copy.runId)[copy.roleId]
  // A reused copy keeps its recorded base, since its work is measured from there; for a new one
  // the record may stem from an earlier copy. With a1 recorded and b2 reported, reuse keeps a1 and
  // writes nothing, while a new copy takes b2 and records it.
  const known = made.reused ? recorded || made.baseSha : made.baseSha || recorded
  // The last resort is where the branch left the main checkout's HEAD. If that is empty too,
  // nothing is recorded and the caller gets an empty `baseSha`.
  const baseSha = known || (await copy.repo.textOrEmpty(['merge-base', 'HEAD', `refs/heads/${branch}`]))
  if (baseSha && baseSha !== recorded) recordRunBase(repoPath, copy, baseSha)
  return { ok: true, path: resolve(repoPath, copyFolderOf(copy)), branch, baseSha, reused: made.reused }
}

/** May be repeated: a copy that is there is reused as it stands, and one that was archived comes back with its work. */
export async function createAgentWorktree(repoPath: string, options: CreateOptions): Promise<CreatedWorktree> {
  // A blank role falls back to `A`, but a blank run id is refused below.
  const copy = { repo: repoAt(repoPath), runId: options.runId?.trim() ?? '', roleId: options.roleId?.trim() || 'A' }
  const problem = copy.runId ? idProblem(copy.runId, copy.roleId) : '缺少 runId'
  if (problem) throw new Error(problem)
  const register = () => registerCopy(repoPath, copy, options.baseRef)
  return makeCopyInTurn(repoPath, copy, register, async (made) => {
    // Only a new copy is filled; a reused or skipped one passes through unchanged.
    if (made.ok && !made.reused) await fillCopy(copy)
    return made
  })
}

/** Null for a path that is no copy of this repository. */
export function copyAt(repoPath: string, wtPath: string): Copy | null {
  const place = locateCopy(resolve(repoPath, wtPath))
  // Real paths are compared, so a repository reached through a link still matches, while a copy of
  // another repository gives null.
  return place && realPathOf(place.repoPath) === realPathOf(repoPath) ? { ...place, repo: repoAt(repoPath) } : null
}

export type ResetWorktree = { ok: true; resetTo: string } | { ok: true; skipped: true } | { ok: false; error: string }

/** Before a retry. */
export async function resetAgentWorktree(
  repoPath: string,
  wtPath: string,
  baseSha?: string | null,
): Promise<ResetWorktree> {
  // A folder that is gone has nothing to reset, which counts as success.
  if (!existsSync(resolve(repoPath, wtPath))) return { ok: true, skipped: true }
  const copy = copyAt(repoPath, wtPath)
  const resetTo = baseSha?.trim() || 'HEAD'
  try {
    // A path that is no copy never reaches `startOver`, and gets the same error as any outcome
    // other than `reset`.
    const isReset = copy && (await startOver(copy, resetTo)) === 'reset'
    return isReset ? { ok: true, resetTo } : { ok: false, error: `worktree ${NOT_A_REPOSITORY}` }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

export type RemovedWorktree =
  | { ok: true; skipped: true }
  | { ok: true; removed: true; branch: string | null; discarded: number }
  | { ok: false; removed: false; needsCommit: true; branch: string | null; error: string; pending: string[] }
  | { ok: false; error: string }

function refusedRemoval(branch: string | null, pending: readonly { path: string }[]): RemovedWorktree {
  const paths = pending.map(({ path }) => path)
  return { ok: false, removed: false, needsCommit: true, branch, error: pendingRefusal(paths.length), pending: paths }
}

export async function removeRoleCopy(copy: Copy, options: RemoveOptions): Promise<RemovedWorktree> {
  // `pending` serves both ways: counted as discarded after a removal, listed by path after a
  // refusal.
  const { removed, pending } = await removeCopy(copy, options)
  const branch = branchOf(copy)
  return removed ? { ok: true, removed, branch, discarded: pending.length } : refusedRemoval(branch, pending)
}

/** One that the user has made: it goes only when nothing is lost with it, and git has the last word. */
async function removeOtherWorktree(repoPath: string, path: string): Promise<RemovedWorktree> {
  const worktree = repoAt(path)
  // Without its `.git`, git would search the folders above and report on another repository. The
  // status is then null, both checks below are passed over, and git decides.
  const status = (await worktree.pathExists('.git')) ? await readGitStatus(worktree, { untrackedMode: 'normal' }) : null
  const branch = status && !status.detached ? status.branch : null
  if (status?.entries.length) return refusedRemoval(branch, status.entries)
  // On a detached HEAD, one ref that contains the commit is enough. With none, removal would leave
  // the commits unreachable.
  if (status?.detached && !(await worktree.textOrThrow(['for-each-ref', '--count=1', '--contains', 'HEAD'])))
    return { ok: false, error: 'worktree 里有不在任何分支上的提交，已阻止删除以免丢失产出' }
  // Without `--force`, git itself refuses a worktree with modified or untracked files.
  await repoAt(repoPath).textOrThrow(['worktree', 'remove', '--', path])
  return { ok: true, removed: true, branch, discarded: 0 }
}

/** Never gives up uncommitted work, and keeps the branch. */
export async function removeAgentWorktree(repoPath: string, wtPath?: string | null): Promise<RemovedWorktree> {
  if (!wtPath) return { ok: true, skipped: true }
  if (!(await isGitRepo(repoPath))) return { ok: false, error: NOT_A_REPOSITORY }
  const copy = copyAt(repoPath, wtPath)
  return inRepoQueue(repoPath, () =>
    copy ? removeRoleCopy(copy, {}) : removeOtherWorktree(repoPath, resolve(repoPath, wtPath)),
  )
}
