import { expect, onTestFinished, test, vi } from 'vitest'
import { createIndexIncrements } from '../../../src/services/remote/daemon/index-increments.ts'

test('a write on a host refreshes its path, and everything is looked at once a minute and at the end', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const started: unknown[] = []
  const core = {
    isInUse: () => true,
    async invoke(method: string, params: { changedPaths?: string[] }) {
      if (method === 'codebase.index.start') started.push(params.changedPaths ?? 'all')
      return { indexed: true, indexing: false, started: true }
    },
  }
  const increments = createIndexIncrements({ root: '/project', core, resolvePath: (path) => path, log: () => {} })
  const after = async (ms: number, ...names: string[]) => {
    for (const name of names) increments.scheduleIndexForChange({ filePath: name && `/project/${name}` })
    await vi.advanceTimersByTimeAsync(ms)
    return started.splice(0)
  }
  expect(await after(800, 'a.ts')).toEqual(['all']) // a command may have changed anything before
  expect(await after(800, 'a.ts', 'sub/b.ts', 'a.ts')).toEqual([['a.ts', 'sub/b.ts']])
  expect(await after(800, 'c.md')).toEqual([['c.md']])
  expect(await after(60_000)).toEqual(['all'])
  expect(await after(600_000)).toEqual([])
  expect(await after(800, 'a.ts')).toEqual(['all'])
  expect(await after(800, '')).toEqual(['all'])
})
