// The host's methods for MCP. A page in a browser has none of them, and each use then fails with a word on why.
import type { MCP_CHANNELS } from '../../../bridge/channels/mcp.ts'
import { bridge } from '../../core/bridge.ts'
import { t } from '../../ui/i18n.ts'

export function mcpHost<Name extends keyof typeof MCP_CHANNELS>(name: Name) {
  const method = bridge[name]
  if (!method) throw new Error(t('mcp_not_offered'))
  return method
}
