/*
 * Tests the table of process handles with real children: `sleep` where something has to stay
 * alive, `sh -c exit` where it has to be over. A handle goes into the table, and its id, pid or
 * session then decides who may list, read or kill it. The table belongs to the module and is
 * shared by the tests, so they tell their entries apart by session names and ids.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { clampNumber } from '../../../src/foundation/base/clamp.ts'
import {
  killProcessHandle,
  listProcessHandles,
  type ProcessHandleInfo,
  pickOutputWindow,
  readProcessOutput,
  registerProcessHandle,
  resolveSpawnCwd,
  tailOf,
  takeSettledReports,
  terminateTree,
} from '../../../src/services/commands/process-handles.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * Detached makes the child the leader of its own process group, so a signal to that group can't
 * reach the test runner. The SIGKILL at the end of the test also covers a test that fails before
 * it ends the child itself.
 */
function sleeper(seconds = 30) {
  const child = spawn('sleep', [String(seconds)], { detached: true, stdio: 'ignore' })
  onTestFinished(() => void child.kill('SIGKILL'))
  return child
}

/** A job that has ended, with its output in files. */
async function endedJob(info: ProcessHandleInfo & { code?: number; out?: string } = {}) {
  const child = spawn('sh', ['-c', `exit ${info.code ?? 0}`], { stdio: 'ignore' })
  const logPath = join(tempDir(), 'out.log')
  writeFileSync(logPath, info.out ?? '')
  // The spread comes last so that a test can override the defaults, for example awaitReport or
  // even the pid of the real child.
  const entry = registerProcessHandle({ awaitReport: true, detached: true, child, logPath, ...info })
  // Nothing is awaited between the spawn and this line, so the exit can't have been emitted before
  // anybody listens.
  await once(child, 'exit')
  return entry
}

test('numbers from the model are clamped', () => {
  // null gives the minimum, as a 0 would, whereas undefined and 'x' give the default of 32768. 10
  // is raised, 1e7 is cut, and digits in a string count as a number.
  expect([10, 1e7, null, undefined, 'x', '2048'].map((value) => clampNumber(value, 1024, 262_144, 32_768))).toEqual([
    1024, 262_144, 1024, 32_768, 32_768, 2048,
  ])
})

test('output windows read on from an offset or show the end', () => {
  // The only z is the last of 100,000 characters, so the last character of a part shows whether it
  // reaches the end.
  const text = 'a'.repeat(99_999) + 'z'
  const summary = (options: object) => {
    const { text: part, next, more } = pickOutputWindow(text, options)
    return [part.length, part.at(-1), next, more]
  }
  // Without an offset the part is the tail, and `more` stands for the text left out before it.
  // With an offset it stands for what follows: 0 + 1024 leaves more, 99,000 + 1000 is the end.
  expect(summary({})).toEqual([32_768, 'z', 100_000, true])
  expect(summary({ offset: 0, tailBytes: 1024 })).toEqual([1024, 'a', 1024, true])
  expect(summary({ offset: 99_000, tailBytes: 1024 })).toEqual([1000, 'z', 100_000, false])
  expect(summary({ offset: 100_000 })).toEqual([0, undefined, 100_000, false])
  expect(tailOf('abcdef', 2)).toBe('…(前 4 字符已省略)\nef')
})

test('a session sees, reads and ends its own processes and those of none', async () => {
  const mine = registerProcessHandle({ command: 'x'.repeat(600), sessionId: 'mine', child: sleeper() })
  const shared = registerProcessHandle({ child: sleeper() })
  const other = registerProcessHandle({ sessionId: 'other', child: sleeper() })
  // A handle without a session shows up in the list of every session, so a live one left over from
  // another test would break this exact comparison.
  const { processes } = listProcessHandles({ sessionId: 'mine' })
  expect(processes.map(({ id }) => id).sort()).toEqual([mine.id, shared.id].sort())
  expect(processes.find(({ id }) => id === mine.id)).toMatchObject({
    alive: true,
    exitCode: null,
    hasOutput: false,
    command: 'x'.repeat(500),
  })

  // A foreign id is answered with a mismatch, a foreign pid as if it were unknown. The parent of
  // the runner is alive, yet its pid isn't in the table, so it can't be ended this way either.
  const foreign = { id: other.id, sessionId: 'mine' }
  expect(await readProcessOutput(foreign)).toMatchObject({ ok: false, errorCode: 'PROC_SESSION_MISMATCH' })
  expect(await killProcessHandle(foreign)).toMatchObject({ ok: false, errorCode: 'PROC_SESSION_MISMATCH' })
  expect(await killProcessHandle({ pid: other.pid, sessionId: 'mine' })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
  expect(await killProcessHandle({ pid: process.ppid })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
  expect(await killProcessHandle({})).toMatchObject({ errorCode: 'PROC_ID_REQUIRED' })
  expect(other.child?.signalCode).toBeNull()

  expect(await killProcessHandle({ id: mine.id, sessionId: 'mine' })).toEqual({
    ok: true,
    killed: [{ id: mine.id, pid: mine.pid, killed: true, alive: false }],
  })
  // A successful kill takes the entry out of the table, so the handle can't be read afterwards.
  expect(await readProcessOutput({ id: mine.id })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
})

test('an ended process is not signalled: its number may be that of a stranger by now', async () => {
  const stranger = sleeper()
  // The entry has a child that has exited but carries the pid of a live sleeper, which is the
  // state after the system has given the number to a new process.
  const ended = await endedJob({ pid: stranger.pid })
  const gone = { killed: false, alive: false, reason: '进程已结束' }
  expect(await terminateTree(stranger.pid, ended)).toEqual(gone)
  expect(await killProcessHandle({ id: ended.id })).toMatchObject({ killed: [gone] })
  expect(stranger.signalCode).toBeNull()
})

test('a read waits for new output or the end', async () => {
  const logPath = join(tempDir(), 'out.log')
  writeFileSync(logPath, '')
  const { id } = registerProcessHandle({ child: sleeper(), logPath })
  // The output comes after the read has begun, so the read can't just return what it finds at the
  // start.
  setTimeout(() => appendFileSync(logPath, '新输出\n'), 100)
  const read = await readProcessOutput({ id, waitMs: 20_000 })
  expect(read).toMatchObject({
    ok: true,
    alive: true,
    stdout: '新输出',
    hint: '进程仍在运行，上面是到目前为止的输出。',
  })
  expect((read as { waitedMs: number }).waitedMs).toBeLessThan(20_000) // it ends with the output, not with the time

  const ended = await endedJob({ code: 3, out: 'last words' })
  // The job is over before the read begins, so the long wait must not be used up here.
  const end = await readProcessOutput({ id: ended.id, waitMs: 20_000 })
  expect(end).toMatchObject({ alive: false, exited: true, exitCode: 3, stdout: 'last words' })
})

test('the end of a background job is reported once, to its own session', async () => {
  const jobs = []
  for (let n = 0; n < 5; n++) jobs.push(await endedJob({ sessionId: 'reports', code: n, out: `job ${n}` }))
  await endedJob({ out: 'of no session' })
  await endedJob({ sessionId: 'reports', awaitReport: false }) // its caller got the exit code
  // This job still runs, so it has no end to report and must be missing from both takes.
  registerProcessHandle({ sessionId: 'reports', child: sleeper(), awaitReport: true })
  await readProcessOutput({ id: jobs[1]!.id }) // the model has seen this end itself

  // Job 1 is left out because it was read. Of the four others the limit of 3 takes 0, 2 and 3, and
  // job 4 has to stay for the next take instead of being lost.
  const take = (limit?: number) => takeSettledReports({ sessionId: 'reports', limit }).jobs
  expect(take(3).map(({ stdout, exitCode }) => [stdout, exitCode])).toEqual([
    ['job 0', 0],
    ['job 2', 2],
    ['job 3', 3],
  ])
  expect(take().map(({ id }) => id)).toEqual([jobs[4]!.id])
  expect(take()).toEqual([])
})

test('the table keeps the newest 200', async () => {
  // The pid is that of the running test process, so being alive doesn't save the oldest entry once
  // 200 newer ones have come.
  const first = registerProcessHandle({ pid: process.pid })
  for (let n = 0; n < 200; n++) registerProcessHandle({})
  expect(await readProcessOutput({ id: first.id })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
})

test('a handle of an earlier run means no process of this one', async () => {
  const earlier = registerProcessHandle({ command: 'serve' })
  // A fresh import has an empty table, as after a restart, and the clock is put a minute ahead.
  // The new ids must be higher than the old ones, or a handle remembered from before could hit an
  // unrelated process.
  vi.resetModules()
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  const restarted = await import('../../../src/services/commands/process-handles.ts')
  const later = restarted.registerProcessHandle({ command: 'ls' })
  const numberOf = ({ id }: { id: string }) => Number(id.replace('hostproc-', ''))
  expect(numberOf(later)).toBeGreaterThan(numberOf(earlier))
  const unknown = { errorCode: 'PROC_NOT_FOUND', hint: expect.stringContaining('可能仍在运行') }
  expect(await restarted.killProcessHandle({ id: earlier.id })).toMatchObject(unknown)
})

test('a working directory exists or is refused', () => {
  const file = join(tempDir(), 'file')
  writeFileSync(file, '')
  // Blank text counts as no folder given and means the home directory. A path that exists but is a
  // file is refused like a missing one.
  expect(resolveSpawnCwd('  ')).toBe(homedir())
  expect(() => resolveSpawnCwd(file)).toThrow(expect.objectContaining({ code: 'CWD_NOT_FOUND', cwd: file }))
})
