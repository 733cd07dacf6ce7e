/*
 * Runs the SSH session manager against SSH servers started for a test and against bare TCP
 * listeners that break the protocol. Tests judge by the failure code, the session's status and the
 * count of connections that the other side still holds. With an empty pin file a first connect
 * fails because the key is unknown, and a later one with `acceptNewHostKey` gets through. Pins
 * live in the user data folder, so sessions that share a folder share them. Hooks disconnect the
 * sessions and close the listeners even when an assertion fails.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SshJumpHop } from '../../../src/services/ssh/ssh-auth.ts'
import {
  createSshSessionManager,
  type SshConnectRequest,
  type SshSessionManagerOptions,
} from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { failureOf, type SshServer, startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'

/**
 * Some tests disconnect on their own as well, so `disconnect` has to bear being called twice.
 */
function session(options?: SshSessionManagerOptions) {
  const manager = createSshSessionManager(options)
  onTestFinished(() => manager.disconnect())
  return manager
}

/**
 * Both hops get the same `host` label, while `viaJump` in the status is later expected to list the
 * `hostname` of each.
 */
const hopTo = ({ login: { hostname, port, username, privateKeyPath } }: SshServer): SshJumpHop => {
  return { host: 'bastion', hostname, port, username, identityFiles: [privateKeyPath] }
}

testSsh('a host key is pinned once the user accepts it, and a changed one stops the connection', async () => {
  await using server = await startSshServer()
  const userDataPath = tempDir()
  const pinned = () => JSON.parse(readFileSync(join(userDataPath, 'ssh-known-hosts.json'), 'utf8'))
  const entry = `127.0.0.1:${server.port}`
  const keyFile = join(server.dir, 'host.pub')
  // The second field of a public key line is the key in base64; its bytes in hex are the form in
  // which the pin is stored. The file is read on each call, so the value follows `changeHostKey`.
  const keyInHex = () => Buffer.from(readFileSync(keyFile, 'utf8').split(' ')[1]!, 'base64').toString('hex')
  // The second field that `ssh-keygen -lf` prints is the fingerprint, which gives a value the
  // session manager has not computed itself.
  const shownByTools = () => execFileSync('ssh-keygen', ['-lf', keyFile], { encoding: 'utf8' }).split(' ')[1]
  const first = session({ userDataPath })
  const unknown = await failureOf(first.connect(server.login))
  expect(unknown).toMatchObject({ code: 'SSH_HOST_KEY_UNKNOWN', host: '127.0.0.1', port: server.port })

  // Trust is for the key that was shown, not for whatever comes next.
  const trusting = { ...server.login, acceptNewHostKey: true }
  // This session has not reported any key yet, so the consent has nothing to refer to and the
  // connection still fails.
  expect(await failureOf(session({ userDataPath }).connect(trusting))).toMatchObject({ code: 'SSH_HOST_KEY_UNKNOWN' })
  // `first` has reported the old key. The consent does not carry over to the new one, which is
  // reported in its turn and accepted by the next connect.
  await server.changeHostKey()
  const other = await failureOf(first.connect(trusting))
  expect(other).toMatchObject({ code: 'SSH_HOST_KEY_UNKNOWN', fingerprint: shownByTools() })
  await first.connect(trusting)
  expect(pinned()).toEqual({ [entry]: keyInHex() })

  // The same key in another spelling has to count as pinned, since the next connect brings no
  // consent.
  writeFileSync(join(userDataPath, 'ssh-known-hosts.json'), JSON.stringify({ [entry]: withColons(keyInHex()) }))
  const second = session({ userDataPath })
  // The pin is found although `host` differs: its entry is named by hostname and port.
  await second.connect({ ...server.login, host: 'alias' })
  expect(second.status()).toMatchObject({ connected: true, host: 'alias', hostname: '127.0.0.1', port: server.port })

  await server.changeHostKey()
  const changed = await failureOf(second.connect(server.login))
  expect(changed).toMatchObject({ code: 'SSH_HOST_KEY_MISMATCH', savedFingerprint: other.fingerprint })
  // The user's word counts also while a reconnect is under way.
  await Promise.all([failureOf(second.connect(server.login)), second.connect(trusting)])
  // The newly accepted key has replaced the old one under the same name; no second entry is added.
  expect(pinned()).toEqual({ [entry]: keyInHex() })
})

/**
 * Writes "0a1bff" as "0A:1B:FF". The `!` holds because a key has at least one byte, and so one
 * pair of digits.
 */
const withColons = (hex: string) => hex.toUpperCase().match(/../g)!.join(':')

testSsh('two jump hosts lead to the target, each with a key of its own to accept', async () => {
  await using near = await startSshServer()
  await using far = await startSshServer()
  await using target = await startSshServer()
  const userDataPath = tempDir()
  const manager = session({ userDataPath })
  const request = { ...target.login, jumps: [hopTo(near), hopTo(far)] }
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'] }) // no keep-alive tells that a line is dead
  onTestFinished(() => void vi.useRealTimers())
  const asked: number[] = []
  // Each round accepts the key reported by the last failure and gets one machine further: three
  // failures, then a fourth connect that succeeds and ends the loop. Any other failure stops the
  // test at the code check, so the loop can't run on.
  for (let failure = await failureOf(manager.connect(request)); failure; ) {
    expect(failure).toMatchObject({ code: 'SSH_HOST_KEY_UNKNOWN' })
    asked.push(failure.port)
    failure = await failureOf(manager.connect({ ...request, acceptNewHostKey: true }))
  }
  expect(asked).toEqual([near.port, far.port, target.port])
  expect(manager.status()).toMatchObject({ connected: true, port: target.port, viaJump: ['127.0.0.1', '127.0.0.1'] })
  // `SSH_CONNECTION` ends with the port of the server that runs the command, so the target's port
  // shows that it did not run on a jump host.
  const { stdout } = await manager.exec('echo $SSH_CONNECTION', null, 0, { loginFiles: false })
  expect(stdout.trim()).toMatch(new RegExp(` ${target.port}$`))

  // After the computer has slept, a jump host that no longer answers is not waited for.
  near.freezeConnections()
  // Moving the clock fires no faked interval, so the probe alone has to find out that the line is
  // dead.
  vi.setSystemTime(Date.now() + 60_000)
  await manager.probe()
  vi.useRealTimers()
  expect(manager.status().connected).toBe(false)

  // One that dies takes the connection with it. Of the target's death the jump hosts tell no more than an end of the stream.
  let second = manager
  // The new sessions connect without consent because the three keys are pinned in the shared
  // folder.
  for (const dying of [target, near]) {
    const closed = Promise.withResolvers<void>()
    second = session({ userDataPath, onClose: closed.resolve })
    await second.connect(request)
    dying.dropConnections()
    await closed.promise
    expect(second.status().connected).toBe(false)
  }
  // `far` was never cut off itself: its count falls to zero only if the connections behind a dead
  // neighbour are closed too. The servers notice this a little later, hence the poll.
  await expect.poll(() => [far.connections(), target.connections()]).toEqual([0, 0])

  await far.changeHostKey()
  expect(await failureOf(second.connect(request))).toMatchObject({ code: 'SSH_HOST_KEY_MISMATCH', port: far.port })
  // `near` still answers but can't reach `far` any more, so the failure names the port of the hop
  // that was to be reached.
  await far.halt()
  expect(await failureOf(second.connect(request))).toMatchObject({
    code: 'SSH_JUMP_FORWARD_FAILED',
    jumpPort: far.port,
  })
  await second.disconnect()
  await expect.poll(() => near.connections()).toBe(0)
})

testSsh('a server that dies ends the session once, and the same session connects again', async () => {
  await using server = await startSshServer()
  const userDataPath = tempDir()
  let closes = 0
  const manager = session({ userDataPath, onClose: () => void closes++ })
  await failureOf(manager.connect(server.login))
  const trusting = { ...server.login, acceptNewHostKey: true }
  await manager.connect(trusting)
  await manager.connect(trusting) // a fresh connection in place of the first
  // Replacing a connection is not reported as a close, yet the old one has to go: the server's
  // count returns to 1.
  expect(closes).toBe(0)
  await expect.poll(() => server.connections()).toBe(1)

  // The command and the read of an endless file are both under way when the server dies, so each
  // has to fail instead of waiting for ever.
  const running = failureOf(manager.exec('echo half; sleep 60', null, 0, { loginFiles: false }))
  const reading = failureOf(manager.sftpReadFile('/dev/zero', 2 ** 32))
  // Halting before the command has started would test a failed start instead of a lost exit
  // status.
  await expect.poll(() => server.log()).toMatch(/Starting session: command/)
  await server.halt()
  expect(await running).toMatchObject({ code: 'SSH_EXEC_UNKNOWN_STATUS' })
  expect(await reading).toBeInstanceOf(Error)
  await expect.poll(() => closes).toBe(1)
  expect(manager.status()).toMatchObject({ connected: false, host: null })
  expect(await failureOf(manager.sftpStat('/'))).toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  expect(await failureOf(manager.connect(server.login))).toMatchObject({ code: 'SSH_CONN_REFUSED' })

  await server.restart()
  await manager.connect(server.login)
  await manager.disconnect()
  // A disconnect that was asked for does not call `onClose`; the one call is still that of the
  // server's death.
  expect(closes).toBe(1)
  await expect.poll(() => server.connections()).toBe(0)
})

// ---- Hosts that misbehave -----------------------------------------------------------------------------------------

async function startTcpServer(onSocket: (socket: Socket) => void) {
  // Tests poll the size of this set to see whether the client holds a connection, and the hook
  // uses it to destroy what is left.
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    // An 'error' event without a listener would be thrown. `resume` drops what the client sends;
    // unread data would keep the end of the stream from being seen.
    socket
      .on('close', () => sockets.delete(socket))
      .on('error', () => {})
      .resume()
    onSocket(socket)
  })
  // `close` only stops new connections; those already open have to be destroyed one by one.
  onTestFinished(() => {
    server.close()
    for (const socket of sockets) socket.destroy()
  })
  return { sockets, request: { host: '127.0.0.1', port: await listen(server), username: 'ann', password: 'secret' } }
}

// Rows without a code only ask for some `Error`, as the exact failure is left open there.
for (const [why, answer, code] of [
  ['hangs up at once', (socket) => socket.end(), 'SSH_HANDSHAKE_LOST'],
  ['hangs up after its greeting', (socket) => socket.end('SSH-2.0-x\r\n'), 'SSH_HANDSHAKE_LOST'],
  ['resets the connection', (socket) => socket.resetAndDestroy(), 'SSH_HANDSHAKE_LOST'],
  ['is no SSH server', (socket) => socket.end('HTTP/1.1 400 Bad Request\r\n\r\n'.repeat(900)), undefined],
  ['answers garbage', (socket) => socket.end(`SSH-2.0-x\r\n${'\xff\x00garbage'.repeat(9000)}`), undefined],
] as [string, (socket: Socket) => void, string | undefined][])
  test(`a host that ${why} fails the connection`, async () => {
    const { request } = await startTcpServer(answer)
    const failure = await failureOf(session().connect(request))
    expect(failure).toBeInstanceOf(Error)
    if (code) expect(failure).toMatchObject({ code })
  })

test('a host without a name fails the connection', async () => {
  const failure = await failureOf(session().connect({ host: 'timeout.invalid', username: 'ann', password: 'secret' }))
  expect(failure).toMatchObject({ code: 'SSH_HOST_UNREACHABLE' })
})

test('a silent host holds nobody up: another wish or a disconnect ends the attempt', async () => {
  const { sockets, request } = await startTcpServer(() => {})
  const manager = session()
  // The second wish differs from the first only in its password and joins the attempt under way;
  // the third has another port and takes its place.
  const attempts = [request, { ...request, password: 'not used: the attempt is shared' }, { ...request, port: 1 }]
  const [first, same, other] = attempts.map((wish: SshConnectRequest) => failureOf(manager.connect(wish)))
  expect(await first).toMatchObject({ code: 'SSH_CONNECT_ABORTED' })
  // `toBe` compares identity: both callers get the very same error object.
  expect(await same).toBe(await first)
  expect(await other).toMatchObject({ code: 'SSH_CONN_REFUSED' })

  const last = failureOf(manager.connect(request))
  // Waits until the attempt has reached the listener; otherwise the disconnect could come before
  // there is a socket to close.
  await expect.poll(() => sockets.size).toBe(1)
  await manager.disconnect()
  expect(await last).toMatchObject({ code: 'SSH_CONNECT_ABORTED' })
  await expect.poll(() => sockets.size).toBe(0)
})

// The login works on both hosts, but one file service exits at once and the other writes "y" lines
// without end. The session must not pass for connected, nor leave its connection open.
for (const subsystem of ['/bin/false', '/usr/bin/yes'])
  testSsh(`a host whose file service is ${subsystem} can't be connected`, async () => {
    await using server = await startSshServer({ config: [`Subsystem sftp ${subsystem}`] })
    const manager = session()
    await failureOf(manager.connect(server.login))
    expect(await failureOf(manager.connect({ ...server.login, acceptNewHostKey: true }))).toBeInstanceOf(Error)
    expect(manager.status().connected).toBe(false)
    await expect.poll(() => server.connections()).toBe(0)
  })
