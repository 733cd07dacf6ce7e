// Long memories: facts that outlive the conversations they came from, found by their words and by their vectors.

import { codedError } from '../../foundation/base/coded-error.ts'
import { DAY_MS } from '../../foundation/base/durations.ts'
import { likeness, unitVector } from '../../foundation/base/vectors.ts'
import type { CoreParams, MemoryRow } from '../../foundation/core-client/core-protocol.ts'
import type { Database } from './database.ts'
import { createTermIndex } from './term-index.ts'
import { anyTermQuery, queryTerms, terms } from './terms.ts'
import { createVectorBlocks } from './vector-blocks.ts'

export const MEMORIES_SCHEMA = `
  CREATE TABLE memories (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    scope TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'archived')),
    kind TEXT NOT NULL,
    importance INTEGER NOT NULL,
    source TEXT NOT NULL,
    -- the session that wrote it, which may be gone
    sessionId TEXT,
    createdAt INTEGER NOT NULL,
    expiresAt INTEGER,
    -- when a search last found it, and when it last lost importance
    usedAt INTEGER NOT NULL,
    agedAt INTEGER NOT NULL,
    metadata TEXT,
    content TEXT NOT NULL,
    -- unit length, 32-bit floats; comparable only with vectors of the same model
    vectorModel TEXT,
    vector BLOB
  ) STRICT;
  CREATE INDEX memoriesByScope ON memories (scope, id);
  CREATE INDEX memoriesBySession ON memories (sessionId, id) WHERE sessionId IS NOT NULL;
  CREATE VIRTUAL TABLE memoryTerms USING fts5 (terms, content = '', contentless_delete = 1, tokenize = 'ascii');
`

/** Every new memory is looked for among the stored ones. */
export const MEMORY_TEXTS_SCHEMA = 'CREATE INDEX memoriesByText ON memories (scope, content);'

export const DEFAULT_SCOPE = 'global'

/** The text of private and secret memories may not leave the machine, so no service makes vectors of them. */
export const hasVector = (kind: string) => kind !== 'private' && kind !== 'secret'

/** So many of the best are weighed exactly. */
const CANDIDATES = { byWords: 200, byVector: 300 }
/** So many that hold a word of a query are weighed: its rarest words decide which, and then the newest ones. */
const WEIGHED = 2000
/** How much the words add to a memory that its vector has found. */
const WORD_WEIGHT = 0.25
/** Vectors of unrelated texts are still a little alike. */
const VECTOR_MIN = 0.2
/** A memory that fits so well was used, not only found. */
const USED_MIN = 0.5
/** Memories above it are aged, never archived. */
const ARCHIVED_IMPORTANCE_MAX = 2
const FORGOTTEN_MAX = 500

/** So much of a memory's words are left in a text that it was merged into. */
const MERGED_MIN = 0.5

/** The beginning of a statement that ends with which ones. */
const FORGET = `UPDATE memories SET status = 'archived', metadata = json_set(coalesce(metadata, '{}'), '$.forgotten', 1)`

const COLUMNS = 'm.id, m.content, m.kind, m.importance, m.scope, m.source, m.sessionId, m.metadata, m.createdAt'
const ALIVE = `m.status = 'active' AND (m.expiresAt IS NULL OR m.expiresAt > :now)`

type StoredMemory = Omit<MemoryRow, 'metadata'> & { metadata: string | null }

export interface NewMemory {
  content: string
  kind: string
  importance: number
  scope: string
  source: string
  sessionId?: string | null
  expiresAt?: number | null
  metadata?: object | null
}

export interface VectorOf {
  model: string
  vector: readonly number[]
}

function toRow({ metadata, ...row }: StoredMemory): MemoryRow {
  return { ...row, metadata: metadata ? JSON.parse(metadata) : null }
}

export function createMemories(db: Database) {
  const { prepare, prepareWrite, transaction } = db
  const index = createTermIndex(db, { name: 'memoryTerms', source: 'memories', column: 'content' })

  const equal = prepare<{ id: number; indexed: number }>(`
    SELECT m.id, m.vector IS NOT NULL AS indexed FROM memories m
    WHERE m.scope = :scope AND m.content = :content AND ${ALIVE} LIMIT 1`)
  const insert = prepareWrite(`
    INSERT INTO memories (scope, kind, importance, source, sessionId, createdAt, expiresAt, usedAt, agedAt, metadata, content)
    VALUES (:scope, :kind, :importance, :source, :sessionId, :now, :expiresAt, :now, :now, :metadata, :content)`)
  const recent = prepare<StoredMemory>(`
    SELECT ${COLUMNS} FROM memories m WHERE m.scope = :scope AND ${ALIVE} ORDER BY m.id DESC LIMIT :limit`)
  const after = prepare<StoredMemory>(`SELECT ${COLUMNS} FROM memories m WHERE m.id > ? ORDER BY m.id LIMIT ?`)
  const bySession = prepare<StoredMemory>(`
    SELECT ${COLUMNS} FROM memories m WHERE m.sessionId = :sessionId AND ${ALIVE} ORDER BY m.id DESC LIMIT :limit`)
  const byIds = prepare<StoredMemory>(`
    SELECT ${COLUMNS} FROM memories m WHERE m.id IN (SELECT value FROM json_each(?))`)
  const byWords = prepare<{ id: number; content: string }>(`
    SELECT id, content FROM (
      SELECT m.id, m.content, t.rank AS weight FROM memoryTerms t CROSS JOIN memories m ON m.id = t.rowid
      WHERE t.memoryTerms MATCH :match AND m.scope = :scope AND ${ALIVE}
      ORDER BY t.rowid DESC LIMIT ${WEIGHED}
    ) ORDER BY weight LIMIT ${CANDIDATES.byWords}`)
  const counted = prepare<{ count: number }>(`
    SELECT count(*) AS count FROM (SELECT 1 FROM memoryTerms WHERE memoryTerms MATCH ? LIMIT ${WEIGHED})`)
  const blocks = createVectorBlocks(db, ALIVE)
  const vectors = prepare<{ id: number; vector: Uint8Array }>(`
    SELECT m.id, m.vector FROM memories m
    WHERE m.id IN (SELECT value FROM json_each(:ids)) AND m.vectorModel = :model AND ${ALIVE}`)
  const anyVector = prepare<object>(`
    SELECT 1 FROM memories m WHERE m.scope = :scope AND m.vectorModel = :model AND ${ALIVE} LIMIT 1`)
  const markUsed = prepareWrite(`
    UPDATE memories SET usedAt = :now WHERE id IN (SELECT value FROM json_each(:ids)) AND usedAt < :now - ${DAY_MS}`)

  const setVector = prepareWrite('UPDATE memories SET vectorModel = ?, vector = ? WHERE id = ?')
  const withoutVector = prepare<{ id: number; content: string }>(`
    SELECT m.id, m.content FROM memories m
    WHERE m.vectorModel IS NOT :model AND m.kind NOT IN ('private', 'secret') AND ${ALIVE} ORDER BY m.id DESC LIMIT :limit`)
  const counts = prepare<{ total: number; indexed: number }>(`
    SELECT count(*) AS total, count(m.vector) AS indexed FROM memories m WHERE ${ALIVE}`)

  const setStatus = prepareWrite('UPDATE memories SET status = ? WHERE id = ?')
  const forget = prepareWrite(`${FORGET} WHERE id = ?`)
  const forgetSession = prepareWrite(`${FORGET} WHERE sessionId = ? AND status = 'active'`)
  const learned = prepare<{ id: number; content: string }>(`
    SELECT id, content FROM memories WHERE sessionId = ? AND json_extract(metadata, '$.questionId') = ?`)
  const mergedWith = prepare<{ id: number; content: string; mergedFrom: string }>(`
    SELECT id, content, json_extract(metadata, '$.mergedFrom') AS mergedFrom FROM memories
    WHERE EXISTS (SELECT 1 FROM json_each(metadata, '$.mergedFrom') WHERE value = ?)`)
  const bringBack = prepareWrite(`
    UPDATE memories SET status = 'active'
    WHERE id IN (SELECT value FROM json_each(?)) AND json_extract(metadata, '$.forgotten') IS NULL`)
  const forgotten = prepare<{ content: string }>(`
    SELECT f.content FROM memories f
    WHERE f.scope = :scope AND f.status = 'archived' AND json_extract(f.metadata, '$.forgotten') = 1
      AND NOT EXISTS (SELECT 1 FROM memories m WHERE m.scope = f.scope AND m.content = f.content AND ${ALIVE})
    ORDER BY f.id DESC LIMIT ${FORGOTTEN_MAX}`)
  const age = prepareWrite(`
    UPDATE memories SET importance = importance - 1, agedAt = :now
    WHERE status = 'active' AND importance > 1 AND max(usedAt, agedAt) < :before`)
  const archiveUnused = prepareWrite(`
    UPDATE memories SET status = 'archived'
    WHERE status = 'active' AND importance <= ${ARCHIVED_IMPORTANCE_MAX} AND usedAt < :before`)

  /** The rarest ones. Weighing every memory that holds "the" would take long, and tell nothing. */
  function tellingTerms(wanted: readonly string[]): string[] {
    const byCount = wanted
      .map((term) => ({ term, count: counted.get(anyTermQuery([term]))!.count }))
      .sort((a, b) => a.count - b.count)
    let sum = 0
    return byCount.filter(({ count }, i) => (sum += count) <= WEIGHED || i === 0).map(({ term }) => term)
  }

  /** The share of the query's terms that each memory holds. */
  async function findByWords(query: string, scope: string, now: number): Promise<Map<number, number>> {
    const wanted = queryTerms(query)
    await index.catchUp()
    const match = anyTermQuery(tellingTerms(wanted))
    if (!match) return new Map()
    return new Map(
      byWords.all({ match, scope, now }).map(({ id, content }) => {
        const held = new Set(terms(content).split(' '))
        return [id, wanted.filter((term) => held.has(term)).length / wanted.length]
      }),
    )
  }

  /** How like the query are the memories that are most so, and those that its words have found. */
  async function findByVector({ model, vector }: VectorOf, scope: string, now: number, alsoIds: Iterable<number>) {
    const wanted = unitVector(vector)
    const nearest = await blocks.nearest(wanted, { scope, model, now }, CANDIDATES.byVector)
    const ids = JSON.stringify([...nearest.map(({ id }) => id), ...alsoIds])
    const found = new Map<number, number>()
    for (const { id, vector: stored } of vectors.iterate({ ids, model, now })) {
      const value = likeness(wanted, new Float32Array(stored.buffer, stored.byteOffset, stored.byteLength / 4))
      if (value >= VECTOR_MIN) found.set(id, value)
    }
    return found
  }

  /** Also where a consolidation has merged it with others, which then stand for themselves again. */
  function forgetEverywhere(id: number, content: string) {
    forget.run(id)
    const wanted = queryTerms(content)
    for (const merged of mergedWith.all(id)) {
      const held = new Set(terms(merged.content).split(' '))
      if (wanted.filter((term) => held.has(term)).length < wanted.length * MERGED_MIN) continue
      forgetEverywhere(merged.id, merged.content)
      bringBack.run(merged.mergedFrom)
    }
  }

  return {
    /** An equal text of the scope is not stored twice. */
    add(memory: NewMemory): { id: number; duplicate: boolean; indexed: boolean } {
      const values = { ...memory, now: Date.now(), metadata: memory.metadata ? JSON.stringify(memory.metadata) : null }
      return transaction(() => {
        const stored = equal.get(values)
        if (stored) return { id: stored.id, duplicate: true, indexed: !!stored.indexed }
        return { id: insert.run(values).lastInsertRowid, duplicate: false, indexed: false }
      })
    },

    recent: (scope: string, limit: number): MemoryRow[] => recent.all({ scope, limit, now: Date.now() }).map(toRow),
    after: (afterId: number, limit: number): MemoryRow[] => after.all(afterId, limit).map(toRow),
    bySession: (sessionId: string, limit: number): MemoryRow[] =>
      bySession.all({ sessionId, limit, now: Date.now() }).map(toRow),

    /** The best first. Without a vector of the query the words alone decide. */
    async find(query: string, scope: string, limit: number, vector: VectorOf | null): Promise<MemoryRow[]> {
      const now = Date.now()
      const words = await findByWords(query, scope, now)
      const meanings = vector ? await findByVector(vector, scope, now, words.keys()) : new Map<number, number>()
      const best = [...new Set([...meanings.keys(), ...words.keys()])]
        .map((id) => {
          const meaning = meanings.get(id)
          const share = words.get(id) ?? 0
          const score = meaning === undefined ? share : meaning + WORD_WEIGHT * share
          return { id, score, injectScore: meaning ?? share }
        })
        .sort((a, b) => b.score - a.score || b.id - a.id)
        .slice(0, limit)
      const rows = new Map(byIds.all(JSON.stringify(best.map(({ id }) => id))).map((row) => [row.id, toRow(row)]))
      const used = best.filter(({ injectScore }) => injectScore >= USED_MIN).map(({ id }) => id)
      if (used.length) markUsed.run({ now, ids: JSON.stringify(used) })
      return best.flatMap(({ id, score, injectScore }) => {
        const row = rows.get(id)
        return row ? [{ ...row, score, injectScore }] : []
      })
    },

    setVectors(model: string, rows: readonly { id: number; vector: readonly number[] }[]): void {
      transaction(() => {
        for (const { id, vector } of rows) setVector.run(model, new Uint8Array(unitVector(vector).buffer), id)
      })
    },
    hasVectors: (model: string, scope: string): boolean => !!anyVector.get({ model, scope, now: Date.now() }),
    /** Those that may have a vector of the model and have none. */
    withoutVector: (model: string, limit: number) => withoutVector.all({ model, limit, now: Date.now() }),
    vectorCounts: () => counts.get({ now: Date.now() })!,

    setStatus({ memoryId, status }: CoreParams<'memory.long_status_set'>): void {
      const { changes } = status === 'forgotten' ? forget.run(memoryId) : setStatus.run(status, memoryId)
      if (!changes) throw codedError('MEMORY_NOT_FOUND', `找不到记忆 ${memoryId}`)
    },
    /**
     * What the user wanted forgotten and has not said again since, the newest first. What was only archived for its age is
     * not among it.
     */
    forgotten: (scope: string): string[] => forgotten.all({ scope, now: Date.now() }).map(({ content }) => content),
    /** For a question that is taken back. */
    forgetLearned(sessionId: string, questionId: number): void {
      for (const { id, content } of learned.all(sessionId, questionId)) forgetEverywhere(id, content)
    },
    forgetSession: (sessionId: string): number => forgetSession.run(sessionId).changes,

    /** Memories that no search has used for so many days lose importance, and at last leave recall. */
    decay({ staleDays = 0, archiveDays = 0 }: CoreParams<'memory.long_decay'>): { aged: number; archived: number } {
      const now = Date.now()
      return transaction(() => ({
        aged: staleDays > 0 ? age.run({ now, before: now - staleDays * DAY_MS }).changes : 0,
        archived: archiveDays > 0 ? archiveUnused.run({ before: now - archiveDays * DAY_MS }).changes : 0,
      }))
    },
  }
}
