/*
 * Drives the codebase and the graph scheduler on a fake clock against a fake core, and checks when
 * a saved file leads to an index start and which paths that start carries. setUp writes a small
 * workspace and a settings file and hands both schedulers the same deps. A save goes to the two of
 * them, and once the clock has moved on, the starts they request are recorded by the fake core.
 * Tests steer that core by changing the shared status and core objects between calls.
 */
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { MODEL_SETTINGS_FILE } from '../../../src/foundation/settings/model-api-config.ts'
import { isIgnoredRelPath } from '../../../src/foundation/workspace/source-files.ts'
import {
  createCodebaseIncrementalScheduler,
  createGraphIncrementalScheduler,
} from '../../../src/services/index/incremental-policies.ts'
import type { SchedulerDeps } from '../../../src/services/index/incremental-scheduler.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

function setUp(settings: object = { codebaseAutoIncremental: true }) {
  const [root, userDataPath] = [tempDir(), tempDir()]
  writeFiles(userDataPath, { [MODEL_SETTINGS_FILE]: JSON.stringify(settings) })
  writeFiles(root, { 'a.ts': 'a', 'a.md': 'a', 'a.png': 'a', 'zeros.dat': '\0' })
  const status = { indexed: true, indexing: false, vectorCount: 1, embeddingEnabled: true }
  const started: string[] = []
  const log: string[] = []
  const core = { started: true, watch: {} as object | null, changedPaths: [] as unknown[] }
  const deps = {
    userDataPath,
    log: (line: string) => void log.push(line),
    getWorkspaceRoot: () => root,
    watchOf: () => core.watch,
    async invokeCore(method: string, params: { changedPaths?: string[] }) {
      if (!method.endsWith('.start')) return status
      started.push(method.split('.')[0]!)
      // Recorded before the answer is given, so a start that the core turns down still shows its
      // paths; 'all' stands for a start that named none.
      core.changedPaths.push(params.changedPaths ?? 'all')
      return { started: core.started }
    },
  } as unknown as SchedulerDeps
  const schedulers = [createCodebaseIncrementalScheduler(deps), createGraphIncrementalScheduler(deps)]
  const save = (name: string) => schedulers.map((scheduler) => scheduler.notifyFileSaved(join(root, name)))
  // Taking the starts out of the list means that a later call sees just those that came after this
  // one.
  const startedAfter = (ms: number) => vi.advanceTimersByTimeAsync(ms).then(() => started.splice(0))
  return { root, core, status, log, schedulers, save, startedAfter }
}

// An undefined settings cell falls back to setUp's default. The {} row shows the two defaults: the
// graph refreshes unless it is switched off, the codebase stays still until it is switched on.
test.each<[string, object | undefined, string[]]>([
  ['a.ts', undefined, ['codebase', 'graph']],
  ['a.md', undefined, ['codebase']],
  ['a.png', undefined, []],
  ['zeros.dat', undefined, []],
  ['../a.ts', undefined, []],
  ['a.ts', {}, ['graph']],
  ['a.ts', { graphAutoIncremental: false }, []],
])('saving %s with the settings %j refreshes %j', async (name, settings, refreshed) => {
  const { save, startedAfter, schedulers } = setUp(settings)
  save(name)
  expect(schedulers[0]!.getRefreshState()?.pending).toBe(refreshed.includes('codebase'))
  expect(await startedAfter(3500)).toEqual(refreshed)
})

test('every event begins the quiet while anew, and the last one names the reason', async () => {
  const { save, startedAfter, schedulers, log, root } = setUp({})
  save('a.ts')
  await startedAfter(2000)
  save('a.ts')
  expect(await startedAfter(3499)).toEqual([])
  // The second save would have fired 1 ms from here. Opening the workspace replaces that timer, so
  // another 1499 ms pass without a start.
  schedulers[1]!.notifyWorkspaceOpened()
  expect([await startedAfter(1499), await startedAfter(10_000)]).toEqual([[], ['graph']])
  expect(log).toEqual([`[graph] incremental index started (workspace) root=${root}`])
})

test('the graph waits for a running build, and no save builds a first index or floods the log', async () => {
  const { save, startedAfter, status, log } = setUp()
  status.indexing = true
  save('a.ts')
  expect(await startedAfter(20_000)).toEqual([])
  status.indexing = false
  // The codebase does not come back for the save it missed during the build; the graph does.
  expect(await startedAfter(5000)).toEqual(['graph'])

  status.indexed = false
  for (const _ of [1, 2]) {
    save('a.ts')
    expect(await startedAfter(3500)).toEqual([])
  }
  expect(log.filter((line) => line.includes('尚未建立结构索引'))).toHaveLength(1)
})

test('a refresh names what has changed since the last one, unless something may have been missed', async () => {
  const { save, startedAfter, core } = setUp({})
  const refreshAfter = async (...names: string[]) => {
    for (const name of names) save(name)
    await startedAfter(3500)
    return core.changedPaths.splice(0)
  }
  expect(await refreshAfter('a.ts')).toEqual(['all']) // there may have been changes before the watch
  // a.md alone starts no graph refresh, yet it is named once another file starts one.
  expect(await refreshAfter('a.md', 'sub/b.ts', 'a.ts')).toEqual([['a.md', 'sub/b.ts', 'a.ts']])
  core.started = false
  expect(await refreshAfter('a.ts')).toEqual([['a.ts']])
  core.started = true
  // The refused start had already handed over a.ts, so that list can no longer be relied on and
  // the next refresh covers everything.
  expect(await refreshAfter('sub/b.ts')).toEqual(['all'])
  core.watch = {} // the watch had to be opened anew
  expect(await refreshAfter('a.ts')).toEqual(['all'])
  core.watch = null
  // Without a watch nothing vouches for the time between two refreshes, so the second is as wide
  // as the first.
  expect([await refreshAfter('a.ts'), await refreshAfter('a.ts')]).toEqual([['all'], ['all']])
})

test('the watch drops hidden folders, dependencies and binaries', () => {
  const paths = [
    'node_modules/a.js',
    '.idea\\a.xml',
    '.DS_Store',
    'a.PNG',
    '',
    '.eslintrc.js',
    'Makefile',
    'src/build.ts',
  ]
  // A leading dot drops a folder but not .eslintrc.js, and the ending of a.PNG counts whatever its
  // case.
  expect(paths.filter((path) => !isIgnoredRelPath(path))).toEqual(['.eslintrc.js', 'Makefile', 'src/build.ts'])
})
