// The vectors of long memories in blocks of coarse steps, an eighth of the place: reading 50,000 vectors row by row
// takes a fifth of a second. A block is made when somebody searches, and goes when a vector of it changes.
import { setImmediate } from 'node:timers/promises'
import type { Database } from './database.ts'

/** Memories whose ids follow each other share one. */
const BLOCK = 512
const STEPS = 127

export const VECTOR_BLOCKS_SCHEMA = `
  CREATE TABLE vectorBlocks (
    block INTEGER NOT NULL,
    scope TEXT NOT NULL,
    model TEXT NOT NULL,
    -- of each memory its id and the length of a step, in 64-bit floats; then its vector in steps, a byte each
    heads BLOB NOT NULL,
    steps BLOB NOT NULL,
    PRIMARY KEY (block, scope)
  ) STRICT;
  CREATE TRIGGER memoryVectorChanged AFTER UPDATE OF vector, status ON memories BEGIN
    DELETE FROM vectorBlocks WHERE block = old.id / ${BLOCK};
  END;
`

interface VectorRow {
  id: number
  vector: Uint8Array
}

const floatsOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new Float32Array(buffer, byteOffset, byteLength / Float32Array.BYTES_PER_ELEMENT)

function pack(rows: readonly VectorRow[]) {
  const vectors = rows.map(({ vector }) => floatsOf(vector))
  const stepOf = vectors.map((vector) => vector.reduce((most, value) => Math.max(most, Math.abs(value)), 0) / STEPS)
  const heads = Float64Array.from(rows.flatMap(({ id }, i) => [id, stepOf[i]!]))
  const steps = Int8Array.from(vectors.flatMap((vector, i) => Array.from(vector, (value) => value / (stepOf[i] || 1))))
  return { heads: new Uint8Array(heads.buffer), steps: new Uint8Array(steps.buffer) }
}

function likenessAt(steps: Int8Array, start: number, wanted: Float32Array): number {
  let sum = 0
  for (let i = 0; i < wanted.length; i++) sum += wanted[i]! * steps[start + i]!
  return sum
}

export function createVectorBlocks({ prepare, prepareWrite, transaction }: Database, isAlive: string) {
  const lacking = prepare<{ block: number }>(`
    SELECT DISTINCT id / ${BLOCK} AS block FROM memories WHERE scope = :scope
    EXCEPT SELECT block FROM vectorBlocks WHERE scope = :scope AND model = :model`)
  const ofBlock = prepare<VectorRow>(`
    SELECT m.id, m.vector FROM memories m
    WHERE m.scope = :scope AND m.id >= :block * ${BLOCK} AND m.id < (:block + 1) * ${BLOCK}
      AND m.vectorModel = :model AND ${isAlive}`)
  const put = prepareWrite(`
    INSERT OR REPLACE INTO vectorBlocks (block, scope, model, heads, steps) VALUES (:block, :scope, :model, :heads, :steps)`)
  const ofScope = prepare<{ heads: Uint8Array; steps: Uint8Array }>(
    'SELECT heads, steps FROM vectorBlocks WHERE scope = :scope AND model = :model',
  )

  return {
    /** The memories of a scope that are most like a vector of unit length, but for what the coarse steps blur. */
    async nearest(wanted: Float32Array, of: { scope: string; model: string; now: number }, count: number) {
      for (const { block } of lacking.all(of)) {
        transaction(() => put.run({ ...of, block, ...pack(ofBlock.all({ ...of, block })) }))
        await setImmediate()
      }
      let best: { id: number; value: number }[] = []
      const cut = () => {
        best = best.sort((a, b) => b.value - a.value).slice(0, count)
      }
      for (const { heads: packed, steps } of ofScope.iterate(of)) {
        const heads = new Float64Array(packed.buffer, packed.byteOffset, packed.byteLength / 8)
        const values = new Int8Array(steps.buffer, steps.byteOffset, steps.byteLength)
        for (let i = 0; i < heads.length / 2; i++)
          best.push({ id: heads[2 * i]!, value: heads[2 * i + 1]! * likenessAt(values, i * wanted.length, wanted) })
        cut()
      }
      return best
    },
  }
}
