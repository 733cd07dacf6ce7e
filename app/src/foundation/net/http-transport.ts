// The way to an address for a request of `node:http`: open connections, and the user's proxy where there is one for it.
import type { Agent } from 'node:http'
import { isSecure, proxyFor } from './proxy.ts'

// Rounds of a run follow each other closely: an open connection saves its set-up.
const IDLE_CONNECTION_MS = 50_000

export type Transport = Awaited<ReturnType<typeof transportFor>>

const agents: Record<string, Agent> = {}

/** An import would load every member of both modules, a whole second HTTP client among them, and double the core's start. */
export async function transportFor(url: URL) {
  const proxy = await proxyFor(url)
  const secure = isSecure(url)
  const client = secure ? process.getBuiltinModule('node:https') : process.getBuiltinModule('node:http')
  const agent = (agents[`${secure} ${proxy}`] ??= new client.Agent({
    keepAlive: true,
    timeout: IDLE_CONNECTION_MS,
    ...(proxy && { proxyEnv: { [secure ? 'https_proxy' : 'http_proxy']: proxy } }),
  }))
  return { open: client.request, agent, proxy }
}
