// Finds the other agents of the subnet by UDP broadcast. Being found grants nothing.
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram'
import { hostname } from 'node:os'
import { createAllowance } from '../net/allowance.ts'
import { subnetBroadcastAddresses } from '../net/lan-addresses.ts'
import { staticPeerId } from './client.ts'
import type { PeerBase } from './events.ts'
import type { Sighting } from './peer-list.ts'
import {
  addressOf,
  cut,
  type Introduction,
  MAX_ID_LEN,
  normalizeIdentity,
  PROTO_VERSION,
  parseFrame,
  portOf,
} from './wire.ts'

const SECOND_ANNOUNCEMENT_MS = 300
/**
 * A shorter lifetime sweeps more often: 20 seconds means every 20, but 90 seconds still means
 * every 30. An entry can therefore outlive its time by up to one sweep.
 */
const LONGEST_SWEEP_MS = 30_000
/** Anybody can announce any number of ids. Who is listed already stays so. */
const MAX_ENTRIES = 256
/** Of one address, which may have several agents. */
const MAX_PACKETS = 60
const PACKET_WINDOW_MS = 10_000

export type PeerDiscovery = ReturnType<typeof createPeerDiscovery>

/** `ownPort` is that of this machine's server. */
export function createPeerDiscovery(
  { store, limits, log }: PeerBase,
  introduce: () => Introduction,
  ownPort: number,
  onChange: (change: { added: string } | { gone: string }) => void,
) {
  const { peerDiscoveryPort: discoveryPort, peerDiscoveryIntervalMs: intervalMs, peerPresenceTtlMs } = limits()
  // At least two intervals, so that one lost announcement does not drop a peer: an interval of 30
  // seconds raises a lifetime of 40 to 60.
  const ttlMs = Math.max(peerPresenceTtlMs, 2 * intervalMs)
  const table = new Map<string, Sighting>()
  const senders = createAllowance(MAX_PACKETS, PACKET_WINDOW_MS)
  let self = introduce()
  let socket: Socket | undefined
  // Until the socket is bound and may broadcast, `send` does nothing.
  let isBound = false
  let timers: NodeJS.Timeout[] = []

  function send(t: 'announce' | 'here', address: string) {
    const { peerId, name, role, workspace } = self
    const packet = { t, v: PROTO_VERSION, peerId, name, role, port: ownPort, ws: workspace.key, host: hostname() }
    if (isBound) socket?.send(JSON.stringify(packet), discoveryPort, address, () => {}) // another address may work
  }

  /** Both kinds of broadcast: some switches drop the general one. */
  function announce() {
    // Taken afresh for each announcement; the `here` replies in between reuse this copy.
    self = introduce()
    for (const address of new Set(['255.255.255.255', ...subnetBroadcastAddresses()])) send('announce', address)
  }

  /** False when the table has no room. */
  function upsert(entry: Sighting) {
    // One peer at two addresses or ports has two entries.
    const key = `${entry.peerId}|${entry.host}|${entry.port}`
    const isNew = !table.has(key)
    // A full table still refreshes the entries it has.
    if (isNew && table.size >= MAX_ENTRIES) return false
    table.set(key, entry)
    if (isNew) onChange({ added: entry.peerId })
    return true
  }

  function receive(datagram: Buffer, { address: host }: RemoteInfo) {
    // Counted before parsing, so that unreadable packets use up the sender's allowance too.
    if (!senders.take(host)) return
    const packet = parseFrame(String(datagram))
    if (packet?.t !== 'announce' && packet?.t !== 'here') return
    const identity = normalizeIdentity(packet)
    const port = portOf(packet.port)
    // A broadcast also comes back to its sender, which knows it by its own id.
    if (!identity.peerId || !port || identity.peerId === self.peerId) return
    const workspaceKey = cut(packet.ws, MAX_ID_LEN)
    const isListed = upsert({ ...identity, host, port, workspaceKey, source: 'lan', at: Date.now() })
    // Only an announcement is answered. Answering `here` as well would keep two agents replying to
    // each other without end.
    if (isListed && packet.t === 'announce') send('here', host)
  }

  function sweep() {
    for (const [key, { peerId, source, at }] of table) {
      // Peers listed by hand don't expire.
      if (source !== 'lan' || Date.now() - at <= ttlMs) continue
      table.delete(key)
      onChange({ gone: peerId })
    }
  }

  function closeSocket() {
    socket?.close()
    // Closing a socket twice throws; once this is cleared, a `stop` after an error does nothing
    // more to it.
    socket = undefined
  }

  function start() {
    // Listed by hand go in first, before packets from the network can fill the table.
    for (const peer of store.staticPeers()) {
      const name = peer.name || addressOf(peer)
      upsert({ ...peer, peerId: staticPeerId(peer), name, role: '', source: 'static', at: Date.now() })
    }
    socket = createSocket({ type: 'udp4', reuseAddr: true }, receive).unref()
    // Without a listener, an error such as a failed bind would be thrown. The static peers stay
    // listed.
    socket.on('error', (error) => {
      log(`peer discovery disabled: ${error.message}`)
      closeSocket()
    })
    // Broadcasting can be switched on only once the socket is bound, so the first announcement
    // waits for that.
    socket.bind(discoveryPort, () => {
      isBound = true
      socket?.setBroadcast(true)
      announce()
    })
    timers = [
      setTimeout(announce, SECOND_ANNOUNCEMENT_MS).unref(),
      setInterval(announce, intervalMs).unref(),
      setInterval(sweep, Math.min(ttlMs, LONGEST_SWEEP_MS)).unref(),
    ]
  }

  function stop() {
    // In Node `clearTimeout` ends intervals as well.
    for (const timer of timers) clearTimeout(timer)
    closeSocket()
  }

  return { start, stop, poke: announce, list: () => [...table.values()] }
}
