// The only way in which this machine sends anything to a peer: one connection for one envelope, and no second try.
import type { WebSocket } from 'ws'
import { codeOf, fieldsOf, isRecord, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { messagePurpose, type PeerKeys, receiptPurpose } from './seal.ts'
import {
  addressOf,
  createEnvelope,
  createHello,
  cut,
  type EnvelopeInput,
  type Introduction,
  MAX_FRAME_BYTES,
  MAX_ID_LEN,
  MAX_KEY_LEN,
  normalizeClaims,
  normalizeIntroduction,
  PEER_PATH,
  type PeerEnvelope,
  parseFrame,
  portOf,
} from './wire.ts'

const MAX_ERROR_CHARS = 400
const HOST_NAME = /^[\w.-]+$/
const STATIC_ID_PREFIX = 'static:'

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

export interface PeerClientDeps {
  /** Absent: nothing is sealed. */
  keys?: PeerKeys
  introduce(): Introduction
  /** Absent: nobody is. */
  isTrusted?(peerId: string): boolean
  getPort(): number
  /** For the handshake, and again for the acknowledgement. */
  getTimeoutMs(): number
}

export type PeerClient = ReturnType<typeof createPeerClient>

/** The id under which a peer that was listed by hand is known until it has been met. */
export const staticPeerId = (peer: PeerTarget) => STATIC_ID_PREFIX + addressOf(peer)
export const isStaticPeerId = (peerId: string) => peerId.startsWith(STATIC_ID_PREFIX)

export function createPeerClient({ keys, introduce, isTrusted, getPort, getTimeoutMs }: PeerClientDeps) {
  function converse(link: WebSocket, target: PeerTarget, env: PeerEnvelope, onMet?: (peerId: string) => void) {
    const { promise, resolve } = Promise.withResolvers<Delivery>()
    let greeted: AnsweringPeer | undefined
    /** Who poses as a peer whose key is known can't read the envelope, and nothing that it says is kept. */
    let peer: AnsweringPeer | undefined
    let seal: { key: string; challenge: string; isKnown: boolean } | undefined
    const settle = (delivery: Delivery) => resolve({ ...delivery, ...(peer && { peer }) })
    const fail = (error: string) => settle({ ok: false, error })
    let isSent = false
    /** Once the envelope is out, the peer may have it, however the connection ends. */
    const lose = (error: string) => fail(isSent ? 'ACK_TIMEOUT' : error)
    const timer = setTimeout(() => fail(greeted ? 'ACK_TIMEOUT' : 'CONNECT_TIMEOUT'), getTimeoutMs())

    function deliver(helloOk: Record<string, unknown>) {
      greeted = { ...normalizeIntroduction(helloOk), trusted: helloOk.trusted === true }
      const { peerId } = greeted
      const knownKey = keys?.knownKey(peerId) ?? ''
      const [key, challenge] = [knownKey || cut(helloOk.key, MAX_KEY_LEN), cut(helloOk.challenge, MAX_ID_LEN)]
      if (keys?.sealer && key && challenge) seal = { key, challenge, isKnown: knownKey !== '' }
      if (!knownKey) peer = greeted
      const { peerId: wanted } = target
      const isOther = wanted && !isStaticPeerId(wanted) && wanted !== peerId
      if (isOther || (knownKey && !seal)) return fail('PEER_NOT_FOUND')
      const letter = seal ? { id: env.id, sealed: sealedBy(seal) } : { env }
      if (letter.sealed === null) return fail('BAD_KEY')
      onMet?.(peerId)
      link.send(JSON.stringify({ t: 'msg', ...letter }))
      isSent = true
      timer.refresh()
    }

    function sealedBy({ key, challenge }: NonNullable<typeof seal>) {
      try {
        return keys!.sealer!.seal(key, messagePurpose(challenge), env)
      } catch {
        return null // what the other side shows need not be a key
      }
    }

    function openReceipt({ sealed }: Record<string, unknown>) {
      const { key, challenge } = seal!
      const receipt = keys!.sealer!.open(key, receiptPurpose(challenge, env.id), textOf(sealed))
      if (!greeted || !isRecord(receipt)) return
      peer = { ...greeted, claims: normalizeClaims(receipt.claims) }
      keys!.learnKey(peer.peerId, key)
      return receipt
    }

    function acknowledge(frame: Record<string, unknown>) {
      const receipt = seal ? openReceipt(frame) : frame
      if (!receipt && (seal?.isKnown || frame.ok === true)) return fail('PEER_NOT_FOUND')
      const { ok, error, data } = receipt ?? frame
      if (ok === true) return settle({ ok, data: fieldsOf(data) })
      settle({ ok: false, error: cut(error, MAX_ERROR_CHARS) || 'PEER_REJECTED', data: fieldsOf(data) })
    }

    const { peerId: toPeerId = '' } = target
    const isFriend = isTrusted?.(toPeerId) === true && !keys?.knownKey(toPeerId)
    link.on('open', () =>
      link.send(JSON.stringify({ ...createHello(introduce(), getPort(), isFriend), key: keys?.sealer?.key })),
    )
    link.on('error', (error) => lose(codeOf(error) || 'WS_ERROR'))
    link.on('close', () => lose('CLOSED'))
    link.on('message', (data) => {
      const frame = parseFrame(String(data))
      if (frame?.t === 'hello_err') fail(cut(frame.code, MAX_ERROR_CHARS) || 'HELLO_REJECTED')
      else if (frame?.t === 'hello_ok' && !greeted) deliver(frame)
      else if (frame?.t === 'ack' && (frame.id ?? env.id) === env.id && (greeted || !frame.ok)) acknowledge(frame)
    })
    return promise.finally(() => {
      clearTimeout(timer)
      link.close(1000, 'done')
    })
  }

  /** Never fails. `onMet` hears who has answered, just before the envelope goes out. */
  async function send(target: PeerTarget, input: EnvelopeInput, onMet?: (peerId: string) => void): Promise<Delivery> {
    if (!HOST_NAME.test(target.host) || !portOf(target.port)) return { ok: false, error: 'BAD_TARGET' }
    const env = createEnvelope(input, introduce())
    try {
      const { WebSocket } = await import('ws')
      const link = new WebSocket(`ws://${addressOf(target)}${PEER_PATH}`, { maxPayload: MAX_FRAME_BYTES })
      return { ...(await converse(link, target, env, onMet)), envId: env.id }
    } catch (error) {
      return { ok: false, error: `CONNECT_FAILED: ${messageOf(error)}`, envId: env.id }
    }
  }

  return { send }
}
