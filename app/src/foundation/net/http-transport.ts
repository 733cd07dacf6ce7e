// The way to an address for a request of `node:http`: open connections, and the user's proxy where there is one for it.
import type { Agent } from 'node:http'
import { networkInterfaces } from 'node:os'
import { isSecure, proxyFor } from './proxy.ts'

// Rounds of a run follow each other closely: an open connection saves its set-up.
const IDLE_CONNECTION_MS = 50_000

export type Transport = Awaited<ReturnType<typeof transportFor>>

let agents: Record<string, Agent> = {}
let network = ''

function currentNetwork() {
  try {
    return JSON.stringify(networkInterfaces())
  } catch {
    return network // a hardened service may not ask
  }
}

/** Connections that were kept from another network are dead, and would not say so. Those in use go on. */
function dropDeadConnections() {
  const current = currentNetwork()
  if (current === network) return
  network = current
  for (const agent of Object.values(agents)) {
    agent.maxFreeSockets = 0
    for (const socket of Object.values(agent.freeSockets).flat()) socket?.destroy()
  }
  agents = {}
}

/** An import would load every member of both modules, a whole second HTTP client among them, and double the core's start. */
export async function transportFor(url: URL) {
  const proxy = await proxyFor(url)
  const secure = isSecure(url)
  const client = secure ? process.getBuiltinModule('node:https') : process.getBuiltinModule('node:http')
  dropDeadConnections()
  const agent = (agents[`${secure} ${proxy}`] ??= new client.Agent({
    keepAlive: true,
    timeout: IDLE_CONNECTION_MS,
    ...(proxy && { proxyEnv: { [secure ? 'https_proxy' : 'http_proxy']: proxy } }),
  }))
  return { open: client.request, agent, proxy }
}
