// How much room the runs of a repository take, and which of them go unasked: leftovers, and the oldest beyond a limit.
import { existsSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { askRepo } from '../copy-script.ts'
import { isSessionKey, runFolderOf } from '../layout.ts'
import {
  type BlockedRole,
  type BranchPrune,
  type CleanupOptions,
  cleanUpRun,
  countOf,
  forgetMissingCopies,
  noCleanup,
  pruneBranches,
} from './run-cleanup.ts'
import { inRepoQueue, isGitRepo, isRunInUse, listRoleIds, listRunIds, repoAt, runRootOf } from './run-folders.ts'

/**
 * Measures each run's copies on disk and removes runs by two routes. The sweep takes runs in which
 * no live worktree is found, then prunes branches; the policy takes the oldest runs until both
 * limits are met, and ends with a sweep. Both ask the same question about protection and use
 * before removing, and both change things only in the repository's turn. Sizes come from walking
 * the folders, so a large repository makes every listing slow.
 */
const GB = 1024 ** 3

export interface ManagedWorktreeRun {
  runId: string
  path: string
  bytes: number
  mtimeMs: number
  /**
   * The run's bytes are the sum of these, so files lying directly in the run's folder are not
   * counted.
   */
  workers: { roleId: string; path: string; bytes: number; mtimeMs: number }[]
}

/**
 * Both forms carry runs and a total, so a caller may read them before looking at ok.
 */
export type ManagedRuns = { runs: ManagedWorktreeRun[]; totalBytes: number } & (
  | { ok: true; repoPath: string }
  | { ok: false; error: string }
)

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
const bytesOf = (items: readonly { bytes: number }[]) => sum(items.map(({ bytes }) => bytes))
const statOf = (path: string) => lstat(path).catch(() => null) // it has gone meanwhile

/** Regular files only; no link is followed. */
async function getDirectorySizeBytes(root: string): Promise<number> {
  let bytes = 0
  const folders = [root]
  // A stack instead of recursion: folders found on the way are pushed, and the walk ends when none
  // is left. A folder that can't be read counts as empty.
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries) if (entry.isDirectory()) folders.push(join(folder, entry.name))
    const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
    bytes += sum(await Promise.all(files.map(async (file) => (await statOf(file))?.size ?? 0)))
  }
  return bytes
}

async function describeRun(repoPath: string, runId: string): Promise<ManagedWorktreeRun> {
  const root = runRootOf(repoPath, runId)
  const timeOf = async (path: string) => (await statOf(path))?.mtimeMs ?? 0
  const workers = await Promise.all(
    listRoleIds(repoPath, runId).map(async (roleId) => {
      const path = join(root, roleId)
      return { roleId, path, bytes: await getDirectorySizeBytes(path), mtimeMs: await timeOf(path) }
    }),
  )
  // The times are those of the folders themselves, so an edit deep inside a copy need not make its
  // run newer. With the root at 100 and workers at 300 and 200 the run gets 300; without workers
  // it keeps 100.
  const mtimeMs = Math.max(await timeOf(root), ...workers.map((worker) => worker.mtimeMs))
  return { runId, path: root, bytes: bytesOf(workers), mtimeMs, workers }
}

/** What lies on disk, newest first; git is not asked. */
export async function listManagedWorktreeRuns(repoPath: string): Promise<ManagedRuns> {
  if (!existsSync(repoPath)) return { ok: false, error: '未设置工作空间', runs: [], totalBytes: 0 }
  const runs = await Promise.all(listRunIds(repoPath).map((runId) => describeRun(repoPath, runId)))
  return { ok: true, repoPath, runs: runs.sort((a, b) => b.mtimeMs - a.mtimeMs), totalBytes: bytesOf(runs) }
}

const cleanIds = (ids: readonly string[] = []) => ids.map((id) => id.trim()).filter(Boolean)

/** This machine may be the host of somebody's sessions too. */
const mayRemove = (repoPath: string, runId: string, protectedIds: readonly string[]) =>
  !protectedIds.includes(runId) && !isSessionKey(runId) && !isRunInUse(repoPath, runId)

// Each folder is asked itself: git's list names them by their real paths, which are not the workspace's behind a link.
const WITHOUT_LIVE_COPY = `
  for run; do
    for wt in "$run" "$run"/*; do examine; [ $state != live ] || continue 2; done
    say "$run"
  done`

/**
 * If the script fails, no run counts as dead, so the sweep removes none.
 */
async function listDeadRuns(repoPath: string, runIds: string[]): Promise<string[]> {
  if (!runIds.length) return []
  const dead = await askRepo(repoAt(repoPath), WITHOUT_LIVE_COPY, runIds.map(runFolderOf), {}).catch((): string[] => [])
  return runIds.filter((runId) => dead.includes(runFolderOf(runId)))
}

export interface Sweep {
  ok: boolean
  removedRuns: string[]
  freedBytes: number
  pruned: BranchPrune
  error?: string
}

/** Removes runs that have no worktree left, and merged branches. Files that such a run still holds are archived first. */
export function sweepRunArtifacts(repoPath: string, { protectRunIds }: { protectRunIds?: readonly string[] } = {}) {
  return inRepoQueue(repoPath, async (): Promise<Sweep> => {
    const report: Sweep = { ok: true, removedRuns: [], freedBytes: 0, pruned: { ok: true, deleted: [], kept: [] } }
    if (!existsSync(repoPath)) return { ...report, ok: false, error: '工作区不存在' }
    if (!(await isGitRepo(repoPath))) return { ...report, ok: false, error: '工作区不是 git 仓库' }

    const candidates = listRunIds(repoPath).filter((runId) => mayRemove(repoPath, runId, cleanIds(protectRunIds)))
    for (const runId of await listDeadRuns(repoPath, candidates)) {
      // Measured first, for a successful cleanup deletes the folder.
      const bytes = await getDirectorySizeBytes(runRootOf(repoPath, runId))
      // Empty options mean that work is archived and nothing uncommitted is given up. A run that
      // is blocked stays, without making the sweep fail.
      if (!(await tryCleanUp(repoPath, runId, {})).ok) continue
      report.removedRuns.push(runId)
      report.freedBytes += bytes
    }
    try {
      // Before the pruning, since git won't delete a branch that a vanished copy still occupies.
      await forgetMissingCopies(repoPath)
      return { ...report, pruned: await pruneBranches(repoPath, {}) }
    } catch (error) {
      // The runs are gone by now, so the failure is told in pruned alone and the sweep's own ok
      // stays true.
      return { ...report, pruned: { ...report.pruned, ok: false, error: messageOf(error) } }
    }
  })
}

const tryCleanUp = (repoPath: string, runId: string, options: CleanupOptions) =>
  cleanUpRun(repoPath, runId, options).catch((error) => noCleanup(messageOf(error)))

export interface CleanupPolicy extends CleanupOptions {
  /** 0 is no limit. */
  maxRuns?: number
  /**
   * Fractions count: 0.5 is 536870912 bytes. 0 is no limit here too.
   */
  maxSizeGb?: number
  protectedRunIds?: readonly string[]
}

export type PolicyReport = ManagedRuns & {
  removed?: string[]
  blocked?: { runId: string; error?: string; workers: BlockedRole[] }[]
  pruned?: BranchPrune
  swept?: Sweep
  protectedRunIds?: string[]
}

/** Oldest first. Runs that are protected, in use or can't be archived count towards the limits, and stay. */
export async function enforceWorktreeCleanupPolicy(
  repoPath: string,
  policy: CleanupPolicy = {},
): Promise<PolicyReport> {
  const listing = await listManagedWorktreeRuns(repoPath)
  if (!listing.ok) return listing
  // Missing, negative or unreadable values become 0 in countOf, and 0 becomes infinity, which no
  // run can exceed.
  const maxRuns = countOf(policy.maxRuns) || Number.POSITIVE_INFINITY
  const maxBytes = countOf(policy.maxSizeGb) * GB || Number.POSITIVE_INFINITY
  const protectedRunIds = cleanIds(policy.protectedRunIds)
  const removed: string[] = []
  const blocked: PolicyReport['blocked'] = []

  // A reversed copy, because the listing itself may be returned below and must stay newest first.
  for (const { runId } of listing.runs.toReversed()) {
    // Counted anew each round. With five runs and a limit of three, if the oldest goes, the second
    // is blocked and the third goes, three are left and the loop ends before the fourth.
    const left = listing.runs.filter((run) => !removed.includes(run.runId))
    if (left.length <= maxRuns && bytesOf(left) <= maxBytes) break
    // A turn for each run, so other work can come in between; that is why protection and use are
    // asked inside it. Null marks a run passed over, which is reported neither as removed nor as
    // blocked.
    const cleanup = await inRepoQueue(repoPath, async () =>
      mayRemove(repoPath, runId, protectedRunIds) ? tryCleanUp(repoPath, runId, policy) : null,
    )
    if (cleanup?.ok) removed.push(runId)
    else if (cleanup) blocked.push({ runId, error: cleanup.error, workers: cleanup.blocked })
  }
  // Outside the turns above, as the sweep takes its own. It runs even when no limit was exceeded.
  const swept = await sweepRunArtifacts(repoPath, { protectRunIds: protectedRunIds })
  // Walking the disk again is spared when nothing was removed.
  const now = removed.length || swept.removedRuns.length ? await listManagedWorktreeRuns(repoPath) : listing
  return { ...now, removed, blocked, pruned: swept.pruned, swept, protectedRunIds }
}
