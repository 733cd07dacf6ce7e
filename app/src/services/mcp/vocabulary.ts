// The words of MCP management: its actions and the ways a server is reached. The pages load it too.
import { trimmed } from '../../foundation/base/unknown-value.ts'

export const MCP_MANAGE_ACTIONS: readonly string[] = Object.freeze([
  'list',
  'add',
  'update',
  'enable',
  'remove',
  'restore',
  'request_credential',
  'check_update',
  'install_package',
  'upgrade_package',
  'repair_env',
])

/** The protocols under which a remote server is stored. */
export const MCP_REMOTE_TRANSPORT_KINDS: readonly string[] = Object.freeze(['streamable-http', 'sse'])

/** What the model may give as `transport`. */
export const MCP_TRANSPORT_KINDS: readonly string[] = Object.freeze(['stdio', ...MCP_REMOTE_TRANSPORT_KINDS])

/** Every word that means a remote server; the first two are older aliases, understood and never stored. */
export const MCP_REMOTE_TRANSPORTS: readonly string[] = Object.freeze(['remote', 'http', ...MCP_REMOTE_TRANSPORT_KINDS])

export function normalizeRemoteTransport(value: unknown): string {
  return trimmed(value).toLowerCase() === 'sse' ? 'sse' : 'streamable-http'
}

/** Without a transport, a server is remote exactly when it has a URL. */
export function isRemoteTransport(transport: unknown, url: unknown): boolean {
  const word = trimmed(transport)
  return word ? MCP_REMOTE_TRANSPORTS.includes(word) : trimmed(url) !== ''
}
