// The gateway's half of turn undo: it notes what writes and commands meet, reads files for checkpoints, and restores them.

import { lstat, readFile } from 'node:fs/promises'
import { basename, dirname, join, posix, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { fileStamp } from '../../foundation/base/file-stamp.ts'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { zolvarMdPath } from '../../foundation/home/zolvar-md.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import {
  assertAllowedPath,
  isAllowedPath,
  isPathMissingError,
  resolveRealPath,
} from '../../foundation/workspace/path-policy.ts'
import { type CallScope, isRemoteWorkspacePath, type WorkspaceTarget } from '../../foundation/workspace/target.ts'
import { whenJobEnds } from '../commands/process-handles.ts'
import { decodeWriteData, encodeExactly } from '../files/file-content.ts'
import { fileKeyHere, fileKeyOnHost, inOrderOfFiles } from '../files/file-order.ts'
import type { RemoteFs } from '../files/remote-fs.ts'
import { type GitTarget, WORKTREE_SNAPSHOT_MAX_BYTES } from '../git/git-target.ts'
import { noteTrackedFiles, type TrackedFiles } from '../git/turn-file-facts.ts'
import { headAndBranchOf, readHeadAndBranch } from '../git/turn-refs.ts'
import { gitTargetForWorkspace } from '../git/turn-tree.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import { createHostDisk } from './host-disk.ts'
import { createLocalDisk } from './local-disk.ts'
import {
  addTo,
  type RestoreOptions,
  type RestoreReport,
  type RestoreStep,
  restoreSafely,
  setTextsAside,
} from './safe-restore.ts'
import type { RestorePlan, UndoRestoreItem } from './turn-rollback.ts'
import { isOwnText, type ToolWrite, type TurnUndo, type TurnUndoRecord } from './turn-undo.ts'
import {
  contentId,
  differInPermissions,
  type Found,
  type Identified,
  identify,
  survey,
  type UndoDisk,
  undoRelativeKey,
} from './undo-disk.ts'
import { idOfEntry, type UndoFileEntry, type UndoFiles } from './undo-entry.ts'
import { asideFolderOf, trackedListOf } from './undo-store.ts'

const CHECKPOINT_READS = 8
const USES_GIT = /\bgit\b/i
const ENDS_WITH_GIT = /\bgit\b(?!.*(;|&&|\|\||\n))/is
/** A host's answer takes its time. */
const HOST_CLOCK_SLACK_MS = 1000
/** The system notes times a little late. */
const CLOCK_SLACK_MS = 20
const HOST_DATA_FOLDER = '.zolvar'

type Workspace = Pick<RestorePlan, 'workspaceKind' | 'workspaceRoot' | 'runWorkspaceRoot'>

/** Each function answers for the gateway call that it runs in. */
export interface UndoCaptureDeps {
  turnUndo: TurnUndo
  workspaceRootForUndo(): string | null
  getActiveRunWorkspaceRoot(): string | null
  cwdForCall(): string | null
  writeRootsForCall(): string[]
  assertSandboxWritable(absPath: string, tool: string, options?: { remote?: boolean }): Promise<void>
  isCallByUser(): boolean
  getRemoteFs(): RemoteFs | null
  requireSshForCall(): SshSession
  resolveCallWorkspaceTarget(): WorkspaceTarget | null
}

export interface UndoIds {
  undoSessionId?: string
  undoTurnId?: string
}

/** The file that a write is about to change, which may lie behind a link. */
export interface UndoPlace {
  filePath: string
  remote: boolean
  found?: Found
}

/** What a write replaced, for the undo record of its turn. */
export interface UndoWrite extends UndoIds, UndoPlace {
  /** Null: the path did not exist, and undoing deletes it. */
  beforeText: string | null
  encoding?: string
  written: Buffer
}

/** What git adds to the items of a plan. */
export interface TreeShare extends Pick<RestoreOptions, 'checkOut'> {
  steps: RestoreStep[]
  kept: string[]
}

/** The folders of one rollback, by machine, for what it sets aside. */
export type AsideFolders = Record<'here' | 'onHost', string>

interface CheckpointOptions {
  /** Only these are read when the newest checkpoint still holds for the others. */
  touchOnly?: ReadonlySet<string> | null
  lastBatchFiles?: UndoFiles
  /** Where the keys start. */
  workspaceRoot?: string | null
}

/** Also when a folder of the path has become a file. */
const isGone = (error: unknown) =>
  isPathMissingError(error) || (error as NodeJS.ErrnoException | null)?.code === 'ENOTDIR'

export function createUndoCapture(deps: UndoCaptureDeps) {
  const { turnUndo, cwdForCall, writeRootsForCall, getRemoteFs } = deps
  /** The step before each turn's first command. */
  const firstCommands = new WeakMap<TurnUndoRecord, Promise<void>>()
  const trackedFiles = new WeakMap<TurnUndoRecord, Promise<TrackedFiles | undefined>>()

  const openGitTarget = (workspace: Workspace) =>
    gitTargetForWorkspace(workspace, {
      // Looked up for each command: the connection may be a new one.
      sshExec: async (command, cwd, timeoutMs) => deps.requireSshForCall().exec(command, cwd, timeoutMs),
    })

  /** A turn on an SSH host may have written files of this machine too. */
  function openUndoDisk({ workspaceKind, workspaceRoot }: Workspace, remote = workspaceKind === 'ssh'): UndoDisk {
    if (!remote) return createLocalDisk((workspaceKind === 'local' && workspaceRoot) || cwdForCall() || '')
    const host = getRemoteFs()
    if (!host) throw codedError('REMOTE_NOT_CONNECTED', '远程工作区未连接，无法撤回文件')
    return createHostDisk(workspaceRoot || host.root, deps.requireSshForCall)
  }

  // ---- Writes and commands -------------------------------------------------------------------------------------

  /** Before the write. Never fails: what it can't find out, a rollback doesn't rely on. */
  async function locateUndoWrite(
    { undoSessionId, undoTurnId }: UndoIds,
    filePath: string,
    remote: boolean,
  ): Promise<UndoPlace> {
    const record = turnUndo.getRecord(undoSessionId, undoTurnId)
    if (!record) return { filePath, remote }
    try {
      const disk = openUndoDisk(record, remote)
      const key = await disk.resolveLinks(filePath)
      const found = record.writes?.some(({ path }) => path === key) ? undefined : (await disk.look([key])).get(key)
      return { filePath: disk.fullPath(key), remote, found }
    } catch {
      return { filePath, remote }
    }
  }

  /** Every command of a turn waits for this. Never fails. */
  function prepareUndoForCommand(record: TurnUndoRecord): Promise<void> | undefined {
    if (record.shellMutated) return
    const prepare = async () => turnUndo.noteCommand(record, await listTrackedFiles(record))
    return firstCommands.getOrInsertComputed(record, prepare)
  }

  /** In a large repository it takes a while, so it begins with the turn's first tool, whatever that does. */
  function listTrackedFiles(record: TurnUndoRecord): Promise<TrackedFiles | undefined> {
    const list = async () => {
      const target = record.gitStashSha ? openGitTarget(record) : null
      if (!target) return undefined
      const list = trackedListOf(await dataFolderOf(record), record.sessionId, record.turnId)
      return noteTrackedFiles(target, list, record.startedAt ?? record.createdAt)
    }
    return trackedFiles.getOrInsertComputed(record, () => list().catch(() => undefined))
  }

  async function expectCommand(sessionId: string | null) {
    const record = turnUndo.runningRecord(sessionId)
    if (record && !record.shellMutated) void listTrackedFiles(record)
  }

  /** Once the end of the turn is known, or where no command has run. Never fails. */
  async function forgetTrackedFiles(record: TurnUndoRecord) {
    const tracked = await trackedFiles.get(record)
    if (tracked) await Promise.try(() => openUndoDisk(record).discard(tracked.list)).catch(() => {}) // the host is away
  }

  /**
   * Runs what may change any file and any branch. The session's turn learns of it, also when no checkpoint is asked for.
   * Only where `command` names git can a commit that appears meanwhile be the turn's; null is what nobody can tell.
   */
  async function runAsCommandOfTurn<T>(
    sessionId: string | null,
    command: string | null,
    run: () => Promise<T>,
  ): Promise<T> {
    const record = turnUndo.runningRecord(sessionId)
    if (!record) return run()
    await prepareUndoForCommand(record)
    const target = USES_GIT.test(command ?? 'git') && record.gitStart ? openGitTarget(record) : null
    if (target) await noteForeignCommits(record, target)
    const span = { from: Date.now(), to: Number.POSITIVE_INFINITY }
    record.atWork = [...(record.atWork ?? []), span]
    const noteHead = async () => {
      if (target) record.headSeen = await readHeadAndBranch(target).catch(() => record.headSeen)
    }
    let goesOn = false
    try {
      const answer = await run()
      const { stillRunning, detached, handle } = fieldsOf(answer)
      // In the background, where it may write until the turn ends.
      goesOn = stillRunning === true
      const end = goesOn || detached ? whenJobEnds(handle) : null
      if (goesOn) void end?.then(() => (span.to = Date.now()))
      // A commit at its end is its own; while a server runs on, anybody may commit.
      if (end && target && ENDS_WITH_GIT.test(command ?? '')) {
        record.gitJobs = (record.gitJobs ?? 0) + 1
        void end.then(noteHead).then(() => record.gitJobs!--)
      }
      return answer
    } finally {
      if (!goesOn) span.to = Date.now()
      await noteHead()
    }
  }

  /** HEAD has moved since the turn last had to do with git: that was somebody else. */
  async function noteForeignCommits(record: TurnUndoRecord, target: GitTarget) {
    if (record.gitJobs) return
    const seen = record.headSeen ?? headAndBranchOf(record.gitStart!.refs)
    const now = await readHeadAndBranch(target).catch(() => seen)
    if (now !== seen) record.hasForeignCommits = true
  }

  /**
   * Whether a command was at work at that time of the disk's clock. It proves no author: others may have written at the
   * same time. But what was last written at another time is not the turn's.
   */
  async function readWorkTimes({ atWork }: TurnUndoRecord, disk: UndoDisk): Promise<(time: number) => boolean> {
    if (!atWork) return () => true
    const ahead = disk.isRemote ? (await disk.now()) - Date.now() : 0
    const slack = disk.isRemote ? HOST_CLOCK_SLACK_MS : CLOCK_SLACK_MS
    return (time) => atWork.some(({ from, to }) => time - ahead > from - slack && time - ahead < to + slack)
  }

  /** Never fails, since the write has happened. */
  function captureUndoWrite({ undoSessionId, undoTurnId, ...write }: UndoWrite) {
    if (!undoSessionId || !undoTurnId) return
    try {
      const workspaceRoot = deps.workspaceRootForUndo()
      turnUndo.captureWrite({ ...write, sessionId: undoSessionId, turnId: undoTurnId, workspaceRoot })
    } catch {
      // the turn can't take this file back; the write itself is sound
    }
  }

  /** Undo keys are exact names: nothing is trimmed or unquoted as in what a model writes. */
  function localPathOf(key: string, workspaceRoot?: string | null): string {
    if (key.startsWith(LOCAL_PATH_PREFIX)) return resolve(key.slice(LOCAL_PATH_PREFIX.length))
    return resolve(workspaceRoot || cwdForCall() || '', key)
  }

  /** Throws for a path that the call may not reach. */
  function remotePathOf(remote: RemoteFs, key: string, workspaceRoot?: string | null): string {
    const path = posix.resolve('/', workspaceRoot || remote.root, key)
    remote.resolve(path)
    return path
  }

  // ---- Checkpoints ---------------------------------------------------------------------------------------------

  async function readUndoTrackedPathNow(
    relPath: string,
    meta: UndoFileEntry,
    workspaceRoot?: string | null,
  ): Promise<UndoFileEntry> {
    const unavailable = (path: string, cause: unknown) =>
      codedError('UNDO_SNAPSHOT_UNAVAILABLE', `检查点快照读取失败，已放弃本批快照（${path}）：${messageOf(cause)}`, {
        path,
        cause,
      })
    if (meta.remote) {
      const remote = getRemoteFs()
      if (!remote) throw unavailable(relPath, '远程工作区未连接')
      const path = remotePathOf(remote, relPath, workspaceRoot)
      try {
        // The usual road to the host would trim and unquote the name.
        const { buf } = await deps.requireSshForCall().sftpReadFile(path, WORKTREE_SNAPSHOT_MAX_BYTES + 1)
        if (buf.length > WORKTREE_SNAPSHOT_MAX_BYTES) return tooLarge(meta)
        const { text, encoding } = encodeExactly(buf)
        return { before: text, encoding, remote: true }
      } catch (error) {
        if (isPathMissingError(error)) return { before: null, encoding: meta.encoding, remote: true }
        throw unavailable(relPath, error)
      }
    }

    const path = assertAllowedPath(localPathOf(relPath, workspaceRoot), writeRootsForCall())
    const place = meta.remote === false && { remote: false }
    try {
      const info = await lstat(path)
      if (info.isSymbolicLink()) return { ...meta, before: null, contentDropped: true }
      if (!info.isFile()) throw new Error('不是普通文件')
      if (info.size > WORKTREE_SNAPSHOT_MAX_BYTES) return tooLarge(meta)
      const { text, encoding } = encodeExactly(await readFile(path))
      return { before: text, encoding, mode: info.mode, ...place }
    } catch (error) {
      if (isGone(error)) return { before: null, encoding: meta.encoding, ...place }
      throw unavailable(path, error)
    }
  }

  /** What each known path holds now. One that can't be read fails the whole checkpoint. */
  async function captureUndoCheckpointSnapshot(
    filesMap: UndoFiles,
    { touchOnly, lastBatchFiles, workspaceRoot }: CheckpointOptions = {},
  ): Promise<UndoFiles> {
    const known = Object.entries(filesMap).filter(([key]) => key)
    const entries = await mapWithConcurrency(known, CHECKPOINT_READS, async ([key, entry]) => {
      const last = lastBatchFiles?.[key]
      if (touchOnly && last && !touchOnly.has(key)) return last
      const now = await readUndoTrackedPathNow(key, entry, workspaceRoot)
      // Equal contents are one text in memory.
      const same = [last, entry].find((held) => held?.before === now.before && held.encoding === now.encoding)
      return same ? { ...now, before: same.before } : now
    })
    const snapshot: UndoFiles = Object.create(null)
    known.forEach(([key], i) => {
      snapshot[key] = entries[i]!
    })
    return snapshot
  }

  /** At the turn's end: the known paths that are not as it found them. Notes also what it has left there. */
  async function listChangedUndoPaths(record: TurnUndoRecord): Promise<string[]> {
    const isRemote = record.workspaceKind === 'ssh'
    const entries = Object.entries(record.files).map(([path, entry]) => ({ remote: isRemote, path, ...entry }))
    const unchanged = new Set<string>()
    const left: Record<string, string> = Object.create(null)
    for (const [remote, some] of Map.groupBy(entries, ({ remote }) => remote)) {
      const disk = openUndoDisk(record, remote)
      const paths = some.map(({ path }) => diskPathOf(path))
      const found = await identify(disk, (await survey(disk, paths)).found)
      for (const entry of some) {
        const now = found.get(diskPathOf(entry.path))
        const isSame = now?.kind === 'file' && !differInPermissions(now.mode, entry.mode ?? now.mode)
        if (now ? isSame && now.id === idOfEntry(entry) : entry.before === null) unchanged.add(entry.path)
        left[entry.path] = now?.id ?? ''
      }
    }
    record.left = left
    return Object.keys(record.files).filter((path) => !unchanged.has(path))
  }

  // ---- Restoring -----------------------------------------------------------------------------------------------

  /** Never fails; one failure doesn't stop the others. */
  async function restoreUndoFilesConcurrent(
    plan: RestorePlan,
    items: readonly UndoRestoreItem[],
    folders: AsideFolders,
    share?: TreeShare,
  ): Promise<RestoreReport> {
    const result: RestoreReport = { restored: [], errors: [], setAside: [], leftAlone: [], missed: [], safeIds: [] }
    const written = new Map(plan.writes.map((write) => [diskPathOf(write.path), write]))
    const allowed: UndoRestoreItem[] = []
    for (const item of items) {
      if (await holdsLaterNotes(item, written.get(diskPathOf(item.path)))) result.leftAlone.push(item.path)
      else
        await assertItemAllowed(item).then(
          () => allowed.push(item),
          (error) => result.errors.push({ path: item.path, error: messageOf(error) }),
        )
    }
    const kept = new Set(share?.kept)
    const stepTo = (item: UndoRestoreItem) => stepOf(item, written.get(diskPathOf(item.path)))
    for (const remote of [true, false]) {
      const ofGit = remote === (plan.workspaceKind === 'ssh') ? share : undefined
      const steps = [...allowed.filter((item) => item.remote === remote).map(stepTo), ...(ofGit?.steps ?? [])]
      const texts = plan.overwritten.filter((text) => text.remote === remote)
      if (!steps.length && !texts.length) continue
      try {
        const disk = openUndoDisk(plan, remote)
        const asideFolder = folders[remote ? 'onHost' : 'here']
        const report = await restoreSafely(disk, steps, {
          proof: { written, kept },
          asideFolder,
          checkOut: ofGit?.checkOut,
          inOrder: (paths, change) => inOrderOnDisk(disk, paths, change),
        })
        addTo(result, report)
        // What has no place to go back to is only in the record, which ends with the rollback.
        const isLeft = ({ path }: RestoreStep) => report.leftAlone.includes(path)
        const safe = new Set([
          ...kept,
          ...report.safeIds,
          ...steps.flatMap((step) => (isLeft(step) ? [] : (step.wanted?.id ?? []))),
        ])
        const lost = [
          ...steps.flatMap((step) =>
            isLeft(step) && step.wanted?.bytes ? { path: step.path, bytes: step.wanted.bytes } : [],
          ),
          ...texts.map(({ path, before, encoding }) => ({
            path: diskPathOf(path),
            bytes: decodeWriteData(before ?? '', encoding),
          })),
        ].filter(({ bytes }) => !safe.has(contentId(bytes)))
        addTo(result, { setAside: await setTextsAside(disk, lost, asideFolder) })
      } catch (error) {
        for (const { path } of steps) result.errors.push({ path, error: messageOf(error) })
      }
    }
    return result
  }

  /** All conversations keep what they are to remember in one file: what others have noted since would go with the turn. */
  async function holdsLaterNotes({ path: key, remote, workspaceRoot }: UndoRestoreItem, write?: ToolWrite) {
    if (remote || localPathOf(key, workspaceRoot) !== zolvarMdPath()) return false
    const notes = await readFile(zolvarMdPath()).catch(() => null)
    return notes !== null && contentId(notes) !== write?.id
  }

  async function inOrderOnDisk<T>(disk: UndoDisk, paths: readonly string[], change: () => Promise<T>): Promise<T> {
    const full = paths.map(disk.fullPath)
    const target = deps.resolveCallWorkspaceTarget()
    const keys = disk.isRemote
      ? full.map((path) => fileKeyOnHost(target, path))
      : await Promise.all(full.map(fileKeyHere))
    return inOrderOfFiles(keys, change)
  }

  async function openAsideFolders(plan: Workspace & { sessionId: string }): Promise<AsideFolders> {
    const folderIn = (dataFolder: string) => `${asideFolderOf(dataFolder, plan.sessionId.trim())}/${fileStamp()}`
    const onHost = plan.workspaceKind === 'ssh' ? folderIn(await dataFolderOf(plan)) : ''
    return { here: folderIn(turnUndo.dataFolder), onHost }
  }

  /** On the machine that has the workspace, so that its files are moved and never travel. */
  async function dataFolderOf({ workspaceKind, workspaceRoot }: Workspace): Promise<string> {
    if (workspaceKind !== 'ssh') return turnUndo.dataFolder
    const ssh = deps.requireSshForCall()
    return posix.join(ssh.getHomeDir() || (await ssh.primeHomeDir?.()) || workspaceRoot || '/', HOST_DATA_FOLDER)
  }

  async function assertItemAllowed({ path: key, remote, workspaceRoot }: UndoRestoreItem) {
    if (remote) {
      const host = getRemoteFs()
      if (!host) throw codedError('REMOTE_NOT_CONNECTED', '远程工作区未连接，无法撤回文件')
      remotePathOf(host, key, workspaceRoot)
      return
    }
    const path = localPathOf(key, workspaceRoot)
    // A link is replaced itself, so only the folders above it count.
    await assertRestorable(path, join(await resolveRealPath(dirname(path)), basename(path)))
  }

  /**
   * A restore in the call's own folders goes ahead in every sandbox mode. Elsewhere it is a write like any other, unless
   * the user himself takes the turn back and no link leads to another file.
   */
  async function assertRestorable(path: string, place: string) {
    const roots = writeRootsForCall()
    const isFolder = path !== zolvarMdPath() // the one file among them
    if (isFolder && roots.includes(path)) throw codedError('PATH_NOT_ALLOWED', '不能撤回工作区目录本身')
    if (isAllowedPath(path, roots)) {
      if (isAllowedPath(place, roots)) return
      const realRoots = await Promise.all(roots.map((root) => resolveRealPath(root).catch(() => root)))
      if (isAllowedPath(place, realRoots)) return
    }
    if (deps.isCallByUser() && place === path) return
    await deps.assertSandboxWritable(path, 'undo.rollback')
  }

  /** The scope in which a turn's files are restored: the turn's own workspace, whatever the window shows. */
  function undoRestoreCallContext(plan: Workspace, sessionId?: string | null): CallScope {
    const candidates = [plan.runWorkspaceRoot, deps.getActiveRunWorkspaceRoot()].map((root) => root?.trim() || null)
    const runWorkspaceRoot =
      plan.workspaceKind === 'ssh'
        ? candidates.find(isRemoteWorkspacePath) // a bare path would be taken for a folder of this machine
        : (candidates.find(Boolean) ?? plan.workspaceRoot?.trim())
    return { runWorkspaceRoot: runWorkspaceRoot || null, sessionId: sessionId || null }
  }

  return {
    openGitTarget,
    openUndoDisk,
    locateUndoWrite,
    prepareUndoForCommand,
    expectCommand,
    forgetTrackedFiles,
    runAsCommandOfTurn,
    readWorkTimes,
    captureUndoWrite,
    captureUndoCheckpointSnapshot,
    listChangedUndoPaths,
    restoreUndoFilesConcurrent,
    openAsideFolders,
    undoRestoreCallContext,
  }
}
export type UndoCapture = ReturnType<typeof createUndoCapture>

const diskPathOf = (key: string) =>
  key.startsWith(LOCAL_PATH_PREFIX) ? undoRelativeKey(key.slice(LOCAL_PATH_PREFIX.length), '') : key

function stepOf(item: UndoRestoreItem, write?: ToolWrite): RestoreStep {
  const { path, before, encoding, mode, isUnsure, left, held } = item
  const bytes = before === null ? null : decodeWriteData(before, encoding)
  const wanted = bytes && { id: contentId(bytes), bytes, mode }
  // The turn has left it as it is wanted: what is new in it since is the user's.
  const isOfTurn = (id: string) => isOwnText(write, id) || held?.some((entry) => idOfEntry(entry) === id)
  const isBack = left === (wanted?.id ?? '') && (({ id }: Identified) => id === left || !isOfTurn(id))
  return { path: diskPathOf(path), wanted, isUnsure, ...(isBack && { isBack }) }
}

/**
 * The checkpoint repeats what the record holds. Where that is "no file", the content is lost instead: a restore must
 * not delete a file that was there.
 */
const tooLarge = (meta: UndoFileEntry): UndoFileEntry =>
  meta.before === null ? { ...meta, contentDropped: true } : meta
