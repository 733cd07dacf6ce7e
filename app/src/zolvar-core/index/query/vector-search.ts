// The snippets whose vectors are most like a query's. All are compared: 50,000 take a tenth of a second.
import { blobToVector, likeness, unitVector } from '../../../foundation/base/vectors.ts'
import type { Database } from '../../store/database.ts'

/** Vectors of unrelated texts are still a little alike. */
const LEAST_LIKENESS = 0.2

export type StoredVectors = ReturnType<typeof loadVectors>

export function loadVectors({ prepare }: Database, dims: number) {
  const rows = prepare<{ id: number; vector: Uint8Array }>(
    'SELECT min(id) AS id, vector FROM snippets JOIN vectors USING (textHash) GROUP BY textHash',
  ).iterate()
  return Array.from(rows, ({ id, vector }) => ({ id, vector: blobToVector(vector, dims) ?? [] }))
}

/** The ids of the snippets, the likest first. */
export function nearestSnippets(stored: StoredVectors, query: number[], count: number): number[] {
  const wanted = unitVector(query)
  return stored
    .map(({ id, vector }) => ({ id, value: likeness(wanted, vector) }))
    .filter(({ value }) => value >= LEAST_LIKENESS)
    .sort((a, b) => b.value - a.value)
    .slice(0, count)
    .map(({ id }) => id)
}
