// Git's part of a rollback: it says which paths the turn has changed, brings back what the start's tree has of them, and
// puts HEAD and the index back.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import type { RestoreError, RestoreStep } from '../undo/safe-restore.ts'
import {
  contentId,
  differInPermissions,
  type Found,
  type Identified,
  identify,
  kindOf,
  survey,
  type UndoDisk,
  withoutEndSlash,
} from '../undo/undo-disk.ts'
import {
  batchPaths,
  createGitTarget,
  GIT_ROLLBACK_TIMEOUT_MS,
  type GitTarget,
  readHead,
  type SshExec,
  WORKTREE_SNAPSHOT_MAX_BYTES,
} from './git-target.ts'
import { bringRestAlong } from './outside-workspace.ts'
import {
  type GitEntry,
  isNothing,
  listChangedSinceTree,
  listKeptContents,
  listOtherEntries,
  listUnstaged,
  lookUpInTree,
  SUBMODULE_MODE,
} from './tree-changes.ts'
import type { GitStart } from './turn-baseline.ts'
import { type GitTurn, readTreesOf, type TurnEnd } from './turn-end.ts'
import { type RefsRollback, takeBackRefs } from './turn-refs.ts'
import { checkOutBeside } from './turn-start-tree.ts'

/** What git offers to whoever restores the files. */
export interface TreeOffer {
  steps: RestoreStep[]
  /** Of `askedPaths`, those that the start's tree has. */
  tracked: ReadonlySet<string>
  /** The ids of contents in commits that stay. */
  kept: string[]
  /** Answers where each file waits. */
  checkOut(paths: string[]): Promise<Map<string, string>>
}

export interface TreeRollbackOptions<Files> {
  turn: GitTurn & { gitStart: GitStart }
  end: TurnEnd
  commitRevertMessage: string
  askedPaths: readonly string[]
  /** Of what the turn's tools have written. */
  ownIds: readonly string[]
  restore(offer: TreeOffer): Promise<Files>
  /** Takes files of which the index, or a commit that the turn has lost, has the only copy. */
  setAside(from: 'staged' | 'committed', folder: string, paths: readonly string[]): Promise<void>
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
export async function rollbackToTree<Files extends { safeIds: readonly string[]; leftAlone: readonly string[] }>(
  target: GitTarget,
  disk: UndoDisk,
  { turn, end, commitRevertMessage: message, askedPaths, ownIds, restore, setAside }: TreeRollbackOptions<Files>,
): Promise<TreeRollbackResult & { files: Files }> {
  const { gitStart, startedAt } = turn
  const { workingTree, stagedTree } = await readTreesOf(target, turn)
  const listDiffering = async () => new Set((await listChangedSinceTree(target, workingTree)).map(({ path }) => path))
  const [differing, unstaged] = await Promise.all([listDiffering(), listUnstaged(target)])
  const inTree = await lookUpInTree(target, workingTree, [...end.changed.map(({ path }) => path), ...askedPaths])

  const headBefore = await readHead(target)
  const refs = await takeBackRefs(target, disk, {
    start: gitStart.refs,
    end: end.refs,
    begun: end.begun,
    startedAt,
    hasForeignCommits: turn.hasForeignCommits,
    message,
  })
  // Whatever that leaves is told.
  await bringRestAlong(target, headBefore, gitStart.refs, startedAt).catch(() => {})
  const errors = errorsOf(refs)
  // Another attempt may still take commits off a branch.
  const paths = errors.length ? [] : [...end.changed.map(({ path }) => path), ...end.created]
  const kept = await listKeptContents(target, paths)
  // Who has committed a change wants to keep it. What was open at the start, and still is, is in no commit.
  const inHead = turn.hasForeignCommits ? await listOtherEntries(target, gitStart.refs.head || workingTree, 'HEAD') : []
  const committed = new Map(inHead.map(({ path, id }) => [path, id]))

  const treeFiles = await describeTreeFiles(target, end, inTree)
  const checkedOut: string[] = []
  const inexact: string[] = []
  const places: string[] = []
  const files = await restore({
    steps: [
      ...treeFiles
        .values()
        .map((file) => ({ ...stepTo(file, differing.has(file.path)), committedId: committed.get(file.path) })),
      ...end.created.map((created) => {
        const path = withoutEndSlash(created)
        return { path, wanted: null, isFolder: path !== created, committedId: committed.get(path) }
      }),
    ],
    tracked: new Set(inTree.keys()),
    kept,
    async checkOut(paths) {
      const folder = await checkOutBeside(target, workingTree, paths)
      places.push(folder)
      const waiting = new Map(paths.map((path) => [path, `${folder}${path}`]))
      inexact.push(...(await restoreFacts(disk, waiting, treeFiles)))
      checkedOut.push(...paths)
      return waiting
    },
  })
  for (const folder of places) await disk.discard(folder)

  try {
    // Of a link that is only to be added git has an empty content, and can't check that out.
    const safe = new Set([...kept, ...files.safeIds, ...ownIds, contentId(Buffer.alloc(0))])
    if (refs.committed?.reset) {
      const { headNow } = refs.committed
      const onlyThere = await listOnlyInCommits(target, disk, refs.committed, workingTree, safe)
      await setCopiesAside(target, disk, headNow, onlyThere, (from, some) => setAside('committed', from, some))
    }
    const ofUser = await restoreIndex(target, disk, {
      ...{ stagedTree, gitStart, end, kept, askedPaths },
      ...{ unstaged: new Set(unstaged), safe, setAside },
    })
    const still = await listDiffering()
    // Git compares only what its index names.
    const known = ofUser.union(new Set(files.leftAlone))
    const uncovered = checkedOut.filter((path) => still.has(path) && !known.has(path))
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

/** Git writes permissions and line ends as it is configured to. Answers the files that are not as they were all the same. */
async function restoreFacts(
  disk: UndoDisk,
  waiting: ReadonlyMap<string, string>,
  files: ReadonlyMap<string, TreeFile>,
) {
  const found = await disk.look([...waiting.values()])
  const inexact: string[] = []
  for (const [path, from] of waiting) {
    const now = found.get(from)
    const { mode, size } = files.get(path) ?? {}
    if (now?.kind !== 'file') continue
    if (size !== undefined && size !== now.size && !(await turnLineEnds(disk, from, now, size))) inexact.push(path)
    if (mode !== undefined && differInPermissions(mode, now.mode)) await disk.setMode(from, mode)
  }
  return inexact
}

/** False when neither kind of line end gives the size: the file had both, or a filter such as nbstripout changes it. */
async function turnLineEnds(disk: UndoDisk, path: string, now: Found, size: number): Promise<boolean> {
  if (now.size > WORKTREE_SNAPSHOT_MAX_BYTES) return false
  const text = (await disk.read(path, now.size + 1)).toString('latin1')
  const [unix = '', dos = ''] = ['\n', '\r\n'].map((end) => text.replace(/\r?\n/g, end))
  const fitting = [unix, dos].find(({ length }) => length === size)
  if (fitting !== undefined) await disk.write(path, Buffer.from(fitting, 'latin1'))
  return fitting !== undefined
}

// ---- What git alone has --------------------------------------------------------------------------------------------

/** Without a tree it is the index. */
async function setCopiesAside(
  target: GitTarget,
  disk: UndoDisk,
  tree: string,
  paths: readonly string[],
  keep: (folder: string, some: string[]) => Promise<void>,
) {
  for (const some of batchPaths(paths)) {
    const folder = await checkOutBeside(target, tree, some)
    await keep(folder, some)
    await disk.discard(folder)
  }
}

/** A command may have committed a file that git did not know, and then removed it with a change of the branch. */
async function listOnlyInCommits(
  target: GitTarget,
  disk: UndoDisk,
  { headAtStart, headNow }: { headAtStart: string; headNow: string },
  workingTree: string,
  safe: ReadonlySet<string>,
): Promise<string[]> {
  const entries = (await listOtherEntries(target, headAtStart, headNow)).filter(
    ({ id, mode }) => !isNothing(id) && !safe.has(id) && mode !== SUBMODULE_MODE,
  )
  if (!entries.length) return []
  const paths = entries.map(({ path }) => path)
  const [inTree, { found }, kept] = await Promise.all([
    lookUpInTree(target, workingTree, paths),
    survey(disk, paths),
    listKeptContents(target, paths),
  ])
  const onDisk = await identify(disk, found)
  const committed = new Set(kept)
  const isElsewhere = ({ path, id }: GitEntry) =>
    committed.has(id) || inTree.get(path)?.id === id || onDisk.get(path)?.id === id
  return entries.filter((entry) => !isElsewhere(entry)).map(({ path }) => path)
}

// ---- The index ---------------------------------------------------------------------------------------------------

interface IndexRollback {
  stagedTree: string
  gitStart: GitStart
  end: TurnEnd
  kept: string[]
  askedPaths: readonly string[]
  /** Of these the index may have the only copy. */
  unstaged: ReadonlySet<string>
  /** The ids of contents that are also somewhere else. */
  safe: ReadonlySet<string>
  setAside: TreeRollbackOptions<never>['setAside']
}

/** Answers the paths that stay as they are, since the index may hold the only copy of what the user has staged since. */
async function restoreIndex(
  target: GitTarget,
  disk: UndoDisk,
  { stagedTree, gitStart, end, kept, askedPaths, unstaged, safe, setAside }: IndexRollback,
) {
  const ofTurn = new Set([...end.changed.map(({ path }) => path), ...end.created.map(withoutEndSlash), ...askedPaths])
  // With commits that stay, the whole index of the start would stage the reverse of what they hold of the user's.
  const commitsStay = (await readHead(target)) !== gitStart.refs.head
  if (!commitsStay) for (const { path } of end.staged) if (!end.foreign.includes(path)) ofTurn.add(path)
  const known = new Set([...kept, ...end.staged.map(({ id }) => id)])
  const entries = await listOtherEntries(target, stagedTree)
  // What a commit that stays has is taken back in the files alone: staged, it would go along with the user's next one.
  const open = commitsStay && new Set((await listOtherEntries(target, 'HEAD')).map(({ path }) => path))
  const toReset = entries.filter(
    ({ path, id }) => ofTurn.has(path) && (known.has(id) || isNothing(id)) && (!open || open.has(path)),
  )
  // Somebody else may have staged them while the turn was at work.
  const onlyStaged = toReset.filter(
    ({ path, id, mode }) => unstaged.has(path) && !isNothing(id) && !safe.has(id) && mode !== SUBMODULE_MODE,
  )
  const staged = onlyStaged.map(({ path }) => path)
  await setCopiesAside(target, disk, '', staged, (from, some) => setAside('staged', from, some))
  for (const some of batchPaths(toReset.map(({ path }) => path)))
    await target.textOrThrow(['reset', '-q', stagedTree, '--', ...some], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  const intents = [...(await disk.look(gitStart.intents)).keys()]
  for (const some of batchPaths(intents)) await target.run(['add', '--intent-to-add', '--force', '--', ...some])
  return new Set(entries.map(({ path }) => path)).difference(new Set(toReset.map(({ path }) => path)))
}

/**
 * What a sparse checkout had left out passes for deleted once the turn's file has gone, and would go with the user's next
 * commit. What he had deleted himself stays deleted.
 */
export async function leaveOutAgain(target: GitTarget, turn: GitTurn, madeByTurn: ReadonlySet<string>) {
  if ((await target.textOrEmpty(['config', '--bool', 'core.sparseCheckout'])) !== 'true') return
  const deleted = (await target.run(['ls-files', '--deleted', '-z'])).stdout.split('\0')
  const suspects = deleted.filter((path) => madeByTurn.has(path) && !turn.gitStart?.leftOut.includes(path))
  const leftOut = await lookUpInTree(target, (await readTreesOf(target, turn)).workingTree, suspects)
  for (const some of batchPaths([...leftOut.keys()]))
    await target.run(['update-index', '--skip-worktree', '--', ...some])
}
