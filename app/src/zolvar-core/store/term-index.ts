// Keeps a full-text table in step with the texts of another table. It is brought up to date when somebody searches:
// adding each row as it is written would cost many times the row itself.
import { setImmediate, setTimeout } from 'node:timers/promises'
import { projectKey } from '../../foundation/workspace/project-key.ts'
import type { Database, Query } from './database.ts'
import { literalExcerpt, literalQuery, terms } from './terms.ts'

export const TERM_INDEX_SCHEMA = `
  CREATE TABLE termIndexes (name TEXT PRIMARY KEY, lastId INTEGER NOT NULL) STRICT;
`

/** How long the core works on it before it turns to other requests. */
const SLICE_MS = 20
/** And how long it rests after that while nobody waits for a search. */
const REST_MS = 180

interface TermIndexOptions {
  /** The full-text table; its rows have the ids of the source's. */
  name: string
  source: string
  column: string
  textOf?: (stored: string) => string
}

export interface TextSearch {
  query: string
  workspacePath?: string
  sessionId?: string
  limit: number
  snippetChars: number
}

interface SearchedTexts<Row, Hit> {
  /** Takes `match`, `sessionId` and `project`. */
  candidates: Query<Row>
  textOf: (row: Row) => string
  hitOf: (row: Row, snippet: string) => Hit
}

export function createTermIndex(
  { prepare, prepareWrite, transaction }: Database,
  { name, source, column, textOf = String }: TermIndexOptions,
) {
  const lastIdOf = prepare<{ lastId: number }>('SELECT lastId FROM termIndexes WHERE name = ?')
  const keepLastId = prepareWrite('INSERT OR REPLACE INTO termIndexes (name, lastId) VALUES (?, ?)')
  const newest = prepare<{ id: number | null }>(`SELECT max(id) AS id FROM ${source}`)
  const following = prepare<{ id: number; stored: string | null }>(
    `SELECT id, ${column} AS stored FROM ${source} WHERE id > ? ORDER BY id`,
  )
  const add = prepareWrite(`INSERT INTO ${name} (rowid, terms) VALUES (?, ?)`)

  const lastId = () => lastIdOf.get(name)?.lastId ?? 0
  const isBehind = () => (newest.get()?.id ?? 0) > lastId()

  function addSome(): void {
    const until = performance.now() + SLICE_MS
    let reached = lastId()
    for (const { id, stored } of following.iterate(reached)) {
      if (stored) add.run(id, terms(textOf(stored)))
      reached = id
      if (performance.now() > until) break
    }
    keepLastId.run(name, reached)
  }

  async function catchUp(): Promise<void> {
    while (isBehind()) {
      transaction(addSome)
      await setImmediate()
    }
  }

  /** Does the same beforehand, so that no search waits for the texts of a year. */
  async function catchUpAtLeisure(): Promise<void> {
    while (isBehind()) {
      transaction(addSome)
      await setTimeout(REST_MS, undefined, { ref: false })
    }
  }

  return {
    catchUp,
    catchUpAtLeisure,
    /** Every word of the query must stand in the text; in the order of the candidates. */
    async search<Row, Hit>(
      { query, workspacePath, sessionId, limit, snippetChars }: TextSearch,
      { candidates, textOf, hitOf }: SearchedTexts<Row, Hit>,
    ): Promise<Hit[]> {
      const match = literalQuery(query)
      if (!match) return []
      await catchUp()
      const hits: Hit[] = []
      const project = workspacePath ? projectKey(workspacePath) : null
      for (const row of candidates.iterate({ match, sessionId: sessionId || null, project })) {
        const snippet = literalExcerpt(textOf(row), query, snippetChars)
        if (snippet !== null) hits.push(hitOf(row, snippet))
        if (hits.length >= limit) break
      }
      return hits
    },
  }
}
