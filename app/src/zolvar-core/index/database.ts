// The index of one workspace root: its tables, and the record of each kind's last build.
// The snippet index ("codebase") and the structure graph are built apart, so each has rows of its own in `files`.
import type { SkippedFiles } from '../../foundation/core-client/core-protocol.ts'
import { type Database, openDatabase } from '../store/database.ts'

export type IndexKind = 'codebase' | 'graph'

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
    UNIQUE (kind, path)
  ) STRICT;

  CREATE TABLE snippets (
    id INTEGER PRIMARY KEY,
    fileId INTEGER NOT NULL,
    startLine INTEGER NOT NULL,
    endLine INTEGER NOT NULL,
    textHash INTEGER NOT NULL,
    names TEXT NOT NULL,
    text TEXT NOT NULL
  ) STRICT;
  CREATE INDEX snippetsByFile ON snippets (fileId);
  CREATE INDEX snippetsByText ON snippets (textHash);
  CREATE VIRTUAL TABLE snippetTerms USING fts5 (
    names, path, body, content = '', contentless_delete = 1, tokenize = 'porter ascii'
  );
  -- of unit length, all of one model; text that stays is never embedded twice
  CREATE TABLE vectors (textHash INTEGER PRIMARY KEY, vector BLOB NOT NULL) STRICT;

  CREATE TABLE symbols (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    fileId INTEGER NOT NULL,
    key TEXT NOT NULL,
    name TEXT NOT NULL,
    qualifiedName TEXT NOT NULL,
    kind TEXT NOT NULL,
    startLine INTEGER NOT NULL,
    endLine INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX symbolsByFile ON symbols (fileId, startLine);
  CREATE INDEX symbolsByKey ON symbols (key);
  -- as they are written, in a JSON list; edges are what they lead to
  CREATE TABLE imports (fileId INTEGER PRIMARY KEY, specifiers TEXT NOT NULL) STRICT;
  CREATE TABLE edges (fromId INTEGER, toId INTEGER, PRIMARY KEY (fromId, toId)) STRICT, WITHOUT ROWID;
  CREATE INDEX edgesByTarget ON edges (toId);
  -- Only the called name is kept. Which definition it means is decided when somebody asks, so no change makes it stale.
  CREATE TABLE calls (fileId INTEGER, name TEXT, sites TEXT NOT NULL, PRIMARY KEY (fileId, name)) STRICT, WITHOUT ROWID;
  CREATE INDEX callsByName ON calls (name);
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

export const openIndex = (file: string) => openDatabase(file, [SCHEMA])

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

/** Names are looked up by this, so that `parse_url` answers for `parseURL` too. */
export const keyOfName = (name: string) => name.toLowerCase().replace(/[\s_#-]/g, '') || name

export const filesOfIndex = (file: string) => [file, `${file}-wal`, `${file}-shm`]
