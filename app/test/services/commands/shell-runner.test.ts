/*
 * Tests the runner for commands that somebody waits for: how a result is put together, and what
 * ends a run early. A run settles by the command's exit, a time-out, an abort signal or a stop of
 * its session, and processes left behind must neither delay nor spoil the result. Where a time-out
 * matters, the tests hold it back, wait until the command has written its pid to a file, and only
 * then let the time run out. The last test feeds the settlement with bare event emitters and needs
 * no process.
 */
import { EventEmitter } from 'node:events'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  isPidAlive,
  killActiveShellChildren,
  killProcessHandle,
} from '../../../src/services/commands/process-handles.ts'
import {
  attachExecSettlement,
  clampExecTimeoutMs,
  type FinishedCommand,
  runShell,
} from '../../../src/services/commands/shell-runner.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { holdTimeout, waitFor, waitUntil } from '../../fixtures/waiting.ts'

/**
 * A killed process can stay visible for a moment, so this polls instead of looking once.
 */
const isGone = (pid: number) => waitFor(() => expect(isRunning(pid)).toBe(false))

test('time-outs are clamped', () => {
  // 0 and 'abc' count as no value and give the default of 90 seconds. -5 is a number, so it is
  // raised to the minimum of one second like 999.
  expect([undefined, 0, 'abc', -5, 999, '5000', 999_999].map(clampExecTimeoutMs)).toEqual([
    90_000, 90_000, 90_000, 1000, 1000, 5000, 600_000,
  ])
})

test('a finished command gives its code, output and folder', async () => {
  const cwd = tempDir()
  // The command opens its streams by path. Linux allows that for a pipe but not for a socket, so
  // the kind of stream it is given matters.
  expect(await runShell('pwd >/dev/stdout; echo 错误 >/dev/stderr; exit 3', { cwd })).toEqual({
    code: 3,
    stdout: cwd,
    stderr: '错误',
    cwd,
    truncated: false,
  })
  // Blank lines at both ends go, but the indentation of the first line stays, so a plain trim
  // would be wrong here.
  expect(await runShell(String.raw`printf '\n\n  one\n two\n\n'`)).toMatchObject({ stdout: '  one\n two' })
  expect(await runShell(String.raw`printf '\033[1;31mred\033[0m'`)).toMatchObject({ stdout: 'red' })
  // A shell killed by a signal has no exit code, and -1 takes its place.
  expect(await runShell('kill -9 $$')).toMatchObject({ code: -1 })
  // Braces, [[ ]] and &> need bash. A plain sh would read &> as a background start followed by an
  // empty redirection, and `$?` would then be 0 instead of 4.
  const forBash = 'mkdir {a,b} && ls -d a b && [[ -d a && 1 < 2 ]] && (sleep 0.1; exit 4) &> log; echo $?'
  expect(await runShell(forBash, { cwd: tempDir() })).toMatchObject({ stdout: 'a\nb\n4' })
  writeFileSync(join(cwd, 'a.txt'), 'needle')
  // cat has to come to its end at once, and rg has to search the folder and not wait for text on
  // its input.
  expect(await runShell('cat; rg needle', { cwd }), 'nobody types').toMatchObject({ stdout: 'a.txt:needle' })
  await expect(runShell('true', { cwd: join(cwd, 'missing') })).rejects.toMatchObject({ code: 'CWD_NOT_FOUND' })
})

test('only the newest output is kept', async () => {
  const kept = 512 * 1024
  // stdout is 5000 + (kept − 96) characters, 4904 more than are kept, so 96 of the a's remain in
  // front of the z's. stderr is 4 over, and both losses are added up.
  const script = `process.stdout.write('a'.repeat(5000) + 'z'.repeat(${kept - 96})); process.stderr.write('b'.repeat(${kept + 4}))`
  const options = { keepWholeOutput: true }
  const { stdout, ...result } = await runShell(`'${process.execPath}' -e "${script}"`, options)
  expect(result).toMatchObject({ truncated: true, droppedChars: 4904 + 4 })
  // Comparing first and checking the boolean keeps half a million characters out of the failure
  // message.
  expect(stdout === 'a'.repeat(96) + 'z'.repeat(kept - 96)).toBe(true)
  const { outputPath } = result as FinishedCommand
  expect(readFileSync(outputPath!, 'utf8').length, 'a file has it all').toBe(kept + 4904 + kept + 4)
  // The file outlives the run, so whoever asked for it has to remove it.
  rmSync(outputPath!)
})

test('a command is finished although its background process holds the pipes', async () => {
  // The sleep inherits stdout and would keep the pipe open for ten minutes, so the result has to
  // follow from the shell's exit and not from the closing of its streams.
  const result = await runShell('sleep 600 & echo $!')
  expect(result).toMatchObject({ code: 0, behindStillHoldingStdio: true })
  expect(isRunning(Number(result.stdout))).toBe(true)
  process.kill(Number(result.stdout))
})

test('what a finished command left behind may write on past the time-out', async () => {
  const file = join(tempDir(), 'pid')
  const { started, runOut } = holdTimeout(() =>
    runShell(`(while :; do echo x; sleep 0.1; done) & echo $!; echo $$ > ${file}; exit 4`),
  )
  const shell = await pidIn(file)
  // The time may run out only after the shell itself is gone. Otherwise this would be an ordinary
  // time-out.
  await waitUntil(() => !isPidAlive(shell))
  await runOut()
  const result = await started
  expect(result).toMatchObject({ code: 4, behindStillHoldingStdio: true })
  // The loop's x lines contain no digits, so the first number in the output is the pid that `echo
  // $!` printed.
  process.kill(Number(result.stdout.match(/\d+/)![0]))
})

test('a time-out ends the whole tree, also what ignores the signal', async () => {
  const file = join(tempDir(), 'pid')
  // A signal that a shell ignores stays ignored in the processes it starts, so TERM doesn't end
  // the inner sh or its sleep either. The `:` after the sleep keeps that sh alive as a process of
  // its own, whose pid is in the file.
  const command = `echo begun; (trap '' TERM; echo $$ >/dev/null; sh -c 'echo $$ > ${file}; sleep 600; :'); :`
  const { started, runOut } = holdTimeout(() => runShell(command, { timeoutMs: 1000 }))
  const pid = await pidIn(file)
  await runOut()
  await expect(started).rejects.toMatchObject({
    code: 'SHELL_TIMEOUT',
    message: '命令超时（1000ms，进程已终止）\n--- 终止前输出（尾部）---\nbegun',
    retryable: false,
    stdoutTail: 'begun',
  })
  await isGone(pid)
})

test('the run that is stopped ends its command at once', async () => {
  const file = join(tempDir(), 'pid')
  const stop = new AbortController()
  const run = runShell(`sh -c 'echo $$ > ${file}; sleep 600; :'; :`, { signal: stop.signal })
  const pid = await pidIn(file)
  stop.abort()
  await expect(run).rejects.toMatchObject({ name: 'AbortError', code: 'SHELL_ABORTED', message: '已停止' })
  await isGone(pid)
  // A signal that was aborted before the call gives the same error name but no code, so the name
  // is what both cases share.
  const late = await runShell('true', { signal: stop.signal }).catch((error) => error)
  expect([late.name, late.code]).toEqual(['AbortError', undefined])
})

test('a stop of the agent reaches the commands of its session only', async () => {
  const mine = runShell('sleep 600', { sessionId: 'mine' })
  const file = join(tempDir(), 'ended')
  // This command ends only when the file exists, and that is written after the other one was
  // stopped. Its 'done' therefore proves that it lived through the stop.
  const other = runShell(`until [ -e ${file} ]; do sleep 0.05; done; echo done`, { sessionId: 'other' })
  void killActiveShellChildren({ sessionId: 'mine' })
  await expect(mine).rejects.toMatchObject({ code: 'SHELL_ABORTED' })
  writeFileSync(file, '')
  expect(await other).toMatchObject({ code: 0, stdout: 'done' })
})

test('a tracked command goes on in the background when its window ends', async () => {
  const file = join(tempDir(), 'pid')
  const options = { timeoutMs: 1000, keepOnTimeout: true, trackProcess: true }
  const { started, runOut } = holdTimeout(() => runShell(`echo one; echo $$ > ${file}; sleep 600`, options))
  await pidIn(file)
  await runOut()
  const result = await started
  // The promise resolves instead of rejecting: there is no exit code yet, just the output so far
  // and a handle. The process is the same one, and the test has to end it through that handle.
  expect(result).toMatchObject({ code: null, stdout: 'one', timedOut: true, stillRunning: true, waitedMs: 1000 })
  const { handle, pid } = result as { handle: string; pid: number }
  expect(isPidAlive(pid)).toBe(true)
  expect(await killProcessHandle({ id: handle })).toEqual({
    ok: true,
    killed: [{ id: handle, pid, killed: true, alive: false }],
  })
})

test('settlement: collected output is whole, an error after the exit changes nothing', async () => {
  const [out, life] = [new EventEmitter(), new EventEmitter()]
  const settlement = attachExecSettlement({ out, life }, { accumulate: true, maxChars: 1024 })
  // 1023 + 6 bytes, cut at 1024, splits the first Chinese character after one of its three bytes,
  // so the decoder has to keep that byte for the next chunk. In characters it is 1025 against a
  // limit of 1024, so one x is dropped.
  const text = Buffer.from('x'.repeat(1023) + '中文')
  out.emit('data', text.subarray(0, 1024))
  life.emit('exit', 7)
  // An emitter throws on an 'error' that nobody listens to, so the settlement must keep its
  // listener after the exit as well.
  life.emit('error', new Error('late'))
  // This pause has to be shorter than the quiet time, or the promise would settle without the
  // second chunk.
  await sleep(40)
  out.emit('data', text.subarray(1024)) // in flight after the exit: the quiet time begins again
  expect(await settlement).toEqual({
    code: 7,
    settledBy: 'exit',
    stdout: 'x'.repeat(1022) + '中文',
    stderr: '',
    truncated: true,
    droppedChars: 1,
  })

  const broken = new EventEmitter()
  const failed = attachExecSettlement({ life: broken })
  // With no exit before it, the same event does reject.
  broken.emit('error', new Error('channel'))
  await expect(failed).rejects.toThrow('channel')
})
