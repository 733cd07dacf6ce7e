// A socket to the page's own server, on which calls are answered by their id. The first call opens it, and so does the
// first one after it has closed.
import type { Failure } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'

/** The server keeps a page's calls for as long. */
const RETURN_LIMIT_MS = 30_000
const RETRY_MS = 1000
const LOST_CONNECTION = 1006
const LOGIN_LIMIT_MS = 10_000

interface CallRequest {
  method: string
  params: unknown
  timeoutMs?: number
}

type CallResult = { ok: true; data: unknown } | { ok: false; error: Failure }

interface PendingCall extends CallRequest {
  id: string
  settle(result: CallResult): void
}

export interface EventFrame {
  type: 'event'
  event: unknown
  data?: object
}

type Frame =
  | EventFrame
  | { type: 'auth_ok'; returned?: boolean }
  | { type: 'error'; error: unknown }
  | ({ type: 'result'; id: string } & CallResult)

export interface SocketOptions {
  path: string
  idPrefix: string
  token: string
  /** By this name the server knows the page again: its calls then outlast a connection that is lost. */
  page?: string
  /** Fields of every frame that is sent. */
  envelope?: object
  /** What calls get that the closing of the socket has left without an answer. */
  closed: Failure
  onEvent(frame: EventFrame): void
}

function frameOf({ data }: MessageEvent): Frame | null {
  try {
    return JSON.parse(data)
  } catch {
    return null
  }
}

function openSocket(
  { path, token, page, envelope, onEvent }: SocketOptions,
  onClosed: (calls: PendingCall[], code: number) => void,
) {
  const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${path}`)
  const pending = new Map<string, PendingCall>()
  /** Whether the server knows the page. */
  const ready = Promise.withResolvers<boolean>()
  const send = (frame: object) => socket.send(JSON.stringify({ ...envelope, ...frame }))

  function settle(id: string, result: CallResult) {
    pending.get(id)?.settle(result)
    pending.delete(id)
  }

  socket.onopen = () => send({ type: 'auth', token, page, id: 'auth' })
  socket.onmessage = (message) => {
    const frame = frameOf(message)
    if (frame?.type === 'auth_ok') ready.resolve(frame.returned === true)
    else if (frame?.type === 'event') onEvent(frame)
    else if (frame?.type === 'result')
      settle(frame.id, frame.ok ? { ok: true, data: frame.data } : { ok: false, error: frame.error })
    else if (frame?.error === 'AUTH_FAILED' || frame?.error === 'BAD_JSON')
      ready.reject(new Error(`后端拒绝了 Web 会话：${frame.error}`))
  }
  socket.onclose = ({ code }) => {
    ready.reject(new Error(`无法连接 ${path}`))
    onClosed([...pending.values()], code)
  }
  const limit = setTimeout(() => socket.close(), LOGIN_LIMIT_MS) // something may take the connection and never answer
  ready.promise.catch(() => {}).finally(() => clearTimeout(limit)) // whoever waits for it hears of it

  function call({ settle, ...request }: PendingCall) {
    pending.set(request.id, { settle, ...request })
    send({ type: 'call', ...request })
  }

  return { call, ready: ready.promise, takesCalls: () => socket.readyState <= WebSocket.OPEN }
}

/** A call rejects only when the socket does not open. */
export function createCallSocket(options: SocketOptions) {
  const { idPrefix, page, closed } = options
  let current: ReturnType<typeof openSocket> | undefined
  const lost = new Set<PendingCall>()

  function connect() {
    if (!current?.takesCalls()) current = openSocket(options, onClosed)
    return current
  }

  function onClosed(calls: PendingCall[], code: number) {
    const isReturning = lost.size > 0
    for (const call of calls) lost.add(call)
    if (!page || code !== LOST_CONNECTION) giveUp()
    else if (lost.size && !isReturning) void comeBack()
  }

  function giveUp() {
    for (const { settle } of lost) settle({ ok: false, error: closed })
    lost.clear()
  }

  /** The server carries out no call twice, so one that may not have arrived is sent again. */
  async function comeBack() {
    for (const end = Date.now() + RETURN_LIMIT_MS; lost.size && Date.now() < end; ) {
      const link = connect()
      const isKnown = await link.ready.catch(() => null)
      if (isKnown === false) break
      if (isKnown) for (const call of lost) link.call(call)
      if (isKnown) return lost.clear()
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
    giveUp()
  }

  return async (request: CallRequest) => {
    const link = connect()
    await link.ready
    const id = `${idPrefix}-${Date.now().toString(36)}-${randomSuffix()}`
    return new Promise<CallResult>((settle) => link.call({ ...request, id, settle }))
  }
}
