// What a repository looked like when an agent turn began: the contents of changed files, the whole tree, and which
// files were untracked.
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { AGENT_METADATA_DIR } from '../../foundation/workspace/own-folder.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import { createHostDisk } from '../undo/host-disk.ts'
import { createLocalDisk } from '../undo/local-disk.ts'
import { type Found, survey, type UndoDisk } from '../undo/undo-disk.ts'
import type { UndoFileEntry, UndoFiles } from '../undo/undo-entry.ts'
import {
  type GitStatusEntry,
  type GitWorkingStatus,
  isConflictEntry,
  readGitStatus,
  toLegacyStatusItem,
} from './git-status.ts'
import {
  batchPaths,
  createGitTarget,
  encodeWorktreeContent,
  exactGitRelPath,
  GIT_ROLLBACK_TIMEOUT_MS,
  type GitTarget,
  WORKTREE_SNAPSHOT_MAX_BYTES,
} from './git-target.ts'
import type { GitEntry } from './tree-changes.ts'
import { readRefs, type TurnRefs } from './turn-refs.ts'
import { captureTurnStartTree, isIntentToAdd, noteStagedEntries } from './turn-start-tree.ts'

/** Terminal logs, backups and the worktrees of other runs are no work of a turn. */
export const OWN_FOLDER = `${AGENT_METADATA_DIR}/`
const MAX_BASELINE_FILES = 120
/** The tree costs an object for each changed file, and the user waits for it. */
const MAX_TURN_START_TREE_FILES = 2000
const MAX_UNTRACKED_PATHS = 5000
const MAX_IGNORED_PATHS = 20_000
const FILE_READS = 8

/** What the tree and the list of untracked files don't tell. */
export interface GitStart {
  refs: TurnRefs
  /** A folder that is ignored whole is one path. Null: not known. */
  ignored: string[] | null
  /** Tracked, and not in the tree as they were. */
  leftOut: string[]
  /** Added with `git add -N`. */
  intents: string[]
  /** What was staged, where the tree is HEAD's and doesn't tell it. */
  staged: GitEntry[]
}

interface TurnStartState {
  /** The commit that holds the tree; empty when there is none. */
  stashSha: string
  /** Null: not known, which is not the same as none. */
  untracked: string[] | null
  gitStart?: GitStart
}

interface WorkingState extends TurnStartState {
  /** Empty without a commit. */
  head: string
  /** Relative to the root that the baseline was taken of. */
  files: UndoFiles
}
export type GitWorkingBaseline = WorkingState & { isRepo: boolean }
export type RemoteGitWorkingBaseline = WorkingState & { isGitRepo: boolean }

export interface BaselineOptions {
  /** With the tree and the untracked files, which only the start of a turn needs. */
  turnStartState?: boolean
}

const nothingKnown = (): WorkingState => ({ head: '', stashSha: '', untracked: null, files: Object.create(null) })

export async function captureGitWorkingBaseline(
  repoPath: string,
  options: BaselineOptions = {},
): Promise<GitWorkingBaseline> {
  const target = createGitTarget({ root: repoPath })
  const state = await captureWorkingState(target, createLocalDisk(target.root), options)
  return state ? { isRepo: true, ...state } : { isRepo: false, ...nothingKnown() }
}

export async function captureRemoteGitWorkingBaseline(
  ssh: SshSession | null,
  remoteRoot: string | null,
  options: BaselineOptions = {},
): Promise<RemoteGitWorkingBaseline> {
  if (!ssh || !remoteRoot) return { isGitRepo: false, ...nothingKnown() }
  const root = normalizeRemotePath(remoteRoot)
  const target = createGitTarget({ kind: 'ssh', root, sshExec: (...command) => ssh.exec(...command) })
  const state = await captureWorkingState(
    target,
    createHostDisk(root, () => ssh),
    options,
  )
  return state ? { isGitRepo: true, ...state } : { isGitRepo: false, ...nothingKnown() }
}

/** Null outside a repository. */
async function captureWorkingState(
  target: GitTarget,
  disk: UndoDisk,
  { turnStartState }: BaselineOptions,
): Promise<WorkingState | null> {
  const readStatus = () => readGitStatus(target, { untrackedMode: 'normal', withIgnored: turnStartState })
  const [status, refs] = await Promise.all([
    // Another program may just have changed what git was reading.
    readStatus()
      .catch(readStatus)
      .catch(() => null),
    readRefs(target).catch(() => null),
  ])
  if (status && !status.isRepo) return null
  const head = refs?.head ?? ''
  if (!status || !refs) return { ...nothingKnown(), head }

  const items = status.entries.map(toLegacyStatusItem)
  const deleted = new Set(items.filter(({ kind }) => kind === 'deleted').map(({ path }) => path))
  const files: UndoFiles = Object.create(null)
  await holdFiles(
    disk,
    files,
    items.map(({ path }) => path),
    deleted,
  )
  if (!turnStartState) return { ...nothingKnown(), head, files }
  const start = await captureTurnStartState(target, { status, refs, files })
  // The status has shown a new folder as one entry.
  await holdFiles(disk, files, start.untracked?.filter((path) => path.includes('/')) ?? [], deleted)
  return { head, ...start, files }
}

/** Adds to `files` as many as there is room for. Links and large files are not held. */
async function holdFiles(disk: UndoDisk, files: UndoFiles, paths: string[], deleted: ReadonlySet<string>) {
  const place = disk.isRemote && { remote: true }
  async function entryOf(path: string, found: Found | undefined): Promise<UndoFileEntry | null> {
    // A path that the index has lost may have a file all the same.
    if (!found) return deleted.has(path) ? { before: null, encoding: 'utf8', ...place } : null
    if (found.kind !== 'file' || found.size > WORKTREE_SNAPSHOT_MAX_BYTES) return null
    const bytes = await disk.read(path, WORKTREE_SNAPSHOT_MAX_BYTES + 1).catch(() => null)
    if (!bytes || bytes.length > WORKTREE_SNAPSHOT_MAX_BYTES) return null
    const { before, encoding } = encodeWorktreeContent(bytes)
    return { before, encoding, mode: found.mode, ...place }
  }

  const waiting = paths.filter((path) => !path.endsWith('/') && !(path in files))
  while (waiting.length && Object.keys(files).length < MAX_BASELINE_FILES) {
    const some = waiting.splice(0, MAX_BASELINE_FILES - Object.keys(files).length)
    const seen = await survey(disk, some).catch(() => null)
    const entries = seen && (await mapWithConcurrency(some, FILE_READS, (path) => entryOf(path, seen.found.get(path))))
    for (const [i, entry] of entries?.entries() ?? []) if (entry) files[some[i]!] = entry
  }
}

/** `status` is the one just read, with each untracked folder as one entry; `files` are the contents that are held. */
async function captureTurnStartState(
  target: GitTarget,
  { status, refs, files }: { status: GitWorkingStatus; refs: TurnRefs; files: UndoFiles },
): Promise<TurnStartState> {
  const { entries, ignored = [], truncated } = status
  if (truncated || entries.length > MAX_TURN_START_TREE_FILES) return { stashSha: '', untracked: null }
  const untracked = entries.filter((entry) => entry.untracked).map(({ path }) => path)
  const tracked = entries.filter((entry) => !entry.untracked)
  const intents = tracked.filter(isIntentToAdd).map(({ path }) => path)
  // In a large repository each of these commands costs as much as the status: none runs for what is known already.
  const [{ stashSha, leftOut, staged }, listed, own] = await Promise.all([
    keepTracked(target, refs.head, tracked, files, intents),
    untracked.some((path) => path.endsWith('/')) ? listUntrackedPaths(target) : { paths: untracked },
    ignored.includes(OWN_FOLDER) ? listUntrackedPaths(target, { allIn: [OWN_FOLDER] }) : { paths: [] },
  ])
  const others = [...ignored.filter((path) => path !== OWN_FOLDER), ...(own.paths ?? [OWN_FOLDER])]
  const gitStart = { refs, ignored: others.length > MAX_IGNORED_PATHS ? null : others, leftOut, intents, staged }
  return { stashSha, untracked: listed.paths, gitStart }
}

/** When the record holds every file that differs from the index, no tree has to be written. */
async function keepTracked(
  target: GitTarget,
  head: string,
  entries: GitStatusEntry[],
  files: UndoFiles,
  intents: string[],
) {
  const unstaged = entries.filter(({ y }) => y !== ' ')
  if (unstaged.every((entry) => entry.path in files && entry.y !== 'R' && !isConflictEntry(entry))) {
    const staged = entries.some(({ x }) => x !== ' ') ? await noteStagedEntries(target, head, intents) : []
    if (staged) return { stashSha: head, leftOut: unstaged.map(({ path }) => path), staged }
  }
  return { stashSha: await captureTurnStartTree(target, { head, entries }), leftOut: intents, staged: [] }
}

/**
 * What is neither tracked nor ignored under the root, file by file; with `allIn`, all that is not tracked in these
 * folders. Null when unknown or more than `limit`.
 */
export async function listUntrackedPaths(
  target: GitTarget,
  { limit = MAX_UNTRACKED_PATHS, allIn }: { limit?: number; allIn?: string[] } = {},
): Promise<{ paths: string[] | null; truncated: boolean }> {
  if (allIn && batchPaths(allIn).length > 1) return { paths: null, truncated: true }
  const which = allIn ? ['--', ...allIn] : ['--exclude-standard']
  const { ok, stdout } = await target.run(['ls-files', '--others', '-z', ...which], {
    timeoutMs: GIT_ROLLBACK_TIMEOUT_MS,
  })
  if (!ok) return { paths: null, truncated: false }
  const paths = stdout.split('\0').map(exactGitRelPath).filter(Boolean)
  return paths.length > Math.max(1, limit) ? { paths: null, truncated: true } : { paths, truncated: false }
}

/** What the record holds already is older, and stays. */
export function mergeBaselineFilesInto(
  target: UndoFiles,
  incoming: UndoFiles,
): { merged: number; mergedKeys: string[] } {
  const mergedKeys = Object.keys(incoming).filter((path) => path && !Object.hasOwn(target, path))
  for (const path of mergedKeys) target[path] = incoming[path]!
  return { merged: mergedKeys.length, mergedKeys }
}
