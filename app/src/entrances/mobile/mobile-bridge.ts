// The one door through which a phone reaches the agent: its page over HTTP or HTTPS, and on the same port a socket that
// asks for the pairing token.
import { once } from 'node:events'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { isIPv6 } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import type { RawData, WebSocket } from 'ws'
import { codedError, failureOf } from '../../foundation/base/coded-error.ts'
import { tokensMatch } from '../../foundation/base/same-secret.ts'
import { codeOf, fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { MOBILE_KEY_FILE, MOBILE_TOKEN_FILE } from '../../foundation/home/user-data-dir.ts'
import type { PhoneRequestOptions } from '../../services/cameras/phone-camera.ts'
import { limitConnections } from '../../services/net/connection-limit.ts'
import { lanHosts } from '../../services/net/lan-addresses.ts'
import { awaitLogin, keptToken } from '../../services/net/socket-login.ts'
import type { AgentService } from '../agent-service.ts'
import { isOwnOrigin, keepBusy, LOST_CONNECTION, refuseUpgrade } from '../web-guards.ts'
import { createPairedPhones, sendToPhone } from './paired-phones.ts'
import { createPhoneCalls } from './phone-calls.ts'
import { answerPhoneSite, pathOf } from './phone-site.ts'
import { takeTlsToo } from './secure-door.ts'

const DEFAULT_MOBILE_PORT = 17331
/** After this long in silence the system asks whether a phone is still there. */
const KEEP_ALIVE_MS = 30_000
const RETRY_MS = 10_000

export interface MobileBridgeOptions {
  agentService: AgentService
  userDataPath: string
  log?: (line: string) => void
}

export interface MobileBridgeInfo {
  host: string
  port: number
  token: string
  /** The pairing addresses, best first. */
  urls: string[]
}

/** Answers the calls of the window's pages where a browser shows them. */
export interface DesktopTurn {
  /** At its login. Answers whether it takes the place of one that this page has lost. */
  connect(connection: object, page: string, emit: (event: object) => void): boolean
  /** Lost: nobody has closed it. */
  disconnect(connection: object, isLost: boolean): void
  handleCall(connection: object, id: unknown, method: string, params: object): Promise<unknown>
}

/** A name may resolve to either family, and the pairing address must name the one that listens. */
const listenAddress = (host: string) => (host === 'localhost' ? '127.0.0.1' : host)

function reachableHosts(host: string): string[] {
  if (host === '0.0.0.0' || host === '::') return lanHosts()
  return [isIPv6(host) ? `[${host}]` : listenAddress(host)]
}

/** Null for what is no JSON, and for null itself. */
function parseFrame(data: RawData): Record<string, unknown> | null {
  try {
    const frame: unknown = JSON.parse(String(data))
    return frame === null ? null : fieldsOf(frame)
  } catch {
    return null
  }
}

export class MobileBridge {
  readonly host = process.env.ZOLVAR_MOBILE_HOST?.trim() || '0.0.0.0'
  readonly port = Number(process.env.ZOLVAR_MOBILE_PORT) || DEFAULT_MOBILE_PORT

  /** Each answers whether it has taken the request. */
  extraHttp?: (request: IncomingMessage, response: ServerResponse) => boolean
  upgradeHook?: (request: IncomingMessage, stream: Duplex, head: Buffer) => boolean
  desktopTurn?: DesktopTurn
  /** Told each time that a phone has paired or gone. */
  onPresence?: (anyPaired: boolean) => void
  /** Whoever takes requests here calls it with a connection that has shown the token. */
  admit: (connection: Duplex) => void = () => {}

  readonly #agentService: AgentService
  readonly #tokenPath: string
  readonly #keyPath: string
  readonly #log: (line: string) => void
  readonly #calls: Map<string, (params: object) => unknown>
  readonly #phones = createPairedPhones()
  /** Paired or not. */
  readonly #connections = new Set<WebSocket>()
  #server: Server | null = null
  #turnAwayStrangers = () => {}
  #nextTry?: NodeJS.Timeout
  #token = ''

  constructor({ agentService, userDataPath, log = () => {} }: MobileBridgeOptions) {
    this.#agentService = agentService
    this.#tokenPath = join(userDataPath, MOBILE_TOKEN_FILE)
    this.#keyPath = join(userDataPath, MOBILE_KEY_FILE)
    this.#log = log
    // The service checks what it is given.
    this.#calls = new Map(Object.entries(createPhoneCalls(agentService)) as [string, (params: object) => unknown][])
  }

  /** Rejects when it can't listen, and may then be called again. */
  async start(): Promise<MobileBridgeInfo> {
    if (this.#server) return this.getInfo()
    this.#token = keptToken(this.#tokenPath, 18, (error) => this.#log(`mobile token error: ${messageOf(error)}`))
    // Importing the module would load all of its members, a whole HTTP client among them.
    const server = process
      .getBuiltinModule('node:http')
      .createServer({ keepAlive: true, keepAliveInitialDelay: KEEP_ALIVE_MS })
    const carrierOf = takeTlsToo(server, this.#keyPath, this.#log)
    const strangers = limitConnections(server)
    this.admit = (connection) => strangers.admit(carrierOf(connection))
    this.#turnAwayStrangers = strangers.turnAway
    server.on('request', (request, response) => {
      if (!this.extraHttp?.(request, response)) void answerPhoneSite(request, response, this.port)
    })
    server.on('upgrade', (request, stream, head) => void this.#upgrade(request, stream, head))
    this.#server = server
    try {
      await once(server.listen(this.port, listenAddress(this.host)), 'listening')
    } catch (error) {
      this.#server = null
      if (codeOf(error) !== 'EADDRINUSE') throw error
      const message = `端口 ${this.port} 正被另一个程序占用，例如 zolvar-headless serve --web；请先结束它`
      throw codedError('EADDRINUSE', message, { cause: error })
    }
    server.on('error', (error) => this.#log(`mobile bridge error: ${error.message}`))
    const info = this.getInfo()
    this.#log(`mobile bridge listening :${this.port}`)
    if (info.urls[0]) this.#log(`mobile bridge url: ${info.urls[0].split('#')[0]}`)
    return info
  }

  /** Another program may have the port for now, and phones know only this one. */
  async startOnceFree(onFailure: (error: unknown) => void) {
    try {
      await this.start()
    } catch (error) {
      onFailure(error)
      this.#nextTry = setTimeout(() => void this.startOnceFree(() => {}), RETRY_MS).unref()
    }
  }

  getInfo(): MobileBridgeInfo {
    const { host, port } = this
    const hosts = this.#server?.listening ? reachableHosts(host) : []
    return { host, port, token: this.#token, urls: hosts.map((each) => `http://${each}:${port}/#token=${this.#token}`) }
  }

  /** An empty capability asks for any phone. */
  hasClient(capability: string): boolean {
    return this.#phones.hasClient(capability)
  }

  /** Goes to the newest phone that is capable. */
  request(method: string, params: object, options: PhoneRequestOptions = {}): Promise<unknown> {
    return this.#phones.request(method, params, options)
  }

  broadcast(event: object) {
    this.#phones.broadcast(event)
  }

  stop() {
    clearTimeout(this.#nextTry)
    for (const connection of this.#connections) {
      this.#phones.remove(connection, '手机桥已停止')
      connection.close(1001, 'server stop')
    }
    this.#server?.close()
    this.#server?.closeAllConnections()
    this.#turnAwayStrangers()
    this.#server = null
  }

  async #upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    stream.on('error', () => {}) // reported by the protocol, if one takes over
    if (pathOf(request) !== '/ws') {
      if (!this.upgradeHook?.(request, stream, head)) refuseUpgrade(stream, '400 Bad Request')
      return
    }
    if (!isOwnOrigin(request)) return refuseUpgrade(stream, '403 Forbidden')
    const { WebSocketServer } = await import('ws') // most runs of the desktop never see a phone
    if (!this.#server) return void stream.destroy()
    new WebSocketServer({ noServer: true }).handleUpgrade(request, stream, head, (each) => this.#serve(each, stream))
  }

  #serve(connection: WebSocket, stream: Duplex) {
    const endWait = awaitLogin(connection, stream)
    const loggedIn = () => {
      endWait()
      this.admit(stream)
    }
    this.#connections.add(connection)
    keepBusy(connection)
    connection.on('error', (error) => this.#log(`mobile client ws error: ${error.message}`))
    connection.on('close', (code) => {
      this.#connections.delete(connection)
      const wasPaired = this.#phones.isPaired(connection)
      this.#phones.remove(connection, '手机端连接已断开')
      if (wasPaired) this.onPresence?.(this.hasClient(''))
      this.desktopTurn?.disconnect(connection, code === LOST_CONNECTION)
    })
    connection.on('message', (data) => {
      // One that was sent away may go on talking, and guessing.
      if (connection.readyState === connection.OPEN) this.#receive(connection, parseFrame(data), loggedIn)
    })
  }

  #receive(connection: WebSocket, frame: Record<string, unknown> | null, loggedIn: () => void) {
    if (!frame) return sendToPhone(connection, { type: 'error', id: null, error: 'BAD_JSON' })
    // An id is sent back, and one that is nested deeply enough could not be.
    const id = (typeof frame.id !== 'object' && frame.id) || null
    if (frame.type === 'auth') {
      if (!tokensMatch(frame.token, this.#token)) {
        sendToPhone(connection, { type: 'error', id, error: 'AUTH_FAILED' })
        return connection.close(4003, 'auth failed')
      }
      loggedIn()
      const page = textOf(frame.page)
      this.#phones.add(connection, frame.capabilities, page !== '')
      const emit = (event: object) => sendToPhone(connection, { type: 'event', event })
      const returned = this.desktopTurn?.connect(connection, page, emit)
      sendToPhone(connection, { type: 'auth_ok', id, returned, data: this.#agentService.info() })
      return this.onPresence?.(this.hasClient(''))
    }
    if (!this.#phones.isPaired(connection)) return sendToPhone(connection, { type: 'error', id, error: 'NOT_AUTHED' })
    if (frame.type === 'response') return this.#phones.settle(frame)
    if (frame.type !== 'call') return sendToPhone(connection, { type: 'error', id, error: 'UNKNOWN_TYPE' })
    void this.#answer(connection, id, textOf(frame.method), fieldsOf(frame.params))
  }

  async #answer(connection: WebSocket, id: unknown, method: string, params: object) {
    try {
      sendToPhone(connection, { type: 'result', id, ok: true, data: await this.#run(connection, id, method, params) })
    } catch (error) {
      sendToPhone(connection, { type: 'result', id, ok: false, error: failureOf(error) })
    }
  }

  #run(connection: WebSocket, id: unknown, method: string, params: object): unknown {
    const call = this.#calls.get(method)
    if (call) return call(params)
    if (!this.desktopTurn || !/^(desktop|peer)\./.test(method)) throw new Error(`未知方法: ${method}`)
    return this.desktopTurn.handleCall(connection, id, method, params)
  }
}
