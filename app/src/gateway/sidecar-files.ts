// Reads of the files that this machine keeps for the agent whatever the workspace is: spilled output, terminal logs.
import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { normalizeReadParams } from './read-limits.ts'

export interface SidecarFileRead {
  data: string
  encoding: string
  path: string
  size: number
  offset: number
  truncated: boolean
  sidecar: true
}

export interface DirEntry {
  name: string
  isDirectory: boolean
  size: number
  mtimeMs: number
}

export async function readSidecarFileAt(
  absPath: string,
  encoding: string | undefined,
  window: { offset?: number; maxBytes?: number } = {},
): Promise<SidecarFileRead> {
  const { offset, maxBytes } = normalizeReadParams(window)
  const format = (encoding || 'utf8') as BufferEncoding
  const file = await open(absPath)
  try {
    const { size } = await file.stat()
    const wanted = Math.max(0, Math.min(maxBytes, size - offset))
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(wanted), 0, wanted, offset)
    return {
      data: buffer.toString(format, 0, bytesRead),
      encoding: format,
      path: absPath,
      size,
      offset,
      truncated: offset + bytesRead < size,
      sidecar: true,
    }
  } finally {
    await file.close()
  }
}

/** An empty list would tell the agent that its output was never kept, so a missing folder is an error. */
export async function listSidecarDirAt(absPath: string): Promise<DirEntry[]> {
  const names = await readdir(absPath).catch((error) => {
    if (error.code !== 'ENOENT') throw error
    const hint = '（tool-output / terminals 在首次产生大输出或终端会话后才会创建）'
    throw Object.assign(new Error(`目录不存在: ${absPath}${hint}`), { code: 'FS_LIST_FAILED', path: absPath })
  })
  const rows = await Promise.all(
    names.map(async (name): Promise<DirEntry | null> => {
      const info = await stat(join(absPath, name)).catch(() => null)
      return info && { name, isDirectory: info.isDirectory(), size: info.size, mtimeMs: info.mtimeMs }
    }),
  )
  return rows.filter((row) => row !== null)
}
