// How long to wait before a round is sent again that a busy or unreachable service has failed.
import {
  isContextOverflowError,
  isTransientLlmError,
  parseHttpStatus,
} from '../../foundation/llm/llm-reconnect-retry.ts'

const WAITS_MS = [1000, 4000, 15_000]
/** In all. The clock would count the machine's sleep too. */
const LONGEST_WAIT_MS = 60_000

/** Seconds or a date, as the `Retry-After` header has it. */
export function parseRetryAfterMs(header: string | undefined): number | undefined {
  if (!header?.trim()) return undefined
  const waitMs = Number.isFinite(Number(header)) ? Number(header) * 1000 : Date.parse(header) - Date.now()
  return Number.isNaN(waitMs) ? undefined : Math.max(0, waitMs)
}

/** An "internal error" or "overloaded" (529) is mostly gone at the next request, and would end the work of an hour. */
export const mayHavePassed = (error: unknown) =>
  isTransientLlmError(error) || (parseHttpStatus(error) >= 500 && !isContextOverflowError(error))

/** Returns a function that gives the wait after each failure of one round, and null when it is time to give up. */
export function createResendWaits(isPassing = isTransientLlmError) {
  const waits = [...WAITS_MS]
  let waitedMs = 0
  return (error: unknown): number | null => {
    const ownWait = waits.shift()
    if (ownWait === undefined || !isPassing(error)) return null
    const waitMs = (error as { retryAfterMs?: number }).retryAfterMs ?? ownWait
    waitedMs += waitMs
    return waitedMs <= LONGEST_WAIT_MS ? waitMs : null
  }
}
