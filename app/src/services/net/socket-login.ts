// What the doors that ask for a token have in common: the token's file, and how little a stranger is allowed.
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'

const LOGIN_WINDOW_MS = 15_000
/** Any page in the user's browser can reach a port. */
const STRANGER_MAX_BYTES = 64 * 1024

/** Made once. Where the file can't be had, one that lasts for this run. */
export function keptToken(file: string, bytes: number, onError: (error: unknown) => void): string {
  try {
    const kept = existsSync(file) && readFileSync(file, 'utf8').trim()
    if (kept) return kept
    const token = randomBytes(bytes).toString('hex')
    atomicWriteFileSync(file, token, { mode: 0o600 })
    return token
  } catch (error) {
    onError(error)
    return randomBytes(12).toString('hex')
  }
}

/** Ends a connection that takes too long or sends too much, until the function that this answers is called. */
export function awaitLogin(connection: WebSocket, stream: Duplex): () => void {
  const timer = setTimeout(() => connection.close(4001, 'auth timeout'), LOGIN_WINDOW_MS)
  let received = 0
  function count(bytes: Buffer) {
    received += bytes.length
    if (received > STRANGER_MAX_BYTES) stream.destroy()
  }
  stream.on('data', count)
  connection.once('close', () => clearTimeout(timer))
  return () => {
    clearTimeout(timer)
    stream.off('data', count)
  }
}
