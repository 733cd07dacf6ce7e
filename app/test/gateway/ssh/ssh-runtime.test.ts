// Leases, the reconnect and the `ssh` tool, assembled as the desktop does it.

import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { runMainTurn } from '../../../src/agent/turn/main-turn.ts'
import { buildSshUri, plainPathOf } from '../../../src/foundation/workspace/target.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { bootWorkspaceRemoteRuntime } from '../../../src/main/workspace-remote-runtime.ts'
import { getRemoteAgentClient } from '../../../src/services/remote/remote-agent-client.ts'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { toolServices, turnServices } from '../../fixtures/agent/turn-services.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { makeLightPack, type RemoteHost, startRemoteHost } from '../../fixtures/ssh/remote-host.ts'
import { startSshServer, testMachines, testSsh, writeKeyPair } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'

/**
 * Puts the parts together in the order in which they need each other: the core, the gateway on its
 * bridge, then the remote runtime on the gateway. `remote` is used in the approval above its
 * declaration, which works because approval is asked for only later, during a call.
 */
async function bootDesktop(host: RemoteHost) {
  host.writeSshConfig(tempHome())
  vi.stubEnv('SSH_AUTH_SOCK', '')
  const resourcesPath = tempDir()
  makeLightPack(resourcesPath)
  // Electron sets this property on process and plain Node doesn't. It belongs to the whole
  // process, so the cleanup deletes it again.
  Object.assign(process, { resourcesPath })
  const core = await startRealCore()
  const userData = core.dataDir
  const gateway = createLocalGateway({
    userDataPath: userData,
    readableDir: join(userData, 'readable'),
    coreBridge: core.bridge,
    // Loses the connection while the question is open and says yes only once the pool has noticed.
    // An approved command therefore has to find a new connection.
    async requestSandboxApproval() {
      host.dropConnections() // while the user reads
      await until(() => remote.sshConnectionPool.getLastConnectedManager()).toBeNull()
      return true
    },
  })
  const lines: string[] = []
  const note = (line: string) => void lines.push(line)
  const log = { debug: note, info: note, warn: note, error: note }
  // push returns the new length, so the callback below that fills this list answers true each
  // time.
  const pushed: string[] = []
  const secretStorage = { isEncryptionAvailable: () => false, encryptString: vi.fn(), decryptString: vi.fn() }
  const remote = bootWorkspaceRemoteRuntime(
    { userData, secretStorage, gateway, log },
    { killForRemoteEndpoint: vi.fn() },
    (channel) => pushed.push(channel) > 0,
  )
  // Takes the parts down from the top: first the gateway, which uses the others, and last the
  // core.
  onTestFinished(async () => {
    Reflect.deleteProperty(process, 'resourcesPath')
    await gateway.stop()
    await remote.stopRemoteRuntime()
    await core[Symbol.asyncDispose]()
  })
  const tools = createMainToolHandlers({ ...toolServices(gateway), sshActions: remote.sshActions })
  // Object turns a missing answer into an empty object, so an assertion reports a mismatch instead
  // of a TypeError. Without a ctx the tool is called for no session in particular.
  const ssh = async (args: Record<string, unknown>, ctx = {}) => Object(await tools.ssh?.(args, ctx))
  // The first connect looks superfluous but isn't: it shows the host key, and only a key that was
  // shown can be accepted by the second.
  async function trust(args: Record<string, unknown> = { profile: 'box' }) {
    await ssh({ action: 'connect', ...args })
    return ssh({ action: 'connect', ...args, acceptNewHostKey: true })
  }
  return { ...remote, gateway, userData, coreBridge: core.bridge, lines, pushed, ssh, trust }
}

testSsh('the tool connects, looks around and moves its own session, and never accepts a changed key', async () => {
  await using host = await startRemoteHost()
  const { gateway, userData, ssh, trust } = await bootDesktop(host)
  const connect = { action: 'connect', profile: 'box' }
  const { home, port, username } = host
  // The empty first item starts a new line, in case the config written before doesn't end with
  // one. The answer for this alias has to mention its ProxyCommand.
  const proxied = ['', 'Host far', 'HostName 127.0.0.1', 'Port 1', 'ProxyCommand nc %h %p', 'IdentityFile ~/key']
  appendFileSync(join(homedir(), '.ssh/config'), proxied.join('\n'))
  writeKeyPair(join(homedir(), 'key'))
  const savedLogins = join(userData, 'ssh-profiles.json')
  // A password saved for the very login that the alias `box` stands for. Connecting with a key
  // must neither replace it nor add a second entry.
  const savedPassword = { host: 'box', port, username, authType: 'password', remember: true, secretEnc: 'c2VjcmV0' }
  writeFileSync(savedLogins, JSON.stringify({ [`box:${port}:${username}`]: savedPassword }))
  // The rows are one story, so their order matters: `home` fails before the connection and works
  // after it. It still works after the failed attempt on `far`, so a failure elsewhere doesn't
  // take the good connection away. An unknown forwardAction is treated as `list`.
  for (const [args, answer] of [
    [{}, { ok: true, action: 'status', status: { connected: false } }],
    [{ action: 'fly' }, { ok: false, errorCode: 'INVALID_ARG' }],
    [{ action: 'home' }, { ok: false, errorCode: 'SSH_NOT_CONNECTED', retryable: false }],
    [{ action: 'list' }, { configAliases: [{ alias: 'box', hostName: '127.0.0.1', user: username, port }, {}] }],
    // A key that nobody has been shown can't be accepted.
    [
      { ...connect, acceptNewHostKey: true },
      { ok: false, errorCode: 'SSH_HOST_KEY_UNTRUSTED', retryable: false },
    ],
    [
      { ...connect, acceptNewHostKey: true },
      { ok: true, resolved: { fromSshConfig: true } },
    ],
    [
      { action: 'connect', profile: 'far', username },
      { ok: false, errorCode: 'SSH_CONN_REFUSED', error: expect.stringContaining('ProxyCommand') },
    ],
    [{ action: 'home' }, { home }],
    [{ action: 'browse', path: home }, { listing: { entries: [] } }],
    [{ action: 'use_workspace' }, { errorCode: 'MISSING_ARG' }],
    [
      { action: 'port_forward', forwardAction: 'add' },
      { ok: false, errorCode: 'INVALID_PORT_FORWARD' },
    ],
    [{ action: 'port_forward', forwardAction: 'add', remotePort: port }, { forward: { remotePort: port } }],
    [
      { action: 'port_forward', forwardAction: '?' },
      { forwardAction: 'list', forwards: [{ alive: true }] },
    ],
  ] as const)
    expect(await ssh(args), JSON.stringify(args)).toMatchObject(answer)
  expect(Object.values(JSON.parse(readFileSync(savedLogins, 'utf8')))).toEqual([savedPassword])

  // The session shown in the window is another one than the session for which the tool is called
  // below.
  gateway.setActiveSession('shown')
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', {})
  const goTo = (remotePath: string) =>
    ssh({ action: 'use_workspace', remotePath }, { sessionId, workspacePath: '/work' })
  // `~` is resolved to the home on the host before the folder is looked for, so the error names
  // the full path.
  expect(await goTo('~/slip')).toMatchObject({
    ok: false,
    error: expect.stringContaining(`远程目录不存在：${home}/slip`),
  })
  const moved = await goTo('~')
  // The move applies to the stored session. The turn that asked for it is told that its tools go
  // on in `/work`.
  expect(moved.note).toContain('仍作用在原工作空间（/work）')
  const workspacePath = `ssh://${username}@box:${port}${home}`
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({ workspacePath })
  // The window has not followed: only the session of the tool was moved.
  expect(gateway.getWorkspace().workspacePath).toBeNull()

  // With the shown workspace on one host, the folder is picked on the one that was just connected.
  await using second = await startRemoteHost()
  await ssh({ ...connect, remotePath: home })
  const login = { ...second.login, host: second.host }
  await trust(login)
  const saved = readFileSync(savedLogins, 'utf8')
  // The right user and host with a key that the server doesn't know. The refusal must leave both
  // the saved logins and the open connection as they were.
  const slip = { action: 'connect', ...login, privateKeyPath: writeKeyPair(join(tempDir(), 'other')) }
  expect(await ssh(slip)).toMatchObject({ ok: false, error: expect.stringContaining('登录被服务器拒绝') })
  expect(readFileSync(savedLogins, 'utf8')).toBe(saved)
  expect(await ssh({ action: 'home' })).toMatchObject({ home: second.home })
  // The port tells the two hosts apart: the folder has to be opened on the second one.
  expect((await ssh({ action: 'use_workspace', remotePath: '/tmp' })).workspace.ssh.port).toBe(second.port)

  await ssh({ action: 'disconnect' })
  await second.changeHostKey()
  // trust does pass acceptNewHostKey, but that covers unknown keys, not one that differs from the
  // key accepted before.
  expect(await trust({ ...second.login, host: second.host })).toMatchObject({ errorCode: 'SSH_HOST_KEY_MISMATCH' })
})

testMachines('a folder that only SFTP shows is refused, but not on a host that has nothing else', async () => {
  await using host = await startRemoteHost()
  const { ssh, trust } = await bootDesktop(host)
  const files = tempDir()
  mkdirSync(join(files, 'app'))
  const elsewhere = join(files, 'sftp')
  // The script mounts the folder on /mnt and then becomes the SFTP server. As `unshare --mount`
  // gives it a mount table of its own, /mnt/app exists for SFTP while a shell on the same host
  // doesn't see it.
  writeFileSync(elsewhere, `mount --bind ${files} /mnt && exec /usr/lib/openssh/sftp-server`)
  // In the first case there is a shell, and it contradicts SFTP, so the folder is refused:
  // commands couldn't run there. ForceCommand leaves no shell to ask, so the view of SFTP has to
  // do.
  for (const [config, remotePath, answer] of [
    [
      `Subsystem sftp /usr/bin/unshare --mount sh ${elsewhere}`,
      '/mnt/app',
      { errorCode: 'REMOTE_FOLDER_NOT_IN_SHELL' },
    ],
    ['ForceCommand internal-sftp', join(files, 'app'), { ok: true }],
  ] as const) {
    await using nas = await startSshServer({ config: [config] })
    await trust({ ...nas.login, host: nas.host })
    expect(await ssh({ action: 'use_workspace', remotePath })).toMatchObject(answer)
  }
})

testSsh('the tool serves the host of its own session, whichever host the window shows', async () => {
  await using shown = await startRemoteHost()
  await using own = await startRemoteHost()
  const { gateway, sshConnectionPool: pool, ssh, trust } = await bootDesktop(shown)
  // The order counts: the host of the window is connected last, so a tool that simply took the
  // latest connection would pick the wrong one for the session.
  await trust({ ...own.login, host: own.host })
  await trust({ ...shown.login, host: shown.host })
  const workspacePath = buildSshUri(own.targetOf(''))
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', { workspacePath })
  gateway.setSessionWorkspaceContext(sessionId, workspacePath)
  gateway.setSessionWorkspaceContext('shown', buildSshUri(shown.targetOf('')))
  gateway.setActiveSession('shown')

  const inSession = (args: Record<string, unknown>) => ssh(args, { sessionId })
  expect(await inSession({ action: 'status' })).toMatchObject({ status: { port: own.port } })
  expect(await inSession({ action: 'list' })).toMatchObject({ workspacePath })
  expect(await inSession({ action: 'home' })).toMatchObject({ home: own.home })
  // Both hosts forward the same remote port, so that closing one forward by its number alone would
  // show.
  const forward = { action: 'port_forward', forwardAction: 'add', remotePort: shown.port }
  await inSession(forward)
  const { forward: kept } = await ssh(forward)
  expect(await inSession({ action: 'disconnect' })).toMatchObject({ ok: true })
  // The disconnect took the connection and the forward of its own host; those of the window are
  // untouched.
  expect(await ssh({ action: 'port_forward' })).toMatchObject({ forwards: [kept] })
  expect([own, shown].map((host) => pool.isConnected(host.targetOf('')))).toEqual([false, true])
  // With its own host gone, the session gets an error and is not served by the other one.
  expect(await inSession(forward)).toMatchObject({ errorCode: 'SSH_NOT_CONNECTED' })
})

testSsh('a turn that brings up the agent of its host cuts no call on the host that the window shows', async () => {
  await using shown = await startRemoteHost()
  await using own = await startRemoteHost()
  const { gateway, sessionRemoteTransport: transport, trust } = await bootDesktop(shown)
  for (const host of [shown, own]) await trust({ ...host.login, host: host.host })
  const target = shown.targetOf('')
  gateway.setWorkspace(target)
  const info = await transport.ensureRemoteGatewayForTarget(target, null)
  // The loop ends only when the file `ready` appears, so the call is surely under way while the
  // other host gets its agent.
  const busy = getRemoteAgentClient(info!).call('host.exec', { command: 'until [ -e ready ]; do sleep 0.1; done' })
  // Keeps an early failure from counting as an unhandled rejection. The await at the end still
  // throws it.
  busy.catch(() => {})

  const scope = { runWorkspaceRoot: buildSshUri(own.targetOf('')) }
  // A call in the scope of the second host is what brings up the agent there. The workspaceRoot in
  // its answer proves which host replied.
  await until(() => gateway.invokeRpc('index.remote_wait_ready', scope)).toMatchObject({
    ok: true,
    workspaceRoot: own.home,
  })
  // Lets the loop finish. Had bringing up the other agent cut the call, the code below would not
  // be 0.
  writeFileSync(join(shown.home, 'ready'), '')
  expect(await busy).toMatchObject({ code: 0 })
})

testSsh('a lease keeps its host through a disconnect and a long restart, until it is dropped by force', async () => {
  await using host = await startRemoteHost()
  const {
    gateway,
    sessionRemoteTransport: transport,
    sshReconnect,
    lines,
    pushed,
    ssh,
    trust,
  } = await bootDesktop(host)
  // The alias takes the place of the address, so the host is found through the SSH config.
  const target = { ...host.targetOf('app'), host: 'box' }
  mkdirSync(target.remotePath)
  const scope = { runWorkspaceRoot: buildSshUri(target) }
  const servedBy = () => transport.getRemoteAgentInfoForScope({ target, sessionId: null })?.workspaceRoot
  await trust()

  // Taking and dropping without a wait in between: the later wish must win, however long the
  // connection takes.
  await Promise.all([
    transport.setSessionRemoteLease('a', true, target),
    transport.setSessionRemoteLease('a', false, null),
  ])
  expect(transport.getLeasedSessionIds()).toEqual([])
  // The folder is no Git repository, and the lease answers with the folder itself, not with a
  // copy.
  expect(await transport.setSessionRemoteLease('b', true, target)).toBe(scope.runWorkspaceRoot)
  await until(servedBy).toBe(target.remotePath)
  gateway.setWorkspace(tempDir())
  // While the window shows a local folder, healing has nothing to do and says so without trying
  // any step.
  expect(await sshReconnect.healRemoteAgentTransport({})).toEqual({
    ok: false,
    reason: 'not_remote_workspace',
    steps: [],
  })
  gateway.setWorkspace(target)

  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, ...scope })
  // Not awaited, so that the connection breaks around the moment when the command starts. Both its
  // output and an unknown status are right; a plain connection error is not.
  const aboutToRun = exec('echo first')
  host.dropConnections()
  // It had not begun, or nobody knows.
  expect(['first\n', 'SSH_EXEC_UNKNOWN_STATUS']).toContain(
    await aboutToRun.then(
      ({ stdout }) => stdout,
      ({ code, message }) => code ?? message,
    ),
  )
  expect(await exec('echo during the reconnect')).toMatchObject({ code: 0 })
  // Writing to /no/such needs approval, and the approval drops the connection. The single
  // `allowed` shows that the command ran once after the yes; touch itself fails, as the folder
  // doesn't exist.
  expect(await exec('echo allowed; touch /no/such')).toMatchObject({ stdout: 'allowed\n' })
  // After the computer has slept, a line that was cut meanwhile looks whole.
  host.freezeConnections()
  // Without fake timers this moves only the date, so to the gateway a minute seems to have passed
  // at once.
  vi.setSystemTime(Date.now() + 60_000)
  expect(await exec('echo after a sleep')).toMatchObject({ code: 0 })
  vi.useRealTimers()

  await host.halt()
  // Waits until an automatic attempt has failed, so that the return below isn't the work of the
  // first try.
  await until(() => lines.join('\n')).toContain('SSH 自动重连失败')
  await host.restart()
  await until(() => pushed).toContain('gateway:ssh-reconnected')
  await gateway.invokeRpc('fs.write_file', { filePath: 'a.txt', data: 'back', ...scope })
  // Read straight from the disk, which the test shares with the host, to prove that the write
  // arrived there.
  expect(readFileSync(join(target.remotePath, 'a.txt'), 'utf8')).toBe('back')

  // A plain disconnect gives way to the lease and names the session that holds it; only force ends
  // both.
  expect(await ssh({ action: 'disconnect' })).toMatchObject({ kept: true, leasedSessions: ['b'] })
  expect(await ssh({ action: 'disconnect', force: true })).toMatchObject({ forced: true })
  // Neither the lease, nor a daemon on the host, nor the record of its agent may remain.
  expect([transport.getLeasedSessionIds(), host.daemons(), servedBy()]).toEqual([[], [], undefined])

  const healed = await sshReconnect.healRemoteAgentTransport({})
  // structuredClone throws on functions and the like, so the answer has to be plain data. The
  // steps show that healing opens a new connection even after a forced disconnect.
  expect(structuredClone(healed)).toMatchObject({
    ok: true,
    steps: ['ssh_reconnect', 'ssh_reconnected', 'sync_configure'],
  })
})

testSsh('a host comes back by itself, whatever the user or the servers do to the others', async () => {
  await using away = await startRemoteHost()
  await using left = await startRemoteHost()
  await using closed = await startRemoteHost()
  const { sessionRemoteTransport: transport, sshConnectionPool: pool, lines, ssh, trust } = await bootDesktop(away)
  for (const host of [away, left, closed]) {
    await trust({ ...host.login, host: host.host })
    // The port serves as the session id, which gives each host a lease of its own.
    await transport.setSessionRemoteLease(String(host.port), true, host.targetOf(''))
  }
  const states = () => [away, left, closed].map((host) => pool.isConnected(host.targetOf('')))
  // Existing connections outlive the removal of the key, so this one is dropped to force a new
  // login, which the server then refuses.
  rmSync(closed.authorizedKeys)
  closed.dropConnections()
  await away.halt()
  // At least three failures, so the attempts go on after the first ones and the refusal of one
  // host doesn't end them for the other.
  await until(() => lines.filter((line) => line.includes('SSH 自动重连失败')).length).toBeGreaterThan(2)
  await ssh({ action: 'disconnect', force: true }, { sessionId: String(left.port) })
  expect(states()).toEqual([false, false, false])
  await away.restart()
  // Only the halted host returns. The user left the second, and the third refuses the login.
  await until(states).toEqual([true, false, false])

  // Nor does anybody but the user try a refused login again: that locks accounts.
  const triesOn = ({ log }: RemoteHost) => log().split('Connection from').length
  const before = triesOn(closed)
  const { host, port, username } = closed
  // The answer comes from what is known of the last refusal: the count below shows that the server
  // saw no new connection.
  expect(await ssh({ action: 'connect', host, port, username })).toMatchObject({ errorCode: 'SSH_LOGIN_REFUSED' })
  await expect(transport.setSessionRemoteLease(String(port), true, closed.targetOf(''))).rejects.toThrow('手动连接')
  expect(triesOn(closed)).toBe(before)
})

testSsh('a turn that began while its host was away does not work in the project itself', async () => {
  await using host = await startRemoteHost()
  const { gateway, sessionRemoteTransport: transport, ssh, trust } = await bootDesktop(host)
  const target = { ...host.targetOf('app'), host: 'box' }
  const { root, commit } = gitRepo({ 'a.txt': 'a' }, target.remotePath)
  const write = (runWorkspaceRoot: string) =>
    gateway.invokeRpc('fs.write_file', { filePath: 'b.txt', data: 'b', sessionId: 's', runWorkspaceRoot })
  await trust()
  await ssh({ action: 'disconnect' })
  await host.halt()
  // The lease fails, so this turn never got a folder of its own.
  await expect(transport.setSessionRemoteLease('s', true, target)).rejects.toMatchObject({ code: 'SSH_CONN_REFUSED' })
  await host.restart()
  await ssh({ action: 'connect', profile: 'box' })
  // The host is back, but the turn still names the project as its root. Writing there would bypass
  // the copy, so it is told to send the message again.
  await expect(write(buildSshUri(target))).rejects.toThrow('请重新发送')

  const ownFolder = await transport.setSessionRemoteLease('s', true, target)
  await write(ownFolder)
  // In a Git repository the lease hands out a worktree, and what is written there doesn't appear
  // in the project.
  expect(ownFolder).toContain('/app/.zolvar/worktrees/')
  expect(existsSync(join(root, 'b.txt'))).toBe(false)

  // One without a window, as that of a daily plan, finds there what the project has got since.
  const folder = plainPathOf(ownFolder)
  // The file was not committed, so without it the copy has no changes of its own when the new
  // commit is to reach it.
  rmSync(join(folder, 'b.txt'))
  commit('later', { 'c.txt': 'c' })
  const hosts = transport.holdHostsForTurn('s')
  // reach brings the copy up to date before it resolves, so the file can be read at once.
  await hosts.reach(ownFolder)
  expect(readFileSync(join(folder, 'c.txt'), 'utf8')).toBe('c')

  // And so does the user who looks at it, once no turn works there.
  hosts[Symbol.dispose]()
  // Both claims on the copy have to go, the hold and the lease, before merely looking at it may
  // bring it up to date.
  await transport.setSessionRemoteLease('s', false, null)
  commit('latest', { 'd.txt': 'd' })
  gateway.setSessionWorkspaceContext('s', ownFolder)
  await transport.applySessionRemoteTransport('s')
  await until(() => existsSync(join(folder, 'd.txt'))).toBe(true)

  // A plan that follows the open conversation works in its copy, perhaps beside it.
  for (const [name, isAtWork] of Object.entries({ 'e.txt': true, 'f.txt': false })) {
    await transport.setSessionRemoteLease('s', isAtWork, isAtWork ? target : null)
    commit(name, { [name]: '' })
    using ofPlan = transport.holdHostsForTurn('plan')
    await ofPlan.reach(ownFolder)
    expect(existsSync(join(folder, name))).toBe(!isAtWork)
  }
})

testSsh('a turn without a window connects its host, holds it to its end, and works in the folder itself', async () => {
  await using host = await startRemoteHost()
  const { gateway, userData, coreBridge, sessionRemoteTransport: transport, ssh, trust } = await bootDesktop(host)
  const target = { ...host.targetOf('app'), host: 'box' }
  const { root } = gitRepo({ 'a.txt': 'a' }, target.remotePath)
  await trust()
  await ssh({ action: 'disconnect' })

  const write = { toolCalls: [{ name: 'fs_write_file', args: { filePath: 'b.txt', content: 'written' } }] }
  // Answers for two turns, each with one write and a closing text. The second request of a turn
  // carries the result of the write.
  const model = await startModelService([write, { text: 'failed' }, write, { text: 'done' }])
  onTestFinished(model.close)
  const settings = { baseUrl: model.baseUrl, apiKey: 'key', textModel: 'scripted' }
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify(settings))
  const workspacePath = buildSshUri(target)
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', { workspacePath })
  const turn = { ...turnServices(gateway, coreBridge), sessionId, workspacePath, userText: 'go' }
  await runMainTurn(turn)
  // The first turn got no holdHostsForTurn, so nobody connects the host, and the model is told of
  // the failed write.
  expect(model.requests[1]!.body.messages.at(-1)!.content, 'nothing else connects it').toContain('SSH_NOT_CONNECTED')

  const disconnects: unknown[] = []
  // Tries to disconnect right after the tool, in the middle of the turn. The answer has to name
  // the session of this turn as the one that holds the host.
  const postTool = async () => void disconnects.push(await ssh({ action: 'disconnect' }))
  await runMainTurn({ ...turn, holdHostsForTurn: transport.holdHostsForTurn, postTool })
  // Found in the repository itself: a turn without a window works there and not in a worktree.
  expect(readFileSync(join(root, 'b.txt'), 'utf8')).toBe('written')
  // One write made one attempt to disconnect, and once the turn is over no lease remains.
  expect([disconnects, transport.anyRemoteLeaseHeld()]).toMatchObject([[{ leasedSessions: [sessionId] }], false])
  // A copy would lack what was written.
  expect(await transport.setSessionRemoteLease(sessionId, true, target)).toBe(buildSshUri(target))
})
