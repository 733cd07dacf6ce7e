// The daemon's end of the wire: one private Unix socket, and one table of methods for each workspace root. There is no
// token: the modes of the socket and its folder let only the same account connect.

import { once } from 'node:events'
import { mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { dirname, join, resolve } from 'node:path'
import { type WebSocket, WebSocketServer } from 'ws'
import { failureOf } from '../../../foundation/base/coded-error.ts'
import { restrictAccess } from '../../../foundation/base/restrict-access.ts'
import { fieldsOf, messageOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import {
  AGENT_ALREADY_RUNNING_EXIT,
  type DaemonFrame,
  decodeFrame,
  encodeFrame,
  HELLO_TIMEOUT_MS,
  MAX_FRAME_BYTES,
} from '../protocol.ts'
import { createRemoteGatewayHandlers, type RemoteGatewayTable } from './daemon-methods.ts'

const OWN_SOCKET_CHECK_MS = 2000

export interface RemoteGatewayHostOptions {
  socketPath: string
  /** For a greeting that names none. */
  workspaceRoot?: string
  packRoot: string
  log(line: string): void
}

export class MinimalRemoteGatewayHost {
  private readonly options: RemoteGatewayHostOptions
  /** A second table for one root would start a second core on the same database. */
  private readonly sessions = new Map<string, RemoteGatewayTable>()
  /** The inode of the socket file that this daemon has made. */
  private ownSocket: number | undefined

  constructor(options: RemoteGatewayHostOptions) {
    this.options = options
  }

  /** Its failures end the process. */
  async start() {
    const { socketPath, log } = this.options
    const folder = dirname(socketPath)
    // It listens under a name of its own first: only so does it know its file from that of a daemon that starts beside it.
    const ownPath = join(folder, `.${process.pid}`)
    const server = createServer((_request, response) => response.writeHead(426).end('zolvar-agent: websocket only'))
    const sockets = new WebSocketServer({ server, maxPayload: MAX_FRAME_BYTES })
    sockets.on('connection', (socket) => this.serve(socket))
    sockets.on('error', (error) => {
      log(`remote agent socket error: ${error.message}`)
      process.exit(1)
    })
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    restrictAccess(folder, 0o700)
    rmSync(ownPath, { force: true })
    await once(server.listen(ownPath), 'listening')
    restrictAccess(ownPath, 0o600)
    this.ownSocket = inodeOf(ownPath)

    if (await isServed(socketPath)) {
      rmSync(ownPath)
      this.giveWay(`remote agent already listening on ${socketPath}`)
    }
    renameSync(ownPath, socketPath) // over the file of a daemon that was killed
    log(`remote agent listening on ${socketPath}`)
    // Of two that start at the same moment the later one keeps the name, and nobody reaches the other.
    const check = () => this.ownsSocket() || this.giveWay(`remote agent socket busy: ${socketPath}`)
    setInterval(check, OWN_SOCKET_CHECK_MS).unref()
  }

  /** For the end of the process. Every index core has been told to end when it returns; no call is waited for. */
  stop() {
    for (const table of this.sessions.values()) table.dispose()
    if (this.ownsSocket()) rmSync(this.options.socketPath, { force: true })
  }

  private ownsSocket() {
    return this.ownSocket !== undefined && this.ownSocket === inodeOf(this.options.socketPath)
  }

  private giveWay(why: string): never {
    this.options.log(`${why} (exit ${AGENT_ALREADY_RUNNING_EXIT})`)
    this.stop()
    process.exit(AGENT_ALREADY_RUNNING_EXIT)
  }

  private tableOf(declared: string): RemoteGatewayTable {
    const { workspaceRoot, packRoot, log } = this.options
    const root = resolve(declared || workspaceRoot || '/')
    return this.sessions.getOrInsertComputed(root, () => createRemoteGatewayHandlers({ root, packRoot, log }))
  }

  private serve(socket: WebSocket) {
    let table: RemoteGatewayTable | undefined
    const helloTimer = setTimeout(() => socket.close(4001, 'handshake timeout'), HELLO_TIMEOUT_MS)
    const send = (frame: DaemonFrame) => socket.send(encodeFrame(frame), () => {}) // nobody waits on a lost connection
    const refuse = (id: unknown, code: string, message: string) => send({ type: 'error', id, error: { code, message } })

    const greet = (id: unknown, declared: string) => {
      try {
        table = this.tableOf(declared)
      } catch (error) {
        refuse(id, 'WORKSPACE_UNAVAILABLE', messageOf(error))
        return socket.close(4004, 'workspace unavailable')
      }
      clearTimeout(helloTimer)
      send({ type: 'hello_ok', id, workspace: table.root })
    }

    async function answer(id: unknown, result: Promise<unknown>) {
      try {
        send({ type: 'result', id, ok: true, data: await result })
      } catch (error) {
        send({ type: 'result', id, ok: false, error: failureOf(error) })
      }
    }

    socket.on('error', (error) => this.options.log(`remote gateway client ws error: ${error.message}`))
    socket.on('close', () => clearTimeout(helloTimer))
    socket.on('message', (message) => {
      const frame = decodeFrame(message)
      if (frame === undefined) return refuse(null, 'BAD_JSON', 'invalid json')
      const { type, id = null, workspace, runWorkspaceRoot, method, params } = fieldsOf(frame)
      if (type === 'hello') return greet(id, trimmed(workspace) || trimmed(runWorkspaceRoot))
      if (!table) return refuse(id, 'NOT_READY', 'send hello first')
      if (type !== 'call') return refuse(id, 'UNKNOWN_TYPE', textOf(type))
      void answer(id, table.call(textOf(method), fieldsOf(params)))
    })
  }
}

const inodeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.ino

async function isServed(socketPath: string): Promise<boolean> {
  const probe = connect(socketPath)
  try {
    await once(probe, 'connect')
    return true
  } catch {
    return false
  } finally {
    probe.destroy()
  }
}
