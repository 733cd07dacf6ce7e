// Writes the agent pack as one tar.gz. No archiver can be relied on on the desktop, and the same content must always give
// the same archive: sorted entries, no times, no owners.
import { createHash } from 'node:crypto'
import { open, readFile, rm, stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { type PackFileEntry, remotePackTarMode, walkPackFiles } from './pack-layout.ts'

const BLOCK = 512
const MAX_NAME = 99
const PIECE_BYTES = 4 * 1024 * 1024

export interface PackArchiveResult {
  /** Of the compressed bytes. */
  sha256: string
  sizeBytes: number
  fileCount: number
}

type OnBytes = (fed: number, total: number) => void

/** A failure leaves no file. */
export async function buildPackTarGz(
  packRoot: string,
  destPath: string,
  onBytes?: OnBytes,
): Promise<PackArchiveResult> {
  const files = await walkPackFiles(packRoot)
  if (!files.length) throw new Error('部署包目录为空')
  const digest = createHash('sha256')
  let sizeBytes = 0

  async function* measure(compressed: AsyncIterable<Buffer>) {
    for await (const chunk of compressed) {
      digest.update(chunk)
      sizeBytes += chunk.length
      yield chunk
    }
  }

  const gzip = createGzip({ level: 6, chunkSize: PIECE_BYTES })
  // Opened first: an open that is still under way would make the file again after a failure has removed it.
  const file = await open(destPath, 'w')
  try {
    await pipeline(tarOf(files, onBytes), gzip, measure, file.createWriteStream())
  } catch (error) {
    await rm(destPath, { force: true }).catch(() => {}) // the first error tells what went wrong
    throw error
  }
  return { sha256: digest.digest('hex'), sizeBytes, fileCount: files.length }
}

async function* tarOf(files: PackFileEntry[], onBytes?: OnBytes) {
  const total = (await Promise.all(files.map(({ abs }) => stat(abs)))).reduce((sum, { size }) => sum + size, 0)
  let fed = 0
  for (const { abs, rel } of files) {
    assertSafeTarRel(rel)
    const bytes = await readFile(abs)
    yield ustarHeader(rel, bytes.length, remotePackTarMode(rel))
    // The runtime is nearly all of the pack: without pieces the progress would stand still for seconds.
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      const piece = bytes.subarray(at, at + PIECE_BYTES)
      yield piece
      fed += piece.length
      onBytes?.(fed, total)
    }
    if (bytes.length % BLOCK) yield Buffer.alloc(BLOCK - (bytes.length % BLOCK))
  }
  yield Buffer.alloc(2 * BLOCK)
}

/** Such an entry would be unpacked outside the pack's folder on the host. */
function assertSafeTarRel(rel: string) {
  if (rel.includes('\\') || rel.split('/').some((segment) => segment === '' || segment === '..'))
    throw new Error(`pack 内出现不安全的 tar 条目路径（穿越/绝对/空段）: ${JSON.stringify(rel)}`)
}

function ustarHeader(rel: string, size: number, mode: number): Buffer {
  const nameBytes = Buffer.byteLength(rel)
  if (nameBytes > MAX_NAME) throw new Error(`pack 内相对路径过长（${nameBytes} > ${MAX_NAME} 字节）: ${rel}`)
  const header = Buffer.alloc(BLOCK)
  const fieldOctal = (offset: number, width: number, value: number) =>
    header.write(`${value.toString(8).padStart(width - 1, '0')}\0`, offset)
  header.write(rel, 0)
  fieldOctal(100, 8, mode)
  fieldOctal(108, 8, 0) // uid
  fieldOctal(116, 8, 0) // gid
  fieldOctal(124, 12, size)
  fieldOctal(136, 12, 0) // mtime
  header.fill(' ', 148, 156) // the checksum counts its own field as blanks
  header.write('0', 156) // a regular file
  header.write(['ustar', '00'].join('\0'), 257)
  fieldOctal(329, 8, 0) // devmajor
  fieldOctal(337, 8, 0) // devminor
  const checksum = header.reduce((sum, byte) => sum + byte, 0)
  fieldOctal(148, 7, checksum)
  return header
}
