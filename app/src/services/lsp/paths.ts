// Paths that may be an SSH host's. One that begins with "/" stays POSIX text on every platform: resolved on Windows, it
// would get a drive letter.

import { isAbsolute, posix, relative, resolve, sep } from 'node:path'
import { withSlashes } from '../../foundation/base/slashes.ts'

/** Few paths hold anything to resolve, and a project has thousands that are looked at again and again. */
const NOT_NORMALISED = /\/(?:[./]|$)/

const isPosix = (path: string) => path.startsWith('/') && !path.startsWith('//')

/** Absolute and normalised, without a closing separator. */
export function absolutePath(path: string, root = ''): string {
  const [file, base] = [withSlashes(path.trim()), withSlashes(root.trim())]
  if (!isPosix(file) && !isPosix(base)) return resolve(base, file)
  const whole = isPosix(file) ? file : `${base}/${file}`
  return NOT_NORMALISED.test(whole) ? posix.resolve(whole) : whole
}

/** With "/" between the names; '' for the root itself, null for a path outside it. */
export function relativeTo(root: string, path: string): string | null {
  if (path.startsWith(`${root}/`) && !NOT_NORMALISED.test(path)) return path.slice(root.length + 1)
  const rules = root.startsWith('/') ? posix : { relative, isAbsolute, sep }
  const rest = rules.relative(root, path)
  return rest.split(rules.sep)[0] === '..' || rules.isAbsolute(rest) ? null : withSlashes(rest)
}

export const isUnderRoot = (path: string, root: string) => relativeTo(root, path) !== null

/** Letter case never tells two files apart. */
export const fileKey = (path: string) => withSlashes(absolutePath(path)).toLowerCase()
