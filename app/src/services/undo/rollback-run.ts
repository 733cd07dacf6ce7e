// Carries a rollback plan out: it decides for each path who knows what it was, the record or git, and what proves a file
// to be the turn's own.
import { posix } from 'node:path'
import { readGitStatus } from '../git/git-status.ts'
import type { GitTarget } from '../git/git-target.ts'
import { listChangedOutside } from '../git/outside-workspace.ts'
import { listChangedSinceTree } from '../git/tree-changes.ts'
import { type GitStart, OWN_FOLDER } from '../git/turn-baseline.ts'
import { type GitTurn, pathsBesideTree, readTreesOf, type TurnEnd } from '../git/turn-end.ts'
import { readChangedFacts } from '../git/turn-file-facts.ts'
import { readRefs } from '../git/turn-refs.ts'
import { rollbackToTree, type TreeOffer, type TreeRollbackResult } from '../git/turn-tree.ts'
import type { RestoreReport } from './safe-restore.ts'
import type { TurnRollbackPlan, UndoRestoreItem } from './turn-rollback.ts'
import type { TreeShare } from './undo-capture.ts'
import { foldersAbove, listChangedSince, type UndoDisk, withoutEndSlash } from './undo-disk.ts'

export interface GitRollbackDeps {
  target: GitTarget
  disk: UndoDisk
  commitRevertMessage: string
  restoreFiles(items: UndoRestoreItem[], share?: TreeShare): Promise<RestoreReport>
  /** On the disk of the workspace. */
  asideFolder: string
}

export interface RollbackOutcome {
  files: RestoreReport
  /** Changed, and nobody knows what they were. */
  lost: string[]
  /** What was not there any more, of these and perhaps of others. */
  gone?: string[]
  /** Changed, and nobody knows whether by the turn. */
  unsure: string[]
  /** Changed by somebody else while the turn was at work. */
  foreign: string[]
  /** Changed since the turn began, in the same repository but not in the workspace. */
  outside?: string[]
  /** Back in a session's copy, but not in the project, to which an apply had brought them. */
  stillInProject?: string[]
  /** Null where git had no part. */
  git: TreeRollbackResult | null
  /** For a turn in a repository whose end is not known. */
  headMoved?: boolean
}

const isInWorkspace = ({ path, remote, workspaceKind }: UndoRestoreItem) =>
  remote === (workspaceKind === 'ssh') && !posix.isAbsolute(path) && !/^[a-z]:\//i.test(path)

/** Throws only before any file has changed. */
export async function rollbackWithGit(
  plan: TurnRollbackPlan,
  turn: GitTurn,
  deps: GitRollbackDeps,
): Promise<RollbackOutcome> {
  const outcome = await rollbackWorkspace(plan, turn, deps)
  if (!plan.shellMutated) return outcome
  const outside = await listChangedOutside(deps.target, deps.disk, turn.startedAt).catch(() => [])
  // What the turn's tools have written there is back.
  const restored = new Set(plan.restore.map(({ path }) => deps.disk.fullPath(path)))
  return { ...outcome, outside: outside.filter((path) => !restored.has(deps.disk.fullPath(path))) }
}

async function rollbackWorkspace(
  plan: TurnRollbackPlan,
  turn: GitTurn,
  deps: GitRollbackDeps,
): Promise<RollbackOutcome> {
  const { target, disk, commitRevertMessage, restoreFiles } = deps
  const { gitStart } = turn
  const end = plan.gitEnd ?? (gitStart && !plan.shellMutated ? endOfWrites(plan, gitStart) : null)
  const held = new Set(plan.held)
  const notHeld = pathsBesideTree(turn).listed.filter((path) => !held.has(path))
  // Of the program's own folder the turn's end lists only what was deleted.
  const lost = end?.unlisted.filter((path) => `${path}/`.startsWith(OWN_FOLDER)) ?? []
  if (plan.shellMutated || plan.snapshotDropped) lost.push(...(await listChangedSince(disk, notHeld, turn.startedAt)))
  const doubtful = plan.restore.filter(({ foundChanged }) => foundChanged).map(({ path }) => path)
  const perhapsLost = [...lost, ...plan.lost, ...doubtful]
  const there = await disk.look(perhapsLost.map(withoutEndSlash))
  const gone = perhapsLost.filter((path) => !there.has(withoutEndSlash(path)))
  if (!end || !gitStart) return { ...(await rollbackWithoutEnd(plan, turn, deps, lost)), gone }

  const copies: RestoreReport['setAside'] = []
  const { files, ...git } = await rollbackToTree(target, disk, {
    turn: { ...turn, gitStart },
    end,
    commitRevertMessage,
    askedPaths: plan.restore.filter((item) => item.afterCommand && isInWorkspace(item)).map(({ path }) => path),
    ownIds: plan.writes.map(({ id }) => id),
    restore(offer) {
      const { items, steps, unknown } = shareOut(plan, turn, offer)
      lost.push(...unknown)
      return restoreFiles(items, { ...offer, steps })
    },
    async setAside(kind, from, paths) {
      const folder = `${deps.asideFolder}/${kind}`
      await disk.copyInto(folder, paths, from)
      copies.push({ folder, paths: [...paths], remote: disk.isRemote })
    },
  })
  files.setAside.push(...copies)
  return { files, lost, gone, unsure: end.unlisted, foreign: end.foreign, git }
}

/** Without a command the turn has changed nothing but what its tools wrote, and git is asked only for lost contents. */
const endOfWrites = ({ lost, writes }: TurnRollbackPlan, { refs }: GitStart): TurnEnd => ({
  ...{ refs, begun: [], stashChanged: false, created: [], unlisted: [], foreign: [], staged: [] },
  changed: lost.filter((path) => writes.some((write) => write.path === path)).map((path) => ({ path })),
})

/** The record is exact to the byte and comes first; but what a tool met after a command may be that command's work. */
function shareOut(plan: TurnRollbackPlan, turn: GitTurn, { steps, tracked }: TreeOffer) {
  const { listed, covers } = pathsBesideTree(turn)
  const ofGit = new Set(steps.map(({ path }) => path))
  const items: UndoRestoreItem[] = []
  const unknown = plan.lost.filter((path) => !ofGit.has(path))
  for (const item of plan.restore) {
    const { path, before, afterCommand, foundChanged } = item
    if (afterCommand && ofGit.has(path)) continue
    const isNew = before === null && !tracked.has(path) && !listed.includes(path)
    if (!foundChanged || isNew) items.push(item)
    else if (!isInWorkspace(item) || covers(path)) unknown.push(path)
  }
  // The sizes that git's steps go by were noted after these writes, so only the record can tell that such a file is back.
  const early = plan.writes.filter(({ path, afterCommand }) => !afterCommand && plan.held.includes(path))
  const ofRecord = new Set([...items, ...early].map(({ path }) => path))
  return { items, steps: steps.filter(({ path }) => !ofRecord.has(path)), unknown }
}

/** Only what the tools wrote is taken back. Every other change may be the user's, and is named. */
async function rollbackWithoutEnd(
  plan: TurnRollbackPlan,
  turn: GitTurn,
  { target, disk, restoreFiles }: GitRollbackDeps,
  lost: string[],
): Promise<RollbackOutcome> {
  const { workingTree } = await readTreesOf(target, turn)
  const [differing, status, refs] = await Promise.all([
    listChangedSinceTree(target, workingTree),
    readGitStatus(target, { untrackedMode: 'normal', withIgnored: plan.shellMutated }),
    readRefs(target),
  ])
  const facts = turn.gitTracked
    ? await readChangedFacts(target, turn.gitTracked).catch(() => new Map()) // their list may be gone by now
    : new Map()
  const others = [
    ...status.entries.filter(({ untracked }) => untracked).map(({ path }) => path),
    ...(status.ignored ?? []),
  ]
  const { covers, listed, isComplete } = pathsBesideTree(turn)
  const knownFolders = new Set(listed.flatMap(foldersAbove))
  const changed = [
    ...differing.map(({ path }) => path),
    ...facts.keys(),
    // What has moved with its folder shows no time of its own.
    ...others.filter((path) => isComplete && !knownFolders.has(withoutEndSlash(path))),
    ...(await listChangedSince(disk, others, turn.startedAt)),
  ]
  const items = plan.restore.filter(({ foundChanged }) => !foundChanged)
  const files = await restoreFiles(items)
  const restored = new Set(items.map(({ path }) => path))
  const doubtful = plan.restore.filter(({ foundChanged }) => foundChanged).map(({ path }) => path)
  return {
    files,
    lost: [...lost, ...plan.lost],
    unsure: [...changed.filter((path) => !covers(path) && !restored.has(path)), ...doubtful],
    foreign: [],
    git: null,
    headMoved: refs.head !== turn.gitHead || refs.branch !== (turn.gitStart?.refs.branch ?? refs.branch),
  }
}
