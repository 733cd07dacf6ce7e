// Paths and words for an SSH host: which path an input means there, and how text goes safely into a command line.

import { codedError } from '../base/coded-error.ts'
import { normalizeRemotePath, plainPathOf } from './target.ts'

// Only the path of such an address is used; which host it names decides nothing here.

/** One word for a POSIX shell. A leading dash still reaches the command as one. */
export function shellQuoteSingle(text: unknown): string {
  return `'${String(text).replaceAll("'", "'\\''")}'`
}

/**
 * Without the folder nothing runs: behind `&&` only the first of several commands would be held back. Many programs answer
 * "no" with 1, so that is not the status of this failure. The account may have a `cd` of its own, which prints.
 */
export const inFolder = (command: string, cwd: string | null | undefined) =>
  cwd ? `command cd ${shellQuoteSingle(normalizeRemotePath(cwd))} || exit 2\n${command}` : command

export const startsAtRemoteHome = (path: string) => /^~(?:\/|$)/.test(path)

/** Nobody means a folder named `~` in the workspace: whoever finds it there may remove it, and his home with it. */
function expandRemoteHome(path: string, homeDir: string): string {
  if (!startsAtRemoteHome(path)) return path
  // It is asked for right after the connect.
  if (!homeDir) throw codedError('REMOTE_HOME_UNKNOWN', `远端主目录未知，无法展开 ${path}`, { retryable: true })
  return normalizeRemotePath(homeDir) + path.slice(1)
}

/**
 * The absolute path on the host that a user, the model or a page meant; it lies in one of the roots. Relative input
 * starts at `defaultCwd`, else at the first root, and `~` at the home directory there.
 */
export function resolveRemotePath(
  input: unknown,
  roots: string | readonly string[],
  defaultCwd?: string | null,
  homeDir = '',
): string {
  const text = String(input ?? '').trim()
  const slashed = plainPathOf(text)
  if (!slashed) throw codedError('INVALID_PATH', '路径必填')
  const path = expandRemoteHome(slashed.replace(/^["']+|["']+$/g, ''), homeDir)

  const allowed = [roots]
    .flat()
    .filter((root) => String(root ?? '').trim())
    .map(normalizeRemotePath)
  const [first] = allowed
  if (!first) throw codedError('PATH_NOT_ALLOWED', '远程工作空间根未配置')
  const base = defaultCwd ? normalizeRemotePath(defaultCwd) : first
  const absolute = normalizeRemotePath(path.startsWith('/') ? path : `${base}/${path}`)
  if (allowed.some((root) => absolute === root || absolute.startsWith(root === '/' ? root : `${root}/`)))
    return absolute
  throw codedError('PATH_NOT_ALLOWED', '路径不在远端允许范围内', {
    path: absolute,
    roots: allowed,
    suggestedFix: `远端只开放这些根：${allowed.join('、')}。把目标放到其中一个下面；不要原样重试。`,
  })
}
