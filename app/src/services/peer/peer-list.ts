// One list of the peers that are online, from everything that has seen them: announcements, handshakes, connections.
import { compareNames } from '../../foundation/base/compare-names.ts'
import { isStaticPeerId } from './client.ts'
import type { TrustStatus } from './store.ts'
import { addressOf, type PeerClaim, type PeerIdentityFrame } from './wire.ts'

export interface Sighting extends PeerIdentityFrame {
  host: string
  port: number
  workspaceKey?: string
  source?: 'lan' | 'static' | 'inbound'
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

/** Who was seen last at an address has it; an entry that was listed by hand only waits for somebody to be seen there. */
function mergeByAddress(sightings: readonly Sighting[]) {
  const rank = ({ peerId, at }: Sighting) => (isStaticPeerId(peerId) ? 0 : at)
  const merged = new Map<string, Sighting>()
  for (const next of sightings.toSorted((a, b) => rank(a) - rank(b))) {
    const key = next.port ? addressOf(next) : `peer:${next.peerId}`
    const known = merged.get(key)
    const isSame = known && (known.peerId === next.peerId || isStaticPeerId(known.peerId))
    merged.set(key, isSame ? { ...known, ...next, name: next.name || known.name } : next)
  }
  return [...merged.values()]
}

/** Those of this project first, then by name. */
export function listPeers(sightings: readonly Sighting[], own: OwnView): PeerListEntry[] {
  return mergeByAddress(sightings)
    .filter(({ peerId }) => peerId !== own.peerId)
    .map(({ at, workspaceKey = '', source = 'lan', ...peer }) => ({
      ...peer,
      name: peer.name || addressOf(peer),
      source,
      workspaceKey,
      lastSeenAt: at,
      claims: own.claimsOf(peer.peerId),
      sameWorkspace: workspaceKey !== '' && workspaceKey === own.workspaceKey,
      trust: own.trustStatus(peer.peerId),
    }))
    .sort((a, b) => Number(b.sameWorkspace) - Number(a.sameWorkspace) || compareNames(a.name, b.name))
}

/** By id, address or name, at its freshest address. Anybody can take a name, so an allowed peer goes before namesakes. */
export function findPeerIn(peers: readonly PeerListEntry[], reference: string): PeerListEntry | undefined {
  const wanted = reference.trim()
  const rank = ({ trust, port }: PeerListEntry) => (trust === 'allow' ? 0 : 2) + (port ? 0 : 1)
  const ranked = peers.toSorted((a, b) => rank(a) - rank(b) || b.lastSeenAt - a.lastSeenAt)
  return (
    ranked.find(({ peerId }) => peerId === wanted) ??
    ranked.find((peer) => addressOf(peer) === wanted) ??
    ranked.find(({ name }) => name === wanted) ??
    ranked.find(({ name }) => name.toLowerCase() === wanted.toLowerCase())
  )
}
