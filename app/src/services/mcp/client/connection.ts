// One connection to one server. The protocol's library is heavy, so this module is loaded when the first is opened.
import { Client, ProtocolError, SSEClientTransport, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { LONGEST_TIMER_MS } from '../../../foundation/base/with-timeout.ts'
import { DEFAULT_AUTH_HEADER, type McpServerConfig } from '../config/server-config.ts'
import { createProcessTransport, type ProcessLaunch } from './process-transport.ts'

export type Endpoint = { launch: ProcessLaunch } | { server: McpServerConfig; token: string }

export interface ServerTool {
  name: string
  description?: string
  inputSchema?: unknown
}

/** A token with a blank brings its own scheme. */
const buildAuthHeaderValue = (header: string, token: string) =>
  header.toLowerCase() === 'authorization' && !token.includes(' ') ? `Bearer ${token}` : token

function createRemoteTransport({ remoteUrl, remoteTransport, authHeaderName }: McpServerConfig, token: string) {
  const url = new URL(trimmed(remoteUrl))
  const header = trimmed(authHeaderName) || DEFAULT_AUTH_HEADER
  const options = token ? { requestInit: { headers: { [header]: buildAuthHeaderValue(header, token) } } } : {}
  return trimmed(remoteTransport) === 'sse'
    ? new SSEClientTransport(url, options)
    : new StreamableHTTPClientTransport(url, options)
}

export type Connection = ReturnType<typeof createConnection>

export function createConnection(endpoint: Endpoint, onClose: () => void) {
  const client = new Client({ name: 'zolvaragent', version: '0.0.1' })
  const transport =
    'launch' in endpoint
      ? createProcessTransport(endpoint.launch)
      : createRemoteTransport(endpoint.server, endpoint.token.trim())
  client.onclose = onClose
  const ownTimeLimit = { timeout: LONGEST_TIMER_MS } // the session keeps the time

  return {
    async open(): Promise<ServerTool[]> {
      await client.connect(transport, ownTimeLimit)
      return (await client.listTools(undefined, ownTimeLimit)).tools
    },
    callTool: (name: string, args: Record<string, unknown>, signal: AbortSignal) =>
      client.callTool({ name, arguments: args }, { ...ownTimeLimit, signal }),
    /** The server has answered, if only with a refusal. */
    isAnswer: (failure: unknown) => failure instanceof ProtocolError,
    /** Both: an event stream that never opened is tried again for ever otherwise. */
    close: async () => void (await Promise.allSettled([client.close(), transport.close()])),
  }
}
