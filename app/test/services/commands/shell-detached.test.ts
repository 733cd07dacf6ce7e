/*
 * Tests what is handed to other programs: detached shell jobs, the opener for links and the
 * printer. Jobs run for real and are followed through their handles until their logs show the end.
 * For the opener and the printer, a recording script comes first on the path and shows which
 * arguments arrived. The environment is stubbed per test, so logs and programs come from temporary
 * folders.
 */
import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { openExternalUrl } from '../../../src/services/commands/open-url.ts'
import { printImage } from '../../../src/services/commands/print-image.ts'
import {
  killProcessHandle,
  listProcessHandles,
  readProcessOutput,
} from '../../../src/services/commands/process-handles.ts'
import { parseSimpleCommand, runShellDetached } from '../../../src/services/commands/shell-detached.ts'
import { psSingleQuote } from '../../../src/services/commands/windows-command.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { thingsInTheWay } from '../../fixtures/files/things-in-the-way.ts'
import { isRunning } from '../../fixtures/processes.ts'
import { waitFor } from '../../fixtures/waiting.ts'

// tmpdir() reads TMPDIR on each call, so each test gets a log folder of its own and can't meet the
// files of another.
beforeEach(() => void vi.stubEnv('TMPDIR', tempDir())) // for the logs

/** Puts a program on the path that writes its arguments to a file, one a line. */
function recorder(name: string, tail = ''): () => string {
  const dir = tempDir()
  const program = join(dir, name)
  // `tail` runs after the arguments are saved, so a test can let the program print something or
  // fail and still see what it was given.
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${dir}/args'\n${tail}\n`)
  chmodSync(program, 0o755)
  // The folder goes in front of the current path, so a second recorder of the same name hides the
  // first.
  vi.stubEnv('PATH', dir + delimiter + process.env['PATH'])
  // Reading is put off until the caller asks. It throws if the program never ran, because the file
  // is then missing.
  return () => readFileSync(join(dir, 'args'), 'utf8')
}

// null means that the text needs a shell: a redirection, a variable set in front, or a quote that
// opens inside a word. Backslashes stay as they are, so Windows paths survive, and '' is kept as
// an empty argument.
for (const [command, parsed] of [
  ['python worker.py --port 8000', { exe: 'python', args: ['worker.py', '--port', '8000'] }],
  [`"C:\\Program Files\\app.exe" --a '' "a b"`, { exe: 'C:\\Program Files\\app.exe', args: ['--a', '', 'a b'] }],
  ['echo $HOME', { exe: 'echo', args: ['$HOME'] }],
  ['make all > build.log', null],
  ['PORT=1 serve', null],
  ['serve --name="a b"', null],
  ['', null],
] as const)
  test(`simple command: ${command}`, () => expect(parseSimpleCommand(command)).toEqual(parsed))

test('a job writes to its logs and keeps its exit code', async () => {
  const cwd = tempDir()
  // The first command is simple enough to start directly, while the second needs a shell for its
  // &&, pipe and semicolon. Both have to give the same kind of logs and exit code.
  for (const command of [`sh -c "pwd"`, 'cd . && pwd && echo err >&2 | cat; exit 5']) {
    const start = await runShellDetached(command, { cwd })
    const { pid, handle: id, logPath } = start
    // The code 0 is that of the start. The job's own code is known only after its end, which the
    // handle shows.
    expect(start).toMatchObject({ code: 0, stdout: `已后台启动 PID ${pid}（句柄 ${id}；输出写入 ${logPath}）`, cwd })
    await waitFor(async () => expect(await readProcessOutput({ id })).toMatchObject({ exited: true, stdout: cwd }))
    expect(await readProcessOutput({ id })).toMatchObject({ exitCode: command.endsWith('5') ? 5 : 0 })
  }
})

test('a shell puts in what a job is given as ~, $NAME, * or in quotes', async () => {
  const cwd = tempDir()
  writeFileSync(join(cwd, 'a.txt'), '')
  // Started without a shell, these would print the text as written, since echo itself replaces
  // nothing. The two blanks in the last one must survive: the quotes go, but the value isn't
  // split.
  for (const [command, stdout] of [
    ['echo ~', homedir()],
    ['echo $HOME', process.env['HOME']],
    ['echo *.txt', 'a.txt'],
    ['echo --name="a  b"', '--name=a  b'],
  ] as const) {
    const { handle: id } = await runShellDetached(command, { cwd })
    await waitFor(async () => expect(await readProcessOutput({ id })).toMatchObject({ exited: true, stdout }))
  }
})

test('ending a job ends what its shell started', async () => {
  // The closing `:` gives the outer shell something left to do, so it stays as the parent and
  // doesn't turn into the inner command.
  const { handle: id } = await runShellDetached('cd / && sh -c "echo $$; exec sleep 600"; :')
  const pid = await waitFor(async () => {
    const { stdout } = (await readProcessOutput({ id })) as { stdout: string }
    // Empty text would become the number 0, so it fails here and the wait tries again.
    return Number(stdout || expect.fail('no output yet'))
  })
  expect(await killProcessHandle({ id })).toMatchObject({ killed: [{ killed: true, alive: false }] })
  expect(isRunning(pid)).toBe(false)
})

test.each(thingsInTheWay)('logs stay out of what has the name of their folder: %s', async (_, put) => {
  const dir = join(tmpdir(), 'zolvar-host-proc')
  // The obstacle goes where the logs would normally be, inside this test's own temporary folder,
  // so nothing has to be cleared away.
  const elsewhere = put(dir)
  const { handle: id, logPath } = await runShellDetached('echo mine')
  expect(dirname(logPath!)).toBe(`${dir}-${process.getuid!()}`)
  expect(statSync(dirname(logPath!)).mode & 0o777).toBe(0o700)
  await waitFor(async () => expect(await readProcessOutput({ id })).toMatchObject({ exited: true, stdout: 'mine' }))
  expect(readdirSync(elsewhere)).toEqual([])
})

test('a start that fails leaves no handle', async () => {
  // Finished jobs of earlier tests are still in the table, so the count is compared with the one
  // before and not with zero.
  const before = listProcessHandles({ includeFinished: true }).count
  vi.stubEnv('PATH', tempDir()) // a folder that this user can't read would change the reason
  await expect(runShellDetached('no-such-program')).rejects.toMatchObject({ code: 'ENOENT' })
  await expect(runShellDetached('true', { cwd: '/no/such/dir' })).rejects.toMatchObject({ code: 'CWD_NOT_FOUND' })
  await expect(runShellDetached(' ')).rejects.toThrow('command 为空')
  expect(listProcessHandles({ includeFinished: true }).count).toBe(before)
})

// PowerShell takes the curly ’ for a single quote too, so both kinds are doubled. $x stays,
// because nothing is filled in between single quotes.
test('PowerShell literals', () => expect(psSingleQuote(`it's ’$x`)).toBe(`'it''s ’’$x'`))

test.runIf(process.platform === 'linux')('an address reaches the opener as one argument', async () => {
  const args = recorder('xdg-open')
  const url = `http://127.0.0.1/?a='b'&c="$HOME"%20\`id\`;x`
  expect(await openExternalUrl(` ${url} `)).toEqual({ ok: true, url })
  // One line in the file means one argument: no shell has split the address at & or ; or filled in
  // $HOME. The blanks around it were trimmed before.
  expect(args()).toBe(`${url}\n`)
  recorder('xdg-open', 'echo no browser >&2; exit 3')
  await expect(openExternalUrl(url)).rejects.toMatchObject({ code: 'OPEN_URL_FAILED', message: 'no browser' })
  // The application inherits the opener's streams, and must not depend on this process for them.
  recorder('xdg-open', 'readlink /proc/$$/fd/0 /proc/$$/fd/1 /proc/$$/fd/2 >&2; exit 3')
  // readlink names what descriptors 0 to 2 lead to, and a pipe would appear as `pipe:[…]`. What
  // the opener writes to stderr becomes the error's message, so that is where the names are
  // checked.
  await expect(openExternalUrl(url)).rejects.not.toThrow(/pipe|socket/)
  await expect(openExternalUrl('file:///etc/hosts')).rejects.toThrow('仅支持 http/https 链接')
  await expect(openExternalUrl('not a url')).rejects.toMatchObject({ code: 'INVALID_URL' })
})

test.runIf(process.platform === 'linux')('a picture reaches the printer whatever its name', async () => {
  const file = join(tempDir(), `it's "$HOME" \`id\`.PNG`)
  await expect(printImage(file)).rejects.toMatchObject({ code: 'FILE_NOT_FOUND' })
  writeFileSync(file, '')
  const args = recorder('lp', 'echo no printer >&2; exit 1')
  // A printer that fails doesn't reject: its code and stderr come back as a result. The capital
  // PNG shows that the extension is compared without regard to case.
  expect(await printImage(file)).toMatchObject({ code: 1, stderr: 'no printer' })
  expect(args()).toBe(`${file}\n`)
  // Neither file exists, yet the complaint is about the format, so the extension is checked before
  // the disk.
  await expect(printImage('/missing/a.svg')).rejects.toMatchObject({ code: 'UNSUPPORTED_FORMAT' })
  await expect(printImage('/missing/a')).rejects.toThrow('(无扩展名)')
})
