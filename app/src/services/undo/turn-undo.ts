// What each agent turn changed in its workspace, session by session, so that turns can be taken back.
import { tmpdir } from 'node:os'
import { resolve } from 'node:path'
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import { isRemoteWorkspacePath, normalizeRemotePath, parseWorkspaceInput } from '../../foundation/workspace/target.ts'
import { decodeWriteData } from '../files/file-content.ts'
import { captureGitWorkingBaseline, type GitStart, type RemoteGitWorkingBaseline } from '../git/turn-baseline.ts'
import type { TurnEnd } from '../git/turn-end.ts'
import type { TrackedFiles } from '../git/turn-file-facts.ts'
import { createLocalDisk } from './local-disk.ts'
import { createOtherWriters } from './other-writers.ts'
import { createTurnRollback } from './turn-rollback.ts'
import type { AsideFolders } from './undo-capture.ts'
import { contentId, type Found, survey, undoRelativeKey } from './undo-disk.ts'
import { idOfEntry, isSameText, readEntryNow, type UndoFileEntry, type UndoFiles } from './undo-entry.ts'
import { createTurnUndoStore } from './undo-store.ts'

const MAX_BATCHES_PER_TURN = 32
const DEFAULT_MAX_STACK = AGENT_LIMITS_DEFAULTS.maxUndoSteps

/** `git`: the workspace was a repository when the turn began, and git puts its files back. */
export type UndoStrategy = 'git' | 'snapshot'
export type WorkspaceKind = 'local' | 'ssh'

/** A state that the turn can go back to. */
export interface UndoBatch {
  id: string
  round: number
  files: UndoFiles
  createdAt: number
  /** How many checkpoints this one stands for. */
  mergedCount?: number
  contentDropped?: true
}

/** What the file tools did to one path. Contents are named by their `contentId`. */
export interface ToolWrite {
  path: string
  /** What they wrote last. */
  id: string
  /** What they wrote before that, and what stood there at the turn's start: both may be written over. */
  past?: string[]
  /** Of a file that had other names too. */
  inode?: string
  /** A command ran before the record learnt of the path. */
  afterCommand?: boolean
  /** And the file was not as the turn had found it, or not there. */
  foundChanged?: boolean
}

export interface OverwrittenText extends UndoFileEntry {
  path: string
}

/** The tool batch under way. */
export interface ToolBatch {
  /** What each path held before its first write since the batch began. */
  before: Map<string, UndoFileEntry>
  /** What is still as the checkpoint before had it. */
  known: UndoFiles
  checkpointAsked: boolean
  checkpoint: UndoBatch | null
  runsShell: boolean
  /** An earlier batch whose checkpoint was still being read: later writes change what that finds. */
  unread?: ToolBatch
}

export interface TurnUndoRecord {
  turnId: string
  sessionId: string
  strategy: UndoStrategy
  workspaceKind: WorkspaceKind
  workspaceRoot: string | null
  /** The workspace of the run, as an SSH URI where one is known. */
  runWorkspaceRoot: string | null
  gitHead: string | null
  /** A commit of the whole working tree as the turn found it. */
  gitStashSha: string | null
  /** Null: unknown, which is not the same as none. */
  gitUntrackedAtStart: string[] | null
  gitStart?: GitStart
  gitTracked?: TrackedFiles
  /** Later changes are the user's. Absent or null: nobody knows which these are. */
  gitEnd?: TurnEnd | null
  /** By the clock of the workspace's disk. Absent for a host that did not tell it. */
  startedAt?: number
  /** The end was seen: `touchedPaths` are those that the turn left changed. */
  endSeen?: boolean
  /** After a command, what the turn left at each known path, empty for no file. */
  left?: Record<string, string>
  /** Absent in older records. */
  writes?: ToolWrite[]
  /** Texts that the tools found and wrote over, and that were neither theirs nor as the turn had found them. */
  overwritten?: OverwrittenText[]
  /** A shell command or a foreign tool ran, whose changes are not captured path by path. */
  shellMutated: boolean
  /** A command was to write outside the workspace, where nothing is kept. */
  wroteOutside?: true
  /** What each known path held before the turn first changed it. */
  files: UndoFiles
  /** Oldest first. */
  batches: UndoBatch[]
  batchSeq?: number
  toolBatch?: ToolBatch
  /** When its commands ran, by this machine's clock. Not stored. */
  atWork?: { from: number; to: number }[]
  /** Where HEAD stood after its last command that uses git. Not stored. */
  headSeen?: string
  /** Its commands in the background that end with a commit or the like. Not stored. */
  gitJobs?: number
  /** Somebody else has committed or changed the branch. */
  hasForeignCommits?: boolean
  /** The rollbacks that have begun and not ended; but for the newest they were cut. What they set aside lies there. */
  rollbacksBegun?: AsideFolders[]
  rolledBack: boolean
  createdAt: number
  finalized: boolean
  /** In the order of the first touch. */
  touchedPaths?: string[]
  contentDropped?: true
}

export interface SessionUndoState {
  activeTurnId: string | null
  /** The finished turns, oldest first. */
  stack: string[]
  /** In the order in which the turns began. */
  records: Map<string, TurnUndoRecord>
}

export interface TurnUndoOptions {
  /** Without it everything stays in memory. */
  userDataPath?: string
  /** How many turns can be taken back. */
  maxStack?: () => number
}

export interface TurnIds {
  sessionId?: string | null
  /** The active turn when absent. */
  turnId?: string | null
}

export interface TurnBegin extends TurnIds {
  workspaceKind?: string | null
  workspaceRoot?: string | null
  runWorkspaceRoot?: string | null
  remoteGitBaseline?: RemoteGitWorkingBaseline | null
  /** By the clock of the SSH host. */
  startedAt?: number
}

export interface CapturedWrite extends TurnIds {
  filePath: string
  /** Null only for a path that did not exist. */
  beforeText?: string | null
  encoding?: string
  /** The file before the write; needed for the first write of a path. */
  found?: Found
  written?: Buffer
  remote?: boolean
  workspaceRoot?: string | null
}

export interface BatchCheckpoint extends TurnIds {
  round?: number
  merged?: number
  touchedPaths?: readonly string[]
  /** The batch runs a shell command. */
  fullSnapshot?: boolean
  filesSnapshot?: UndoFiles
  /** For which the files were read, since the next one may have begun meanwhile. */
  toolBatch?: ToolBatch
}

export interface TurnOutcome extends TurnIds {
  gitEnd?: TurnEnd | null
  /** The known paths that are not as the turn found them. Absent when nobody saw its end. */
  changedPaths?: string[]
}

export type TurnUndo = ReturnType<typeof createTurnUndoService>

const copyFiles = (files: UndoFiles = {}): UndoFiles => Object.assign(Object.create(null), files)

const NO_GIT_STATE = { gitUntrackedAtStart: null, gitStart: undefined, gitTracked: undefined, gitEnd: undefined }
const NO_CONTENTS = { batches: [], writes: [], overwritten: undefined, left: undefined }

export function createTurnUndoService({ userDataPath, maxStack }: TurnUndoOptions = {}) {
  const store = userDataPath ? createTurnUndoStore(userDataPath) : null
  const states = new Map<string, SessionUndoState>()

  /** Null for an empty session id. */
  function stateOf(sessionId: unknown): SessionUndoState | null {
    const id = trimmed(sessionId)
    if (!id) return null
    let state = states.get(id)
    if (!state) {
      state = store?.loadSessionSync(id) ?? { activeTurnId: null, stack: [], records: new Map() }
      states.set(id, state)
    }
    return state
  }

  /** With the turns that another process has recorded meanwhile. */
  function currentState(sessionId: unknown): SessionUndoState | null {
    const id = trimmed(sessionId)
    if (states.has(id) && store?.isChangedElsewhere(id)) states.delete(id)
    return stateOf(id)
  }

  function saveNow(sessionId: string, state: SessionUndoState) {
    store?.writeSessionNow(sessionId, state).catch((error) => {
      console.warn('[undo] 快照落盘失败', error?.message ?? error)
    })
  }

  /** Null for a turn that takes no more captures. */
  function openRecord({ sessionId, turnId }: TurnIds) {
    const state = stateOf(sessionId)
    const record = state?.records.get(trimmed(turnId) || textOf(state.activeTurnId))
    return state && record && !record.rolledBack ? { state, record } : null
  }

  /** There is no fallback to the active turn. */
  function getRecord(sessionId: unknown, turnId: unknown): TurnUndoRecord | null {
    return stateOf(sessionId)?.records.get(trimmed(turnId)) ?? null
  }

  async function beginTurn({
    remoteGitBaseline,
    startedAt: startedThere,
    ...begin
  }: TurnBegin): Promise<
    | { ok: true; turnId: string; strategy: UndoStrategy; fileCount: number; gitStashSha: string | null }
    | { ok: false; error: string }
  > {
    const sessionId = trimmed(begin.sessionId)
    const turnId = trimmed(begin.turnId)
    if (!sessionId || !turnId) return { ok: false, error: 'sessionId / turnId 必填' }
    const workspaceKind = inferUndoWorkspaceKind(begin)
    const workspaceRoot = normalizeUndoWorkspaceRoot(workspaceKind, begin.workspaceRoot)
    const startedAt = workspaceKind === 'ssh' ? startedThere : Date.now()
    const baseline =
      workspaceKind === 'ssh'
        ? remoteGitBaseline?.isGitRepo
          ? remoteGitBaseline
          : null
        : await takeLocalBaseline(workspaceRoot)

    const createdAt = Date.now()
    const files = copyFiles(baseline?.files)
    const start: UndoBatch = { id: 'b0', round: 0, files: copyFiles(files), createdAt }
    const record: TurnUndoRecord = {
      turnId,
      sessionId,
      strategy: baseline ? 'git' : 'snapshot',
      workspaceKind,
      workspaceRoot,
      runWorkspaceRoot: normalizeUndoRunWorkspaceRoot(workspaceKind, begin.runWorkspaceRoot, begin.workspaceRoot),
      gitHead: baseline?.head || null,
      gitStashSha: baseline?.stashSha || null,
      gitUntrackedAtStart: baseline?.untracked || null,
      gitStart: baseline?.gitStart,
      startedAt,
      writes: [],
      shellMutated: false,
      files,
      batches: [start],
      toolBatch: { before: new Map(), known: start.files, checkpointAsked: true, checkpoint: start, runsShell: false },
      rolledBack: false,
      createdAt,
      finalized: false,
      touchedPaths: [],
    }
    const state = currentState(sessionId)!
    state.records.delete(turnId) // so that the new one is the last
    state.records.set(turnId, record)
    state.activeTurnId = turnId
    saveNow(sessionId, state)
    const { strategy, gitStashSha } = record
    return { ok: true, turnId, strategy, fileCount: countOf(files), gitStashSha }
  }

  /** After the write, with what it replaced. The first content of a path is the one that counts. */
  function captureWrite({
    filePath,
    beforeText,
    encoding,
    found,
    written,
    remote,
    workspaceRoot,
    ...ids
  }: CapturedWrite) {
    const open = openRecord(ids)
    if (!open) return { ok: false, skipped: true }
    const { state, record } = open
    const isRemote = remote ?? record.workspaceKind === 'ssh'
    // By the turn's own root: a call may work in another folder, such as a worktree with the same files.
    const key =
      record.workspaceKind === 'ssh' && !isRemote
        ? LOCAL_PATH_PREFIX + textOf(filePath)
        : undoRelativeKey(filePath, record.workspaceRoot ?? workspaceRoot)
    if (!key) return { ok: false, skipped: true }
    const entry: UndoFileEntry = {
      before: beforeText ?? null,
      encoding: encoding === 'base64' ? 'base64' : 'utf8',
      ...(record.workspaceKind === 'ssh' ? { remote: isRemote } : isRemote && { remote: true }),
      ...(found && { mode: found.mode }),
    }
    const existed = key in record.files
    noteToolWrite(record, key, entry, { found, written })
    noteWriteInBatch(record, key, entry)
    markTouchedPaths(record, [key])
    store?.scheduleSave(record.sessionId, state)
    return existed ? { ok: true, skipped: true, existed } : { ok: true, captured: true, path: key }
  }

  /**
   * A tool batch that may change files is about to run. Whoever runs the batch says so; otherwise it counts from the
   * moment when its checkpoint is asked for, which a first quick write may precede.
   */
  function beginToolBatch(ids: TurnIds) {
    const open = openRecord(ids)
    if (open) nextToolBatch(open.record)
  }

  /** The turn that the session is in, as far as this process has run it. */
  function runningRecord(sessionId: unknown): TurnUndoRecord | null {
    const record = openRecord({ sessionId: trimmed(sessionId) })?.record
    return record?.toolBatch ? record : null
  }

  /** From now on files may change without the record learning of it. */
  function noteCommand(record: TurnUndoRecord, gitTracked?: TrackedFiles) {
    Object.assign(record, { shellMutated: true, gitTracked })
    const state = stateOf(record.sessionId)
    if (state?.records.get(record.turnId) === record) saveNow(record.sessionId, state)
  }

  function noteWriteOutside(sessionId: string | null) {
    const record = runningRecord(sessionId)
    if (!record || record.wroteOutside) return
    record.wroteOutside = true
    saveNow(record.sessionId, stateOf(record.sessionId)!)
  }

  /** Before the files are read for a checkpoint. What the batch knows of them needs no reading. */
  function openBatchCheckpoint(record: TurnUndoRecord, runsShell: boolean): ToolBatch {
    const batch = !record.toolBatch || record.toolBatch.checkpointAsked ? nextToolBatch(record) : record.toolBatch
    return Object.assign(batch, { checkpointAsked: true, runsShell })
  }

  function captureBatchCheckpoint({
    round,
    merged,
    touchedPaths = [],
    fullSnapshot,
    filesSnapshot,
    toolBatch,
    ...ids
  }: BatchCheckpoint) {
    const open = openRecord(ids)
    if (!open) return { ok: false, skipped: true }
    const { state, record } = open
    markTouchedPaths(record, touchedPaths)
    if (fullSnapshot) {
      record.shellMutated = true
      markTouchedPaths(record, Object.keys(record.files))
    }
    const { batches } = record
    const mergedBatches = batches.length >= MAX_BATCHES_PER_TURN ? mergeOldestBatch(batches) : 0
    const batch: UndoBatch = {
      id: nextBatchId(record),
      round: Number(round) || batches.length,
      files: copyFiles(filesSnapshot ?? record.files),
      createdAt: Date.now(),
    }
    batches.push(batch)
    attachToToolBatch(record, toolBatch ?? openBatchCheckpoint(record, Boolean(fullSnapshot)), batch)
    store?.scheduleSave(record.sessionId, state)
    return {
      ok: true,
      batchId: batch.id,
      batchIndex: batches.length - 1,
      merged: Number(merged) || 0,
      mergedBatches,
      fileCount: countOf(record.files),
    }
  }

  /** For a tool that replaces or deletes local files by itself. It calls the answer with those that it has written. */
  async function watchLocalWrites(ids: TurnIds, workspaceRoot: string, paths: readonly string[]) {
    const { found } = await survey(createLocalDisk(workspaceRoot), paths)
    const entryAt = (path: string) => readEntryNow(resolve(workspaceRoot, path))
    const before = new Map(paths.map((path) => [path, entryAt(path)]))
    return (writtenPaths: readonly string[]) => {
      for (const path of writtenPaths) {
        const [old, now] = [before.get(path), entryAt(path)]
        if (!old) {
          capturePlanApplyPaths({ ...ids, workspaceRoot, paths: [path], written: true })
          continue
        }
        const write = { filePath: resolve(workspaceRoot, path), beforeText: old.before, encoding: old.encoding }
        const written = now?.before == null ? undefined : decodeWriteData(now.before, now.encoding)
        captureWrite({ ...ids, ...write, found: found.get(path), written, remote: false, workspaceRoot })
      }
    }
  }

  /** Before the apply it keeps what the files hold; after it, with `written`, it notes their content as the turn's own. */
  function capturePlanApplyPaths({
    sessionId,
    turnId,
    paths,
    workspaceRoot,
    written,
  }: TurnIds & { paths?: readonly string[]; workspaceRoot?: string | null; written?: boolean }) {
    const state = stateOf(sessionId)
    const record = getRecord(sessionId, turnId)
    if (!state || !record || record.rolledBack) return { ok: false }
    const root = workspaceRoot?.trim() ? resolve(workspaceRoot) : null
    let captured = 0
    for (const path of Array.isArray(paths) ? paths : []) {
      const given = undoRelativeKey(path, root)
      if (!given) continue
      const absolute = resolve(root ?? '', given)
      const key = root ? undoRelativeKey(absolute, record.workspaceRoot ?? root) : given
      if (!key) continue
      // The files of an SSH workspace are not on this machine: there a missing one would mean nothing.
      const entry = record.workspaceKind === 'ssh' ? null : readEntryNow(absolute)
      if (written) notePlanWrite(record, key, entry)
      else if (entry) {
        if (key in record.files) keepUnknownText(record, key, entry)
        record.files[key] ??= entry
      }
      markTouchedPaths(record, [key])
      captured++
    }
    if (captured) saveNow(record.sessionId, state)
    return { ok: true, captured }
  }

  function finalizeTurn({ sessionId, turnId, gitEnd, changedPaths }: TurnOutcome) {
    const state = stateOf(sessionId)
    if (!state) return { ok: false }
    const id = trimmed(turnId) || textOf(state.activeTurnId)
    const record = state.records.get(id)
    if (!record) return { ok: false, error: '未找到 turn 记录' }
    if (!record.finalized && changedPaths) {
      markTouchedPaths(record, changedPaths)
      const changed = new Set(changedPaths)
      record.touchedPaths = record.touchedPaths?.filter((path) => changed.has(path))
      Object.assign(record, { gitEnd, endSeen: true })
    }
    record.finalized = true
    record.toolBatch = undefined
    if (state.activeTurnId === id) state.activeTurnId = null
    if (!state.stack.includes(id)) state.stack.push(id)
    trimStack(state)
    saveNow(record.sessionId, state)
    const { strategy, files } = record
    return { ok: true, turnId: id, strategy, fileCount: countOf(files), stackDepth: state.stack.length }
  }

  function trimStack({ stack, records }: SessionUndoState) {
    const wanted = Number(maxStack?.())
    const depth = Number.isFinite(wanted) && wanted >= 1 ? Math.floor(wanted) : DEFAULT_MAX_STACK
    for (const turnId of stack.splice(0, Math.max(stack.length - depth, 0))) records.delete(turnId)
    // Of a turn that was taken back only that is still asked, and on which host it has set files aside.
    for (const record of records.values())
      if (record.rolledBack) Object.assign(record, { ...NO_GIT_STATE, ...NO_CONTENTS, files: copyFiles() })
  }

  function clearSession(sessionId: unknown) {
    const id = trimmed(sessionId)
    states.delete(id)
    store?.deleteSession(id).catch(() => {}) // the session is gone either way
    return { ok: true }
  }

  const dataFolder = userDataPath ?? tmpdir()

  /** Before anything changes: a rollback that is cut is told of by the next one. Answers those that were cut before. */
  async function beginRollback({ sessionId, turnId }: TurnIds, folders: AsideFolders): Promise<AsideFolders[]> {
    const [state, record] = [stateOf(sessionId), getRecord(sessionId, turnId)]
    const cut = record?.rollbacksBegun ?? []
    if (!state || !record) return cut
    record.rollbacksBegun = [...cut, folders]
    await store?.writeSessionNow(record.sessionId, state)
    return cut
  }

  async function endRollback({ sessionId, turnId }: TurnIds, folders: AsideFolders) {
    const [state, record] = [stateOf(sessionId), getRecord(sessionId, turnId)]
    if (!state || !record) return
    record.rollbacksBegun = record.rollbacksBegun?.filter((begun) => begun !== folders)
    saveNow(record.sessionId, state)
  }

  /** Before the program ends: a turn can then be taken back after the next start. */
  async function flush() {
    await store?.flush()
  }

  const { entryBefore, ...otherWriters } = createOtherWriters({ sessions: states, getRecord, runningRecord })

  return {
    beginTurn,
    captureWrite,
    beginToolBatch,
    runningRecord,
    noteCommand,
    noteWriteOutside,
    openBatchCheckpoint,
    captureBatchCheckpoint,
    watchLocalWrites,
    capturePlanApplyPaths,
    finalizeTurn,
    clearSession,
    dataFolder,
    beginRollback,
    endRollback,
    flush,
    getRecord,
    listRecords: (sessionId: unknown) => [...(stateOf(sessionId)?.records.values() ?? [])],
    ...otherWriters,
    ...createTurnRollback({ currentState, saveNow, entryBefore }),
  }
}

async function takeLocalBaseline(root: string | null) {
  if (!root) return null
  const baseline = await captureGitWorkingBaseline(root, { turnStartState: true })
  return baseline.isRepo ? baseline : null
}

const countOf = (files: UndoFiles) => Object.keys(files).length

export const isOwnText = (write: ToolWrite | undefined, id: string | null) =>
  id !== null && (write?.id === id || Boolean(write?.past?.includes(id)))

const noteVersion = (write: ToolWrite, id: string) =>
  Object.assign(write, { id, past: [...(write.past ?? []), write.id] })

/** Without it a rollback could not tell the applied file from one of the user's, and would set it aside. */
function notePlanWrite({ files, writes }: TurnUndoRecord, path: string, now: UndoFileEntry | null) {
  const before = files[path]
  // Too large to have been kept: a rollback has to name it.
  if (!before) files[path] = { before: null, encoding: 'utf8', contentDropped: true }
  if (!before || !now) return
  const id = idOfEntry(now) ?? ''
  const earlier = writes?.find((write) => write.path === path)
  if (earlier) noteVersion(earlier, id)
  else writes?.push({ path, id, past: [idOfEntry(before) ?? ''], afterCommand: false, foundChanged: false })
}

/**
 * Until a command has run, whatever a first write finds is the user's, and is what the path goes back to. Later it may be
 * that command's work.
 */
function noteToolWrite(
  record: TurnUndoRecord,
  path: string,
  entry: UndoFileEntry,
  { found, written }: Pick<CapturedWrite, 'found' | 'written'>,
) {
  const id = written ? contentId(written) : ''
  const earlier = record.writes?.find((write) => write.path === path)
  if (earlier || record.shellMutated) keepUnknownText(record, path, entry)
  if (earlier) {
    noteVersion(earlier, id)
    return
  }
  const held = record.files[path]
  const afterCommand = record.shellMutated && !held
  const foundChanged = afterCommand && !(found && found.changedAt < (record.startedAt ?? 0))
  const inode = found && found.names > 1 ? found.inode : undefined
  const atStart = held && (record.shellMutated || isSameText(held, entry)) ? held : entry
  record.files[path] = atStart
  for (const { files } of record.batches) if (held && files[path] === held) files[path] = atStart
  const past = afterCommand ? [] : [idOfEntry(atStart) ?? '']
  record.writes?.push({ path, id, past, inode, afterCommand, foundChanged })
}

/** What a tool writes over is nowhere else: a rollback sets it aside. */
function keepUnknownText(record: TurnUndoRecord, path: string, entry: UndoFileEntry) {
  const id = idOfEntry(entry)
  const held = record.files[path]
  const write = record.writes?.find((write) => write.path === path)
  if (id === null || isOwnText(write, id) || (held && idOfEntry(held) === id)) return
  record.overwritten = [...(record.overwritten ?? []), { ...entry, path }]
}

// ---- Checkpoints -------------------------------------------------------------------------------------------------

function nextToolBatch(record: TurnUndoRecord): ToolBatch {
  const last = record.toolBatch
  // A shell command may have changed any path, and without a checkpoint nothing is known.
  const known = copyFiles(last?.checkpoint && !last.runsShell ? last.checkpoint.files : {})
  for (const key of last?.before.keys() ?? []) for (const { path } of writesOfFile(record, key)) delete known[path]
  const unread = last?.checkpointAsked && !last.checkpoint ? last : last?.unread
  record.toolBatch = { before: new Map(), known, checkpointAsked: false, checkpoint: null, runsShell: false, unread }
  return record.toolBatch
}

/** Nobody waits for a checkpoint, so writes may overtake the reading of the files. */
function attachToToolBatch(record: TurnUndoRecord, batch: ToolBatch, checkpoint: UndoBatch) {
  for (const [key, entry] of batch.before) takeOutWrite(record, checkpoint, key, entry)
  batch.checkpoint = checkpoint
}

/** Where the checkpoint has read the file only after the write, and perhaps under another name. */
function takeOutWrite(record: TurnUndoRecord, { files }: UndoBatch, key: string, entry: UndoFileEntry) {
  const names = writesOfFile(record, key)
  const written = names.find(({ path }) => path === key)?.id
  for (const { path } of names) {
    const held = files[path]
    if (held && !isSameText(held, entry) && (path === key || idOfEntry(held) === written)) files[path] = entry
  }
}

/** Those to all of its names. */
function writesOfFile({ writes = [] }: TurnUndoRecord, key: string): ToolWrite[] {
  const inode = writes.find(({ path }) => path === key)?.inode
  return writes.filter((write) => write.path === key || (inode && write.inode === inode))
}

function noteWriteInBatch(record: TurnUndoRecord, key: string, entry: UndoFileEntry) {
  const { toolBatch, batches } = record
  // After a shell command a write may have found a later state.
  for (let unread = toolBatch?.unread; unread; unread = unread.unread)
    if (!unread.checkpoint && !unread.runsShell && !unread.before.has(key)) unread.before.set(key, entry)
  if (!toolBatch || toolBatch.before.has(key)) return
  toolBatch.before.set(key, entry)
  const { checkpoint, runsShell } = toolBatch
  // The first checkpoint was complete before the run.
  if (!checkpoint || runsShell || checkpoint === batches[0]) return
  takeOutWrite(record, checkpoint, key, entry)
}

/** Answers how many checkpoints the merged one stands for. The older content of a path wins. */
function mergeOldestBatch(batches: UndoBatch[]): number {
  const [oldest, next] = batches
  if (!oldest || !next) return 0
  const { id, round, createdAt, contentDropped } = oldest
  const mergedCount = (oldest.mergedCount ?? 1) + (next.mergedCount ?? 1)
  batches.splice(0, 2, {
    id,
    round,
    createdAt,
    files: contentDropped ? copyFiles() : Object.assign(copyFiles(next.files), oldest.files),
    mergedCount,
    ...(contentDropped && { contentDropped }), // the next one's content is not that of this moment
  })
  return mergedCount
}

function nextBatchId(record: TurnUndoRecord): string {
  let id: string
  do {
    record.batchSeq ??= 0
    id = `b${record.batchSeq++}`
  } while (record.batches.some((batch) => batch.id === id))
  return id
}

function markTouchedPaths(record: TurnUndoRecord, keys: readonly string[]) {
  record.touchedPaths = [...new Set([...(record.touchedPaths ?? []), ...keys.filter(Boolean)])]
}

// ---- Paths and workspaces ----------------------------------------------------------------------------------------

export function inferUndoWorkspaceKind({
  workspaceKind,
  workspaceRoot,
  runWorkspaceRoot,
}: Pick<TurnBegin, 'workspaceKind' | 'workspaceRoot' | 'runWorkspaceRoot'>): WorkspaceKind {
  return workspaceKind === 'ssh' || isRemoteWorkspacePath(trimmed(runWorkspaceRoot) || workspaceRoot) ? 'ssh' : 'local'
}

export function normalizeUndoWorkspaceRoot(kind: WorkspaceKind, root: unknown): string | null {
  const text = trimmed(root)
  if (!text) return null
  if (kind !== 'ssh' && !isRemoteWorkspacePath(text)) return resolve(text)
  const target = parseWorkspaceInput(text)
  if (target?.kind === 'ssh') return normalizeRemotePath(target.remotePath)
  return normalizeRemotePath(text.replaceAll('\\', '/').replace(/^[a-z]:/i, ''))
}

function normalizeUndoRunWorkspaceRoot(kind: WorkspaceKind, runRoot: unknown, root: unknown): string | null {
  const run = trimmed(runRoot)
  const workspace = trimmed(root)
  if (isRemoteWorkspacePath(run)) return run
  if (isRemoteWorkspacePath(workspace)) return workspace
  return (kind === 'ssh' ? run : run || workspace) || null
}
