// Reads of the files that this machine keeps for the agent whatever the workspace is: spilled output, terminal logs.

import { stat } from 'node:fs/promises'
import { codedError } from '../foundation/base/coded-error.ts'
import type { CoreFileRead, DirEntry } from '../foundation/core-client/core-protocol.ts'
import { listDir, readFile } from '../foundation/core-client/fs.ts'
import type { ReadWindow } from '../services/files/remote-fs.ts'

export type SidecarFileRead = CoreFileRead & { sidecar: true }

export async function readSidecarFileAt(
  absPath: string,
  encoding: string | undefined,
  window: ReadWindow = {},
): Promise<SidecarFileRead> {
  return { ...(await readFile({ ...window, filePath: absPath, encoding })), sidecar: true }
}

/** An empty list would tell the agent that its output was never kept, so a missing folder is an error. */
export async function listSidecarDirAt(absPath: string): Promise<DirEntry[]> {
  await stat(absPath).catch((error) => {
    if (error.code !== 'ENOENT') throw error
    const hint = '（tool-output / terminals 在首次产生大输出或终端会话后才会创建）'
    throw codedError('FS_LIST_FAILED', `目录不存在: ${absPath}${hint}`, { path: absPath })
  })
  return listDir({ dirPath: absPath })
}
