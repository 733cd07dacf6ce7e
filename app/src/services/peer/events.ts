// What the peer runtime tells its listeners, and what all of its pieces are handed.
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { PeerListEntry } from './peer-list.ts'
import type { PeerIdentity, PeerRoom, PeerSettings, PeerStore, PeerTrustEntry, TrustStatus } from './store.ts'
import type { PeerClaim, WorkspaceDescriptor } from './wire.ts'

export type TrustedPeer = PeerTrustEntry & { peerId: string }
export type PeerBindings = ReturnType<PeerStore['bindings']>

/** A peer about which the user has not decided, as its newest held envelope shows it. */
export interface PendingTrustItem {
  peerId: string
  name: string
  host: string
  workspaceKey: string
  preview: string
  count: number
  at: number
}

export interface PeerStatus extends Omit<PeerIdentity, 'createdAt'>, PeerSettings, PeerBindings {
  /** Whether it runs now, whatever is stored. */
  enabled: boolean
  /** 0 when none is bound. */
  port: number
  discoveryPort: number
  workspace: WorkspaceDescriptor
  trusted: TrustedPeer[]
  pendingTrust: PendingTrustItem[]
  peers: PeerListEntry[]
  claims: PeerClaim[]
  rooms: (PeerRoom & { active: boolean })[]
}

/** Why a message was stored and started no turn. */
export type StoredReason = 'room_closed' | 'hops_exhausted' | 'budget_exhausted' | 'auto_turn_off' | 'turn_refused'

export interface InSession {
  peerId: string
  sessionId: string
}

export type PeerEvent =
  | { kind: 'started'; status: PeerStatus }
  | { kind: 'stopped' }
  | { kind: 'peers-changed'; peers: PeerListEntry[]; added?: string; gone?: string }
  | ({ kind: 'links-changed' } & PeerBindings)
  | ({ kind: 'inbound'; peerName: string; text: string; roomId: string | null; at: number } & InSession)
  | ({ kind: 'inbound-stored'; roomId: string | null; reason: StoredReason } & InSession)
  | ({ kind: 'reply-stored'; text: string } & InSession)
  | ({ kind: 'reply-sent'; ok: boolean; error: string | null } & InSession)
  | { kind: 'sent'; peer: string; ok: boolean; error: string | null; sessionId: string; roomId: string | null }
  | { kind: 'trust-request'; peerId: string; peerName: string; host: string; preview: string; count: number }
  | { kind: 'trust-auto'; peerId: string; name: string }
  | { kind: 'trust-changed'; peerId: string; decision: TrustStatus | 'clear'; trusted: TrustedPeer[] }
  | { kind: 'claims-changed'; claims: PeerClaim[] }
  | { kind: 'room-created' | 'room-closed'; room: PeerRoom }
  | { kind: 'room-sent'; roomId: string; delivered: number; failed: number; peerIds: string[] }

export interface PeerBase {
  store: PeerStore
  limits(): AgentLimits
  log(line: string): void
}

export interface PeerHost extends PeerBase {
  isStarted(): boolean
  peers(): PeerListEntry[]
  /** By id, address or name. */
  findPeer(reference: string): PeerListEntry | undefined
  emit(event: PeerEvent): void
}
