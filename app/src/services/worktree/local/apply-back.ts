// Writes chosen changes of a run into the main checkout, file by file, each after its backup.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { mountedAmong } from '../../files/compose-mounts.ts'
import type { WorktreeChange } from '../run-changes.ts'
import { type ApplyBackupEntry, openBackup } from './apply-backup.ts'
import { copyFileKeepingMode, isFolder, removeFile, sha256Of, stateOf } from './checkout-files.ts'
import { inRepoQueue } from './run-folders.ts'
import { previewRunWorktreeChanges } from './run-preview.ts'

const MAIN_DIRTY = 'MAIN_DIRTY'
const DIRTY_TEXT = '主工作区该文件已有未提交改动或新的提交，应用会覆盖它；需显式允许覆盖'
/** For a file that somebody never stops writing. */
const SAVE_ATTEMPTS = 5

/** Without paths and ids every change is chosen. */
export interface ApplyOptions {
  paths?: readonly string[] | null
  /** One worker's version of a file each; with these, `paths` is not looked at. */
  changeIds?: readonly string[] | null
  forceConflict?: boolean
  forceChangeIds?: readonly string[]
  allowOverwriteMainDirty?: boolean
  /** It is taken back with its turn. Any other apply has a way back of its own. */
  isOfTurn?: boolean
}

export interface ApplyError {
  repoPath: string
  code?: 'CONFLICT' | 'MAIN_DIRTY' | 'APPLY_FAILED'
  error: string
}

export interface AppliedChange {
  repoPath: string
  action: 'copied' | 'deleted'
  sha256: string | null
}

export interface ApplyAnswer {
  ok: boolean
  applied: number
  /** Left out by the choice. */
  skipped: number
  errors: ApplyError[]
  /** Why the run could not be read. */
  error?: string
  empty?: true
  runId?: string
  actions?: (AppliedChange & { backup: ApplyBackupEntry })[]
  appliedChanges?: AppliedChange[]
  /** Covers exactly what was written; null when nothing was. */
  backupDir?: string | null
}

function choose(changes: WorktreeChange[], { paths, changeIds }: ApplyOptions) {
  const chosen = new Set(changeIds?.length ? changeIds : paths)
  return changes.filter((change) => !chosen.size || chosen.has(changeIds?.length ? change.changeId : change.repoPath))
}

function objectionTo(change: WorktreeChange, options: ApplyOptions): ApplyError | null {
  const { repoPath, changeId, conflictRoles, mainDirty } = change
  if (conflictRoles && !options.forceConflict && !options.forceChangeIds?.includes(changeId))
    return { repoPath, code: 'CONFLICT', error: `多路 worktree 同时修改（${conflictRoles.join(' vs ')}）` }
  if (mainDirty && !options.allowOverwriteMainDirty) return { repoPath, code: MAIN_DIRTY, error: DIRTY_TEXT }
  return null
}

const sourceOf = ({ worktreePath, repoPath }: WorktreeChange) => ({ root: worktreePath, repoPath })

/** That of the file which the change leaves at its path; null for a deletion. */
function sha256After(root: string, change: WorktreeChange): string | null {
  const { kind, repoPath } = change
  if (kind === 'deleted') {
    if (isFolder({ root, repoPath })) throw new Error(`主工作区里 ${repoPath} 现在是目录，未删除`)
    return null
  }
  const sha256 = sha256Of(sourceOf(change))
  if (!sha256) throw new Error(`worktree 中找不到文件: ${repoPath}`)
  return sha256
}

/** Without a pause, so that nothing of ours changes a file between its backup and its write. The user still may. */
function writeChanges(
  root: string,
  runId: string,
  { changes, mounted }: { changes: WorktreeChange[]; mounted: Set<string> },
  options: ApplyOptions,
) {
  const { isOfTurn = false, allowOverwriteMainDirty } = options
  const backup = openBackup(root, runId, { canTakeBack: !isOfTurn })
  const entries = new Map<string, ApplyBackupEntry>()
  const states = new Map(changes.map(({ repoPath, mainState }) => [repoPath, mainState]))
  const errors: ApplyError[] = []

  function saveAgainIfChanged({ repoPath }: WorktreeChange, entry: ApplyBackupEntry) {
    const state = () => stateOf({ root, repoPath })
    for (let attempt = 0; attempt < SAVE_ATTEMPTS && state() !== states.get(repoPath); attempt++) {
      if (!allowOverwriteMainDirty) throw codedError(MAIN_DIRTY, DIRTY_TEXT)
      states.set(repoPath, state())
      Object.assign(entry, backup.save(repoPath), { written: entry.written })
    }
  }

  function tryEach<Item extends { repoPath: string }, Result>(items: Item[], step: (item: Item) => Result): Result[] {
    return items.flatMap((item) => {
      try {
        return [step(item)]
      } catch (error) {
        const code = codeOf(error) === MAIN_DIRTY ? MAIN_DIRTY : 'APPLY_FAILED'
        errors.push({ repoPath: item.repoPath, code, error: messageOf(error) })
        return []
      }
    })
  }

  // Deletions go first: a file may take the place of a folder, or a folder that of a file.
  const inOrder = changes.toSorted((a, b) => Number(b.kind === 'deleted') - Number(a.kind === 'deleted'))
  const prepared = tryEach(inOrder, (change) => {
    const sha256 = sha256After(root, change)
    const entry = entries.get(change.repoPath) ?? backup.save(change.repoPath)
    entries.set(change.repoPath, Object.assign(entry, { written: sha256 }))
    return { ...change, sha256, entry }
  })
  // Before the first write, so that the way back is there after a kill too.
  if (prepared.length) backup.writeManifest([...entries.values()])

  const actions = tryEach(prepared, (change) => {
    const { repoPath, sha256, entry } = change
    const lastLook = () => saveAgainIfChanged(change, entry)
    if (sha256)
      copyFileKeepingMode(sourceOf(change), { root, repoPath }, { lastLook, isMounted: mounted.has(repoPath) })
    else {
      lastLook()
      removeFile({ root, repoPath })
    }
    states.set(repoPath, stateOf({ root, repoPath })) // another worker's version may follow
    return { repoPath, action: sha256 ? ('copied' as const) : ('deleted' as const), backup: entry, sha256 }
  })
  if (actions.length) backup.writeManifest([...new Set(actions.map(({ backup }) => backup))])
  else backup.drop()
  return { actions, errors, backupDir: actions.length ? backup.dir : null }
}

/** Is told the paths before they are written; its answer is told those that were. */
export type WriteWatcher = (paths: string[]) => Promise<(written: string[]) => void>

const pathsOf = (items: { repoPath: string }[]) => [...new Set(items.map(({ repoPath }) => repoPath))]

const NOTHING = { applied: 0, skipped: 0 }

/** A change that fails stops no other, and nothing is rolled back unasked. The copies are only read. */
export function applyRunWorktreeChanges(
  repoPath: string,
  givenRunId: string | null | undefined,
  options: ApplyOptions = {},
  watchWrites?: WriteWatcher,
): Promise<ApplyAnswer> {
  return inRepoQueue(repoPath, async () => {
    const preview = await previewRunWorktreeChanges(repoPath, givenRunId)
    if (!preview.ok) return { ...preview, ...NOTHING, errors: [] }
    const { runId, changes } = preview
    if (!changes.length) return { ok: true, ...NOTHING, errors: [], empty: true }

    const chosen = choose(changes, options)
    const twice = Map.groupBy(chosen, (change) => change.repoPath)
      .entries()
      .find(([, versions]) => versions.length > 1)
    if (twice && options.changeIds?.length) {
      const errors = [{ repoPath: twice[0], error: '同一文件选择了多个 worker 版本，请只保留一个' }]
      return { ok: false, ...NOTHING, errors, actions: [], runId }
    }

    const allowed = chosen.filter((change) => !objectionTo(change, options))
    const mounted = await mountedAmong(repoPath, pathsOf(allowed))
    const onWritten = await watchWrites?.(pathsOf(allowed))
    const {
      actions,
      backupDir,
      errors: failures,
    } = writeChanges(repoPath, runId, { changes: allowed, mounted }, options)
    onWritten?.(pathsOf(actions))
    const errors = [...chosen.flatMap((change) => objectionTo(change, options) ?? []), ...failures]
    return {
      ok: !errors.length,
      applied: actions.length,
      skipped: changes.length - chosen.length,
      errors,
      actions,
      runId,
      backupDir,
      appliedChanges: actions.map(({ repoPath, action, sha256 }) => ({ repoPath, action, sha256 })),
    }
  })
}
