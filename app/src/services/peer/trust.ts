// Who may deliver anything to this machine. What an undecided peer sends is held until the user has decided,
// also across a restart: its sender was told that it will be delivered.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PeerHost, PendingTrustItem } from './events.ts'
import type { InboundPeer } from './server.ts'
import type { HeldLetter, PeerStore, TrustStatus } from './store.ts'
import type { PeerEnvelope } from './wire.ts'

/** Envelopes of one peer; the oldest give way. */
const PENDING_MAX = 5
/** Anybody can make up any number of ids. Further peers are refused, and told that nothing is held. */
const PENDING_PEERS_MAX = 32
const PENDING_PEERS_OF_HOST_MAX = 8
const PREVIEW_CHARS = 200

export function decisionAbout(store: PeerStore, peerId: string): TrustStatus | 'ask' {
  return store.trustStatus(peerId) || (store.settings().autoTrust ? 'allow' : 'ask')
}

function summaryOf(held: readonly HeldLetter[]): PendingTrustItem {
  const { peer, env, at } = held.at(-1)!
  const { peerId, name, host, workspace } = peer
  const preview = env.text.slice(0, PREVIEW_CHARS)
  return { peerId, name, host, workspaceKey: workspace.key, preview, count: held.length, at }
}

export function createPeerTrust(
  { store, emit, log, peers }: PeerHost,
  deliver: (peer: InboundPeer, env: PeerEnvelope) => Promise<unknown>,
  stopUnwelcomeTurns: () => void,
) {
  const autoAllowed = new Set<string>()
  /** Peers whose held letters are on their way: the user has been asked. */
  const delivering = new Set<string>()

  function trustDecision({ peerId, name }: InboundPeer) {
    const decision = decisionAbout(store, peerId)
    if (decision === 'allow' && !store.trustStatus(peerId) && !autoAllowed.has(peerId)) {
      autoAllowed.add(peerId)
      log(`[peer] autoTrust：放行未表态的对端 ${name || '未命名'} (${peerId})`)
      emit({ kind: 'trust-auto', peerId, name })
    }
    return decision
  }

  function hasRoomFor({ host }: InboundPeer) {
    const waiting = [...store.heldLetters().values()]
    const ofHost = waiting.filter(([first]) => first?.peer.host === host)
    return waiting.length < PENDING_PEERS_MAX && ofHost.length < PENDING_PEERS_OF_HOST_MAX
  }

  /** Whether the envelope is held now. */
  function bufferUntrusted(peer: InboundPeer, env: PeerEnvelope) {
    const earlier = store.heldLetters().get(peer.peerId)
    if (!earlier && !hasRoomFor(peer)) return false
    // Another machine poses as the one whose letter the user is looking at: to allow that one must not let this one in.
    if (earlier && earlier.at(-1)!.peer.key !== peer.key) return false
    if (earlier?.some((held) => held.env.id === env.id)) return true
    const held = [...(earlier ?? []), { peer, env, at: Date.now() }].slice(-PENDING_MAX)
    store.holdLetters(peer.peerId, held)
    const { peerId, name, host, preview, count } = summaryOf(held)
    // From then on nothing is new to the user: a stranger that never stops is asked about once.
    if (earlier?.length !== PENDING_MAX) emit({ kind: 'trust-request', peerId, peerName: name, host, preview, count })
    return true
  }

  function record(peerId: string, decision: TrustStatus | 'clear', name?: string) {
    store.setTrust(peerId, decision, name)
    stopUnwelcomeTurns()
    emit({ kind: 'trust-changed', peerId, decision, trusted: store.trustEntries() })
  }

  /** Answers how many held envelopes were delivered. */
  async function trustPeer(peerId: string, decision: TrustStatus) {
    const letters = store.heldLetters().get(peerId) ?? []
    // Those that an earlier version has held may come from several machines. The list shows the newest.
    const key = letters.at(-1)?.peer.key ?? ''
    const held = letters.filter(({ peer }) => peer.key === key)
    store.holdLetters(peerId, decision === 'allow' ? held : [])
    delivering.add(peerId)
    record(peerId, decision, held[0]?.peer.name ?? peers().find((peer) => peer.peerId === peerId)?.name)
    store.learnKey(peerId, key)
    let flushed = 0
    for (const { peer, env } of decision === 'allow' ? held : []) {
      try {
        await deliver(peer, env)
        flushed++
        // Only now, and one by one: their sender counts on them, and the program may end in between.
        const others = store
          .heldLetters()
          .get(peerId)
          ?.filter((letter) => letter.env.id !== env.id)
        store.holdLetters(peerId, others ?? [])
      } catch (error) {
        log(`peer flush after trust failed: ${messageOf(error)}`)
      }
    }
    delivering.delete(peerId)
    return flushed
  }

  return {
    trustDecision,
    bufferUntrusted,
    trustPeer,
    untrustPeer: (peerId: string) => record(peerId, 'clear'),
    pendingTrustList: () =>
      [...store.heldLetters()]
        .flatMap(([peerId, held]) => (delivering.has(peerId) ? [] : summaryOf(held)))
        .sort((a, b) => b.at - a.at),
    clearPending() {
      for (const peerId of [...store.heldLetters().keys()]) store.holdLetters(peerId, [])
    },
    resetAutoAllowed: () => autoAllowed.clear(),
  }
}
