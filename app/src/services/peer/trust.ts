// Who may deliver anything to this machine. What an undecided peer sends is held until the user has decided.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PeerHost, PendingTrustItem } from './events.ts'
import type { Sighting } from './peer-list.ts'
import type { PeerStore, TrustStatus } from './store.ts'
import type { PeerEnvelope } from './wire.ts'

/** Envelopes of one peer; the oldest give way. */
const PENDING_MAX = 5
/** Anybody can make up any number of ids. Further peers are refused, and told that nothing is held. */
const PENDING_PEERS_MAX = 32
const PENDING_PEERS_OF_HOST_MAX = 8
const PREVIEW_CHARS = 200

interface HeldLetter {
  peer: Sighting
  env: PeerEnvelope
  at: number
}

export function decisionAbout(store: PeerStore, peerId: string): TrustStatus | 'ask' {
  return store.trustStatus(peerId) || (store.settings().autoTrust ? 'allow' : 'ask')
}

function summaryOf(held: readonly HeldLetter[]): PendingTrustItem {
  const { peer, env, at } = held.at(-1)!
  const { peerId, name, host, workspaceKey = '' } = peer
  const preview = env.text.slice(0, PREVIEW_CHARS)
  return { peerId, name, host, workspaceKey, preview, count: held.length, at }
}

export function createPeerTrust(
  { store, emit, log, peers }: PeerHost,
  deliver: (peer: Sighting, env: PeerEnvelope) => Promise<unknown>,
  stopUnwelcomeTurns: () => void,
) {
  const autoAllowed = new Set<string>()
  const pendingInbound = new Map<string, HeldLetter[]>()

  function trustDecision({ peerId, name }: Sighting) {
    const decision = decisionAbout(store, peerId)
    if (decision === 'allow' && !store.trustStatus(peerId) && !autoAllowed.has(peerId)) {
      autoAllowed.add(peerId)
      log(`[peer] autoTrust：放行未表态的对端 ${name || '未命名'} (${peerId})`)
      emit({ kind: 'trust-auto', peerId, name })
    }
    return decision
  }

  function hasRoomFor({ host }: Sighting) {
    const ofHost = pendingInbound.values().filter(([first]) => first?.peer.host === host)
    return pendingInbound.size < PENDING_PEERS_MAX && [...ofHost].length < PENDING_PEERS_OF_HOST_MAX
  }

  /** Whether the envelope is held now. */
  function bufferUntrusted(peer: Sighting, env: PeerEnvelope) {
    const earlier = pendingInbound.get(peer.peerId) ?? []
    if (!earlier.length && !hasRoomFor(peer)) return false
    if (earlier.some((held) => held.env.id === env.id)) return true
    const held = [...earlier, { peer, env, at: Date.now() }].slice(-PENDING_MAX)
    pendingInbound.set(peer.peerId, held)
    const { peerId, name, host, preview, count } = summaryOf(held)
    // From then on nothing is new to the user: a stranger that never stops is asked about once.
    if (earlier.length < PENDING_MAX) emit({ kind: 'trust-request', peerId, peerName: name, host, preview, count })
    return true
  }

  function record(peerId: string, decision: TrustStatus | 'clear', name?: string) {
    store.setTrust(peerId, decision, name)
    stopUnwelcomeTurns()
    emit({ kind: 'trust-changed', peerId, decision, trusted: store.trustEntries() })
  }

  /** Answers how many held envelopes were delivered. One that failed is still held, and can be allowed once more. */
  async function trustPeer(peerId: string, decision: TrustStatus) {
    const held = pendingInbound.get(peerId) ?? []
    pendingInbound.delete(peerId)
    record(peerId, decision, held[0]?.peer.name ?? peers().find((peer) => peer.peerId === peerId)?.name)
    if (decision === 'deny') return 0
    const failed: HeldLetter[] = []
    for (const letter of held) {
      try {
        await deliver(letter.peer, letter.env)
      } catch (error) {
        log(`peer flush after trust failed: ${messageOf(error)}`)
        failed.push(letter)
      }
    }
    if (failed.length) pendingInbound.set(peerId, failed)
    return held.length - failed.length
  }

  return {
    trustDecision,
    bufferUntrusted,
    trustPeer,
    untrustPeer: (peerId: string) => record(peerId, 'clear'),
    pendingTrustList: () => [...pendingInbound.values()].map(summaryOf).sort((a, b) => b.at - a.at),
    clearPending: () => pendingInbound.clear(),
    resetAutoAllowed: () => autoAllowed.clear(),
  }
}
