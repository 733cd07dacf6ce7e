// What the peers panel can ask for, in the window and in a browser alike. Every failure is an answer.
import { PEER_UNAVAILABLE, sendInputOf } from '../../agent/main-tools/peer-tools.ts'
import { fieldsOf, listOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { PeerSendResult } from '../../services/peer/outbound.ts'
import type { PeerCoordinator } from './coordinator.ts'

/**
 * Turns an action's name and an unchecked payload into one call on the peer coordinator, and its
 * outcome into an object for the panel. The handler finds the action in the table, passes it the
 * coordinator with the payload's fields, and turns whatever is thrown into a failure. The actions
 * themselves coerce the fields they pick out, and most wrap the result with `ok: true`; state
 * lives in the coordinator alone.
 */
export type Payload = Record<string, unknown>

/**
 * `error` may be a code such as MISSING_PEER or readable text, such as the message of something
 * thrown.
 */
export interface PeerActionFailure {
  ok: false
  error: string
  errorCode?: string
  /** For the user, where `error` is a code. */
  message?: string
}

/**
 * `ok` comes last, so a field of that name in the result can't override it.
 */
const done = <Fields extends object>(fields: Fields) => ({ ...fields, ok: true as const })
const failed = (error: string, message?: string): PeerActionFailure => ({
  ok: false,
  error,
  ...(message && { message }),
})
/**
 * A failure keeps only its error; the result's other fields are dropped.
 */
const sent = (result: PeerSendResult) => (result.ok ? done(result) : failed(result.error ?? 'PEER_SEND_FAILED'))

/**
 * One status serves all three fields, so the lists can't disagree with it.
 */
function trustLists(peer: PeerCoordinator) {
  const status = peer.status()
  return { trusted: status.trusted, pending: status.pendingTrust, status }
}

export const PEER_ACTIONS = {
  status: (peer) => done({ status: peer.status() }),
  refresh(peer) {
    peer.refresh()
    return done({ status: peer.status() })
  },
  'set-name': (peer, { name }) => done({ identity: peer.setName(textOf(name)), status: peer.status() }),
  'set-role': (peer, { role }) => done({ identity: peer.setRole(textOf(role)), status: peer.status() }),
  'set-enabled': async (peer, { enabled }) =>
    done({ settings: await peer.setEnabled(!!enabled), status: peer.status() }),
  'set-auto-turn': (peer, { enabled }) => done({ settings: peer.setAutoTurn(!!enabled) }),
  'set-auto-trust': (peer, { enabled }) => done({ settings: peer.setAutoTrust(!!enabled), status: peer.status() }),
  async trust(peer, { peerId, decision }) {
    // An id of blanks only counts as missing, and ' a1 ' goes on as 'a1'.
    if (!trimmed(peerId)) return failed('MISSING_PEER', '缺少要授权的机器标识（peerId）')
    if (decision !== 'allow' && decision !== 'deny') return failed('BAD_DECISION', '未知的授权决定')
    // The fields are evaluated in order: the decision is awaited first, so the lists already show
    // its effect.
    return done({ flushed: await peer.trustPeer(trimmed(peerId), decision), ...trustLists(peer) })
  },
  untrust(peer, { peerId }) {
    if (!trimmed(peerId)) return failed('MISSING_PEER', '缺少要撤销的机器标识（peerId）')
    peer.untrustPeer(trimmed(peerId))
    const { trusted, status } = trustLists(peer)
    return done({ trusted, status })
  },
  'trust-list'(peer) {
    const { trusted, pending } = trustLists(peer)
    return done({ trusted, pending })
  },
  'set-static-peers': (peer, { peers }) => done({ peers: peer.setStaticPeers(peers) }),
  send: async (peer, payload) => sent(await peer.sendToPeer(sendInputOf(payload))),
  'send-session': async (peer, { sessionId, text }) =>
    sent(await peer.sendFromSession(trimmed(sessionId), textOf(text))),
  async 'open-session'(peer, payload) {
    const found = peer.findPeer(textOf(payload.peer))
    // An unknown peer is answered before any session is opened.
    return found ? done({ sessionId: await peer.openSessionForPeer(found) }) : failed('PEER_NOT_FOUND')
  },
  'link-session': (peer, { sessionId, peerId }) =>
    done({ links: peer.linkSession(trimmed(sessionId), trimmed(peerId)) }),
  'unlink-session': (peer, { sessionId }) => done({ links: peer.unlinkSession(trimmed(sessionId)) }),
  // Passed on as it comes, without `done`: the coordinator's answer has to say itself whether it
  // went well.
  claim: (peer, payload) => peer.claim(payload),
  rooms: (peer) => done({ rooms: peer.roomsList() }),
  'room-create'(peer, { title, members }) {
    const created = peer.createRoom({ title: textOf(title), members: listOf(members).map(textOf) })
    // Only a success carries the new list of rooms; a failure goes back unchanged.
    return created.ok ? { ...created, rooms: peer.roomsList() } : created
  },
  'room-close'(peer, { roomId }) {
    const closed = peer.closeRoom(textOf(roomId))
    return closed.ok ? { ...closed, rooms: peer.roomsList() } : closed
  },
  'room-send': (peer, { roomId, text }) => peer.sendToRoom({ roomId: trimmed(roomId), text: textOf(text) }),
  'room-timeline': (peer, { roomId, limit }) => peer.roomTimeline({ roomId: textOf(roomId), limit }),
} satisfies Record<string, (peer: PeerCoordinator, payload: Payload) => unknown>

export type PeerAction = keyof typeof PEER_ACTIONS
export type PeerAnswer<Action extends PeerAction> =
  Awaited<ReturnType<(typeof PEER_ACTIONS)[Action]>> | PeerActionFailure

/**
 * Own keys only, so an inherited name such as 'toString' is no action.
 */
const isPeerAction = (name: string): name is PeerAction => Object.hasOwn(PEER_ACTIONS, name)

export function createPeerActions(coordinator: PeerCoordinator | null) {
  async function handle(action: string, payload: unknown): Promise<PeerAnswer<PeerAction>> {
    if (!isPeerAction(action)) return failed(`未知的互通动作：${action}`)
    // Answers with a copy, so a caller that changes it leaves the shared constant alone. An
    // unknown action is reported first, even without a coordinator.
    if (!coordinator) return { ...PEER_UNAVAILABLE }
    try {
      // The `await` matters: without it, the rejection of an async action would pass this `catch`
      // by and reach the caller.
      return await PEER_ACTIONS[action](coordinator, fieldsOf(payload))
    } catch (error) {
      return failed(messageOf(error))
    }
  }

  return { handle }
}
