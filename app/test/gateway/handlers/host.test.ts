import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { clearRunAbortController, ensureRunAbortController } from '../../../src/foundation/core-client/run-cancel.ts'
import { zolvarDefaultWorkspaceDir } from '../../../src/foundation/home/agent-home.ts'
import type { ExecParams, ExecResult } from '../../../src/gateway/handlers/host.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../../src/gateway/methods.ts'
import type { HostPermissions } from '../../../src/gateway/sandbox/host-permissions.ts'
import type { GatewaySshPool } from '../../../src/gateway/ssh/workspace-ssh.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { losableHost } from '../../fixtures/ssh/losable-host.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { waitFor } from '../../fixtures/waiting.ts'

/** Session "here" works in a folder, session "there" in the same folder as one of an SSH host. */
function openGateway(permissions: Partial<HostPermissions> = {}) {
  const dir = tempDir()
  vi.stubEnv('TMPDIR', dir) // for the logs of jobs
  const root = join(dir, 'ws')
  mkdirSync(root)
  const home = tempHome()
  mkdirSync(join(home, '.zolvar/workspace'), { recursive: true })
  const userDataPath = join(home, 'data')
  const gateway = createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), permissions })
  const ssh = losableHost()
  gateway.setSshConnectionPool({
    isConnected: () => ssh.connected,
    findConnectedEndpoint: () => null,
    getLastConnectedManager: () => ssh,
    getConnectedManager: () => ssh,
    getManagerForTarget: () => ssh,
  } satisfies GatewaySshPool)
  gateway.setSessionWorkspaceContext('here', root)
  gateway.setSessionWorkspaceContext('there', `ssh://ann@box${root}`)
  const call = <T = Record<string, unknown>>(method: string, params: object) =>
    invokeByName(gateway, method, params) as Promise<T>
  const exec = (sessionId: string, command: string, params: Partial<ExecParams> = {}) =>
    call<ExecResult>('host.exec', { sessionId, command, ...params })
  return { gateway, root, ssh, call, exec }
}

test.each(['here', 'there'])('a command runs in its workspace, %s', async (session) => {
  const { root, exec } = openGateway()
  mkdirSync(join(root, 'sub'))
  const where = session === 'there' ? { remote: true } : { cwd: join(root, 'sub') }
  const expected = { code: 2, stdout: expect.stringMatching(`^${root}/sub\\s*$`), ...where }
  expect(await exec(session, "printf '\\033[32m'; pwd; exit 2", { cwd: 'sub' }), 'in green').toMatchObject(expected)
  if (session === 'there')
    expect(await exec(session, 'pwd; exit 2', { cwd: 'sub', waitMs: 20_000 })).toMatchObject(expected)
  await expect(exec(session, 'true', { cwd: '/usr' })).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })
})

test('a check that fails in the copies of workers is told to leave them out', async () => {
  const { root, exec } = openGateway()
  const copy = '.zolvar/worktrees/run/coder'
  mkdirSync(join(root, copy), { recursive: true })
  const hint = expect.stringContaining('--modulePathIgnorePatterns')
  const list = 'find . -name coder -printf "FAIL %p/a.test.js\\n"; exit'
  expect(await exec('here', `${list} 1`)).toMatchObject({ code: 1, hint })
  expect(await exec('here', `(${list} 1) | tail`)).toMatchObject({ code: 0, hint })
  for (const [command, cwd] of [[`${list} 0`], [`cd ${copy}; pwd; exit 1`], ['echo $PWD/a.test.js; exit 1', copy]])
    expect(await exec('here', command!, { cwd })).not.toHaveProperty('hint')
})

test.each(['here', 'there'])('a long command goes on behind a handle, %s', async (session) => {
  const { call, exec } = openGateway()
  const prefix = session === 'here' ? 'hostproc-' : 'sshproc-'
  const moved = await exec(session, 'echo one; sleep 600', { waitMs: 300 })
  expect(moved).toMatchObject({ code: null, stdout: 'one', timedOut: true, stillRunning: true, waitedMs: 1000 })
  const { handle: id } = moved
  expect(id).toMatch(prefix)
  expect(await call('host.proc_list', { sessionId: session })).toMatchObject({ processes: [{ id, alive: true }] })
  expect(await call('host.proc_output', { id, sessionId: session })).toMatchObject({ alive: true, stdout: 'one' })
  expect(await call('host.proc_kill', { id, sessionId: session })).toMatchObject({ killed: [{ id, alive: false }] })

  const job = await exec(session, 'sh -c "exit 4"', { detached: true, waitMs: 5000 })
  expect(job).toMatchObject({ code: 0, detached: true, handle: expect.stringMatching(prefix) })
  await waitFor(async () => {
    const { jobs } = await call<{ jobs: object[] }>('host.proc_settled', { sessionId: session })
    expect(jobs).toContainEqual(expect.objectContaining({ id: job.handle, exitCode: 4, alive: false }))
  })
  expect(await call('host.proc_settled', { sessionId: session })).toMatchObject({ count: 0 })
})

test.each(['here', 'there'])('a stop of the run ends a command that is waited for, %s', async (session) => {
  const { root, exec } = openGateway()
  const stop = ensureRunAbortController('run-1')!
  const run = exec(session, 'echo $$ > pid; exec sleep 600', { runId: 'run-1', waitMs: WAIT_LIMIT_MS })
  const pid = await pidIn(join(root, 'pid'))
  stop.abort()
  await expect(run).rejects.toMatchObject({ code: 'SHELL_ABORTED', name: 'AbortError' })
  expect(isRunning(pid)).toBe(false)
  await expect(exec(session, 'touch late', { runId: 'run-1', detached: true })).rejects.toThrow('已停止')
  expect(existsSync(join(root, 'late'))).toBe(false)
  clearRunAbortController('run-1')
})

test('a lost connection leaves the outcome open, and this machine in reach', async () => {
  const { gateway, ssh, call, exec } = openGateway()
  const { exec: execOnHost } = ssh
  ssh.exec = async (...args) => {
    const started = await execOnHost(...args)
    ssh.connected = false
    return started
  }
  const lost = await exec('there', 'sleep 600', { waitMs: 20_000 })
  expect(lost).toMatchObject({ code: null, remote: true, stillRunning: true, errorCode: 'PROC_STATUS_UNKNOWN' })
  await expect(exec('there', 'true')).rejects.toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  gateway.setActiveSession('here')
  expect(await exec('there', 'pwd', { local: 'YES' }), 'not in the folder that the window shows').toMatchObject({
    code: 0,
    stdout: zolvarDefaultWorkspaceDir(),
  })
  expect(await call('host.proc_settled', { sessionId: 'there' })).toMatchObject({ ok: true, count: 0 })
  ssh.connected = true
  ssh.exec = execOnHost
  expect(await call('host.proc_kill', { id: lost.handle, sessionId: 'there' })).toMatchObject({ ok: true })
})

test('a handle reaches the machine that it came from', async () => {
  const { call, exec } = openGateway()
  const { handle: id } = await exec('there', 'true; sleep 0.1', { local: true, detached: true })
  expect(await call('host.proc_output', { id, sessionId: 'there', waitMs: 5000 })).toMatchObject({ exitCode: 0 })
  await expect(call('host.proc_output', { id, sessionId: 'here' })).rejects.toMatchObject({
    code: 'PROC_SESSION_MISMATCH',
  })
  await expect(call('host.proc_kill', { id: 'sshproc-1', sessionId: 'here' })).rejects.toMatchObject({
    code: 'SSH_NOT_CONNECTED',
  })
})

test('nothing runs without the switches, the policy and the sandbox', async () => {
  const { exec, call, gateway, root } = openGateway()
  for (const [command, code] of [
    ['', 'INVALID_COMMAND'],
    ['  ', 'EMPTY'],
    ['rm -rf /', 'BLOCKED'],
    ['touch /etc/zolvar-test', 'SANDBOX_NO_CHANNEL'],
  ] as const)
    for (const session of ['here', 'there'])
      await expect(exec(session, command), command).rejects.toMatchObject({ code })
  await expect(exec('here', 'true', { cwd: 'local:' })).rejects.toMatchObject({ code: 'LOCAL_PATH_REQUIRED' })
  gateway.setPermissions({ sandboxMode: 'read-only' })
  await expect(exec('here', 'touch a')).rejects.toMatchObject({ sandboxMode: 'read-only', retryable: false })
  expect(existsSync(join(root, 'a'))).toBe(false)
  gateway.setPermissions({ shellExec: false })
  await expect(exec('here', 'true')).rejects.toMatchObject({ code: 'SHELL_DISABLED' })
  await expect(call('host.open_url', { url: 'ftp://x' })).rejects.toMatchObject({ code: 'INVALID_URL' })
  gateway.setPermissions({ hostControl: false })
  await expect(call('host.open_url', { url: 'ftp://x' })).rejects.toMatchObject({ code: 'HOST_DISABLED' })
})

test('pictures of a host are printed from copies of their own', async () => {
  const { root, call } = openGateway()
  vi.stubEnv('PATH', root) // there is no printer
  const print = (filePath: string) => call('host.print_image', { sessionId: 'there', filePath })
  writeFileSync(join(root, 'a.PNG'), 'picture')
  const localCopy = expect.stringMatching(/zolvar-print\/[\w-]+\.png$/)
  expect(await print('a.PNG')).toMatchObject({ code: 127, source: 'remote', localCopy, bytes: 7 })
  await expect(print('missing.svg')).rejects.toMatchObject({ code: 'UNSUPPORTED_FORMAT' })
  await expect(print('missing.png')).rejects.toThrow()

  writeFileSync(join(root, 'b.png'), 'another')
  writeFileSync(join(root, 'lp'), '#!/bin/sh\n/bin/sleep 0.3\n/bin/cat "$1"\n', { mode: 0o755 }) // opens them late
  const printed = await Promise.all([print('a.PNG'), print('b.png')])
  expect(printed).toMatchObject([{ stdout: 'picture' }, { stdout: 'another' }])
})
