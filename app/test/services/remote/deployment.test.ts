import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { probeAgentSocket } from '../../../src/services/remote/deploy/agent-channel.ts'
import type { RemoteDeployProgress } from '../../../src/services/remote/deploy/deploy-pack.ts'
import { getRemoteAgentClient, invalidateRemoteAgentClient } from '../../../src/services/remote/remote-agent-client.ts'
import { createRemoteGatewayPool } from '../../../src/services/remote/remote-gateway-pool.ts'
import { createSshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { makeLightPack, type RemoteHost, startRemoteHost } from '../../fixtures/ssh/remote-host.ts'
import { connectTrusting, failureOf, testMachines, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'

/** Desktops that call the host by different names know nothing of each other, as on two machines. */
async function openDesktop(host: RemoteHost, packRoot: string, name = 'box') {
  const session = createSshSessionManager({ userDataPath: tempDir() })
  const connect = () => connectTrusting(session.connect, { ...host.login, host: name })
  await connect()
  onTestFinished(async () => {
    invalidateRemoteAgentClient()
    await session.disconnect()
  })
  const log: string[] = []
  const pool = createRemoteGatewayPool({ log: (line) => log.push(line) })
  const targetOf = (folder: string) => ({ ...host.targetOf(folder), host: name })

  /** Answers the phases that it went through. */
  async function ensure(folder = '', watch?: (progress: RemoteDeployProgress) => void) {
    const phases = new Set<string>()
    function onProgress(progress: RemoteDeployProgress) {
      phases.add(progress.phase)
      watch?.(progress)
    }
    await pool.ensureForTarget(targetOf(folder), session, { packRoot, appVersion: '1.0', onProgress })
    return [...phases].join(' ')
  }

  const call = (method: string, params = {}, folder = '') =>
    getRemoteAgentClient(pool.getInfoForWorkspace(targetOf(folder))!).call(method, params)
  const works = () => expect(call('fs.stat', { filePath: '.' })).resolves.toMatchObject({ isDirectory: true })
  return { session, connect, pool, log, targetOf, ensure, call, works }
}

const UPLOADED = 'prepare upload verify extract link runtime start done'
const SKIPPED = 'prepare upload link runtime start done'

testSsh('one upload and one daemon serve every workspace, and new content restarts it', async () => {
  await using host = await startRemoteHost()
  const packRoot = makeLightPack(tempDir())
  const { pool, log, targetOf, ensure, call, works } = await openDesktop(host, packRoot)
  expect(pool.getInfoForWorkspace(targetOf(''))).toBeNull()
  expect(await Promise.all([ensure(), ensure(), ensure("it's $HOME")])).toEqual([UPLOADED, '', SKIPPED])
  expect(await ensure()).toBe('')
  const [first, ...others] = host.daemons()
  expect(others).toEqual([])
  await until(() => log).toContainEqual(expect.stringMatching(`pid=${first} runtime=bundled start=setsid`))
  expect(await call('workspace.get', {}, 'no-slot')).toMatchObject({ workspacePath: join(host.home, 'no-slot') })
  expect(pool.getInfoForWorkspace({ ...targetOf(''), host: 'other' })).toBeNull()
  expect(structuredClone(pool.getStatusForTarget(targetOf('')))).toMatchObject({ active: true, deploying: false })

  // Versions that desktops have left there; from one of them a daemon still runs.
  for (const version of ['0.7', '0.8', '0.9']) writeFiles(host.agentDir, { [`${version}/.pack-ok`]: '' })
  for (const version of ['0.7', '0.8']) utimesSync(join(host.agentDir, version, '.pack-ok'), 1000, 1000)
  const older = spawn('sleep', ['300'], { cwd: join(host.agentDir, '0.7') })
  onTestFinished(() => void older.kill())
  writeFileSync(join(packRoot, 'news'), '')
  expect(await ensure('third')).toBe(UPLOADED)
  expect(readdirSync(host.agentDir).filter((name) => /^\d/.test(name))).toEqual(['0.7', '0.9', '1.0'])
  expect(host.daemons()).toEqual([expect.not.toBeOneOf([first])])
  await works()

  await call('index.configure')
  expect(host.cores()).toHaveLength(1)
  await pool.stopForEndpoint(targetOf(''))
  await until(() => [...host.daemons(), ...host.cores()]).toEqual([])
  expect(pool.getInfoForTarget(targetOf('third'))).toBeNull()
})

testSsh('a killed daemon and a damaged pack are mended by the call that misses them', async () => {
  await using host = await startRemoteHost()
  const { session, log, ensure, works } = await openDesktop(host, makeLightPack(tempDir()))
  await ensure()
  const inPack = (rel: string) => join(host.agentDir, 'current', rel)
  for (const [damage, told] of [
    [() => {}, '无响应'],
    [() => rmSync(inPack('services/files/search.ts')), '缺少 services/files/search.ts'],
    [() => writeFileSync(inPack('services/files/search.ts'), 'export ('), '模块加载失败'],
    [() => writeFileSync(inPack('bin/node'), ''), '未就绪'],
  ] as const) {
    damage()
    process.kill(host.daemons()[0]!, 'SIGKILL')
    invalidateRemoteAgentClient()
    await until(() => probeAgentSocket(session, join(host.agentDir, 'run', `${hostname()}.sock`))).toBe(false)
    await works()
    expect(log.splice(0).join('\n')).toContain(told)
  }
})

testSsh('a deployment that fails says why, and leaves the former pack whole', async () => {
  await using host = await startRemoteHost()
  const packRoot = makeLightPack(tempDir())
  const { session, connect, pool, ensure, works } = await openDesktop(host, packRoot)
  await ensure()
  const installed = () => [readdirSync(host.agentDir), readFileSync(join(host.agentDir, 'current/.pack-ok'), 'utf8')]
  const before = installed()
  writeFileSync(join(packRoot, 'news'), randomBytes(6_000_000))

  for (const [program, script, code, detail] of [
    ['sha256sum', null, 'REMOTE_GATEWAY_TOOLS_MISSING', 'sha256sum'],
    ['sha256sum', 'head -c 9 | /usr/bin/sha256sum', 'REMOTE_GATEWAY_DEPLOY_VERIFY_FAILED', undefined],
    [
      'tar',
      `trap '' XFSZ; ulimit -f 100; /usr/bin/tar "$@"`,
      'REMOTE_GATEWAY_PACK_INCOMPLETE',
      expect.stringContaining('tar'),
    ],
  ] as const) {
    const restore = host.replaceProgram(program, script)
    const { code: actual, detail: told } = await failureOf(ensure('new'))
    expect([actual, told]).toEqual([code, detail])
    expect(installed()).toEqual(before)
    restore()
    await expect(ensure('another'), 'no upload for each turn').rejects.toMatchObject({ code })
    pool.forgetFailures()
  }
  await works()

  const cut = ensure('new', ({ current }) => current && host.dropConnections())
  await expect(cut).rejects.toMatchObject({ code: 'REMOTE_GATEWAY_UPLOAD_FAILED' })
  expect(installed()[1]).toBe(before[1])
  await until(() => session.status().connected).toBe(false)
  await connect()

  const givenUp = ensure('new', ({ phase }) => phase === 'verify' && void pool.stopAll())
  await expect(givenUp).rejects.toMatchObject({ code: 'REMOTE_GATEWAY_SUPERSEDED' })
  expect(host.daemons()).toEqual([])
  const commands = vi.spyOn(session, 'execScript')
  expect(await ensure()).toBe(SKIPPED)
  expect(commands, 'to look, to clear, to start, and for the log').toHaveBeenCalledTimes(4)
  expect(installed()[0]).toEqual(before[0])
  expect(existsSync(join(host.agentDir, 'current/news'))).toBe(true)
  await works()
})

testSsh('a host that can’t run the agent is sent it once, and runs it once it has what it lacked', async () => {
  const isTooOld = 'echo "$0: /lib64/libc.so.6: version \\`GLIBC_2.28\' not found (required by $0)" >&2; exit 1'
  for (const [end, told, runsLater] of [
    ['exit 1', '内置 Node.js 未就绪', false],
    ['kill -KILL $$', '内置 Node.js 未就绪', true],
    [isTooOld, '远程服务器缺少 GLIBC_2.28，', true],
  ] as const) {
    await using host = await startRemoteHost()
    const packRoot = makeLightPack(tempDir())
    const runtime = readFileSync(join(packRoot, 'bin/node'))
    writeFileSync(join(packRoot, 'bin/node'), `#!/bin/sh\n${end}\n`.padEnd(600_000, '#'), { mode: 0o755 })
    const { log, pool, ensure } = await openDesktop(host, packRoot)
    for (const _ of ['first', 'asked again by the user']) {
      await expect(ensure()).rejects.toMatchObject({ message: expect.stringContaining(told) })
      pool.forgetFailures()
    }
    if (runsLater) {
      writeFileSync(join(host.agentDir, 'current/bin/node'), runtime)
      expect(await ensure()).toBe(SKIPPED)
    }
    expect(log.filter((line) => line.includes('正在注入'))).toHaveLength(1)
  }
})

testMachines(
  'a host without a library of the runtime’s gets it with the agent, or the user reads what to install',
  async () => {
    const machine = { name: 'bare', withoutLibrary: '/usr/lib/x86_64-linux-gnu/libatomic.so.1' }
    await using host = await startRemoteHost({ machine })
    const { pool, ensure, works } = await openDesktop(host, makeLightPack(tempDir()))
    await ensure()
    await works()

    await pool.stopAll()
    const [library, away] = [join(host.agentDir, 'current/lib'), join(host.agentDir, 'away')]
    renameSync(library, away)
    for (const _ of ['first', 'asked again by the user']) {
      const message = expect.stringContaining('缺少 libatomic.so.1 (apt: libatomic1, dnf: libatomic)')
      await expect(ensure()).rejects.toMatchObject({ message })
      pool.forgetFailures()
    }
    renameSync(away, library)
    expect(await ensure()).toBe(SKIPPED)
  },
)

testMachines(
  'machines with one home folder run an agent each, and one that can’t leaves it to the others',
  async () => {
    await using one = await startRemoteHost({ machine: { name: 'one' } })
    await using other = await startRemoteHost({ machine: { name: 'other' }, home: one.home })
    const packRoot = makeLightPack(tempDir())
    const desktops = [await openDesktop(one, packRoot), await openDesktop(other, packRoot)] as const
    expect([await desktops[0].ensure(), await desktops[1].ensure()]).toEqual([UPLOADED, SKIPPED])
    for (const { works } of desktops) await works()
    expect(readdirSync(join(one.agentDir, 'run'))).toEqual(['one.sock', 'other.sock'])

    const runtime = readFileSync(join(packRoot, 'bin/node'), 'utf8')
    writeFileSync(join(packRoot, 'bin/node'), runtime.replace('\n', '\n[ $(uname -n) = one ] || exit 1\n'))
    expect(await desktops[0].ensure('new')).toBe(UPLOADED)
    await desktops[1].pool.stopAll()
    await expect(desktops[1].ensure()).rejects.toMatchObject({ code: 'REMOTE_RUNTIME_FAILED' })
    await desktops[0].works()
    expect(await desktops[0].ensure('third')).toBe(SKIPPED)
  },
)

testSsh('a host of another kind is sent nothing', async () => {
  await using host = await startRemoteHost()
  host.replaceProgram('uname', '[ "$1" = -n ] && echo box || echo Linux aarch64')
  const { ensure, log } = await openDesktop(host, makeLightPack(tempDir()))
  await expect(ensure()).rejects.toMatchObject({ code: 'REMOTE_RUNTIME_FAILED', detail: 'Linux aarch64' })
  expect(log.join('\n')).not.toContain('正在注入')
})

testSsh('two desktops deploy at once, and one works on when the other quits', async () => {
  await using host = await startRemoteHost()
  const packRoot = makeLightPack(tempDir())
  const [one, other] = await Promise.all([openDesktop(host, packRoot, 'one'), openDesktop(host, packRoot, 'other')])
  await Promise.all([one.ensure(), other.ensure()])
  await until(host.daemons).toHaveLength(1)
  await Promise.all([one.works(), other.works()])
  expect(readdirSync(host.agentDir).filter((name) => name.startsWith('.staging'))).toEqual([])

  await one.pool.stopAll()
  invalidateRemoteAgentClient()
  expect(host.daemons()).toEqual([])
  await other.works()
})

testSsh("where the user's systemd runs, the daemon is its service", async () => {
  await using host = await startRemoteHost()
  const unit = join(host.home, '.config/systemd/user/zolvar-agent.service')
  const asked = join(host.home, 'asked')
  const startService = `setsid $(sed -n "s/%H/$(uname -n)/; s/^ExecStart=//p" ${unit}) </dev/null &>/dev/null &`
  host.replaceProgram('systemctl', `echo "$2" >> ${asked}\nif [ "$2" = enable ]; then ${startService} fi`)
  const { pool, log, ensure, works } = await openDesktop(host, makeLightPack(tempDir()))
  await ensure()
  await works()
  await until(() => log.join('\n')).toMatch(/linger 未开启.*start=systemd/s)
  await pool.stopAll()
  expect(readFileSync(asked, 'utf8')).toBe('is-system-running\ndaemon-reload\nenable\nstop\n')
  expect(host.daemons()).toEqual([])
})
