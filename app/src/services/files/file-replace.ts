// Gives a file of the user new content, so that a kill, a power cut or a full disk leaves the old content or the new, and
// the file stays what it was: behind its links, with its mode and its owner.
import { constants, ftruncateSync, type Stats, statSync, writeSync } from 'node:fs'
import { access, type FileHandle, open, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { temporaryFileName, throwIfNotWritten } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf } from '../../foundation/base/unknown-value.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import { mayBeMounted } from './compose-mounts.ts'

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
  if (old && (old.nlink > 1 || !old.isFile() || (await mayBeMounted(real))))
    return writeInPlace(real, bytes, old, checkState)
  try {
    await swapIn(real, bytes, old, checkState)
  } catch (error) {
    if (!old || !CANNOT_BE_SWAPPED.includes(fieldsOf(error).code)) throw error
    await writeInPlace(real, bytes, old, checkState)
  }
}

async function swapIn(path: string, bytes: Uint8Array, old: Stats | undefined, checkState: () => void) {
  const temporary = await writeBeside(path, bytes, old ? 0o600 : 0o666, old)
  try {
    checkState()
    await rename(temporary, path)
  } catch (error) {
    await discard(temporary)
    throw error
  }
}

/** On the disk when it answers. */
async function writeBeside(path: string, bytes: Uint8Array, mode: number, like?: Stats): Promise<string> {
  const beside = join(dirname(path), temporaryFileName())
  try {
    await using file = await open(beside, 'wx', mode)
    await file.writeFile(bytes)
    if (like) {
      await file.chown(like.uid, like.gid) // first, since it clears the set-user bit
      await file.chmod(like.mode)
    }
    await flush(file) // the new name may reach the disk before the bytes
    return beside
  } catch (error) {
    await discard(beside)
    throw error
  }
}

const flush = (file: FileHandle) => file.datasync().catch(throwIfNotWritten)
const discard = (path: string) => rm(path, { force: true }).catch(() => {}) // another error tells what went wrong

/** A copy of the old bytes lies beside the file for as long as it may hold half of the new ones. */
async function writeInPlace(path: string, bytes: Uint8Array, old: Stats, checkState: () => void) {
  await using file = await open(path, 'r+')
  if (!old.isFile()) {
    checkState()
    return await file.writeFile(bytes)
  }
  const before = await file.readFile()
  const copy = await writeBeside(path, before, 0o600).catch((error) => {
    if (!CANNOT_BE_SWAPPED.includes(error.code)) throw error
  })
  try {
    checkState()
    // Until the bytes are written nothing waits, so that no save of the user falls in between.
    overwrite(file.fd, bytes)
    await flush(file)
  } catch (error) {
    if (codeOf(error) !== FILE_CHANGED) overwrite(file.fd, before) // if this fails too, the copy stays
    if (copy) await discard(copy)
    throw error
  }
  if (copy) await discard(copy)
}

/** Never emptying the file first: so the old bytes still have their room when the disk is full. */
export function overwrite(fd: number, bytes: Uint8Array) {
  for (let at = 0; at < bytes.length; ) at += writeSync(fd, bytes, at, bytes.length - at, at)
  ftruncateSync(fd, bytes.length)
}
