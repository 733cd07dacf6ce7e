/*
 * Drives a MobileBridge over real HTTP, TLS and WebSocket connections on loopback addresses.
 * createBridge sets the environment, builds the bridge on a mocked gateway and returns pair, which
 * opens a socket and authenticates it with the bridge's token; a test has to start the bridge
 * before it pairs. From there the tests follow what a connection may do before and after
 * authentication, how many connections are kept, and how a camera request travels to a phone and
 * back as one result. Where a delay matters, setTimeout is faked for that stretch.
 */
import { once } from 'node:events'
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { connect as connectTls } from 'node:tls'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { AgentService } from '../../../src/entrances/agent-service.ts'
import { MobileBridge } from '../../../src/entrances/mobile/mobile-bridge.ts'
import { createPhoneCameraSource } from '../../../src/services/cameras/phone-camera.ts'
import { MAX_BASE64_CHARS } from '../../../src/services/cameras/photo.ts'
import { ownLoopbackAddress } from '../../fixtures/desktop/desktop-program.ts'
import { type Frame, openSocket } from '../../fixtures/desktop/web-server.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { freePort } from '../../fixtures/network/listen.ts'
import { until } from '../../fixtures/waiting.ts'

// Environment stubs and fake timers belong to the whole process, so they would leak into the next
// test if one failed halfway.
afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

/**
 * The variables are stubbed before the constructor runs, since bridge.port is read right after it.
 * 'none' is no port number, and the bridge then takes 17331, as the first test's URL shows.
 * Bridges can share that number because each gets its own host, unless a test passes the same one
 * on purpose.
 */
function createBridge({ host = ownLoopbackAddress(), port = 'none', userDataPath = tempDir() } = {}) {
  vi.stubEnv('ZOLVAR_MOBILE_HOST', host)
  vi.stubEnv('ZOLVAR_MOBILE_PORT', port)
  // Answers every call with an empty list, and records it, so a test can prove that nothing got
  // through to the gateway.
  const invokeRpc = vi.fn().mockResolvedValue([])
  const agentService = new AgentService({ gateway: { invokeRpc, getWorkspace: vi.fn() }, userDataPath })
  const log: string[] = []
  const bridge = new MobileBridge({ agentService, userDataPath, log: (line) => log.push(line) })
  onTestFinished(() => bridge.stop())
  const socketUrl = `ws://${host}:${bridge.port}/ws`

  async function pair(capabilities: unknown = [], url = socketUrl) {
    // The bridge makes its own certificate, which no authority vouches for, so wss would fail with
    // the usual check.
    const phone = await openSocket(url, { rejectUnauthorized: false })
    expect(await phone.ask({ type: 'auth', token: bridge.getInfo().token, capabilities })).toMatchObject({
      type: 'auth_ok',
      data: { ok: true, mode: 'lan', active: [] },
    })
    return phone
  }
  return { bridge, host, socketUrl, pair, invokeRpc, log }
}

test('keeps one private token, and names only addresses on which it listens', async () => {
  const userDataPath = tempDir()
  const file = join(userDataPath, 'mobile-bridge-token.txt')
  // A file with nothing but white space counts as having no token, so a new one is made and
  // written over it.
  writeFileSync(file, ' \n')
  const { bridge, host, log } = createBridge({ userDataPath })
  const { token, urls } = await bridge.start()
  expect(token).toMatch(/^[0-9a-f]{36}$/)
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual([token, 0o600])
  expect(urls).toEqual([`http://${host}:17331/#token=${token}`])
  expect(log.join()).not.toContain(token)

  const second = createBridge({ host, userDataPath }).bridge
  await expect(second.start()).rejects.toMatchObject({ code: 'EADDRINUSE' })
  // The retry now waits until the test runs it, which must come after the first bridge has let go
  // of the port. Network events stay real.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await second.startOnceFree(() => {})
  expect(second.getInfo().urls).toEqual([])
  bridge.stop()
  vi.runOnlyPendingTimers()
  vi.useRealTimers()
  // Same host, port and token file, hence the same URLs as the first bridge had.
  await until(() => second.getInfo().urls).toEqual(urls)

  // A path to a file is given where a directory is needed, so the token can't be saved. The bridge
  // still starts, with a token of another length.
  const local = await createBridge({
    host: 'localhost',
    port: String(await freePort()),
    userDataPath: file,
  }).bridge.start()
  expect(local.token, 'for this run, since no file can be had').toHaveLength(24)
  expect((await fetch(new URL('/api/info', local.urls[0]))).status).toBe(200)
})

test('serves the page and nothing beside it', async () => {
  const { bridge, host } = createBridge()
  await bridge.start()
  for (const [path, status, type, headers] of [
    ['/', 200, 'text/html; charset=utf-8'],
    ['/x/../index.html', 200, 'text/html; charset=utf-8'],
    ['/styles.css?v=1', 200, 'text/css; charset=utf-8'],
    ['/icon-192.png', 200, 'application/octet-stream'],
    ['/api/version', 200, 'application/json; charset=utf-8'],
    ['/../pages-stamp.json', 404],
    ['/%2e%2e/pages-stamp.json', 404],
    ['/\\..\\pages-stamp.json', 404],
    ['/..%2fpages-stamp.json', 403],
    ['/%00', 404],
    ['/', 404, undefined, { Host: 'no host' }],
  ] as const) {
    // The plain http client sends the path as written, whereas fetch would resolve the dots before
    // the server saw them.
    const [response] = await once(get({ host, port: bridge.port, path, headers }), 'response')
    // resume() discards the body, so that the connection can finish, and returns the response. A
    // 404 row names no type and so demands that the header be absent.
    expect([response.resume().statusCode, response.headers['content-type']], path).toEqual([status, type])
  }
})

test('takes https on the same port, and shows one certificate for as long as it holds', async () => {
  const userDataPath = tempDir()
  // Each call is a fresh bridge on the same data. Two phones connect at once, so a certificate
  // made twice in the race would show as two fingerprints.
  async function shown() {
    const { bridge, host } = createBridge({ userDataPath })
    await bridge.start()
    const phones = [0, 1].map(() => connectTls({ host, port: bridge.port, rejectUnauthorized: false }))
    await Promise.all(phones.map((phone) => once(phone, 'secureConnect')))
    const [certificate, other] = phones.map((phone) => phone.getPeerX509Certificate()!)
    expect(other!.fingerprint256).toBe(certificate!.fingerprint256)
    for (const phone of phones) phone.destroy()
    bridge.stop()
    return certificate!
  }
  const { fingerprint256, subjectAltName, validFromDate, validToDate } = await shown()
  expect(subjectAltName).toMatch(/DNS:localhost$/)
  // 800 days in milliseconds.
  expect(Number(validToDate) - Number(validFromDate)).toBe(800 * 24 * 60 * 60 * 1000)
  expect((await shown()).fingerprint256).toBe(fingerprint256)
  const file = join(userDataPath, 'mobile-bridge.key')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // Cuts off the first line of the PEM text, without which the key can't be read; the next bridge
  // must then come up with a new certificate instead of failing.
  writeFileSync(file, readFileSync(file, 'utf8').replace(/^-.*\n/, '')) // damaged
  expect((await shown()).fingerprint256).not.toBe(fingerprint256)
})

test('machines that only hold connections get so many, and shut no phone out', async () => {
  const { bridge, host, socketUrl, pair } = createBridge()
  await bridge.start()
  const paired = [await pair(), await pair([], socketUrl.replace('ws:', 'wss:'))]
  // 300 sockets come from four source addresses, 75 from each, and say nothing. The error handler
  // is needed because a refused one may be reset, and an unheard 'error' event would end the run.
  const sockets = Array.from({ length: 300 }, (_, at) =>
    connect({ port: bridge.port, host, localAddress: `127.0.9.${1 + (at % 4)}` }).on('error', () => {}),
  )
  onTestFinished(() => sockets.forEach((socket) => void socket.destroy()))
  const isEnded = (socket: Socket) => socket.closed || socket.readableEnded || socket.destroyed
  // A socket has to be read before its end is noticed, hence resume() in each poll. 256 stay and
  // 44 are turned away.
  await expect.poll(() => sockets.filter((socket) => !isEnded(socket.resume())).length).toBe(256)
  // One phone pairs after the crowd has settled and two were there before it; all three must still
  // get answers.
  for (const phone of [await pair(), ...paired])
    expect(await phone.ask({ type: 'call', method: 'sessions.list' })).toMatchObject({ ok: true })
})

test('without the token nothing is read, heard or done', async () => {
  const { bridge, socketUrl, pair, invokeRpc } = createBridge()
  const { token } = await bridge.start()
  await expect(openSocket(socketUrl, { origin: 'http://elsewhere.test' })).rejects.toThrow('403')
  await expect(openSocket(socketUrl.replace('/ws', '/gateway'))).rejects.toThrow('400')

  const stranger = await openSocket(socketUrl)
  // Nobody is authenticated yet, so this event must not turn up among the stranger's frames, which
  // are counted below.
  bridge.broadcast({ type: 'task.queued' })
  // 'null' is valid JSON but no message, so it is refused like the broken text. The deeply nested
  // id has to survive parsing and gets the same answer as any other early message.
  for (const text of ['{', 'null', `{"id":${'['.repeat(20_000)}${']'.repeat(20_000)}}`]) stranger.socket.send(text)
  await stranger.ask({ type: 'call', method: 'sessions.list' })
  expect(stranger.frames.map(({ error }) => error)).toEqual(['BAD_JSON', 'BAD_JSON', 'NOT_AUTHED', 'NOT_AUTHED'])
  // The same amount is accepted further down from a paired phone; here it costs the connection.
  stranger.socket.send('x'.repeat(5_000_000))
  await once(stranger.socket, 'close')

  for (const wrong of [undefined, '', token.toUpperCase(), [token]]) {
    const guesser = await openSocket(socketUrl)
    // The right token follows at once, and then a call. After one wrong guess neither may be
    // heard: a single AUTH_FAILED and the close are all that comes.
    for (const guess of [wrong, token]) guesser.socket.send(JSON.stringify({ type: 'auth', token: guess }))
    guesser.socket.send(JSON.stringify({ type: 'call', method: 'sessions.list' }))
    expect((await once(guesser.socket, 'close'))[0]).toBe(4003)
    expect(guesser.frames).toEqual([{ type: 'error', id: null, error: 'AUTH_FAILED' }])
  }
  expect(invokeRpc).not.toHaveBeenCalled()

  // Faked before the sockets open, so that the time allowed for authentication is measured by the
  // fake clock. After 15 seconds the silent socket is closed, while the paired one must live on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const [silent, phone] = [await openSocket(socketUrl), await pair()]
  vi.advanceTimersByTime(15_000)
  expect((await once(silent.socket, 'close'))[0]).toBe(4001)
  vi.useRealTimers()

  expect(await phone.call('service.info', { large: 'x'.repeat(5_000_000) })).toMatchObject({ ok: true })
  expect(await phone.ask({ type: 'ping' })).toMatchObject({ error: 'UNKNOWN_TYPE' })
  await expect(phone.call('task.submit', { text: ' ' })).rejects.toMatchObject({ code: 'INVALID_TEXT' })
  // 'constructor' exists on any plain object, so a careless lookup would take it for a method.
  for (const [method, message] of [
    ['desktop.loop_run', '未知方法: desktop.loop_run'],
    ['constructor', '未知方法: constructor'],
    ['messages.list', 'sessionId 必填'],
  ] as const)
    await expect(phone.call(method)).rejects.toMatchObject({ code: 'EXEC_ERROR', message })
})

test('a phone that stops reading is spared the progress, and still hears the end', async () => {
  const { bridge, pair } = createBridge()
  await bridge.start()
  const phone = await pair()
  // With nobody reading, frames pile up on the bridge's side. The loop offers 1000 of 200,000
  // characters, and fewer than 200 may arrive in the end, yet the final event must be among them.
  phone.socket.pause()
  const streamContent = 'x'.repeat(200_000)
  for (let count = 0; count < 1000; count++) bridge.broadcast({ type: 'task.progress', streamContent })
  bridge.broadcast({ type: 'task.completed' })
  phone.socket.resume()
  await phone.nextEvent(({ type }) => type === 'task.completed')
  expect(phone.frames.length).toBeLessThan(200)
})

test('a look goes to the newest phone with a camera, and ends as one photo or one failure', async () => {
  const { bridge, socketUrl, pair } = createBridge()
  await bridge.start()
  const { capture } = createPhoneCameraSource({ getBridge: () => bridge })
  // The default argument starts a new capture on each call; a capture already under way can be
  // passed instead.
  const failureOf = async (look = capture({})) => Reflect.get(await look, 'errorCode')
  const window = await openSocket(socketUrl)
  // A page in the authentication marks a browser window, which must not be counted as a phone.
  expect(await window.ask({ type: 'auth', token: bridge.getInfo().token, page: 'p' })).toMatchObject({
    type: 'auth_ok',
  })
  expect(await failureOf(), 'the window in a browser is no phone').toBe('CAMERA_NO_DEVICE')
  await pair(['microphone'])
  // A phone is there now, but without a camera, which is a different failure from having no phone
  // at all.
  expect(await failureOf()).toBe('CAMERA_NO_BRIDGE')
  // Paired one after the other, so the second is the newest. Its padded ' camera ' must count as
  // the capability.
  const [older, phone] = [await pair(['camera']), await pair([' camera '])]

  // Earlier frames are cleared so that next() can't pick up an old request. The capture is started
  // but not awaited, since it ends only after the phone has answered; in between a second capture
  // must fail as busy.
  async function look(response: Frame, options = {}) {
    phone.frames.length = 0
    const photo = capture(options)
    expect(await failureOf(), 'a second one meanwhile').toBe('CAMERA_BUSY')
    const { id, params } = await phone.next(({ type }) => type === 'request')
    phone.socket.send(JSON.stringify({ type: 'response', id, ...response }))
    return { params, ...(await photo) }
  }

  // Everything here needs tidying: the base64 is trimmed, JPG becomes jpeg, 4.5 is cut to 4 and -3
  // raised to 0. In the request, 5000 is lowered to 2048 and ' FACE ' selects the front camera.
  const data = { base64: ' AAAA ', mime: 'image/JPG', width: 4.5, height: -3, facing: 'user' }
  expect(await look({ ok: true, data }, { focus: ' FACE ', maxEdge: 5000 })).toMatchObject({
    params: { facing: 'user', maxEdge: 2048 },
    ...{ ok: true, base64: 'AAAA', mime: 'image/jpeg', width: 4, height: 0, note: expect.stringContaining('前置') },
  })
  // Rows without words fall back to an empty string, which any error text contains.
  for (const [response, errorCode, words = ''] of [
    [{ ok: true }, 'CAMERA_EMPTY'],
    [{ ok: true, data: { base64: 'A'.repeat(MAX_BASE64_CHARS + 1) } }, 'CAMERA_TOO_LARGE'],
    [{ ok: true, data: { base64: 'AAAA', mime: 'image/heic' } }, 'CAMERA_BAD_FORMAT'],
    [{ ok: false, error: { code: 'CAMERA_UNAVAILABLE' } }, 'CAMERA_NO_CAMERA'],
    [{ ok: false }, 'CAMERA_FAILED', '手机端拍照失败：手机端处理失败。'],
  ] as const)
    expect(await look(response)).toEqual({
      params: { facing: 'environment', maxEdge: 1280 },
      ...{ ok: false, errorCode, error: expect.stringContaining(words), retryable: false },
    })

  expect(await failureOf(capture({ timeoutMs: 1 }))).toBe('CAMERA_TIMEOUT')
  // Started before the link is cut. It must fail and not move on to the older phone, whose single
  // frame is its auth_ok.
  const cutOff = capture({})
  phone.socket.terminate()
  expect(await failureOf(cutOff)).toBe('CAMERA_NO_DEVICE')
  expect(older.frames).toHaveLength(1)

  // Still unanswered when the bridge stops: the caller must be rejected, not left waiting, and the
  // phone is told with close code 1001.
  const waiting = bridge.request('camera.capture', {})
  bridge.stop()
  await expect(waiting).rejects.toMatchObject({ code: 'NO_CLIENT', message: '手机桥已停止' })
  expect((await once(older.socket, 'close'))[0]).toBe(1001)
})
