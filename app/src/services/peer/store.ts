// What is kept about peers in the folder `peer` of the data directory. It gives defaults and shapes, and decides nothing.

import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, isGiven, listOf, messageOf, oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import { PEER_DIR } from '../../foundation/home/user-data-dir.ts'
import { MAX_NAME_LEN, MAX_ROLE_LEN, type PeerIdentityFrame, portOf } from './wire.ts'

const FILE_NAMES = {
  identity: 'identity.json',
  trust: 'trusted-peers.json',
  links: 'session-links.json',
  chats: 'channel-sessions.json',
  peers: 'static-peers.json',
  settings: 'settings.json',
  rooms: 'rooms.json',
  replies: 'owed-replies.json',
}
const UNTITLED_ROOM = '未命名任务'

export interface OwedReply {
  /** Of its envelope, so that a peer that has it already takes it only once. */
  id: string
  peerId: string
  host: string
  port: number
  text: string
  inReplyTo: string
  fromSessionId: string
  toSessionId: string
  hops: number
  since: number
  /** It could not be delivered yet, and the user has been told. */
  failed?: boolean
}

export interface PeerIdentity extends PeerIdentityFrame {
  createdAt: number
}

export type TrustStatus = 'allow' | 'deny'

export interface PeerTrustEntry {
  name: string
  status: TrustStatus
  at: number
}

export interface PeerSettings {
  enabled: boolean
  autoTurn: boolean
  /** Lets in the peers about which nobody has decided. */
  autoTrust: boolean
}

export interface StaticPeer {
  host: string
  port: number
  name: string
}

export interface PeerRoom {
  roomId: string
  title: string
  projectKey: string
  members: string[]
  status: 'open' | 'closed'
  createdAt: number
  closedAt: number
}

export type PeerStore = ReturnType<typeof createPeerStore>

const nameOf = (value: unknown) => oneLine(value).slice(0, MAX_NAME_LEN)
const roleOf = (value: unknown) => oneLine(value).slice(0, MAX_ROLE_LEN)
const timeOf = (value: unknown) => Number(trimmed(value)) || 0
const idsOf = (value: unknown) => [...new Set(listOf(value).map(trimmed).filter(Boolean))]

function defaultName() {
  const { ZOLVAR_PEER_NAME, COMPUTERNAME, HOSTNAME } = process.env
  return nameOf(ZOLVAR_PEER_NAME) || nameOf(COMPUTERNAME || HOSTNAME) || 'agent'
}

function identityFrom(stored: Record<string, unknown>): PeerIdentity {
  const storedId = trimmed(stored.peerId)
  return {
    peerId: /^peer_[0-9a-f]{16,64}$/.test(storedId) ? storedId : `peer_${randomBytes(9).toString('hex')}`,
    name: nameOf(stored.name) || defaultName(),
    role: roleOf(stored.role),
    createdAt: timeOf(stored.createdAt) || Date.now(),
  }
}

function trustFrom(stored: Record<string, unknown>) {
  const entries = new Map<string, PeerTrustEntry>()
  for (const [peerId, entry] of Object.entries(stored)) {
    const { name, status, at } = fieldsOf(entry)
    if (peerId.trim() && (status === 'allow' || status === 'deny'))
      entries.set(peerId.trim(), { name: nameOf(name), status, at: timeOf(at) })
  }
  return entries
}

function linksFrom(stored: Record<string, unknown>) {
  const pairs = Object.entries(stored).map(([sessionId, peerId]) => [sessionId.trim(), trimmed(peerId)] as const)
  return new Map(pairs.filter((pair) => pair.every(Boolean)))
}

function roomFrom(value: unknown): PeerRoom[] {
  const { status, ...room } = fieldsOf(value)
  const roomId = trimmed(room.roomId)
  if (!roomId || (status !== 'open' && status !== 'closed')) return []
  const [title, projectKey] = [nameOf(room.title) || UNTITLED_ROOM, trimmed(room.projectKey)]
  const [createdAt, closedAt] = [timeOf(room.createdAt), timeOf(room.closedAt)]
  return [{ roomId, title, projectKey, members: idsOf(room.members), status, createdAt, closedAt }]
}

function staticPeersFrom(list: unknown): StaticPeer[] {
  return listOf(list)
    .map(fieldsOf)
    .map(({ host, port, name }) => ({ host: trimmed(host), port: portOf(port), name: nameOf(name) }))
    .filter(({ host, port }) => host && port)
}

/** The settings and the static peers are read at each call, so that an edit by hand counts at once; the rest only now. */
export function createPeerStore(userDataPath: string, log: (line: string) => void) {
  const fileOf = (role: keyof typeof FILE_NAMES) => join(userDataPath, PEER_DIR, FILE_NAMES[role])
  const read = (role: keyof typeof FILE_NAMES) => fieldsOf(readJsonFile(fileOf(role)))
  const write = (role: keyof typeof FILE_NAMES, content: object) =>
    atomicWriteFileSync(fileOf(role), JSON.stringify(content, null, 2))

  /** For what is also in memory: there the change holds until the process ends. */
  function keep(role: keyof typeof FILE_NAMES, content: object) {
    try {
      write(role, content)
    } catch (error) {
      log(`peer store could not write ${FILE_NAMES[role]}: ${messageOf(error)}`)
    }
  }

  const stored = read('identity')
  let identity = identityFrom(stored)
  if (stored.peerId !== identity.peerId || !stored.name || !isGiven(stored.role)) keep('identity', identity)
  const trust = trustFrom(read('trust'))
  const links = linksFrom(read('links'))
  const chats = new Set(idsOf(read('chats').sessions))
  let rooms = listOf(read('rooms').rooms)
    .flatMap(roomFrom)
    .sort((a, b) => b.createdAt - a.createdAt)

  let owedReplies = listOf(read('replies').replies) as OwedReply[]

  function changeIdentity(change: Partial<PeerIdentity>) {
    identity = { ...identity, ...change }
    keep('identity', identity)
    return identity
  }

  function setTrust(peerId: string, status: TrustStatus | 'clear', name = '') {
    if (status === 'clear') trust.delete(peerId)
    else trust.set(peerId, { name: nameOf(name) || trust.get(peerId)?.name || '', status, at: Date.now() })
    keep('trust', Object.fromEntries(trust))
  }

  function linkSession(sessionId: string, peerId: string) {
    if (!sessionId || !peerId || links.get(sessionId) === peerId) return
    keep('links', Object.fromEntries(links.set(sessionId, peerId)))
  }

  function unlinkSession(sessionId: string) {
    if (links.delete(sessionId)) keep('links', Object.fromEntries(links))
    if (chats.delete(sessionId)) keep('chats', { sessions: [...chats] })
  }

  function markChatSession(sessionId: string) {
    if (!chats.has(sessionId)) keep('chats', { sessions: [...chats.add(sessionId)] })
  }

  const roomById = (roomId: string) => rooms.find((room) => room.roomId === roomId.trim())

  /** Beyond `keepMax` the oldest closed rooms go; an open one never does. */
  function createRoom(fields: Pick<PeerRoom, 'roomId' | 'title' | 'projectKey' | 'members'>, keepMax: number) {
    const room: PeerRoom = {
      ...fields,
      title: nameOf(fields.title),
      status: 'open',
      createdAt: Date.now(),
      closedAt: 0,
    }
    const closedOldestFirst = rooms.filter(({ status }) => status === 'closed').reverse()
    const dropped = closedOldestFirst.slice(0, Math.max(0, rooms.length + 1 - keepMax))
    rooms = [room, ...rooms.filter((other) => !dropped.includes(other))]
    keep('rooms', { rooms })
    return room
  }

  function closeRoom(roomId: string) {
    const room = roomById(roomId)
    if (room?.status !== 'open') return room
    Object.assign(room, { status: 'closed', closedAt: Date.now() })
    keep('rooms', { rooms })
    return room
  }

  function settings(): PeerSettings {
    const { enabled, autoTurn, autoTrust } = read('settings')
    return { enabled: enabled !== false, autoTurn: autoTurn !== false, autoTrust: autoTrust === true }
  }

  /** Fails when the file can't be written, for then nothing has changed. */
  function setSettings(patch: Partial<PeerSettings>) {
    const changed = { ...settings(), ...patch }
    write('settings', changed)
    return changed
  }

  function setStaticPeers(list: unknown) {
    const peers = staticPeersFrom(list)
    write('peers', { peers })
    return peers
  }

  return {
    settingsFile: fileOf('settings'),
    identity: () => identity,
    setName: (name: string) => changeIdentity({ name: nameOf(name) || identity.name }),
    setRole: (role: string) => changeIdentity({ role: roleOf(role) }),
    /** The latest decision first. */
    trustEntries: () => [...trust].map(([peerId, entry]) => ({ peerId, ...entry })).sort((a, b) => b.at - a.at),
    trustStatus: (peerId: string) => trust.get(peerId)?.status ?? ('' as const),
    setTrust,
    /** Of the linked sessions, the chat sessions are those that exist for a peer's sake. */
    bindings: () => ({ links: Object.fromEntries(links), chatSessions: [...chats] }),
    linkSession,
    unlinkSession,
    markChatSession,
    peerForSession: (sessionId: string) => links.get(sessionId) ?? '',
    sessionsForPeer: (peerId: string) => [...links.keys()].filter((sessionId) => links.get(sessionId) === peerId),
    /** Newest first. */
    rooms: (): readonly PeerRoom[] => rooms,
    roomById,
    createRoom,
    closeRoom,
    owedReplies: (): readonly OwedReply[] => owedReplies,
    setOwedReplies(replies: OwedReply[]) {
      owedReplies = replies
      keep('replies', { replies })
    },
    staticPeers: () => staticPeersFrom(read('peers').peers),
    setStaticPeers,
    settings,
    setSettings,
  }
}
