// One row for each machine: those that are online, those that wait for a decision, and those that have had one.
import type { PeerStatus, PendingTrustItem } from '../../../services/peer/events.ts'
import type { PeerListEntry } from '../../../services/peer/peer-list.ts'

export interface PeerPanelRow {
  peerId: string
  name: string
  trust: PeerListEntry['trust']
  online?: PeerListEntry
  pending?: PendingTrustItem
}

function rankOf({ pending, online, trust }: PeerPanelRow) {
  if (pending) return 0
  return (online ? 1 : 3) + (trust === 'allow' ? 0 : 1)
}

const isElsewhere = ({ online }: PeerPanelRow) => Number(!online?.sameWorkspace)

export function peerRowsFor({ peers, pendingTrust, trusted }: Pick<PeerStatus, 'peers' | 'pendingTrust' | 'trusted'>) {
  const rows = new Map<string, PeerPanelRow>()
  function merge({ peerId, name }: { peerId: string; name: string }, fields: Partial<PeerPanelRow>) {
    rows.set(peerId, { peerId, name: name || peerId, trust: '', ...rows.get(peerId), ...fields })
  }
  // A machine with several addresses is shown at its freshest.
  for (const online of peers.toSorted((a, b) => a.lastSeenAt - b.lastSeenAt))
    merge(online, { online, name: online.name })
  for (const pending of pendingTrust) merge(pending, { pending })
  for (const entry of trusted) merge(entry, { trust: entry.status })
  return [...rows.values()].sort(
    (a, b) => rankOf(a) - rankOf(b) || isElsewhere(a) - isElsewhere(b) || a.name.localeCompare(b.name, 'zh'),
  )
}

/** The label and its number. */
export function peerAge(ms: number) {
  const seconds = Math.max(0, Math.round(ms / 1000))
  const minutes = Math.round(seconds / 60)
  if (seconds < 60) return ['peer_age_seconds', seconds] as const
  return minutes < 60
    ? (['peer_age_minutes', minutes] as const)
    : (['peer_age_hours', Math.round(minutes / 60)] as const)
}
