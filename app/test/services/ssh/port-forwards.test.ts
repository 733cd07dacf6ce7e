/*
 * Sends traffic through port forwards over an SSH connection, to services on the same machine. One
 * server, one session and one forward manager serve the whole describe block, so log lines and
 * open forwards carry over from test to test until the last one drops the connection. Each forward
 * is reached by an ordinary socket or by the HTTP probe. The probe is also tested alone, outside
 * the block, and so runs where SSH is not available.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer as createHttpServer } from 'node:http'
import { connect, createServer, type Server } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { createPortForwardManager, probeForwardedHttp } from '../../../src/services/ssh/port-forwards.ts'
import { createSshSessionManager, type SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { listen } from '../../fixtures/network/listen.ts'
import {
  connectTrusting,
  failureOf,
  type SshServer,
  sshAvailable,
  startSshServer,
} from '../../fixtures/ssh/ssh-server.ts'

/**
 * Must be called inside a running test, where onTestFinished can register the closing. A service
 * the test has closed already may be closed again, since `close` without a callback does not
 * throw.
 */
function serve(service: Server, host?: string): Promise<number> {
  onTestFinished(() => void service.close())
  return listen(service, host)
}
const webServer = (host?: string) =>
  serve(
    createHttpServer((_request, response) => response.writeHead(204).end()),
    host,
  )

describe.skipIf(!sshAvailable)('ports behind an SSH host', () => {
  let server: SshServer
  let ssh: SshSessionManager
  const log: string[] = []
  const forwards = createPortForwardManager({ log: (line) => log.push(line) })

  beforeAll(async () => {
    server = await startSshServer()
    ssh = createSshSessionManager({ userDataPath: server.dir })
    await connectTrusting(ssh.connect, server.login)
  })
  afterAll(async () => {
    await ssh.disconnect()
    await server[Symbol.asyncDispose]()
  })

  test('bytes arrive whole, also when the sender has finished before the answer begins', async () => {
    // The service answers only after the sender's end. Without allowHalfOpen Node would finish its
    // side at that moment, and a forward that closed both directions at once would lose the answer
    // too.
    const service = createServer({ allowHalfOpen: true }, (socket) => {
      const received: Buffer[] = []
      socket.on('data', (chunk: Buffer) => received.push(chunk))
      socket.on('end', () => socket.end(Buffer.concat([...received, ...received])))
    })
    const { localPort } = await forwards.addForward(ssh, { remotePort: await serve(service) })
    const data = randomBytes(3_000_000)
    const socket = connect({ port: localPort, host: '127.0.0.1', allowHalfOpen: true })
    socket.end(data)
    const answer = await buffer(socket)
    expect(answer.equals(Buffer.concat([data, data]))).toBe(true)
  })

  test('a forward is found again, and keeps the port number where it can', async () => {
    const remotePort = await webServer('127.0.0.2')
    const spec = { hostKey: 'here', remoteHost: '127.0.0.2', remotePort }
    const first = await forwards.findOrAddForward(ssh, spec)
    expect(first).toMatchObject({ reused: false, localHost: '127.0.0.1', localPort: remotePort })
    expect(await forwards.findOrAddForward(ssh, spec)).toEqual({ ...first, reused: true })
    expect(await forwards.probeHttp({ port: first.localPort })).toMatchObject({ ok: true, status: 204 })

    const second = await forwards.findOrAddForward(ssh, { ...spec, hostKey: 'other', localHost: '' })
    expect(second).toMatchObject({ reused: false, localPortFallback: true, localHost: '127.0.0.1' })
    expect(second.preferredLocalPortError).toContain('EADDRINUSE')
    expect(second.localPort).not.toBe(remotePort)
  })

  test('a service that is not there shows in the health of its forward', async () => {
    const service = createServer()
    const remotePort = await serve(service)
    // Listening and closing yields a port number on which nobody answers. addForward still
    // succeeds, because the target is contacted only when a connection comes in.
    service.close()
    const { id, localPort } = await forwards.addForward(ssh, { remotePort })
    for (let tries = 0; tries < 3; tries++)
      expect((await forwards.probeHttp({ port: localPort })).error).toMatch(/^(empty_response|ECONNRESET)$/)
    expect(forwards.getForward(id)).toMatchObject({
      alive: true,
      channelErrors: 3,
      lastChannelError: expect.stringContaining('refused'),
    })
    // Three failed channels, one log line: the repeated failure is only counted.
    expect(log.filter((line) => line.startsWith('SSH 端口转发通道失败'))).toHaveLength(1)
    expect(await failureOf(forwards.addForward(ssh, {}))).toMatchObject({ code: 'INVALID_PORT_FORWARD' })
    expect(await failureOf(forwards.addForward(ssh, { remotePort, localPort: -1 }))).toMatchObject({
      message: 'SSH 隧道参数无效',
    })
  })

  test('an open connection holds up nobody, and forwards fall with the connection that carries them', async () => {
    const remotePort = await webServer()
    const { id, localPort } = await forwards.addForward(ssh, { remotePort })
    const browser = connect({ port: localPort, host: '127.0.0.1' }).on('error', () => {})
    browser.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n')
    // The first bytes show that the tunnel is in use. HTTP/1.1 then keeps the connection open, so
    // the removal meets a live one.
    await once(browser, 'data')
    // Waiting starts before the removal, or the event could pass unheard and the test would hang.
    const cut = once(browser, 'close')
    expect(await forwards.removeForward(id)).toEqual({ ok: true, id })
    await cut
    expect(await forwards.removeForward(id)).toEqual({ ok: false, error: '转发不存在' })

    const before = await forwards.findOrAddForward(ssh, { remotePort })
    server.dropConnections()
    await expect.poll(() => forwards.listForwards()).toEqual([])
    expect(await failureOf(forwards.addForward(ssh, { remotePort }))).toMatchObject({ code: 'SSH_NOT_CONNECTED' })
    await ssh.connect(server.login)
    const after = await forwards.findOrAddForward(ssh, { remotePort, hostKey: 'here' })
    expect(after.id).not.toBe(before.id)
    expect(await forwards.probeHttp({ port: after.localPort })).toMatchObject({ ok: true })
    const { id: ofOther } = await forwards.addForward(ssh, { remotePort, hostKey: 'other' })
    // The dropped connection took the earlier forwards along, so just two exist here and one must
    // remain.
    await forwards.removeOfHost('here')
    expect(forwards.listForwards()).toMatchObject([{ id: ofOther }])
  })
})

test('a probe tells what is wrong', async () => {
  const silent = createServer((socket) => void socket.on('error', () => {}))
  const rude = createServer((socket) => void socket.end('who is there?'))
  const gone = createServer()
  const gonePort = await serve(gone)
  gone.close()
  expect(await probeForwardedHttp({})).toEqual({ ok: false, error: 'no_port' })
  expect(await probeForwardedHttp({ port: await serve(silent), timeoutMs: 1 })).toMatchObject({ error: 'timeout' })
  // `ok` means that something answered, not that it was HTTP: the 13 characters count as 13 bytes,
  // without a status.
  expect(await probeForwardedHttp({ port: await serve(rude) })).toEqual({ ok: true, bytes: 13 })
  // Asked directly, a closed port refuses. Through a forward the local listener accepts first,
  // which is why the probes above see an empty response or a reset instead.
  expect(await probeForwardedHttp({ port: gonePort })).toEqual({ ok: false, error: 'ECONNREFUSED' })
})
