// Gives a file of the user new content, so that a kill, a power cut or a full disk leaves the old content or the new, and
// the file stays what it was: behind its links, with its mode and its owner.
import { constants, ftruncateSync, type Stats, statSync, writeSync } from 'node:fs'
import { access, type FileHandle, open, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { temporaryFileName, throwIfNotWritten } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf } from '../../foundation/base/unknown-value.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'

/** The folder can't be written, the owner can't be given, or the file is mounted or held open by another program. */
const CANNOT_BE_SWAPPED: readonly unknown[] = ['EACCES', 'EPERM', 'EROFS', 'EBUSY', 'EXDEV', 'EINVAL', 'ENOTSUP']

const FILE_CHANGED = 'FILE_CHANGED_MEANWHILE'
const QUIET_ATTEMPTS = 5

/** Equal for as long as nobody writes the file or puts another one there. */
export const fileStateOf = (info?: Stats) => (info ? `${info.ino}:${info.size}:${info.mtimeMs}` : '')
export const fileState = (path: string) => fileStateOf(statSync(path, { throwIfNoEntry: false }))

/** Reads and writes again when the user has saved the file in between. */
export async function whileFileIsQuiet<T>(readAndWrite: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++)
    try {
      return await readAndWrite()
    } catch (error) {
      if (codeOf(error) !== FILE_CHANGED || attempt === QUIET_ATTEMPTS) throw error
    }
}

/** The folder must exist. Given the `fileState` that the new content is based on, it refuses any other. */
export async function replaceFileContent(path: string, bytes: Uint8Array, state?: string): Promise<void> {
  const checkState = () => {
    if (state !== undefined && fileState(path) !== state)
      throw codedError(FILE_CHANGED, `文件正被别的程序改写，没有覆盖它：${path}`)
  }
  const real = await resolveRealPath(path)
  // A rename would get past a file that is protected against writing.
  const [old] = await Promise.all([stat(real), access(real, constants.W_OK)]).catch((error) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  if (old && (old.nlink > 1 || !old.isFile())) return writeInPlace(real, bytes, old, checkState)
  try {
    await swapIn(real, bytes, old, checkState)
  } catch (error) {
    if (!old || !CANNOT_BE_SWAPPED.includes(fieldsOf(error).code)) throw error
    await writeInPlace(real, bytes, old, checkState)
  }
}

async function swapIn(path: string, bytes: Uint8Array, old: Stats | undefined, checkState: () => void) {
  const temporary = join(dirname(path), temporaryFileName())
  try {
    {
      await using file = await open(temporary, 'wx', old ? 0o600 : 0o666)
      await file.writeFile(bytes)
      if (old) {
        await file.chown(old.uid, old.gid) // first, since it clears the set-user bit
        await file.chmod(old.mode)
      }
      await file.datasync().catch(throwIfNotWritten) // the new name may reach the disk before the bytes
    }
    checkState()
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {}) // the first error tells what went wrong
    throw error
  }
}

/** Over the old bytes, never emptying the file first: so they still have their room when the disk is full. */
async function writeInPlace(path: string, bytes: Uint8Array, old: Stats, checkState: () => void) {
  await using file = await open(path, 'r+')
  const before = old.isFile() && (await file.readFile())
  checkState()
  if (!before) return await file.writeFile(bytes)
  // From here on nothing waits, so that no save of the user falls in between.
  try {
    overwrite(file, bytes)
  } catch (error) {
    try {
      overwrite(file, before)
    } catch {} // the first error tells what went wrong
    throw error
  }
}

function overwrite({ fd }: FileHandle, bytes: Uint8Array) {
  for (let at = 0; at < bytes.length; ) at += writeSync(fd, bytes, at, bytes.length - at, at)
  ftruncateSync(fd, bytes.length)
}
