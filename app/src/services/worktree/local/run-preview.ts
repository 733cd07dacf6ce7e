// What a run on this machine would write back into the main checkout, and how one of its changes looks.
import { existsSync } from 'node:fs'
import { lstat, readFile, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { readGitStatus } from '../../git/git-status.ts'
import { batchPaths, exactGitRelPath, PATCH_ARGS } from '../../git/git-target.ts'
import { foldersAbove } from '../../undo/undo-disk.ts'
import { askRepo } from '../copy-script.ts'
import { idProblem } from '../layout.ts'
import { listRunChanges, previewOf, type RunPreview, refusedPreview, type WorktreeChange } from '../run-changes.ts'
import { findStandingApply } from './apply-backup.ts'
import { sha256Of, stateOf } from './checkout-files.ts'
import { isGitRepo, isRunRoot, readRunBases, repoAt, runRootOf } from './run-folders.ts'
import { copyAt, NOT_A_REPOSITORY } from './run-worktrees.ts'

const DIFF_TEXT_LIMIT = 180_000
const PATCH_LIMIT = 12_000

/** Git names an untracked folder once, with a slash at its end, for all that is in it. */
const isMainDirtyPath = (dirty: ReadonlySet<string>, path: string) =>
  dirty.has(path) || foldersAbove(path).some((folder) => dirty.has(`${folder}/`))

async function readDirtyPaths(repoPath: string): Promise<Set<string>> {
  const { entries, truncated } = await readGitStatus(repoAt(repoPath), { untrackedMode: 'normal' })
  if (truncated) throw new Error('git status 输出过长')
  return new Set(entries.flatMap(({ path, origPath }) => [path, origPath]))
}

// By content, with an index of its own: the status is silent about commits and about files that it was told to skip.
const DIFFERING = `
  base=$1
  shift
  own read-tree "$base"
  own -c diff.autoRefreshIndex=true diff --name-only --no-renames --ignore-submodules -z -- "$@"`

/** The changes at whose paths the main checkout no longer has what their role began with. */
async function findOvertaken(repoPath: string, changes: WorktreeChange[]): Promise<Set<WorktreeChange>> {
  const isNew = ({ kind }: WorktreeChange) => kind === 'added'
  const overtaken = new Set<WorktreeChange>()
  for (const change of changes.filter(isNew)) {
    const occupant = await lstat(join(repoPath, change.repoPath)).catch(() => null)
    if (occupant && !occupant.isDirectory()) overtaken.add(change)
  }
  const others = changes.filter((change) => !isNew(change))
  for (const [baseSha, ofBase] of Map.groupBy(others, (change) => change.baseSha))
    for (const paths of batchPaths(ofBase.map((change) => change.repoPath))) {
      const differing = new Set(await askRepo(repoAt(repoPath), DIFFERING, [baseSha, ...paths], {}))
      for (const change of ofBase) if (differing.has(change.repoPath)) overtaken.add(change)
    }
  return overtaken
}

/** As after an apply in the middle of a plan: there is nothing of the user's to overwrite. */
const isAppliedAlready = (root: string, { worktreePath, repoPath }: WorktreeChange) =>
  sha256Of({ root, repoPath }) === sha256Of({ root: worktreePath, repoPath })

export async function previewRunWorktreeChanges(repoPath: string, givenRunId?: string | null): Promise<RunPreview> {
  const runId = givenRunId?.trim() ?? ''
  const problem = runId ? idProblem(runId) : '缺少 runId'
  if (problem) return refusedPreview(problem)
  const hasCopies = isRunRoot(repoPath, runId)
  // Git is not started for each of the many plans that have long been decided on.
  const isRepo = (!hasCopies && existsSync(join(repoPath, '.git'))) || (await isGitRepo(repoPath))
  if (!isRepo) return refusedPreview(`工作空间${NOT_A_REPOSITORY}`)
  if (!hasCopies) return previewOf(runId, [])
  const [changes, dirty] = await Promise.all([
    listRunChanges(repoAt(repoPath), runId, readRunBases(repoPath, runId)),
    readDirtyPaths(repoPath),
  ])
  for (const change of changes) change.mainState = stateOf({ root: repoPath, repoPath: change.repoPath })
  const overtaken = await findOvertaken(repoPath, changes)
  for (const change of changes) {
    change.worktreePath = join(runRootOf(repoPath, runId), change.roleId)
    const isTouched = overtaken.has(change) || isMainDirtyPath(dirty, change.repoPath)
    if (isTouched && isAppliedAlready(repoPath, change)) change.isApplied = true
    else change.mainDirty = isTouched
  }
  const applied = findStandingApply(repoPath, runId)
  return {
    ...previewOf(runId, changes),
    ...(applied && { applied: { backupDir: applied.dir, count: applied.entries.length } }),
  }
}

export interface WorktreeChangeDiff {
  ok: boolean
  added: number
  removed: number
  /** Of a new file, its text. */
  patch: string
  beforeText?: string
  afterText?: string
  untracked?: true
  isNew?: true
  deleted?: true
  baseSha?: string
  error?: string
}

export type ChangeToShow = Partial<Pick<WorktreeChange, 'repoPath' | 'worktreePath' | 'baseSha' | 'kind'>>

const clip = (text: string, limit: number, mark: string) => (text.length > limit ? text.slice(0, limit) + mark : text)
const clipText = (text: string) => clip(text, DIFF_TEXT_LIMIT, '\n… (内容过长已截断)')
const clipPatch = (patch: string) => clip(patch, PATCH_LIMIT, '\n… (截断)')

/** A link reads as git keeps it. Null where there is no file. */
async function readWorktreeText(path: string): Promise<string | null> {
  const info = await lstat(path).catch(() => null)
  if (info?.isSymbolicLink()) return readlink(path)
  return info?.isFile() ? readFile(path, 'utf8') : null
}

async function diffOfNewFile(file: string): Promise<WorktreeChangeDiff> {
  const text = await readWorktreeText(file)
  const texts = { patch: clipPatch(text ?? ''), beforeText: '', afterText: clipText(text ?? '') }
  return { ok: true, added: text?.split('\n').length ?? 0, removed: 0, ...texts, untracked: true, isNew: true }
}

async function diffAgainstBase(worktreePath: string, path: string, baseSha: string, isDeleted: boolean) {
  const worktree = repoAt(worktreePath)
  const diff = ['diff', '--no-renames', ...PATCH_ARGS]
  const [counts, patch, before, after] = await Promise.all([
    worktree.textOrThrow([...diff, '--numstat', baseSha, '--', path]),
    worktree.run([...diff, baseSha, '--', path], { partial: true }),
    worktree.run(['cat-file', 'blob', `${baseSha}:${path}`], { partial: true }),
    isDeleted ? '' : readWorktreeText(join(worktreePath, path)),
  ])
  const [added = 0, removed = 0] = counts.split('\t', 2).map((count) => Number(count) || 0)
  const texts = {
    patch: clipPatch(patch.stdout),
    beforeText: clipText(before.stdout),
    afterText: clipText(after ?? ''),
  }
  return { ok: true, added, removed, ...texts, ...(isDeleted ? { deleted: true as const } : { baseSha }) }
}

/** Takes a change as the preview gave it. Never fails. */
export async function getWorktreeChangeDiff(repoPath: string, change: ChangeToShow): Promise<WorktreeChangeDiff> {
  const { worktreePath, kind } = change
  const path = exactGitRelPath(change.repoPath)
  const baseSha = change.baseSha?.trim() || 'HEAD'
  try {
    if (!worktreePath || !path) throw new Error('缺少路径')
    if (!copyAt(repoPath, worktreePath) || baseSha.startsWith('-')) throw new Error('不是这个工作空间的 worktree 变更')
    if (kind === 'added') return await diffOfNewFile(join(worktreePath, path))
    return await diffAgainstBase(worktreePath, path, baseSha, kind === 'deleted')
  } catch (error) {
    return { ok: false, added: 0, removed: 0, patch: '', error: messageOf(error) }
  }
}
