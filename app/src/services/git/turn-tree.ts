// Git's part of a rollback: it says which paths the turn has changed, brings back what the start's tree has of them, and
// puts HEAD and the index back.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import type { RestoreError, RestoreStep } from '../undo/safe-restore.ts'
import {
  differInPermissions,
  type Found,
  type Identified,
  kindOf,
  type UndoDisk,
  withoutEndSlash,
} from '../undo/undo-disk.ts'
import {
  batchPaths,
  createGitTarget,
  GIT_ROLLBACK_TIMEOUT_MS,
  type GitTarget,
  type SshExec,
  WORKTREE_SNAPSHOT_MAX_BYTES,
} from './git-target.ts'
import { type GitEntry, listChangedSinceTree, listOtherEntries, lookUpInTree } from './tree-changes.ts'
import type { GitStart } from './turn-baseline.ts'
import { type GitTurn, readTreesOf, type TurnEnd } from './turn-end.ts'
import { type RefsRollback, takeBackRefs } from './turn-refs.ts'
import { checkOutFromTree } from './turn-start-tree.ts'

/** What git offers to whoever restores the files. */
export interface TreeOffer {
  steps: RestoreStep[]
  /** Of `askedPaths`, those that the start's tree has. */
  tracked: ReadonlySet<string>
  /** The ids of contents in commits that stay. */
  kept: string[]
  checkOut(paths: string[]): Promise<void>
}

export interface TreeRollbackOptions<Files> {
  turn: GitTurn & { gitStart: GitStart }
  end: TurnEnd
  commitRevertMessage: string
  askedPaths: readonly string[]
  restore(offer: TreeOffer): Promise<Files>
}

export interface TreeRollbackResult extends RefsRollback {
  errors: RestoreError[]
  /** Git has brought them back, and they still differ. */
  uncovered: string[]
  /** Back with the text that git has, but with other line ends than they had. */
  inexact: string[]
}

const LINK_MODE = '120000'
const EXECUTABLE_MODE = '100755'
const OWNER_EXECUTES = 0o100

/** Null when the workspace has no root or can't be reached. */
export function gitTargetForWorkspace(
  { workspaceKind, workspaceRoot }: { workspaceKind?: string | null; workspaceRoot?: string | null },
  { sshExec }: { sshExec?: SshExec } = {},
): GitTarget | null {
  const root = workspaceRoot?.trim()
  if (!root) return null
  if (workspaceKind !== 'ssh') return createGitTarget({ root })
  return sshExec ? createGitTarget({ kind: 'ssh', root: normalizeRemotePath(root), sshExec }) : null
}

/** Goes on after a failure, and says in the end what still differs. Throws only before any file has changed. */
export async function rollbackToTree<Files>(
  target: GitTarget,
  disk: UndoDisk,
  { turn, end, commitRevertMessage: message, askedPaths, restore }: TreeRollbackOptions<Files>,
): Promise<TreeRollbackResult & { files: Files }> {
  const { gitStart, startedAt } = turn
  const { workingTree, stagedTree } = await readTreesOf(target, turn)
  const listDiffering = async () => new Set((await listChangedSinceTree(target, workingTree)).map(({ path }) => path))
  const differing = await listDiffering()
  const inTree = await lookUpInTree(target, workingTree, [...end.changed.map(({ path }) => path), ...askedPaths])

  const refs = await takeBackRefs(target, disk, {
    start: gitStart.refs,
    end: end.refs,
    begun: end.begun,
    startedAt,
    message,
  })
  const errors = errorsOf(refs)
  const headStays = refs.headMoved && !errors.length
  const kept = headStays ? (await listOtherEntries(target, workingTree, 'HEAD')).map(({ id }) => id) : []

  const treeFiles = await describeTreeFiles(target, end, inTree)
  const checkedOut: string[] = []
  const inexact: string[] = []
  const files = await restore({
    steps: [
      ...treeFiles.values().map((file) => stepTo(file, differing.has(file.path))),
      ...end.created.map((path) => ({ path: withoutEndSlash(path), wanted: null, isFolder: path.endsWith('/') })),
    ],
    tracked: new Set(inTree.keys()),
    kept,
    async checkOut(paths) {
      // After a failure some of them are asked for again, and may have come already.
      const there = await disk.look(paths)
      const missing = paths.filter((path) => !there.has(path))
      const wanted = paths.flatMap((path) => treeFiles.get(path) ?? [])
      await checkOutFromTree(target, workingTree, missing)
      inexact.push(...(await restoreFacts(disk, wanted)))
      checkedOut.push(...paths)
    },
  })

  try {
    const ofUser = await restoreIndex(target, disk, { stagedTree, gitStart, end, kept, headMoved: refs.headMoved })
    const still = await listDiffering()
    // Git compares only what its index names.
    const uncovered = checkedOut.filter((path) => still.has(path) && !ofUser.has(path))
    return { ...refs, files, errors, uncovered, inexact }
  } catch (error) {
    return { ...refs, files, errors: [...errors, { path: '', error: messageOf(error) }], uncovered: [], inexact }
  }
}

function errorsOf({ committed }: RefsRollback): RestoreError[] {
  const errors = (committed?.integrations ?? [])
    .filter(({ ok }) => !ok)
    .map(({ branch, error }) => ({ path: branch, error: `「${branch}」上还留着本轮改动（${error}），撤回未完成` }))
  return committed?.error
    ? [...errors, { path: '', error: `本轮改动曾被提交，退回分支失败：${committed.error}` }]
    : errors
}

// ---- Files -------------------------------------------------------------------------------------------------------

interface TreeFile {
  path: string
  id: string
  kind: 'file' | 'link'
  /** Where they are known. */
  mode?: number
  size?: number
}

async function describeTreeFiles(target: GitTarget, { changed }: TurnEnd, inTree: ReadonlyMap<string, GitEntry>) {
  const hasModes = target.kind === 'ssh' || process.platform !== 'win32'
  let setting: string | undefined
  /** Where git watches the executable bit, its word holds over a mode that was noted later. */
  async function holds(mode: number, { mode: gitMode }: GitEntry): Promise<boolean> {
    if (Boolean(mode & OWNER_EXECUTES) === (gitMode === EXECUTABLE_MODE)) return true
    setting ??= await target.textOrEmpty(['config', '--bool', 'core.filemode'])
    return setting === 'false'
  }

  const files = new Map<string, TreeFile>()
  for (const { path, mode, size } of changed) {
    const entry = inTree.get(path)
    if (!entry) continue
    const file: TreeFile = { path, id: entry.id, kind: entry.mode === LINK_MODE ? 'link' : 'file' }
    if (file.kind === 'file' && mode !== undefined && kindOf(mode) === 'file') {
      file.size = size
      if (hasModes && (await holds(mode, entry))) file.mode = mode
    }
    files.set(path, file)
  }
  return files
}

function stepTo({ path, id, kind, mode, size }: TreeFile, differs: boolean): RestoreStep {
  function isBack(found: Identified): boolean {
    if (found.kind !== kind || found.size !== (size ?? found.size)) return false
    return !differs || (found.id === id && (kind === 'link' || mode !== undefined))
  }
  return { path, wanted: { id, mode }, isBack }
}

/** Git writes permissions and line ends as it is configured to. Answers the files whose line ends can't be told. */
async function restoreFacts(disk: UndoDisk, files: TreeFile[]): Promise<string[]> {
  const found = await disk.look(files.map(({ path }) => path))
  const inexact: string[] = []
  for (const { path, mode, size } of files) {
    const now = found.get(path)
    if (now?.kind !== 'file') continue
    if (size !== undefined && size !== now.size && !(await turnLineEnds(disk, path, now, size))) inexact.push(path)
    if (mode !== undefined && differInPermissions(mode, now.mode)) await disk.setMode(path, mode)
  }
  return inexact
}

/** False when the size lies between those of the two kinds of line end: the file had both. */
async function turnLineEnds(disk: UndoDisk, path: string, now: Found, size: number): Promise<boolean> {
  if (now.size > WORKTREE_SNAPSHOT_MAX_BYTES) return false
  const text = (await disk.read(path, now.size + 1)).toString('latin1')
  const [unix = '', dos = ''] = ['\n', '\r\n'].map((end) => text.replace(/\r?\n/g, end))
  const fitting = [unix, dos].find(({ length }) => length === size)
  if (fitting !== undefined) await disk.write(path, Buffer.from(fitting, 'latin1'))
  return size <= unix.length || size >= dos.length
}

// ---- The index ---------------------------------------------------------------------------------------------------

interface IndexRollback {
  stagedTree: string
  gitStart: GitStart
  end: TurnEnd
  kept: string[]
  headMoved: boolean
}

/** Answers the paths that stay as they are, since the index may hold the only copy of what the user has staged since. */
async function restoreIndex(
  target: GitTarget,
  disk: UndoDisk,
  { stagedTree, gitStart, end, kept, headMoved }: IndexRollback,
) {
  const ofTurn = new Set([...end.changed.map(({ path }) => path), ...end.created.map(withoutEndSlash)])
  // With commits that stay, the whole index of the start would stage the reverse of what they hold of the user's.
  if (!headMoved) for (const { path } of end.staged) ofTurn.add(path)
  const known = new Set([...kept, ...[...end.staged, ...end.made].map(({ id }) => id)])
  const entries = await listOtherEntries(target, stagedTree)
  const toReset = entries.filter(({ path, id }) => ofTurn.has(path) && (known.has(id) || /^0+$/.test(id)))
  for (const some of batchPaths(toReset.map(({ path }) => path)))
    await target.textOrThrow(['reset', '-q', stagedTree, '--', ...some], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  const intents = [...(await disk.look(gitStart.intents)).keys()]
  for (const some of batchPaths(intents)) await target.run(['add', '--intent-to-add', '--force', '--', ...some])
  return new Set(entries.map(({ path }) => path)).difference(new Set(toReset.map(({ path }) => path)))
}
