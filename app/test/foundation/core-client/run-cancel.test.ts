import { expect, test, vi } from 'vitest'
import {
  abortRun,
  abortSessionRuns,
  claimSessionRun,
  clearRunAbortController,
  ensureRunAbortController,
  getRunAbortSignal,
  getSessionRunOwner,
  hasActiveRuns,
} from '../../../src/foundation/core-client/run-cancel.ts'

const isRunAborted = (runId: string) => getRunAbortSignal(runId)?.aborted === true

test('a run is stopped by its id or by its session, and counts as active until it is cleared', () => {
  expect([ensureRunAbortController(' '), abortRun('r1'), abortSessionRuns('s')]).toEqual([null, false, []])
  const controller = ensureRunAbortController(' r1 ', 's')
  ensureRunAbortController('r1', 'other')
  ensureRunAbortController('r2', 's')
  expect(getRunAbortSignal('r1')).toBe(controller?.signal)
  const heard = vi.fn()
  controller?.signal.addEventListener('abort', heard)
  expect([abortRun('r1'), abortRun('r1'), isRunAborted('r1'), isRunAborted('r2')]).toEqual([true, true, true, false])
  expect(heard).toHaveBeenCalledOnce()

  clearRunAbortController('r1')
  expect([abortSessionRuns('other'), abortSessionRuns('s')]).toEqual([[], ['r2']])
  expect(hasActiveRuns()).toBe(true)
  clearRunAbortController('r2')
  expect([hasActiveRuns(), isRunAborted('r2')]).toEqual([false, false])
})

test('a newer run pushes the older one out of the session and learns when that has ended', async () => {
  const abortA = vi.fn(() => {
    throw new Error('the page is gone')
  })
  const a = claimSessionRun('s', { label: 'a', abort: abortA })
  expect(a.superseded).toEqual([])
  await a.settled

  const b = claimSessionRun('s')
  expect(abortA).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ name: 'AbortError', code: 'RUN_SUPERSEDED', message: 'RUN_SUPERSEDED by (new run)' }),
  )
  expect(b.superseded).toEqual(['a'])
  const c = claimSessionRun('s', { label: 'c' }) // waits for b, not for a
  expect(c.superseded).toEqual(['(unknown)'])

  const ended: string[] = []
  void b.settled.then(() => ended.push('a'))
  void c.settled.then(() => ended.push('b'))
  a.release()
  await b.settled
  expect([ended, getSessionRunOwner('s')?.label]).toEqual([['a'], 'c'])
  b.release()
  await c.settled
  c.release()
  expect(getSessionRunOwner('s')).toBeNull()

  const nothing = claimSessionRun('')
  await nothing.settled
  nothing.release()
  expect([nothing.superseded, getSessionRunOwner('')]).toEqual([[], null])
})
