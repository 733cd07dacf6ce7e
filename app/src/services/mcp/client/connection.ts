// One connection to one server. The protocol's library is heavy, so this module is loaded when the first is opened.
import {
  Client,
  SdkHttpError,
  SSEClientTransport,
  SseError,
  type StandardSchemaV1,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client'
import {
  codeOf,
  fieldsOf,
  isRecord,
  listOf,
  textOf,
  trimmed,
  trimmedString,
} from '../../../foundation/base/unknown-value.ts'
import { LONGEST_TIMER_MS } from '../../../foundation/base/with-timeout.ts'
import { DEFAULT_AUTH_HEADER, type McpServerConfig } from '../config/server-config.ts'
import { boundedFetch, boundedFetchFromHost } from './bounded-fetch.ts'
import type { McpAnswer } from './call-result.ts'
import { createProcessTransport, type ProcessLaunch } from './process-transport.ts'

const TOOL_PAGES_MAX = 64

export type Endpoint = { launch: ProcessLaunch } | { server: McpServerConfig; token: string }

export interface ServerTool {
  name: string
  description?: string
  inputSchema?: unknown
}

export interface ConnectionEvents {
  onClose(): void
  /** The server has other tools than it had. */
  onToolsChanged(): void
}

/** Takes what a server sends as it is: for one flaw in one tool, the library's own schemas refuse all of them. */
const ANYTHING: StandardSchemaV1<unknown, Record<string, unknown>> = {
  '~standard': { version: 1, vendor: 'zolvaragent', validate: (value) => ({ value: fieldsOf(value) }) },
}

const isServerTool = (tool: unknown): tool is ServerTool => isRecord(tool) && trimmedString(tool.name) !== ''

/** A token with a blank brings its own scheme. */
const buildAuthHeaderValue = (header: string, token: string) =>
  header.toLowerCase() === 'authorization' && !token.includes(' ') ? `Bearer ${token}` : token

function createRemoteTransport({ remoteUrl, remoteTransport, authHeaderName }: McpServerConfig, token: string) {
  const url = new URL(trimmed(remoteUrl))
  const header = trimmed(authHeaderName) || DEFAULT_AUTH_HEADER
  const options = {
    fetch: token && header.toLowerCase() !== 'authorization' ? boundedFetchFromHost : boundedFetch,
    ...(token && { requestInit: { headers: { [header]: buildAuthHeaderValue(header, token) } } }),
  }
  return trimmed(remoteTransport) === 'sse'
    ? new SSEClientTransport(url, options)
    : new StreamableHTTPClientTransport(url, options)
}

/** The library leaves the status out, and many a server says nothing beside it. */
function nameStatus(failure: unknown): never {
  if (failure instanceof SdkHttpError && failure.status) failure.message = `HTTP ${failure.status}：${failure.message}`
  throw failure
}

export type Connection = ReturnType<typeof createConnection>

export function createConnection(endpoint: Endpoint, { onClose, onToolsChanged }: ConnectionEvents) {
  const client = new Client(
    { name: 'zolvaragent', version: '0.0.1' },
    { listChanged: { tools: { autoRefresh: false, onChanged: onToolsChanged } } },
  )
  const transport =
    'launch' in endpoint
      ? createProcessTransport(endpoint.launch)
      : createRemoteTransport(endpoint.server, endpoint.token.trim())
  client.onclose = onClose
  client.onerror = (error) => {
    // The answers come over this one stream, and a new one is a new session.
    if (error instanceof SseError) void close()
  }
  const ownTimeLimit = { timeout: LONGEST_TIMER_MS } // the session keeps the time

  /** Both: an event stream that never opened is tried again for ever otherwise. */
  const close = async () => void (await Promise.allSettled([client.close(), transport.close()]))

  async function listTools(): Promise<ServerTool[]> {
    const tools: unknown[] = []
    let cursor = ''
    for (let page = 0; client.getServerCapabilities()?.tools && page < TOOL_PAGES_MAX; page++) {
      const request = { method: 'tools/list' as const, ...(cursor && { params: { cursor } }) }
      const answer = await client.request(request, ANYTHING, ownTimeLimit)
      tools.push(...listOf(answer.tools))
      cursor = textOf(answer.nextCursor)
      if (!cursor) break
    }
    return tools.filter(isServerTool)
  }

  return {
    async open(): Promise<ServerTool[]> {
      await client.connect(transport, ownTimeLimit).catch(nameStatus)
      return listTools().catch(nameStatus)
    },
    listTools,
    callTool: (name: string, args: Record<string, unknown>, signal: AbortSignal): Promise<McpAnswer> =>
      client
        .request({ method: 'tools/call', params: { name, arguments: args } }, ANYTHING, { ...ownTimeLimit, signal })
        .catch(nameStatus),
    /** The server has restarted since, or is away. It has not begun with the call, which may be made again. */
    hasForgottenUs: (failure: unknown) =>
      failure instanceof SdkHttpError
        ? failure.status === 404 || (failure.status === 400 && /session/i.test(failure.message))
        : codeOf(fieldsOf(failure).cause) === 'ECONNREFUSED',
    close,
  }
}
