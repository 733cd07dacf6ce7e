// Which machine a path or a command means: the session's own, or with the `local:` marker the one that runs this program.
import { codedError } from '../base/coded-error.ts'
import { textOf, trimmed } from '../base/unknown-value.ts'
import { isForeignPosixPath, isRemoteWorkspacePath } from './target.ts'

// Nothing is guessed from the look of a path: C:\… may well lie on an SSH host that runs Windows, and a wrong guess
// would quietly act on a file of the same name on the other machine.
export const LOCAL_PATH_PREFIX = 'local:'
const LOCAL_PROC_HANDLE_PREFIX = 'hostproc-'
const REMOTE_PROC_HANDLE_PREFIX = 'sshproc-'

const GLOB_META_RE = /[*?[\]{}]/
const LAST_SEPARATOR = /[\\/][^\\/]*$/
const DRIVE_PATH = /^[a-z]:[\\/]/i

const EXAMPLES = {
  win32: {
    file: 'local:C:\\Users\\me\\AppData\\Roaming\\zolvaragent\\auth.json',
    glob: 'local:C:\\Users\\me\\logs\\**\\*.log',
  },
  posix: { file: 'local:/home/me/.config/zolvaragent/auth.json', glob: 'local:/home/me/logs/**/*.log' },
}

export interface HostPathRef {
  local: boolean
  path: string
}

// Taken at the moment of use: pages load this module for the marker and the flag, and have no such object.
interface HostProcess {
  platform: string
  getBuiltinModule(id: 'node:fs'): { existsSync(path: string): boolean; readdirSync(path: string): string[] }
  getBuiltinModule(id: 'node:os'): { homedir(): string }
  getBuiltinModule(id: 'node:path'): {
    sep: string
    basename(path: string): string
    dirname(path: string): string
    isAbsolute(path: string): boolean
    join(...paths: string[]): string
    resolve(...paths: string[]): string
  }
}
const host = () => (globalThis as unknown as { process: HostProcess }).process
const nodePath = () => host().getBuiltinModule('node:path')
const examples = () => (host().platform === 'win32' ? EXAMPLES.win32 : EXAMPLES.posix)

/** How an agent has to name a file of this machine when it works in `workspacePath`. */
export const localNameIn = (workspacePath: string, path: string) =>
  isRemoteWorkspacePath(workspacePath) ? LOCAL_PATH_PREFIX + path : path

export function isLocalPathRef(input: unknown): boolean {
  return /^\s*local:/i.test(textOf(input))
}

export function looksLikeWindowsPath(input: unknown): boolean {
  const text = trimmed(input)
  return DRIVE_PATH.test(text) || text.startsWith('\\\\')
}

/** A marked path must be absolute: relative ones of this machine have no single base. */
export function splitHostLocalRef(input: unknown): HostPathRef {
  if (!isLocalPathRef(input)) return { local: false, path: textOf(input) }
  const path = expandTilde(trimmed(input).slice(LOCAL_PATH_PREFIX.length))
  const example = `例：${examples().file}`
  if (!path) throw hostLocalError('LOCAL_PATH_REQUIRED', 'local: 后面要跟本机绝对路径', example)
  // A leading slash alone would mean the root of the current drive there.
  if (isForeignPosixPath(path))
    throw hostLocalError(
      'LOCAL_PATH_WRONG_DIALECT',
      `本机是 Windows，local: 后面要写 Windows 路径（收到「${path}」）`,
      `${example}；用户主目录可写 local:~\\...`,
    )
  if (!nodePath().isAbsolute(path))
    throw hostLocalError(
      'LOCAL_PATH_NOT_ABSOLUTE',
      `local: 后面必须是绝对路径（收到「${path}」）`,
      `${example}；本机相对路径没有唯一基准，需要相对位置请先 fs_list_dir 看清楚再写绝对路径`,
    )
  return { local: true, path }
}

/** Models also name the home folder as in a command line, which no file tool is. */
export const withTilde = (path: string) => path.replace(/^\s*(?:\$HOME|\$\{HOME\}|%USERPROFILE%)(?=[\\/]|$)/i, '~')

/** `~` and what lies below it, in the home folder of this machine; other paths only trimmed. */
export function expandTilde(input: string): string {
  const text = withTilde(input).trim()
  if (text !== '~' && !/^~[\\/]./.test(text)) return text
  const home = host().getBuiltinModule('node:os').homedir()
  return text === '~' ? home : nodePath().join(home, text.slice(2))
}

/** Null for an unmarked glob. Glob engines take patterns below a root, so the fixed folders in front become the root. */
export function splitLocalGlob(pattern: unknown): { root: string; pattern: string } | null {
  const { local, path } = splitHostLocalRef(pattern)
  if (!local) return null
  const whole = trimTrailingSeparators(path)
  const [literal = ''] = whole.split(GLOB_META_RE, 1)
  const cut = literal.search(LAST_SEPARATOR)
  const rest = whole.slice(cut + 1)
  if (cut < 0 || !rest)
    throw hostLocalError(
      'LOCAL_GLOB_NEEDS_DIR',
      `本机 glob 需要带目录的绝对 pattern（收到「${whole}」）`,
      `例：${examples().glob}`,
    )
  const root = literal.slice(0, cut) || whole.slice(0, 1)
  // A bare drive would be that drive's current folder.
  return { root: /^[a-z]:$/i.test(root) ? root + nodePath().sep : root, pattern: rest }
}

function trimTrailingSeparators(path: string): string {
  let end = path.length
  while (end > 0 && (path[end - 1] === '/' || path[end - 1] === '\\')) end--
  return path.slice(0, end)
}

/** The `local` parameter of calls without a path. Models also send it as text. */
export function isLocalFlag(value: unknown): boolean {
  return ['true', 'local', '1', 'yes'].includes(trimmed(value).toLowerCase())
}

/** Where a file path of a call goes. */
export interface FileTarget<Remote> {
  /** The transport to the session's SSH host; null for this machine. */
  remote: Remote | null
  path: string
  /** What a relative local path resolves against. */
  base: string | null
  /** The path named this machine with the `local:` marker. */
  explicitLocal: boolean
}

export function decideFsTarget<Remote>(
  rawPath: unknown,
  scope: { remote: Remote | null; defaultCwd?: string | null; sessionCwd?: string | null },
): FileTarget<Remote> {
  const { local, path } = splitHostLocalRef(rawPath)
  if (local) return { remote: null, path, base: scope.defaultCwd || null, explicitLocal: true }
  if (scope.remote) return { remote: scope.remote, path, base: null, explicitLocal: false }
  return { remote: null, path, base: scope.sessionCwd || null, explicitLocal: false }
}

/** A process handle names its machine. */
export function procHandleScope(id: unknown): 'local' | 'remote' | null {
  const text = trimmed(id)
  if (text.startsWith(LOCAL_PROC_HANDLE_PREFIX)) return 'local'
  return text.startsWith(REMOTE_PROC_HANDLE_PREFIX) ? 'remote' : null
}

/** Empty unless the path looks like one of this machine that went to the SSH host for want of the marker. */
function localPathReminder(rawPath: unknown): string {
  const raw = trimmed(rawPath)
  if (!looksLikeWindowsPath(raw)) return ''
  return `「${raw}」看起来是本机 Windows 路径，而这次按会话工作空间（SSH 远端主机）去找了：远端是 Linux/macOS 时那里必然没有这个文件。要读写本机文件，路径加 local: 前缀（例 local:${raw}）；要碰远端文件就用远端路径（绝对路径以 / 开头）。`
}

/** For the failure of a remote call, on its way to the caller. */
export function annotateLocalPathMiss(err: unknown, rawPath: unknown): unknown {
  const reminder = localPathReminder(rawPath)
  if (!reminder) return err
  const error: Error & { suggestedFix?: string } =
    err instanceof Error ? err : new Error(err == null ? '远端操作失败' : String(err))
  error.suggestedFix = error.suggestedFix ? `${error.suggestedFix} ${reminder}` : reminder
  return error
}

/** Phones and Macs also put printed quotes and narrow blanks into names, as into those of screenshots. */
const asTyped = (name: string) =>
  name
    .normalize()
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/[\u00a0\u2009\u202f]/g, ' ')
const MAY_DIFFER = /[^\0-\x7f]|['" ]/

/**
 * The names of a path as the disk has them. Files from a Mac keep the dots of an "ü" as a character of their own: who
 * types the name doesn't find them, and a write would make a second file that looks the same.
 */
export function withNamesOnDisk(path: string): string {
  const { existsSync, readdirSync } = host().getBuiltinModule('node:fs')
  const { basename, dirname, join } = nodePath()
  if (!MAY_DIFFER.test(path) || existsSync(path) || dirname(path) === path) return path
  const folder = withNamesOnDisk(dirname(path))
  const name = basename(path)
  if (!MAY_DIFFER.test(name)) return join(folder, name)
  try {
    const names = readdirSync(folder)
    return join(folder, names.includes(name) ? name : (names.find((other) => asTyped(other) === asTyped(name)) ?? name))
  } catch {
    return join(folder, name) // a new folder, or one that can't be read
  }
}

/** The absolute path on this machine that a model or a user meant. */
export function normalizeFilePathInput(filePath: unknown, defaultCwd?: string | null): string {
  const raw = trimmed(filePath)
  if (!raw) throw codedError('INVALID_PATH', 'filePath 必填')
  // Two quoted paths in a row come from a double paste; the last one is meant.
  const pasted = raw.match(/[a-z]:[\\/][^"']*/gi) ?? []
  const unquoted = ((pasted.length > 1 && pasted.at(-1)) || raw).trim().replace(/^["']+|["']+$/g, '')
  // Nobody means a folder named `~` in the workspace: a report for the desktop would lie there, and not be found.
  const text = expandTilde(unquoted)
  if (isForeignPosixPath(text)) return resolveForeignPosixInput(raw, text, defaultCwd)
  const { isAbsolute, join, resolve } = nodePath()
  return withNamesOnDisk(resolve(defaultCwd && !isAbsolute(text) ? join(defaultCwd, text) : text))
}

/** On Windows a path with one leading slash is a drive path from a URI, a path below the workspace, or a remote one. */
function resolveForeignPosixInput(rawInput: string, input: string, defaultCwd?: string | null): string {
  const { join, resolve, sep } = nodePath()
  const relative = input.replace(/^[\\/]+/, '')
  if (DRIVE_PATH.test(relative)) return resolve(relative)
  if (defaultCwd && relative) {
    const root = resolve(defaultCwd)
    const below = root.endsWith(sep) ? root : root + sep
    const candidate = resolve(join(root, relative))
    // The file itself may be new; its first folder must be there.
    if (candidate !== below && candidate.startsWith(below)) {
      const [first = ''] = candidate.slice(below.length).split(sep)
      if (host().getBuiltinModule('node:fs').existsSync(join(root, first))) return candidate
    }
  }
  const byDrive = resolve(input)
  if (!relative) return byDrive
  // A folder of that name at the drive's root proves nothing: the path most likely belongs to a remote session.
  const inWorkspace = defaultCwd ? resolve(defaultCwd, relative) : resolve(relative)
  throw codedError(
    'REMOTE_PATH_AS_LOCAL',
    `无法把「${rawInput}」解析成本机路径：Windows 上以 / 开头的路径不是本地绝对路径。按工作区相对拼是「${inWorkspace}」、按盘符拼是「${byDrive}」，但这两处连目录都不存在。它更像远端会话里的路径 —— 那种路径必须带该会话的工作区（ssh://user@host/…）才有人认。`,
    {
      retryable: false,
      suggestedFix:
        '别原样重试：若这是工作区里的文件，去掉开头的 / 再试一次（如 src/x.js）；若确实是远端会话里的路径，先切到该会话的 ssh:// 工作区再操作。',
      requestedPath: rawInput,
      resolvedPath: byDrive,
    },
  )
}

const hostLocalError = (code: string, message: string, suggestedFix: string) =>
  codedError(code, message, { retryable: false, suggestedFix })
