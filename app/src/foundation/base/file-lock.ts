// Locks between processes. They are the operating system's, taken through an empty SQLite file, so they end with their
// holder however it ends, and nobody has to guess whether one is stale.
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { codedError } from './coded-error.ts'
import { fieldsOf } from './unknown-value.ts'

const WAIT_MS = 5000

const SQLITE_BUSY = 5
/** The lower byte of an error code tells its kind. */
export const isSqliteBusy = (error: unknown) => (Number(fieldsOf(error).errcode) & 0xff) === SQLITE_BUSY

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26
export const isSqliteDamage = (error: unknown) =>
  [SQLITE_CORRUPT, SQLITE_NOTADB].includes(Number(fieldsOf(error).errcode) & 0xff)

/** Its release, or null when somebody else still holds it after `waitMs`. The wait blocks. */
export function tryFileLock(path: string, waitMs = 0): (() => void) | null {
  mkdirSync(dirname(path), { recursive: true })
  const { DatabaseSync } = process.getBuiltinModule('node:sqlite')
  const file = new DatabaseSync(path, { timeout: waitMs })
  try {
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE')
    return () => file.close()
  } catch (error) {
    file.close()
    if (isSqliteBusy(error)) return null
    throw error
  }
}

/** For work of a few milliseconds. */
export function withFileLock<T>(path: string, work: () => T): T {
  const release = tryFileLock(path, WAIT_MS)
  if (!release) throw codedError('FILE_LOCKED', `文件正被另一个进程占用：${path}`)
  try {
    return work()
  } finally {
    release()
  }
}
