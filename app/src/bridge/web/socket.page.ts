// A socket to the page's own server, on which calls are answered by their id. The first call opens it, and so does the
// first one after it has closed.
import type { Failure } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'

interface CallRequest {
  method: string
  params: unknown
  timeoutMs?: number
}

type CallResult = { ok: true; data: unknown } | { ok: false; error: Failure }

export interface EventFrame {
  type: 'event'
  event: unknown
  data?: object
}

type Frame =
  EventFrame | { type: 'auth_ok' } | { type: 'error'; error: unknown } | ({ type: 'result'; id: string } & CallResult)

export interface SocketOptions {
  path: string
  idPrefix: string
  token: string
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

function openSocket({ path, token, envelope, closed, onEvent }: SocketOptions) {
  const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${path}`)
  const pending = new Map<string, (result: CallResult) => void>()
  const ready = Promise.withResolvers<void>()
  const send = (frame: object) => socket.send(JSON.stringify({ ...envelope, ...frame }))

  socket.onopen = () => send({ type: 'auth', token, id: 'auth' })
  socket.onmessage = (message) => {
    const frame = frameOf(message)
    if (frame?.type === 'auth_ok') ready.resolve()
    else if (frame?.type === 'event') onEvent(frame)
    else if (frame?.type === 'result')
      pending.get(frame.id)?.(frame.ok ? { ok: true, data: frame.data } : { ok: false, error: frame.error })
    else if (frame?.error === 'AUTH_FAILED' || frame?.error === 'BAD_JSON')
      ready.reject(new Error(`后端拒绝了 Web 会话：${frame.error}`))
  }
  socket.onclose = () => {
    ready.reject(new Error(`无法连接 ${path}`))
    for (const settle of pending.values()) settle({ ok: false, error: closed })
  }

  async function call(id: string, request: CallRequest): Promise<CallResult> {
    await ready.promise
    send({ type: 'call', id, ...request })
    return new Promise<CallResult>((settle) => pending.set(id, settle)).finally(() => pending.delete(id))
  }

  return { call, takesCalls: () => socket.readyState <= WebSocket.OPEN }
}

/** A call rejects only when the socket does not open. */
export function createCallSocket(options: SocketOptions) {
  let current: ReturnType<typeof openSocket> | undefined
  return (request: CallRequest) => {
    if (!current?.takesCalls()) current = openSocket(options)
    return current.call(`${options.idPrefix}-${Date.now().toString(36)}-${randomSuffix()}`, request)
  }
}
