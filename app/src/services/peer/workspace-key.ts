// Whether two machines work on the same project. Paths can't tell: the same repository lies elsewhere on each.
import { createHash } from 'node:crypto'
import { basename, resolve } from 'node:path'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { findGitDir, readGitRemoteUrl } from '../git/remote-url.ts'
import type { WorkspaceDescriptor } from './wire.ts'

function identityOf(path: string) {
  const remote = readGitRemoteUrl(path)
  if (remote) return `git:${remote}`
  return findGitDir(path) ? `repo:${basename(path).toLowerCase()}` : `path:${path.toLowerCase()}`
}

export function workspaceInfoFor(workspacePath: string): WorkspaceDescriptor {
  const given = workspacePath.trim()
  if (!given) return { key: '', name: '', path: '' }
  // The address of a folder on an SSH host is the same on every machine.
  const path = isRemoteWorkspacePath(given) ? given : resolve(given)
  return { key: createHash('sha1').update(identityOf(path)).digest('hex').slice(0, 12), name: basename(path), path }
}
