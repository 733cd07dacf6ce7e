// Serves a browser's gateway calls and events over one socket, in the frames of the gateway's own listener.
import type { WebSocket } from 'ws'
import { keepBusy, sendFrame } from '../../entrances/web-guards.ts'
import { failureOf } from '../../foundation/base/coded-error.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { invokeByName } from '../../gateway/methods.ts'
import { asSent, parseFrame } from '../../gateway/socket-server.ts'

export type BridgedGateway = Pick<LocalGateway, 'invokeRpc' | 'onEvent'>

/** Access was decided at the upgrade: the `auth` frame only completes the protocol's greeting. */
export function bridgeGatewaySocket(client: WebSocket, gateway: BridgedGateway, log: (line: string) => void) {
  const send = (frame: object) => sendFrame(client, { v: 1, ...frame })
  const refuse = (id: unknown, code: string, message: string) => send({ type: 'error', id, error: { code, message } })
  let greeted = false
  keepBusy(client)

  async function answerCall(id: unknown, { method = '', params, timeoutMs }: Record<string, unknown>) {
    const options = { byUser: true, ...(typeof timeoutMs === 'number' && timeoutMs > 0 && { timeoutMs }) }
    try {
      const data = await invokeByName(gateway, asSent(method), fieldsOf(params), options)
      send({ type: 'result', id, ok: true, data })
    } catch (error) {
      send({ type: 'result', id, ok: false, error: failureOf(error) })
    }
  }

  const unsubscribe = gateway.onEvent((event) => send({ type: 'event', ...event }))
  client.on('close', unsubscribe)
  client.on('error', (error) => {
    log(`desktop-ui gateway socket error: ${error.message}`)
    client.close()
  })
  client.on('message', (data) => {
    const frame = parseFrame(data)
    if (!frame) return refuse(null, 'BAD_JSON', 'invalid json')
    const id = typeof frame.id === 'string' || typeof frame.id === 'number' ? frame.id : null
    if (frame.type === 'auth') {
      greeted = true
      send({ type: 'auth_ok', id })
    } else if (!greeted) refuse(id, 'NOT_AUTHED', 'send auth first')
    else if (frame.type !== 'call') refuse(id, 'UNKNOWN_TYPE', asSent(frame.type))
    else void answerCall(id, fieldsOf(frame))
  })
}
