// Gives a file on an SSH host new content, so that a lost connection or a full disk leaves the old content or the new,
// and the file stays what it was: behind its links, with its mode and its owner.
import { posix } from 'node:path'
import type { FileEntry, SFTPWrapper, Stats } from 'ssh2'
import { temporaryFileName } from '../../foundation/base/atomic-file.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { isPathMissingError } from '../../foundation/workspace/path-policy.ts'

/** One request to the server, always on the same channel. */
export type SftpRequest = <T = void>(
  send: (sftp: SFTPWrapper, done: (error: Error | null | undefined, answer?: T) => void) => void,
) => Promise<T>

const PERMISSION_DENIED = 3
const MAX_LINKS = 40

/** The folder must exist. */
export async function replaceOverSftp(
  request: SftpRequest,
  given: string,
  bytes: Buffer,
  mayBeMounted: (path: string) => Promise<boolean>,
): Promise<void> {
  const { path, old } = await followLinks(request, given)
  if (!old) {
    if (!(await swapIn(request, path, bytes, null))) await request((sftp, done) => sftp.writeFile(path, bytes, done))
    return
  }
  // A rename would get past a file that is protected against writing.
  await withFile(request, path, 'r+', {}, async (handle) => {
    const staysInPlace = !old.isFile() || (await hasOtherNames(request, path)) || (await mayBeMounted(path))
    if (staysInPlace || !(await swapIn(request, path, bytes, old)))
      await writeInPlace(request, path, handle, bytes, old)
  })
}

async function followLinks(request: SftpRequest, given: string): Promise<{ path: string; old: Stats | null }> {
  let path = given
  for (let links = 0; links < MAX_LINKS; links++) {
    const old = await request<Stats>((sftp, done) => sftp.lstat(path, done)).catch((error) => {
      if (isPathMissingError(error)) return null
      throw error
    })
    if (!old?.isSymbolicLink()) return { path, old }
    const destination = await request<string>((sftp, done) => sftp.readlink(path, done))
    // Not folded: only the server knows where `..` leads.
    path = posix.isAbsolute(destination) ? destination : `${posix.dirname(path)}/${destination}`
  }
  throw new Error(`符号链接层数过多：${given}`)
}

/** The protocol tells the count of hard links only in the long listing of a folder. Without one they can't be ruled out. */
async function hasOtherNames(request: SftpRequest, path: string): Promise<boolean> {
  const entries = await request<FileEntry[]>((sftp, done) => sftp.readdir(posix.dirname(path), done)).catch(() => [])
  const entry = entries.find(({ filename }) => filename === posix.basename(path))
  return !entry || Number(entry.longname.split(/\s+/)[1]) > 1
}

/** False, with nothing changed, where the server or the user's rights don't allow it. */
async function swapIn(request: SftpRequest, path: string, bytes: Buffer, old: Stats | null): Promise<boolean> {
  const temporary = `${posix.dirname(path)}/${temporaryFileName()}`
  let isWritten = false
  try {
    await withFile(request, temporary, 'wx', { mode: old ? 0o600 : 0o666 }, async (handle) => {
      await write(request, handle, bytes, 0)
      isWritten = true
      if (!old) return
      await request((sftp, done) => sftp.fchown(handle, old.uid, old.gid, done)) // first, since it clears the set-user bit
      await request((sftp, done) => sftp.fchmod(handle, old.mode & 0o7777, done))
    })
    // The protocol's own rename refuses to replace a file.
    await request((sftp, done) => sftp[old ? 'ext_openssh_rename' : 'rename'](temporary, path, done))
    return true
  } catch (error) {
    await request((sftp, done) => sftp.unlink(temporary, done)).catch(() => {}) // the first error tells what went wrong
    if (isWritten || fieldsOf(error).code === PERMISSION_DENIED) return false
    throw error
  }
}

/**
 * What the file grows by comes first: a full disk then fails before any old byte is gone. Should the connection be lost, a
 * copy of them lies beside the file.
 */
async function writeInPlace(request: SftpRequest, path: string, handle: Buffer, bytes: Buffer, old: Stats) {
  if (!old.isFile()) return write(request, handle, bytes, 0)
  const copy = await copyBeside(request, path)
  const discardCopy = async () => {
    if (copy) await request((sftp, done) => sftp.unlink(copy, done)).catch(() => {}) // the file is whole
  }
  const cutAt = (size: number) => request((sftp, done) => sftp.fsetstat(handle, { size }, done))
  await write(request, handle, bytes.subarray(old.size), old.size).catch(async (error) => {
    await cutAt(old.size).then(discardCopy, () => {}) // the first error tells what went wrong
    throw error
  })
  await write(request, handle, bytes.subarray(0, old.size), 0)
  if (bytes.length < old.size) await cutAt(bytes.length)
  await discardCopy()
}

/** Null where the folder takes no new file. */
async function copyBeside(request: SftpRequest, path: string): Promise<string | null> {
  const copy = `${posix.dirname(path)}/${temporaryFileName()}`
  const before = await request<Buffer>((sftp, done) => sftp.readFile(path, done))
  try {
    await withFile(request, copy, 'wx', { mode: 0o600 }, (handle) => write(request, handle, before, 0))
    return copy
  } catch (error) {
    if (fieldsOf(error).code === PERMISSION_DENIED) return null
    await request((sftp, done) => sftp.unlink(copy, done)).catch(() => {}) // the first error tells what went wrong
    throw error
  }
}

async function write(request: SftpRequest, handle: Buffer, bytes: Buffer, position: number) {
  if (bytes.length > 0) await request((sftp, done) => sftp.write(handle, bytes, 0, bytes.length, position, done))
}

async function withFile(
  request: SftpRequest,
  path: string,
  flags: 'r+' | 'wx',
  attributes: { mode?: number },
  use: (handle: Buffer) => Promise<void>,
) {
  const handle = await request<Buffer>((sftp, done) => sftp.open(path, flags, attributes, done))
  const close = () => request((sftp, done) => sftp.close(handle, done))
  await use(handle).catch(async (error) => {
    await close().catch(() => {}) // the first error tells what went wrong
    throw error
  })
  await close()
}
