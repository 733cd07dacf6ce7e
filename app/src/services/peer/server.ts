// The one door through which other agents reach this machine. It learns who knocks and hands envelopes on; it decides nothing.
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { RawData, WebSocket } from 'ws'
import { messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { createAllowance } from '../net/allowance.ts'
import { limitConnections } from '../net/connection-limit.ts'
import { messagePurpose, type PeerKeys, receiptPurpose } from './seal.ts'
import {
  createHelloOk,
  cut,
  type EnvelopeLimits,
  type Introduction,
  MAX_FRAME_BYTES,
  MAX_ID_LEN,
  MAX_KEY_LEN,
  normalizeEnvelope,
  normalizeIdentity,
  normalizeWorkspace,
  PEER_PATH,
  type PeerEnvelope,
  type PeerIdentityFrame,
  PROTO_VERSION,
  parseFrame,
  portOf,
  type ServerFrame,
  type Verdict,
  type WorkspaceDescriptor,
} from './wire.ts'

const AUTH_TIMEOUT_MS = 15_000
/** What one address may ask while the user has not allowed it. */
const STRANGER_CALLS = 120
const STRANGER_WINDOW_MS = 10_000
/** Answers that a client leaves unread. */
const MAX_BACKLOG_BYTES = 256 * 1024

export interface InboundPeer extends PeerIdentityFrame {
  workspace: WorkspaceDescriptor
  /** Where its own server listens; the port is 0 when it has none. */
  host: string
  port: number
  at: number
  /** With which its envelope was sealed; empty for an open one. */
  key: string
}

interface Handshake {
  challenge: string
  /** As the peer says. */
  key: string
}

export interface PeerServerDeps {
  /** Absent: nothing is sealed. */
  keys?: PeerKeys
  introduce(): Introduction
  isTrusted(peerId: string): boolean
  envelopeLimits(): EnvelopeLimits
  onEnvelope(peer: InboundPeer, env: PeerEnvelope): Promise<Verdict>
  log(line: string): void
}

export type PeerServer = ReturnType<typeof createPeerServer>

const pathOf = (request: IncomingMessage) => request.url?.split('?')[0]

export function createPeerServer({ keys, introduce, isTrusted, envelopeLimits, onEnvelope, log }: PeerServerDeps) {
  const links = new Map<WebSocket, InboundPeer | null>()
  const handshakes = new WeakMap<WebSocket, Handshake>()
  const sockets = new Set<Socket>()
  const strangers = createAllowance(STRANGER_CALLS, STRANGER_WINDOW_MS)
  let server: Server | undefined
  let boundPort = 0

  function answerHttp(request: IncomingMessage, response: ServerResponse) {
    if (!strangers.take(request.socket.remoteAddress ?? '')) return request.socket.destroy()
    if (pathOf(request) !== '/api/peer/info')
      return response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('not found')
    const { peerId, name, workspace } = introduce()
    return response
      .writeHead(200, { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' })
      .end(JSON.stringify({ ok: true, v: PROTO_VERSION, peerId, name, workspace, port: boundPort }))
  }

  function admit(socket: Socket) {
    if (strangers.isSpent(socket.remoteAddress ?? '')) return void socket.destroy()
    sockets.add(socket)
    socket.setTimeout(AUTH_TIMEOUT_MS).once('close', () => sockets.delete(socket))
  }

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on('error', () => socket.destroy())
    // Browsers name an origin and agents don't: no web page that the user opens may pose as a peer.
    if (pathOf(request) !== PEER_PATH || request.headers.origin !== undefined)
      return void socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy())
    const { WebSocketServer } = await import('ws')
    if (!server) return void socket.destroy()
    const host = request.socket.remoteAddress ?? ''
    const endpoint = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES, clientTracking: false })
    endpoint.handleUpgrade(request, socket, head, (link) => serve(link, host))
  }

  function serve(link: WebSocket, host: string) {
    links.set(link, null)
    const deadline = setTimeout(() => links.get(link) || link.close(4001, 'auth timeout'), AUTH_TIMEOUT_MS).unref()
    link.on('error', (error) => log(`peer client ws error: ${error.message}`))
    link.on('ping', () => dropIfClogged(link))
    link.on('message', (data) => void receive(link, host, data))
    link.on('close', () => {
      clearTimeout(deadline)
      links.delete(link)
    })
  }

  function dropIfClogged(link: WebSocket) {
    if (link.bufferedAmount > MAX_BACKLOG_BYTES) link.terminate()
  }

  function send(link: WebSocket, frame: ServerFrame) {
    dropIfClogged(link)
    if (link.readyState === link.OPEN) link.send(JSON.stringify(frame))
  }

  async function receive(link: WebSocket, host: string, data: RawData) {
    if (link.readyState !== link.OPEN) return
    const peer = links.get(link)
    if (!isTrusted(peer?.peerId ?? '') && !strangers.take(host)) return link.terminate()
    const frame = parseFrame(String(data))
    const refuse = (error: string, id?: unknown) =>
      send(link, { t: 'ack', id: cut(id, MAX_ID_LEN) || null, ok: false, error })
    if (!frame) return refuse('BAD_JSON')
    if (frame.t === 'hello') return peer ? undefined : greet(link, host, frame)
    if (!peer) return refuse('NOT_AUTHED', frame.id)
    if (frame.t === 'ping') return send(link, { t: 'pong', at: Date.now() })
    if (frame.t !== 'msg') return refuse('UNKNOWN_FRAME', frame.id)

    const { challenge, key: shownKey } = handshakes.get(link)!
    const key = keys?.knownKey(peer.peerId) || shownKey
    const isSealed = frame.sealed !== undefined
    const opened = isSealed ? keys?.sealer?.open(key, messagePurpose(challenge), textOf(frame.sealed)) : frame.env
    if (isSealed ? opened === undefined : keys?.knownKey(peer.peerId)) {
      log(`peer message refused: another machine poses as ${peer.peerId} @${host}`)
      if (!strangers.take(host)) return link.terminate()
      return refuse('PEER_REFUSED', frame.id)
    }
    const env = normalizeEnvelope(opened, envelopeLimits())
    if (!env) return refuse('BAD_ENVELOPE')
    if (isSealed) keys?.learnKey(peer.peerId, key)
    // A connection speaks for the peer of its handshake, and for no other.
    env.from = { peerId: peer.peerId, name: peer.name || env.from.name, role: peer.role, sessionId: env.from.sessionId }
    const verdict = await onEnvelope({ ...peer, key: isSealed ? key : '' }, env).catch((error) => ({
      ok: false,
      error: `HANDLER_ERROR: ${messageOf(error)}`,
    }))
    if (!isSealed) return send(link, { t: 'ack', id: env.id, ...verdict })
    const receipt = { ...verdict, claims: isTrusted(peer.peerId) ? introduce().claims : [] }
    send(link, { t: 'ack', id: env.id, sealed: keys!.sealer!.seal(key, receiptPurpose(challenge, env.id), receipt) })
  }

  function greet(link: WebSocket, host: string, hello: Record<string, unknown>) {
    const identity = normalizeIdentity(hello)
    if (!identity.peerId) {
      send(link, { t: 'hello_err', v: PROTO_VERSION, code: 'BAD_PEER_ID', message: 'peerId required' })
      return link.close(4002, 'bad peer id')
    }
    const workspace = normalizeWorkspace(hello.workspace)
    links.set(link, { ...identity, workspace, host, port: portOf(hello.port), at: Date.now(), key: '' })
    const challenge = randomBytes(16).toString('base64url')
    handshakes.set(link, { challenge, key: cut(hello.key, MAX_KEY_LEN) })
    const trusted = isTrusted(identity.peerId)
    const greeting = createHelloOk(introduce(), trusted)
    // Whose key is known learns the leases from the sealed receipt: here another machine may pose as it.
    if (keys?.knownKey(identity.peerId)) greeting.claims = []
    send(link, { ...greeting, ...(keys?.sealer && { key: keys.sealer.key, challenge }) })
    log(`peer inbound hello: ${identity.name || identity.peerId} @${host}${trusted ? '' : ' (未确认)'}`)
  }

  /** Takes the first free port of the range, so that several instances fit on one machine. 0 when there is none. */
  async function start(portBase: number, portTryCount: number) {
    const { createServer } = process.getBuiltinModule('node:http') // an import would load all of `fetch` with it
    const lastPort = portBase + portTryCount - 1
    for (let port = portBase; port <= lastPort; port++) {
      const attempt = createServer(answerHttp).on('connection', admit).on('upgrade', upgrade)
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
    for (const link of links.keys()) link.close(1001, 'server stop')
    for (const socket of sockets) socket.destroySoon()
    links.clear()
    server?.close()
    server = undefined
    boundPort = 0
  }

  return {
    start,
    stop,
    port: () => boundPort,
    /** The peers that are connected now, oldest handshake first. */
    connections: () => [...links.values()].filter((peer) => peer !== null),
  }
}
