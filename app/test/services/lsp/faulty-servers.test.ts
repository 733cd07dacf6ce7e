/*
 * Runs the diagnostics service, the client pool and the checker runner against servers and tools
 * that hang, crash, flood or are missing. The text written to a source file tells the faulty
 * server how to behave, so a test moves from one fault to the next by rewriting a.c. check writes
 * that text, drops the cached result and asks the service for its findings. Several tests use real
 * processes, whose pid files in the workspace let them see whether a process has really ended.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { runProcess } from '../../../src/services/lsp/checkers/checker-process.ts'
import { createLspDiagnosticsService } from '../../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { createFrameReader, frameOf } from '../../../src/services/lsp/protocol.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { scriptServer, useLanguageServers } from '../../fixtures/servers/language-servers.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { holdTimeout, waitFor } from '../../fixtures/waiting.ts'

const FAULTY = scriptServer(join(APP_ROOT, 'test/fixtures/servers/faulty-language-server.ts'))

/** C has no checker that would answer in the server's place. */
function startService(clangd: object = FAULTY) {
  const [root, userDataPath] = [tempDir(), tempDir()]
  useLanguageServers(userDataPath, { clangd })
  const log: string[] = []
  const service = createLspDiagnosticsService({
    userDataPath,
    log: (line) => log.push(line),
    logDebug() {},
    onStoreUpdated() {},
  })
  // Registered at once, so the server is ended even when an expectation fails halfway.
  onTestFinished(service.shutdown)
  function check(text: string, timeoutMs?: number) {
    writeFiles(root, { 'a.c': text })
    // Without this the answer could come from the cache and the new text would never reach the
    // server.
    service.invalidateCacheForPath(join(root, 'a.c'))
    return service.getAgentDiagnosticsContext({ root, files: ['a.c'], timeoutMs })
  }
  return { root, userDataPath, service, log, check }
}

/**
 * Polls, because a killed process may take a moment to disappear.
 */
const hasEnded = (pid: number) => waitFor(() => expect(isRunning(pid)).toBe(false))
const FOUND = [{ severity: 'error', line: 3, col: 5, message: '坏了', code: '7', source: '' }]

test('frames are cut by bytes, wherever the chunks end', () => {
  const messages: unknown[] = []
  const read = createFrameReader(({ id, result }) => messages.push([id, result]))
  // '中文' is two characters but six bytes, so a reader that counted characters would lose its place
  // in the second frame. The leading header block names no length and must be passed over.
  const wire = Buffer.from(`X-Other: 1\r\n\r\n${frameOf({ id: 1, result: '中文' })}${frameOf({ id: 2, result: null })}`)
  for (const byte of wire) read(Buffer.of(byte))
  // The same bytes in one chunk have to give both messages again, which also shows that nothing
  // was left over from the first round.
  read(wire)
  const both = [
    [1, '中文'],
    [2, null],
  ]
  expect(messages).toEqual([...both, ...both])
})

// The crash needs no short time-out, since the exit itself ends the wait.
test.for([
  ['hang', 'diagnostics timeout', 500],
  ['late', 'diagnostics timeout', 500],
  ['crash', 'language server exited', undefined],
] as const)(
  'a server that fails (%s) leaves the earlier findings and is never a clean file',
  async ([fault, error, timeoutMs]) => {
    const { root, check } = startService()
    expect((await check('garbage')).items[0]?.diagnostics).toEqual(FOUND)
    const failed = await check(fault, timeoutMs)
    expect(failed.skipped).toEqual([{ file: join(root, 'a.c'), reason: 'check_failed', error }])
    // The file is listed as skipped and still carries what the garbage check found, so a failure
    // cannot be mistaken for a file without errors.
    expect(failed.items[0]?.diagnostics).toEqual(FOUND)
    expect((await check('well again')).skipped).toEqual([])
  },
)

test('a missing server is said to be missing, from the cache too', async () => {
  // With no shell in between, the spawn itself fails with ENOENT; a shell would start and report
  // the missing command in its own way.
  const { root, service, check } = startService({ command: '/no/such/server', shell: false })
  expect((await check('x')).skipped[0]?.error).toMatch(/^language server unavailable: .*ENOENT/)
  // Nothing was invalidated since the last check, so this answer is cached, and it must still say
  // that the file was not checked.
  const [item] = (await service.diagnoseFiles({ root, files: ['a.c'] })).items
  expect(item).toMatchObject({ cached: true, checked: false, error: expect.stringContaining('unavailable') })
})

test('a caller that waits for less than a hung server takes is answered with what is known', async () => {
  const { root, service, check } = startService()
  await check('x')
  writeFiles(root, { 'a.c': 'hang', 'b.c': 'x' })
  // b.c gets its result beforehand, so it can be answered while a.c uses up the 1500 ms.
  await service.diagnoseFiles({ root, files: ['b.c'] })
  const answer = await service.getAgentDiagnosticsContext({
    root,
    files: ['b.c', 'a.c'],
    listedOnly: true,
    waitMs: 1500,
  })
  expect(answer.items.map(({ file }) => file)).toEqual([join(root, 'b.c')])
  expect(answer.skipped).toMatchObject([{ file: join(root, 'a.c'), error: 'diagnostics timeout' }])
})

test('a server that never answered is asked again, but not waited for until it has', async () => {
  // The server starts once a file named ready appears in its working directory. The sh after the
  // script becomes $0, which leaves the real command as "$@", and exec puts the server in the
  // shell's place instead of beneath it.
  const script = `until [ -e ready ]; do sleep 0.05; done; exec "$@"`
  const { root, check, service } = startService({
    command: 'sh',
    args: ['-c', script, 'sh', FAULTY.command, ...FAULTY.args],
    shell: false,
  })
  writeFiles(root, { 'a.c': 'garbage' })
  const ask = (waitMs: number) => service.getAgentDiagnosticsContext({ root, files: ['a.c'], waitMs })
  // The first ask waits its 300 ms in vain. The second allows far more, but a server that has not
  // answered yet is not given that time again.
  for (const waitMs of [300, 2 * WAIT_LIMIT_MS])
    expect((await ask(waitMs)).skipped).toMatchObject([{ error: 'diagnostics timeout' }])
  writeFiles(root, { ready: '' })
  await waitFor(async () => expect((await ask(WAIT_LIMIT_MS)).items[0]?.diagnostics).toEqual(FOUND))
  expect((await check('well again')).skipped).toEqual([])
})

test('a clean file is not checked again until something in the watched workspace changes', async () => {
  const { root, userDataPath, service } = startService()
  // The entry lives for 1 ms and each ask is followed by a 5 ms sleep, so a second answer without
  // a run cannot come from the cache's lifetime; it rests on the watch.
  useLanguageServers(userDataPath, { python: FAULTY }, { cacheTtlMs: 1 })
  writeFiles(root, {
    'a.py': 'clean',
    'node_modules/pyright/index.js': `require('fs').appendFileSync('runs', '+'); console.log('{"diagnostics":[]}')`,
  })
  service.startWorkspaceDiagnosticsWatch(root)
  async function runsAfterAsking() {
    await service.getAgentDiagnosticsContext({ root, files: ['a.py'] })
    await sleep(5) // beyond the cache's own lifetime
    return readFileSync(join(root, 'runs'), 'utf8').length
  }
  expect([await runsAfterAsking(), await runsAfterAsking()]).toEqual([1, 1])
  // The change is to another file, but a.py may depend on it and is checked again.
  service.invalidateCacheForPath(join(root, 'b.py'))
  expect(await runsAfterAsking()).toBe(2)
})

test('a flood ends at the time-out and not in the log; the shutdown ends the server with all it started', async () => {
  // Through a shell the server is a grandchild, so killing just the direct child would leave it
  // running.
  const { root, service, log, check } = startService({ ...FAULTY, shell: true })
  await check('clean') // the server's start is not part of the time
  expect((await check('flood', 2000)).items[0]?.diagnostics).toEqual(FOUND)
  expect(log.length).toBeLessThanOrEqual(400)
  // Awaited here so that the pids are looked at afterwards; the shutdown registered in
  // startService then runs a second time.
  await service.shutdown()
  for (const name of ['server.pid', 'helper.pid']) await hasEnded(await pidIn(join(root, name)))
})

test('no server outlives a program that exits without a shutdown', async () => {
  // Needed for its folders and settings; the server under test belongs to the separate process
  // below.
  const { root, userDataPath } = startService()
  const script = `
    const { createClientPool } = await import(${JSON.stringify(join(APP_ROOT, 'src/services/lsp/client-pool.ts'))})
    const client = createClientPool({ userDataPath: process.argv[1], log() {} }).getClient(process.cwd(), 'clangd')
    await client.syncDocument({ absPath: process.cwd() + '/a.c', languageId: 'c', text: '', timeoutMs: ${WAIT_LIMIT_MS} })
    process.exit()`
  // The sync is awaited in the script, so the server is up before process.exit skips all orderly
  // closing. With -e, argv[1] is the first argument after the script.
  await once(spawn(process.execPath, ['--input-type=module', '-e', script, userDataPath], { cwd: root }), 'exit')
  for (const name of ['server.pid', 'helper.pid']) await hasEnded(await pidIn(join(root, name)))
})

test('a checker that does not end is ended, with its children', async () => {
  const cwd = tempDir()
  // The shell writes down the pid of its background sleep and waits for it, so ending the shell
  // alone would leave the sleep behind.
  const tool = { command: 'sh', args: ['-c', 'sleep 600 & echo $! > child.pid; wait'] }
  const { started, runOut } = holdTimeout(() =>
    runProcess(tool, { cwd, timeoutMs: 1500, signal: new AbortController().signal }),
  )
  // The pid must be read before the time runs out, for afterwards the shell may be gone without
  // having written it.
  const child = await pidIn(join(cwd, 'child.pid'))
  await runOut()
  await expect(started).rejects.toThrow('CLI 诊断超时')
  await hasEnded(child)
})
