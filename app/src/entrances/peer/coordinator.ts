// The one object through which the rest of the program reaches peers: it joins their pieces, and starts and stops them.
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { projectWorkspacePath } from '../../foundation/workspace/target.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import { createPeerClient } from '../../services/peer/client.ts'
import { createPeerDiscovery, type PeerDiscovery } from '../../services/peer/discovery.ts'
import type { PeerEvent, PeerHost, PeerStatus } from '../../services/peer/events.ts'
import { createPeerLeases, type PeerLeases } from '../../services/peer/leases.ts'
import { createPeerOutbound } from '../../services/peer/outbound.ts'
import { findPeerIn, listPeers, type PeerListEntry } from '../../services/peer/peer-list.ts'
import { createPeerRooms } from '../../services/peer/rooms.ts'
import { createPeerServer, type PeerServer } from '../../services/peer/server.ts'
import { createPeerStore } from '../../services/peer/store.ts'
import type { Introduction } from '../../services/peer/wire.ts'
import { workspaceInfoFor } from '../../services/peer/workspace-key.ts'
import { createAutomaticTurns, type TaskIntake } from './automatic-turns.ts'
import { createPeerInbound } from './inbound.ts'
import { createPeerSessions } from './peer-sessions.ts'

export interface PeerCoordinatorDeps {
  userDataPath: string
  getWorkspacePath(): string
  rpc: InvokeRpc
  agentService: TaskIntake
  limits(): AgentLimits
  /** The program ends with the user's own task. */
  isBrief?: boolean
  log(line: string): void
}

export type PeerCoordinator = ReturnType<typeof createPeerCoordinator>

/**
 * The pieces refer to one another in circles, so the later ones are reached through arrows and
 * hoisted functions that look them up only when called. None of these may run while the pieces are
 * still being built: reading `leases` or `server` before its own line throws.
 */
export function createPeerCoordinator(deps: PeerCoordinatorDeps) {
  const { limits, log } = deps
  const listeners = new Set<(event: PeerEvent) => void>()
  // Start and stop share the single key '', so they form one line.
  const inOrder = createKeyedQueue()
  /** There is one while it runs. */
  let discovery: PeerDiscovery | undefined

  const store = createPeerStore(deps.userDataPath, log)
  // Worked out anew at each call, so a change of workspace shows without a restart. The default
  // path stands in for undefined only, not for an empty string.
  const workspaceInfo = (path = deps.getWorkspacePath()) => workspaceInfoFor(projectWorkspacePath(path))
  const isStarted = () => discovery !== undefined
  const host: PeerHost = { store, limits, isStarted, peers, findPeer, emit, log }

  const client = createPeerClient(host, introduce, () => server.port())
  const outbound = createPeerOutbound(host, client, (program, claims) => leases.setPeerClaims(program, claims))
  // An empty path becomes undefined here, so that the default applies and the key is that of the
  // current workspace.
  const leases: PeerLeases = createPeerLeases(host, outbound.exchange, (path) => workspaceInfo(path || undefined).key)
  const sessions = createPeerSessions(host, deps.rpc)
  const rooms = createPeerRooms(host, { ...sessions, ...outbound, workspaceKey: () => workspaceInfo().key })
  // From the two spreads it takes `agentService` out of `deps` and `exchangeAnywhere` out of
  // `outbound`.
  const turns = createAutomaticTurns(host, { ...deps, ...outbound })
  const { trust, onEnvelope } = createPeerInbound(host, {
    sessions,
    turns,
    leases,
    outbound,
    isBrief: deps.isBrief,
  })
  const server: PeerServer = createPeerServer(host, introduce, onEnvelope)

  // A listener that throws is logged and passed over, so the others still get the event and the
  // piece that emitted it carries on.
  function emit(event: PeerEvent) {
    for (const listener of listeners) {
      try {
        listener(event)
      } catch (error) {
        log(`peer event listener failed: ${messageOf(error)}`)
      }
    }
  }

  function introduce(): Introduction {
    return { ...store.identity(), workspace: workspaceInfo(), claims: leases.ownClaimList() }
  }

  // Joins what discovery sees, what sending has taught and who is connected to the server. While
  // stopped, discovery adds nothing, but the other two sources are still asked.
  function peers(): PeerListEntry[] {
    return listPeers([...(discovery?.list() ?? []), ...outbound.learnedList(), ...server.connections()], {
      peerId: store.identity().peerId,
      workspaceKey: workspaceInfo().key,
      claimsOf: leases.claimsOf,
      trustStatus: store.trustStatus,
    })
  }

  function findPeer(reference: string) {
    // Only peers with the status 'allow' are handed on beside the list; one that was denied is not
    // added from the trust entries.
    const allowed = store.trustEntries().filter(({ status }) => status === 'allow')
    return findPeerIn(peers(), allowed, reference)
  }

  /** Empty for a session that is bound to none. */
  function peerNameIn(sessionId: string) {
    const bound = store.peerForSession(sessionId)
    // The first match wins, and listed peers stand before trust entries, so a name in the current
    // list goes before the stored one. If the match has no name, the bound id itself is returned.
    return [...peers(), ...store.trustEntries()].find(({ peerId }) => peerId === bound)?.name || bound
  }

  // The order of the spreads counts: `enabled` comes after the settings and replaces the stored
  // wish with whether peers really run. With the setting on but the server still starting, it says
  // false.
  function status(): PeerStatus {
    const { peerId, name, role } = store.identity()
    return {
      ...store.settings(),
      enabled: isStarted(),
      peerId,
      name,
      role,
      port: server.port(),
      discoveryPort: limits().peerDiscoveryPort,
      workspace: workspaceInfo(),
      trusted: store.trustEntries(),
      pendingTrust: trust.pendingTrustList(),
      peers: peers(),
      claims: leases.allClaims(),
      ...store.bindings(),
      rooms: rooms.roomsList(),
    }
  }

  // Also serves as a restart: the old discovery is stopped before a new one takes its place. The
  // port is read once, here, so the server must have been started first.
  function beginDiscovery() {
    discovery?.stop()
    discovery = createPeerDiscovery(host, introduce, server.port(), (change) =>
      emit({ kind: 'peers-changed', peers: peers(), ...change }),
    )
    discovery.start()
  }

  /** Without a free port it runs all the same, and can still send. */
  async function startNow() {
    // A second start does nothing. What counts as started is `discovery`, which is set only after
    // the server is up; if `server.start` throws, it stays undefined and a later start tries
    // again.
    if (isStarted()) return
    if (!store.settings().enabled) return log('peer disabled by settings')
    await server.start()
    beginDiscovery()
    leases.startPruneTimer()
    // Comes last, so that the status it carries already says enabled.
    emit({ kind: 'started', status: status() })
  }

  // Once the pending turns are forgotten, an answer that one of them still produces finds no entry
  // and is not sent back. 'stopped' is emitted even when nothing was running.
  function stopNow() {
    discovery?.stop()
    discovery = undefined
    leases.stopPruneTimer()
    server.stop()
    turns.forgetTurns()
    trust.clearPending()
    emit({ kind: 'stopped' })
  }

  // One after another: a stop may come while a start still waits for its port.
  const start = () => inOrder('', startNow)
  const stop = () => inOrder('', async () => stopNow())

  /** The server reads the identity at each handshake, so a change costs no held message and no reply of a running turn. */
  function announced<Stored>(stored: Stored) {
    // The caller has already stored the change when this runs, since arguments are evaluated
    // first; the poke therefore announces the new value. When stopped there is nothing to poke.
    discovery?.poke()
    return stored
  }

  // The order matters. The setting is stored first because both `startNow` and the check for
  // welcome turns read it. Running turns are stopped before `stop`, which empties the map they are
  // found in; the other way round they would run on to the end.
  async function setEnabled(enabled: boolean) {
    const settings = store.setSettings({ enabled })
    turns.stopUnwelcomeTurns()
    await (enabled ? start() : stop())
    return settings
  }

  // What was allowed automatically is reset before the turns are checked again, so the check
  // judges each peer by the decision that holds under the new setting.
  function setAutoTrust(autoTrust: boolean) {
    trust.resetAutoAllowed()
    const settings = store.setSettings({ autoTrust })
    turns.stopUnwelcomeTurns()
    return settings
  }

  function setStaticPeers(list: unknown) {
    const stored = store.setStaticPeers(list)
    // A running discovery is replaced by a new one; when stopped, the list is only stored and
    // waits for the next start.
    if (isStarted()) beginDiscovery()
    return stored
  }

  return {
    ...rooms,
    start,
    stop,
    status,
    peers,
    findPeer,
    peerNameIn,
    refresh: () => discovery?.poke(),
    // The listeners are a set: the same function added twice is called once for each event.
    onEvent: (listener: (event: PeerEvent) => void) => void listeners.add(listener),
    settings: store.settings,
    settingsFile: store.settingsFile,
    setName: (name: string) => announced(store.setName(name)),
    setRole: (role: string) => announced(store.setRole(role)),
    setEnabled,
    // Read when a message arrives, so turns that are already pending go on.
    setAutoTurn: (autoTurn: boolean) => store.setSettings({ autoTurn }),
    setAutoTrust,
    setStaticPeers,
    trustPeer: trust.trustPeer,
    untrustPeer: trust.untrustPeer,
    sendToPeer: outbound.sendToPeer,
    sendFromSession: outbound.sendFromSession,
    hopsInSession: turns.hopsInSession,
    openSessionForPeer: sessions.openSessionForPeer,
    linkSession: sessions.linkSession,
    unlinkSession: sessions.unlinkSession,
    claim: leases.claim,
  }
}
