// The session in which a peer's conversation is kept: found again, or made.
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import type { PeerHost } from '../../services/peer/events.ts'

export interface SessionOwner {
  peerId: string
  name: string
}

export type PeerSessions = ReturnType<typeof createPeerSessions>

export function createPeerSessions({ store, emit }: PeerHost, rpc: InvokeRpc) {
  const inOrder = createKeyedQueue()
  const announceLinks = () => emit({ kind: 'links-changed', ...store.bindings() })

  function linkSession(sessionId: string, peerId: string) {
    store.linkSession(sessionId, peerId)
    announceLinks()
    return store.bindings().links
  }

  function unlinkSession(sessionId: string) {
    store.unlinkSession(sessionId)
    announceLinks()
    return store.bindings().links
  }

  /** Sessions that have been deleted are unbound on the way; one of another peer is never taken over. */
  async function findSession(peerId: string, preferredId: string, isFree: (sessionId: string) => boolean) {
    for (const sessionId of new Set([preferredId, ...store.sessionsForPeer(peerId)].filter(Boolean))) {
      const exists = (await rpc('memory.session_get', { sessionId })) !== null
      if (!exists && store.peerForSession(sessionId)) unlinkSession(sessionId)
      if (exists && store.peerForSession(sessionId) === peerId && isFree(sessionId)) return sessionId
    }
  }

  async function createSession({ peerId, name }: SessionOwner) {
    const created = await rpc('memory.session_create', { title: `与 ${name || '内网 Agent'} 的对话` })
    if (!created?.id) throw new Error('创建会话失败')
    store.markChatSession(created.id)
    linkSession(created.id, peerId)
    return created.id
  }

  /** One after another for each peer, so that first messages that come together share a session. */
  function ensureSessionForPeer(
    peer: SessionOwner,
    preferredId = '',
    isFree: (sessionId: string) => boolean = () => true,
  ) {
    return inOrder(
      peer.peerId,
      async () => (await findSession(peer.peerId, preferredId.trim(), isFree)) ?? createSession(peer),
    )
  }

  /**
   * Where the question was asked, also when that session is bound to nobody any more, or to the next peer that it has
   * asked. No peer's words bind one: what the user types there next would go to that machine.
   */
  async function sessionForReply(peer: SessionOwner, askedIn: string) {
    if (askedIn && (await rpc('memory.session_get', { sessionId: askedIn }))) return askedIn
    return ensureSessionForPeer(peer, askedIn)
  }

  async function openSessionForPeer(peer: SessionOwner) {
    const sessionId = await ensureSessionForPeer(peer)
    store.markChatSession(sessionId)
    announceLinks()
    return sessionId
  }

  /** Into an archived one nobody would look. */
  async function appendUserMessage(sessionId: string, content: string) {
    const session = await rpc('memory.session_get', { sessionId })
    if (session?.archived) await rpc('memory.session_archive', { sessionId, archived: false })
    return rpc('memory.message_append', { sessionId, role: 'user', content })
  }

  return {
    linkSession,
    unlinkSession,
    ensureSessionForPeer,
    sessionForReply,
    openSessionForPeer,
    appendUserMessage,
    recentMessages: (sessionId: string, limit: number) => rpc('memory.messages_recent', { sessionId, limit }),
  }
}
