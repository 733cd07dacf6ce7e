/*
 * Checks how a batch of asynchronous jobs runs under a concurrency limit and how it ends when
 * cancelled. The jobs and callbacks fill counters and step lists that are compared afterwards,
 * which makes both overlap and order visible.
 */
import { expect, test } from 'vitest'
import { settleAllAbortable } from '../../../src/agent/run/parallel-jobs.ts'

const tick = () => new Promise((resolve) => setImmediate(resolve))

// A fraction is rounded down and anything below one becomes one. Without a limit, or with an
// infinite one, all five jobs overlap.
test.each([
  [2, 2],
  [2.7, 2],
  [0, 1],
  [-3, 1],
  [undefined, 5],
  [Number.POSITIVE_INFINITY, 5],
])('with a limit of %s at most %s of five jobs run at once, and all outcomes come in order', async (limit, most) => {
  let running = 0
  let peak = 0
  const order: number[] = []
  const runJob = async (job: number) => {
    order.push(job)
    peak = Math.max(peak, ++running)
    // Job 0 waits five turns and job 4 only one, so under a wide limit the later jobs finish
    // first. The records must therefore follow the input, not the completion.
    for (let i = 5; i > job; i--) await tick()
    running--
    if (job === 3) throw new Error('three')
    return job * 10
  }
  const records = await settleAllAbortable([0, 1, 2, 3, 4], runJob, { limit })
  expect([peak, order]).toEqual([most, [0, 1, 2, 3, 4]])
  expect(records.map((record) => (record.status === 'fulfilled' ? record.value : record.reason.message))).toEqual([
    ...[0, 10, 20],
    'three',
    40,
  ])
})

test('a cancellation waits for the clean-up but not for the jobs', async () => {
  const cancelled = Promise.withResolvers<never>()
  const steps: string[] = []
  const jobs = settleAllAbortable(
    [1],
    () => {
      // The job's own promise never settles, so the batch can end only through this rejection,
      // which arrives after the job has started.
      setImmediate(() => cancelled.reject(new Error('stop')))
      return new Promise(() => {})
    },
    {
      createAbortWaiter: () => ({ promise: cancelled.promise, cancel: () => void steps.push('released') }),
      async onAbort() {
        await tick()
        steps.push('cleaned up')
        // An error from the clean-up stays hidden: the caller gets the one from
        // `createAbortError`.
        throw new Error('hidden')
      },
      createAbortError: () => new Error('已停止'),
    },
  )
  await expect(jobs).rejects.toThrow('已停止')
  expect(steps).toEqual(['cleaned up', 'released'])
})

test('a waiter that completes ends nothing early', async () => {
  const createAbortWaiter = () => ({ promise: Promise.resolve() })
  const runJob = async (job: string) => tick().then(() => job)
  expect(await settleAllAbortable(['a'], runJob, { createAbortWaiter })).toEqual([{ status: 'fulfilled', value: 'a' }])
  expect(await settleAllAbortable([], runJob, { createAbortWaiter })).toEqual([])
})
