// The desktop's end of the wire to an agent daemon, and the cache of its connections. A call is sent once and never
// again: a write may have been carried out before its answer was lost.
import { randomUUID } from 'node:crypto'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { codedError, failureOf } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf } from '../../foundation/base/unknown-value.ts'
import { decodeFrame, encodeFrame, HELLO_TIMEOUT_MS, MAX_FRAME_BYTES } from './protocol.ts'

/** The only form that may leave the main process. */
export interface RemoteAgentWireInfo {
  /** See `remoteAgentKey`. */
  key: string
  socketPath: string
  remoteGateway: true
  remoteAgent: true
  workspaceRoot: string
  runtimeSource: string
}

/** How the daemon is reached for one workspace root. */
export interface RemoteAgentInfo extends RemoteAgentWireInfo {
  /** A new stream to the daemon's socket, on whatever SSH connection there is then. */
  openChannel(): Promise<Duplex>
}

/** What an attempt to restore the way to the daemon has done, in order. */
export type RemoteAgentHealResult = { steps: string[] } & (
  | { ok: true; info: RemoteAgentWireInfo; reconnectedSsh?: boolean }
  | { ok: false; reason: string; error?: string; code?: string }
)

/** One call to the agent daemon, on whatever connection it has now. */
export type RemoteAgentCall = (method: string, params: object, timeoutMs?: number) => Promise<unknown>
export type GetRemoteAgentClient = (info: RemoteAgentInfo) => { call: RemoteAgentCall }

const PING_INTERVAL_MS = 25_000
const CALL_TIMEOUT_MS = 120_000
const MAX_CACHED_CLIENTS = 6
const CHANNEL_DOWN_CODES = new Set([
  'REMOTE_AGENT_CONNECT_TIMEOUT',
  'REMOTE_AGENT_DISCONNECTED',
  'REMOTE_AGENT_NOT_READY',
  'REMOTE_AGENT_WS_ERROR',
])

/** One connection serves one root. Two hosts may well have the same socket path and the same root. */
export const remoteAgentKey = (endpointKey: string, socketPath: string, workspaceRoot: string) =>
  `${endpointKey}|${socketPath}#${workspaceRoot}`

/** The one test of whether an agent daemon can be reached; a copy made for the window has no opener. */
export function isRemoteAgentUsable(info: RemoteAgentWireInfo | null | undefined): info is RemoteAgentInfo {
  return !!info && 'openChannel' in info
}

/** A reason to stop waiting, never one to send a call again. */
export const isChannelDownError = (error: unknown) => CHANNEL_DOWN_CODES.has(codeOf(error))

const disconnected = (message: string) => codedError('REMOTE_AGENT_DISCONNECTED', message)

/** One channel from its opening to its end. `onEnd` is told once, whatever ends it. */
function openConnection({ openChannel, workspaceRoot }: RemoteAgentInfo, onEnd: () => void) {
  const greeted = Promise.withResolvers<WebSocket>()
  const pending = new Map<unknown, PromiseWithResolvers<unknown>>()
  let socket: WebSocket | undefined
  let helloTimer: NodeJS.Timeout | undefined
  let pingTimer: NodeJS.Timeout | undefined
  let ended = false

  /** Who still waits for the greeting has sent nothing; the calls that are under way may have run. */
  function end(whileConnecting: unknown, whileCalling = disconnected('Remote Agent 已断开')) {
    if (ended) return
    ended = true
    clearTimeout(helloTimer)
    clearInterval(pingTimer)
    onEnd()
    greeted.reject(whileConnecting)
    for (const call of pending.values()) call.reject(whileCalling)
    if (socket && socket.readyState === socket.OPEN) socket.close()
    else socket?.terminate()
  }

  async function open() {
    const { WebSocket } = await import('ws')
    const stream = await openChannel()
    if (ended) return void stream.destroy()
    // The name is never looked up: the stream is connected already.
    const opened = new WebSocket('ws://zolvar-agent/', {
      createConnection: () => stream,
      maxPayload: MAX_FRAME_BYTES,
      perMessageDeflate: false,
    })
    socket = opened
    helloTimer = setTimeout(
      () =>
        end(codedError('REMOTE_AGENT_CONNECT_TIMEOUT', `Remote Agent 连接超时（握手 ${HELLO_TIMEOUT_MS}ms 未完成）`)),
      HELLO_TIMEOUT_MS,
    )
    opened.on('open', () => opened.send(encodeFrame({ type: 'hello', workspace: workspaceRoot })))
    opened.on('message', (message) => receive(opened, fieldsOf(decodeFrame(message))))
    opened.on('error', (cause) => end(codedError('REMOTE_AGENT_WS_ERROR', 'Remote Agent WebSocket 错误', { cause })))
    opened.on('close', () => end(disconnected('Remote Agent 连接已关闭')))
  }

  function receive(from: WebSocket, { type, id, ok, data, error }: Record<string, unknown>) {
    if (type === 'hello_ok' && !ended) {
      clearTimeout(helloTimer)
      pingTimer ??= setInterval(() => from.ping(), PING_INTERVAL_MS).unref()
      greeted.resolve(from)
    } else if (type === 'result' && ok === true) pending.get(id)?.resolve(data)
    else if (type === 'result') pending.get(id)?.reject(failedCall(error))
  }

  async function call(method: string, params: object, timeoutMs: number): Promise<unknown> {
    const ready = await greeted.promise
    if (ended || ready.readyState !== ready.OPEN) throw codedError('REMOTE_AGENT_NOT_READY', 'Remote Agent 未就绪')
    const id = randomUUID()
    const answer = Promise.withResolvers<unknown>()
    const timeUp = () =>
      codedError('REMOTE_AGENT_RPC_TIMEOUT', `Remote Agent RPC 超时 (${method}, ${timeoutMs}ms)`, { method })
    const timer = setTimeout(() => answer.reject(timeUp()), timeoutMs)
    pending.set(id, answer)
    try {
      ready.send(encodeFrame({ type: 'call', id, method, params }))
      return await answer.promise
    } finally {
      clearTimeout(timer)
      pending.delete(id)
    }
  }

  open().catch(end)
  return { call, end }
}

function failedCall(error: unknown) {
  const { code, message, ...hints } = failureOf({ message: 'Remote Agent RPC 失败', ...fieldsOf(error) })
  return codedError(code, message, hints)
}

/** Connects with its first call, and again with the first call after its connection has ended. */
class RemoteAgentClient {
  info: RemoteAgentInfo
  private connection: ReturnType<typeof openConnection> | null = null
  runningCalls = 0

  constructor(info: RemoteAgentInfo) {
    this.info = info
  }

  /** The budget starts when the connection is ready. */
  async call(method: string, params: object = {}, timeoutMs = 0): Promise<unknown> {
    this.connection ??= openConnection(this.info, () => (this.connection = null))
    this.runningCalls++
    try {
      return await this.connection.call(method, params, timeoutMs > 0 ? timeoutMs : CALL_TIMEOUT_MS)
    } finally {
      this.runningCalls--
    }
  }

  close() {
    this.connection?.end(
      codedError('REMOTE_AGENT_CLOSED', 'Remote Agent 已关闭，本次连接尝试作废', { retryable: true }),
      disconnected('Remote Agent 已关闭'),
    )
  }
}

/** The one fetched longest ago comes first. */
const clientCache = new Map<string, RemoteAgentClient>()
let invalidateListener: (() => void) | null = null

/** Fetch it again for every call: it may have been replaced. */
export function getRemoteAgentClient(info: RemoteAgentWireInfo): { call: RemoteAgentCall } {
  if (!isRemoteAgentUsable(info)) throw codedError('REMOTE_AGENT_NOT_READY', 'Remote Agent 隧道未就绪')
  const client = clientCache.get(info.key) ?? new RemoteAgentClient(info)
  client.info = info
  clientCache.delete(info.key)
  makeRoom()
  clientCache.set(info.key, client)
  return client
}

/** A client with a call under way stays: its write would be left with an unknown outcome. */
function makeRoom() {
  for (const [key, client] of clientCache) {
    if (clientCache.size < MAX_CACHED_CLIENTS) return
    if (!client.runningCalls) forget(key)
  }
}

function forget(key: string) {
  clientCache.get(key)?.close()
  clientCache.delete(key)
}

/** Without an info, all of them. */
export function invalidateRemoteAgentClient(info?: Pick<RemoteAgentWireInfo, 'key'>) {
  for (const key of info ? [info.key] : [...clientCache.keys()]) forget(key)
  invalidateListener?.()
}

/** Its SSH connection has closed. */
export function invalidateRemoteAgentsForEndpoint(endpointKey: string) {
  for (const key of [...clientCache.keys()]) if (key.startsWith(`${endpointKey}|`)) invalidateRemoteAgentClient({ key })
}

/** There is one listener. */
export function setRemoteAgentInvalidateListener(listener: (() => void) | null) {
  invalidateListener = listener
}
