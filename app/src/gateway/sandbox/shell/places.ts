// Where a path that a command names lies. The form of the working folder tells whose rules hold, POSIX or Windows.
import path from 'node:path'

/** Begins a value that the text doesn't tell, such as that of a foreign variable. It lies under no root. */
export const UNKNOWN = '\0'
/** A name that a command finds as it runs, in a folder that is known. */
export const SOME_NAME = '…'

/** Writing there changes no file. */
const HARMLESS_TARGET_RE = /^(?:[\\/]dev[\\/](?:null|stdout|stderr|tty|zero|u?random|fd[\\/]\d+)|nul:?|\0?\$null|)$/i

export const isHarmlessTarget = (token: string) => HARMLESS_TARGET_RE.test(token)

export const isWindowsPath = (text: string) => /^(?:[a-z]:[\\/]|\\\\)/i.test(text)

export const pathRulesOf = (folder: string) => (isWindowsPath(folder) ? path.win32 : path.posix)

/** Absolute, with its `..` still in it: behind a link that leads elsewhere than the text says. */
export function routeOf(token: string, folder: string, homeDir: string): string {
  if (token.startsWith(UNKNOWN)) return token
  if (/^~(?:[\\/]|$)/.test(token) && homeDir) return homeDir + token.slice(1)
  if (/^~[\w+-]*(?:[\\/]|$)/.test(token)) return UNKNOWN + token
  if (isWindowsPath(folder)) return path.win32.resolve(folder, token) // Windows folds `..` before it looks at the disk
  return token.startsWith('/') ? token : `${folder}/${token}`
}

export function resolveToken(token: string, folder: string, homeDir: string): string {
  const route = routeOf(token, folder, homeDir)
  return route.startsWith(UNKNOWN) ? route : pathRulesOf(route).resolve(route)
}

/** The one test for whether a path lies under a root. Purely textual: both are absolute and resolved. */
export function isUnder(target: string, root: string, caseInsensitive = false): boolean {
  const inner = comparablePath(target, caseInsensitive)
  const outer = comparablePath(root, caseInsensitive)
  if (!inner || !outer) return false
  return inner === outer || inner.startsWith(outer + '/')
}

export function comparablePath(text: string, caseInsensitive: boolean): string {
  const trimmed = text.replaceAll('\\', '/').replace(/(?<!\/)\/+$/, '')
  return caseInsensitive ? trimmed.toLowerCase() : trimmed
}
