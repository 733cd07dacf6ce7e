// Text that has left the conversation but can still be found: what compaction summed up, and turns that were deleted.
import type { CompactionArchiveRow, CoreParams, FoldedHit } from '../../foundation/core-client/core-protocol.ts'
import type { Database } from './database.ts'
import { createTermIndex, type TextSearch } from './term-index.ts'
import { LITERAL_CANDIDATES_MAX } from './terms.ts'

/**
 * The term table is contentless: it keeps terms under a rowid but no text, so a hit has to be
 * joined back to `archives` by id. Deleting a session cascades to its archive rows but not to this
 * virtual table; AUTOINCREMENT never hands out an old id again, so leftover terms cannot point at
 * a newer row.
 */
export const ARCHIVES_SCHEMA = `
  CREATE TABLE archives (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('compaction', 'turn_delete')),
    createdAt INTEGER NOT NULL,
    workspacePath TEXT,
    tokensBefore REAL,
    tokensAfter REAL,
    summaryText TEXT,
    text TEXT
  ) STRICT;
  CREATE INDEX archivesBySession ON archives (sessionId, id);
  CREATE VIRTUAL TABLE archiveTerms
    USING fts5 (terms, content = '', contentless_delete = 1, tokenize = 'ascii', detail = none);
`

export function createArchives(db: Database) {
  const { prepare, prepareWrite } = db
  const index = createTermIndex(db, { name: 'archiveTerms', source: 'archives', column: 'text' })

  // A deleted turn names no workspace, token counts or summary; those parameters are then bound as
  // NULL.
  const insert = prepareWrite(`
    INSERT INTO archives (sessionId, kind, createdAt, workspacePath, tokensBefore, tokensAfter, summaryText, text)
    VALUES (:sessionId, :kind, :createdAt, :workspacePath, :tokensBefore, :tokensAfter, :summary, :text)`)
  const recent = prepare<CompactionArchiveRow>(`
    SELECT id, sessionId, workspacePath, tokensBefore, tokensAfter, summaryText, createdAt FROM archives
    WHERE sessionId = ? AND kind = 'compaction' ORDER BY id DESC LIMIT ?`)
  // SQLite keeps the order of a CROSS JOIN, so the term match runs first and the other tables are
  // looked up by id. A null `:sessionId` or `:project` switches its filter off. Beyond the limit
  // the oldest matches are dropped.
  const candidates = prepare<{ kind: string; sessionId: string; createdAt: number; text: string }>(`
    SELECT a.kind, a.sessionId, a.createdAt, a.text
    FROM archiveTerms t CROSS JOIN archives a ON a.id = t.rowid CROSS JOIN sessions s ON s.id = a.sessionId
    WHERE t.archiveTerms MATCH :match AND (:sessionId IS NULL OR a.sessionId = :sessionId)
      AND (:project IS NULL OR s.projectPath = :project)
    ORDER BY t.rowid DESC LIMIT ${LITERAL_CANDIDATES_MAX}`)

  return {
    // `kind` and `createdAt` come after the spread, so the caller's fields cannot replace them.
    // Returns the new row's id.
    addCompaction({ foldedTranscript: text, ...archive }: CoreParams<'memory.compaction_archive'>): number {
      return insert.run({ ...archive, text, kind: 'compaction', createdAt: Date.now() }).lastInsertRowid
    },
    addDeletedTurn(sessionId: string, text: string): void {
      insert.run({ sessionId, text, kind: 'turn_delete', createdAt: Date.now() })
    },
    recentCompactions: (sessionId: string, limit: number): CompactionArchiveRow[] => recent.all(sessionId, limit),

    prepareSearch: index.catchUpAtLeisure,
    search: (search: TextSearch): Promise<FoldedHit[]> =>
      index.search(search, {
        candidates,
        textOf: ({ text }) => text,
        // The full text stays behind: a hit of 5000 UTF-16 units carries `chars: 5000` and the
        // snippet.
        hitOf: ({ text, ...row }, snippet) => ({ ...row, chars: text.length, snippet }),
      }),
  }
}
