// Gives snippets the vectors that they lack.
import { existsSync, rmSync } from 'node:fs'
import { unitVector, vectorToBlob } from '../../../foundation/base/vectors.ts'
import type { EmbeddingPlan } from '../../embedding-plan.ts'
import type { Database } from '../../store/database.ts'
import { filesOfIndex, storedBuilds } from '../database.ts'
import { createSnippetTexts } from '../snippet-texts.ts'
import type { BuildRecord } from './build-record.ts'

const TEXTS_AT_ONCE = 128
const HAS_VECTOR = 'textHash IN (SELECT textHash FROM vectors)'

export const countVectors = ({ prepare }: Database) =>
  prepare<{ count: number }>(`SELECT count(*) AS count FROM snippets WHERE ${HAS_VECTOR}`).get()!.count

/** The vectors of an index of an older form, which goes with that. They may have cost hours, or money. */
export function takeOverVectors(db: Database, record: BuildRecord, file: string) {
  if (!existsSync(file)) return
  try {
    const known = storedBuilds(file).find(({ kind }) => kind === 'codebase')
    db.prepareWrite('ATTACH ? AS older').run(file)
    db.transaction(() => {
      db.prepareWrite('INSERT OR IGNORE INTO vectors SELECT textHash, vector FROM older.vectors').run()
      if (known) record.save({ vectors: known.state.vectors })
    })
    db.prepareWrite('DETACH older').run()
  } catch {
    // they are made again
  }
  for (const part of filesOfIndex(file)) rmSync(part, { force: true })
}

export async function fillVectors(
  db: Database,
  record: BuildRecord,
  { model, signature }: EmbeddingPlan,
  embed: (texts: string[]) => Promise<number[][]>,
) {
  const { same } = createSnippetTexts(db, record.state().root)
  const put = db.prepareWrite('INSERT OR REPLACE INTO vectors VALUES (?, ?)')
  const known = record.state().vectors
  const isSameModel = known.signature === signature
  const missing = db
    .prepare<{ id: number; textHash: number }>(`
      SELECT min(id) AS id, textHash FROM snippets WHERE NOT (? AND ${HAS_VECTOR}) GROUP BY textHash ORDER BY 1`)
    .all(Number(isSameModel))
  const reused = isSameModel ? known.count : 0
  record.save({ phase: 'embedding', filesDone: 0, filesTotal: missing.length, vectors: { ...known, reused } })

  try {
    let embedded = 0
    for (let done = 0; done < missing.length; ) {
      const batch = missing.slice(done, done + TEXTS_AT_ONCE)
      done += batch.length
      // What has changed since the walk is left to the next build.
      const found = batch.flatMap(({ id, textHash }) => {
        const text = same(id)?.text
        return text ? { textHash, text } : []
      })
      if (!found.length) continue
      const vectors = await embed(found.map(({ text }) => text))
      db.transaction(() => {
        // Those of another model go only now that the new one has answered.
        if (!embedded && !isSameModel) db.prepareWrite('DELETE FROM vectors').run()
        for (const [i, { textHash }] of found.entries()) put.run(textHash, vectorToBlob(unitVector(vectors[i]!)))
        embedded += found.length
        const dims = vectors[0]!.length
        record.save({
          filesDone: done,
          vectors: { signature, model, dims, count: reused + embedded, reused, embedded },
        })
      })
    }
    db.prepareWrite('DELETE FROM vectors WHERE textHash NOT IN (SELECT textHash FROM snippets)').run()
  } finally {
    record.save({ vectors: { ...record.state().vectors, count: countVectors(db) } })
  }
}
