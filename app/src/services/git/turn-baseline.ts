// What a repository looked like when an agent turn began: the contents of changed files, the whole tree, and which
// files were untracked.
import { lstat, readFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { isPathMissingError } from '../../foundation/workspace/path-policy.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import type { UndoFileEntry, UndoFiles } from '../undo/turn-undo.ts'
import { type GitWorkingStatus, type LegacyStatusItem, readGitStatus, toLegacyStatusItem } from './git-status.ts'
import {
  createGitTarget,
  encodeWorktreeContent,
  exactGitRelPath,
  type GitTarget,
  WORKTREE_SNAPSHOT_MAX_BYTES,
} from './git-target.ts'
import { captureTurnStartTree } from './turn-start-tree.ts'

export const GIT_ROLLBACK_TIMEOUT_MS = 120_000

const MAX_BASELINE_FILES = 120
/** The tree costs an object for each changed file, and the user waits for it. */
const MAX_TURN_START_TREE_FILES = 2000
const MAX_UNTRACKED_PATHS = 5000
const FILE_READS = 8

export interface TurnStartState {
  /** The commit that holds the tree; empty when there is none. */
  stashSha: string
  /** Null: not known, which is not the same as none. */
  untracked: string[] | null
}

export interface TurnEnd extends TurnStartState {
  head: string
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
  const state = await captureWorkingState(target, options, async (path) => {
    const file = join(target.root, path)
    const info = await lstat(file)
    if (!info.isFile() || info.size > WORKTREE_SNAPSHOT_MAX_BYTES) return null
    const { before, encoding } = encodeWorktreeContent(await readFile(file))
    return { before, encoding, mode: info.mode }
  })
  return state ? { isRepo: true, ...state } : { isRepo: false, ...nothingKnown() }
}

export async function captureRemoteGitWorkingBaseline(
  ssh: Pick<SshSession, 'exec' | 'sftpReadFile'> | null,
  remoteRoot: string | null,
  options: BaselineOptions = {},
): Promise<RemoteGitWorkingBaseline> {
  if (!ssh || !remoteRoot) return { isGitRepo: false, ...nothingKnown() }
  const root = normalizeRemotePath(remoteRoot)
  const target = createGitTarget({ kind: 'ssh', root, sshExec: (...command) => ssh.exec(...command) })
  const state = await captureWorkingState(target, options, async (path) => {
    // A command's output would not be exact to the byte.
    const { buf } = await ssh.sftpReadFile(posix.join(root, path), WORKTREE_SNAPSHOT_MAX_BYTES + 1, 0)
    if (buf.length > WORKTREE_SNAPSHOT_MAX_BYTES) return null
    const { before, encoding } = encodeWorktreeContent(buf)
    return { before, encoding, remote: true }
  })
  return state ? { isGitRepo: true, ...state } : { isGitRepo: false, ...nothingKnown() }
}

/** How the file at a path is kept: throws for a missing one, null for one that can't be kept. */
type ReadEntry = (path: string) => Promise<UndoFileEntry | null>

/** Null outside a repository. */
async function captureWorkingState(
  target: GitTarget,
  { turnStartState }: BaselineOptions,
  readEntry: ReadEntry,
): Promise<WorkingState | null> {
  const [status, head] = await Promise.all([
    readGitStatus(target, { untrackedMode: 'normal' }).catch(() => null),
    readHead(target),
  ])
  if (!status) return { ...nothingKnown(), head }
  if (!status.isRepo) return null
  const [start, files] = await Promise.all([
    turnStartState ? captureTurnStartState(target, { status, head }) : { stashSha: '', untracked: null },
    captureChangedFiles(Object.create(null), status.entries.map(toLegacyStatusItem), readEntry, target.kind === 'ssh'),
  ])
  // The tree lacks untracked files, and the status has shown a new folder as one entry.
  const inNewFolders = (start.untracked ?? []).filter((path) => path.includes('/') && !Object.hasOwn(files, path))
  const untracked = inNewFolders.map((path) => ({ path, kind: 'untracked' as const }))
  await captureChangedFiles(files, untracked, readEntry, target.kind === 'ssh')
  return { head, ...start, files }
}

async function captureChangedFiles(
  files: UndoFiles,
  items: Pick<LegacyStatusItem, 'path' | 'kind'>[],
  readEntry: ReadEntry,
  remote: boolean,
) {
  const missing: UndoFileEntry = { before: null, encoding: 'utf8', ...(remote && { remote }) }
  const changed = items.filter(({ path }) => !path.endsWith('/'))
  for (let next = 0, room = MAX_BASELINE_FILES - Object.keys(files).length; next < changed.length && room > 0; ) {
    const some = changed.slice(next, next + room)
    next += some.length
    const kept = await mapWithConcurrency(some, FILE_READS, ({ path, kind }) =>
      // A path that the index has lost may have a file all the same.
      readEntry(path).catch((error) => (kind === 'deleted' && isPathMissingError(error) ? missing : null)),
    )
    some.forEach(({ path }, i) => {
      if (kept[i]) files[path] = kept[i]
    })
    room = MAX_BASELINE_FILES - Object.keys(files).length
  }
  return files
}

export const readHead = (target: GitTarget) => target.textOrEmpty(['rev-parse', '--verify', '-q', 'HEAD'])

/** `status` is the one just read, with each untracked folder as one entry. */
export async function captureTurnStartState(
  target: GitTarget,
  { status, head }: { status: GitWorkingStatus; head: string },
): Promise<TurnStartState> {
  const { entries, truncated } = status
  if (truncated || entries.length > MAX_TURN_START_TREE_FILES) return { stashSha: '', untracked: null }
  // In a large repository each of these commands costs as much as the status: none runs for what that has told.
  const untracked = entries.filter((entry) => entry.untracked).map(({ path }) => path)
  const [stashSha, listed] = await Promise.all([
    captureTurnStartTree(target, { head, entries }),
    untracked.some((path) => path.endsWith('/')) ? listUntrackedPaths(target) : { paths: untracked },
  ])
  return { stashSha, untracked: listed.paths }
}

/** How a turn leaves its workspace. Null when the repository can't be reached. */
export async function captureTurnEnd(target: GitTarget): Promise<TurnEnd | null> {
  const [status, head] = await Promise.all([readGitStatus(target, { untrackedMode: 'normal' }), readHead(target)])
  if (!status.isRepo) return null
  return { head, ...(await captureTurnStartState(target, { status, head })) }
}

/** What is neither tracked nor ignored under the root, file by file; null when unknown or more than `limit`. */
export async function listUntrackedPaths(
  target: GitTarget,
  { limit = MAX_UNTRACKED_PATHS }: { limit?: number } = {},
): Promise<{ paths: string[] | null; truncated: boolean }> {
  const { ok, stdout } = await target.run(['ls-files', '--others', '--exclude-standard', '-z'], {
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
