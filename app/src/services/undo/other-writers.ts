// What others write into a turn's files is never put down to the turn. Others are the user, other conversations, and the
// rollbacks of their turns, whatever folder they work in.
import { realpathSync } from 'node:fs'
import { dirname, posix, relative, resolve } from 'node:path'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import { isInAgentCopy } from '../../foundation/workspace/own-folder.ts'
import type { SessionUndoState, TurnIds, TurnUndoRecord, WorkspaceKind } from './turn-undo.ts'
import { contentId, undoRelativeKey } from './undo-disk.ts'
import { idOfEntry, readEntryNow, type UndoFileEntry } from './undo-entry.ts'

export interface OtherWritersDeps {
  /** By their ids. */
  sessions: ReadonlyMap<string, SessionUndoState>
  getRecord(sessionId: unknown, turnId: unknown): TurnUndoRecord | null
  /** Null while no turn runs. */
  runningRecord(sessionId: string): TurnUndoRecord | null
}

type Workspace = Pick<TurnUndoRecord, 'workspaceKind' | 'workspaceRoot'>

/** A text that a rollback has taken out of a file again, and what stands there instead. */
interface TakenBack {
  file: string
  id: string
  before: UndoFileEntry
  /** When the text was in force. */
  from: number
  to: number
}

export function createOtherWriters({ sessions, getRecord, runningRecord }: OtherWritersDeps) {
  /** What the user has saved last in each file, by its full path on its kind of machine. */
  const savedByUser = new Map<string, { kind: WorkspaceKind; path: string; id: string }>()
  /** Oldest first. */
  const takenBack: TakenBack[] = []

  function noteSaved(kind: WorkspaceKind, path: string, id: string) {
    savedByUser.set(`${kind}:${path}`, { kind, path, id })
  }

  /** A command of the agent may be at work meanwhile, to which the change would be put down. */
  function noteUserWrite(path: string, remote: boolean, written: Buffer) {
    noteSaved(remote ? 'ssh' : 'local', path, contentId(written))
  }

  /** The same for files that the program has written at the user's word. */
  function noteUserApply(root: string, paths: readonly string[]) {
    for (const path of paths.map((name) => resolve(root, name))) {
      const now = readEntryNow(path)
      const id = now && idOfEntry(now)
      if (id) noteSaved('local', path, id)
    }
  }

  /** A command of a running turn may use git meanwhile, and the commit would pass for its own. */
  function noteUserCommit(kind: WorkspaceKind, root: string) {
    for (const sessionId of sessions.keys()) {
      const record = runningRecord(sessionId)
      if (record?.workspaceKind === kind && isOneCheckout(record, { workspaceKind: kind, workspaceRoot: root }))
        record.hasForeignCommits = true
    }
  }

  /** By path, the content that the user or a tool of another conversation wrote last. */
  function writesOfOthers(own: TurnUndoRecord): Map<string, string> {
    const root = fullPathOf(own, '')
    const writes = new Map<string, string>()

    function add(workspace: Workspace, path: string, id: string) {
      if (workspace.workspaceKind !== own.workspaceKind) return
      writes.set(undoRelativeKey(fullPathOf(workspace, path), root), id)
      if (workspace.workspaceRoot === own.workspaceRoot) writes.set(path, id) // perhaps a link in the workspace
    }

    for (const [sessionId, { records }] of sessions)
      if (sessionId !== own.sessionId)
        for (const record of records.values()) for (const { path, id } of record.writes ?? []) add(record, path, id)
    for (const { kind, path, id } of savedByUser.values()) add({ workspaceKind: kind, workspaceRoot: null }, path, id)
    return writes
  }

  /** What a path goes back to. The text of an earlier turn elsewhere that was taken back since must not return. */
  function entryBefore(record: TurnUndoRecord, path: string): UndoFileEntry | undefined {
    let entry = record.files[path]
    for (const { file, id, before, from, to } of takenBack) {
      const wasInForce = from < record.createdAt && record.createdAt < to && file === fileOf(record, path)
      if (wasInForce && entry && idOfEntry(entry) === id) entry = before
    }
    return entry
  }

  /** Once a turn's files are back, but for those that stay. */
  function noteTakenBack({ sessionId, turnId }: TurnIds, staying: readonly string[]) {
    const record = getRecord(sessionId, turnId)
    if (!record) return
    for (const { path, id, afterCommand } of record.writes ?? []) {
      const before = entryBefore(record, path)
      if (before && !before.contentDropped && !afterCommand && !staying.includes(path))
        takenBack.push({ file: fileOf(record, path), id, before, from: record.createdAt, to: Date.now() })
    }
  }

  return { noteUserWrite, noteUserApply, noteUserCommit, writesOfOthers, entryBefore, noteTakenBack }
}

/** Of an undo key. Conversations may reach one file from different folders, and through links. */
function fullPathOf({ workspaceKind, workspaceRoot }: Workspace, key: string): string {
  if (workspaceKind === 'ssh') return key.startsWith(LOCAL_PATH_PREFIX) ? key : posix.resolve(workspaceRoot ?? '/', key)
  const path = resolve(workspaceRoot ?? '', key)
  for (let at = path; ; at = dirname(at)) {
    try {
      return resolve(realpathSync(at), relative(at, path))
    } catch {
      if (at === dirname(at)) return path
    }
  }
}

/** One name for a file, whichever conversation speaks of it. */
const fileOf = (workspace: Workspace, key: string) => `${workspace.workspaceKind}:${fullPathOf(workspace, key)}`

/** One may be open as a whole in one conversation, and a folder of it in another. An agent's copy is a checkout of its own. */
function isOneCheckout(...workspaces: [Workspace, Workspace]) {
  const [one, other] = workspaces.map((workspace) => `${fullPathOf(workspace, '')}/`) as [string, string]
  return isInAgentCopy(one) === isInAgentCopy(other) && (one.startsWith(other) || other.startsWith(one))
}
