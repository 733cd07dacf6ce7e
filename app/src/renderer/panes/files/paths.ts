// The spellings of a path in the files pane. A relative path has forward slashes, and none at either end.
import { withSlashes } from '../../../foundation/base/slashes.ts'
import { parseWorkspaceInput } from '../../../foundation/workspace/target.ts'

export type WorkspaceKind = 'local' | 'ssh'

/** Letter case tells two files apart, except on Windows. */
export function monacoPathKey(path: string) {
  const key = withSlashes(path.trim())
  return /^(?:[a-z]:|\/)\//i.test(key) ? key.toLowerCase() : key
}

const normalizeRelPath = (path: string) => withSlashes(path).replace(/^\/+|\/+$/g, '')

export const joinRelPath = (base: string, name: string) => (base ? `${normalizeRelPath(base)}/${name}` : name)

export const parentRelPath = (rel: string) => normalizeRelPath(rel).split('/').slice(0, -1).join('/')

/** Also an address of a host, and a path that is marked as this machine's. */
export const isAbsolutePath = (path: string) => /^(?:[\\/]|[a-z]:[\\/]|ssh:|local:)/i.test(path)

/** What follows the root, in any letter case: '' for the root itself, null for a path outside it. */
export function pathBelowRoot(path: string, root: string): string | null {
  const whole = withSlashes(path).replace(/\/+$/, '')
  const start = `${withSlashes(root).replace(/\/+$/, '')}/`
  return `${whole}/`.toLowerCase().startsWith(start.toLowerCase()) ? whole.slice(start.length) : null
}

export const normalizePosixRoot = (path: string) => `/${normalizeRelPath(path)}`

export const joinPosixPath = (base: string, rel: string) =>
  normalizePosixRoot(`${normalizeRelPath(base)}/${normalizeRelPath(rel)}`)

export function isUnderPosixRoot(root: string, candidate: string) {
  const top = normalizePosixRoot(root)
  return top === '/' || `${normalizePosixRoot(candidate)}/`.startsWith(`${top}/`)
}

/** '' for a text that is no address. */
export function extractRemotePathFromSshUri(uri: string) {
  const target = parseWorkspaceInput(uri)
  return target?.kind === 'ssh' ? target.remotePath : ''
}

/** With the separator that the base uses. The name keeps its own. */
function joinArtifactPath(base: string, name: string) {
  if (!base) return name
  return base.replace(/[\\/]+$/, '') + (base.includes('\\') ? '\\' : '/') + name.replace(/^[\\/]+/, '')
}

export function resolveBrowseDirAbs(root: string, rel: string, kind: WorkspaceKind) {
  if (kind === 'ssh') return joinPosixPath(root, rel)
  return rel ? joinArtifactPath(root, rel) : root
}
