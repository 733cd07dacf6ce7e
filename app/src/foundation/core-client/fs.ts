// Quick reads of files and folders for the host, which has checked each path and reads by itself when this fails.

import { closeSync, openSync, readSync, statSync } from 'node:fs'
import path from 'node:path'
import { codedError } from '../base/coded-error.ts'
import { normalizeReadParams } from '../settings/read-limits.ts'
import type { CoreFileRead, CoreParams, DirEntry } from './core-protocol.ts'

const STAT_CONCURRENCY = 32
/** So little is there sooner than a trip to the thread pool, and a read would take four. */
const SMALL_READ_BYTES = 64 * 1024

const isMissing = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(String((error as { code?: unknown }).code))

export async function readFile(params: CoreParams<'fs.read_file'>): Promise<CoreFileRead> {
  const { filePath } = params
  const { offset: wantedOffset, maxBytes } = normalizeReadParams(params)
  const offset = Math.floor(wantedOffset)
  const encoding = Buffer.isEncoding(params.encoding ?? '') ? (params.encoding as BufferEncoding) : 'utf8'
  const facts = statSync(filePath, { throwIfNoEntry: false })
  // The host tells a missing file from a failure of the core by these words.
  if (!facts) throw codedError('ENOENT', `No such file: ${filePath}`)
  const { size } = facts
  const wanted = Math.max(0, Math.min(maxBytes, size - offset))
  // Opening a pipe, whose size is 0, would wait for its other end.
  if (wanted === 0) return { data: '', encoding, path: filePath, size, offset, truncated: offset < size }
  const bytes =
    wanted <= SMALL_READ_BYTES ? readSmallSlice(filePath, offset, wanted) : await readSlice(filePath, offset, wanted)
  const data = bytes.toString(encoding)
  return { data, encoding, path: filePath, size, offset, truncated: offset + bytes.length < size }
}

function readSmallSlice(filePath: string, offset: number, wanted: number): Buffer {
  const file = openSync(filePath, 'r')
  try {
    const buffer = Buffer.allocUnsafe(wanted)
    return buffer.subarray(0, readSync(file, buffer, 0, wanted, offset))
  } finally {
    closeSync(file)
  }
}

async function readSlice(filePath: string, offset: number, wanted: number): Promise<Buffer> {
  const { open } = process.getBuiltinModule('node:fs/promises') // the core's first reads are small, and don't wait for it
  const file = await open(filePath, 'r')
  try {
    const buffer = Buffer.allocUnsafe(wanted)
    let length = 0
    while (length < wanted) {
      const { bytesRead } = await file.read(buffer, length, wanted - length, offset + length)
      if (!bytesRead) break
      length += bytesRead
    }
    return buffer.subarray(0, length)
  } finally {
    await file.close()
  }
}

/** Links are followed. A missing folder gives an empty list: the host tests the folder itself. */
export async function listDir({ dirPath }: CoreParams<'fs.list_dir'>): Promise<DirEntry[]> {
  const { readdir, stat } = process.getBuiltinModule('node:fs/promises')
  const names = await readdir(dirPath).catch((error) => {
    if (isMissing(error)) return []
    throw error
  })
  const entries: DirEntry[] = []
  for (let i = 0; i < names.length; i += STAT_CONCURRENCY) {
    const group = names.slice(i, i + STAT_CONCURRENCY).map(async (name) => {
      const facts = await stat(path.join(dirPath, name)).catch(() => null)
      return facts && { name, isDirectory: facts.isDirectory(), size: facts.size, mtimeMs: facts.mtimeMs }
    })
    for (const entry of await Promise.all(group)) if (entry) entries.push(entry)
  }
  return entries
}
