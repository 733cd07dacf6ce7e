// The undo records of each session on disk: one small metadata file, and each content once in a file named by its hash.
import { createHash } from 'node:crypto'
import { readFileSync, renameSync, type Stats } from 'node:fs'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { retryWhileInUse } from '../../foundation/base/file-in-use.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { UNDO_DIR } from '../../foundation/home/user-data-dir.ts'
import { fileState, fileStateOf } from '../files/file-replace.ts'
import { noteEncodingRead, noteStateKnown, statesKnownTo } from '../files/known-files.ts'
import { noteSeenInPart, pathsSeenInPart } from '../files/seen-parts.ts'
import type { TurnEnd } from '../git/turn-end.ts'
import { enforceContentBudget } from './content-budget.ts'
import type { SessionUndoState, TurnUndoRecord, UndoBatch } from './turn-undo.ts'
import { OWNER_ONLY } from './undo-disk.ts'
import type { UndoFileEntry, UndoFiles } from './undo-entry.ts'

const BLOB_DIR_SUFFIX = '.blobs'
const ASIDE_DIR_SUFFIX = '.aside'
const TRACKED_LIST_SUFFIX = '.tracked'
const REF_HEX_LEN = 32
const STORE_VERSION = 2
/** What a tool has written in this time before a crash can't be taken back. */
const SAVE_AFTER_MS = 50

const NAME_MAX_CHARS = 120
const REF = new RegExp(`^[0-9a-f]{${REF_HEX_LEN}}$`)

interface StoredEntry {
  encoding: 'utf8' | 'base64'
  remote?: boolean
  mode?: number
  contentDropped?: true
  /** Null: the path did not exist. */
  beforeRef?: string | null
  /** Version 1 held the content itself. */
  before?: string
}
type StoredFiles = Record<string, StoredEntry>
interface StoredBatch extends Omit<UndoBatch, 'files'> {
  files: StoredFiles
}
type NotStored = 'files' | 'batches' | 'batchSeq' | 'toolBatch' | 'atWork' | 'headSeen' | 'gitJobs' | 'overwritten'
interface StoredRecord extends Omit<TurnUndoRecord, NotStored> {
  files: StoredFiles
  overwritten?: (StoredEntry & { path: string })[]
  batches?: StoredBatch[]
}
interface StoredSession {
  version: number
  activeTurnId: string | null
  stack: string[]
  records: Record<string, StoredRecord>
  /** What its agent has seen of the files, see `known-files.ts` and `seen-parts.ts`. */
  statesKnown?: ReturnType<typeof statesKnownTo>
  seenInPart?: string[]
  /** For people who look into the file. */
  blobCount: number
}

/** What one session has under way. */
interface SessionWrites {
  /** Its writes run one after the other. */
  queue: Promise<unknown>
  queued: number
  deletions: number
  timer?: NodeJS.Timeout
  saveLater?: () => void
  /** Of the contents in the newest metadata, so that none is hashed twice. */
  refs: Map<string, string>
  /** Of the metadata file as this process knows it. */
  version: string
}

export function createTurnUndoStore(userDataPath: string) {
  const dir = join(userDataPath, UNDO_DIR)
  const sessions = new Map<string, SessionWrites>()

  function writesOf(id: string): SessionWrites {
    let writes = sessions.get(id)
    if (!writes) {
      writes = { queue: Promise.resolve(), queued: 0, deletions: 0, refs: new Map(), version: '' }
      sessions.set(id, writes)
    }
    return writes
  }

  const metaFile = (id: string) => join(dir, `${fileNameOf(id)}.json`)
  const blobDir = (id: string) => join(dir, fileNameOf(id) + BLOB_DIR_SUFFIX)

  /** Null for a session that has no readable records. */
  function loadSessionSync(sessionId: string): SessionUndoState | null {
    const id = sessionId.trim()
    if (!id) return null
    const writes = writesOf(id)
    if (writes.deletions) return null // the files are about to go
    writes.version = fileState(metaFile(id))
    const stored = readJsonFile(metaFile(id))
    if (!isRecord(stored)) return null
    const session = stored as Partial<StoredSession>
    if (Array.isArray(session.statesKnown))
      for (const [fileKey, state, encoding] of session.statesKnown) {
        noteStateKnown(id, fileKey, state)
        if (encoding) noteEncodingRead(id, fileKey, encoding)
      }
    if (Array.isArray(session.seenInPart)) noteSeenInPart(id, session.seenInPart)
    const blobs = new Map<string, string | null>()
    return deserializeSessionState(session, id, (ref) => {
      let text = blobs.get(ref)
      if (text === undefined) {
        text = readBlob(join(blobDir(id), ref), ref)
        blobs.set(ref, text)
        if (text !== null) writes.refs.set(text, ref)
      }
      return text
    })
  }

  /** Another process has written the session since this one last read or wrote it. */
  function isChangedElsewhere(sessionId: string): boolean {
    const id = sessionId.trim()
    const writes = sessions.get(id)
    if (!writes || writes.queued || writes.timer) return false
    return fileState(metaFile(id)) !== writes.version
  }

  function enqueue<T>(writes: SessionWrites, work: () => Promise<T>): Promise<T> {
    writes.queued++
    const result = writes.queue.then(work).finally(() => writes.queued--)
    writes.queue = result.catch(() => {}) // whoever asked for it learns of the failure
    return result
  }

  /** Writes the state as it is when its turn comes. */
  async function writeSessionNow(sessionId: string, state: SessionUndoState): Promise<boolean> {
    const id = sessionId.trim()
    if (!id) return false
    const writes = writesOf(id)
    forgetTimer(writes)
    await enqueue(writes, () => save(id, writes, state))
    return true
  }

  /** Contents first, leftovers last: the metadata on disk only ever refers to contents that are there. */
  async function save(id: string, writes: SessionWrites, state: SessionUndoState) {
    enforceContentBudget(state) // here and not at every change, because it looks at all contents
    const { stored, refs } = serializeSessionState(state, writes.refs)
    writes.refs = refs
    const blobs = blobDir(id)
    await mkdir(dir, { recursive: true, mode: OWNER_ONLY })
    // Looked up each time, because another process may have removed what this one wrote.
    const present = new Set(await readdir(blobs).catch(() => []))
    const needed = new Set(refs.values())
    const missing = [...refs].filter(([, ref]) => !present.has(ref))
    if (missing.length) await mkdir(blobs, { recursive: true, mode: OWNER_ONLY })
    for (const [text, ref] of missing) await replaceFile(join(blobs, ref), text)
    const seen = { statesKnown: statesKnownTo(id), seenInPart: pathsSeenInPart(id) }
    await replaceFile(metaFile(id), JSON.stringify({ ...stored, ...seen }), (info) => {
      writes.version = fileStateOf(info)
    })
    for (const name of present) if (!needed.has(name)) await rm(join(blobs, name), { force: true }).catch(() => {}) // the next save tries again
  }

  function scheduleSave(sessionId: string, state: SessionUndoState) {
    const id = sessionId.trim()
    if (!id) return
    const writes = writesOf(id)
    if (writes.timer) return // the state is written as it is by then
    writes.saveLater = () => {
      writeSessionNow(id, state).catch(() => {}) // the next save writes everything again
    }
    writes.timer = setTimeout(writes.saveLater, SAVE_AFTER_MS)
  }

  function forgetTimer(writes: SessionWrites) {
    clearTimeout(writes.timer)
    writes.timer = undefined
    writes.saveLater = undefined
  }

  /** When everything is on disk. */
  async function flush() {
    for (const writes of sessions.values()) writes.saveLater?.()
    await Promise.all([...sessions.values()].map((writes) => writes.queue))
  }

  async function deleteSession(sessionId: string) {
    const id = sessionId.trim()
    if (!id) return
    const writes = writesOf(id)
    forgetTimer(writes)
    writes.deletions++
    try {
      // In the queue, so that the files of a session that begins anew are not taken for the old ones.
      await enqueue(writes, async () => {
        await rm(metaFile(id), { force: true })
        await removeTrackedLists(id)
        writes.version = ''
        await rm(blobDir(id), { recursive: true, force: true }).catch(() => {}) // nothing refers to them any more
      })
    } finally {
      writes.deletions--
      if (!writes.queued && !writes.timer) sessions.delete(id)
    }
  }

  /** Those of turns that a crash has cut. */
  async function removeTrackedLists(id: string) {
    const names = await readdir(dir).catch(() => [])
    const lists = names.filter((name) => name.startsWith(`${fileNameOf(id)}.`) && name.endsWith(TRACKED_LIST_SUFFIX))
    for (const name of lists) await rm(join(dir, name), { force: true }).catch(() => {}) // nobody reads it again
  }

  return {
    loadSessionSync,
    isChangedElsewhere,
    writeSessionNow,
    scheduleSave,
    flush,
    deleteSession,
  }
}

/** With forward slashes, since an SSH host has such a folder too. */
export const asideFolderOf = (dataFolder: string, id: string) =>
  `${dataFolder}/${UNDO_DIR}/${fileNameOf(id)}${ASIDE_DIR_SUFFIX}`

/** Of one turn, on the machine that has its files, for as long as it runs. */
export const trackedListOf = (dataFolder: string, sessionId: string, turnId: string) =>
  `${dataFolder}/${UNDO_DIR}/${fileNameOf(`${sessionId}.${turnId}`)}${TRACKED_LIST_SUFFIX}`

export function isAsideFolder(dataFolder: string, path: string): boolean {
  const [session = '', ...below] = relative(join(dataFolder, UNDO_DIR), resolve(path)).split(sep)
  return session.endsWith(ASIDE_DIR_SUFFIX) && below.length > 0
}

const fileNameOf = (id: string) => id.replace(/[^A-Za-z0-9._-]+/g, '_').slice(0, NAME_MAX_CHARS)
const refOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, REF_HEX_LEN)

async function replaceFile(path: string, text: string, onReplace?: (info: Stats) => void) {
  const temporary = `${path}.${process.pid}.${Date.now()}.tmp`
  try {
    await writeFile(temporary, text)
    const info = onReplace && (await stat(temporary))
    retryWhileInUse(() => renameSync(temporary, path))
    if (info) onReplace(info)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {}) // the first error is the one that tells
    throw error
  }
}

/** Null also for a damaged content: restoring it would destroy the file that it belongs to. */
function readBlob(path: string, ref: string): string | null {
  if (!REF.test(ref)) return null
  try {
    const text = readFileSync(path, 'utf8')
    return refOf(text) === ref ? text : null
  } catch {
    return null
  }
}

// ---- Stored form -------------------------------------------------------------------------------------------------

/** A file may be named like a member of every object. */
const emptyMap = <T>(): Record<string, T> => Object.create(null)

/** With the contents that the metadata refers to, each under its reference. */
function serializeSessionState({ activeTurnId, stack, records }: SessionUndoState, known: Map<string, string>) {
  const refs = new Map<string, string>()

  function refTo(text: string): string {
    let ref = refs.get(text)
    if (!ref) {
      ref = known.get(text) ?? refOf(text)
      refs.set(text, ref)
    }
    return ref
  }

  const storedEntry = ({ before, encoding, remote, mode, contentDropped }: UndoFileEntry): StoredEntry => ({
    encoding,
    ...(remote !== undefined && { remote }),
    ...(mode !== undefined && { mode }),
    ...(contentDropped && { contentDropped }),
    beforeRef: before === null ? null : refTo(before),
  })

  function storedFiles(files: UndoFiles): StoredFiles {
    const stored = emptyMap<StoredEntry>()
    for (const [key, entry] of Object.entries(files)) stored[key] = storedEntry(entry)
    return stored
  }

  function storedRecord(record: TurnUndoRecord): StoredRecord {
    const { files, contentDropped, touchedPaths, batches, overwritten, ...others } = record
    const { batchSeq: _, toolBatch: __, atWork: ___, headSeen: ____, gitJobs: _____, ...fields } = others
    return {
      ...fields,
      files: storedFiles(files),
      ...(overwritten && { overwritten: overwritten.map((text) => ({ ...storedEntry(text), path: text.path })) }),
      ...(contentDropped && { contentDropped }),
      ...(touchedPaths && { touchedPaths }),
      batches: batches.map(({ id, round, createdAt, mergedCount, contentDropped, files }) => ({
        id,
        round,
        createdAt,
        ...(mergedCount && { mergedCount }),
        ...(contentDropped && { contentDropped }),
        files: contentDropped ? {} : storedFiles(files),
      })),
    }
  }

  const storedRecords = emptyMap<StoredRecord>()
  for (const [turnId, record] of records) storedRecords[turnId] = storedRecord(record)
  const stored: StoredSession = {
    version: STORE_VERSION,
    activeTurnId,
    stack,
    records: storedRecords,
    blobCount: refs.size,
  }
  return { stored, refs }
}

/** Reads both versions, entry by entry. */
function deserializeSessionState(
  { activeTurnId, stack, records }: Partial<StoredSession>,
  sessionId: string,
  textOf: (ref: string) => string | null,
): SessionUndoState {
  function hydrateEntry(stored: StoredEntry): UndoFileEntry {
    const { encoding, remote, mode, contentDropped, before, beforeRef } = stored
    const text = typeof before === 'string' ? before : beforeRef ? textOf(String(beforeRef)) : null
    // A lost content is not the same as no file, which a restore would delete.
    const isLost = contentDropped || (text === null && Boolean(beforeRef))
    return {
      before: text,
      encoding: encoding === 'base64' ? 'base64' : 'utf8',
      ...(typeof remote === 'boolean' && { remote }),
      ...(typeof mode === 'number' && { mode }),
      ...(isLost && { contentDropped: true as const }),
    }
  }

  function hydrateFiles(stored: unknown): UndoFiles {
    const files = emptyMap<UndoFileEntry>()
    if (isRecord(stored))
      for (const [key, entry] of Object.entries(stored))
        if (key && isRecord(entry)) files[key] = hydrateEntry(entry as unknown as StoredEntry)
    return files
  }

  function hydrateBatch({ id, round, createdAt, mergedCount, contentDropped, files }: StoredBatch): UndoBatch {
    return {
      id,
      round,
      files: contentDropped ? {} : hydrateFiles(files),
      createdAt,
      ...(mergedCount && { mergedCount }),
      ...(contentDropped && { contentDropped: true as const }),
    }
  }

  function hydrateRecord(turnId: string, stored: StoredRecord): TurnUndoRecord {
    return {
      turnId: stored.turnId || turnId,
      sessionId: stored.sessionId || sessionId,
      strategy: stored.strategy === 'git' ? 'git' : 'snapshot',
      workspaceKind: stored.workspaceKind === 'ssh' ? 'ssh' : 'local',
      workspaceRoot: stored.workspaceRoot || null,
      runWorkspaceRoot: stored.runWorkspaceRoot || null,
      gitHead: stored.gitHead || null,
      gitStashSha: stored.gitStashSha || null,
      gitUntrackedAtStart: Array.isArray(stored.gitUntrackedAtStart) ? [...stored.gitUntrackedAtStart] : null,
      ...(isRecord(stored.gitStart) && { gitStart: stored.gitStart }),
      ...(isRecord(stored.gitTracked) && { gitTracked: stored.gitTracked }),
      // What older records say of a turn's end proves nothing.
      ...(stored.endSeen && { endSeen: true, gitEnd: stored.gitEnd && hydrateEnd(stored.gitEnd) }),
      ...(typeof stored.startedAt === 'number' && { startedAt: stored.startedAt }),
      ...(Array.isArray(stored.writes) && { writes: stored.writes }),
      ...(Array.isArray(stored.overwritten) && {
        overwritten: stored.overwritten.map((text) => ({ ...hydrateEntry(text), path: String(text.path) })),
      }),
      ...(stored.hasForeignCommits && { hasForeignCommits: true }),
      ...(isRecord(stored.left) && { left: stored.left }),
      ...(Array.isArray(stored.rollbacksBegun) && { rollbacksBegun: stored.rollbacksBegun }),
      shellMutated: Boolean(stored.shellMutated),
      ...(stored.wroteOutside && { wroteOutside: true as const }),
      files: hydrateFiles(stored.files),
      batches: Array.isArray(stored.batches) ? stored.batches.filter(isRecordOf<StoredBatch>).map(hydrateBatch) : [],
      rolledBack: Boolean(stored.rolledBack),
      createdAt: Number(stored.createdAt) || 0,
      finalized: Boolean(stored.finalized),
      ...(Array.isArray(stored.touchedPaths) && { touchedPaths: [...stored.touchedPaths] }),
      ...(stored.contentDropped && { contentDropped: true as const }),
    }
  }

  return {
    activeTurnId: activeTurnId || null,
    stack: Array.isArray(stack) ? [...stack] : [],
    records: new Map(
      Object.entries(isRecord(records) ? records : {}).flatMap(([turnId, stored]) =>
        isRecord(stored) ? [[turnId, hydrateRecord(turnId, stored as unknown as StoredRecord)] as const] : [],
      ),
    ),
  }
}

/** Older records don't tell whose a change was. What git does not have of it is set aside in any case. */
const hydrateEnd = (end: TurnEnd): TurnEnd => ({ ...end, foreign: end.foreign ?? [] })

const isRecordOf = <T extends object>(value: T): value is T => isRecord(value)
