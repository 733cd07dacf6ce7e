// The file operations of a call on its SSH host: one interface over the agent daemon there, or over SFTP without one.
import { constants } from 'node:fs'
import { posix } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import type { CoreFileRead, DirEntry } from '../../foundation/core-client/core-protocol.ts'
import { normalizeReadParams } from '../../foundation/settings/read-limits.ts'
import { isPathMissingError, remoteAllowedRoots } from '../../foundation/workspace/path-policy.ts'
import { resolveRemotePath, startsAtRemoteHome } from '../../foundation/workspace/remote-path.ts'
import { normalizeRemotePath, type SshTarget, type WorkspaceTarget } from '../../foundation/workspace/target.ts'
import { missingWorkspace } from '../../foundation/workspace/workspace-folder.ts'
import {
  type GetRemoteAgentClient,
  isRemoteAgentUsable,
  type RemoteAgentCall,
  type RemoteAgentInfo,
} from '../remote/remote-agent-client.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import { toDirEntries } from '../ssh/ssh-sftp.ts'
import { type ArtifactScanResult, scanRecentArtifactFiles } from './artifact-scan.ts'
import { decodeWriteData, encodeWindow } from './file-content.ts'
import { computeLineDiffStats } from './line-diff.ts'
import type { GlobOptions, GlobResult, GrepOptions, GrepResult } from './search.ts'

export interface FileReadResult extends CoreFileRead {
  /** The file is one that this machine keeps for the agent. */
  sidecar?: true
  remote?: true
}

export interface FileStat {
  isFile: boolean
  isDirectory: boolean
  size: number
  mtimeMs: number
}

export interface RemoteWriteResult {
  ok: true
  path: string
  /** Null when the former text is not known whole, and for bytes. */
  diff: { added: number; removed: number } | null
  remote: true
}

/** The part of a file that a read wants, in bytes. */
export interface ReadWindow {
  offset?: number
  maxBytes?: number
}

/** Every path is resolved against the allowed roots before anything travels. */
export interface RemoteFs {
  /** The workspace on the host, where relative paths start. */
  root: string
  /** Only the daemon (`rpc`) keeps its index up to date by itself. */
  transport: 'sftp' | 'rpc'
  /** Throws INVALID_PATH or PATH_NOT_ALLOWED. */
  resolve(input: string, defaultCwd?: string | null): string
  readFile(path: string, encoding?: string, window?: ReadWindow): Promise<FileReadResult>
  /** `beforeText` saves a read where the caller knows the file's text; null: there is no file. */
  writeFile(path: string, data: string, encoding?: string, beforeText?: string | null): Promise<RemoteWriteResult>
  listDir(dirPath?: string): Promise<DirEntry[]>
  stat(path: string): Promise<FileStat>
  mkdir(dirPath: string): Promise<{ ok: true; path: string; remote: true }>
  /** Null when this transport cannot search. */
  grep(params: GrepOptions): Promise<GrepResult | null>
  glob(params: GlobOptions): Promise<GlobResult | null>
  listArtifactFiles(limit?: number, options?: { sinceMs?: number; maxDepth?: number }): Promise<ArtifactScanResult>
}

type HostFolder = Pick<SshTarget, 'remotePath'>

export interface RemoteFsOptions {
  /** Allowed besides the workspace. */
  roots?: readonly string[]
  /** Of the account on the host; empty when unknown. */
  homeDir?: string
}

/** Without the search commands `grep` and `glob` answer null. */
export interface SftpFsOptions extends RemoteFsOptions {
  execGrep?: (params: GrepOptions) => Promise<GrepResult | null>
  execGlob?: (params: GlobOptions) => Promise<GlobResult | null>
}

export function createRemoteFsAdapter(
  ssh: SshSession,
  target: HostFolder,
  { execGrep, execGlob, ...places }: SftpFsOptions = {},
): RemoteFs {
  const { root, resolve } = createPathRule(target, places)

  /** Servers have no word for a path of the other kind: they say "Failure", or that there is no such file. */
  async function explained(cause: unknown, path: string, wantsFolder: boolean): Promise<unknown> {
    const attrs = await ssh.sftpStat(path).catch(() => null)
    if (!attrs?.mode || ((attrs.mode & constants.S_IFMT) === constants.S_IFDIR) === wantsFolder) return cause
    return wantsFolder
      ? codedError('FS_LIST_FAILED', `不是目录（是文件）: ${path}`, { cause, path })
      : codedError('EISDIR', `是目录，不是文件: ${path}`, { cause, path })
  }

  const readFile: RemoteFs['readFile'] = async (input, encoding, window) => {
    const path = resolve(input)
    const { offset: wantedOffset, maxBytes } = normalizeReadParams(window)
    const offset = Math.floor(wantedOffset)
    // One byte more tells whether the file goes on.
    const read = Promise.all([ssh.sftpStat(path), ssh.sftpReadFile(path, maxBytes + 1, offset)])
    const [attrs, { buf }] = await read.catch(async (error) => {
      throw await explained(error, path, false)
    })
    const size = attrs.size || 0
    const bytes = buf.subarray(0, maxBytes)
    const truncated = buf.length > maxBytes || offset + bytes.length < size
    return { ...encodeWindow(bytes, encoding), path, size, offset, truncated, remote: true }
  }

  /** Undefined when the text is longer than one ordinary read. */
  async function readTextBefore(path: string): Promise<string | null | undefined> {
    try {
      const { data, truncated } = await readFile(path, 'utf8')
      return truncated ? undefined : data
    } catch {
      return null // only counts of lines depend on it
    }
  }

  /** The folders on the way, but never the workspace itself. */
  async function makeFolder(path: string) {
    const isInWorkspace = `${path}/`.startsWith(`${root}/`)
    const failure = isInWorkspace && (await ssh.sftpStat(root).then(() => null, Object))
    if (failure && isPathMissingError(failure)) throw missingWorkspace(root)
    await ssh.sftpMkdirp(path)
  }

  const listDir: RemoteFs['listDir'] = async (dirPath) => {
    const path = resolve(dirPath || root)
    const entries = await ssh.sftpReaddir(path).catch(async (error) => {
      throw await explained(error, path, true)
    })
    return toDirEntries(entries)
  }

  return {
    root,
    transport: 'sftp',
    resolve,
    readFile,
    async writeFile(input, data, encoding, knownBefore) {
      const path = resolve(input)
      const isText = encoding !== 'base64'
      const before = isText && knownBefore === undefined ? await readTextBefore(path) : knownBefore
      const folder = posix.dirname(path)
      // A file that has been read lies in a folder that exists.
      if (folder !== '/' && typeof before !== 'string') await makeFolder(folder)
      await ssh.sftpWriteFile(path, decodeWriteData(data, encoding))
      const diff = isText && before !== undefined ? computeLineDiffStats(before, data) : null
      return { ok: true, path, diff, remote: true }
    },
    listDir,
    async stat(input) {
      const { mode, size, mtime } = await ssh.sftpStat(resolve(input))
      const type = mode & constants.S_IFMT
      return {
        isFile: type === constants.S_IFREG,
        isDirectory: type === constants.S_IFDIR,
        size: size || 0,
        mtimeMs: (mtime || 0) * 1000,
      }
    },
    async mkdir(dirPath) {
      const path = resolve(dirPath)
      await makeFolder(path)
      return { ok: true, path, remote: true }
    },
    grep: async (params) => (await execGrep?.(params)) ?? null,
    glob: async (params) => (await execGlob?.(params)) ?? null,
    listArtifactFiles: (limit, options) => scanRemoteArtifacts(root, listDir, limit, options),
  }
}

/** Each operation is one call that is never sent again: a write may have been carried out before its answer was lost. */
export function createRemoteAgentFsAdapter(
  call: RemoteAgentCall,
  target: HostFolder,
  places: RemoteFsOptions = {},
): RemoteFs {
  const { root, resolve } = createPathRule(target, places)

  const listDir: RemoteFs['listDir'] = async (dirPath) => {
    const rows = await call('fs.list_dir', { dirPath: resolve(dirPath || root) })
    if (!Array.isArray(rows)) return []
    return rows.map(({ name, isDirectory, size, mtimeMs }: DirEntry) => ({
      name,
      isDirectory: Boolean(isDirectory),
      size: size || 0,
      mtimeMs: mtimeMs || 0,
    }))
  }

  return {
    root,
    transport: 'rpc',
    resolve,
    async readFile(input, encoding, window) {
      const params = { filePath: resolve(input), encoding, ...normalizeReadParams(window) }
      return { ...((await call('fs.read_file', params)) as FileReadResult), remote: true }
    },
    async writeFile(input, data, encoding) {
      const answer = await call('fs.write_file', { filePath: resolve(input), data, encoding })
      return { ...(answer as RemoteWriteResult), remote: true }
    },
    listDir,
    async stat(input) {
      const answer = (await call('fs.stat', { filePath: resolve(input) })) as FileStat
      return {
        isFile: Boolean(answer.isFile),
        isDirectory: Boolean(answer.isDirectory),
        size: answer.size || 0,
        mtimeMs: answer.mtimeMs || 0,
      }
    },
    async mkdir(dirPath) {
      const answer = await call('fs.mkdir', { dirPath: resolve(dirPath) })
      return { ...(answer as { ok: true; path: string }), remote: true }
    },
    async grep(params) {
      const path = params.path && startsAtRemoteHome(params.path) ? resolve(params.path) : params.path
      return (await call('fs.grep', { ...params, path })) as GrepResult
    },
    glob: async (params) => (await call('fs.glob', params)) as GlobResult,
    listArtifactFiles: (limit, options) => scanRemoteArtifacts(root, listDir, limit, options),
  }
}

function createPathRule(target: HostFolder, { roots: more = [], homeDir }: RemoteFsOptions) {
  const root = normalizeRemotePath(target.remotePath)
  const roots = [...new Set([root, ...more.filter((extra) => extra?.trim()).map(normalizeRemotePath)])]
  const resolve = (input: string, defaultCwd?: string | null) =>
    resolveRemotePath(input, roots, defaultCwd || root, homeDir)
  return { root, resolve }
}

async function scanRemoteArtifacts(
  base: string,
  listDir: RemoteFs['listDir'],
  limit?: number,
  { sinceMs, maxDepth }: { sinceMs?: number; maxDepth?: number } = {},
): Promise<ArtifactScanResult> {
  const io = {
    readdir: async (dir: string) => (await listDir(dir)).map((entry) => ({ ...entry, isFile: !entry.isDirectory })),
    join: posix.join,
    relative: posix.relative,
  }
  const found = await scanRecentArtifactFiles(io, { base, sinceMs, limit, maxDepth })
  return { ...found, files: found.files.map((file) => ({ ...file, remote: true })) }
}

export interface RemoteFsResolverDeps {
  resolveCallWorkspaceTarget: () => WorkspaceTarget | null
  requireSshForCall: () => SshSession
  getRemoteAgentInfo: () => RemoteAgentInfo | null
  cwdForCall: () => string | null
  /** Without it every SSH call goes over SFTP. */
  getRemoteAgentClient: GetRemoteAgentClient
  grepViaRemoteExec?: (cwd: string | null, params: GrepOptions) => Promise<GrepResult | null>
  globViaRemoteExec?: (cwd: string | null, params: GlobOptions) => Promise<GlobResult | null>
}

/** Nothing is kept between calls: a session that gains or loses its daemon changes transport with its next call. */
export function createRemoteFsResolver({
  resolveCallWorkspaceTarget,
  requireSshForCall,
  getRemoteAgentInfo,
  cwdForCall,
  getRemoteAgentClient,
  grepViaRemoteExec,
  globViaRemoteExec,
}: RemoteFsResolverDeps) {
  return function getRemoteFs(): RemoteFs | null {
    const target = resolveCallWorkspaceTarget()
    if (target?.kind !== 'ssh') return null
    const ssh = requireSshForCall()
    const homeDir = ssh.getHomeDir()
    const places = { roots: remoteAllowedRoots(target.remotePath, homeDir), homeDir }
    const info = getRemoteAgentInfo()
    if (isRemoteAgentUsable(info)) {
      const call: RemoteAgentCall = (...args) => getRemoteAgentClient(info).call(...args)
      return createRemoteAgentFsAdapter(call, target, places)
    }
    return createRemoteFsAdapter(ssh, target, {
      ...places,
      execGrep: grepViaRemoteExec && ((params) => grepViaRemoteExec(cwdForCall(), params)),
      execGlob: globViaRemoteExec && ((params) => globViaRemoteExec(cwdForCall(), params)),
    })
  }
}
