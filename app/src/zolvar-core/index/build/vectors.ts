// Gives snippets the vectors that they lack.
import { unitVector, vectorToBlob } from '../../../foundation/base/vectors.ts'
import type { EmbeddingPlan } from '../../embedding-plan.ts'
import type { Database } from '../../store/database.ts'
import type { BuildRecord } from './build-record.ts'

const TEXTS_AT_ONCE = 128
const HAS_VECTOR = 'textHash IN (SELECT textHash FROM vectors)'

export const countVectors = ({ prepare }: Database) =>
  prepare<{ count: number }>(`SELECT count(*) AS count FROM snippets WHERE ${HAS_VECTOR}`).get()!.count

export async function fillVectors(
  db: Database,
  record: BuildRecord,
  { model, signature }: EmbeddingPlan,
  embed: (texts: string[]) => Promise<number[][]>,
) {
  const textOf = db.prepare<{ text: string }>('SELECT text FROM snippets WHERE textHash = ?')
  const put = db.prepareWrite('INSERT OR REPLACE INTO vectors VALUES (?, ?)')
  const known = record.state().vectors
  const isSameModel = known.signature === signature
  const missing = db
    .prepare<{ textHash: number }>(`SELECT DISTINCT textHash FROM snippets WHERE NOT (? AND ${HAS_VECTOR})`)
    .all(Number(isSameModel))
  const reused = isSameModel ? known.count : 0
  record.save({ phase: 'embedding', filesDone: 0, filesTotal: missing.length, vectors: { ...known, reused } })

  try {
    for (let done = 0; done < missing.length; ) {
      const batch = missing.slice(done, done + TEXTS_AT_ONCE)
      const vectors = await embed(batch.map(({ textHash }) => textOf.get(textHash)!.text))
      db.transaction(() => {
        // Those of another model go only now that the new one has answered.
        if (!done && !isSameModel) db.prepareWrite('DELETE FROM vectors').run()
        for (const [i, { textHash }] of batch.entries()) put.run(textHash, vectorToBlob(unitVector(vectors[i]!)))
        done += batch.length
        const dims = vectors[0]!.length
        record.save({
          filesDone: done,
          vectors: { signature, model, dims, count: reused + done, reused, embedded: done },
        })
      })
    }
    db.prepareWrite('DELETE FROM vectors WHERE textHash NOT IN (SELECT textHash FROM snippets)').run()
  } finally {
    record.save({ vectors: { ...record.state().vectors, count: countVectors(db) } })
  }
}
