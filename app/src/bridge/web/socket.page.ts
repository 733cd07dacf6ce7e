// A socket to the page's own server, on which calls are answered by their id. It opens while calls wait for an answer, and
// does so again after it has closed.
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

interface PendingCall extends PromiseWithResolvers<CallResult> {
  request: CallRequest
  /** The server may have it. */
  isSent: boolean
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
  page: string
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
  onResult: (id: string, result: CallResult) => void,
) {
  const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${path}`)
  /** Whether the server knows the page; null when it could not be reached. */
  const login = Promise.withResolvers<boolean | null>()
  const closed = Promise.withResolvers<number>()
  const send = (frame: object) => socket.send(JSON.stringify({ ...envelope, ...frame }))

  socket.onopen = () => send({ type: 'auth', token, page, id: 'auth' })
  socket.onmessage = (message) => {
    const frame = frameOf(message)
    if (frame?.type === 'auth_ok') login.resolve(frame.returned === true)
    else if (frame?.type === 'event') onEvent(frame)
    else if (frame?.type === 'result')
      onResult(frame.id, frame.ok ? { ok: true, data: frame.data } : { ok: false, error: frame.error })
    else if (frame?.error === 'AUTH_FAILED' || frame?.error === 'BAD_JSON')
      login.reject(new Error(`后端拒绝了 Web 会话：${frame.error}`))
  }
  socket.onclose = ({ code }) => {
    login.resolve(null)
    closed.resolve(code)
  }
  const limit = setTimeout(() => socket.close(), LOGIN_LIMIT_MS) // something may take the connection and never answer
  login.promise.catch(() => {}).finally(() => clearTimeout(limit)) // whoever waits for it hears of it

  return { send, isOpen: () => socket.readyState === WebSocket.OPEN, login: login.promise, closed: closed.promise }
}

/** A call rejects only when the server can't be reached. */
export function createCallSocket(options: SocketOptions) {
  const { path, idPrefix, closed } = options
  /** By id. */
  const pending = new Map<string, PendingCall>()
  let link: ReturnType<typeof openSocket> | undefined
  let isConnecting = false
  /** The first attempt in vain. A server that has been away for too long keeps no further call waiting. */
  let awaySince: number | undefined

  function take(id: string) {
    const call = pending.get(id)
    pending.delete(id)
    return call
  }
  const onResult = (id: string, result: CallResult) => take(id)?.resolve(result)

  /** The server has them no more. */
  function giveUpSent() {
    for (const [id, { isSent }] of pending) if (isSent) onResult(id, { ok: false, error: closed })
  }

  function send(id: string, call: PendingCall) {
    if (!link?.isOpen()) return
    call.isSent = true
    link.send({ type: 'call', id, ...call.request })
  }

  async function connect() {
    isConnecting = true
    try {
      for (;;) {
        const opened = openSocket(options, onResult)
        const isKnown = await opened.login
        if (isKnown !== null) return begin(opened, isKnown)
        awaySince ??= Date.now()
        if (Date.now() - awaySince > RETURN_LIMIT_MS) throw new Error(`无法连接 ${path}`)
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      }
    } catch (error) {
      giveUpSent()
      for (const id of pending.keys()) take(id)?.reject(error)
    } finally {
      isConnecting = false
    }
  }

  /** The server carries out no call twice, so one that may not have arrived is sent again. */
  function begin(opened: NonNullable<typeof link>, isKnown: boolean) {
    if (!isKnown) giveUpSent()
    link = opened
    awaySince = undefined
    void opened.closed.then((code) => {
      link = undefined
      if (code !== LOST_CONNECTION) giveUpSent()
      if (pending.size) void connect()
    })
    for (const [id, call] of pending) send(id, call)
  }

  return (request: CallRequest) => {
    const id = `${idPrefix}-${Date.now().toString(36)}-${randomSuffix()}`
    const call: PendingCall = { request, isSent: false, ...Promise.withResolvers<CallResult>() }
    pending.set(id, call)
    if (link) send(id, call)
    else if (!isConnecting) void connect()
    return call.promise
  }
}
