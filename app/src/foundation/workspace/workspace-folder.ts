// Whether a workspace is there. What works in one asks first: writing a file would make a new, empty project of its path.

import { stat } from 'node:fs/promises'
import { codedError } from '../base/coded-error.ts'
import { codeOf } from '../base/unknown-value.ts'
import { isRemoteWorkspacePath } from './target.ts'

/** Passes without a path, for one on an SSH host, and for a folder that merely can't be looked at now. */
export async function requireWorkspaceFolder(path: string | null | undefined): Promise<void> {
  if (!path || isRemoteWorkspacePath(path)) return
  const isFolder = await stat(path).then(
    (status) => status.isDirectory(),
    (error) => !['ENOENT', 'ENOTDIR'].includes(codeOf(error)),
  )
  if (!isFolder) throw missingWorkspace(path)
}

export function missingWorkspace(path: string): Error {
  const message = `找不到工作空间文件夹 ${path}。请把它放回原处或重新挂载，或另选工作空间`
  return codedError('WORKSPACE_MISSING', message, { userSafe: true })
}
