// What a turn has changed in a repository, noted when it ends: whatever changes later is the user's.
import { TERMINALS_REL, TOOL_OUTPUT_REL } from '../../foundation/home/host-sidecar.ts'
import { WORKTREES_DIR } from '../../foundation/workspace/own-folder.ts'
import {
  type Found,
  foldersAbove,
  identify,
  listChangedSince,
  survey,
  type UndoDisk,
  withoutEndSlash,
} from '../undo/undo-disk.ts'
import { ROOT_ITSELF, readGitStatus } from './git-status.ts'
import type { GitTarget } from './git-target.ts'
import {
  compareWithHead,
  type GitEntry,
  isNothing,
  listChangedSinceTree,
  listOtherEntries,
  lookUpInTree,
  SUBMODULE_MODE,
  type TreeDifferences,
} from './tree-changes.ts'
import { type GitStart, listUntrackedPaths, OWN_FOLDER } from './turn-baseline.ts'
import { type FileFacts, listLeftOut, readChangedFacts, type TrackedFiles } from './turn-file-facts.ts'
import { lookIntoGitFolder, type OperationUnderWay, readRefs, type TurnRefs } from './turn-refs.ts'
import { readStagedTree, readTurnStartTree } from './turn-start-tree.ts'

/** What a record knows of the repository as the turn found it. Older records lack `gitStart`. */
export interface GitTurn {
  gitHead: string | null
  gitStashSha: string
  gitUntrackedAtStart: readonly string[] | null
  gitStart?: GitStart
  gitTracked?: TrackedFiles
  /** By the clock of the workspace's disk. */
  startedAt: number
  shellMutated: boolean
  hasForeignCommits: boolean
}

export interface TurnEnd {
  refs: TurnRefs
  begun: OperationUnderWay[]
  /** An entry may have left the stash for the working tree. */
  stashChanged: boolean
  /** Files of the start's tree, with what is known of them beyond it. */
  changed: ({ path: string } & Partial<FileFacts>)[]
  /** A path that ends with a slash is a repository. */
  created: string[]
  /** Of these, what a sparse checkout had left out. Older: absent. */
  leftOut?: string[]
  /** Changed, but too many to list, or not known to be new. */
  unlisted: string[]
  /** Last written by somebody else. */
  foreign: string[]
  /** Where the index differs from that of the start. */
  staged: GitEntry[]
}

/** The program deletes these by itself. */
const PASSING = [TOOL_OUTPUT_REL, TERMINALS_REL, WORKTREES_DIR, `${OWN_FOLDER}index.sqlite`, `${OWN_FOLDER}agents-`]

const isFolder = (path: string) => path.endsWith('/')

/** The trees of the working tree and of the index as the turn found them. */
export async function readTreesOf(target: GitTarget, { gitHead, gitStashSha, gitStart }: GitTurn) {
  if (!gitStart?.staged.length) return readTurnStartTree(target, gitHead ?? undefined, gitStashSha)
  const tree = await readStagedTree(target, gitStashSha, gitStart.staged)
  return { workingTree: tree, stagedTree: tree }
}

/** The paths that were there at the start and of which its tree tells nothing. A folder stands for all that is in it. */
export function pathsBesideTree({ gitUntrackedAtStart, gitStart, gitTracked }: GitTurn) {
  const listed = new Set([
    ...(gitUntrackedAtStart ?? []),
    ...(gitStart?.ignored ?? []),
    ...(gitStart?.leftOut ?? []),
    ...(gitTracked?.unwatched ?? []),
  ])
  const folders = new Set([OWN_FOLDER, '.git/', ...listed].filter(isFolder).map(withoutEndSlash))
  for (const submodule of gitTracked?.unwatched ?? []) folders.add(submodule)
  return {
    /** Otherwise nothing is known to be new. */
    isComplete: Boolean(gitUntrackedAtStart && gitStart?.ignored),
    listed: [...listed].filter((path) => !path.startsWith(OWN_FOLDER)),
    /** What lay in the program's folder and only a command can have deleted, such as the project's memory. */
    own: [...listed].filter((path) => path.startsWith(OWN_FOLDER) && !PASSING.some((start) => path.startsWith(start))),
    covers: (path: string) =>
      listed.has(path) ||
      listed.has(ROOT_ITSELF) ||
      foldersAbove(isFolder(path) ? `${path}any` : path).some((folder) => folders.has(folder)),
  }
}

export interface TurnEndOptions {
  /** They have changed too, and the record holds their former content. */
  heldPaths: readonly string[]
  /** What the turn's tools wrote last, by path. */
  ownWrites: ReadonlyMap<string, string>
  /** What the tools of other conversations wrote last, by path. */
  writtenByOthers: ReadonlyMap<string, string>
  /** Whether a command was at work at that time of the disk's clock. */
  wasAtWork(time: number): boolean
}

export async function captureTurnEnd(
  target: GitTarget,
  disk: UndoDisk,
  turn: GitTurn,
  options: TurnEndOptions,
): Promise<TurnEnd> {
  const { gitStart, gitTracked, startedAt } = turn
  const refs = await readRefs(target)
  const [{ underWay, stashChangedAt }, { differing, staged, ...others }, facts] = await Promise.all([
    lookIntoGitFolder(target, disk),
    readDifferences(target, turn, refs.head),
    gitTracked ? readChangedFacts(target, gitTracked) : new Map<string, FileFacts>(),
  ])

  const untracked = await listFiles(target, turn, others)
  const beside = pathsBesideTree(turn)
  const isOpen = (path: string) => !beside.covers(path)
  const added = differing.filter(({ status }) => status === 'A').map(({ path }) => path)
  const ofTree = new Set(differing.filter(({ status }) => status !== 'A').map(({ path }) => path))
  const untouched = await listOnlyForgotten(target, disk, turn, staged)
  const differs = [...new Set([...ofTree].filter((path) => !untouched.has(path))).union(facts)].filter(isOpen)
  const repositories = staged.filter(({ mode }) => mode === SUBMODULE_MODE).map(({ path }) => `${path}/`)
  const appeared = [...new Set([...added, ...untracked.paths, ...repositories])].filter(
    (path) => isOpen(path) && !ofTree.has(path),
  )
  // A repository that was begun in a folder of the user's is more than the turn's work.
  const inhabited = new Set([...beside.listed, ...ofTree].flatMap(foldersAbove))
  for (const { path, wasSubmodule } of staged) if (wasSubmodule) inhabited.add(path)
  const isNew = (path: string) => beside.isComplete && !(isFolder(path) && inhabited.has(withoutEndSlash(path)))
  const foreign = await listForeign(disk, [...differs, ...appeared.filter(isNew)], startedAt, options)
  const isOwn = (path: string) => !foreign.has(path) && isReadable(path)
  const same = differs.filter((path) => !facts.has(path) && isOwn(path))
  const leftOut = gitTracked ? await listLeftOut(target, gitTracked, same) : []
  const changed = differs.filter((path) => isOwn(path) && !leftOut.includes(path))
  const created = [...leftOut, ...appeared.filter((path) => isNew(path) && isOwn(path))]
  const unsure = [...appeared.filter((path) => !isNew(path)), ...untracked.unopened.filter(isOpen)]
  // From the outside in, so that a folder which is gone is one path. The project's memory comes before the backups.
  const own = beside.own
    .filter((path) => !options.heldPaths.includes(path))
    .map((path) => [...foldersAbove(path).slice(1), withoutEndSlash(path)])
    .sort((one, other) => one.length - other.length)

  const [unlisted, asNow, ownNow] = await Promise.all([
    listChangedSince(disk, unsure, startedAt),
    disk.look(changed.filter((path) => !facts.has(path))),
    disk.look([...new Set(own.flat())]),
  ])
  const changedBefore = new Set(gitTracked?.changedBefore)
  function factsOf(path: string): Partial<FileFacts> {
    const { mode, size } = facts.get(path) ?? asNow.get(path) ?? {}
    return { mode, size: gitTracked && !path.includes('\n') && !changedBefore.has(path) ? size : undefined }
  }
  return {
    refs,
    begun: underWay.filter(({ since }) => since >= startedAt && options.wasAtWork(since)),
    stashChanged: Boolean(gitStart?.refs.hasStash) && stashChangedAt >= startedAt,
    changed: changed.map((path) => ({ path, ...factsOf(path) })),
    created,
    leftOut,
    unlisted: [
      ...unlisted,
      ...new Set(own.flatMap((names) => names.find((path) => !ownNow.has(path)) ?? [])),
      ...[...differs, ...appeared].filter((path) => !isReadable(path)),
    ],
    foreign: [...foreign],
    staged,
  }
}

/** Out of the index, as after `git rm --cached`, while the file is still as it was: git calls it deleted. */
async function listOnlyForgotten(target: GitTarget, disk: UndoDisk, turn: GitTurn, staged: readonly GitEntry[]) {
  const forgotten = staged.filter(({ id }) => isNothing(id)).map(({ path }) => path)
  const { found } = await survey(disk, forgotten)
  if (!found.size) return new Set<string>()
  const { workingTree } = await readTreesOf(target, turn)
  const [inTree, now] = await Promise.all([lookUpInTree(target, workingTree, [...found.keys()]), identify(disk, found)])
  return new Set(forgotten.filter((path) => now.has(path) && now.get(path)!.id === inTree.get(path)?.id))
}

/** Against the turn's start. Without a command, what is ignored is not the turn's. */
async function readDifferences(target: GitTarget, turn: GitTurn, head: string): Promise<TreeDifferences> {
  const withIgnored = turn.shellMutated
  const isTreeOfHead = head === turn.gitHead && head === turn.gitStashSha && !turn.gitStart?.staged.length
  const known = isTreeOfHead && (await compareWithHead(target, head, { withIgnored }))
  if (known) return known
  const { workingTree, stagedTree } = await readTreesOf(target, turn)
  const [differing, staged, status] = await Promise.all([
    listChangedSinceTree(target, workingTree),
    listOtherEntries(target, stagedTree),
    readGitStatus(target, { untrackedMode: 'normal', withIgnored }),
  ])
  if (status.truncated) throw new Error('git status 输出过长')
  const untracked = status.entries.filter((entry) => entry.untracked).map(({ path }) => path)
  return { differing, staged, untracked, ignored: status.ignored ?? [] }
}

/** File by file, except for the folders that hold too many. */
async function listFiles(
  target: GitTarget,
  turn: GitTurn,
  { untracked, ignored }: Pick<TreeDifferences, 'untracked' | 'ignored'>,
) {
  const { covers } = pathsBesideTree(turn)

  async function open(paths: string[], list: (folders: string[]) => ReturnType<typeof listUntrackedPaths>) {
    const folders = paths.filter(isFolder)
    const inside = folders.length ? (await list(folders)).paths : []
    return { paths: [...paths.filter((path) => !isFolder(path)), ...(inside ?? [])], unopened: inside ? [] : folders }
  }
  const both = await Promise.all([
    open(untracked, () => listUntrackedPaths(target)),
    open(
      ignored.filter((path) => !covers(path)),
      (folders) => listUntrackedPaths(target, { allIn: folders }),
    ),
  ])
  return { paths: both.flatMap(({ paths }) => paths), unopened: both.flatMap(({ unopened }) => unopened) }
}

/** Git gives names as bytes. What is no text can't be asked for, so it is only told. */
const isReadable = (path: string) => !path.includes('\uFFFD')

/** What somebody else wrote last: another conversation's tool, or anybody while no command of the turn was at work. */
async function listForeign(
  disk: UndoDisk,
  paths: string[],
  startedAt: number,
  { heldPaths, ownWrites, writtenByOthers, wasAtWork }: TurnEndOptions,
): Promise<Set<string>> {
  const asked = [...new Set([...paths, ...heldPaths])].filter((path) => !ownWrites.has(path))
  const { found } = await survey(disk, [...asked.map(withoutEndSlash), ...ownWrites.keys()])
  // By another name of a file the turn's tools have written this one too.
  const ownFiles = new Set(
    found
      .entries()
      .filter(([path, { names }]) => names > 1 && ownWrites.has(path))
      .map(([, { inode }]) => inode),
  )
  // Where times have whole seconds, what was written in that of the start may be older.
  const isWrittenBeside = ({ writtenAt }: Found) => writtenAt > startedAt && !wasAtWork(writtenAt)
  // A command has moved what the tools wrote.
  const movedIds = new Set([...ownWrites].filter(([path, id]) => id && !found.has(path)).map(([, id]) => id))
  const inDoubt = found
    .entries()
    .filter(([path, it]) => writtenByOthers.has(path) || (movedIds.size > 0 && isWrittenBeside(it)))
  const known = await identify(disk, new Map(inDoubt)) // others may have written thousands meanwhile, and each is read
  return new Set(
    asked.filter((path) => {
      const it = found.get(withoutEndSlash(path))
      if (!it || ownFiles.has(it.inode)) return false
      const id = known.get(withoutEndSlash(path))?.id ?? ''
      return (isWrittenBeside(it) && !movedIds.has(id)) || id === writtenByOthers.get(path)
    }),
  )
}
