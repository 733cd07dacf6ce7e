// What becomes of an envelope that another agent has sent. Only its fields, the settings and counters decide, never its text.
import { hasPausedForUser } from '../../agent/turn/session-turns.ts'
import type { PeerHost, StoredReason } from '../../services/peer/events.ts'
import type { PeerLeases } from '../../services/peer/leases.ts'
import { inboundText, replyText } from '../../services/peer/letters.ts'
import type { PeerOutbound } from '../../services/peer/outbound.ts'
import type { Sighting } from '../../services/peer/peer-list.ts'
import type { PeerRoom } from '../../services/peer/store.ts'
import { createPeerTrust } from '../../services/peer/trust.ts'
import type { PeerEnvelope, Verdict } from '../../services/peer/wire.ts'
import type { AutomaticTurns } from './automatic-turns.ts'
import type { PeerSessions } from './peer-sessions.ts'

const INBOUND_SEEN_MAX = 512
/** To the sender as if nobody were here: it goes on to the next program of this machine. */
const NOT_HERE: Verdict = { ok: false, error: 'PEER_NOT_FOUND' }

export interface PeerInboundDeps {
  sessions: PeerSessions
  turns: AutomaticTurns
  leases: PeerLeases
  outbound: PeerOutbound
  /** The program ends with the user's own task: turns and questions for the user are for one that stays. */
  isBrief?: boolean
}

export function createPeerInbound(host: PeerHost, { sessions, turns, leases, outbound, isBrief }: PeerInboundDeps) {
  const { store, limits, emit } = host
  const trust = createPeerTrust(host, deliverOnce, turns.stopUnwelcomeTurns)
  /** The envelopes that were accepted or are being handled. One that was refused may be sent again. */
  const seenInbound = new Map<string, Promise<Verdict>>()

  async function onEnvelope(peer: Sighting, env: PeerEnvelope): Promise<Verdict> {
    const decision = trust.trustDecision(peer)
    store.noteName(peer.peerId, peer.name)
    if (isBrief && (decision === 'ask' || env.type === 'message' || env.type === 'presence')) return NOT_HERE
    if (decision === 'allow') return deliverOnce(peer, env)
    const pending = decision === 'ask' && trust.bufferUntrusted(peer, env)
    return { ok: false, error: 'NOT_TRUSTED', data: { decision, pending } }
  }

  async function deliverOnce(peer: Sighting, env: PeerEnvelope): Promise<Verdict> {
    const key = `${peer.peerId}\n${env.id}`
    const first = seenInbound.get(key)
    if (first !== undefined) return (await first).ok ? { ok: true, data: { duplicate: true } } : first

    const handling = dispatchEnvelope(peer, env)
    seenInbound.set(key, handling)
    if (seenInbound.size > INBOUND_SEEN_MAX) seenInbound.delete(seenInbound.keys().next().value!)
    const verdict = await handling.catch(() => null)
    if (!verdict?.ok) seenInbound.delete(key)
    return handling
  }

  async function dispatchEnvelope(peer: Sighting, env: PeerEnvelope): Promise<Verdict> {
    switch (env.type) {
      case 'claim':
        return leases.handleClaim(peer, env)
      case 'release':
        return leases.handleRelease(peer, env)
      case 'claim_reply':
        return { ok: true, data: { decision: env.decision } }
      case 'reply':
        return handleReply(env)
      default:
        return handleMessage(peer, env)
    }
  }

  /** Null when a turn may run; it is then counted. */
  function reasonAgainstTurn(env: PeerEnvelope, room: PeerRoom | undefined): StoredReason | null {
    const { enabled, autoTurn } = store.settings()
    if (room?.status === 'closed') return 'room_closed'
    if (env.hops >= limits().peerMaxHops) return 'hops_exhausted'
    if (!enabled || !autoTurn) return 'auto_turn_off'
    return turns.chargeBudget(env.from.peerId) ? null : 'budget_exhausted'
  }

  async function handleMessage(peer: Sighting, env: PeerEnvelope): Promise<Verdict> {
    const { peerId, name } = env.from
    const named = store.roomById(env.roomId)
    const room = named?.members.includes(peerId) ? named : undefined
    const roomId = room?.roomId ?? null
    // Who asks back before answering would wait for a session that waits for the answer.
    const isFree = (sessionId: string) => !outbound.isAwaiting(peerId, sessionId) && !hasPausedForUser(sessionId)
    const sessionId = await sessions.ensureSessionForPeer(env.from, env.to.sessionId, isFree)
    emit({ kind: 'inbound', peerId, peerName: name, sessionId, text: env.text, roomId, at: Date.now() })

    const letter = inboundText(env, room?.title)
    async function storeLetter(reason: StoredReason) {
      await sessions.appendUserMessage(sessionId, letter)
      emit({ kind: 'inbound-stored', peerId, sessionId, roomId, reason })
    }
    const reason = reasonAgainstTurn(env, room)
    if (reason) {
      await storeLetter(reason)
      return { ok: true, data: { delivered: true, autoTurn: false, sessionId } }
    }
    const onRefused = () => storeLetter('turn_refused')
    const requestId = await turns.startTurn({ peer, env, sessionId, letter, onRefused })
    return { ok: true, data: { delivered: true, autoTurn: true, sessionId, requestId } }
  }

  /** A reply starts no turn. */
  async function handleReply(env: PeerEnvelope): Promise<Verdict> {
    const { peerId } = env.from
    const sessionId = await sessions.sessionForReply(env.from, env.to.sessionId.trim())
    await sessions.appendUserMessage(sessionId, replyText(env))
    outbound.resolveReply(peerId, env.inReplyTo, env.text)
    emit({ kind: 'reply-stored', peerId, sessionId, text: env.text })
    return { ok: true, data: { sessionId } }
  }

  return { trust, onEnvelope }
}
