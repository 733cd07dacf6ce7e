// What is kept about peers in the folder `peer` of the data directory. It gives defaults and shapes, and decides nothing.

import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { DAY_MS } from '../../foundation/base/durations.ts'
import { tryFileLock } from '../../foundation/base/file-lock.ts'
import { fieldsOf, isGiven, listOf, messageOf, oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import { readOwnRecord } from '../../foundation/home/damaged-file.ts'
import { PEER_DIR, PEER_KEY_FILE } from '../../foundation/home/user-data-dir.ts'
import { fileState } from '../files/file-replace.ts'
import { createSealer, newPrivateKey, type Sealer } from './seal.ts'
import type { InboundPeer } from './server.ts'
import { MAX_KEY_LEN, MAX_NAME_LEN, MAX_ROLE_LEN, type PeerEnvelope, type PeerIdentityFrame, portOf } from './wire.ts'

const FILE_NAMES = {
  identity: 'identity.json',
  trust: 'trusted-peers.json',
  links: 'session-links.json',
  chats: 'channel-sessions.json',
  peers: 'static-peers.json',
  settings: 'settings.json',
  rooms: 'rooms.json',
  replies: 'owed-replies.json',
  held: 'held-letters.json',
}
/** A stranger about whom the user has not decided by then makes room for others. */
const HELD_FOR_MS = 7 * DAY_MS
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

/** What a peer has sent about which the user has not decided yet. */
export interface HeldLetter {
  peer: InboundPeer
  env: PeerEnvelope
  at: number
}

export interface PeerIdentity extends PeerIdentityFrame {
  createdAt: number
  /** The computer that it was made for; empty for one of an earlier version. */
  madeOn: string
}

export type TrustStatus = 'allow' | 'deny'

export interface PeerTrustEntry {
  name: string
  status: TrustStatus
  at: number
  /** By which it is known from then on. */
  key?: string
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
  const isKnown = /^peer_[0-9a-f]{16,64}$/.test(storedId)
  return {
    peerId: isKnown ? storedId : `peer_${randomBytes(9).toString('hex')}`,
    name: nameOf(stored.name) || defaultName(),
    role: roleOf(stored.role),
    createdAt: timeOf(stored.createdAt) || Date.now(),
    madeOn: isKnown ? trimmed(stored.madeOn) : hostname(),
  }
}

function trustFrom(stored: Record<string, unknown>) {
  const entries = new Map<string, PeerTrustEntry>()
  for (const [peerId, entry] of Object.entries(stored)) {
    const { name, status, at, key } = fieldsOf(entry)
    if (peerId.trim() && (status === 'allow' || status === 'deny'))
      entries.set(peerId.trim(), {
        name: nameOf(name),
        status,
        at: timeOf(at),
        ...(isGiven(key) && { key: trimmed(key) }),
      })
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

function heldFrom(stored: Record<string, unknown>) {
  const isDue = ({ peer, env, at }: HeldLetter) => peer && env && Date.now() - at < HELD_FOR_MS
  const letters = (listOf(stored.letters) as HeldLetter[]).filter(isDue)
  return Map.groupBy(letters, ({ peer }) => peer.peerId)
}

function staticPeersFrom(list: unknown): StaticPeer[] {
  return listOf(list)
    .map(fieldsOf)
    .map(({ host, port, name }) => ({ host: trimmed(host), port: portOf(port), name: nameOf(name) }))
    .filter(({ host, port }) => host && port)
}

/** Other programs on the same data directory have a store of their own: what one has changed holds for all. */
export function createPeerStore(userDataPath: string, log: (line: string) => void) {
  const fileOf = (role: keyof typeof FILE_NAMES) => join(userDataPath, PEER_DIR, FILE_NAMES[role])
  const read = (role: keyof typeof FILE_NAMES) => readOwnRecord(fileOf(role)) ?? {}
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

  /** Kept in memory while no other program has written the file. A file that can't be parsed changes nothing. */
  function shared<Value>(role: keyof typeof FILE_NAMES, parse: (stored: Record<string, unknown>) => Value) {
    let state = fileState(fileOf(role))
    let value = parse(read(role))
    return {
      get() {
        const before = state
        state = fileState(fileOf(role))
        const stored = state !== before && readOwnRecord(fileOf(role))
        if (stored) value = parse(stored)
        return value
      },
      set(next: Value, content: object) {
        value = next
        keep(role, content)
        state = fileState(fileOf(role))
      },
    }
  }

  const keyFile = join(userDataPath, PEER_KEY_FILE)
  let sealer = readSealer()

  function readSealer(): Sealer | undefined {
    try {
      mkdirSync(userDataPath, { recursive: true })
      if (!existsSync(keyFile)) writeFileSync(keyFile, newPrivateKey(), { flag: 'wx', mode: 0o600 })
    } catch {
      // another program was faster, or the reading fails too
    }
    try {
      return createSealer(readFileSync(keyFile, 'utf8'))
    } catch (error) {
      log(`peer store has no key: ${messageOf(error)}`)
    }
  }

  const stored = read('identity')
  let identity = identityFrom(stored)
  if (stored.peerId !== identity.peerId || !stored.name || !isGiven(stored.role)) keep('identity', identity)
  const trust = shared('trust', trustFrom)
  const links = shared('links', linksFrom)
  const chats = shared('chats', ({ sessions }) => new Set(idsOf(sessions)))
  const held = shared('held', heldFrom)
  const rooms = shared('rooms', (stored) =>
    listOf(stored.rooms)
      .flatMap(roomFrom)
      .sort((a, b) => b.createdAt - a.createdAt),
  )

  /**
   * Another computer shows this one's identity: the data directory has been copied. The one that it was made for keeps it.
   * Answers whether this one has another identity now.
   */
  function leaveIdentityTo(otherHost: string) {
    const isOurs = identity.madeOn ? identity.madeOn === hostname() : hostname() < otherHost
    if (isOurs) return false
    const stored = identityFrom(read('identity'))
    if (stored.peerId === identity.peerId) {
      atomicWriteFileSync(keyFile, newPrivateKey(), { mode: 0o600 })
      const name = nameOf(process.env['ZOLVAR_PEER_NAME']) || nameOf(hostname()) || identity.name
      const { peerId, madeOn } = identityFrom({})
      changeIdentity({ peerId, madeOn, name, createdAt: Date.now() })
    } else identity = stored // another program on this data directory was faster
    sealer = readSealer()
    return true
  }

  function changeIdentity(change: Partial<PeerIdentity>) {
    identity = { ...identity, ...change }
    keep('identity', identity)
    return identity
  }

  function setTrust(peerId: string, status: TrustStatus | 'clear', name = '') {
    const entries = trust.get()
    if (status === 'clear') entries.delete(peerId)
    else entries.set(peerId, { name: nameOf(name) || entries.get(peerId)?.name || '', status, at: Date.now() })
    trust.set(entries, Object.fromEntries(entries))
  }

  function learnKey(peerId: string, key: string) {
    const entry = trust.get().get(peerId)
    if (entry?.status !== 'allow' || entry.key || !key || key.length > MAX_KEY_LEN) return
    entry.key = key
    trust.set(trust.get(), Object.fromEntries(trust.get()))
  }

  const keepLinks = (entries: Map<string, string>) => links.set(entries, Object.fromEntries(entries))
  const keepChats = (sessions: Set<string>) => chats.set(sessions, { sessions: [...sessions] })
  const keepRooms = (list: PeerRoom[]) => rooms.set(list, { rooms: list })

  function linkSession(sessionId: string, peerId: string) {
    if (!sessionId || !peerId || links.get().get(sessionId) === peerId) return
    keepLinks(links.get().set(sessionId, peerId))
  }

  function unlinkSession(sessionId: string) {
    if (links.get().delete(sessionId)) keepLinks(links.get())
    if (chats.get().delete(sessionId)) keepChats(chats.get())
  }

  function markChatSession(sessionId: string) {
    if (!chats.get().has(sessionId)) keepChats(chats.get().add(sessionId))
  }

  const roomById = (roomId: string) => rooms.get().find((room) => room.roomId === roomId.trim())

  /** Beyond `keepMax` the oldest closed rooms go; an open one never does. */
  function createRoom(fields: Pick<PeerRoom, 'roomId' | 'title' | 'projectKey' | 'members'>, keepMax: number) {
    const room: PeerRoom = {
      ...fields,
      title: nameOf(fields.title),
      status: 'open',
      createdAt: Date.now(),
      closedAt: 0,
    }
    const known = rooms.get()
    const closedOldestFirst = known.filter(({ status }) => status === 'closed').reverse()
    const dropped = closedOldestFirst.slice(0, Math.max(0, known.length + 1 - keepMax))
    keepRooms([room, ...known.filter((other) => !dropped.includes(other))])
    return room
  }

  function closeRoom(roomId: string) {
    const room = roomById(roomId)
    if (room?.status !== 'open') return room
    Object.assign(room, { status: 'closed', closedAt: Date.now() })
    keepRooms(rooms.get())
    return room
  }

  /** Off while the file is damaged: a slip of the pen must not announce a machine that its user wants silent. */
  function settings(): PeerSettings {
    const file = fileOf('settings')
    const stored = readOwnRecord(file) ?? { enabled: !existsSync(file) }
    const { enabled, autoTurn, autoTrust } = stored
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
    trustEntries: () => [...trust.get()].map(([peerId, entry]) => ({ peerId, ...entry })).sort((a, b) => b.at - a.at),
    trustStatus: (peerId: string) => trust.get().get(peerId)?.status ?? ('' as const),
    setTrust,
    get sealer() {
      return sealer
    },
    leaveIdentityTo,
    knownKey: (peerId: string) => trust.get().get(peerId)?.key ?? '',
    learnKey,
    /** Of the linked sessions, the chat sessions are those that exist for a peer's sake. */
    bindings: () => ({ links: Object.fromEntries(links.get()), chatSessions: [...chats.get()] }),
    linkSession,
    unlinkSession,
    markChatSession,
    peerForSession: (sessionId: string) => links.get().get(sessionId) ?? '',
    sessionsForPeer: (peerId: string) =>
      [...links.get()].flatMap(([sessionId, linked]) => (linked === peerId ? sessionId : [])),
    /** Newest first. */
    rooms: (): readonly PeerRoom[] => rooms.get(),
    roomById,
    createRoom,
    closeRoom,
    /** By peer, each one's in the order of their arrival. */
    heldLetters: (): ReadonlyMap<string, readonly HeldLetter[]> => held.get(),
    /** None: they are decided about. */
    holdLetters(peerId: string, letters: HeldLetter[]) {
      const all = held.get()
      if (letters.length) all.set(peerId, letters)
      else if (!all.delete(peerId)) return
      held.set(all, { letters: [...all.values()].flat() })
    },
    /** The sole right to keep the owed replies, until it is released or this process ends. Null while another has it. */
    holdOwedReplies: () => tryFileLock(`${fileOf('replies')}.lock`),
    owedReplies: () => listOf(read('replies').replies) as OwedReply[],
    keepOwedReplies: (replies: readonly OwedReply[]) => keep('replies', { replies }),
    staticPeers: () => staticPeersFrom(read('peers').peers),
    setStaticPeers,
    settings,
    setSettings,
  }
}
