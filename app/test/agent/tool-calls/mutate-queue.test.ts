/*
 * Checks the queue that lets calls with one key run one at a time. Promises that the test resolves
 * by hand hold a call inside its turn, and a list of steps shows who got in when. The second test
 * fakes the timers, to reach the moment when a call that holds its key too long no longer keeps
 * the next one out.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { runExclusive, setMutateQueueLog } from '../../../src/agent/tool-calls/mutate-queue.ts'

test('calls of one key run one by one in arrival order, and a failure reaches only its own caller', async () => {
  const steps: string[] = []
  const gate = Promise.withResolvers<void>()
  const step = (name: string, until?: Promise<void>) => async () => {
    steps.push(`${name} in`)
    await until
    steps.push(`${name} out`)
    if (name === 'a') throw new Error('a failed')
    return name
  }
  // The key is trimmed: this call and the two after it share /ws, so b and c wait for it.
  const a = runExclusive(step('a', gate.promise), ' /ws ', { tool: 'fs_edit', sessionId: 's1' })
  const b = runExclusive(step('b'), '/ws')
  const c = runExclusive(step('c'), '/ws')
  const other = runExclusive(step('other'), '/other')
  expect(await other).toBe('other') // another key does not wait

  gate.resolve()
  await expect(a).rejects.toThrow('a failed')
  expect(await Promise.all([b, c])).toEqual(['b', 'c'])
  expect(steps).toEqual(['a in', 'other in', 'other out', 'a out', 'b in', 'b out', 'c in', 'c out'])
})

test('a call that holds a key too long lets exactly the next one in, and still answers its caller', async () => {
  vi.useFakeTimers()
  onTestFinished(() => setMutateQueueLog(null))
  const lines: string[] = []
  setMutateQueueLog((line) => lines.push(line))
  const started: string[] = []
  const gates = { a: Promise.withResolvers<string>(), b: Promise.withResolvers<string>() }
  const enter = (name: 'a' | 'b') => () => {
    started.push(name)
    return gates[name].promise
  }
  const a = runExclusive(enter('a'), '/slow', { tool: 'host_exec', stallMs: 500 }) // raised to a second
  const b = runExclusive(enter('b'), '/slow', { stallMs: 5000 })
  // No limit of its own is given, and c gets in only when b is done.
  const c = runExclusive(async () => started.push('c'), '/slow')
  await vi.advanceTimersByTimeAsync(999)
  expect(started).toEqual(['a'])
  await vi.advanceTimersByTimeAsync(1)
  expect(started).toEqual(['a', 'b'])
  // The two pending calls are b and c. Only b is let in; c now waits for b.
  expect(lines).toEqual([
    'MUTATE_QUEUE_STALL workspace=/slow tool=host_exec session=- runningMs=1000 pending=2 — 已放行后续写类工具（原调用继续执行、未终止）',
  ])
  // b began at 1000 with a limit of 5000, so its time is up at 6000. This step ends at 5999.
  await vi.advanceTimersByTimeAsync(4999) // what b waited does not count for it
  expect(started).toEqual(['a', 'b'])
  gates.b.resolve('late b')
  gates.a.resolve('late a')
  // The result of c is 3 because push returns the new length of `started`.
  expect(await Promise.all([a, b, c])).toEqual(['late a', 'late b', 3])
  expect(lines).toHaveLength(1)
})
