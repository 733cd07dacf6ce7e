// The gateway's listener for other processes of the same user, and its frames: one JSON object per WebSocket message.
//
//   client → gateway   {type: "auth", id?, token?}     {type: "call", id, method, params}
//   gateway → client   {v: 1, type: "auth_ok", id}     {v: 1, type: "result", id, ok: true, data}
//                      {v: 1, type: "result", id, ok: false, error: {code, message, retryable?, suggestedFix?}}
//                      {v: 1, type: "event", event, data}     {v: 1, type: "error", id, error: {code, message}}
//
// Whoever reaches the private socket or pipe has passed the file system's check; TCP asks for a token first.

import type { Server as HttpServer, IncomingMessage } from 'node:http'
import { createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import type { RawData, WebSocket } from 'ws'
import { birthOf } from '../foundation/base/birth-of.ts'
import { failureOf } from '../foundation/base/coded-error.ts'
import { tokensMatch } from '../foundation/base/same-secret.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { GATEWAY_TOKEN_FILE } from '../foundation/home/user-data-dir.ts'
import { awaitLogin, keptToken } from '../services/net/socket-login.ts'
import {
  describeLocalGatewayEndpoint,
  type GatewayEndpoint,
  isEndpointListening,
  removeStaleUnixSocket,
  restrictSocketFile,
} from './endpoint.ts'
import type { RpcHandlers } from './handler-deps.ts'

export interface SocketServerDeps {
  endpoint: GatewayEndpoint
  userDataPath: string
  log: (line: string) => void
  /** Null while the gateway has no table. */
  getHandlers: () => RpcHandlers | null
  invokeRpc: (method: string, params: object) => Promise<unknown>
}
export type GatewaySocketServer = ReturnType<typeof createSocketServer>

export interface ReceivedFrame {
  type?: unknown
  id?: unknown
  token?: unknown
  method?: unknown
  params?: unknown
}

export function createSocketServer({ endpoint, userDataPath, log, getHandlers, invokeRpc }: SocketServerDeps) {
  const clients = new Set<WebSocket>()
  const streams = new Set<Socket>()
  let server: Server | null = null
  let protocol: Promise<HttpServer> | null = null
  let ownsSocketFile = false
  let token = ''

  /** Read once the TCP listener opens. */
  function ensureToken() {
    const path = join(userDataPath, GATEWAY_TOKEN_FILE)
    token = keptToken(path, 24, (error) => log(`gateway token error: ${messageOf(error)}`))
  }

  function forgetServers() {
    server?.close()
    server = null
  }

  /** Returns before it listens. A listener that cannot be opened leaves the gateway working in this process. */
  function start() {
    if (server) return
    // The connection waits unread until its protocol is there.
    const listener = createServer({ pauseOnConnect: true, noDelay: true }, (stream) => void accept(stream))
    server = listener
    listener.on('error', (error: NodeJS.ErrnoException) => {
      log(`gateway listener error (${describeLocalGatewayEndpoint(endpoint)}): ${error.message}`)
      if (server === listener && (error.code === 'EADDRINUSE' || error.code === 'EACCES')) forgetServers()
    })

    const where = describeLocalGatewayEndpoint(endpoint)
    if (endpoint.transport === 'tcp') {
      ensureToken()
      try {
        listener.listen(endpoint.port, endpoint.host, () => log(`local gateway ${where} (loopback + token)`))
      } catch (error) {
        listener.emit('error', error) // a number that is no port
      }
    } else if (endpoint.transport === 'pipe') {
      listener.listen(endpoint.path, () => log(`local gateway ${where} (private pipe)`))
    } else {
      void listenUnix(listener, endpoint.path)
    }
  }

  async function listenUnix(listener: Server, path: string) {
    const found = birthOf(path)
    const busy = await isEndpointListening(endpoint)
    if (server !== listener) return // stopped meanwhile
    if (busy) {
      // Deleting the file would take the endpoint away from the instance that runs.
      log(`gateway socket ${path} 已被占用：另一个实例在听，本实例只提供 IPC 通道`)
      forgetServers()
      return
    }
    if (birthOf(path) === found && removeStaleUnixSocket(endpoint)) log(`清掉上次残留的 gateway socket: ${path}`)
    listener.listen(path, () => {
      ownsSocketFile = true
      restrictSocketFile(endpoint)
      log(`local gateway ${describeLocalGatewayEndpoint(endpoint)} (private socket)`)
    })
  }

  /** HTTP and WebSocket take longer to load than the rest of the gateway, and many processes never get a caller. */
  async function loadProtocol(): Promise<HttpServer> {
    const { WebSocketServer } = await import('ws')
    const upgrades = new WebSocketServer({ noServer: true })
    upgrades.on('connection', wireConnection)
    // Importing the module would load all of its members, a whole HTTP client among them.
    const http = process.getBuiltinModule('node:http').createServer((_, response) => {
      response.writeHead(426, { 'Content-Type': 'text/plain; charset=utf-8' })
      response.end('local gateway speaks WebSocket only')
    })
    http.on('upgrade', (request, stream, head) => {
      upgrades.handleUpgrade(request, stream, head, (connection) => upgrades.emit('connection', connection, request))
    })
    return http
  }

  async function accept(stream: Socket) {
    streams.add(stream)
    stream.once('close', () => streams.delete(stream))
    stream.on('error', () => {}) // reported by the protocol, if it has taken over
    protocol ??= loadProtocol()
    const http = await protocol
    if (!server) return void stream.destroy() // stopped meanwhile
    http.emit('connection', stream)
    stream.resume()
  }

  function wireConnection(connection: WebSocket, { socket }: IncomingMessage) {
    const needsToken = endpoint.transport === 'tcp'
    let authenticated = !needsToken
    const loggedIn = needsToken ? awaitLogin(connection, socket) : null
    if (authenticated) clients.add(connection)

    connection.on('error', (error) => log(`gateway client ws error: ${error.message}`))
    connection.on('close', () => clients.delete(connection))
    connection.on('message', (data) => {
      const frame = parseFrame(data)
      if (!frame) return sendError(connection, null, 'BAD_JSON', 'invalid json')
      const id = frame.id ?? null
      if (frame.type === 'auth') {
        if (needsToken && !tokensMatch(frame.token, token)) {
          sendError(connection, id, 'AUTH_FAILED', 'invalid token')
          connection.close(4003, 'auth failed')
          return
        }
        authenticated = true
        loggedIn?.()
        if (server) clients.add(connection)
        send(connection, { v: 1, type: 'auth_ok', id })
      } else if (!authenticated) sendError(connection, id, 'NOT_AUTHED', 'send auth first')
      else if (frame.type !== 'call') sendError(connection, id, 'UNKNOWN_TYPE', asSent(frame.type))
      else void answerCall(connection, id, frame)
    })
  }

  async function answerCall(connection: WebSocket, id: unknown, { method, params }: ReceivedFrame) {
    const reply = (fields: object) => send(connection, { v: 1, type: 'result', id, ...fields })
    const handlers = getHandlers()
    if (!handlers) return reply({ ok: false, error: { code: 'GATEWAY_STOPPING', message: 'Gateway 正在关闭' } })
    if (typeof method !== 'string' || !handlers[method])
      return reply({ ok: false, error: { code: 'UNKNOWN_METHOD', message: asSent(method) } })
    try {
      reply({ ok: true, data: await invokeRpc(method, params && typeof params === 'object' ? params : {}) })
    } catch (error) {
      reply({ ok: false, error: failureOf(error) })
    }
  }

  function publish({ event, data }: { event: string; data: object }) {
    for (const client of clients) send(client, { v: 1, type: 'event', event, data })
  }

  /** Connections stay open: running calls still answer, later ones hear that the gateway stops. */
  function stop() {
    forgetServers()
    if (ownsSocketFile) removeStaleUnixSocket(endpoint)
    ownsSocketFile = false
    clients.clear()
    // An open connection must not keep the process alive.
    for (const stream of streams) stream.unref()
  }

  return {
    start,
    stop,
    publish,
    /** Also while it is still about to listen. */
    isOpen: () => server !== null,
    isListening: () => server?.listening === true,
    getToken: () => token,
  }
}

/** Null for what is no JSON. Any other value than an object counts as a frame without fields. */
export function parseFrame(data: RawData): ReceivedFrame | null {
  try {
    const value: unknown = JSON.parse(String(data))
    return value && typeof value === 'object' ? value : {}
  } catch {
    return null
  }
}

/** Objects of a frame may have a `toString` that is no function. */
export const asSent = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))

/** Throws only for what is no JSON. A connection that breaks while sending reports its own error. */
function send(connection: WebSocket, frame: object) {
  if (connection.readyState === connection.OPEN) connection.send(JSON.stringify(frame), () => {})
}

const sendError = (connection: WebSocket, id: unknown, code: string, message: string) =>
  send(connection, { v: 1, type: 'error', id, error: { code, message } })
