// The one door through which other agents reach this machine. It learns who knocks and hands envelopes on; it decides nothing.
import { once } from 'node:events'
import type { Server as HttpServer, IncomingMessage, ServerResponse } from 'node:http'
import { createServer, type Server, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { SecureContext, TLSSocket } from 'node:tls'
import type { RawData, WebSocket } from 'ws'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { createAllowance } from '../net/allowance.ts'
import { limitConnections } from '../net/connection-limit.ts'
import { awaitFirstByte } from '../net/own-tls.ts'
import type { PeerBase } from './events.ts'
import { isProvable } from './peer-id.ts'
import { provedId } from './peer-key.ts'
import type { Sighting } from './peer-list.ts'
import {
  cut,
  greetingOf,
  type Introduction,
  MAX_FRAME_BYTES,
  MAX_ID_LEN,
  normalizeEnvelope,
  normalizeIdentity,
  normalizeWorkspace,
  PEER_PATH,
  type PeerEnvelope,
  PROTO_VERSION,
  parseFrame,
  portOf,
  type ServerFrame,
  STRANGER_FRAME_BYTES,
  type Verdict,
} from './wire.ts'

const AUTH_TIMEOUT_MS = 15_000
/** What one address may ask, but for peers that have proved to be allowed. */
const STRANGER_CALLS = 120
const STRANGER_WINDOW_MS = 10_000
/** What comes counts as one call for each of these: to read 64 KiB of brackets or of new TLS keys takes milliseconds. */
const BYTES_PER_CALL = 4 * 1024
/** TLS can be kept busy with records that hold no frame. */
const BYTES_CHECK_MS = 50
/** Of one character in JSON. */
const MAX_CHAR_BYTES = 6
/** Answers that a client leaves unread. */
const MAX_BACKLOG_BYTES = 256 * 1024

interface Caller {
  stream: Socket | TLSSocket
  host: string
  /** Empty for one that has proved nothing. */
  provedId: string
  /** Until it has greeted. */
  deadline: NodeJS.Timeout
  /** For these and for what has come since the last time. False when its address has had its share. */
  charge(calls: number): boolean
  link?: WebSocket
  peer?: Sighting
}

export type PeerServer = ReturnType<typeof createPeerServer>

const pathOf = (request: IncomingMessage) => request.url?.split('?')[0]

function hangUp({ stream, link }: Caller, code: number, reason: string) {
  link?.close(code, reason)
  stream.destroySoon()
}

export function createPeerServer(
  { store, limits, log }: PeerBase,
  introduce: () => Introduction,
  onEnvelope: (peer: Sighting, env: PeerEnvelope) => Promise<Verdict>,
) {
  const { isTrusted } = store
  const callers = new Set<Caller>()
  const strangers = createAllowance(STRANGER_CALLS, STRANGER_WINDOW_MS)
  let proof: Awaited<ReturnType<typeof store.tls>>
  let secureContext: SecureContext | undefined
  let http: HttpServer
  let server: Server | undefined
  let boundPort = 0

  /** Plain connections and TLS come through the same port. */
  function admit(socket: Socket) {
    const host = socket.remoteAddress ?? ''
    if (!strangers.take(host)) return void socket.destroy()
    const deadline = setTimeout(() => hangUp(caller, 4001, 'auth timeout'), AUTH_TIMEOUT_MS).unref()
    let bytesCharged = 0
    function charge(calls: number) {
      const cost = calls + (socket.bytesRead - bytesCharged) / BYTES_PER_CALL
      bytesCharged = socket.bytesRead
      return !cost || isTrusted(caller.provedId) || strangers.take(host, cost)
    }
    const bytesCheck = setInterval(() => charge(0) || socket.destroy(), BYTES_CHECK_MS).unref()
    const caller: Caller = { stream: socket, host, provedId: '', deadline, charge }
    callers.add(caller)
    socket.once('close', () => {
      clearTimeout(deadline)
      clearInterval(bytesCheck)
      callers.delete(caller)
    })
    awaitFirstByte(socket, (isTls) => {
      if (isTls) caller.stream = secure(socket)
      http.emit('connection', caller.stream)
    })
  }

  function secure(socket: Socket) {
    const { createSecureContext, TLSSocket } = process.getBuiltinModule('node:tls') // no program waits for it at its start
    secureContext ??= createSecureContext({ ...proof, sessionIdContext: 'peer' })
    const options = { isServer: true, secureContext, requestCert: true, rejectUnauthorized: false }
    return new TLSSocket(socket, options).on('error', () => socket.destroy())
  }

  function answerHttp(request: IncomingMessage, response: ServerResponse) {
    if (!strangers.take(request.socket.remoteAddress ?? '')) return request.socket.destroy()
    response.shouldKeepAlive = false // nobody has to read what else comes, such as a body without an end
    if (pathOf(request) !== '/api/peer/info')
      return response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('not found')
    const { peerId, name, workspace } = introduce()
    return response
      .writeHead(200, { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' })
      .end(JSON.stringify({ ok: true, v: PROTO_VERSION, peerId, name, workspace, port: boundPort }))
  }

  async function upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    // Browsers name an origin and agents don't: no web page that the user opens may pose as a peer.
    if (pathOf(request) !== PEER_PATH || request.headers.origin !== undefined)
      return void stream.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => stream.destroy())
    const { WebSocketServer } = await import('ws')
    const caller = callers.values().find((other) => other.stream === stream)
    if (!caller) return void stream.destroy()
    if ('getPeerX509Certificate' in caller.stream) caller.provedId = provedId(caller.stream)
    const strangerBytes = Math.max(STRANGER_FRAME_BYTES, MAX_CHAR_BYTES * limits().peerMaxMessageChars)
    const maxPayload = isTrusted(caller.provedId) ? MAX_FRAME_BYTES : strangerBytes
    const endpoint = new WebSocketServer({ noServer: true, maxPayload, clientTracking: false })
    endpoint.handleUpgrade(request, stream, head, (link) => serve(link, caller))
  }

  function serve(link: WebSocket, caller: Caller) {
    caller.link = link
    const charge = () => {
      if (!caller.charge(1) || link.bufferedAmount > MAX_BACKLOG_BYTES) link.terminate()
    }
    link.on('error', (error) => log(`peer client ws error: ${error.message}`))
    for (const event of ['ping', 'pong', 'message']) link.on(event, charge)
    link.on('message', (data) => void receive(link, caller, data))
  }

  function send(link: WebSocket, frame: ServerFrame) {
    if (link.readyState === link.OPEN) link.send(JSON.stringify(frame))
  }

  async function receive(link: WebSocket, caller: Caller, data: RawData) {
    if (link.readyState !== link.OPEN) return
    const { peer } = caller
    const frame = parseFrame(String(data))
    const refuse = (error: string, id?: unknown) =>
      send(link, { t: 'ack', id: cut(id, MAX_ID_LEN) || null, ok: false, error })
    if (!frame) return refuse('BAD_JSON')
    if (frame.t === 'hello') return peer ? undefined : greet(link, caller, frame)
    if (!peer) return refuse('NOT_AUTHED', frame.id)
    if (frame.t === 'ping') return send(link, { t: 'pong', at: Date.now() })
    if (frame.t !== 'msg') return refuse('UNKNOWN_FRAME', frame.id)

    const env = normalizeEnvelope(frame.env, limits())
    if (!env) return refuse('BAD_ENVELOPE')
    // A connection speaks for the peer of its handshake, and for no other.
    env.from = { peerId: peer.peerId, name: peer.name || env.from.name, role: peer.role, sessionId: env.from.sessionId }
    const verdict = await onEnvelope(peer, env).catch((error) => ({
      ok: false,
      error: `HANDLER_ERROR: ${messageOf(error)}`,
    }))
    send(link, { t: 'ack', id: env.id, ...verdict })
  }

  /** Who has a key is known by that, whatever it says; and nobody gets the id of one without it. */
  function greet(link: WebSocket, caller: Caller, hello: Record<string, unknown>) {
    const { host, provedId } = caller
    const said = normalizeIdentity(hello)
    const peerId = provedId || said.peerId
    if (!peerId || (isProvable(peerId) && !provedId)) {
      const message = peerId ? 'peerId not proved' : 'peerId required'
      send(link, { t: 'hello_err', v: PROTO_VERSION, code: 'BAD_PEER_ID', message })
      return link.close(4002, 'bad peer id')
    }
    clearTimeout(caller.deadline)
    const { key: workspaceKey } = normalizeWorkspace(hello.workspace)
    const seen = { workspaceKey, source: 'inbound', isMet: true, at: Date.now() } as const
    caller.peer = { ...said, peerId, host, port: portOf(hello.port), ...seen }
    const trusted = isTrusted(peerId)
    send(link, { t: 'hello_ok', ...greetingOf(introduce(), trusted), trusted })
    log(`peer inbound hello: ${said.name || peerId} @${host}${trusted ? '' : ' (未确认)'}`)
  }

  /** Takes the first free port of the range, so that several instances fit on one machine. 0 when there is none. */
  async function start() {
    const { peerPortBase: portBase, peerPortTryCount: portTryCount } = limits()
    proof = await store.tls()
    const { createServer: createHttpServer } = process.getBuiltinModule('node:http') // not loaded where peers are off
    http = createHttpServer(answerHttp).on('upgrade', upgrade)
    const lastPort = portBase + portTryCount - 1
    for (let port = portBase; port <= lastPort; port++) {
      const attempt = createServer(admit)
      limitConnections(attempt)
      try {
        await once(attempt.listen(port, '0.0.0.0'), 'listening')
      } catch {
        continue // taken
      }
      server = attempt.on('error', (error) => log(`peer server error: ${error.message}`))
      boundPort = port
      log(`peer server listening 0.0.0.0:${port}`)
      return port
    }
    log(`peer server could not bind any port in ${portBase}..${lastPort}`)
    return 0
  }

  function stop() {
    for (const caller of callers) hangUp(caller, 1001, 'server stop')
    callers.clear()
    server?.close()
    server = undefined
    boundPort = 0
  }

  return {
    start,
    stop,
    port: () => boundPort,
    /** The peers that are connected now, oldest handshake first. */
    connections: () => [...callers].flatMap(({ peer }) => peer ?? []),
  }
}
