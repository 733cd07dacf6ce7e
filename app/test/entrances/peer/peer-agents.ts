// Agents in this process that reach each other over loopback. Their turns are the test's to end, and they broadcast nothing.
import { Socket } from 'node:dgram'
import { on, once } from 'node:events'
import { onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { ToolName } from '../../../src/agent/catalog/tool-catalog.ts'
import { createPeerHandlers } from '../../../src/agent/main-tools/peer-tools.ts'
import type { AgentServiceTask } from '../../../src/agent/turn/agent-service-task.ts'
import { AgentService } from '../../../src/entrances/agent-service.ts'
import { createPeerCoordinator } from '../../../src/entrances/peer/coordinator.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits } from '../../../src/foundation/settings/agent-limits-schema.ts'
import type { PeerEvent } from '../../../src/services/peer/events.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { freePort } from '../../fixtures/network/listen.ts'

/**
 * startNetwork resolves to a function that itself returns a promise, so the type is unwrapped
 * twice to reach the agent.
 */
export type Agent = Awaited<ReturnType<Awaited<ReturnType<typeof startNetwork>>>>

/** Its agents share one ledger, in which each has sessions of its own. */
export async function startNetwork() {
  // The stub holds for every datagram socket in this process and must be in place before an agent
  // starts. WebSockets run over TCP and are not touched by it.
  vi.spyOn(Socket.prototype, 'send').mockReturnValue()
  const { gateway } = await startCoreGateway()

  return async function startAgent(
    name: string,
    changedLimits: Partial<AgentLimits> = {},
    userDataPath: string = tempDir(),
    isBrief = false,
  ) {
    // All agents share the loopback address, so each needs a port of its own. The changed limits
    // come last and can override even that port.
    const limits = { ...AGENT_LIMITS_DEFAULTS, peerDiscoveryPort: 0, peerPortBase: await freePort(), ...changedLimits }
    const service = new AgentService({ gateway, userDataPath })
    const tasks: AgentServiceTask[] = []
    const events: PeerEvent[] = []
    // The executor only collects the tasks. A turn therefore stays open until the test ends it
    // through `tasks`.
    service.setExecutor((task) => tasks.push(task))
    const peer = createPeerCoordinator({
      userDataPath,
      getWorkspacePath: () => '',
      rpc: gateway.invokeRpc,
      agentService: service,
      // The coordinator gets the same object that the agent exposes as `limits`, so a test can
      // change a limit while the agent runs.
      limits: () => limits,
      isBrief,
      log() {},
    })
    // Listening begins before the start, so that events of the start itself are recorded too.
    peer.onEvent((event) => events.push(event))
    peer.setName(name)
    await peer.start()
    onTestFinished(peer.stop)
    const { peerId, port } = peer.status()
    const tools = createPeerHandlers({ peerCoordinator: peer })

    return {
      ...peer,
      userDataPath,
      peerId,
      address: { host: '127.0.0.1', port },
      limits,
      service,
      tasks,
      rpc: gateway.invokeRpc,
      // Calls the handler directly, with no model in between. Without a session id the call
      // belongs to no session.
      tool: (name: ToolName, args: Record<string, unknown>, sessionId = '') => tools[name]!(args, { sessionId }),
      seen: <Kind extends PeerEvent['kind']>(kind: Kind) =>
        events.filter((event): event is PeerEvent & { kind: Kind } => event.kind === kind),
      // Reads only the sessions linked to a peer, and gives their contents in one flat list,
      // session after session.
      async stored() {
        const sessionIds = Object.keys(peer.status().links)
        const reads = sessionIds.map((sessionId) => gateway.invokeRpc('memory.messages_recent', { sessionId }))
        return (await Promise.all(reads)).flat().map(({ content }) => content)
      },
    }
  }
}

/** Each has allowed the others, and has met them. */
export async function acquaint(...agents: Agent[]) {
  for (const agent of agents) {
    const others = agents.filter((other) => other !== agent)
    agent.setStaticPeers(others.map(({ address }) => address))
    for (const { peerId } of others) await agent.trustPeer(peerId, 'allow')
  }
  // This is a loop of its own because everybody must have allowed everybody before the first claim
  // goes out. The key is held by nobody, so the release changes no lease.
  for (const agent of agents) await agent.claim({ action: 'release', key: 'nothing' })
}

/** A letter of an agent that speaks only the plain protocol, under any id. Answers the acknowledgement. */
export async function sendPlainly(peerId: string, { host, port }: Agent['address'], envelope: object) {
  const link = new WebSocket(`ws://${host}:${port}/peer`)
  // The iterator is made before the connection opens and queues what arrives, so no answer is lost
  // between two calls of `ask`. Each frame is taken to be answered by exactly the next message.
  const answers = on(link, 'message')
  const ask = async (frame: object) => {
    link.send(JSON.stringify(frame))
    return JSON.parse(String((await answers.next()).value?.[0]))
  }
  await once(link, 'open')
  const greeting = await ask({ t: 'hello', v: 1, peerId, name: peerId, role: '', claims: [], port: 0 })
  // The caller's fields come last and replace whole values: a `to` with a session id takes the
  // place of the empty one, and a `type` of "reply" that of "message".
  const env = { type: 'message', hops: 0, from: { peerId, sessionId: '' }, to: { sessionId: '' }, ...envelope }
  // If the greeting is refused, no letter is sent and the refusal itself is returned.
  const answer = greeting.t === 'hello_ok' ? await ask({ t: 'msg', env }) : greeting
  link.close()
  return answer
}
