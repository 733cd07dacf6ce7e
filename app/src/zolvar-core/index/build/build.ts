// One build of one kind: what has changed since the last is read again, the rest stays. Each batch of files is stored
// by itself, so the build after a kill goes on where this one stopped. Whoever has watched the root since the last build
// names the paths that have changed; then the cost follows the change, not the root.
import { readdirSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import { mapWithConcurrency } from '../../../foundation/base/map-with-concurrency.ts'
import type { Database } from '../../store/database.ts'
import { type IndexKind, NEVER_BUILT } from '../database.ts'
import type { BuildRecord } from './build-record.ts'
import { linkFiles } from './edges.ts'
import { createFileRows, withFiles } from './file-rows.ts'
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
  /** Relative to the root; null: any may have. */
  changedPaths: readonly string[] | null
}

/** A file that decides which others are in the index. */
const isIgnoreList = (path: string) => /(^|\/)\.gitignore$/.test(path)

export async function updateFiles(db: Database, record: BuildRecord, target: BuildTarget, readers: ReaderPool) {
  const { root, kind, dataDir } = target
  const rows = createFileRows(db, kind)
  const only = target.changedPaths?.some(isIgnoreList) ? null : target.changedPaths
  const { stamps, unreadableFolders, beyondLimit } = walkRoot(root, kind, dataDir, only)
  const known = only ? rows.at(only) : rows.all()
  if (known.size && !readdirSync(root).length)
    throw new Error(`工作区目录是空的，索引保持原样（磁盘可能没有挂载）：${root}`)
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
  const relinked: string[] = []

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
        for (const [i, file] of batch.entries())
          if (rows.put(known.get(file.path)?.id, file, contents[i]!)) relinked.push(file.path)
        record.save({ filesDone: record.state().filesDone + batch.length })
      })
    } catch (error) {
      failures.push(error) // the other batches must have ended before the database is closed
    }
  })
  if (failures.length) throw failures[0]

  record.save({ phase: 'finishing' })
  db.transaction(() => {
    const { vectors, edgeCount } = record.state()
    const { skipped, ...counts } = only
      ? withFiles(withFiles(record.state(), known.values(), -1), rows.at(only).values())
      : withFiles({ ...NEVER_BUILT, skipped: { unreadable: unreadableFolders, beyondLimit } }, rows.all().values())
    const mustLink = kind === 'graph' && (linksAll || relinked.length > 0)
    record.save({
      ...counts,
      skipped: Object.fromEntries(Object.entries(skipped).filter(([, count]) => count)),
      builtAt: Date.now(),
      edgeCount: mustLink ? linkFiles(db, root, rows.all(), linksAll ? null : relinked) : edgeCount,
      edgesStale: false,
      vectors: { ...vectors, count: vectors.signature ? countVectors(db) : 0, reused: 0, embedded: 0 },
    })
  })
}

const inBatches = <T>(items: T[]) =>
  Array.from({ length: Math.ceil(items.length / BATCH_FILES) }, (_, i) =>
    items.slice(i * BATCH_FILES, (i + 1) * BATCH_FILES),
  )
