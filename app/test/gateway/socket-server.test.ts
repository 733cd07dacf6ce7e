/*
 * Talks to running gateways as an outside client does, over the private socket or, with
 * ZOLVIA_GATEWAY_PORT set, over TCP. startGateway starts one and gathers its log; connect opens a
 * WebSocket whose send resolves with the next frame to arrive, so a test reads as questions and
 * answers. The tests follow the listener from taking its address, alone or against a rival, to its
 * stop. What the two helpers open is closed through onTestFinished, even after a failed assertion.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import {
  createConnectionForEndpoint,
  type GatewayEndpoint,
  isEndpointListening,
  webSocketUrlForEndpoint,
} from '../../src/gateway/endpoint.ts'
import { createLocalGateway } from '../../src/gateway/local-gateway.ts'
import { tempHome } from '../fixtures/files/temp-dir.ts'
import { freePort } from '../fixtures/network/listen.ts'

/**
 * start returns before anything listens, so `listening` is a function to await before connecting.
 */
function startGateway(userDataPath: string) {
  const log: string[] = []
  const gateway = createLocalGateway({
    userDataPath,
    readableDir: join(userDataPath, 'readable'),
    log: (line) => log.push(line),
  })
  // This runs also after tests that stopped the gateway themselves, so stop has to bear a second
  // call.
  onTestFinished(() => gateway.stop())
  gateway.start()
  return { gateway, log, listening: () => expect.poll(() => gateway.getInfo().listening, { interval: 2 }).toBe(true) }
}

/** A client that gives the frames in the order in which they come. */
async function connect(endpoint: GatewayEndpoint) {
  // For an endpoint that needs no connection of its own kind this is undefined, and then ws
  // connects by the URL alone.
  const createConnection = createConnectionForEndpoint(endpoint)
  const socket = new WebSocket(webSocketUrlForEndpoint(endpoint), createConnection && { createConnection })
  onTestFinished(() => socket.terminate())
  // At most one of these two lists holds anything: frames that nobody has asked for yet, or
  // receivers for which no frame has come. Both are emptied from the front, which keeps the order.
  const frames: unknown[] = []
  const waiting: ((frame: unknown) => void)[] = []
  socket.on('message', (data) => {
    const frame = JSON.parse(String(data))
    const next = waiting.shift()
    if (next) next(frame)
    else frames.push(frame)
  })
  // Made at once, so that a close is kept even if it comes before a test awaits it. The text is
  // code, blank, reason: `4003 auth failed`, or `1006 ` without a reason.
  const closed = new Promise<string>((done) => socket.on('close', (code, reason) => done(`${code} ${reason}`)))
  await new Promise((done, fail) => socket.once('open', done).once('error', fail))
  const receive = () => (frames.length ? Promise.resolve(frames.shift()) : new Promise((done) => waiting.push(done)))
  // A string goes out as it is, which lets a test send broken JSON. The answer is simply the next
  // frame, not matched by id, so an event in between would be taken for it.
  const send = (frame: unknown) => {
    socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame))
    return receive()
  }
  return { send, receive, closed }
}

test('a private socket serves calls in the scope of their session, until the gateway stops', async () => {
  const userDataPath = join(tempHome(), 'data')
  const { gateway, listening } = startGateway(userDataPath)
  await listening()
  gateway.setSessionWorkspaceContext('s1', userDataPath)
  const { send, receive } = await connect(gateway.endpoint)
  const error = (code: string, message: string, id: unknown = null) => ({
    v: 1,
    type: 'error',
    id,
    error: { code, message },
  })
  const failure = (id: unknown, code: string, message: string, more = {}) => ({
    v: 1,
    type: 'result',
    id,
    ok: false,
    error: { code, message, ...more },
  })

  // No auth frame comes before this call: the private socket serves it without one, unlike TCP.
  expect(
    await send({ type: 'call', id: 7, method: 'permissions.sandbox_state', params: { sessionId: 's1' } }),
  ).toMatchObject({
    v: 1,
    type: 'result',
    id: 7,
    ok: true,
    data: { sessionId: 's1', workspaceRoots: expect.arrayContaining([userDataPath]) },
  })
  const workspaceRoot = 'ssh://ann@box/srv'
  // Malformed frames get an answer and leave the connection usable for the next row. The id is
  // null where none was given. A type of `{ toString: 1 }` can't be turned into text by String,
  // which would throw, so it is shown as JSON. The method `toString`, a name that plain objects
  // inherit, must be unknown.
  for (const [frame, answer] of [
    ['{', error('BAD_JSON', 'invalid json')],
    ['5', error('UNKNOWN_TYPE', 'undefined')],
    [{ type: 'ping', id: 'x' }, error('UNKNOWN_TYPE', 'ping', 'x')],
    [{ type: { toString: 1 } }, error('UNKNOWN_TYPE', '{"toString":1}')],
    [
      { type: 'auth', token: 'any' },
      { v: 1, type: 'auth_ok', id: null },
    ],
    [{ type: 'call', id: 1, method: 'toString' }, failure(1, 'UNKNOWN_METHOD', 'toString')],
    [
      { type: 'call', id: 2, method: 'codebase.status', params: { workspaceRoot } },
      failure(2, 'REMOTE_TARGET_UNRESOLVED', expect.stringContaining(workspaceRoot), {
        retryable: false,
        suggestedFix: expect.any(String),
      }),
    ],
  ] as const)
    expect(await send(frame)).toEqual(answer)

  gateway.broadcastEvent('x.changed', { n: 1 })
  expect(await receive()).toEqual({ v: 1, type: 'event', event: 'x.changed', data: { n: 1 } })
  // A plain HTTP request on the same socket file gets 426, Upgrade Required.
  const status = await new Promise((done) =>
    request({ socketPath: join(userDataPath, 'gateway.sock') }, (response) => done(response.statusCode)).end(),
  )
  expect(status).toBe(426)

  await gateway.stop()
  expect(existsSync(join(userDataPath, 'gateway.sock'))).toBe(false)
  // Stopping removes the file, yet a client that is still connected gets a clear refusal instead
  // of silence.
  expect(await send({ type: 'call', id: 3, method: 'permissions.get' })).toEqual(
    failure(3, 'GATEWAY_STOPPING', 'Gateway 正在关闭'),
  )
})

test('one gateway holds the socket; a file left by a crash is replaced', async () => {
  const userDataPath = join(tempHome(), 'data')
  const first = startGateway(userDataPath)
  await first.listening()
  const second = startGateway(userDataPath)
  // Losing the socket throws nothing from start; it shows in the log, and calls within the process
  // still work.
  await expect.poll(() => second.log.at(-1)).toContain('已被占用：另一个实例在听')
  expect(second.gateway.getInfo()).toMatchObject({ listening: false, rpcReady: true })
  // The loser must not delete the file on which the first one listens.
  await second.gateway.stop()
  expect(await isEndpointListening(first.gateway.endpoint)).toBe(true)

  await first.gateway.stop()
  expect(await isEndpointListening(first.gateway.endpoint)).toBe(false)
  // Stands in for the file that a killed process leaves: it exists, but nobody answers behind it.
  writeFileSync(join(userDataPath, 'gateway.sock'), '')
  const third = startGateway(userDataPath)
  await third.listening()
  expect(third.log).toContain(`清掉上次残留的 gateway socket: ${join(userDataPath, 'gateway.sock')}`)
})

test('of two that start at the same moment after a crash one gets the socket, and the other leaves it', async () => {
  const userDataPath = tempHome()
  writeFileSync(join(userDataPath, 'gateway.sock'), '') // refuses connections as an abandoned socket does
  const both = [startGateway(userDataPath), startGateway(userDataPath)]
  // Either may win, so the states are sorted: false comes before true.
  const listening = () => both.map(({ gateway }) => gateway.getInfo().listening).sort()
  await expect.poll(listening).toEqual([false, true])
  await both.find(({ gateway }) => !gateway.getInfo().listening)?.gateway.stop()
  expect(existsSync(join(userDataPath, 'gateway.sock'))).toBe(true)
})

test('a port that is none leaves the gateway working in its process', async () => {
  // Ports end at 65535, so listening on this one fails.
  vi.stubEnv('ZOLVIA_GATEWAY_PORT', '70000')
  const { gateway, log } = startGateway(join(tempHome(), 'data'))
  expect(await isEndpointListening(gateway.endpoint)).toBe(false)
  expect(log.at(-1)).toMatch(/^gateway listener error \(ws:\/\/127\.0\.0\.1:70000\): /)
  expect(gateway.getInfo()).toMatchObject({ listening: false, rpcReady: true })
})

test('a TCP client sends the token first', async () => {
  const userDataPath = join(tempHome(), 'data')
  const port = await freePort()
  vi.stubEnv('ZOLVIA_GATEWAY_PORT', String(port))
  const { gateway, listening } = startGateway(userDataPath)
  await listening()
  const { token, url } = gateway.getInfo()
  expect(token).toMatch(/^[0-9a-f]{48}$/)
  expect(url).toBe(`ws://127.0.0.1:${port}`)

  const good = await connect(gateway.endpoint)
  const call = { type: 'call', id: 1, method: 'permissions.get' }
  // The refusal doesn't close the connection: the same client authenticates with its next frame.
  expect(await good.send(call)).toMatchObject({ type: 'error', id: 1, error: { code: 'NOT_AUTHED' } })
  expect(await good.send({ type: 'auth', id: 2, token })).toEqual({ v: 1, type: 'auth_ok', id: 2 })
  const big = { ...call, params: { text: 'x'.repeat(100_000) } }
  expect(await good.send(big)).toMatchObject({ ok: true })
  // The frame that was accepted after authentication cuts off a client without it. 1006 is what a
  // client reports when no close frame came.
  const stranger = await connect(gateway.endpoint)
  void stranger.send(big)
  expect(await stranger.closed, 'nobody else may send so much').toBe('1006 ')
  const bad = await connect(gateway.endpoint)
  expect(await bad.send({ type: 'auth', token: 'x' })).toMatchObject({ error: { code: 'AUTH_FAILED' } })
  expect(await bad.closed).toBe('4003 auth failed')

  // Only these two timers are faked, so that sockets and polling go on. It must happen before the
  // silent client connects, or its timeout would run on the real clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const silent = await connect(gateway.endpoint)
  await good.send(call) // the gateway has met the silent one by now
  vi.advanceTimersByTime(15_000)
  expect(await silent.closed).toBe('4001 auth timeout')
})
