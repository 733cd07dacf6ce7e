// The network doors of `serve --web`: who gets in, and what a hostile caller or upstream can do to the process.
import { once } from 'node:events'
import http, { type IncomingMessage } from 'node:http'
import { connect, createServer } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { BACKLOG_MAX_BYTES } from '../../../src/entrances/web-guards.ts'
import { openSocket, startWebServer } from '../../fixtures/desktop/web-server.ts'
import { freePort, listen } from '../../fixtures/network/listen.ts'

/** Sends the path as it is written, which `fetch` would not. */
async function ask(port: number, path: string, { body, ...options }: http.RequestOptions & { body?: string } = {}) {
  const request = http.request({ host: '127.0.0.1', port, path, agent: false, ...options }).end(body)
  const [answer] = (await once(request, 'response')) as [IncomingMessage]
  return { status: answer.statusCode, headers: answer.headers, body: await text(answer) }
}

test('nothing is read or done without the token, or from another origin', async () => {
  const { port, origin, token, quit } = await startWebServer()
  const cookie = `zolvar_web=${token}`

  for (const path of ['/app', '/app/', '/app/page.js', '/app/__desktop-shim.js', '/app/vendor/mermaid.min.js', '/llm'])
    for (const [query, headers, status] of [
      ['', {}, 401],
      ['?token=', { cookie: 'zolvar_web=' }, 401],
      [`?token=${token}0`, { cookie: `zolvar_web=${token.slice(1)}; xzolvar_web=${token}` }, 401],
      ['', { cookie, origin: 'http://127.0.0.1:1' }, 403],
      [`?token=${token}`, { origin: 'null' }, 403],
    ] as const) {
      const answer = await ask(port, path + query, { method: 'POST', headers })
      expect([answer.status, answer.headers['set-cookie']], path + query).toEqual([status, undefined])
      expect(answer.body).not.toContain(token)
    }

  for (const [path, headers, status] of [
    ['/gateway', {}, 401],
    ['/gateway?token=wrong', { origin }, 401],
    ['/gateway', { cookie, origin: 'http://127.0.0.1:1' }, 403],
    ['/gateway', { cookie, origin: `http://evil.example:${port}` }, 403],
    ['/gateway/more', { cookie }, 400],
  ] as const)
    await expect(openSocket(origin + path, { headers }), path).rejects.toThrow(String(status))

  const stranger = await openSocket(`${origin}/ws`, { headers: { cookie } }) // the cookie does not open this one
  expect(await stranger.ask({ type: 'call', method: 'desktop.list_dirs' })).toMatchObject({ error: 'NOT_AUTHED' })

  const first = await ask(port, `/app/?token=${token}`)
  expect(first.headers).toMatchObject({
    'set-cookie': [`${cookie}; Path=/; SameSite=Lax; HttpOnly`],
    'cache-control': 'no-store',
    'content-security-policy': expect.stringContaining("frame-ancestors 'none'"),
  })
  const shim = await ask(port, '/app/__desktop-shim.js?token=stale', { headers: { cookie: `a=b; ${cookie}` } })
  expect(shim.body).toContain(token)
  expect(shim.headers).toMatchObject({ 'cross-origin-resource-policy': 'same-origin', 'cache-control': 'no-store' })
  expect((await ask(port, '/app?token=x', { headers: { cookie } })).headers.location).toBe('/app/?token=x')
  expect((await ask(port, '/favicon.ico')).headers['content-type']).toBe('image/png')

  // build/injected lies beside the pages' folder.
  for (const up of ['../', '..%2f', '%2e%2e/', '%2e%2e%2f', '..\\', '..%5c', '/../', '%00/../../', '%/../../']) {
    const { status } = await ask(port, `/app/${up}injected/bridge.js`, { headers: { cookie } })
    expect([403, 404], up).toContain(status)
  }

  const upgrade = 'Connection: Upgrade\r\nUpgrade: websocket\r\n\r\n'
  for (const garbage of [
    '\0\xff\r\n\r\n',
    'GET //[ HTTP/1.1\r\nHost: [\r\n\r\n',
    `GET /gateway HTTP/1.1\r\nHost: x\r\n${upgrade}`,
    `GET /gateway?token=${token} HTTP/1.1\r\nHost: [\r\nOrigin: http://[\r\n${upgrade}`,
    `GET /gateway?token=${token} HTTP/1.1\r\nHost: x\r\n${upgrade}`,
  ]) {
    const socket = connect(port, '127.0.0.1').on('error', () => {})
    await new Promise((sent) => socket.write(garbage, sent))
    socket.resetAndDestroy()
  }

  await openSocket(`${origin}/gateway`, { headers: { cookie, origin } })
  expect(await quit(), 'it has lived, and ends in order with a page connected').toBe(0)
})

test('the gateway socket answers every frame, and outlives the bad ones', async () => {
  const server = await startWebServer()
  const { socket, ask, next } = await openSocket(`${server.origin}/gateway?token=${server.token}`)
  const list = { type: 'call', method: 'fs.list_dir', params: { dirPath: server.project } }

  expect(await ask(list)).toMatchObject({ v: 1, type: 'error', error: { code: 'NOT_AUTHED' } })
  expect(await ask({ type: 'auth', token: '' })).toMatchObject({ type: 'auth_ok' })
  expect(await ask({ type: 'ping' })).toMatchObject({ error: { code: 'UNKNOWN_TYPE', message: 'ping' } })
  for (const frame of ['{"type', 'null', `{"type":${'['.repeat(200_000)}${']'.repeat(200_000)}}`]) socket.send(frame)
  expect(await next(({ id }) => id === null)).toMatchObject({ error: { code: 'BAD_JSON' } })
  for (const method of ['no.such', '__proto__', 'constructor', { toString: 1 }, undefined])
    expect(await ask({ type: 'call', method })).toMatchObject({ ok: false, error: { code: 'UNKNOWN_METHOD' } })
  const slow = { type: 'call', method: 'host.exec', params: { command: 'sleep 30' }, timeoutMs: 50 }
  expect(await ask(slow)).toMatchObject({ ok: false, error: { code: 'RPC_TIMEOUT' } })
  expect(await ask(list)).toMatchObject({ ok: true })

  const { socket: deaf } = await server.connect('/gateway')
  deaf.pause()
  const echoed = JSON.stringify({ type: 'x'.repeat(BACKLOG_MAX_BYTES / 8) })
  let failure: unknown
  for (let sent = 0; sent < 20 && !failure; sent++) failure = await new Promise((done) => deaf.send(echoed, done))
  expect(failure).toBeInstanceOf(Error)
  expect(await ask(list), 'only the client that stopped reading is dropped').toMatchObject({ ok: true })
})

test('the model proxy passes requests on without the cookie, and trusts no upstream', async () => {
  const { port, token, log, quit } = await startWebServer()
  const seen: { headers: object; body: string }[] = []
  const streaming = Promise.withResolvers<http.ServerResponse>()
  const upstream = http.createServer(async (request, response) => {
    seen.push({ headers: request.headers, body: await text(request) })
    if (request.url === '/stream') return response.write('first', () => streaming.resolve(response))
    if (request.url === '/cut') return response.write('half', () => response.destroy())
    response.writeHead(401, { 'set-cookie': 'zolvar_web=theirs', 'x-request-id': '7' }).end('{"error":"key"}')
  })
  const odd = createServer((socket) => socket.on('error', () => {}).end('HTTP/1.1 099 Odd\r\n\r\n'))
  onTestFinished(() => void [upstream.close(), odd.close()])
  const host = `127.0.0.1:${await listen(upstream)}`
  const own = { cookie: `zolvar_web=${token}`, origin: `http://127.0.0.1:${port}`, referer: 'http://page/' }
  const to = (url: string) => ({
    method: 'POST',
    headers: { ...own, authorization: 'Bearer k', 'x-zolvar-upstream': url },
  })

  const refused = await ask(port, '/llm', { ...to(`http://${host}/v1`), body: '{"a":1}' })
  expect(refused).toMatchObject({ status: 401, body: '{"error":"key"}', headers: { 'x-request-id': '7' } })
  expect(refused.headers['set-cookie']).toBeUndefined()
  const passed = { host, authorization: 'Bearer k', connection: 'keep-alive', 'transfer-encoding': 'chunked' }
  expect(seen).toEqual([{ headers: passed, body: '{"a":1}' }])

  const nobody = `http://127.0.0.1:${await freePort()}/v1`
  for (const [request, status, body] of [
    [{ headers: own }, 405, '只接受 POST'],
    [to('nonsense'), 400, '缺少或非法的 x-zolvar-upstream'],
    [to('file:///etc/passwd'), 400, '只支持 http/https 上游'],
    [to(`${nobody}?key=secret`), 502, '上游请求失败: connect ECONNREFUSED'],
    [to(`http://127.0.0.1:${await listen(odd)}/`), 502, '上游请求失败'],
  ] as const)
    expect(await ask(port, '/llm', request)).toMatchObject({ status, body: expect.stringContaining(body) })
  await expect.poll(log).toContain(`LLM 转发失败 ${nobody}: `)
  await expect(ask(port, '/llm', to(`http://${host}/cut`)), 'half an answer is no answer').rejects.toThrow()

  const page = http.request({ host: '127.0.0.1', port, path: '/llm', ...to(`http://${host}/stream`) }).end()
  const [answer] = await once(page, 'response')
  expect(String(await once(answer, 'data'))).toBe('first')
  const upstreamEnded = once(await streaming.promise, 'close')
  page.destroy()
  await upstreamEnded
  expect(await quit()).toBe(0)
})
