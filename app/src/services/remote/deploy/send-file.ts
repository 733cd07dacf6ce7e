// Sends a large file over a connection that others use at the same moment. No more is on its way than the line carries in
// a moment, so a command on a slow one waits for little else.
import { open } from 'node:fs/promises'
import type { SFTPWrapper } from 'ssh2'

const CHUNK_BYTES = 32 * 1024
const MAX_ON_THE_WAY = 64
const MOMENT_MS = 250

export async function sendFile(sftp: SFTPWrapper, from: string, to: string, onSent: (bytes: number) => void) {
  await using file = await open(from)
  const handle = await new Promise<Buffer>((resolve, reject) => {
    sftp.open(to, 'w', (error, opened) => (error ? reject(error) : resolve(opened)))
  })
  const onTheWay = new Set<Promise<void>>()
  let sent = 0
  let quickest = Number.POSITIVE_INFINITY
  let limit = 2

  async function write(chunk: Buffer, position: number) {
    const startedAt = performance.now()
    await new Promise<void>((resolve, reject) => {
      sftp.write(handle, chunk, 0, chunk.length, position, (error) => (error ? reject(error) : resolve()))
    })
    const took = performance.now() - startedAt
    quickest = Math.min(quickest, took)
    // What it took beyond the quickest answer, it waited behind the others.
    limit = took - quickest > MOMENT_MS ? Math.max(1, limit / 2) : Math.min(MAX_ON_THE_WAY, limit + 1)
    onSent((sent += chunk.length))
  }

  const close = () =>
    new Promise<void>((resolve, reject) => {
      sftp.close(handle, (error) => (error ? reject(error) : resolve()))
    })

  try {
    for (let position = 0; ; position += CHUNK_BYTES) {
      const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(CHUNK_BYTES), 0, CHUNK_BYTES, position)
      if (!bytesRead) break
      const written = write(buffer.subarray(0, bytesRead), position).finally(() => onTheWay.delete(written))
      written.catch(() => {}) // the wait for room, or the last one, hears of it
      onTheWay.add(written)
      while (onTheWay.size >= limit) await Promise.race(onTheWay)
    }
    await Promise.all(onTheWay)
  } catch (error) {
    // On a full disk an open file keeps its room even when it is removed, for as long as the connection lasts.
    await close().catch(() => {}) // the first error tells what went wrong
    throw error
  }
  await close()
}
