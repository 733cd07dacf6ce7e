// Whether another core is building an index.
import { hostname } from 'node:os'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import type { BuildLock } from './database.ts'

export const HEARTBEAT_MS = 5000
const ABANDONED_MS = 30_000
/** How often somebody who waits for a build looks whether it has ended. */
export const BUILD_POLL_MS = 250

export const ownLock = (): BuildLock => ({ host: hostname(), pid: process.pid, beatAt: Date.now() })

export function isHeldByAnother(lock: BuildLock | null): boolean {
  if (!lock || Date.now() - lock.beatAt > ABANDONED_MS) return false
  return lock.host !== hostname() || (lock.pid !== process.pid && isAlive(lock.pid))
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return codeOf(error) === 'EPERM'
  }
}
