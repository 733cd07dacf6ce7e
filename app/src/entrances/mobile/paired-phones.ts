// The connections that have shown the token: what each can do, and the requests that wait for one of them.
import { randomBytes } from 'node:crypto'
import type { WebSocket } from 'ws'
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { CAMERA_CAPABILITY, type PhoneRequestOptions } from '../../services/cameras/phone-camera.ts'
import { sendFrame } from '../web-guards.ts'
import type { FrameToPhone } from './protocol.ts'

const DEFAULT_REQUEST_TIMEOUT_MS = 20_000
const KNOWN_CAPABILITIES = new Set([CAMERA_CAPABILITY])
/** Each report of progress holds all that came before, so a phone that is this far behind can do without one. */
const PROGRESS_BACKLOG_BYTES = 256 * 1024

export const sendToPhone: (connection: WebSocket, frame: FrameToPhone<object>) => void = sendFrame

export function createPairedPhones() {
  /** With their capabilities, in the order of their first login. The window's page in a browser logs in here too: null. */
  const clients = new Map<WebSocket, Set<string> | null>()
  const pending = new Map<string, PromiseWithResolvers<unknown> & { connection: WebSocket }>()

  const newestWith = (capability: string) =>
    [...clients].findLast(
      ([each, able]) => each.readyState === each.OPEN && able && (!capability || able.has(capability)),
    )?.[0]

  function remove(connection: WebSocket, why: string) {
    clients.delete(connection)
    for (const waiting of pending.values())
      if (waiting.connection === connection) waiting.reject(codedError('NO_CLIENT', why))
  }

  async function request(method: string, params: object, { capability = '', timeoutMs = 0 }: PhoneRequestOptions) {
    const connection = newestWith(capability)
    if (!connection) throw codedError('NO_CLIENT', '手机端未连接')
    const id = randomBytes(8).toString('hex')
    const response = Promise.withResolvers<unknown>()
    pending.set(id, { ...response, connection })
    sendToPhone(connection, { type: 'request', id, method, params })
    const late = { code: 'TIMEOUT', message: '手机端未在限定时间内回应', unref: true }
    const wait = timeoutMs > 0 ? timeoutMs : DEFAULT_REQUEST_TIMEOUT_MS
    return withTimeout(response.promise, wait, late).finally(() => pending.delete(id))
  }

  function settle({ id, ok, data, error }: Record<string, unknown>) {
    const waiting = pending.get(textOf(id))
    if (ok === true) return waiting?.resolve(data)
    const { code, message } = fieldsOf(error)
    waiting?.reject(codedError(textOf(code) || 'CLIENT_ERROR', textOf(message) || textOf(code) || '手机端处理失败'))
  }

  function broadcast(event: object) {
    const dispensable = fieldsOf(event).type === 'task.progress'
    for (const connection of clients.keys())
      if (!dispensable || connection.bufferedAmount < PROGRESS_BACKLOG_BYTES)
        sendToPhone(connection, { type: 'event', event })
  }

  return {
    add(connection: WebSocket, capabilities: unknown, isWindow: boolean) {
      const able = KNOWN_CAPABILITIES.intersection(new Set(listOf(capabilities).map(trimmed)))
      clients.set(connection, isWindow ? null : able)
    },
    isPaired: (connection: WebSocket) => clients.has(connection),
    hasClient: (capability: string) => newestWith(capability) !== undefined,
    remove,
    request,
    settle,
    broadcast,
  }
}
