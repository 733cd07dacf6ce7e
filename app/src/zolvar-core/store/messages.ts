// Messages of the ledger: appended, read in pages, withdrawn by turns, and searched.

import type { CoreParams, MessageHit, MessageRow } from '../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { createArchives } from './archives.ts'
import type { Database } from './database.ts'
import type { createMemories } from './memories.ts'
import type { createSessions } from './sessions.ts'
import { createTermIndex, type TextSearch } from './term-index.ts'
import { LITERAL_CANDIDATES_MAX } from './terms.ts'

/**
 * The term table keeps no copy of the text and no positions, so it tells which messages hold a
 * term but not where. Its rowid is the message id, which is how a search gets back to the message.
 * Deleting a message does not delete its terms; that takes a statement of its own.
 */
export const MESSAGES_SCHEMA = `
  CREATE TABLE messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('user', 'assistant', 'system')),
    createdAt INTEGER NOT NULL,
    content TEXT NOT NULL,
    reasoning TEXT
  ) STRICT;
  CREATE INDEX messagesBySession ON messages (sessionId, id);
  CREATE VIRTUAL TABLE messageTerms
    USING fts5 (terms, content = '', contentless_delete = 1, tokenize = 'ascii', detail = none);
`

// No id is given twice. AUTOINCREMENT saw to that by writing one more page with every message; it is enough to note the
// highest id when a message is removed.
export const MESSAGE_IDS_SCHEMA = `
  CREATE TABLE removedMessages (highestId INTEGER NOT NULL) STRICT;
  INSERT INTO removedMessages SELECT coalesce(max(seq), 0) FROM sqlite_sequence WHERE name = 'messages';
  ALTER TABLE messages RENAME TO formerMessages;
  CREATE TABLE messages (
    id INTEGER PRIMARY KEY,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role = 'user' OR role = 'assistant' OR role = 'system'),
    createdAt INTEGER NOT NULL,
    content TEXT NOT NULL,
    reasoning TEXT
  ) STRICT;
  INSERT INTO messages SELECT * FROM formerMessages;
  DROP TABLE formerMessages;
  CREATE INDEX messagesBySession ON messages (sessionId, id);
  CREATE TRIGGER messageRemoved AFTER DELETE ON messages BEGIN
    UPDATE removedMessages SET highestId = old.id WHERE highestId < old.id;
  END;
`

/**
 * Worked out inside the INSERT itself. If message 12 was removed and the highest one left is 9,
 * the next id is 13, not 10. The coalesce is needed for an empty table: SQLite's max of two values
 * is null as soon as one of them is.
 */
const NEXT_ID = '1 + max((SELECT highestId FROM removedMessages), coalesce((SELECT max(id) FROM messages), 0))'
const COLUMNS = 'id, sessionId, role, content, reasoning, createdAt'

interface MessagesDeps {
  db: Database
  sessions: Pick<ReturnType<typeof createSessions>, 'describe'>
  archives: Pick<ReturnType<typeof createArchives>, 'addDeletedTurn'>
  memories: Pick<ReturnType<typeof createMemories>, 'forgetLearned'>
}

export function createMessages({ db, sessions, archives, memories }: MessagesDeps) {
  const { prepare, prepareWrite, transaction } = db
  // Index, archive and snippets see only this unpacked body, while the page reads hand out content
  // as it is stored.
  const bodyOf = (stored: string) => unpackMessageMeta(stored).content
  const index = createTermIndex(db, {
    name: 'messageTerms',
    source: 'messages',
    column: 'content',
    textOf: bodyOf,
  })

  const insert = prepareWrite(
    `INSERT INTO messages (id, sessionId, role, createdAt, content, reasoning) VALUES (${NEXT_ID}, ?, ?, ?, ?, ?)`,
  )
  // The time only moves forward: if the clock was set back, the session keeps its later updatedAt.
  const markUsed = prepareWrite('UPDATE sessions SET updatedAt = ?1 WHERE id = ?2 AND updatedAt < ?1')
  const undescribed = prepare('SELECT 1 FROM sessions WHERE id = ? AND firstUserMessageId IS NULL')
  const newest = prepare<MessageRow>(`SELECT ${COLUMNS} FROM messages WHERE sessionId = ? ORDER BY id DESC LIMIT ?`)
  // The bound on id keeps the opening from overlapping the page that follows it.
  const first = prepare<MessageRow>(`
    SELECT ${COLUMNS} FROM messages WHERE sessionId = ? AND id < ? ORDER BY id LIMIT ?`)
  const older = prepare<MessageRow>(`
    SELECT ${COLUMNS} FROM messages WHERE sessionId = ? AND id < ? ORDER BY id DESC LIMIT ?`)
  const after = prepare<MessageRow>(`SELECT ${COLUMNS} FROM messages WHERE id > ? ORDER BY id LIMIT ?`)
  // Ids of another session are ignored, a repeated id gives one row, and the rows come in the
  // order of the conversation, whatever the order of the list.
  const named = prepare<MessageRow>(`
    SELECT ${COLUMNS} FROM messages WHERE sessionId = ? AND id IN (SELECT value FROM json_each(?)) ORDER BY id`)
  const firstOfUser = prepare<MessageRow>(`
    SELECT ${COLUMNS} FROM messages WHERE sessionId = ? AND role = 'user' ORDER BY id LIMIT 1`)
  const remove = prepareWrite('DELETE FROM messages WHERE id = ?')
  const removeTerms = prepareWrite('DELETE FROM messageTerms WHERE rowid = ?')
  // CROSS JOIN makes SQLite start from the term matches and look up message and session for each.
  // A null sessionId or project switches its filter off. When more messages match than the limit
  // allows, the newest are kept.
  const candidates = prepare<Omit<MessageHit, 'snippet'> & { content: string }>(`
    SELECT m.id, m.sessionId, s.title, m.role, m.createdAt, m.content
    FROM messageTerms t CROSS JOIN messages m ON m.id = t.rowid CROSS JOIN sessions s ON s.id = m.sessionId
    WHERE t.messageTerms MATCH :match AND (:sessionId IS NULL OR m.sessionId = :sessionId)
      AND (:project IS NULL OR s.projectPath = :project)
    ORDER BY t.rowid DESC LIMIT ${LITERAL_CANDIDATES_MAX}`)

  // With a page of messages 40 to 59 and an opening of 2, the result is 1, 2, 40 to 59. A page
  // that starts at 2 gets only message 1 in front. An empty page stays empty.
  const withOpening = (sessionId: string, rows: MessageRow[], opening: number) =>
    rows[0] && opening > 0 ? [...first.all(sessionId, rows[0].id, opening), ...rows] : rows

  return {
    /** The message is on record when this returns. */
    append({ sessionId, role, content, reasoning }: CoreParams<'memory.message_append'>): number {
      const now = Date.now()
      // The message, the session's new time and its description are written together or not at
      // all.
      return transaction(() => {
        const id = insert.run(sessionId, role, now, content, reasoning).lastInsertRowid
        markUsed.run(now, sessionId)
        // Later user messages skip this, because firstUserMessageId is then no longer null.
        if (role === 'user' && undescribed.get(sessionId)) sessions.describe(sessionId, { id, content })
        return id
      })
    },

    /** The newest ones, oldest first; in front of them so many with which the conversation began. */
    recent: (sessionId: string, limit: number, opening = 0): MessageRow[] =>
      withOpening(sessionId, newest.all(sessionId, limit).reverse(), opening),
    /** The nearest ones before a message, likewise. */
    older: (sessionId: string, beforeId: number, limit: number, opening = 0): MessageRow[] =>
      withOpening(sessionId, older.all(sessionId, beforeId, limit).reverse(), opening),
    // Runs over all sessions. Ids are not reused after a removal, so a caller can pass the last id
    // it has seen and go on from there.
    after: (afterId: number, limit: number): MessageRow[] => after.all(afterId, limit),

    /**
     * Removes the named messages, else the newest ones, and keeps their text findable among the archives. What was learned
     * from them is forgotten.
     */
    removeTurn(sessionId: string, ids: readonly number[], removeCount: number): number {
      return transaction(() => {
        // Named ids win over the count. A count of 0 selects nothing, but SQLite reads a negative
        // LIMIT as no limit, so removeCount must not be below zero.
        const turn = ids.length
          ? named.all(sessionId, JSON.stringify(ids))
          : newest.all(sessionId, removeCount).reverse()
        if (!turn.length) return 0
        archives.addDeletedTurn(sessionId, turn.map(({ content }) => bodyOf(content)).join('\n\n'))
        // The terms go by their own statement, since the trigger and the foreign keys do not reach
        // them. An id from which nothing was learned passes through forgetLearned without effect.
        for (const { id } of turn) {
          removeTerms.run(id)
          remove.run(id)
          memories.forgetLearned(sessionId, id)
        }
        // Runs after the removal, so the query finds the first user message that is left, or
        // undefined if there is none. Without a user message in the turn the opening cannot have
        // changed.
        if (turn.some(({ role }) => role === 'user')) sessions.describe(sessionId, firstOfUser.get(sessionId))
        return turn.length
      })
    },

    prepareSearch: index.catchUpAtLeisure,
    search: (search: TextSearch): Promise<MessageHit[]> =>
      index.search(search, {
        candidates,
        textOf: ({ content }) => bodyOf(content),
        // The full content is dropped here, so a hit carries only its snippet.
        hitOf: ({ content: _content, ...row }, snippet) => ({ ...row, snippet }),
      }),
  }
}
