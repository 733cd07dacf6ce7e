// Gives snippets the vectors that they lack.
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { basename, isAbsolute, join, relative } from 'node:path'
import { unitVector, vectorToBlob } from '../../../foundation/base/vectors.ts'
import { isInAgentCopy } from '../../../foundation/workspace/own-folder.ts'
import type { EmbeddingPlan } from '../../embedding-plan.ts'
import type { Database } from '../../store/database.ts'
import { filesOfIndex, storedBuilds } from '../database.ts'
import { createSnippetTexts } from '../snippet-texts.ts'
import type { BuildTarget } from './build.ts'
import type { BuildRecord } from './build-record.ts'

/**
 * Fills the `vectors` table, whose rows belong to a text's hash and not to a snippet. Vectors are
 * copied from another index file, an older form or a neighbouring copy of the project, or are
 * asked of the embedding model. The build record's signature tells which model made them, and
 * `fillVectors` goes by it, so copying has to come before filling.
 */
const TEXTS_AT_ONCE = 128
const HAS_VECTOR = 'textHash IN (SELECT textHash FROM vectors)'

/**
 * Counts snippets, not vectors: two snippets with the same text share one vector and count as two.
 */
export const countVectors = ({ prepare }: Database) =>
  prepare<{ count: number }>(`SELECT count(*) AS count FROM snippets WHERE ${HAS_VECTOR}`).get()!.count

function copyVectors(db: Database, record: BuildRecord, file: string) {
  const known = storedBuilds(file).find(({ kind }) => kind === 'codebase')
  // Attaching and detaching enclose the transaction, as SQLite does not detach a database while
  // one is open.
  db.prepareWrite('ATTACH ? AS other').run(file)
  try {
    db.transaction(() => {
      db.prepareWrite('INSERT OR IGNORE INTO vectors SELECT textHash, vector FROM other.vectors').run()
      // The copied vectors are of use only with the signature of their model, so both are saved
      // together.
      if (known) record.save({ vectors: known.state.vectors })
    })
  } finally {
    db.prepareWrite('DETACH other').run()
  }
}

/** The vectors of an index of an older form, which goes with that. They may have cost hours, or money. */
export function takeOverVectors(db: Database, record: BuildRecord, file: string) {
  if (!existsSync(file)) return
  try {
    copyVectors(db, record, file)
  } catch {
    // they are made again
  }
  // The old index goes even if copying failed. `force` allows for side files that do not exist.
  for (const part of filesOfIndex(file)) rmSync(part, { force: true })
}

/** On an SSH host each conversation has a copy of the project, with an index in it: they need not all pay for the same. */
export function borrowVectors(db: Database, record: BuildRecord, { file, root }: BuildTarget, signature: string) {
  const place = relative(root, file)
  // An index outside the root has no counterpart at the same place in the other copies.
  if (!isInAgentCopy(root) || isAbsolute(place) || place.startsWith('..')) return
  if (record.state().vectors.signature === signature) return
  try {
    // With the root `/c/a/app` and the index at `x/i` in it, the copy `b` is looked for at
    // `/c/b/app/x/i`.
    const copies = join(root, '../..')
    const others = readdirSync(copies).map((name) => join(copies, name, basename(root), place))
    const lenders = others
      .filter((other) => other !== file && existsSync(other))
      .flatMap((other) => storedBuilds(other).map(({ state }) => ({ ...state, file: other })))
      .filter(({ vectors }) => vectors.count > 0 && vectors.signature === signature)
    const lender = lenders.sort((a, b) => b.builtAt - a.builtAt)[0]?.file
    if (!lender) return
    copyVectors(db, record, lender)
    // The copied record counts the lender's snippets, so this index counts its own.
    record.save({ vectors: { ...record.state().vectors, count: countVectors(db), embedded: 0 } })
  } catch {
    // they are made anew
  }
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
  // For another model the parameter is 0 and each text is missing; for the same one, only those
  // without a vector. Grouping asks for a repeated text once.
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
      // Moves on before the `continue` below, which would otherwise repeat the batch for ever. 300
      // texts go as 128, 128 and 44.
      done += batch.length
      // What has changed since the walk is left to the next build.
      const found = batch.flatMap(({ id, textHash }) => {
        const text = same(id)?.text
        return text ? { textHash, text } : []
      })
      if (!found.length) continue
      const vectors = await embed(found.map(({ text }) => text))
      // The new signature is saved with the first batch, so a build that breaks off later keeps
      // what it has, and the next one embeds only the rest.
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
    // Reached only when all batches are through; a failed build keeps vectors that no snippet
    // uses.
    db.prepareWrite('DELETE FROM vectors WHERE textHash NOT IN (SELECT textHash FROM snippets)').run()
  } finally {
    // Runs after a failure too, and replaces the running count of texts by one of snippets.
    record.save({ vectors: { ...record.state().vectors, count: countVectors(db) } })
  }
}
