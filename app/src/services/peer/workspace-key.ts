// Whether two machines work on the same project. Paths can't tell: the same repository lies elsewhere on each.
import { createHash } from 'node:crypto'
import { basename, resolve } from 'node:path'
import { findGitDir, readGitRemoteUrl } from '../git/remote-url.ts'
import type { WorkspaceDescriptor } from './wire.ts'

function identityOf(path: string) {
  const remote = readGitRemoteUrl(path)
  if (remote) return `git:${remote}`
  return findGitDir(path) ? `repo:${basename(path).toLowerCase()}` : `path:${path.toLowerCase()}`
}

export function workspaceInfoFor(workspacePath: string): WorkspaceDescriptor {
  if (!workspacePath.trim()) return { key: '', name: '', path: '' }
  const path = resolve(workspacePath.trim())
  return { key: createHash('sha1').update(identityOf(path)).digest('hex').slice(0, 12), name: basename(path), path }
}
