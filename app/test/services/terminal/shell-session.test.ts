/*
 * Starts real shells through `createTerminalSession` and judges them by their output, exit code
 * and process ids. `openShell` gathers the output into one string, which `shows` polls until a
 * text turns up, while `ended` resolves with the exit code. A hook kills the shell when the test
 * ends.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isPidAlive } from '../../../src/services/commands/process-handles.ts'
import { createTerminalSession, type TerminalHandle } from '../../../src/services/terminal/shell-session.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

function openShell(cwd: string, shell = '/bin/bash') {
  // The session is given no shell and takes it from the environment, so this has to come before it
  // is created.
  vi.stubEnv('SHELL', shell)
  tempHome() // no start files of this user
  let output = ''
  let handle: TerminalHandle | undefined
  const ended = new Promise<number | null>((resolve) => {
    handle = createTerminalSession({
      cwd,
      onData: (text) => {
        // Output must not arrive before `createTerminalSession` has returned its handle.
        expect(handle).toBeDefined()
        output += text
      },
      onExit: resolve,
    })
  })
  onTestFinished(() => handle?.kill())
  const shows = (text: string) => waitFor(() => expect(output).toContain(text))
  return { handle: handle!, ended, shows, getOutput: () => output }
}

test.for(['/bin/bash', '/usr/bin/fish'])('%s takes input, shows both streams and reports its code', async (shell) => {
  const cwd = tempDir()
  const { handle, ended, shows, getOutput } = openShell(cwd, shell)
  expect(handle).toMatchObject({ shell, cwd })
  // The two `printf` calls write the three UTF-8 bytes of 中 with a pause between them, so an
  // incomplete character has to be kept until its rest arrives.
  handle.write("pwd; printf '\\344\\270'; sleep 0.1; printf '\\255\\n'; echo 错误 >/dev/stderr\n")
  await shows(cwd)
  await shows('中')
  await shows('错误')
  expect(getOutput()).not.toContain('job control')
  handle.write('exit 7\n')
  expect(await ended).toBe(7)
  // Writing to a shell that has ended must not throw.
  handle.write('nobody listens\n')
})

test('a missing folder is replaced, and the user is told first', async () => {
  const { handle, shows, getOutput } = openShell(join(tempDir(), 'missing'))
  await shows('工作目录')
  expect(getOutput()).toMatch(`[工作目录不可用，已改用] ${homedir()}\r\n`)
  expect(handle.cwd).toBe(homedir())
})

test('killing ends the shell, which ignores a polite request, and what runs in it', async () => {
  const { handle, ended, shows, getOutput } = openShell(tempDir())
  handle.write('echo "<ready>"\n')
  await shows('<ready>')
  expect(handle.isBusy?.()).toBe(false)
  // `exec` keeps the process id, so the number printed is that of `sleep`. The pattern below asks
  // for digits and can't match the command's own `<$$>`.
  handle.write('sh -c \'echo "<$$>"; exec sleep 600\'\n')
  const pid = await waitFor(() => Number(/<(\d+)>/.exec(getOutput())?.[1] ?? expect.fail('not started')))
  expect(handle.isBusy?.()).toBe(true)
  handle.kill()
  await ended
  expect(isPidAlive(handle.pid)).toBe(false)
  await waitFor(() => expect(isPidAlive(pid)).toBe(false))
})

test('a shell that does not exist', () => {
  vi.stubEnv('SHELL', '/no/shell')
  const open = () => createTerminalSession({ onData() {}, onExit() {} })
  expect(open).toThrow(expect.objectContaining({ code: 'ENOENT', message: 'Shell 不存在: /no/shell' }))
})
