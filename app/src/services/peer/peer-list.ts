// One list of the peers that are online, from everything that has seen them: announcements, handshakes, connections.
import { compareNames } from '../../foundation/base/compare-names.ts'
import { isStaticPeerId } from './client.ts'
import { isPeerId } from './peer-id.ts'
import type { TrustStatus } from './store.ts'
import { addressOf, type PeerClaim, type PeerIdentityFrame } from './wire.ts'

export interface Sighting extends PeerIdentityFrame {
  host: string
  /** Of its own server; 0 when it has none. */
  port: number
  workspaceKey?: string
  source?: 'lan' | 'static' | 'inbound'
  /** It was there itself, and showed its key if it has one: anybody can announce an id. */
  isMet?: boolean
  at: number
}

export interface PeerListEntry extends Required<Omit<Sighting, 'at'>> {
  lastSeenAt: number
  claims: PeerClaim[]
  sameWorkspace: boolean
  trust: TrustStatus | ''
}

export interface OwnView {
  peerId: string
  workspaceKey: string
  claimsOf(peerId: string): PeerClaim[]
  trustStatus(peerId: string): TrustStatus | ''
}

/** Nobody takes another one's address away; an entry that was listed by hand waits for somebody to be met there. */
function mergeSightings(sightings: readonly Sighting[]) {
  const merged = new Map<string, Sighting>()
  for (const next of sightings.toSorted((a, b) => a.at - b.at)) {
    const key = `${next.peerId}|${addressOf(next)}`
    const known = merged.get(key)
    merged.set(key, { ...known, ...next, isMet: next.isMet || known?.isMet })
  }
  const taken = new Set([...merged.values()].flatMap((sighting) => (sighting.isMet ? addressOf(sighting) : [])))
  return [...merged.values()].filter((sighting) => !isStaticPeerId(sighting.peerId) || !taken.has(addressOf(sighting)))
}

/** Those of this project first, then by name. */
export function listPeers(sightings: readonly Sighting[], own: OwnView): PeerListEntry[] {
  return mergeSightings(sightings)
    .filter(({ peerId }) => peerId !== own.peerId)
    .map(({ at, workspaceKey = '', source = 'lan', isMet = false, ...peer }) => ({
      ...peer,
      name: peer.name || addressOf(peer),
      source,
      isMet,
      workspaceKey,
      lastSeenAt: at,
      claims: own.claimsOf(peer.peerId),
      sameWorkspace: workspaceKey !== '' && workspaceKey === own.workspaceKey,
      trust: own.trustStatus(peer.peerId),
    }))
    .sort((a, b) => Number(b.sameWorkspace) - Number(a.sameWorkspace) || compareNames(a.name, b.name))
}

/** Where a peer was met is tried before where it was only announced. */
export const byLikelihood = (a: PeerListEntry, b: PeerListEntry) =>
  Number(b.port > 0) - Number(a.port > 0) || Number(b.isMet) - Number(a.isMet) || b.lastSeenAt - a.lastSeenAt

/**
 * By address, id or name. Anybody can take a name, or one for his id: what an allowed peer is called means only that one,
 * even while it is away.
 */
export function findPeerIn(
  peers: readonly PeerListEntry[],
  allowed: readonly Pick<PeerListEntry, 'peerId' | 'name'>[],
  reference: string,
): PeerListEntry | undefined {
  const wanted = reference.trim()
  const ranked = peers.toSorted(byLikelihood)
  function calledSo<Peer extends { peerId: string; name: string }>(list: readonly Peer[]) {
    const withId = list.find(({ peerId }) => peerId === wanted)
    if (withId || isPeerId(wanted)) return withId
    return (
      list.find(({ name }) => name === wanted) ?? list.find(({ name }) => name.toLowerCase() === wanted.toLowerCase())
    )
  }
  const owner = calledSo(allowed)
  return (
    ranked.find((peer) => addressOf(peer) === wanted) ??
    (owner ? ranked.find(({ peerId }) => peerId === owner.peerId) : calledSo(ranked))
  )
}
