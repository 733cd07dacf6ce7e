// Waits for an asynchronous result for a limited time.

export interface TimeoutOptions {
  /** "null" answers null on a time-out and on a failure; the default "reject" passes both on as errors. */
  mode?: 'reject' | 'null'
  message?: string | ((ms: number) => string)
  code?: string
  /** The wait alone does not keep the process running. */
  unref?: boolean
}

/** A longer timer would fire at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The awaited operation is not cancelled: it runs on and its late result is dropped. */
export function withTimeout<T>(
  promise: T | PromiseLike<T>,
  ms: number | string | undefined,
  options: TimeoutOptions & { mode: 'null' },
): Promise<T | null>
export function withTimeout<T>(
  promise: T | PromiseLike<T>,
  ms: number | string | undefined,
  options?: TimeoutOptions & { mode?: 'reject' },
): Promise<T>
export async function withTimeout<T>(
  promise: T | PromiseLike<T>,
  ms: number | string | undefined,
  { mode, message, code, unref }: TimeoutOptions = {},
): Promise<T | null> {
  const wait = Number(ms)
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    if (!Number.isFinite(wait) || wait <= 0) return await promise
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => {
          const text = typeof message === 'function' ? message(wait) : message
          const error = new Error(text || `等待超时（${wait}ms）`)
          reject(code ? Object.assign(error, { code }) : error)
        },
        Math.min(wait, LONGEST_TIMER_MS),
      )
      if (unref) Object(timer).unref?.() // in a page a timer is a number
    })
    return await Promise.race([promise, late])
  } catch (error) {
    if (mode === 'null') return null
    throw error
  } finally {
    clearTimeout(timer)
  }
}
