// The vectors of long memories in blocks of their signs alone, a thirtieth of the place: comparing 50,000 whole vectors
// takes half a second. A block is made when somebody searches, and goes when a vector of it changes.
import { setImmediate } from 'node:timers/promises'
import { likeness } from '../../foundation/base/vectors.ts'
import type { Database } from './database.ts'

/** Memories whose ids follow each other share one. */
const BLOCK = 512

/**
 * Integer division puts ids 0 to 511 in block 0 and 512 to 1023 in block 1. A change of one vector
 * or status drops its block in every scope, and the next search there makes it again.
 */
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

/**
 * Dropping the table leaves `memoryVectorChanged` in place, since a trigger belongs to the table
 * it watches, here `memories`.
 */
export const VECTOR_SIGNS_SCHEMA = `
  DROP TABLE vectorBlocks;
  CREATE TABLE vectorBlocks (
    block INTEGER NOT NULL,
    scope TEXT NOT NULL,
    model TEXT NOT NULL,
    -- the mean of its vectors, in 32-bit floats: models give all texts much in common
    centre BLOB NOT NULL,
    -- of each memory its id and the length of a step, in 64-bit floats
    heads BLOB NOT NULL,
    -- whether its vector lies a step above the centre or below it, eight values in a byte
    signs BLOB NOT NULL,
    PRIMARY KEY (block, scope)
  ) STRICT;
`

interface VectorRow {
  id: number
  vector: Uint8Array
}

/**
 * A view of the same bytes and no copy; `byteOffset` must be a multiple of 4, or the constructor
 * throws.
 */
const floatsOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new Float32Array(buffer, byteOffset, byteLength / Float32Array.BYTES_PER_ELEMENT)

const bytesFor = (dims: number) => Math.ceil(dims / 8)

/**
 * Every vector must be as long as the first. No rows give three empty arrays, and storing these
 * still matters: without a row the block would count as lacking at each search.
 */
function pack(rows: readonly VectorRow[]) {
  const vectors = rows.map(({ vector }) => floatsOf(vector))
  const dims = vectors[0]?.length ?? 0
  const width = bytesFor(dims)
  const centre = new Float32Array(dims)
  for (const vector of vectors) for (let i = 0; i < dims; i++) centre[i]! += vector[i]! / vectors.length
  const heads = new Float64Array(2 * rows.length)
  const signs = new Uint8Array(rows.length * width)
  for (const [row, vector] of vectors.entries()) {
    let [amounts, squares] = [0, 0]
    for (let i = 0; i < dims; i++) {
      const offset = vector[i]! - centre[i]!
      amounts += Math.abs(offset)
      squares += offset * offset
      // Value 10 is bit 2 of byte 1; an offset of exactly 0 counts as below.
      if (offset > 0) signs[row * width + (i >> 3)]! |= 1 << (i & 7)
    }
    // The step is chosen so that signs times step, multiplied with the offset, give the offset's
    // squared length: offsets 3 and -1 have amounts 4 and squares 10, so the step is 2.5, and 2.5
    // * (3 + 1) is 10 again. A vector equal to the centre has amounts 0; `|| 1` makes its step 0
    // instead of NaN.
    heads.set([rows[row]!.id, squares / (amounts || 1)], 2 * row)
  }
  return { centre: new Uint8Array(centre.buffer), heads: new Uint8Array(heads.buffer), signs }
}

/** What each byte of signs adds to the product of the wanted vector with a vector of nothing but 1 and -1. */
function sharesOfBytes(wanted: Float32Array): Float32Array {
  // There are 256 sums for each byte of signs: for wanted values 0.6 and 0.8, byte 3 holds 1.4 and
  // byte 1 holds -0.2. Bits past the last dimension add nothing.
  const shares = new Float32Array(bytesFor(wanted.length) * 256)
  for (let i = 0; i < wanted.length; i++)
    for (let byte = 0; byte < 256; byte++)
      shares[(i >> 3) * 256 + byte]! += byte & (1 << (i & 7)) ? wanted[i]! : -wanted[i]!
  return shares
}

function productAt(signs: Uint8Array, start: number, width: number, shares: Float32Array): number {
  let sum = 0
  for (let i = 0; i < width; i++) sum += shares[i * 256 + signs[start + i]!]!
  return sum
}

export function createVectorBlocks({ prepare, prepareWrite, transaction }: Database, isAlive: string) {
  // A block stored for another model is lacking too; `put` then replaces it, since the key is
  // block and scope alone.
  const lacking = prepare<{ block: number }>(`
    SELECT DISTINCT id / ${BLOCK} AS block FROM memories WHERE scope = :scope
    EXCEPT SELECT block FROM vectorBlocks WHERE scope = :scope AND model = :model`)
  const ofBlock = prepare<VectorRow>(`
    SELECT m.id, m.vector FROM memories m
    WHERE m.scope = :scope AND m.id >= :block * ${BLOCK} AND m.id < (:block + 1) * ${BLOCK}
      AND m.vectorModel = :model AND ${isAlive}`)
  const put = prepareWrite(`
    INSERT OR REPLACE INTO vectorBlocks (block, scope, model, centre, heads, signs)
    VALUES (:block, :scope, :model, :centre, :heads, :signs)`)
  const ofScope = prepare<{ centre: Uint8Array; heads: Uint8Array; signs: Uint8Array }>(
    'SELECT centre, heads, signs FROM vectorBlocks WHERE scope = :scope AND model = :model',
  )

  return {
    /** The memories of a scope that are most like a vector of unit length, as far as their signs tell. */
    async nearest(wanted: Float32Array, of: { scope: string; model: string; now: number }, count: number) {
      // Each block is read and written in one transaction, so no vector can change in between, and
      // other requests get their turn after it.
      for (const { block } of lacking.all(of)) {
        transaction(() => put.run({ ...of, block, ...pack(ofBlock.all({ ...of, block })) }))
        await setImmediate()
      }
      const shares = sharesOfBytes(wanted)
      const width = bytesFor(wanted.length)
      let best: { id: number; value: number }[] = []
      // Everything passes until a block ends with `count` found; from then on a value must beat
      // the last of them, and an equal one is left out.
      let least = Number.NEGATIVE_INFINITY
      for (const { centre, heads: packed, signs } of ofScope.iterate(of)) {
        const heads = new Float64Array(packed.buffer, packed.byteOffset, packed.byteLength / 8)
        const shared = likeness(wanted, floatsOf(centre))
        for (let i = 0; i < heads.length / 2; i++) {
          const value = shared + heads[2 * i + 1]! * productAt(signs, i * width, width, shares)
          if (value > least) best.push({ id: heads[2 * i]!, value })
        }
        best = best.sort((a, b) => b.value - a.value).slice(0, count)
        if (best.length === count) least = best.at(-1)!.value
      }
      return best
    },
  }
}
