// The copies of a run's roles on an SSH host. Their work reaches the user by a merge into the session's copy.

import { posix } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { WORKTREES_DIR } from '../../../foundation/workspace/own-folder.ts'
import { archiveCopy, isInUse, pendingRefusal, RUNS_PROGRAM, removeCopy, startOver } from '../agent-copy.ts'
import { askCopy, type Copy } from '../copy-script.ts'
import { HAS_RESULTS, listResults } from '../ignored-files.ts'
import { branchOf, idProblem, isSessionKey, runFolderOf } from '../layout.ts'
import { listRunChanges, previewOf, type RunPreview, refusedPreview } from '../run-changes.ts'
import { holdsResults, keepsOnlyResults, moveResults } from './copy-results.ts'
import {
  ensureHostCopy,
  hostCopyAt,
  hostCopyPath,
  hostRepo,
  listHostFolders,
  listIdle,
  type WorktreeHost,
  withDetail,
} from './host-repo.ts'
import { mergeBranchInto } from './merge-branch.ts'

export interface RemoteRun {
  repoPath: string
  runId: string
}

export type Outcome<Fields = object> = ({ ok: true } & Fields) | { ok: false; error: string }

const FORK_POINT = 'find_base; say "$base"'
const COPY_MISSING = '副本目录不存在（可能已被回收）'

const failure = (error: string) => ({ ok: false as const, error })
const tailOf = (error: unknown) => messageOf(error).trim().slice(-200) || '未知原因'
const planMessage = ({ runId, roleId }: Copy) => `zolvar: plan ${runId} · ${roleId}`

export async function ensureRunWorktree(
  host: WorktreeHost,
  { repoPath, baseRef, ...ids }: RemoteRun & { roleId: string; baseRef?: string },
): Promise<Outcome<{ path: string; branch: string; baseSha: string; reused: boolean }>> {
  const copy = { repo: hostRepo(host, repoPath), runId: ids.runId.trim(), roleId: ids.roleId.trim() }
  const problem = copy.runId && copy.roleId ? idProblem(copy.runId, copy.roleId) : '缺少 runId / roleId'
  if (problem) return failure(problem)
  const made = await ensureHostCopy(copy, baseRef || 'HEAD')
  if (!made.ok) return failure(withDetail(`远端副本创建失败（${made.reason}）`, made.detail))
  // A resumed copy stands on its archived attempt, which a retry must give up too.
  const [baseSha = ''] = made.baseSha ? [made.baseSha] : await askCopy(copy, FORK_POINT, [], {})
  return { ...made, baseSha, path: hostCopyPath(repoPath, copy), branch: branchOf(copy) }
}

/** Without a base, to the copy's own HEAD. */
export async function resetRunWorktree(
  host: WorktreeHost,
  { wtPath, baseSha }: { wtPath: string; baseSha?: string | null },
): Promise<Outcome> {
  const copy = hostCopyAt(host, wtPath)
  if (!copy) return failure('缺少副本路径')
  try {
    const outcome = await startOver(copy, baseSha?.trim() || 'HEAD')
    return outcome === 'reset'
      ? { ok: true }
      : failure(outcome === 'missing' ? COPY_MISSING : '副本重置失败：不是 git 工作树')
  } catch (error) {
    return failure(`副本重置失败：${tailOf(error)}`)
  }
}

export async function previewRunWorktreeChanges(host: WorktreeHost, run: RemoteRun): Promise<RunPreview> {
  const runId = run.runId.trim()
  const problem = runId ? idProblem(runId) : '缺少 repoPath / runId'
  if (problem) return refusedPreview(problem)
  try {
    return previewOf(runId, await listRunChanges(hostRepo(host, run.repoPath), runId))
  } catch (error) {
    return refusedPreview(`远端变更预览失败：${tailOf(error)}`)
  }
}

async function listRunCopies(host: WorktreeHost, { repoPath, runId }: RemoteRun): Promise<Copy[]> {
  const repo = hostRepo(host, repoPath)
  const roleIds = idProblem(runId) ? [] : await listHostFolders(repo, runFolderOf(runId), 'by-name')
  return (roleIds ?? []).map((roleId) => ({ repo, runId, roleId }))
}

async function removeRunWorktree(copy: Copy, { deleteBranch }: { deleteBranch: boolean }): Promise<Outcome> {
  try {
    const { removed, pending } = await removeCopy(copy, { deleteBranch })
    return removed ? { ok: true } : failure(`删除副本失败：${pendingRefusal(pending.length)}`)
  } catch (error) {
    return failure(`删除副本失败：${tailOf(error)}`)
  }
}

/** The branch stays. So does a copy that can't be archived, in which a program runs, or with results that are nowhere else. */
async function archiveAndRemove(
  host: WorktreeHost,
  copy: Copy,
  why: string,
  mustStay = holdsResults,
): Promise<Outcome> {
  try {
    await archiveCopy(copy, `${planMessage(copy)}（${why}）`)
  } catch (error) {
    return failure(withDetail('副本内提交失败（归档失败，已保留副本）', messageOf(error)))
  }
  if (await isInUse(copy).catch(() => true)) return failure(RUNS_PROGRAM)
  if (await mustStay(host, copy).catch(() => true)) return failure(HAS_RESULTS)
  return removeRunWorktree(copy, { deleteBranch: false })
}

/** For a run that was stopped: under the same id it finds its work on the branches again. */
export async function archiveRunWorktrees(host: WorktreeHost, run: RemoteRun) {
  const copies = await listRunCopies(host, run)
  const errors: { roleId: string; ok: false; error: string }[] = []
  for (const copy of copies) {
    const outcome = await archiveAndRemove(host, copy, '停止时归档，未合并')
    if (!outcome.ok) errors.push({ roleId: copy.roleId, ...outcome })
  }
  return { ok: !errors.length, removed: copies.length - errors.length, errors }
}

type RoleMerge = { ok: true; merged: boolean } | { ok: false; error: string; paths?: string[] }

/** In a folder that has lost its link, git would merge into the main checkout. */
async function isCheckout(host: WorktreeHost, path: string): Promise<boolean> {
  const copy = hostCopyAt(host, path)
  return copy ? (await askCopy(copy, 'say $state', [], {}))[0] === 'live' : hostRepo(host, path).isRepo()
}

async function mergeRunWorktreeInto(host: WorktreeHost, copy: Copy, targetWtPath: string): Promise<RoleMerge> {
  if (!(await isCheckout(host, targetWtPath))) return failure('会话副本目录不存在')
  try {
    if (!(await archiveCopy(copy, planMessage(copy)))) return failure(COPY_MISSING)
  } catch (error) {
    return failure(withDetail('副本内提交失败', messageOf(error)))
  }
  // Between two copies of the agent's nothing reaches the user yet: the hooks are asked when the session's is applied.
  const hooks = !hostCopyAt(host, targetWtPath)
  const outcome = await mergeBranchInto(hostRepo(host, targetWtPath), copy, planMessage(copy), { hooks })
  switch (outcome.kind) {
    case 'merged':
    case 'contained':
      return { ok: true, merged: outcome.kind === 'merged' }
    case 'conflict':
      return { ...failure('这一路的改动与会话副本冲突（已自动 abort，未覆盖任何内容）'), paths: outcome.paths }
    case 'refused':
      return {
        ...failure('并回会话副本被拒（会话副本可能有未提交改动，没产生冲突文件；已自动 abort，未覆盖任何内容）'),
        paths: [],
      }
    case 'busy':
      return failure('会话副本里有尚未完成的合并或变基，未做任何改动')
    case 'stuck':
      return failure(withDetail('合并失败，且会话副本未能恢复原状，请检查', outcome.detail))
  }
}

export interface UnmergedRole {
  roleId: string
  conflict: boolean
  paths: string[]
  wtPath: string
  branch: string
  error: string
}

/**
 * At the end of a run. A role that is merged goes with its branch, unless the run will go on; any other stays for a
 * person to look at. `results` tells where the files lie that git ignores: where a program still runs, in its copy.
 */
export async function mergeRunWorktrees(
  host: WorktreeHost,
  run: RemoteRun & { sessionWtPath: string; willGoOn?: boolean },
) {
  const merged: { roleId: string; merged: boolean }[] = []
  const failed: UnmergedRole[] = []
  const results: string[] = []
  for (const copy of await listRunCopies(host, run)) {
    const { roleId } = copy
    const outcome = await mergeRunWorktreeInto(host, copy, run.sessionWtPath).catch(
      (error): RoleMerge => failure(`合并失败：${tailOf(error)}`),
    )
    if (outcome.ok) {
      merged.push({ roleId, merged: outcome.merged })
      if (run.willGoOn) continue
      if (await isInUse(copy).catch(() => true)) {
        results.push(hostCopyPath(run.repoPath, copy))
        continue
      }
      results.push(...(await moveResults(host, copy, run.sessionWtPath).catch(() => [])))
      if (!(await holdsResults(host, copy))) await removeRunWorktree(copy, { deleteBranch: true })
    } else {
      const place = { wtPath: hostCopyPath(run.repoPath, copy), branch: branchOf(copy) }
      // Whoever merges the branch later gets none of these with it.
      const ignored = await listResults(hostRepo(host, place.wtPath)).catch(() => [])
      results.push(...ignored.map((path) => posix.join(place.wtPath, path)))
      failed.push({
        roleId,
        conflict: Boolean(outcome.paths),
        paths: outcome.paths ?? [],
        ...place,
        error: outcome.error,
      })
    }
  }
  return { ok: !failed.length, merged, failed, results }
}

export interface RunPrune {
  ok: boolean
  /** Newest first. */
  runs: string[]
  removed: string[]
  blocked: string[]
  error?: string
}

/**
 * Keeps the newest `keep` runs beside the protected ones and those that another computer may be at work on. The others
 * are archived; sessions' copies are not looked at.
 */
export async function pruneRunWorktreeRoots(
  host: WorktreeHost,
  {
    repoPath,
    keep,
    protectRunIds = [],
    idleDays = 1,
  }: { repoPath: string; keep: number; protectRunIds?: readonly string[]; idleDays?: number },
): Promise<RunPrune> {
  const repo = hostRepo(host, repoPath)
  const folders = await listHostFolders(repo, WORKTREES_DIR, 'newest-first').catch(() => null)
  const runs = folders?.filter((name) => !isSessionKey(name)) ?? []
  const report: RunPrune = { ok: true, runs, removed: [], blocked: [] }
  if (!folders) return { ...report, ok: false, error: '列出副本目录失败' }

  const stale = runs.filter((runId) => !protectRunIds.includes(runId)).slice(Math.max(0, Math.floor(keep) || 0))
  for (const runId of await listIdle(repo, stale, idleDays)) {
    const copies = await listRunCopies(host, { repoPath, runId })
    // The removal of a copy that is not there takes the empty folder of its run along.
    let isGone =
      copies.length > 0 || (await removeRunWorktree({ repo, runId, roleId: 'A' }, { deleteBranch: false })).ok
    for (const copy of copies)
      if (!(await archiveAndRemove(host, copy, '过期副本归档', keepsOnlyResults)).ok) isGone = false
    report[isGone ? 'removed' : 'blocked'].push(runId)
  }
  return { ...report, ok: !report.blocked.length }
}
