// Serves a browser's gateway calls and events over one socket, in the frames of the gateway's own listener.
import type { WebSocket } from 'ws'
import { keepBusy, LOST_CONNECTION, sendFrame } from '../../entrances/web-guards.ts'
import { failureOf } from '../../foundation/base/coded-error.ts'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { invokeByName } from '../../gateway/methods.ts'
import { asSent, parseFrame } from '../../gateway/socket-server.ts'
import { createConnectedPages } from './connected-pages.ts'

export type BridgedGateway = Pick<LocalGateway, 'invokeRpc' | 'onEvent'>

/** Answers what serves a socket. Access was decided at its upgrade: the `auth` frame only says whose page it is. */
export function createGatewaySockets(gateway: BridgedGateway, log: (line: string) => void) {
  // One set for all sockets: a page that returns on a new socket finds the calls it made on the
  // old one.
  const pages = createConnectedPages()
  return (client: WebSocket) => bridgeGatewaySocket(client, { gateway, pages, log })
}

interface SocketContext {
  gateway: BridgedGateway
  pages: ReturnType<typeof createConnectedPages>
  log(line: string): void
}

function bridgeGatewaySocket(client: WebSocket, { gateway, pages, log }: SocketContext) {
  // The version stands first, so a frame with its own `v` would replace it.
  const send = (frame: object) => sendFrame(client, { v: 1, ...frame })
  const refuse = (id: unknown, code: string, message: string) => send({ type: 'error', id, error: { code, message } })
  // Belongs to the socket, not the page: after a reconnection `auth` has to come again before any
  // call.
  let greeted = false
  keepBusy(client)

  async function answerCall(id: unknown, { method = '', params, timeoutMs }: Record<string, unknown>) {
    // A timeout of 0, a negative one or one sent as text is left out altogether, not passed on as
    // undefined.
    const options = { byUser: true, ...(typeof timeoutMs === 'number' && timeoutMs > 0 && { timeoutMs }) }
    try {
      // An id repeated after a loss waits for the first call's answer, which then goes out on the
      // socket that asked again.
      const data = await pages.answer(client, id, () =>
        invokeByName(gateway, asSent(method), fieldsOf(params), options),
      )
      send({ type: 'result', id, ok: true, data })
    } catch (error) {
      // A failure becomes a result with `ok: false`, so the unawaited call below leaves no
      // unhandled rejection.
      send({ type: 'result', id, ok: false, error: failureOf(error) })
    }
  }

  // Events go straight to this socket, past `pages`: those that occur while a page is away are not
  // kept for it.
  const unsubscribe = gateway.onEvent((event) => send({ type: 'event', ...event }))
  client.on('close', (code) => {
    unsubscribe()
    // Only a lost connection gives a named page time to return. A socket that never greeted has no
    // page, and nothing happens.
    pages.disconnect(client, code === LOST_CONNECTION)
  })
  // Without a listener an `error` event would be thrown.
  client.on('error', (error) => {
    log(`desktop-ui gateway socket error: ${error.message}`)
    client.close()
  })
  client.on('message', (data) => {
    const frame = parseFrame(data)
    if (!frame) return refuse(null, 'BAD_JSON', 'invalid json')
    // Any other kind of id becomes null, and calls under null are not remembered, so a repeated
    // one is carried out again.
    const id = typeof frame.id === 'string' || typeof frame.id === 'number' ? frame.id : null
    if (frame.type === 'auth') {
      greeted = true
      // `connect` ties the socket to its page, which `answer` relies on, hence the refusal of
      // calls before it. A page without a name is always new.
      send({ type: 'auth_ok', id, returned: pages.connect(client, textOf(fieldsOf(frame).page), send) })
    } else if (!greeted) refuse(id, 'NOT_AUTHED', 'send auth first')
    else if (frame.type !== 'call') refuse(id, 'UNKNOWN_TYPE', asSent(frame.type))
    else void answerCall(id, fieldsOf(frame))
  })
}
