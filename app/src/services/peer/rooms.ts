// A room is this machine's own view of one task that it shares with some peers. It relays nothing and grants nothing:
// a text to the room is a message to each member, and its timeline is put together from the members' sessions.
import { randomBytes } from 'node:crypto'
import { clampCount } from '../../foundation/base/clamp.ts'
import { oneLine } from '../../foundation/base/unknown-value.ts'
import type { MessageRow } from '../../foundation/core-client/core-protocol.ts'
import type { PeerHost } from './events.ts'
import { isReplyOf } from './letters.ts'
import type { PeerOutbound } from './outbound.ts'
import { isPeerId } from './peer-id.ts'

/**
 * The outcome for one member of one send. The codes in `error` are those of `sendToPeer`, and null
 * stands for none.
 */
export interface MemberResult {
  peerId: string
  name: string
  ok: boolean
  error: string | null
}

export interface RoomSendReport {
  /** At least one member was reached. */
  ok: boolean
  /**
   * Set only when no member was reached; single failures beside a success are found in `failed`.
   */
  error?: string
  delivered: MemberResult[]
  failed: MemberResult[]
  /**
   * True only when some members were reached and others were not.
   */
  partial: boolean
}

export interface RoomTimelineRow {
  peerId: string
  peerName: string
  peerRole: string
  /**
   * The session of this machine that the row was read from, which may be bound to another member
   * than the one named in the row.
   */
  sessionId: string
  /**
   * Of the message in its session, not of the peer; that one is `peerRole`.
   */
  role: string
  content: string
  at: number
}

export interface PeerRoomsDeps extends Pick<PeerOutbound, 'sendToPeer'> {
  workspaceKey(): string
  ensureSessionForPeer(peer: { peerId: string; name: string }): Promise<string>
  appendUserMessage(sessionId: string, content: string): Promise<unknown>
  recentMessages(sessionId: string, limit: number): Promise<MessageRow[]>
}

export type PeerRooms = ReturnType<typeof createPeerRooms>

const newRoomId = () => `r-${Date.now().toString(36)}-${randomBytes(3).toString('hex')}`
/**
 * The literal `false` lets callers tell a refusal from a success by checking `ok`, since the
 * successes carry a literal `true`.
 */
const refused = (error: string) => ({ ok: false as const, error })

export function createPeerRooms({ store, limits, isStarted, findPeer, emit }: PeerHost, deps: PeerRoomsDeps) {
  // A member that is away keeps the name from its trust entry, or else shows its bare id; its role
  // is known only while it is found online.
  function describeMember(peerId: string) {
    const online = findPeer(peerId)
    const name = online?.name || store.trustEntries().find((entry) => entry.peerId === peerId)?.name || peerId
    return { name, role: online?.role ?? '' }
  }

  function createRoom(input: { title: string; members: string[] }) {
    if (!isStarted()) return refused('PEER_DISABLED')
    // A set, so that a peer given once by name and once by id counts as one member against the
    // limit below.
    const members = new Set<string>()
    for (const reference of input.members.map((member) => member.trim()).filter(Boolean)) {
      const online = findPeer(reference)
      if (!online && !isPeerId(reference)) return refused('PEER_NOT_FOUND') // who is named by its id may be away
      const peerId = online?.peerId ?? reference
      // One bad reference refuses the whole room. Nothing has been stored or emitted by then.
      if (!store.isTrusted(peerId)) return refused('PEER_NOT_TRUSTED')
      members.add(peerId)
    }
    const { peerRoomMaxMembers, peerRoomMaxActiveRooms, peerRoomKeepMax } = limits()
    if (!members.size) return refused('ROOM_NO_MEMBERS')
    if (members.size > peerRoomMaxMembers) return refused('ROOM_TOO_MANY_MEMBERS')
    // Only open rooms count, so closing one makes space for the next.
    if (roomsList().filter(({ active }) => active).length >= peerRoomMaxActiveRooms) return refused('ROOM_LIMIT')

    const title = oneLine(input.title) || `与 ${members.size} 台 agent 的任务`
    const fields = { roomId: newRoomId(), title, projectKey: deps.workspaceKey(), members: [...members] }
    const room = store.createRoom(fields, peerRoomKeepMax)
    emit({ kind: 'room-created', room })
    return { ok: true as const, room }
  }

  function closeRoom(roomId: string) {
    const room = store.closeRoom(roomId)
    if (!room) return refused('ROOM_NOT_FOUND')
    emit({ kind: 'room-closed', room })
    return { ok: true as const, room }
  }

  const roomsList = () => store.rooms().map((room) => ({ ...room, active: room.status === 'open' }))

  /** Also for a member with whom there was no conversation yet: else nobody could read what was said to it. */
  async function keepSent(member: { peerId: string; name: string }, text: string) {
    await deps.appendUserMessage(await deps.ensureSessionForPeer(member), text)
  }

  /** To all members at once, and without waiting for their turns. */
  async function sendToRoom(input: { roomId: string; text: string; hops?: number }): Promise<RoomSendReport> {
    const unsent = (error: string) => ({ ok: false, error, delivered: [], failed: [], partial: false })
    const room = store.roomById(input.roomId)
    if (!isStarted()) return unsent('PEER_DISABLED')
    if (!room) return unsent('ROOM_NOT_FOUND')
    if (room.status !== 'open') return unsent('ROOM_CLOSED')
    if (!input.text.trim()) return unsent('EMPTY_TEXT')

    async function sendToMember(peerId: string): Promise<MemberResult> {
      const { name } = describeMember(peerId)
      // The first session linked to this peer, or undefined when there is none; the text is then
      // sent without a session, and `keepSent` gets one afterwards.
      const [sessionId] = store.sessionsForPeer(peerId)
      // The spread also passes `roomId`, so `sendToPeer` checks for each member that the room is
      // still open and has that member. Without `expectReply` it returns once the delivery is
      // settled.
      const { ok, error = null } = await deps.sendToPeer({ ...input, peer: peerId, sessionId })
      // A failure to store the text must not turn the member into a failed one: whoever then sent
      // again would deliver it twice.
      if (ok) await keepSent({ peerId, name }, input.text).catch(() => {}) // it was delivered
      return { peerId, name, ok, error }
    }
    // The results keep the order of `room.members`, whichever peer answers first.
    const results = await Promise.all(room.members.map(sendToMember))
    const [delivered, failed] = [results.filter(({ ok }) => ok), results.filter(({ ok }) => !ok)]
    const peerIds = delivered.map(({ peerId }) => peerId)
    emit({ kind: 'room-sent', roomId: room.roomId, delivered: delivered.length, failed: failed.length, peerIds })
    // The first failed member, in member order, lends its error to the whole report.
    if (!delivered.length) return { ...unsent(failed[0]?.error ?? 'PEER_SEND_FAILED'), failed }
    return { ok: true, delivered, failed, partial: failed.length > 0 }
  }

  async function roomTimeline({ roomId, limit }: { roomId: string; limit?: unknown }) {
    const room = store.roomById(roomId)
    if (!room) return refused('ROOM_NOT_FOUND')
    const rowLimit = clampCount(limit, 1, 400, 120)
    // A closed room shows nothing later than its closing, though its members' sessions may go on.
    const until = room.status === 'closed' ? room.closedAt : Number.POSITIVE_INFINITY
    const rows: RoomTimelineRow[] = []
    const members = room.members.map((peerId) => {
      const { name: peerName, role: peerRole } = describeMember(peerId)
      return { peerId, peerName, peerRole }
    })
    for (const member of members) {
      for (const sessionId of store.sessionsForPeer(member.peerId)) {
        // A session that can't be read adds no rows, and the others still show.
        const messages = await deps.recentMessages(sessionId, clampCount(rowLimit, 20, 200, 120)).catch(() => [])
        for (const { role, content, createdAt: at } of messages) {
          // Both ends are inclusive: a message at the very moment of creation or closing belongs
          // to the room.
          if (at < room.createdAt || at > until) continue
          // The session is bound to the last one that was asked from it, and holds what others have answered there.
          const sender = members.find(({ peerName }) => isReplyOf(peerName, content)) ?? member
          // In a session of A, a text that begins with 【B 的回复】 is listed under B if B is a member,
          // but keeps the id of the session where it was found.
          rows.push({ ...sender, sessionId, role, content, at })
        }
      }
    }
    // Sorted oldest first and cut from the front: of 130 rows with a limit of 120, the 10 oldest
    // are dropped.
    return { ok: true as const, room, messages: rows.sort((a, b) => a.at - b.at).slice(-rowLimit) }
  }

  return { roomsList, createRoom, closeRoom, sendToRoom, roomTimeline }
}
