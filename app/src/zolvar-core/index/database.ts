// The index of one workspace root: its tables, and the record of each kind's last build.
// The snippet index ("codebase") and the structure graph are built apart, so each has rows of its own in `files`.
import { DatabaseSync } from 'node:sqlite'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import type { SkippedFiles } from '../../foundation/core-client/core-protocol.ts'
import { type Database, openDatabase } from '../store/database.ts'

export type IndexKind = 'codebase' | 'graph'

/** Texts stay in their files: an index holds what leads there, so that it is a fraction of the sources. */
const SCHEMA = `
  CREATE TABLE builds (kind TEXT PRIMARY KEY, state TEXT NOT NULL) STRICT;
  CREATE TABLE files (
    id INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    path TEXT NOT NULL,
    -- size and times; while it stays, the file is not read
    stamp TEXT NOT NULL,
    hash TEXT NOT NULL,
    -- why it has no content here, or ''
    skipped TEXT NOT NULL,
    -- its snippets or symbols, and its calls
    itemCount INTEGER NOT NULL,
    callCount INTEGER NOT NULL,
    -- of its snippets or symbols; the ids of the others come right before it
    lastItemId INTEGER NOT NULL,
    UNIQUE (kind, path)
  ) STRICT;
  CREATE INDEX filesByItem ON files (kind, lastItemId);
  -- no item ever gets the id of an earlier one
  CREATE TABLE itemIds (kind TEXT PRIMARY KEY, last INTEGER NOT NULL) STRICT;

  CREATE TABLE snippets (
    id INTEGER PRIMARY KEY, startLine INTEGER NOT NULL, endLine INTEGER NOT NULL, textHash INTEGER NOT NULL
  ) STRICT;
  CREATE VIRTUAL TABLE snippetTerms USING fts5 (
    terms, content = '', contentless_delete = 1, detail = none, tokenize = 'porter ascii'
  );
  -- of unit length, all of one model; text that stays is never embedded twice
  CREATE TABLE vectors (textHash INTEGER PRIMARY KEY, vector BLOB NOT NULL) STRICT;

  -- packed rows: see outlines.ts
  CREATE TABLE outlines (fileId INTEGER PRIMARY KEY, symbols BLOB NOT NULL, calls BLOB NOT NULL, imports BLOB NOT NULL) STRICT;
  -- in which files a name is defined, by its key, and in which it is called
  CREATE VIRTUAL TABLE definedNames USING fts5 (
    names, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'
  );
  CREATE VIRTUAL TABLE definedKeys USING fts5vocab (definedNames, 'row');
  CREATE VIRTUAL TABLE calledNames USING fts5 (
    names, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'
  );
  -- what the imports lead to
  CREATE TABLE edges (fromId INTEGER, toId INTEGER, PRIMARY KEY (fromId, toId)) STRICT, WITHOUT ROWID;
  CREATE INDEX edgesByTarget ON edges (toId);
  -- what a language server has reported
  CREATE TABLE provenCalls (
    calleeId INTEGER, fileId INTEGER, line INTEGER, callerSymbol TEXT NOT NULL, PRIMARY KEY (calleeId, fileId, line)
  ) STRICT, WITHOUT ROWID;
`

/** Several cores may share a data directory; the one that builds says so here, again and again. */
export interface BuildLock {
  host: string
  pid: number
  beatAt: number
}

export interface BuildState {
  root: string
  lock: BuildLock | null
  /** When the last whole build ended; 0: never. */
  builtAt: number
  lastError: string
  phase: string
  filesDone: number
  filesTotal: number
  fileCount: number
  skipped: SkippedFiles
  /** Snippets or symbols. */
  itemCount: number
  edgeCount: number
  callCount: number
  /** Files have changed since the edges were made. */
  edgesStale: boolean
  vectors: { signature: string; model: string; dims: number; count: number; reused: number; embedded: number }
}

export const NEVER_BUILT: BuildState = {
  root: '',
  lock: null,
  builtAt: 0,
  lastError: '',
  phase: '',
  filesDone: 0,
  filesTotal: 0,
  fileCount: 0,
  skipped: {},
  itemCount: 0,
  edgeCount: 0,
  callCount: 0,
  edgesStale: false,
  vectors: { signature: '', model: '', dims: 0, count: 0, reused: 0, embedded: 0 },
}

/** The first form held the texts too. It is made anew. */
const FORM = 2

export const openIndex = (file: string) => openDatabase(file, [...Array(FORM - 1).fill(''), SCHEMA], FORM)

export const isOldForm = (error: unknown) => codeOf(error) === 'STORE_TOO_OLD'

/** Every form has them. */
export function storedBuilds(file: string): { kind: IndexKind; state: BuildState }[] {
  using db = new DatabaseSync(file, { readOnly: true })
  const rows = db.prepare('SELECT kind, state FROM builds').all() as { kind: IndexKind; state: string }[]
  return rows.map(({ kind, state }) => ({ kind, state: JSON.parse(state) }))
}

/** Nobody keeps an index open between two uses, so a damaged one can be replaced. */
export function withIndex<T>(file: string, use: (db: Database) => T): T {
  const db = openIndex(file)
  try {
    return use(db)
  } finally {
    db.close()
  }
}

export function readState(db: Database, kind: IndexKind): BuildState {
  const row = db.prepare<{ state: string }>('SELECT state FROM builds WHERE kind = ?').get(kind)
  return row ? JSON.parse(row.state) : NEVER_BUILT
}

export const filesOfIndex = (file: string) => [file, `${file}-wal`, `${file}-shm`]

/** Where an index of an older form waits until its vectors have been taken over. */
export const olderIndex = (file: string) => `${file}.old`
