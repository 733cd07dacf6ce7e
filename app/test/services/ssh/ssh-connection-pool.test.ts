/*
 * Checks the pool that shares SSH sessions between the folders of an endpoint: counting holders,
 * closing what is idle or over the cap, and keeping a refused login from being repeated. Many
 * tests use `fakePool`, whose managers only flip a flag, so order and timing can be steered
 * through `state` and read back from `log`, `made` and `hosts`. The others connect to servers
 * started by the fixtures and look at what reaches them. Long waits are played by moving the
 * clock.
 */
import { copyFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SshTarget } from '../../../src/foundation/workspace/target.ts'
import {
  createSshConnectionPool,
  type SshConnectionPoolOptions,
} from '../../../src/services/ssh/ssh-connection-pool.ts'
import type { SshConnectRequest, SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { addToAgent, startAgent } from '../../fixtures/ssh/ssh-agent.ts'
import { connectTrusting, failureOf, startSshServer, testSsh, writeKeyPair } from '../../fixtures/ssh/ssh-server.ts'
import { startStrictServer } from '../../fixtures/ssh/strict-server.ts'

const targetOf = (host: string, remotePath = '/'): SshTarget => ({
  kind: 'ssh',
  host,
  port: 22,
  username: 'ann',
  remotePath,
})
const wish = (host: string): SshConnectRequest => ({ host, username: 'ann', password: 'secret' })

/** A pool whose sessions connect at once; a disconnect waits for `gate`. */
function fakePool(options: SshConnectionPoolOptions = {}) {
  const log: string[] = []
  const made: string[] = []
  // Managers read both fields at the moment of a call, so a test can swap them midway. A new
  // `gate` also holds up a `connect` made from then on.
  const state = { gate: Promise.resolve() as Promise<unknown>, inUse: '' }
  const createManager = (key: string) => {
    made.push(key)
    const [username = '', host = ''] = key.split(/[@:]/)
    let connected = false
    return {
      async connect() {
        await state.gate
        connected = true
      },
      async disconnect() {
        // The flag falls before the wait, so `hosts` no longer lists an endpoint whose disconnect
        // is still pending.
        connected = false
        await state.gate
      },
      status: () => (connected ? { connected, host, username, port: 22, authType: 'password' } : { connected }),
      isInUse: () => host === state.inUse,
      getHomeDir: () => `/home/${host}`,
      exec: async () => ({ stdout: host }),
    } as unknown as SshSessionManager
  }
  const pool = createSshConnectionPool({ log: (line) => log.push(line), createManager, ...options })
  // A key made twice would be listed twice while connected, so these lists also show that a
  // manager was used again.
  const hosts = () => made.map((key) => key.split(/[@:]/)[1]!).filter((host) => pool.isConnected(targetOf(host)))
  return { pool, log, made, state, hosts }
}

test('folders of one host share a connection, which stays while somebody holds it', async () => {
  const { pool, made, hosts, log } = fakePool()
  const repository = targetOf('a', '/srv/repo')
  const worktree = targetOf('a', '/srv/repo/.zolvar/worktrees/x/main')
  const [one, two] = await Promise.all([pool.acquire(repository, wish('a')), pool.acquire(worktree, wish('a'))])
  expect(one).toBe(two)
  expect(made).toHaveLength(1)
  // Two folders hold the endpoint; one release leaves a count of 1, which is enough to turn down
  // the plain disconnect but not the forced one.
  pool.release(worktree)
  await pool.disconnectEndpoint(repository)
  expect(log).toEqual(['SSH pool skip disconnect ann@a:22 (refCount=1)'])
  expect(hosts()).toEqual(['a'])
  await pool.disconnectEndpoint(repository, { force: true })
  expect(pool.getEntry('ann@a:22')).toBeNull()

  // Without a request there is nothing to log in with. The failed `acquire` leaves an entry
  // behind, but its hold is taken back.
  expect(await failureOf(pool.acquire(repository))).toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  expect(pool.getEntry('ann@a:22')).toMatchObject({ refCount: 0 })
  expect(await failureOf(pool.acquire({ kind: 'local', path: '/' }))).toMatchObject({ code: 'SSH_INVALID_TARGET' })
  // `b` has no entry to hold. The second hold by the same target does not count again, hence the 1
  // below.
  expect([pool.holdEndpoint(targetOf('b')), pool.holdEndpoint(repository), pool.holdEndpoint(repository)]).toEqual([
    null,
    expect.anything(),
    expect.anything(),
  ])
  expect(pool.getEntry('ann@a:22')).toMatchObject({ refCount: 1 })
})

test('over the cap the endpoint that was used least recently goes, but never one that is held', async () => {
  // Only the date is faked: promises and real timers keep running, and the steps of 10 ms give
  // each endpoint a distinct last use.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { pool, hosts } = fakePool({ maxConnections: 2 })
  for (const host of ['a', 'b', 'c']) {
    await pool.connect(targetOf(host), wish(host))
    if (host === 'a') pool.holdEndpoint(targetOf('a'))
    vi.advanceTimersByTime(10)
  }
  // `c` is the third where two are allowed; `a` is older than `b` but held, so `b` goes.
  expect(hosts()).toEqual(['a', 'c'])
  pool.holdEndpoint(targetOf('c'))
  // Both others are held now, so `d` comes on top of the cap instead of being refused. It has no
  // holder itself and makes room for `e`.
  expect(await pool.connect(targetOf('d'), wish('d'))).toMatchObject({ connected: true })
  await pool.acquire(targetOf('e'), wish('e'))
  expect(hosts()).toEqual(['a', 'c', 'e'])
})

test('a release clears out idle endpoints, except those wanted again meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { pool, hosts, log, state } = fakePool({ idleTtlMs: 1, maxConnections: 5 }) // half a minute at least
  for (const host of ['a', 'b', 'c', 'shell']) await pool.connect(targetOf(host), wish(host))
  state.inUse = 'shell'
  await pool.acquire(targetOf('d'), wish('d'))
  // The 1 ms asked for is raised to 30,000: at 29,999 nobody has been idle for long enough, one
  // millisecond later `a`, `b` and `c` have. `shell` is just as old but in use, and `d` has only
  // just been released.
  vi.advanceTimersByTime(29_999)
  pool.release(targetOf('d'))
  expect(hosts()).toEqual(['a', 'b', 'c', 'shell', 'd'])

  const gate = Promise.withResolvers<void>()
  state.gate = gate.promise
  vi.advanceTimersByTime(1)
  // The clearing goes on after this call has returned, one endpoint at a time: `a` waits at the
  // gate while `b` and `c` are still connected.
  pool.release(targetOf('d'))
  expect(hosts()).toEqual(['b', 'c', 'shell', 'd'])
  const again = pool.connect(targetOf('a'), wish('a')) // it has no holder yet
  gate.resolve()
  await again
  await expect.poll(() => log).toHaveLength(3)
  expect(log).toEqual([
    'SSH pool keep ann@a:22 (acquired during evict)',
    'SSH pool evicted idle ann@b:22',
    'SSH pool evicted idle ann@c:22',
  ])
  expect(hosts()).toEqual(['a', 'shell', 'd'])
})

test('who comes while an endpoint is disconnected gets a session that lives', async () => {
  const { pool, hosts, state } = fakePool()
  await pool.connect(targetOf('a'), wish('a'))
  const gate = Promise.withResolvers<void>()
  state.gate = gate.promise
  const gone = pool.disconnectEndpoint(targetOf('a'))
  const next = pool.acquire(targetOf('a'), wish('a'))
  gate.resolve()
  await Promise.all([gone, next])
  // The manager handed to the caller must be the one the pool lists as connected, even though the
  // disconnect began first.
  expect(pool.getConnectedManager(targetOf('a'))).toBe(await next)
  await pool.disconnectAll()
  expect(hosts()).toEqual([])
})

test('the facade follows the active workspace and never falls back to another host', async () => {
  const { pool } = fakePool()
  let active: SshTarget | null = targetOf('a')
  const facade = pool.createFacade(() => active)
  expect(await facade.connect(wish('a'))).toMatchObject({ connected: true, host: 'a' })
  await facade.connect(wish('a'))
  expect(pool.getEntry('ann@a:22')).toMatchObject({ refCount: 1 })
  await pool.connect(targetOf('b'), wish('b'))
  expect(await facade.exec('true')).toMatchObject({ stdout: 'a' })

  // The target is asked for anew, so the switch takes effect at once. `c` has no connection, and
  // the open ones to `a` and `b` must not answer in its place.
  active = targetOf('c')
  expect(facade.status()).toEqual({ connected: false })
  expect(facade.getHomeDir()).toBe('')
  expect(await failureOf(facade.exec('true'))).toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  active = null
  expect(facade.getHomeDir()).toBe('/home/b') // the newest
  // Without an active workspace the newest connection is meant, so this closes `b`; the lookup for
  // `b` then finds `a`, the one that is left.
  await facade.disconnect()
  expect(pool.findConnectedEndpoint(targetOf('b'))).toEqual({
    host: 'a',
    port: 22,
    username: 'ann',
    authType: 'password',
  })
})

testSsh('a connection that breaks is reported with its endpoint', async () => {
  await using server = await startSshServer()
  const { host, port, username, login } = server
  const target: SshTarget = { kind: 'ssh', host, port, username, remotePath: '/' }
  const closed = Promise.withResolvers<string>()
  const pool = createSshConnectionPool({ userDataPath: tempDir(), onTargetClose: closed.resolve })
  onTestFinished(() => pool.disconnectAll())
  await connectTrusting((request) => pool.connect(target, request), login)
  server.dropConnections()
  expect(await closed.promise).toBe(`${username}@${host}:${port}`)
  expect(pool.isConnected(target)).toBe(false)
  await pool.connect(target, login)
  expect(pool.isConnected(target)).toBe(true)
})

test('a refused password is sent by itself once more after a while, alone or after keys; then only by hand', async () => {
  const { seen, port } = await startStrictServer((context) => context.reject(['publickey', 'password']))
  const target = { ...targetOf('127.0.0.1'), port }
  const pool = createSshConnectionPool({ userDataPath: tempDir() })
  const login = { ...wish('127.0.0.1'), port, unattended: true }
  const withKey = () => ({
    methods: ['key', 'password'] as const,
    privateKeyPath: writeKeyPair(join(tempDir(), 'key')),
  })
  const connect = (request: SshConnectRequest) => pool.connect(target, request)
  await failureOf(connectTrusting(connect, login))
  const start = Date.now()
  // Minutes count from the first refusal, not from the row before. The password goes out again
  // somewhere between 19 and 21; after that second refusal it is kept back even at 300, while a
  // new key is still offered and a connect by hand sends the password regardless.
  for (const [minutes, more, offered] of [
    [19, {}, []],
    [21, withKey(), ['none', 'publickey', 'password']],
    [300, {}, []],
    [300, withKey(), ['none', 'publickey']],
    [300, { unattended: false }, ['none', 'password']],
  ] satisfies [number, SshConnectRequest, string[]][]) {
    seen.length = 0
    vi.setSystemTime(start + minutes * 60_000)
    expect(await failureOf(connect({ ...login, ...more }))).toMatchObject({ code: 'SSH_LOGIN_REFUSED' })
    expect(seen, `after ${minutes} minutes`).toEqual(offered)
  }
})

testSsh('a refused login is not sent again by itself, until it has changed or somebody has connected', async () => {
  await using server = await startSshServer()
  const { host, port, username, login, authorizedKeys } = server
  const target: SshTarget = { kind: 'ssh', host, port, username, remotePath: '/' }
  const pool = createSshConnectionPool({ userDataPath: tempDir() })
  onTestFinished(() => pool.disconnectAll())
  const agentSocket = await startAgent(tempDir())
  const byHand = { ...login, methods: ['agent'] as const, agentSocket }
  // Splitting gives one more than the connections logged, which does not matter because only the
  // difference is used.
  const tries = () => server.log().split('Connection from').length
  const connect = async (request: SshConnectRequest) => {
    const before = tries()
    const failure = await failureOf(pool.connect(target, request))
    return [failure?.code, tries() - before]
  }
  const byItself = () => connect({ ...byHand, unattended: true })
  await failureOf(connectTrusting((request) => pool.connect(target, request), byHand))
  // The 0 means that the refusal came without any connection to the server.
  expect(await byItself()).toEqual(['SSH_LOGIN_REFUSED', 0])
  addToAgent(agentSocket, login.privateKeyPath)
  expect(await byItself()).toEqual([undefined, 1])

  // Moving the file makes the server refuse a key it accepted before. Moving it back changes
  // nothing about the login on this side, so it stays refused until a connect by hand succeeds.
  renameSync(authorizedKeys, `${authorizedKeys}.away`)
  await pool.disconnectEndpoint(target)
  expect(await byItself()).toEqual(['SSH_LOGIN_REFUSED', 1])
  renameSync(`${authorizedKeys}.away`, authorizedKeys)
  expect(await byItself()).toEqual(['SSH_LOGIN_REFUSED', 0])
  expect(await connect(byHand)).toEqual([undefined, 1])
  await pool.disconnectEndpoint(target)
  expect(await byItself()).toEqual([undefined, 1])

  await pool.disconnectEndpoint(target)
  const privateKeyPath = writeKeyPair(join(tempDir(), 'key'))
  const byKey = () => connect({ ...login, privateKeyPath, unattended: true })
  expect([await byKey(), await byKey()].flat()).toEqual(['SSH_LOGIN_REFUSED', 1, 'SSH_LOGIN_REFUSED', 0])
  vi.setSystemTime(Date.now() + 6 * 60_000)
  expect(await byKey(), 'keys lock no account').toEqual(['SSH_LOGIN_REFUSED', 1])
  // The path stays the same and only the content of the file changes; that is enough to count as a
  // different login.
  copyFileSync(login.privateKeyPath, privateKeyPath)
  expect(await byKey()).toEqual([undefined, 1])

  await pool.disconnectEndpoint(target)
  await server.halt()
  // A server that cannot be reached has refused no login, so nothing keeps the next try from going
  // out.
  expect(await byItself()).toEqual(['SSH_CONN_REFUSED', 0])
  await server.restart()
  expect(await byItself()).toEqual([undefined, 1])
})
