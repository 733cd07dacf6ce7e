// Sessions of the ledger with their goals and handoffs.

import { codedError } from '../../foundation/base/coded-error.ts'
import type { CoreParams, HandoffRow, SessionRow } from '../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { projectKey } from '../../foundation/workspace/project-key.ts'
import type { Database } from './database.ts'
import { sliceText } from './terms.ts'

/**
 * Holds the sessions together with one goal and one handoff for each, both of which go when the
 * session's row goes. A title can come from three sides: the caller's on creation, one made from
 * the first user message by describe, and one set through touch or setTitle. The titleMade flag
 * decides between them, as a made title gives way to a given one but not the reverse. Writes
 * report how many rows they changed, and the setters turn zero into an error, while touch only
 * answers false.
 */
export const SESSIONS_SCHEMA = `
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    titleSource TEXT NOT NULL CHECK (titleSource IN ('heuristic', 'ai', 'user')),
    -- 1 while the title is the one made here from the first user message
    titleMade INTEGER NOT NULL DEFAULT 0,
    workspacePath TEXT,
    -- what workspaces are compared by: a worktree counts as its project
    projectPath TEXT NOT NULL,
    archived INTEGER NOT NULL DEFAULT 0,
    createdAt INTEGER NOT NULL,
    updatedAt INTEGER NOT NULL,
    firstUserMessageId INTEGER,
    triggerKind TEXT,
    preview TEXT NOT NULL DEFAULT ''
  ) STRICT;
  CREATE INDEX sessionsByUse ON sessions (archived, updatedAt);

  CREATE TABLE sessionGoals (
    sessionId TEXT PRIMARY KEY REFERENCES sessions ON DELETE CASCADE,
    goalJson TEXT NOT NULL
  ) STRICT;

  CREATE TABLE handoffs (
    sessionId TEXT PRIMARY KEY REFERENCES sessions ON DELETE CASCADE,
    title TEXT NOT NULL,
    payload TEXT NOT NULL,
    createdAt INTEGER NOT NULL,
    takenAt INTEGER
  ) STRICT;
`

/**
 * Compared with the string's length in UTF-16 units; exactly 64,000 still passes.
 */
const SESSION_GOAL_MAX_CHARS = 64_000
const TITLE_MAX = 48
const PREVIEW_BODY_MAX = 400

/**
 * What a caller gets to see. titleMade, projectPath and firstUserMessageId stay inside the ledger.
 */
const SESSION_COLUMNS = `id, title, titleSource, workspacePath, archived, createdAt, updatedAt, preview, triggerKind`
const HAS_MESSAGES = `EXISTS (SELECT 1 FROM messages WHERE sessionId = sessions.id)`

/**
 * Takes the first sentence of the first line that has text. "Fix the build. Then test" gives "Fix
 * the build.", but "Use v1.2 now" stays whole, because a full stop ends a sentence only before a
 * space or the end of the line. Runs of white space become one space, and an empty body gives an
 * empty title.
 */
function titleFrom(body: string): string {
  const line = body.trim().split('\n', 1)[0]!.replace(/\s+/g, ' ').trim()
  const sentence = /^.+?(?:[。！？!?]|\.(?= |$))/u.exec(line)?.[0] ?? line
  return sliceText(sentence, 0, TITLE_MAX)
}

export function createSessions({ prepare, prepareWrite, transaction, giveBackSpace }: Database) {
  type StoredSession = Omit<SessionRow, 'triggerKind'> & { triggerKind: string | null }
  // Without a trigger the key is left out of the row altogether instead of being null.
  const toRow = ({ triggerKind, ...row }: StoredSession): SessionRow => (triggerKind ? { ...row, triggerKind } : row)

  const insert = prepare<StoredSession>(`
    INSERT INTO sessions (id, title, titleSource, workspacePath, projectPath, createdAt, updatedAt)
    VALUES (:id, :title, 'heuristic', :workspacePath, :projectPath, :now, :now) RETURNING ${SESSION_COLUMNS}`)
  const byId = prepare<StoredSession>(`SELECT ${SESSION_COLUMNS} FROM sessions WHERE id = ?`)
  const byUse = prepare<StoredSession>(`
    SELECT ${SESSION_COLUMNS} FROM sessions WHERE archived = ? AND ${HAS_MESSAGES} ORDER BY updatedAt DESC LIMIT ?`)
  const everyByUse = prepare<StoredSession>(`
    SELECT ${SESSION_COLUMNS} FROM sessions WHERE ${HAS_MESSAGES} ORDER BY updatedAt DESC`)
  // The max keeps the time from going back when the clock does. Both CASE expressions see the row
  // as it was before the update: a made title "A" touched with "B" becomes "B" and is no longer
  // made, so a later touch with "C" leaves "B" alone. An empty title changes only the time.
  const touch = prepareWrite(`
    UPDATE sessions SET updatedAt = max(updatedAt, :now),
      title = CASE WHEN :title <> '' AND (title = '' OR titleMade) THEN :title ELSE title END,
      titleMade = CASE WHEN :title <> '' THEN 0 ELSE titleMade END
    WHERE id = :sessionId`)
  // Clearing titleMade keeps describe from overwriting this title later.
  const setTitle = prepareWrite('UPDATE sessions SET title = ?, titleSource = ?, titleMade = 0 WHERE id = ?')
  const setWorkspace = prepareWrite('UPDATE sessions SET workspacePath = ?, projectPath = ? WHERE id = ?')
  const setArchived = prepareWrite('UPDATE sessions SET archived = ? WHERE id = ?')
  // An empty title is filled and marked as made in the same update, since titleMade is worked out
  // from the old title. While the mark is set, another call makes the title anew, so it follows a
  // changed first message.
  const describe = prepareWrite(`
    UPDATE sessions SET firstUserMessageId = :messageId, preview = :preview, triggerKind = :triggerKind,
      title = CASE WHEN title = '' OR titleMade THEN :title ELSE title END,
      titleMade = titleMade OR title = ''
    WHERE id = :sessionId`)
  // What is not removed with the session's own row.
  const removals = [
    'DELETE FROM messageTerms WHERE rowid IN (SELECT id FROM messages WHERE sessionId = ?)',
    'DELETE FROM archiveTerms WHERE rowid IN (SELECT id FROM archives WHERE sessionId = ?)',
    'DELETE FROM snapshots WHERE sessionId = ?',
    'DELETE FROM sessions WHERE id = ?',
  ].map((sql) => prepareWrite(sql))

  const goal = prepare<{ goalJson: string }>('SELECT goalJson FROM sessionGoals WHERE sessionId = ?')
  const putGoal = prepareWrite('INSERT OR REPLACE INTO sessionGoals (sessionId, goalJson) VALUES (?, ?)')
  const dropGoal = prepareWrite('DELETE FROM sessionGoals WHERE sessionId = ?')

  // The workspace is read from the session at the time of asking, not kept with the handoff.
  const handoffs = `
    SELECT h.sessionId, h.title, h.payload, s.workspacePath, h.createdAt
    FROM handoffs h JOIN sessions s ON s.id = h.sessionId`
  // Replacing the row leaves takenAt null, so a new handoff can be taken even if the earlier one
  // was.
  const putHandoff = prepareWrite(`
    INSERT OR REPLACE INTO handoffs (sessionId, title, payload, createdAt) VALUES (?, ?, ?, ?)`)
  const handoff = prepare<HandoffRow>(`${handoffs} WHERE h.sessionId = ?`)
  // IS NOT, because with <> a null id would exclude every row instead of none.
  const latestHandoff = prepare<HandoffRow>(`
    ${handoffs} WHERE h.takenAt IS NULL AND h.sessionId IS NOT ? ORDER BY h.createdAt DESC LIMIT 1`)
  // The condition on takenAt lets only the first taker change the row.
  const takeHandoff = prepareWrite('UPDATE handoffs SET takenAt = ? WHERE sessionId = ? AND takenAt IS NULL')

  // SQLite counts a matched row as changed even if its values stay the same, so zero means that
  // there is no such session.
  function mustExist({ changes }: { changes: number }): void {
    if (!changes) throw codedError('SESSION_NOT_FOUND', '会话不存在')
  }

  return {
    create({ title, workspacePath }: CoreParams<'memory.session_create'>): SessionRow {
      const stored = insert.get({
        id: crypto.randomUUID(),
        title: title?.trim() ?? '',
        workspacePath: workspacePath || null,
        projectPath: projectKey(workspacePath),
        now: Date.now(),
      })
      return toRow(stored!)
    },

    get(sessionId: string): SessionRow | null {
      const stored = byId.get(sessionId)
      return stored ? toRow(stored) : null
    },

    /** Sessions without a message are not listed. */
    list: (archived: boolean, limit: number): SessionRow[] => byUse.all(archived, limit).map(toRow),
    listWithMessages: (): SessionRow[] => everyByUse.all().map(toRow),

    /** A title counts only as long as nobody has given one. */
    touch: ({ sessionId, title }: CoreParams<'memory.touch_session'>): boolean =>
      touch.run({ sessionId, title: title?.trim() ?? '', now: Date.now() }).changes > 0,

    setTitle: ({ sessionId, title, source }: CoreParams<'memory.session_set_title'>): void =>
      mustExist(setTitle.run(title, source, sessionId)),
    setWorkspace: ({ sessionId, workspacePath }: CoreParams<'memory.session_workspace_set'>): void =>
      mustExist(setWorkspace.run(workspacePath || null, projectKey(workspacePath), sessionId)),
    // Leaving the flag out archives the session; only an explicit false brings it back.
    setArchived: ({ sessionId, archived }: CoreParams<'memory.session_archive'>): void =>
      mustExist(setArchived.run(archived !== false, sessionId)),

    /** With everything that belongs to the session; memories that it wrote stay. */
    remove(sessionId: string): void {
      transaction(() => {
        // The order matters: the search terms are found through the session's messages and
        // archives, so they must go while those rows still exist.
        for (const removal of removals) removal.run(sessionId)
      })
      giveBackSpace()
    },

    /** What a session shows of itself, taken from its first user message, if there is one. */
    describe(sessionId: string, message: { id: number; content: string } | undefined): void {
      const stored = message?.content ?? ''
      const { content: body, meta } = unpackMessageMeta(stored)
      // Whatever stands before the body in the stored text. With 120 characters stored and a body
      // of 100, the first 20 are kept whole, and only the body is cut for the preview.
      const envelope = stored.slice(0, stored.length - body.length)
      describe.run({
        sessionId,
        messageId: message?.id,
        preview: envelope + sliceText(body, 0, PREVIEW_BODY_MAX),
        triggerKind: typeof meta?.trigger?.kind === 'string' ? meta.trigger.kind : null,
        title: titleFrom(body),
      })
    },

    goal: (sessionId: string): string | null => goal.get(sessionId)?.goalJson ?? null,

    putGoal({ sessionId, goalJson }: CoreParams<'memory.session_goal_put'>): void {
      // Null or undefined removes the goal; an empty string is stored.
      if (goalJson === null || goalJson === undefined) dropGoal.run(sessionId)
      else if (goalJson.length > SESSION_GOAL_MAX_CHARS)
        throw codedError('GOAL_TOO_LARGE', `会话目标超过 ${SESSION_GOAL_MAX_CHARS} 字符`)
      else putGoal.run(sessionId, goalJson)
    },

    /** Replaces the session's earlier handoff, taken or not. */
    saveHandoff({ sessionId, title, payload }: CoreParams<'memory.handoff_save'>): void {
      putHandoff.run(sessionId, title ?? '', payload, Date.now())
    },

    /** Also a taken one: the session that took it reads it when its first prompt is made, be it days later. */
    handoff: (sessionId: string): HandoffRow | null => handoff.get(sessionId) ?? null,
    latestHandoff: (excludeSessionId: string | null): HandoffRow | null => latestHandoff.get(excludeSessionId) ?? null,

    // Null when there is no handoff or it was taken before. The row is read only after the update
    // has succeeded.
    takeHandoff: (sessionId: string): HandoffRow | null =>
      takeHandoff.run(Date.now(), sessionId).changes ? (handoff.get(sessionId) ?? null) : null,
  }
}
