// The address of the gateway's private endpoint. Listeners and clients both take it from here.

import { createHash } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { join, resolve } from 'node:path'
import { restrictAccess } from '../foundation/base/restrict-access.ts'

const SOCKET_FILE = 'gateway.sock'
const GATEWAY_PIPE = 'zolvar-gateway'
const PROBE_TIMEOUT_MS = 300

export type GatewayEndpoint =
  { transport: 'unix' | 'pipe'; path: string } | { transport: 'tcp'; host: string; port: number }

export function resolveLocalGatewayEndpoint({
  userDataPath,
  env = process.env,
  platform = process.platform,
}: {
  userDataPath: string
  env?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}): GatewayEndpoint {
  const port = Number(env['ZOLVIA_GATEWAY_PORT'])
  if (port > 0) return { transport: 'tcp', host: '127.0.0.1', port }
  if (!userDataPath) throw new Error('resolveLocalGatewayEndpoint 需要 userDataPath')
  return platform === 'win32'
    ? { transport: 'pipe', path: pipeOf(userDataPath, GATEWAY_PIPE) }
    : { transport: 'unix', path: unixSocketPath(userDataPath) }
}

/** For logs and status labels. */
export function describeLocalGatewayEndpoint(endpoint: GatewayEndpoint | null | undefined): string {
  if (!endpoint) return '未启动'
  return endpoint.transport === 'tcp' ? webSocketUrlForEndpoint(endpoint) : `${endpoint.transport}:${endpoint.path}`
}

/** What a WebSocket client takes as its `createConnection`; TCP needs none. */
export function createConnectionForEndpoint(
  endpoint: GatewayEndpoint | null | undefined,
  { timeoutMs }: { timeoutMs?: number } = {},
): (() => Socket) | undefined {
  if (!endpoint || endpoint.transport === 'tcp') return undefined
  return () => {
    const socket = connect(endpoint.path)
    if (timeoutMs) socket.setTimeout(timeoutMs)
    return socket
  }
}

/** The host of a private endpoint's URL is never looked up: the connection comes from the factory above. */
export function webSocketUrlForEndpoint(endpoint: GatewayEndpoint | null | undefined): string {
  return endpoint?.transport === 'tcp' ? `ws://${endpoint.host}:${endpoint.port}` : 'ws://zolvar-gateway/'
}

/** A socket file alone does not prove that anyone listens. Where there is none, nobody does. */
export async function isEndpointListening(
  endpoint: GatewayEndpoint | null | undefined,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<boolean> {
  if (endpoint?.transport === 'unix' && !existsSync(endpoint.path)) return false
  const answer = new Promise<boolean>((done) => {
    if (!endpoint) return done(false)
    const socket = endpoint.transport === 'tcp' ? connect(endpoint.port, endpoint.host) : connect(endpoint.path)
    // A process that was busy for as long first hears of the connection that it has meanwhile.
    const timer = setTimeout(() => setImmediate(finish, false), timeoutMs)
    function finish(listening: boolean) {
      clearTimeout(timer)
      socket.destroy()
      done(listening)
    }
    socket.once('connect', () => finish(true))
    socket.on('error', () => finish(false))
  })
  return answer.catch(() => false) // the number is no port
}

/** True when a file was removed. */
export function removeStaleUnixSocket(endpoint: GatewayEndpoint): boolean {
  if (endpoint.transport !== 'unix') return false
  try {
    rmSync(endpoint.path)
    return true
  } catch {
    return false // there was none, or the listener will report what is wrong with it
  }
}

/** The mode of its folder, the data directory, keeps others from replacing it. */
export function restrictSocketFile(endpoint: GatewayEndpoint) {
  if (endpoint.transport === 'unix') restrictAccess(endpoint.path, 0o600)
}

const unixSocketPath = (userDataPath: string) => join(userDataPath, SOCKET_FILE)

/** Pipes belong to the whole machine. One folder, however its letters are cased, always has the same one. */
export function pipeOf(userDataPath: string, name: string): string {
  const key = createHash('sha256').update(resolve(userDataPath).toLowerCase()).digest('hex').slice(0, 16)
  return `\\\\.\\pipe\\${name}-${key}`
}
