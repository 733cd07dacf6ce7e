// A socket to the page's own server, on which calls are answered by their id. The first call opens it, and so does the
// first one after it has closed.
import type { Failure } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'

export type CallResult = { ok: true; data: unknown } | { ok: false; error: Failure }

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

export function createCallSocket({ path, idPrefix, token, envelope, closed, onEvent }: SocketOptions) {
  const pending = new Map<string, (result: CallResult) => void>()
  let ready: Promise<WebSocket> | undefined

  function open(): Promise<WebSocket> {
    const { promise, resolve, reject } = Promise.withResolvers<WebSocket>()
    const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${path}`)
    socket.onopen = () => socket.send(JSON.stringify({ ...envelope, type: 'auth', token, id: 'auth' }))
    socket.onmessage = (message) => {
      const frame = frameOf(message)
      if (frame?.type === 'auth_ok') resolve(socket)
      else if (frame?.type === 'event') onEvent(frame)
      else if (frame?.type === 'result')
        pending.get(frame.id)?.(frame.ok ? { ok: true, data: frame.data } : { ok: false, error: frame.error })
      else if (frame?.error === 'AUTH_FAILED' || frame?.error === 'BAD_JSON')
        reject(new Error(`后端拒绝了 Web 会话：${frame.error}`))
    }
    socket.onclose = () => {
      ready = undefined
      reject(new Error(`无法连接 ${path}`))
      for (const settle of pending.values()) settle({ ok: false, error: closed })
    }
    return promise
  }

  /** Rejects only when the socket does not open. */
  return async function call(request: { method: string; params: unknown; timeoutMs?: number }): Promise<CallResult> {
    ready ??= open()
    const socket = await ready
    const id = `${idPrefix}-${Date.now().toString(36)}-${randomSuffix()}`
    socket.send(JSON.stringify({ ...envelope, type: 'call', id, ...request }))
    return new Promise<CallResult>((settle) => pending.set(id, settle)).finally(() => pending.delete(id))
  }
}
