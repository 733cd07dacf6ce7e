// Gives the room of a run's copies back without losing their work: archived first, removed second.
import { existsSync, lstatSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { WORKTREES_DIR } from '../../../foundation/workspace/own-folder.ts'
import { listProcessHandles } from '../../commands/process-handles.ts'
import { archiveCopy, isInUse, RUNS_PROGRAM, resetCopy, snapshotMessage } from '../agent-copy.ts'
import type { Copy } from '../copy-script.ts'
import { HAS_RESULTS, listResults } from '../ignored-files.ts'
import { AGENT_BRANCH_PREFIX, branchOf, type CopyId, copyFolderOf, idProblem, RESULTS_FOLDER } from '../layout.ts'
import { inRepoQueue, isGitRepo, isRunRoot, listRoleIds, repoAt, runRootOf } from './run-folders.ts'
import { copyAt, listWorktrees, NOT_A_REPOSITORY, removeRoleCopy } from './run-worktrees.ts'

export interface CleanupOptions {
  /** False says that the user has dealt with the output; giving up what is uncommitted needs the next one too. */
  archive?: boolean
  allowDiscardUncommitted?: boolean
  deleteBranches?: boolean
  /** After a stop: copies with results that git ignores stay, for the run finds them there when it goes on. */
  mayGoOn?: boolean
}

export interface BlockedRole {
  roleId: string
  error: string
  pending?: string[]
}

export interface RunCleanup {
  ok: boolean
  /** Role ids. */
  removed: string[]
  archived: { roleId: string; sha: string; branch: string }[]
  blocked: BlockedRole[]
  error?: string
}

export const noCleanup = (error?: string): RunCleanup => ({
  ok: !error,
  ...(error && { error }),
  removed: [],
  archived: [],
  blocked: [],
})

/** Wherever it has gone on to. The table forgets with the end of this program, which a training outlives. */
const wasStartedIn = (copy: CopyId) =>
  listProcessHandles().processes.some(({ cwd }) => `${cwd.replaceAll('\\', '/')}/`.includes(`/${copyFolderOf(copy)}/`))

const hasProgram = async (copy: Copy) => wasStartedIn(copy) || isInUse(copy).catch(() => false)

const resultsRootOf = (repoPath: string, runId: string) => join(repoPath, WORKTREES_DIR, RESULTS_FOLDER, runId)

const folderOf = (copy: Copy) => join(copy.repo.root, copyFolderOf(copy))

/** Links are none: a worker reaches the project's data by them, and moved they would lead nowhere. */
async function resultsIn(copy: Copy): Promise<string[]> {
  const folder = folderOf(copy)
  if (!existsSync(join(folder, '.git'))) return [] // git would tell of the user's own
  const isLink = (path: string) => lstatSync(join(folder, path), { throwIfNoEntry: false })?.isSymbolicLink()
  return (await listResults(repoAt(folder))).filter((path) => !isLink(path))
}

/** What a removal of the copy alone would lose, though git calls it clean. Empty if nothing. */
export async function whyNotRemoved(copy: Copy): Promise<string> {
  if (await hasProgram(copy)) return RUNS_PROGRAM
  const results = await resultsIn(copy)
  return results.length
    ? `${HAS_RESULTS}（cleanup_run 会先把它们移到 ${resultsRootOf(copy.repo.root, copy.runId)}）`
    : ''
}

/** Out of a copy that will go. Answers where each of them lies now. */
async function keepResults(copy: Copy): Promise<string[]> {
  const first = join(resultsRootOf(copy.repo.root, copy.runId), copy.roleId)
  let place = first
  for (let n = 2; existsSync(place); n++) place = `${first}-${n}` // of the same role, before a stop
  const kept: string[] = []
  for (const path of await resultsIn(copy)) {
    const to = resolve(place, path)
    await mkdir(dirname(to), { recursive: true })
    await rename(resolve(folderOf(copy), path), to)
    kept.push(to)
  }
  return kept
}

/** At the end of a run, whose answer tells of it. Where a program still runs, they stay: it goes on writing. */
export async function keepRunResults(repoPath: string, runId: string): Promise<string[]> {
  const root = resultsRootOf(repoPath, runId)
  // Of a run that went on after its first changes had been applied.
  const results = (await readdir(root).catch(() => [])).map((role) => join(root, role))
  for (const roleId of listRoleIds(repoPath, runId)) {
    const copy = { repo: repoAt(repoPath), runId, roleId }
    if (await hasProgram(copy)) results.push(folderOf(copy))
    else results.push(...(await keepResults(copy).catch(() => [])))
  }
  return results
}

async function cleanUpRole(copy: Copy, options: CleanupOptions, report: RunCleanup) {
  const { archive = true, allowDiscardUncommitted, deleteBranches, mayGoOn } = options
  const { roleId } = copy
  if (await hasProgram(copy)) {
    // The changes are given up, not what a training is still writing beside them.
    if (allowDiscardUncommitted && !archive) await resetCopy(copy, '')
    return report.blocked.push({ roleId, error: RUNS_PROGRAM })
  }
  let sha: string | undefined
  try {
    if (archive) sha = (await archiveCopy(copy, snapshotMessage(copy)))?.sha
    if (mayGoOn && (await resultsIn(copy)).length) return report.blocked.push({ roleId, error: HAS_RESULTS })
    await keepResults(copy) // also of a training that has ended since the answer spoke of it
  } catch (error) {
    return report.blocked.push({ roleId, error: `归档失败，已保留: ${messageOf(error)}` })
  }
  if (sha) report.archived.push({ roleId, sha, branch: branchOf(copy) })
  // The branch is now all that is left of the uncommitted work.
  const deleteBranch = deleteBranches && (allowDiscardUncommitted || !sha)
  const removal = await removeRoleCopy(copy, { allowDiscardUncommitted, deleteBranch }).catch((error) => ({
    ok: false as const,
    error: messageOf(error),
  }))
  if (removal.ok) return report.removed.push(roleId)
  return report.blocked.push({
    roleId,
    error: removal.error,
    ...('pending' in removal && { pending: removal.pending }),
  })
}

/** For whoever has the repository's turn already. */
export async function cleanUpRun(repoPath: string, runId: string, options: CleanupOptions): Promise<RunCleanup> {
  const report = noCleanup()
  if (!isRunRoot(repoPath, runId)) return report
  const repo = repoAt(repoPath)
  for (const roleId of listRoleIds(repoPath, runId)) await cleanUpRole({ repo, runId, roleId }, options, report)
  if (report.blocked.length) return { ...report, ok: false, error: `有 ${report.blocked.length} 个 worktree 未被清理` }
  await rm(runRootOf(repoPath, runId), { recursive: true, force: true })
  return report
}

/** A role that can't be archived stays, and with it the run's folder. */
export async function cleanupRunWorktrees(repoPath: string, givenRunId?: string | null, options: CleanupOptions = {}) {
  const runId = givenRunId?.trim() ?? ''
  const problem = runId ? idProblem(runId) : '缺少 runId'
  return problem ? noCleanup(problem) : inRepoQueue(repoPath, () => cleanUpRun(repoPath, runId, options))
}

/** Git keeps a branch for a copy that somebody has deleted by hand. The user's own worktrees may be on a disk that is away. */
export async function forgetMissingCopies(repoPath: string) {
  for (const { path } of (await listWorktrees(repoPath)).worktrees)
    if (copyAt(repoPath, path) && !existsSync(path))
      await repoAt(repoPath).run(['worktree', 'remove', '--force', '--force', '--', path])
}

export interface PruneOptions {
  /** The newest so many stay whatever their state. */
  keep?: unknown
  deleteUnmerged?: boolean
}

export interface BranchPrune {
  ok: boolean
  deleted: string[]
  kept: string[]
  error?: string
}

export const countOf = (value: unknown) => Math.max(0, Number(value) || 0)

/** For whoever has the repository's turn already. */
export async function pruneBranches(repoPath: string, { keep, deleteUnmerged }: PruneOptions): Promise<BranchPrune> {
  const report: BranchPrune = { ok: true, deleted: [], kept: [] }
  if (!(await isGitRepo(repoPath))) return { ...report, ok: false, error: NOT_A_REPOSITORY }
  const repo = repoAt(repoPath)
  const list = ['for-each-ref', '--sort=-committerdate', '--format=%(refname:lstrip=2)']
  const pattern = `refs/heads/${AGENT_BRANCH_PREFIX}*`
  const branches = (await repo.textOrThrow([...list, pattern])).split('\n').filter(Boolean)
  if (!branches.length) return report
  const merged = new Set((await repo.textOrEmpty([...list, '--merged=HEAD', pattern])).split('\n'))
  for (const [index, branch] of branches.entries()) {
    const mayGo = index >= countOf(keep) && (deleteUnmerged || merged.has(branch))
    // Git refuses a branch on which a worktree stands.
    const isGone = mayGo && (await repo.run(['branch', '-D', branch])).ok
    report[isGone ? 'deleted' : 'kept'].push(branch)
  }
  return report
}

/** A branch is the archive of a role's output, so only those go that HEAD contains. */
export const pruneRunBranches = (repoPath: string, options: PruneOptions = {}) =>
  inRepoQueue(repoPath, () => pruneBranches(repoPath, options))
