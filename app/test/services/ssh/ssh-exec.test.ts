/*
 * Runs commands, scripts and shells on SSH servers started by the fixtures and checks output, exit
 * codes and what is left running. The tests in the `describe` block share one server, one session
 * and one `log`, set up in `beforeAll`; those that need a special server, login shell or login
 * file start their own. Files and process numbers are checked directly from the test, which works
 * because the server runs on the same machine.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, type TestContext, test } from 'vitest'
import type { SshShellOptions } from '../../../src/services/ssh/ssh-exec.ts'
import { createSshSessionManager, type SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { isRunning } from '../../fixtures/processes.ts'
import {
  connectTrusting,
  failureOf,
  LOGIN_SHELLS,
  type SshServer,
  sshAvailable,
  startSshServer,
  testSsh,
} from '../../fixtures/ssh/ssh-server.ts'
import { waitUntil } from '../../fixtures/waiting.ts'

const plain = { loginFiles: false }

/** Of those whose numbers the file holds. */
const processesAlive = (file: string) => (readFileSync(file, 'utf8').match(/\d+/g) ?? []).map(Number).filter(isRunning)

/** Where sshd would have to change the owner of a terminal, only root's can hand one out. */
async function openShell({ skip }: TestContext, manager: SshSessionManager, options?: SshShellOptions) {
  // Only the lack of a terminal, and only for a user other than root, skips the test; another
  // error is thrown on.
  try {
    return await manager.openShell(options)
  } catch (error) {
    if (process.getuid?.() === 0 || !/pseudo-terminal/.test((error as Error).message)) throw error
    console.warn('Skipped: the sshd of this user has no pseudo-terminals')
    return skip()
  }
}

describe.skipIf(!sshAvailable)('commands on an SSH host', () => {
  let server: SshServer
  let ssh: SshSessionManager
  const log: string[] = []

  beforeAll(async () => {
    server = await startSshServer()
    ssh = createSshSessionManager({ log: (line) => log.push(line) })
    await connectTrusting(ssh.connect, server.login)
  })
  afterAll(async () => {
    await ssh.disconnect()
    await server[Symbol.asyncDispose]()
  })

  test('text reaches the shell of the host as it was written', async () => {
    // The name would create `owned`, or break the path, if a layer on the way evaluated it instead
    // of passing it on.
    const folder = join(tempDir(), `it's $(touch owned) "a" folder`)
    mkdirSync(folder)
    const { stdout } = await ssh.exec(`pwd; echo 'single' "double $HOME" \\$x`, folder)
    expect(stdout).toBe(`${folder}\nsingle double ${server.home} $x\n`)

    const script = `cat <<'END'\nit's "quoted" 'twice' $HOME\nEND\nexit 3`
    expect(await ssh.execScript(script)).toEqual({
      code: 3,
      settledBy: 'close',
      stdout: `it's "quoted" 'twice' $HOME\n`,
      stderr: '',
      truncated: false,
    })
    expect(await ssh.exec('shopt -q login_shell', null, 0)).toMatchObject({ code: 0 })
    // `pkill -f` searches whole command lines. Its 1 means no match, so the text of the command
    // shows in no process's arguments; otherwise it would kill its own shell.
    expect(await ssh.exec('pkill -f a-program-by-name; echo $?', null, 0)).toMatchObject({ code: 0, stdout: '1\n' })
    // A missing folder ends all of the command: its later parts would work in the home directory.
    for (const options of [{}, plain]) {
      const { code, stdout } = await ssh.exec('true; echo ran\necho ran', '/no/such/folder', 0, options)
      expect({ code, stdout }, JSON.stringify(options)).toEqual({ code: 2, stdout: '' })
    }
  })

  test('a long command, one that fails and one that is given up hold up nobody', async () => {
    const file = join(tempDir(), 'order')
    // Runs until the file is written below. The closing `cat` returns only at the end of its
    // input, so the command must not be left with an open stdin.
    const first = ssh.exec(`until [ -e ${file} ]; do sleep 0.02; done; cat`, null, 0)
    const [killed, givenUp, last] = await Promise.all([
      failureOf(ssh.exec('kill -9 $$; sleep 9', null, 0, plain)),
      failureOf(ssh.exec(`sleep 60 & echo $! $$ > ${file}.pid; wait`, null, 1, plain)), // a second at least
      ssh.exec('echo last', null, 0, plain),
    ])
    expect(killed).toMatchObject({ code: 'SSH_EXEC_UNKNOWN_STATUS', retryable: false })
    expect(givenUp).toMatchObject({ code: 'SSH_EXEC_TIMEOUT', message: '远程命令超时（1000ms）' })
    expect(last.stdout).toBe('last\n')
    // Giving up also ends the command on the host: neither the `sleep` nor its shell is left.
    await waitUntil(() => !processesAlive(`${file}.pid`).length)
    writeFileSync(file, '')
    expect(await first).toMatchObject({ code: 0, stdout: '' })
  })

  test('a stop ends all that the command has started, or says that nobody confirmed it', async () => {
    const file = join(tempDir(), 'pids')
    const stop = new AbortController()
    // The subshell ignores TERM, so that signal alone would leave it running. Both numbers must be
    // in the file before the stop, or there might be nothing to end yet.
    const stubborn = `(trap '' TERM; while :; do sleep 0.1; done) & echo $! $$ > ${file}; wait`
    const stopped = failureOf(ssh.exec(stubborn, null, 0, { signal: stop.signal }))
    await waitUntil(() => existsSync(file) && processesAlive(file).length === 2)
    stop.abort()
    expect(await stopped).toMatchObject({ code: 'SHELL_ABORTED', message: '已停止' })
    await waitUntil(() => !processesAlive(file).length)
    // The signal has already fired, so the command must not even start: the file it would remove
    // is still there.
    expect(await failureOf(ssh.exec(`rm ${file}`, null, 0, { signal: stop.signal }))).toMatchObject({
      message: '已停止',
    })
    expect(existsSync(file)).toBe(true)
  })

  test('a command that leaves something in the background has ended when it exits', async () => {
    // The background `sleep` keeps the output open, so waiting for the channel to close would take
    // ten minutes; the exit status settles it instead.
    const result = await ssh.exec('sleep 600 & echo $!', null, 0, plain)
    expect(result).toMatchObject({ code: 0, settledBy: 'exit' })
    expect(log.at(-1)).toContain('已按 exit-status 收尾')
    process.kill(Number(result.stdout), 'SIGKILL') // it went on
  })

  test('of a long output the end stays', async () => {
    const { stdout, truncated, droppedChars } = await ssh.exec('seq 200000; echo 完', null, 0, plain)
    expect(stdout).toHaveLength(512 * 1024)
    expect(stdout.endsWith('200000\n完\n')).toBe(true)
    // `seq` writes 1,288,895 characters and the last line two more. Of these 524,288 stay and
    // 764,609 are dropped; characters count, not bytes, of which 完 alone takes three.
    expect({ truncated, droppedChars }).toEqual({ truncated: true, droppedChars: 1288895 + 2 - 512 * 1024 })
  })

  test('a shell talks both ways', async (context) => {
    const cwd = join(tempDir(), '工作 folder')
    mkdirSync(cwd)
    let screen = ''
    const exit = Promise.withResolvers<number | null>()
    const onData = (text: string) => void (screen += text)
    const shell = await openShell(context, ssh, { cwd, onData, onExit: exit.resolve, cols: 200 })
    expect(shell).toMatchObject({ cwd, shell: 'bash -l', remote: true })
    // The three bytes of 完 are sent in two pieces, so the decoder has to keep the first until the
    // rest is there. `stty size` prints rows before columns: 30 is the default, 200 comes from the
    // options.
    shell.write(`printf '\\345'; sleep 0.05; printf '\\256\\214'; pwd; stty size; exit 4\n`)
    expect(await exit.promise).toBe(4)
    expect(screen).toContain(`完${cwd}`)
    expect(screen).toContain('30 200')
    shell.write('nobody listens')
    shell.kill()
  })

  test('a command that the host has no room for is tried again', async (context) => {
    await using small = await startSshServer({ config: ['MaxSessions 2'] }) // the file channel is one of them
    const manager = createSshSessionManager()
    await connectTrusting(manager.connect, small.login)
    const shell = await openShell(context, manager)
    const result = manager.exec('echo room', null, 0, plain)
    // The shell holds the second place. It is killed only once the server has logged its refusal,
    // so the command must have been tried more than once to succeed.
    await expect.poll(() => small.log()).toContain('no more sessions')
    shell.kill()
    expect((await result).stdout).toBe('room\n')

    const file = join(tempDir(), 'go')
    writeFileSync(file, '')
    // The command takes the only free place and waits for the file, so the write has to use the
    // file channel that is already open; if it needed a new one, both would wait for each other.
    const waiting = manager.exec(`until [ -s ${file} ]; do sleep 0.05; done; echo saved`, null, 0, plain)
    await manager.sftpWriteFile(file, Buffer.from('beside the command'))
    expect((await waiting).stdout).toBe('saved\n')
    await manager.disconnect()
  })
})

testSsh.for(LOGIN_SHELLS)(
  '%s as the login shell passes every command on as it is, and its greetings stay out',
  async (loginShell, context) => {
    await using server = await startSshServer({ loginShell })
    const ssh = createSshSessionManager()
    onTestFinished(() => ssh.disconnect())
    await connectTrusting(ssh.connect, server.login)
    const folder = join(tempDir(), 'it\'s a "文件夹" %s !!')
    mkdirSync(folder)
    // Backslashes, history marks, backticks and quotes are read differently from shell to shell,
    // and 长 repeated 20,000 times makes 60,000 bytes. Writing to stderr also shows that the two
    // streams stay apart.
    const command = `pwd\nprintf '%s|' 'a\\nb' "it's" !! \`echo 完\` '${'长'.repeat(20_000)}' >/dev/stderr; exit 3`
    for (const loginFiles of [true, false])
      expect(await ssh.exec(command, folder, 0, { loginFiles })).toMatchObject({
        code: 3,
        stdout: `${folder}\n`,
        stderr: `a\\nb|it's|!!|完|${'长'.repeat(20_000)}|`,
      })
    expect(await ssh.exec(`echo ${"'a' ".repeat(8000)} | wc -w`)).toMatchObject({ stdout: '8000\n' })
    expect(await ssh.exec('setsid bash -c "echo inner"')).toMatchObject({ stdout: 'inner\n', stderr: '' })
    expect(await ssh.exec('rm -rf build; echo ran', `${folder}/gone`)).toMatchObject({ code: 2, stdout: '' })

    let screen = ''
    const shell = await openShell(context, ssh, { cwd: folder, cols: 300, onData: (text) => void (screen += text) })
    shell.write(`printf '<%s>' "$PWD"\n`)
    // The terminal also echoes the typed line, but there it reads `<%s>`; the folder between
    // brackets comes only from running it.
    await waitUntil(() => screen.includes(`<${folder}>`))
    shell.kill()
  },
)

testSsh('login files that end the shell, or start another one, are passed over', async () => {
  await using server = await startSshServer()
  // `exec cat` replaces the login shell before it can run the command, so the command has to begin
  // some other way, and without the greeting in its output.
  writeFileSync(join(server.home, '.bash_profile'), 'echo Welcome; exec cat\n')
  const ssh = createSshSessionManager()
  onTestFinished(() => ssh.disconnect())
  await connectTrusting(ssh.connect, server.login)
  expect(await ssh.exec('echo ran')).toMatchObject({ code: 0, stdout: 'ran\n' })
  // Now `.bashrc` ends the shell too. Its exit code 0 must not pass for the success of a command
  // that never began.
  writeFileSync(join(server.home, '.bashrc'), 'echo This account is disabled >&2; exit 0\n')
  expect(await failureOf(ssh.exec('echo ran'))).toMatchObject({
    code: 'SSH_EXEC_NOT_BEGUN',
    message: expect.stringContaining('This account is disabled'),
  })
  // The host no longer answers, so the limit has to run out on this side.
  server.freezeConnections()
  expect(await failureOf(ssh.exec('echo ran', null, 1, plain))).toMatchObject({
    code: 'SSH_EXEC_TIMEOUT',
    message: '远程命令超时（1000ms）',
  })
})
