// Where file operations may act at all, on this machine and on an SSH host, and what counts as a missing path.
// The agent daemon on SSH hosts carries this module: it imports nothing but Node.

import { readlink, realpath } from 'node:fs/promises'
import path from 'node:path'
import { codedError } from '../base/coded-error.ts'

/** Build products, screenshots and one-off scripts of an SSH host. */
export const REMOTE_SHARED_TMP_ROOT = '/tmp'

/** Local file system, SFTP status (number or text) and remote agent. */
const MISSING_PATH_CODES: ReadonlySet<unknown> = new Set(['ENOENT', 'NO_SUCH_FILE', 2, 11, '2', '11', 'FS_NOT_FOUND'])

/** The absolute form of `p`, which lies in one of the roots; otherwise throws PATH_NOT_ALLOWED. */
export function assertAllowedPath(p: string, allowedRoots: readonly string[]): string {
  if (isAllowedPath(p, allowedRoots)) return path.resolve(p)
  throw codedError('PATH_NOT_ALLOWED', '路径不在白名单内：先在输入框下方把它所在的文件夹选为工作空间')
}

export function isAllowedPath(p: string, allowedRoots: readonly string[]): boolean {
  const comparable = (text: string) => (process.platform === 'win32' ? text.toLowerCase() : text)
  const wanted = comparable(path.resolve(p))
  return allowedRoots.some((allowed) => {
    const root = comparable(path.resolve(allowed))
    return wanted === root || wanted.startsWith(root.endsWith(path.sep) ? root : root + path.sep)
  })
}

/**
 * Where a write to `p` would really land, links resolved, also while the file or its folders don't exist yet. A
 * dangling link counts as its destination, since writing to it creates that.
 */
export async function resolveRealPath(p: string): Promise<string> {
  const absolute = path.resolve(p)
  try {
    return await realpath(absolute)
  } catch (error) {
    if (!isAbsent(error)) throw error
  }
  const parent = path.dirname(absolute)
  if (parent === absolute) return absolute
  const realParent = await resolveRealPath(parent)
  const here = path.join(realParent, path.basename(absolute))
  const destination = await readlink(here).catch((error) => {
    if (isAbsent(error) || error.code === 'EINVAL' || error.code === 'UNKNOWN') return null // no link
    throw error
  })
  if (destination === null) return here
  // Step by step, because `..` behind a link leads to the parent of the link's own destination.
  const { root } = path.parse(destination)
  let at = root ? path.resolve(root) : realParent
  for (const name of destination.slice(root.length).split(path.sep))
    at = name === '..' ? path.dirname(at) : await resolveRealPath(path.join(at, name))
  return at
}

function isAbsent(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/** The workspace root comes first. The whole remote home is allowed; an unknown home is empty. */
export function remoteAllowedRoots(workspaceRoot: string, homeDir: string): string[] {
  const home = trimRemoteRoot(homeDir)
  return [...new Set([trimRemoteRoot(workspaceRoot), ...(home === '/' ? [] : [home]), REMOTE_SHARED_TMP_ROOT])]
}

function trimRemoteRoot(root: string): string {
  const text = String(root ?? '').trim()
  if (/^[a-z]:[\\/]*$/i.test(text)) return text.slice(0, 2) + '\\'
  let end = text.length
  while (end > 0 && (text[end - 1] === '/' || text[end - 1] === '\\')) end--
  return text.slice(0, end) || '/'
}

/**
 * Only a path that truly does not exist passes. Callers treat a missing file as a new one (undo deletes it), so any
 * other read failure must stay a failure.
 */
export function isPathMissingError(err: unknown): boolean {
  if (typeof err !== 'object' || err === null) return false
  const { code, status, message } = err as { code?: unknown; status?: unknown; message?: unknown }
  if (MISSING_PATH_CODES.has(code ?? status)) return true
  return /no such file|no such directory|cannot find the path/i.test(String(message ?? ''))
}
