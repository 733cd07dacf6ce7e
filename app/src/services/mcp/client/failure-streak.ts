// The failed attempts to reach one server: how long to leave it alone, and which of them are worth a line in the log.
import { codedError } from '../../../foundation/base/coded-error.ts'

const RECONNECT_BACKOFF_BASE_MS = 30_000
const RECONNECT_BACKOFF_MAX_MS = 120_000
const CONNECT_FAILURE_LOG_INTERVAL_MS = 3_600_000

const reconnectBackoffMs = (failures: number) =>
  Math.min(RECONNECT_BACKOFF_MAX_MS, RECONNECT_BACKOFF_BASE_MS * 2 ** (failures - 1))

export type FailureStreak = ReturnType<typeof createFailureStreak>

/** Each line is handed to `log` without the server's name. */
export function createFailureStreak(log: (line: string) => void) {
  let streak: { count: number; since: number; retryNotBefore: number; message: string } | undefined
  let logged: { at: number; kind: string; suppressed: number } | undefined

  function throwIfBackingOff() {
    const retryAfterMs = (streak?.retryNotBefore ?? 0) - Date.now()
    if (streak && retryAfterMs > 0) throw codedError('MCP_BACKOFF', streak.message, { retryAfterMs })
  }

  /** Whether it was logged. */
  function noteConnectFailure(message: string): boolean {
    const now = Date.now()
    const count = (streak?.count ?? 0) + 1
    streak = { count, since: streak?.since ?? now, retryNotBefore: now + reconnectBackoffMs(count), message }
    const kind = message.replace(/\d+/g, '') // what a program prints may hold the time
    if (logged?.kind === kind && now - logged.at < CONNECT_FAILURE_LOG_INTERVAL_MS) {
      logged.suppressed++
      return false
    }
    log(`连接失败：${message}${logged?.suppressed ? `；另有 ${logged.suppressed} 次同类失败未重复记录` : ''}`)
    logged = { at: now, kind, suppressed: 0 }
    return true
  }

  function noteConnectSuccess() {
    if (streak)
      log(`已恢复连接（此前连续失败 ${streak.count} 次，历时 ${Math.round((Date.now() - streak.since) / 1000)} 秒）`)
    streak = logged = undefined
  }

  return { throwIfBackingOff, noteConnectFailure, noteConnectSuccess }
}
