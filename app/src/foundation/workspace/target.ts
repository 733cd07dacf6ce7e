// What a session works in: a local folder or a folder on an SSH host, with its text forms, stored form and keys.

import { codedError } from '../base/coded-error.ts'
import { withSlashes } from '../base/slashes.ts'
import { trimmed } from '../base/unknown-value.ts'

export interface LocalTarget {
  kind: 'local'
  path: string
}
export interface SshTarget {
  kind: 'ssh'
  host: string
  port: number
  username: string
  remotePath: string
}
export type WorkspaceTarget = LocalTarget | SshTarget

/** Reading an SSH entry uses its fields; `workspacePath` is there for people and other readers. */
export type StoredWorkspaceTarget =
  { kind: 'local'; workspacePath: string } | (SshTarget & { workspacePath: string }) | Record<string, never>

/** Targets of one endpoint share one connection, whatever their remote paths. */
export interface SshEndpoint {
  host: string
  port: number
  username: string
}
type EndpointFields = { host?: unknown; port?: unknown; username?: unknown }

const DEFAULT_SSH_PORT = 22
// The form without the two slashes is read from old records and never written. An IPv6 address stands in brackets.
const SSH_URI = /^ssh:(?:\/\/)?([^@/]+)@(\[[^\]/]+\]|[^/:]+)(?::(\d+))?(\/.*)?$/is
const WORKTREE_AT_END = /[\\/]\.zolvar[\\/]worktrees[\\/][^\\/]+(?:[\\/][^\\/]+)?$/i
// The role after the id is optional; a further worktree that begins there is no role.
const WORKTREE_ANYWHERE =
  /[\\/]\.zolvar[\\/]worktrees[\\/][^\\/]+(?:[\\/](?!\.zolvar[\\/]worktrees(?:[\\/]|$))[^\\/]+)?/gi

const textOf = (value: unknown) => (value == null ? '' : String(value))
const portOf = (value: unknown) => Number(value) || DEFAULT_SSH_PORT

/** With slashes; of an SSH address, the path on its host. */
export function plainPathOf(text: string): string {
  const uri = SSH_URI.exec(text)
  return withSlashes(uri ? (uri[4] ?? '/') : text)
}

// Taken at the moment of use: this module also loads in pages, which have no such object.
const host = () =>
  (
    globalThis as unknown as {
      process?: { platform: string; getBuiltinModule(id: 'node:path'): { resolve(path: string): string } }
    }
  ).process

/** A page has no working directory; the paths that it holds are absolute already. */
function resolveLocalPath(path: string) {
  return host()?.getBuiltinModule('node:path').resolve(path) ?? path
}

/** An absolute POSIX path. Remote paths are never resolved against the local file system. */
export function normalizeRemotePath(p: unknown): string {
  const segments: string[] = []
  for (const segment of textOf(p).trim().replaceAll('\\', '/').split('/')) {
    if (segment === '..') segments.pop()
    else if (segment && segment !== '.') segments.push(segment)
  }
  return '/' + segments.join('/')
}

export function parseWorkspaceInput(input: unknown): WorkspaceTarget | null {
  if (input == null) return null
  if (typeof input === 'object') return parseRecord(input)
  const text = String(input).trim()
  if (!text || /^wsl:/i.test(text)) return null
  if (!isRemoteWorkspacePath(text)) return { kind: 'local', path: resolveLocalPath(text) }
  const [, username, host, port, remotePath] = SSH_URI.exec(text) ?? []
  if (!username || !host) return null
  try {
    return sshTarget(host.replace(/^\[|\]$/g, ''), port, decodeURIComponent(username), remotePath)
  } catch {
    return null // a malformed percent escape
  }
}

function parseRecord(record: object): WorkspaceTarget | null {
  const { kind, path, workspacePath, host, port, username, remotePath } = record as Record<string, unknown>
  if (kind === 'ssh') return sshTarget(textOf(host).trim(), port, textOf(username).trim(), remotePath)
  if (kind !== 'local') return null
  const text = textOf(path || workspacePath).trim()
  return text && !isRemoteWorkspacePath(text) ? { kind, path: resolveLocalPath(text) } : null
}

function sshTarget(host: string, port: unknown, username: string, remotePath: unknown): SshTarget {
  return { kind: 'ssh', host, port: portOf(port), username, remotePath: normalizeRemotePath(remotePath) }
}

export function targetFromDisk(raw: unknown): WorkspaceTarget | null {
  if (typeof raw !== 'object' || raw === null) return null
  const { kind, workspacePath, host, port, username, remotePath } = raw as Record<string, unknown>
  if (kind === 'ssh') return sshTarget(textOf(host), port, textOf(username), remotePath)
  if (kind === 'wsl' || !workspacePath) return null
  return parseWorkspaceInput(textOf(workspacePath))
}

export function targetToDisk(target: WorkspaceTarget | null | undefined): StoredWorkspaceTarget {
  if (!target) return {}
  if (target.kind !== 'ssh') return { kind: 'local', workspacePath: target.path }
  const { host, port, username, remotePath } = target
  return { ...sshTarget(host, port, username, remotePath), workspacePath: buildSshUri(target) }
}

export function buildSshUri(target: WorkspaceTarget | null | undefined): string {
  if (target?.kind !== 'ssh') return ''
  // Only what the reader would misread is escaped: a name such as ann@corp must not move into the host.
  const username = target.username.replace(/[%@/]/g, encodeURIComponent)
  const port = portOf(target.port)
  const portText = port === DEFAULT_SSH_PORT ? '' : `:${port}`
  const host = target.host.includes(':') ? `[${target.host}]` : target.host
  return `ssh://${username}@${host}${portText}${normalizeRemotePath(target.remotePath)}`
}

/** The text that session and conversation records keep. */
export function workspacePathForSession(target: WorkspaceTarget | null | undefined): string | null {
  if (!target) return null
  return target.kind === 'ssh' ? buildSshUri(target) : target.path
}

/** The one form in which a workspace that the user names is stored; null for none. */
export function normalizeWorkspacePath(value: unknown): string | null {
  const raw = trimmed(value)
  if (!raw) return null
  const target = parseWorkspaceInput(raw)
  if (!target) throw codedError('INVALID_PARAMS', `工作空间路径无法识别：${raw}（远端须写成 ssh://user@host/path）`)
  return workspacePathForSession(target)
}

export function formatWorkspaceDisplay(
  target: WorkspaceTarget | null | undefined,
  { connected = false }: { connected?: boolean } = {},
): string {
  if (!target) return ''
  if (target.kind !== 'ssh') return target.path
  const path = target.remotePath === '/' ? '' : target.remotePath
  return `SSH ${target.username}@${target.host}:${path}${connected ? '' : ' [未连接]'}`
}

export function isRemoteWorkspacePath(input: unknown): boolean {
  return /^\s*ssh:/i.test(textOf(input))
}

/** On Windows a path such as /srv/app can only be meant for the SSH host; //nas/share is a network share. */
export function isForeignPosixPath(input: unknown): boolean {
  return host()?.platform === 'win32' && /^\s*\/(?!\/)/.test(textOf(input))
}

/** Removes an agent worktree's tail when the path ends with it. */
export function stripWorktreeSuffix(p: unknown): string {
  return textOf(p).replace(WORKTREE_AT_END, '')
}

/** The project that a workspace belongs to, also from deep inside a worktree of a worktree. */
export function projectWorkspacePath(input: unknown): string {
  const text = textOf(input).trim()
  let folded = text
  for (let before = ''; before !== folded; ) {
    before = folded
    folded = folded.replace(WORKTREE_ANYWHERE, '')
  }
  return folded || text
}

function endpointOf(record: EndpointFields | null | undefined): SshEndpoint | null {
  const host = textOf(record?.host).trim()
  const username = textOf(record?.username).trim()
  return host && username ? { host, port: portOf(record?.port), username } : null
}

/** Either side may also be a connection's status, which has the same three fields. */
export function isSameSshTarget(a: EndpointFields | null | undefined, b: EndpointFields | null | undefined): boolean {
  const one = endpointOf(a)
  const other = endpointOf(b)
  return !!one && !!other && one.host === other.host && one.port === other.port && one.username === other.username
}

// An empty key means that there is none: callers then skip their cache or pool.

export function sshTargetKey(target: WorkspaceTarget | null | undefined): string {
  const endpoint = target?.kind === 'ssh' ? endpointOf(target) : null
  return endpoint ? `${endpoint.username}@${endpoint.host}:${endpoint.port}` : ''
}

export function sshGatewayKey(target: WorkspaceTarget | null | undefined): string {
  const key = sshTargetKey(target)
  return key && target?.kind === 'ssh' ? `${key}|${normalizeRemotePath(target.remotePath)}` : ''
}

export function remoteAgentInfoKey(info: { key?: string } | null | undefined): string {
  return textOf(info?.key)
}

export function remoteIndexCacheKey(info: { key?: string } | null | undefined, workspaceRoot: unknown): string {
  const key = remoteAgentInfoKey(info)
  const root = workspaceStoreKey(workspaceRoot)
  return key && root ? `${key}:${root}` : key
}

export function workspaceStoreKey(workspaceRoot: unknown): string {
  const root = textOf(workspaceRoot).trim().replaceAll('\\', '/').replace(/\/$/, '')
  return (root && !root.startsWith('/') ? resolveLocalPath(root) : root).toLowerCase()
}

/** For whom and where a gateway call runs. */
export interface CallScope {
  /** The workspace of the call, given explicitly: an absolute local path or an SSH workspace URI. */
  runWorkspaceRoot: string | null
  sessionId: string | null
}
