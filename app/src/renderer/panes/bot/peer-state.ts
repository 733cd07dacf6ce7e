// What the page keeps of the peers' status: the session list and the composer need it while the pane is closed.
import type { PeerBindings, PeerStatus } from '../../../services/peer/events.ts'

const peerNamesCache = new Map<string, string>()
let peerLinksCache = new Map<string, string>()
let peerChatIds = new Set<string>()

export let peerLastStatus: PeerStatus | null = null

export function applyPeerBindings({ links, chatSessions }: PeerBindings) {
  peerLinksCache = new Map(Object.entries(links))
  peerChatIds = new Set(chatSessions)
}

export function peerApplyStatus(status: PeerStatus) {
  peerLastStatus = status
  applyPeerBindings(status)
  for (const { peerId, name } of [...status.trusted, ...status.peers]) if (name) peerNamesCache.set(peerId, name)
}

export const peerNameForId = (peerId: string) => peerNamesCache.get(peerId) ?? peerId

/** Empty for a session that is bound to no peer. */
export const peerLinkForSession = (sessionId: string) => peerLinksCache.get(sessionId) ?? ''

/** Not a working session that has merely written to a peer. */
export const sessionIsPeerChat = (sessionId: string) => peerChatIds.has(sessionId)

export const sessionsOfPeers = (peerIds: readonly string[]) =>
  [...peerLinksCache.keys()].filter((sessionId) => peerIds.includes(peerLinkForSession(sessionId)))
