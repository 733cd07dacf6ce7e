// The other agents of the local network. A browser reaches each action as a call of the same name.
import type { Payload, PeerAction, PeerAnswer } from '../../entrances/peer/actions.ts'
import type { PeerEvent } from '../../services/peer/events.ts'
import type { ClaimInput } from '../../services/peer/leases.ts'
import type { PeerSendInput } from '../../services/peer/outbound.ts'
import type { StaticPeer, TrustStatus } from '../../services/peer/store.ts'
import { push, request, shaped } from '../channel.ts'

function action<Action extends PeerAction, Arguments extends unknown[] = []>(
  name: Action,
  shape: (...given: Arguments) => object = () => ({}),
) {
  const row = request<Payload, PeerAnswer<Action>>()(`peer:${name}` as const, {
    web: { call: `peer.${name}` as const },
  })
  return shaped(row, (...given: Arguments) => ({ ...shape(...given) }))
}

const switched = (enabled: boolean) => ({ enabled })

export const PEER_CHANNELS = {
  peerStatus: action('status'),
  peerRefresh: action('refresh'),
  peerSetName: action('set-name', (name: string) => ({ name })),
  peerSetRole: action('set-role', (role: string) => ({ role })),
  peerSetEnabled: action('set-enabled', switched),
  peerSetAutoTurn: action('set-auto-turn', switched),
  peerSetAutoTrust: action('set-auto-trust', switched),
  peerTrust: action('trust', (peerId: string, decision: TrustStatus) => ({ peerId, decision })),
  peerUntrust: action('untrust', (peerId: string) => ({ peerId })),
  peerTrustList: action('trust-list'),
  peerSetStaticPeers: action('set-static-peers', (peers: StaticPeer[] = []) => ({ peers })),
  peerSend: action('send', (input: Omit<PeerSendInput, 'sessionId' | 'hops'>) => input),
  peerSendSession: action('send-session', (input: { sessionId: string; text: string }) => input),
  peerOpenSession: action('open-session', (peer: string) => ({ peer })),
  peerLinkSession: action('link-session', (sessionId: string, peerId: string) => ({ sessionId, peerId })),
  peerUnlinkSession: action('unlink-session', (sessionId: string) => ({ sessionId })),
  peerClaim: action('claim', (input: ClaimInput) => input),
  peerRooms: action('rooms'),
  peerRoomCreate: action('room-create', (input: { title: string; members: string[] }) => input),
  peerRoomClose: action('room-close', (roomId: string) => ({ roomId })),
  peerRoomSend: action('room-send', (input: { roomId: string; text: string }) => input),
  peerRoomTimeline: action('room-timeline', (input: { roomId: string; limit?: number }) => input),
  onPeerEvent: push<PeerEvent>()('peer:event', { web: { event: 'peer' } }),
}
