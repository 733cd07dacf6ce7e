// What is kept about peers in the folder `peer` of the data directory. It gives defaults and shapes, and decides nothing.

import { existsSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { fieldsOf, isGiven, listOf, messageOf, oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import { readOwnRecord } from '../../foundation/home/damaged-file.ts'
import { PEER_DIR, PEER_KEY_FILE } from '../../foundation/home/user-data-dir.ts'
import { fileState } from '../files/file-replace.ts'
import { isProvable } from './peer-id.ts'
import { loadPeerKey } from './peer-key.ts'
import { MAX_NAME_LEN, MAX_ROLE_LEN, type PeerIdentityFrame, portOf } from './wire.ts'

/**
 * Trust, links, chats and rooms go through `shared`, which notices what other programs write. The
 * identity is read once, when the store is created, while settings and static peers are read from
 * disk at each call.
 */
const FILE_NAMES = {
  identity: 'identity.json',
  trust: 'trusted-peers.json',
  links: 'session-links.json',
  chats: 'channel-sessions.json',
  peers: 'static-peers.json',
  settings: 'settings.json',
  rooms: 'rooms.json',
}
const UNTITLED_ROOM = '未命名任务'

export interface PeerIdentity extends PeerIdentityFrame {
  createdAt: number
}

/**
 * A peer without an entry is undecided, which is neither of these.
 */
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

/**
 * Members are peer ids. `closedAt` is 0 while the room is open.
 */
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
/**
 * 0 for an empty text or one that is no number, so the sorts by time never meet NaN.
 */
const timeOf = (value: unknown) => Number(trimmed(value)) || 0
/**
 * Drops empty ids and repeated ones, and keeps the order of first appearance: a, b, a gives a, b.
 */
const idsOf = (value: unknown) => [...new Set(listOf(value).map(trimmed).filter(Boolean))]

function defaultName() {
  const { ZOLVAR_PEER_NAME, COMPUTERNAME, HOSTNAME } = process.env
  // `nameOf` runs before each `||`, so a variable that holds only blanks falls through to the next
  // source.
  return nameOf(ZOLVAR_PEER_NAME) || nameOf(COMPUTERNAME || HOSTNAME || hostname()) || 'agent'
}

function trustFrom(stored: Record<string, unknown>) {
  const entries = new Map<string, PeerTrustEntry>()
  for (const [peerId, entry] of Object.entries(stored)) {
    const { name, status, at } = fieldsOf(entry)
    // An entry with another status is left out, which makes its peer undecided again.
    if (peerId.trim() && (status === 'allow' || status === 'deny'))
      entries.set(peerId.trim(), { name: nameOf(name), status, at: timeOf(at) })
  }
  return entries
}

function linksFrom(stored: Record<string, unknown>) {
  const pairs = Object.entries(stored).map(([sessionId, peerId]) => [sessionId.trim(), trimmed(peerId)] as const)
  return new Map(pairs.filter((pair) => pair.every(Boolean)))
}

/**
 * A list of one room or none, for `flatMap`: without an id or a known status there is no room.
 */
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
      // The error ends here, so the caller goes on with the changed value in memory. `setSettings`
      // and `setStaticPeers` call `write` directly, and there it reaches the caller.
      log(`peer store could not write ${FILE_NAMES[role]}: ${messageOf(error)}`)
    }
  }

  /** Kept in memory while no other program has written the file. A file that can't be parsed changes nothing. */
  function shared<Value>(role: keyof typeof FILE_NAMES, parse: (stored: Record<string, unknown>) => Value) {
    // The state is taken before the content. If another program writes in between, the older state
    // differs at the next `get` and the file is read again; in the reverse order that change would
    // go unnoticed.
    let state = fileState(fileOf(role))
    let value = parse(read(role))
    return {
      get() {
        const before = state
        state = fileState(fileOf(role))
        // False when the file is as before, and empty when it gave no record; both leave the value
        // alone. The state has moved on by then, so a damaged file is not tried again until it
        // changes.
        const stored = state !== before && readOwnRecord(fileOf(role))
        if (stored) value = parse(stored)
        return value
      },
      set(next: Value, content: object) {
        value = next
        keep(role, content)
        // Taken after the write, so that the next `get` doesn't mistake our own change for another
        // program's. After a failed write it is the state of the old file, and the value in memory
        // stays in force.
        state = fileState(fileOf(role))
      },
    }
  }

  const trust = shared('trust', trustFrom)
  const links = shared('links', linksFrom)
  const chats = shared('chats', ({ sessions }) => new Set(idsOf(sessions)))
  const rooms = shared('rooms', (stored) =>
    listOf(stored.rooms)
      .flatMap(roomFrom)
      .sort((a, b) => b.createdAt - a.createdAt),
  )

  function changeIdentity(change: Partial<PeerIdentity>) {
    identity = { ...identity, ...change }
    keep('identity', identity)
    return identity
  }

  /** The latest decision first. */
  const trustEntries = () =>
    [...trust.get()].map(([peerId, entry]) => ({ peerId, ...entry })).sort((a, b) => b.at - a.at)

  function setTrust(peerId: string, status: TrustStatus | 'clear', name = '') {
    // Each change starts with `get`, which first takes in what other programs wrote. `set` then
    // writes the whole file, so starting from an older map would undo their decisions.
    const entries = trust.get()
    // Clearing removes the entry and makes the peer undecided, while a denial stays on record.
    if (status === 'clear') entries.delete(peerId)
    else entries.set(peerId, { name: nameOf(name) || entries.get(peerId)?.name || '', status, at: Date.now() })
    trust.set(entries, Object.fromEntries(entries))
  }

  /** What an allowed peer calls itself now. One that can't prove who it is could take another one's name so. */
  function noteName(peerId: string, name: string) {
    const entries = trust.get()
    const entry = entries.get(peerId)
    // The peer's own entry counts too, so one that repeats its known name causes no write.
    const isTaken = entries.values().some((other) => other.name === name)
    if (entry?.status !== 'allow' || !isProvable(peerId) || !name || isTaken) return
    entry.name = name
    trust.set(entries, Object.fromEntries(entries))
  }

  const keepLinks = (entries: Map<string, string>) => links.set(entries, Object.fromEntries(entries))
  const keepChats = (sessions: Set<string>) => chats.set(sessions, { sessions: [...sessions] })
  const keepRooms = (list: PeerRoom[]) => rooms.set(list, { rooms: list })

  function linkSession(sessionId: string, peerId: string) {
    // A session has one peer: another id replaces the former link, and the same id writes nothing.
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

  /** Until this machine had a key, it knew the others by ids that anybody can claim. */
  function forgetUnproved() {
    // `trustEntries` gives a fresh array, so entries can be deleted while it is walked. Denials
    // stay, even for ids that can't be proved.
    for (const { peerId, status } of trustEntries())
      if (status === 'allow' && !isProvable(peerId)) setTrust(peerId, 'clear')
    // Walks a copy, because `unlinkSession` deletes from the map itself.
    for (const [sessionId, peerId] of [...links.get()]) if (!isProvable(peerId)) unlinkSession(sessionId)
    // One unprovable member is enough to drop a room.
    if (rooms.get().length) keepRooms(rooms.get().filter(({ members }) => members.every(isProvable)))
  }

  // Has to stay below the four shared values, which `forgetUnproved` uses if it is called during
  // this load. The id comes from the key, whatever the identity file says.
  const { peerId, tls } = loadPeerKey(join(userDataPath, PEER_KEY_FILE), forgetUnproved)
  const stored = read('identity')
  let identity: PeerIdentity = {
    peerId,
    name: nameOf(stored.name) || defaultName(),
    role: roleOf(stored.role),
    createdAt: timeOf(stored.createdAt) || Date.now(),
  }
  if (stored.peerId !== peerId || !stored.name || !isGiven(stored.role)) keep('identity', identity)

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
    // `filter` makes a new list, so `reverse` leaves the newest-first order of `known` intact.
    const closedOldestFirst = known.filter(({ status }) => status === 'closed').reverse()
    // The 1 is the new room. With `keepMax` 3 and three known rooms, 3 + 1 - 3 = 1 closed room
    // goes. If all are open, nothing can go and the list grows past the limit.
    const dropped = closedOldestFirst.slice(0, Math.max(0, known.length + 1 - keepMax))
    keepRooms([room, ...known.filter((other) => !dropped.includes(other))])
    return room
  }

  function closeRoom(roomId: string) {
    const room = roomById(roomId)
    // Undefined for an unknown room; one that is already closed keeps its first `closedAt`.
    if (room?.status !== 'open') return room
    Object.assign(room, { status: 'closed', closedAt: Date.now() })
    keepRooms(rooms.get())
    return room
  }

  /** Off while the file is damaged: a slip of the pen must not announce a machine that its user wants silent. */
  function settings(): PeerSettings {
    const file = fileOf('settings')
    // No file at all means a fresh start with peers on; a file that exists but gives no record
    // means off.
    const stored = readOwnRecord(file) ?? { enabled: !existsSync(file) }
    const { enabled, autoTurn, autoTrust } = stored
    // Only a literal true turns `autoTrust` on, whereas the other two are on unless they are
    // literally false.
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
    // An empty name keeps the current one, but an empty role in `setRole` clears the role.
    setName: (name: string) => changeIdentity({ name: nameOf(name) || identity.name }),
    setRole: (role: string) => changeIdentity({ role: roleOf(role) }),
    trustEntries,
    // Empty for an undecided peer, so that `decisionAbout` falls through to the `autoTrust`
    // setting.
    trustStatus: (peerId: string) => trust.get().get(peerId)?.status ?? ('' as const),
    // Takes no account of `autoTrust`: a peer let in by that setting alone still has a stranger's
    // limits in the server and gets no claims in its greeting.
    isTrusted: (peerId: string) => trust.get().get(peerId)?.status === 'allow',
    setTrust,
    noteName,
    /** With which this machine proves its id. */
    tls,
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
    staticPeers: () => staticPeersFrom(read('peers').peers),
    setStaticPeers,
    settings,
    setSettings,
  }
}
