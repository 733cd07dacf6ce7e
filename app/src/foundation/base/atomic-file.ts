// Replaces a file in one step, so that a reader, a crash or a power cut never meets half of it.
import { closeSync, copyFileSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { retryWhileInUse } from './file-in-use.ts'
import { codeOf } from './unknown-value.ts'

const TEMPORARY_PREFIX = '.zolvar-atomic-'

export function temporaryFileName() {
  const { randomBytes } = process.getBuiltinModule('node:crypto') // loaded here, it does not delay the core's start
  return `${TEMPORARY_PREFIX}${process.pid}-${Date.now()}-${randomBytes(4).toString('hex')}.tmp`
}

export const isTemporaryFileName = (name: string) => name.startsWith(TEMPORARY_PREFIX)

/** Some network and virtual drives can't flush. Others notice only then that they are full. */
export function throwIfNotWritten(flushError: unknown) {
  if (['ENOSPC', 'EDQUOT', 'EIO'].includes(codeOf(flushError))) throw flushError
}

/** Flushed, since a file system may store the new name before the bytes: after a power cut, the settings would be empty. */
export function atomicWriteFileSync(
  dest: string,
  data: string | NodeJS.ArrayBufferView,
  { mode }: { mode?: number } = {},
) {
  replaceFile(dest, (temporary) => {
    writeFileSync(temporary, data, { mode })
    const file = openSync(temporary, 'r+')
    try {
      fsyncSync(file)
    } catch (error) {
      throwIfNotWritten(error)
    } finally {
      closeSync(file)
    }
  })
}

/** The destination comes first. */
export function atomicCopyFileSync(dest: string, src: string) {
  replaceFile(dest, (temporary) => copyFileSync(src, temporary))
}

/** What `fill` makes under the temporary name takes the place at once. */
export function replaceFile(dest: string, fill: (temporary: string) => void) {
  const dir = dirname(dest)
  mkdirSync(dir, { recursive: true })
  // Beside the destination: a rename is atomic only within one file system.
  const temporary = join(dir, temporaryFileName())
  try {
    fill(temporary)
    retryWhileInUse(() => renameSync(temporary, dest))
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // The first error is the one that tells what went wrong.
    }
    throw error
  }
}
