// One build of one kind: what has changed since the last is read again, the rest stays. Each batch of files is stored
// by itself, so the build after a kill goes on where this one stopped.
import { setImmediate } from 'node:timers/promises'
import { mapWithConcurrency } from '../../../foundation/base/map-with-concurrency.ts'
import type { Database } from '../../store/database.ts'
import type { IndexKind } from '../database.ts'
import type { BuildRecord } from './build-record.ts'
import { linkFiles } from './edges.ts'
import { createFileRows } from './file-rows.ts'
import type { FileToRead } from './reader.ts'
import { BATCHES_AT_ONCE, type ReaderPool } from './reader-pool.ts'
import { countVectors } from './vectors.ts'
import { walkRoot } from './walk.ts'

const BATCH_FILES = 64

export interface BuildTarget {
  /** The database. */
  file: string
  root: string
  kind: IndexKind
  dataDir: string
}

export async function updateFiles(db: Database, record: BuildRecord, target: BuildTarget, readers: ReaderPool) {
  const { root, kind, dataDir } = target
  const rows = createFileRows(db, kind)
  const { stamps, unreadableFolders, beyondLimit } = walkRoot(root, kind, dataDir)
  const known = rows.all()
  const gone = known
    .values()
    .filter(({ path }) => !stamps.has(path))
    .toArray()
  const changed: FileToRead[] = []
  for (const [path, stamp] of stamps) {
    const stored = known.get(path)
    if (stored?.stamp !== stamp) changed.push({ path, stamp, knownHash: stored?.hash ?? '' })
  }
  const linksAll = record.state().edgesStale || gone.length > 0 || changed.some(({ path }) => !known.has(path))

  const phase = kind === 'graph' ? 'parsing' : 'chunking'
  record.save({ phase, filesDone: stamps.size - changed.length, filesTotal: stamps.size, edgesStale: true })
  for (const batch of inBatches(gone)) {
    db.transaction(() => batch.map(({ id }) => rows.remove(id)))
    await setImmediate() // other builds share this thread
  }
  const failures: unknown[] = []
  await mapWithConcurrency(inBatches(changed), BATCHES_AT_ONCE, async (batch) => {
    if (failures.length) return
    try {
      const contents = await readers.read(root, kind, batch)
      db.transaction(() => {
        for (const [i, file] of batch.entries()) rows.put(known.get(file.path)?.id, file, contents[i]!)
        record.save({ filesDone: record.state().filesDone + batch.length })
      })
    } catch (error) {
      failures.push(error) // the other batches must have ended before the database is closed
    }
  })
  if (failures.length) throw failures[0]

  record.save({ phase: 'finishing' })
  db.transaction(() => {
    const { skipped, ...counts } = rows.count()
    if (unreadableFolders) skipped.unreadable = (skipped.unreadable ?? 0) + unreadableFolders
    if (beyondLimit) skipped.beyondLimit = beyondLimit
    const relinked = linksAll ? null : changed.map(({ path }) => path)
    const { vectors } = record.state()
    record.save({
      ...counts,
      skipped,
      builtAt: Date.now(),
      edgeCount: kind === 'graph' ? linkFiles(db, root, linksAll ? rows.all() : known, relinked) : 0,
      edgesStale: false,
      vectors: { ...vectors, count: vectors.signature ? countVectors(db) : 0, reused: 0, embedded: 0 },
    })
  })
}

const inBatches = <T>(items: T[]) =>
  Array.from({ length: Math.ceil(items.length / BATCH_FILES) }, (_, i) =>
    items.slice(i * BATCH_FILES, (i + 1) * BATCH_FILES),
  )
