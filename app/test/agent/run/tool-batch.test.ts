/*
 * Checks how a batch of tool calls is cut into steps, and what its caller hears of them. The run
 * helper hands executeDelegateBatch an executor that notes which calls were open at the same
 * moment, and a phase listener that keeps each report. From these the tests read the overlap, the
 * order of the rows and the effect of a throw. The last test calls the batch directly, because it
 * needs a stop signal.
 */
import { expect, test } from 'vitest'
import type { LoopPhaseListener } from '../../../src/agent/run/loop-runner.ts'
import { executeDelegateBatch, type ToolExecutor } from '../../../src/agent/run/tool-batch.ts'
import type { LoopDelegate } from '../../../src/foundation/core-client/core-protocol.ts'

const call = (id: string, name: string, path?: string): LoopDelegate => ({
  id,
  name,
  arguments: path ? { filePath: path } : {},
})
const tick = () => new Promise((resolve) => setImmediate(resolve))

/** Runs a batch whose calls take one tick each; `steps` shows which of them overlapped. */
async function run(delegates: LoopDelegate[], execute: ToolExecutor = () => ({ ok: true })) {
  const steps: string[] = []
  const phases: [phase: string, data: object][] = []
  const onPhase: LoopPhaseListener = (phase, data) => void phases.push([phase, data])
  let open: string[] = []
  // The executor is given a name and arguments but no id, so the id is looked up by both together.
  let ids = delegates.map(({ id, name, arguments: args }) => ({ id, key: name + JSON.stringify(args) }))
  const rows = await executeDelegateBatch(
    delegates,
    async (name, args) => {
      const { id } = ids.find(({ key }) => key === name + JSON.stringify(args))!
      // An id is taken out once it is used, so two calls with equal name and arguments still get
      // one id each.
      ids = ids.filter((known) => known.id !== id)
      open.push(id)
      await tick()
      // The first call to wake writes down all that are open and empties the list. Those that
      // overlapped it then find the list empty and add nothing, so one group makes one step.
      if (open.length) steps.push(open.join('+'))
      open = []
      return execute(name, args)
    },
    onPhase,
    'run',
  )
  return { rows, steps, phases }
}

test('the order of the model holds: reads that stand together overlap, and so do writes to different files', async () => {
  const { rows, steps, phases } = await run([
    call('edit1', 'fs_edit', 'src/A.ts'),
    call('read1', 'grep'),
    call('read2', 'mcp_server_tool'),
    call('edit2', 'fs_edit', 'SRC\\a.ts'),
    call('write', 'fs_write_file', './src/b.ts'),
    call('nowhere', 'fs_write_file'),
    call('edit3', 'fs_edit', 'src/a.ts'),
    call('shell', 'host_exec'),
    call('read3', 'glob'),
  ])
  // SRC\a.ts and src/a.ts count as one file, so edit3 waits for edit2, while write and nowhere,
  // which has no path, go along with edit2.
  expect(steps).toEqual(['edit1', 'read1+read2', 'edit2+write+nowhere', 'edit3', 'shell', 'read3'])
  expect(rows.map(({ id }) => id)).toEqual([
    'edit1',
    'read1',
    'read2',
    'edit2',
    'write',
    'nowhere',
    'edit3',
    'shell',
    'read3',
  ])
  // In the second file group four calls make three files: edit2 and edit3 share one, write has its
  // own, and nowhere counts as one without a path. The shell call announces no group.
  expect(phases.filter(([phase]) => phase !== 'delegate_result')).toEqual([
    ['delegate_file_parallel', { runId: 'run', files: 1, count: 1, names: ['fs_edit'] }],
    ['delegate_parallel', { runId: 'run', count: 2, names: ['grep', 'mcp_server_tool'] }],
    [
      'delegate_file_parallel',
      { runId: 'run', files: 3, count: 4, names: ['fs_edit', 'fs_write_file', 'fs_write_file', 'fs_edit'] },
    ],
    ['delegate_parallel', { runId: 'run', count: 1, names: ['glob'] }],
  ])
  expect((await run([])).phases).toEqual([])
})

test('a look at a page or through a camera comes after what was done to it before', async () => {
  const { steps } = await run([
    call('tab', 'browser_tabs'),
    call('page', 'browser_snapshot'),
    call('close', 'browser_close'),
    call('search', 'grep'),
    call('phone', 'camera_look'),
    call('turn', 'desktop_camera_ptz'),
    call('photo', 'desktop_camera_look'),
  ])
  // A camera look may overlap a search, but the turn of the camera runs alone and the photo waits
  // for it. Two looks at the page, with nothing done between them, overlap.
  expect(steps).toEqual(['tab', 'page', 'close', 'search+phone', 'turn', 'photo'])
  expect((await run([call('page', 'browser_snapshot'), call('log', 'browser_console')])).steps).toEqual(['page+log'])
})

test('a call that throws costs only its own result', async () => {
  const { rows, phases } = await run([call('a', 'grep'), call('b', 'glob')], (name) => {
    if (name === 'grep') throw new Error('坏了')
    return { ok: false, error: 'ordinary' }
  })
  expect(rows).toEqual([
    { id: 'a', result: {}, error: '坏了' },
    { id: 'b', result: { ok: false, error: 'ordinary' } },
  ])
  expect(phases[1]).toEqual(['delegate_result', { runId: 'run', id: 'a', name: 'grep', arguments: {}, error: '坏了' }])
})

// The tick of grep ends first, so its result is reported before glob stops the batch. The result
// of glob is then dropped, and host_exec is not started.
test('a stop fails the batch at once, reports nothing more and starts nothing more', async () => {
  const stop = new AbortController()
  const started: string[] = []
  const phases: string[] = []
  const execute = async (name: string) => {
    started.push(name)
    await tick()
    if (name === 'glob') stop.abort()
    return name
  }
  const calls = [call('a', 'grep'), call('b', 'glob'), call('c', 'host_exec')]
  const onPhase: LoopPhaseListener = (...[phase]) => void phases.push(phase)
  const batch = executeDelegateBatch(calls, execute, onPhase, 'run', stop.signal)
  await expect(batch).rejects.toMatchObject({ name: 'AbortError', message: '已停止' })
  // One more tick gives a late start or report the time to show up before the lists are compared.
  await tick()
  expect(started).toEqual(['grep', 'glob'])
  expect(phases).toEqual(['delegate_parallel', 'delegate_result'])
})
