// Sends messages to peers, waits for their replies, and remembers who has answered a handshake.
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { type Delivery, isStaticPeerId, type PeerClient, type PeerTarget } from './client.ts'
import type { PeerHost } from './events.ts'
import type { PeerLeases } from './leases.ts'
import { byLikelihood, type Sighting } from './peer-list.ts'
import { decisionAbout } from './trust.ts'
import { addressOf, type EnvelopeInput, newMessageId } from './wire.ts'

/** Anybody can announce any number of addresses for an id, and let each caller wait there. */
const MAX_OTHER_PLACES = 4
const SHORTEST_REPLY_WAIT_MS = 5000
const UNREACHABLE = /ECONNREFUSED|ECONNRESET|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT|EAI_AGAIN|TIMEOUT|socket hang up/i

export interface PeerSendInput {
  /** An id, an address or a name; not needed with a host and a port. */
  peer?: string
  host?: string
  port?: number
  text: string
  /** The reply comes back into it. */
  sessionId?: string
  expectReply?: boolean
  timeoutMs?: number
  /** Of the message that has led to this one. */
  hops?: number
  roomId?: string
}

export interface PeerSendResult extends Delivery {
  errorCode?: string
  /** The failure as the connection or the peer gave it. */
  detail?: string
  address?: string
  retryable?: boolean
  maxChars?: number
  reply?: string | null
  timeout?: boolean
}

export type PeerOutbound = ReturnType<typeof createPeerOutbound>

/** Its agent runs no turn for the text. Only its user can answer, sooner or later. */
export const isLeftUnanswered = ({ data }: Pick<Delivery, 'data'>) => data?.autoTurn === false

/** A peer that has not decided yet holds the text until it does; one that has refused this machine has dropped it. */
const isDropped = ({ error, data }: Delivery) => error === 'NOT_TRUSTED' && data?.pending === false

function normalizeSendResult(delivery: Delivery, address: string): PeerSendResult {
  const { error: detail } = delivery
  if (!detail) return delivery
  // A peer that gave no receipt was reached, and may have the text.
  const retryable = detail !== 'ACK_TIMEOUT' && UNREACHABLE.test(detail)
  const code = retryable ? 'PEER_UNREACHABLE' : isDropped(delivery) ? 'PEER_REFUSED' : detail
  return { ...delivery, error: code, errorCode: code, detail, address, retryable }
}

/** Of a peer that this machine has not let in, neither leases nor words may reach a model: only how it refused. */
function withoutWords({ ok, error, envId, peer, data }: Delivery): Delivery {
  const code = error && (/^[A-Z_]{1,40}\b/.exec(error)?.[0] ?? 'PEER_REJECTED')
  return { ok, error: code, envId, peer: peer && { ...peer, claims: [] }, data: { pending: data?.pending !== false } }
}

export function createPeerOutbound(
  { store, limits, isStarted, peers, findPeer, emit }: PeerHost,
  client: PeerClient,
  setPeerClaims: PeerLeases['setPeerClaims'],
) {
  /** Where broadcasts are blocked, this keeps a peer in the list that was reached once: each of its programs. */
  const learnedPeers = new Map<string, Sighting>()
  /** Under way, or waited on for an answer; by their ids. */
  const letters = new Map<
    string,
    { peerId: string; sessionId: string; isAwaited: boolean; settle(text: string): void }
  >()
  /** By session and peer, the last one without a receipt. Sent again, it keeps its id: the peer takes it once. */
  const unreceipted = new Map<string, { id: string; text: string }>()

  async function exchange(target: PeerTarget, envelope: EnvelopeInput, onMet?: (peerId: string) => void) {
    const answer = await client.send(target, envelope, onMet)
    const delivery = decisionAbout(store, answer.peer?.peerId ?? '') === 'allow' ? answer : withoutWords(answer)
    if (delivery.peer) {
      const { peerId, name, role, workspace, claims } = delivery.peer
      const { host, port } = target
      const seen = { workspaceKey: workspace.key, isMet: true, at: Date.now() }
      learnedPeers.set(`${peerId}|${addressOf(target)}`, { peerId, name, role, host, port, ...seen })
      store.noteName(peerId, name)
      setPeerClaims({ peerId, port }, claims)
    }
    return delivery
  }

  /** Several programs of a peer may be running, and it may have moved: where it was seen elsewhere is tried next. */
  async function exchangeAnywhere(first: PeerTarget, envelope: EnvelopeInput, onMet?: (peerId: string) => void) {
    const isElsewhere = ({ peerId, host, port }: PeerTarget) =>
      peerId === first.peerId && port > 0 && (host !== first.host || port !== first.port)
    const others = peers().filter(isElsewhere).sort(byLikelihood).slice(0, MAX_OTHER_PLACES)
    let delivery = await exchange(first, envelope, onMet)
    for (const other of others) {
      if (delivery.peer && delivery.error !== 'PEER_NOT_FOUND') break
      delivery = await exchange(other, envelope, onMet)
    }
    return delivery
  }

  function refusalOf({ text, roomId }: PeerSendInput, peerId = ''): PeerSendResult | undefined {
    const maxChars = limits().peerMaxMessageChars
    if (!text.trim()) return { ok: false, error: 'EMPTY_TEXT' }
    if (text.length > maxChars) return { ok: false, error: 'TEXT_TOO_LONG', maxChars }
    if (!roomId) return
    const room = store.roomById(roomId)
    if (!room) return { ok: false, error: 'ROOM_NOT_FOUND' }
    if (room.status !== 'open') return { ok: false, error: 'ROOM_CLOSED' }
    if (!room.members.includes(peerId)) return { ok: false, error: 'PEER_NOT_IN_ROOM' }
  }

  async function sendToPeer(input: PeerSendInput): Promise<PeerSendResult> {
    if (!isStarted()) return { ok: false, error: 'PEER_DISABLED' }
    const { host, port, text, sessionId = '', hops = 0, roomId } = input
    const target: (PeerTarget & { name?: string }) | undefined =
      host && port ? { host, port } : findPeer(input.peer ?? '')
    if (!target?.port) return { ok: false, error: 'PEER_NOT_FOUND' }
    const refusal = refusalOf(input, target.peerId)
    if (refusal) return refusal
    store.linkSession(sessionId, target.peerId ?? '')

    const address = addressOf(target)
    const placeOf = (peerId = '') => `${sessionId}|${peerId}`
    const earlier = unreceipted.get(placeOf(target.peerId ?? findPeer(address)?.peerId))
    const id = earlier?.text === text ? earlier.id : newMessageId()
    const answer = Promise.withResolvers<string>()
    let isAnswered = false
    let place = ''
    function settle(text: string) {
      isAnswered = true
      answer.resolve(text)
    }
    /** Before the envelope goes out: a reply may overtake the acknowledgement. */
    function onMet(peerId: string) {
      place = placeOf(peerId)
      letters.set(id, { peerId, sessionId, isAwaited: input.expectReply === true, settle })
      if (isStaticPeerId(target?.peerId ?? '')) store.linkSession(sessionId, peerId)
    }
    try {
      const envelope = { id, type: 'message', text, fromSessionId: sessionId, hops: hops + 1, roomId } as const
      const delivery = await exchangeAnywhere(target, envelope, onMet)
      const result = isAnswered ? { ...delivery, ok: true, error: undefined } : normalizeSendResult(delivery, address)
      const { ok, error = null } = result
      if (error === 'ACK_TIMEOUT') unreceipted.set(place, { id, text })
      else if (ok) unreceipted.delete(place)
      emit({ kind: 'sent', peer: target.name ?? address, ok, error, sessionId, roomId: roomId || null })
      if (!ok || !input.expectReply || isLeftUnanswered(result)) return result
      const waitMs = Math.max(SHORTEST_REPLY_WAIT_MS, input.timeoutMs || limits().peerReplyTimeoutMs)
      const reply = await withTimeout(answer.promise, waitMs, { mode: 'null', unref: true })
      return { ...result, reply, timeout: reply === null }
    } finally {
      letters.delete(id)
    }
  }

  async function sendFromSession(sessionId: string, text: string): Promise<PeerSendResult> {
    const peer = store.peerForSession(sessionId)
    return peer ? sendToPeer({ peer, text, sessionId }) : { ok: false, error: 'PEER_NOT_LINKED' }
  }

  /** Only the peer that was asked can answer. */
  function resolveReply(peerId: string, inReplyTo: string | null, text: string) {
    const letter = letters.get(inReplyTo ?? '')
    if (letter?.peerId === peerId) letter.settle(text)
    for (const [place, { id }] of unreceipted)
      if (id === inReplyTo && place.endsWith(`|${peerId}`)) unreceipted.delete(place)
  }

  /** Whether a turn of that session goes on only when the peer has answered. */
  const isAwaiting = (peerId: string, sessionId: string) =>
    letters.values().some((letter) => letter.isAwaited && letter.peerId === peerId && letter.sessionId === sessionId)

  return {
    isAwaiting,
    exchange,
    exchangeAnywhere,
    sendToPeer,
    sendFromSession,
    resolveReply,
    learnedList: () => [...learnedPeers.values()],
  }
}
