import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, type TestContext, test } from 'vitest'
import type { SshShellOptions } from '../../../src/services/ssh/ssh-exec.ts'
import { createSshSessionManager, type SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import {
  connectTrusting,
  failureOf,
  type SshServer,
  sshAvailable,
  startSshServer,
} from '../../fixtures/ssh/ssh-server.ts'

const plain = { loginShell: false }

/** Where sshd would have to change the owner of a terminal, only root's can hand one out. */
async function openShell({ skip }: TestContext, manager: SshSessionManager, options?: SshShellOptions) {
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
    // A missing folder ends all of the command: its later parts would work in the home directory.
    for (const options of [{}, plain, { bashScript: true }]) {
      const { code, stdout } = await ssh.exec('true; echo ran\necho ran', '/no/such/folder', 0, options)
      expect({ failed: code > 0, stdout }, JSON.stringify(options)).toEqual({ failed: true, stdout: '' })
    }
  })

  test('commands run one after another, and a failing one holds up nobody', async () => {
    const file = join(tempDir(), 'order')
    const results = await Promise.all([
      ssh.exec(`sleep 0.1; echo one >> ${file}`, null, 0, plain),
      failureOf(ssh.exec(`echo two >> ${file}; kill -9 $$`, null, 0, plain)),
      failureOf(ssh.exec('exec sleep 60', null, 1, plain)), // a second at least
      ssh.exec(`echo three >> ${file}; cat ${file}`, null, 0, plain),
    ])
    expect(results).toMatchObject([
      { code: 0 },
      { code: 'SSH_EXEC_UNKNOWN_STATUS', retryable: false },
      { code: 'SSH_EXEC_TIMEOUT', message: '远程命令超时（1000ms）' },
      { stdout: 'one\ntwo\nthree\n' },
    ])
  })

  test('a command that leaves something in the background has ended when it exits', async () => {
    const result = await ssh.exec('sleep 600 & echo $!', null, 0, plain)
    expect(result).toMatchObject({ code: 0, settledBy: 'exit' })
    expect(log.at(-1)).toContain('已按 exit-status 收尾')
    process.kill(Number(result.stdout), 'SIGKILL') // it went on
  })

  test('of a long output the end stays', async () => {
    const { stdout, truncated, droppedChars } = await ssh.exec('seq 200000; echo 完', null, 0, plain)
    expect(stdout).toHaveLength(512 * 1024)
    expect(stdout.endsWith('200000\n完\n')).toBe(true)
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
    await expect.poll(() => small.log()).toContain('no more sessions')
    shell.kill()
    expect((await result).stdout).toBe('room\n')
    await manager.disconnect()
  })
})
