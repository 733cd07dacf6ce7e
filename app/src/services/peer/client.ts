// The only way in which this machine sends anything to a peer: one connection for one envelope, and no second try.

import type { ClientRequest } from 'node:http'
import type { TLSSocket } from 'node:tls'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { PeerBase } from './events.ts'
import { isProvable } from './peer-id.ts'
import { provedId } from './peer-key.ts'
import {
  addressOf,
  createEnvelope,
  cut,
  type EnvelopeInput,
  greetingOf,
  type Introduction,
  MAX_FRAME_BYTES,
  normalizeIntroduction,
  PEER_PATH,
  type PeerEnvelope,
  parseFrame,
  portOf,
  STRANGER_FRAME_BYTES,
} from './wire.ts'

/** It has two to give. More would only keep this machine busy. */
const MAX_ANSWERS = 8
const MAX_ERROR_CHARS = 400
const HOST_NAME = /^[\w.-]+$/
const STATIC_ID_PREFIX = 'static:'
/** What TLS says of a server that speaks plain HTTP. */
const NO_TLS_THERE = 'ERR_SSL_WRONG_VERSION_NUMBER'

export interface PeerTarget {
  host: string
  port: number
  /** Addresses move between machines: when another one answers there, it is told nothing. Absent: whoever answers. */
  peerId?: string
}

export interface AnsweringPeer extends Introduction {
  /** Whether it has allowed this machine. */
  trusted: boolean
}

export interface Delivery {
  ok: boolean
  error?: string
  data?: Record<string, unknown>
  envId?: string
  /** Once it has answered the handshake. */
  peer?: AnsweringPeer
}

export type PeerClient = ReturnType<typeof createPeerClient>

/** The id under which a peer that was listed by hand is known until it has been met. */
export const staticPeerId = (peer: PeerTarget) => STATIC_ID_PREFIX + addressOf(peer)
export const isStaticPeerId = (peerId: string) => peerId.startsWith(STATIC_ID_PREFIX)

export function createPeerClient({ store, limits }: PeerBase, introduce: () => Introduction, getPort: () => number) {
  /** Over TLS nothing is said before the other side has proved to be the one that is meant. */
  async function converse(
    target: PeerTarget,
    env: PeerEnvelope,
    isSecure: boolean,
    onMet?: (peerId: string) => void,
  ): Promise<Delivery> {
    const { WebSocket } = await import('ws')
    const wanted = isStaticPeerId(target.peerId ?? '') ? '' : target.peerId
    let proved = ''
    function finishRequest(request: ClientRequest) {
      request.once('socket', (socket) =>
        socket.once('secureConnect', () => {
          proved = provedId(socket as TLSSocket)
          if (!wanted || proved === wanted) request.end()
          else request.destroy(codedError('PEER_NOT_FOUND', `${proved} answers there`))
        }),
      )
    }
    const [scheme, options] = isSecure ? ['wss', { ...(await store.tls()), finishRequest }] : ['ws', {}]
    const link = new WebSocket(`${scheme}://${addressOf(target)}${PEER_PATH}`, {
      ...options,
      maxPayload: isSecure && store.isTrusted(wanted ?? '') ? MAX_FRAME_BYTES : STRANGER_FRAME_BYTES,
    })

    const { promise, resolve } = Promise.withResolvers<Delivery>()
    let peer: AnsweringPeer | undefined
    let answers = 0
    const settle = (delivery: Delivery) => resolve({ ...delivery, ...(peer && { peer }) })
    const fail = (error: string) => settle({ ok: false, error })
    /** Once the envelope is out, the peer may have it, however the connection ends. */
    const lose = (error: string) => fail(peer ? 'ACK_TIMEOUT' : error)
    const timer = setTimeout(() => lose('CONNECT_TIMEOUT'), limits().peerSendTimeoutMs) // and again for the acknowledgement

    function deliver(helloOk: Record<string, unknown>) {
      const said = normalizeIntroduction(helloOk)
      const peerId = proved || said.peerId
      if (!peerId || (!proved && isProvable(peerId))) return fail('BAD_PEER_ID')
      if (wanted && wanted !== peerId) return fail('PEER_NOT_FOUND')
      peer = { ...said, peerId, trusted: helloOk.trusted === true }
      if (peerId === store.identity().peerId) return fail('PEER_IS_SELF')
      onMet?.(peerId)
      link.send(JSON.stringify({ t: 'msg', env }))
      timer.refresh()
    }

    function acknowledge({ ok, error, data }: Record<string, unknown>) {
      if (ok === true) return settle({ ok, data: fieldsOf(data) })
      settle({ ok: false, error: cut(error, MAX_ERROR_CHARS) || 'PEER_REJECTED', data: fieldsOf(data) })
    }

    link.on('open', () => {
      link.send(JSON.stringify({ t: 'hello', ...greetingOf(introduce(), store.isTrusted(proved)), port: getPort() }))
    })
    link.on('error', (error) => lose(codeOf(error) || 'WS_ERROR'))
    link.on('close', () => lose('CLOSED'))
    link.on('message', (bytes) => {
      if (++answers > MAX_ANSWERS) return link.terminate()
      const frame = parseFrame(String(bytes))
      if (frame?.t === 'hello_err') fail(cut(frame.code, MAX_ERROR_CHARS) || 'HELLO_REJECTED')
      else if (frame?.t === 'hello_ok' && !peer) deliver(frame)
      else if (frame?.t === 'ack' && (frame.id ?? env.id) === env.id && (peer || !frame.ok)) acknowledge(frame)
    })
    return promise.finally(() => {
      clearTimeout(timer)
      link.close(1000, 'done')
    })
  }

  /** Never fails. `onMet` hears who has answered, just before the envelope goes out. */
  async function send(target: PeerTarget, input: EnvelopeInput, onMet?: (peerId: string) => void): Promise<Delivery> {
    const { host, port, peerId = '' } = target
    if (!HOST_NAME.test(host) || !portOf(port)) return { ok: false, error: 'BAD_TARGET' }
    const env = createEnvelope(input, introduce())
    const isUnmet = !peerId || isStaticPeerId(peerId)
    try {
      let delivery: Delivery = { ok: false, error: NO_TLS_THERE }
      if (isUnmet || isProvable(peerId)) delivery = await converse(target, env, true, onMet)
      if (delivery.error === NO_TLS_THERE && !isProvable(peerId)) delivery = await converse(target, env, false, onMet)
      const isOther = delivery.error?.startsWith('ERR_SSL') // some other server has the port
      return { ...delivery, ...(isOther && { error: 'PEER_NOT_FOUND' }), envId: env.id }
    } catch (error) {
      return { ok: false, error: `CONNECT_FAILED: ${messageOf(error)}`, envId: env.id }
    }
  }

  return { send }
}
