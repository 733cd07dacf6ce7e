// Runs jobs side by side, at most so many at once, and collects every outcome. A cancelled run does not wait for them.

import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { type AbortSignalLike, createAbortError as abortError } from '../../foundation/llm/llm-reconnect-retry.ts'

/** `promise` fails when the run is cancelled; `cancel` lets go of what the waiter holds. */
export interface AbortWaiter {
  promise: PromiseLike<unknown>
  cancel?: () => void
}

export interface ParallelJobOptions {
  /** Absent: all at once; 0 and below: one after another. */
  limit?: number
  signal?: AbortSignalLike | null
  /** Without it the jobs are always waited for. */
  createAbortWaiter?: (signal?: AbortSignalLike | null) => AbortWaiter
  /** Runs before the cancellation error is thrown. */
  onAbort?: () => unknown
  createAbortError?: () => unknown
}

/** One record for each job, in the order of the jobs. Jobs that still run after a cancellation end by themselves. */
export async function settleAllAbortable<J, R>(
  jobs: readonly J[],
  runJob: (job: J) => R | PromiseLike<R>,
  { limit, signal, createAbortWaiter, onAbort, createAbortError }: ParallelJobOptions = {},
): Promise<PromiseSettledResult<Awaited<R>>[]> {
  const list = Array.isArray(jobs) ? (jobs as readonly J[]) : []
  const atOnce = typeof limit === 'number' && !Number.isNaN(limit) ? limit : list.length

  async function settle(job: J): Promise<PromiseSettledResult<Awaited<R>>> {
    try {
      return { status: 'fulfilled', value: await runJob(job) }
    } catch (reason) {
      return { status: 'rejected', reason }
    }
  }
  const runAll = () => mapWithConcurrency(list, atOnce, settle)

  if (!createAbortWaiter) return runAll()
  const waiter = createAbortWaiter(signal)
  try {
    const batch = runAll()
    const cancelled = Promise.resolve(waiter.promise).then(
      () => batch,
      () => null,
    )
    const settled = await Promise.race([batch, cancelled])
    if (settled) return settled
    try {
      await onAbort?.()
    } catch {
      // a failed clean-up must not hide the cancellation
    }
    throw createAbortError?.() ?? abortError('aborted')
  } finally {
    waiter.cancel?.()
  }
}
