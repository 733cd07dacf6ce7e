// The gateway's half of turn undo: it hands over what writes replaced, reads files for checkpoints, and restores them.

import { chmod, mkdir, readFile, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, posix, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import {
  assertAllowedPath,
  isAllowedPath,
  isPathMissingError,
  resolveRealPath,
} from '../../foundation/workspace/path-policy.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import type { CallScope } from '../../foundation/workspace/target.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { decodeWriteData, encodeExactly } from '../files/file-content.ts'
import type { RemoteFs } from '../files/remote-fs.ts'
import { WORKTREE_SNAPSHOT_MAX_BYTES } from '../git/git-target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import type { TurnRollbackPlan, UndoRestoreItem } from './turn-rollback.ts'
import type { TurnUndo, UndoFileEntry, UndoFiles } from './turn-undo.ts'

const CHECKPOINT_READS = 8
const RESTORES = 6
const REMOTE_DELETE_TIMEOUT_MS = 15_000
const PERMISSION_BITS = 0o7777

/** Each function answers for the gateway call that it runs in. */
export interface UndoCaptureDeps {
  turnUndo: TurnUndo | null
  defaultCwd: string | null
  workspaceRootForUndo(): string | null
  getActiveRunWorkspaceRoot(): string | null
  cwdForCall(): string | null
  writeRootsForCall(): string[]
  assertSandboxWritable(absPath: string, tool: string, options?: { remote?: boolean }): Promise<void>
  getRemoteFs(): RemoteFs | null
  requireSshForCall(): SshSession
}

/** What a write replaced, for the undo record of its turn. */
export interface UndoWrite {
  undoSessionId?: string
  undoTurnId?: string
  filePath: string
  /** Null: the path did not exist, and undoing deletes it. */
  beforeText: string | null
  encoding?: string
  /** The permissions that the file had, on this machine. */
  mode?: number
  remote?: boolean
}

export interface CheckpointOptions {
  /** Only these are read when the newest checkpoint still holds for the others. */
  touchOnly?: ReadonlySet<string> | null
  lastBatchFiles?: UndoFiles
  /** Where the keys start. */
  workspaceRoot?: string | null
}

interface RemotePath {
  path: string
  isExact: boolean
}

export interface RestoreError {
  path: string
  error: string
}

/** Also when a folder of the path has become a file. */
const isGone = (error: unknown) =>
  isPathMissingError(error) || (error as NodeJS.ErrnoException | null)?.code === 'ENOTDIR'

export function createUndoCapture(deps: UndoCaptureDeps) {
  const { turnUndo, cwdForCall, defaultCwd, writeRootsForCall, getRemoteFs } = deps

  /** Never fails, since the write has happened. */
  function captureUndoWrite({ undoSessionId, undoTurnId, ...write }: UndoWrite) {
    if (!turnUndo || !undoSessionId || !undoTurnId) return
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
    return resolve(workspaceRoot || cwdForCall() || defaultCwd || '', key)
  }

  /** `isExact`: the usual road to the host takes the name as it is, without trimming or unquoting it. */
  function remotePathOf(remote: RemoteFs, key: string, workspaceRoot?: string | null): RemotePath {
    const path = posix.resolve('/', workspaceRoot || remote.root, key)
    return { path, isExact: remote.resolve(path) === path }
  }

  /** Null for a file that is too large to keep. */
  async function readOnHost(remote: RemoteFs, { path, isExact }: RemotePath): Promise<Buffer | null> {
    if (!isExact) {
      const { buf } = await deps.requireSshForCall().sftpReadFile(path, WORKTREE_SNAPSHOT_MAX_BYTES + 1)
      return buf.length > WORKTREE_SNAPSHOT_MAX_BYTES ? null : buf
    }
    const { data, truncated } = await remote.readFile(path, 'base64', { maxBytes: WORKTREE_SNAPSHOT_MAX_BYTES })
    return truncated ? null : Buffer.from(data, 'base64')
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
      const place = remotePathOf(remote, relPath, workspaceRoot)
      try {
        const bytes = await readOnHost(remote, place)
        if (!bytes) return tooLarge(meta)
        const { text, encoding } = encodeExactly(bytes)
        return { before: text, encoding, remote: true }
      } catch (error) {
        if (isPathMissingError(error)) return { before: null, encoding: meta.encoding, remote: true }
        throw unavailable(relPath, error)
      }
    }

    const path = assertAllowedPath(localPathOf(relPath, workspaceRoot), writeRootsForCall())
    const place = meta.remote === false && { remote: false }
    try {
      const info = await stat(path)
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

  // ---- Restoring -----------------------------------------------------------------------------------------------

  async function restoreUndoFile(item: UndoRestoreItem): Promise<void> {
    if (item.remote) await restoreOnHost(item)
    else if (item.before === null) await removeHere(item)
    else await writeHere(item, decodeWriteData(item.before, item.encoding))
  }

  async function restoreOnHost({ path: key, before, encoding, workspaceRoot }: UndoRestoreItem) {
    const remote = getRemoteFs()
    if (!remote) throw codedError('REMOTE_NOT_CONNECTED', '远程工作区未连接，无法撤回文件')
    const place = remotePathOf(remote, key, workspaceRoot)
    const { path, isExact } = place
    if (before === null) {
      const command = `rm -f ${shellQuoteSingle(path)}`
      const { code, stderr } = await deps.requireSshForCall().exec(command, remote.root, REMOTE_DELETE_TIMEOUT_MS)
      if (code !== 0) throw new Error(stderr.trim() || '远程删除文件失败')
      return
    }
    const bytes = decodeWriteData(before, encoding)
    const now = await readOnHost(remote, place).catch(() => null)
    if (now?.equals(bytes)) return
    if (isExact) {
      await remote.writeFile(path, before, encoding, null)
      return
    }
    const ssh = deps.requireSshForCall()
    await ssh.sftpMkdirp(posix.dirname(path))
    await ssh.sftpWriteFile(path, bytes)
  }

  async function removeHere({ path: key, workspaceRoot }: UndoRestoreItem) {
    const path = localPathOf(key, workspaceRoot)
    // A link is removed itself, so only the folders above it count.
    await assertRestorable(path, join(await resolveRealPath(dirname(path)), basename(path)))
    await rm(path, { recursive: true, force: true }).catch((error) => {
      if (!isGone(error)) throw error
    })
  }

  /** In place, so that links and permissions stay. */
  async function writeHere({ path: key, mode, workspaceRoot }: UndoRestoreItem, bytes: Buffer) {
    const path = localPathOf(key, workspaceRoot)
    await assertRestorable(path, await resolveRealPath(path))
    if (!(await holds(path, bytes))) {
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, bytes).catch(async (error) => {
        if (error.code !== 'EISDIR') throw error
        await rmdir(path) // an empty folder has taken the place of the file
        await writeFile(path, bytes)
      })
    }
    if (mode === undefined) return
    const now = await stat(path)
    if ((now.mode & PERMISSION_BITS) !== (mode & PERMISSION_BITS)) await chmod(path, mode & PERMISSION_BITS)
  }

  /** A restore in the call's own folders goes ahead in every sandbox mode; elsewhere it is a write like any other. */
  async function assertRestorable(path: string, place: string) {
    const roots = writeRootsForCall()
    if (roots.includes(path)) throw codedError('PATH_NOT_ALLOWED', '不能撤回工作区目录本身')
    if (isAllowedPath(path, roots)) {
      if (isAllowedPath(place, roots)) return
      const realRoots = await Promise.all(roots.map((root) => resolveRealPath(root).catch(() => root)))
      if (isAllowedPath(place, realRoots)) return
    }
    await deps.assertSandboxWritable(path, 'undo.rollback')
  }

  /** Names that are links to one file get one content, the first and so the oldest. */
  async function withoutOtherNames(items: readonly UndoRestoreItem[]): Promise<UndoRestoreItem[]> {
    const files = await mapWithConcurrency(items, CHECKPOINT_READS, async ({ remote, path, workspaceRoot }) => {
      const info = remote ? null : await stat(localPathOf(path, workspaceRoot), { bigint: true }).catch(() => null)
      return info && `${info.dev}:${info.ino}`
    })
    const seen = new Set<string>()
    return items.filter((_, i) => !files[i] || seen.size !== seen.add(files[i]).size)
  }

  /** Never fails; one failure doesn't stop the others. */
  async function restoreUndoFilesConcurrent(
    items: readonly UndoRestoreItem[] | null | undefined,
    limit = RESTORES,
  ): Promise<{ restored: number; errors: RestoreError[] }> {
    const errors: RestoreError[] = []
    const all = items ?? []
    // A file may have to make room for the folder of another one.
    const restore = (items: readonly UndoRestoreItem[]) =>
      mapWithConcurrency(items, limit, async (item) => {
        try {
          await restoreUndoFile(item)
        } catch (error) {
          errors.push({ path: item.path, error: messageOf(error) })
        }
      })
    await restore(all.filter(({ before }) => before === null))
    await restore(await withoutOtherNames(all.filter(({ before }) => before !== null)))
    return { restored: all.length - errors.length, errors }
  }

  /** The scope in which a turn's files are restored: the turn's own workspace, whatever the window shows. */
  function undoRestoreCallContext(
    plan: Pick<TurnRollbackPlan, 'workspaceKind' | 'workspaceRoot' | 'runWorkspaceRoot'>,
    sessionId?: string | null,
  ): CallScope {
    const candidates = [plan.runWorkspaceRoot, deps.getActiveRunWorkspaceRoot()].map((root) => root?.trim() || null)
    const runWorkspaceRoot =
      plan.workspaceKind === 'ssh'
        ? candidates.find(isRemoteWorkspacePath) // a bare path would be taken for a folder of this machine
        : (candidates.find(Boolean) ?? plan.workspaceRoot?.trim())
    return { runWorkspaceRoot: runWorkspaceRoot || null, sessionId: sessionId || null }
  }

  return {
    captureUndoWrite,
    readUndoTrackedPathNow,
    captureUndoCheckpointSnapshot,
    restoreUndoFile,
    restoreUndoFilesConcurrent,
    undoRestoreCallContext,
  }
}
export type UndoCapture = ReturnType<typeof createUndoCapture>

/** After a shell command every known file is restored: most are as they were, and some are read-only. */
async function holds(path: string, bytes: Buffer): Promise<boolean> {
  const info = await stat(path).catch(() => null)
  return Boolean(info?.isFile() && info.size === bytes.length && (await readFile(path)).equals(bytes))
}

/**
 * The checkpoint repeats what the record holds. Where that is "no file", the content is lost instead: a restore must
 * not delete a file that was there.
 */
const tooLarge = (meta: UndoFileEntry): UndoFileEntry =>
  meta.before === null ? { ...meta, contentDropped: true } : meta
