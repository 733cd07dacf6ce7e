// One SQLite file that several cores may use at once: how it is opened, brought to the present schema and written.

import { mkdirSync, statfsSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isSqliteBusy } from '../../foundation/base/file-lock.ts'

/** How long one core waits for another that is writing. */
const BUSY_TIMEOUT_MS = 5000
const BUSY_PAUSE_MS = 10

export type Value = string | number | boolean | Uint8Array | null | undefined

/** Values are bound in order, or by name from one record; a missing value is NULL. */
export interface Query<Row> {
  get(...values: (Value | object)[]): Row | undefined
  all(...values: (Value | object)[]): Row[]
  iterate(...values: (Value | object)[]): IteratorObject<Row>
}
export interface Write {
  run(...values: (Value | object)[]): { changes: number; lastInsertRowid: number }
}

export type Database = ReturnType<typeof openDatabase>

/** Changing to the write-ahead log needs the file for a moment alone and does not heed the busy timeout. */
function useWriteAheadLog(db: DatabaseSync): void {
  const pause = new Int32Array(new SharedArrayBuffer(4))
  for (const deadline = Date.now() + BUSY_TIMEOUT_MS; ; Atomics.wait(pause, 0, 0, BUSY_PAUSE_MS)) {
    try {
      db.exec('PRAGMA journal_mode = WAL')
      return
    } catch (error) {
      if (!isSqliteBusy(error) || Date.now() > deadline) throw error
    }
  }
}

const INCREMENTAL = 2
/** So many pages go back to the system after a deletion: some 8 MB, in a few milliseconds. */
const PAGES_GIVEN_BACK = 2000

/**
 * `migrations[n]` brings a file from version n to n + 1: append new ones, never change one that has been released.
 * Versions before `oldest` have no way to the present one; whoever opens such a file makes it anew.
 */
export function openDatabase(file: string, migrations: readonly string[], oldest = 0) {
  mkdirSync(path.dirname(file), { recursive: true })
  const db = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS })

  const pragma = (name: string) => Number(Object.values(db.prepare(`PRAGMA ${name}`).get()!)[0])

  /** A statement is compiled once, when it is first used: keep what this gives. */
  function compiledLater(sql: string, readsBigInts = false): () => StatementSync {
    let statement: StatementSync | undefined
    return () => {
      if (!statement) {
        statement = db.prepare(sql)
        statement.setAllowUnknownNamedParameters(true)
        statement.setReadBigInts(readsBigInts)
      }
      return statement
    }
  }

  /** A statement that gives rows. */
  function prepare<Row>(sql: string): Query<Row> {
    const statement = compiledLater(sql) as unknown as () => Query<Row>
    return {
      get: (...values) => statement().get(...values),
      all: (...values) => statement().all(...values),
      iterate: (...values) => statement().iterate(...values),
    }
  }

  /** A statement that gives none. */
  function prepareWrite(sql: string): Write {
    // After a deletion in a full-text table the connection's last row id is an internal one beyond the safe integers: read as
    // a number it would make this write, and later ones, fail after they were done.
    const statement = compiledLater(sql, true)
    return {
      run(...values) {
        const { changes, lastInsertRowid } = statement().run(...(values as SQLInputValue[]))
        return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
      },
    }
  }

  function migrate(): void {
    if (pragma('user_version') === migrations.length) return
    transaction(() => {
      const from = pragma('user_version') // again: another core may have done it meanwhile
      if (from > migrations.length)
        throw codedError('STORE_TOO_NEW', `${path.basename(file)} 由更新的版本写成，请升级后再打开`)
      if (from && from < oldest) throw codedError('STORE_TOO_OLD', `${path.basename(file)} 是旧版本的格式`)
      for (const sql of migrations.slice(from)) db.exec(sql)
      db.exec(`PRAGMA user_version = ${migrations.length}`)
    })
  }

  /** All or nothing. It takes the write lock at the start, so that what `work` reads cannot change under it. */
  function transaction<T>(work: () => T): T {
    begin.run()
    try {
      const result = work()
      commit.run()
      return result
    } catch (error) {
      if (db.isTransaction) rollback.run()
      throw error
    }
  }

  /** Reads that all see the same moment, whatever others write meanwhile. */
  function snapshot<T>(read: () => T): T {
    db.exec('BEGIN')
    try {
      return read()
    } finally {
      if (db.isTransaction) rollback.run()
    }
  }

  /**
   * From now on deleted text is overwritten, and the file can shrink. One from before that has to be written anew once,
   * which takes its size again: without the room for it a later start does that.
   */
  function forgetDeleted(): void {
    db.exec('PRAGMA secure_delete = ON')
    if (pragma('auto_vacuum') === INCREMENTAL) return
    const { bavail, bsize } = statfsSync(path.dirname(file))
    const needed = 2 * pragma('page_count') * pragma('page_size')
    if (needed > bavail * bsize) return
    db.exec('VACUUM')
    emptyLog()
  }

  /** The write-ahead log too holds what has been deleted. */
  const emptyLog = () => db.exec('PRAGMA wal_checkpoint(TRUNCATE)')

  /** Gives the place of what was deleted back to the system. */
  function giveBackSpace(): void {
    try {
      db.exec(`PRAGMA incremental_vacuum(${PAGES_GIVEN_BACK})`)
      emptyLog()
    } catch {
      // another core is writing: the next deletion gives it back
    }
  }

  const begin = prepareWrite('BEGIN IMMEDIATE')
  const commit = prepareWrite('COMMIT')
  const rollback = prepareWrite('ROLLBACK')
  try {
    // Heeded by a new file, and when an older one is written anew. Set once more, it would be a write at each start.
    if (pragma('auto_vacuum') !== INCREMENTAL) db.exec(`PRAGMA auto_vacuum = ${INCREMENTAL}`)
    useWriteAheadLog(db)
    // Survives the end of the process at any moment without waiting for the disk at every message.
    db.exec('PRAGMA synchronous = NORMAL')
    migrate()
  } catch (error) {
    db.close()
    throw error
  }

  return {
    prepare,
    prepareWrite,
    transaction,
    snapshot,
    forgetDeleted,
    giveBackSpace,
    copyTo: (path: string) => void db.prepare('VACUUM INTO ?').run(path),
    close() {
      if (db.isOpen) db.close()
    },
  }
}
