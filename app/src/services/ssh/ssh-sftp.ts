// File operations of an SSH session over its SFTP channel, and the home directory on its host.

import { constants } from 'node:fs'
import { posix } from 'node:path'
import type { Attributes, SFTPWrapper } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { compareNames } from '../../foundation/base/compare-names.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import type { DirEntry } from '../../foundation/core-client/core-protocol.ts'
import { isPathMissingError } from '../../foundation/workspace/path-policy.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import { MAY_BE_MOUNTED } from '../files/compose-mounts.ts'
import { replaceOverSftp } from './sftp-replace.ts'
import { HOST_FULL, type SshExecOptions, type SshExecResult } from './ssh-exec.ts'
import type { SshConnection } from './ssh-session-manager.ts'

/** `mtime` counts seconds since 1970. */
export type SftpAttrs = Pick<Attributes, 'mode' | 'size' | 'mtime'>

export interface SftpEntry {
  filename: string
  /** As `ls -l` shows it. */
  longname: string
  attrs: SftpAttrs
}

export interface SftpOperationsDeps {
  /** Throws SSH_NOT_CONNECTED. */
  requireConnection: () => SshConnection
  getConnection: () => SshConnection | null
  exec: (command: string, cwd?: string | null, timeoutMs?: number, options?: SshExecOptions) => Promise<SshExecResult>
}

const READ_DEFAULT_BYTES = 512 * 1024
/** Servers answer a read with about as much at most. */
const READ_CHUNK_BYTES = 254 * 1024
const SFTP_PERMISSION: readonly unknown[] = [3, 'EACCES', 'EPERM', 'PERMISSION_DENIED']

/** Servers that send no mode show the type in the first letter of the long listing. */
export function sftpEntryIsDirectory({ attrs, longname }: SftpEntry): boolean {
  if (attrs?.mode > 0) return (attrs.mode & constants.S_IFMT) === constants.S_IFDIR
  return String(longname ?? '').startsWith('d')
}

export function createSftpOperations({ requireConnection, getConnection, exec }: SftpOperationsDeps) {
  let homeDir = '' // empty: not known
  let homeProbe: { connection: SshConnection | null; answer: Promise<string> } | null = null

  /** One request to the server. Requests that belong together name the channel that they began on. */
  async function request<T = void>(
    send: (sftp: SFTPWrapper, done: (error: Error | null | undefined, answer?: T) => void) => void,
    { sftp } = requireConnection(),
  ): Promise<T> {
    return new Promise((resolve, reject) => {
      send(sftp, (error, answer) => (error ? reject(error) : resolve(answer as T)))
    })
  }

  const sftpReaddir = async (path: string): Promise<SftpEntry[]> =>
    (await request<SftpEntry[]>((sftp, done) => sftp.readdir(path, done))) ?? []

  /** Follows symbolic links. */
  const sftpStat = (path: string) => request<SftpAttrs>((sftp, done) => sftp.stat(path, done))

  /** Nothing beyond the cap travels. A file as long as the cap counts as truncated. */
  async function sftpReadFile(path: string, maxBytes?: number, offset?: number) {
    const connection = requireConnection()
    const cap = Math.max(1, Math.floor(Number(maxBytes) || READ_DEFAULT_BYTES))
    const start = Math.max(0, Math.floor(Number(offset) || 0))
    const chunks: Buffer[] = []
    let length = 0
    const handle = await request<Buffer>((sftp, done) => sftp.open(path, 'r', done), connection)
    try {
      while (length < cap) {
        const chunk = Buffer.allocUnsafe(Math.min(cap - length, READ_CHUNK_BYTES))
        const position = start + length
        const bytes = await request<number>(
          (sftp, done) => sftp.read(handle, chunk, 0, chunk.length, position, done),
          connection,
        )
        if (!bytes) break // only this is the end: files such as those in /proc give less than is asked for
        chunks.push(chunk.subarray(0, bytes))
        length += bytes
      }
    } finally {
      connection.sftp.close(handle, () => {}) // nothing depends on it
    }
    return { buf: Buffer.concat(chunks), truncated: length === cap, size: start + length }
  }

  async function sftpWriteFile(path: string, data: Uint8Array) {
    const connection = requireConnection()
    const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength)
    await replaceOverSftp((send) => request(send, connection), path, bytes, mayBeMountedThere)
  }

  /** An account without a shell runs no containers. Where nobody can ask beside a running command, it may be. */
  async function mayBeMountedThere(path: string) {
    const question = `${MAY_BE_MOUNTED}; may_be_mounted ${shellQuoteSingle(path)} && echo yes`
    try {
      return (await exec(question, null, 5000, { loginFiles: false, waitsForRoom: false })).stdout.trim() === 'yes'
    } catch (error) {
      return codeOf(error) === HOST_FULL
    }
  }

  async function isDirectory(path: string): Promise<boolean> {
    try {
      const { mode } = await sftpStat(path)
      return !mode || (mode & constants.S_IFMT) === constants.S_IFDIR
    } catch {
      return false // making it tells what is wrong
    }
  }

  /** Servers give one code for a directory that exists and for most failures, so the directory itself is asked. */
  async function sftpMkdirp(path: string, { isPrivate = false } = {}): Promise<void> {
    requireConnection()
    const dir = normalizeRemotePath(path)
    if (isPrivate) {
      await sftpMkdirp(dir)
      // One that has been open so far is closed too. Some file systems know no permissions.
      return request((sftp, done) => sftp.chmod(dir, 0o700, done)).catch(() => {})
    }
    if (dir === '/' || (await isDirectory(dir))) return
    await sftpMkdirp(posix.dirname(dir))
    try {
      await request((sftp, done) => sftp.mkdir(dir, done))
    } catch (error) {
      if (!(await isDirectory(dir))) throw error
    }
  }

  /** The listing of the folder picker. */
  async function browse(path: string) {
    requireConnection()
    const dir = normalizeRemotePath(path)
    try {
      return { ok: true as const, path: dir, entries: sortForReading(toDirEntries(await sftpReaddir(dir))) }
    } catch (error) {
      throw browseFailure(error, dir)
    }
  }

  const resolvePath = (path: string) => request<string>((sftp, done) => sftp.realpath(path, done))

  async function resolveHomeDir(): Promise<string> {
    requireConnection()
    const questions = [
      () => resolvePath('.'),
      async () => (await exec('echo $HOME', null, 5000, { loginFiles: false })).stdout,
    ]
    for (const ask of questions) {
      try {
        const answer = (await ask())?.trim()
        if (answer) return normalizeRemotePath(answer)
      } catch {
        // Some servers refuse the question.
      }
    }
    return '/'
  }

  async function probeHome(connection: SshConnection | null): Promise<string> {
    try {
      const found = connection ? await resolveHomeDir() : ''
      if (found && found !== '/' && getConnection() === connection) homeDir = found
    } catch {
      // It stays unknown.
    }
    return homeDir
  }

  /** Asks the host once for a connection. The rules on remote paths read the answer synchronously. */
  async function primeHomeDir(): Promise<string> {
    if (homeDir) return homeDir
    const connection = getConnection()
    if (homeProbe?.connection === connection) return homeProbe.answer
    const probe = { connection, answer: probeHome(connection) }
    homeProbe = probe
    const answer = await probe.answer
    if (homeProbe === probe) homeProbe = null
    return answer
  }

  return {
    browse,
    resolvePath,
    resolveHomeDir,
    primeHomeDir,
    /** Empty while it is not known; never "/". */
    getHomeDir: () => homeDir,
    forgetHomeDir: () => void (homeDir = ''),
    sftpReaddir,
    sftpReadFile,
    sftpWriteFile,
    sftpRename: (from: string, to: string) => request((sftp, done) => sftp.rename(from, to, done)),
    sftpUnlink: (path: string) => request((sftp, done) => sftp.unlink(path, done)),
    sftpMkdirp,
    sftpStat,
  }
}

export function toDirEntries(entries: SftpEntry[]): DirEntry[] {
  return entries
    .filter(({ filename }) => filename && filename !== '.' && filename !== '..')
    .map((entry) => ({
      name: entry.filename,
      isDirectory: sftpEntryIsDirectory(entry),
      size: entry.attrs?.size || 0,
      mtimeMs: (entry.attrs?.mtime || 0) * 1000,
    }))
}

/** Folders first. */
function sortForReading(entries: DirEntry[]): DirEntry[] {
  return entries.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compareNames(a.name, b.name))
}

function browseFailure(cause: unknown, dir: string): Error {
  const { code, status, message } = cause as { code?: string; status?: unknown; message?: string }
  const text = message ?? ''
  const explained = isPathMissingError(cause)
    ? `远程目录不存在：${dir}`
    : SFTP_PERMISSION.includes(code ?? status) || /permission denied/i.test(text)
      ? `没有权限列出目录：${dir}。可手动输入家目录路径后回车`
      : text.includes('SSH 未连接')
        ? text
        : `无法列出 ${dir}：${text || 'SFTP 错误'}`
  return codedError(code ?? 'SFTP_BROWSE_FAILED', explained, { cause })
}
