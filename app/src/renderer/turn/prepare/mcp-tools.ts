// The tools of MCP servers that a turn of the window is offered: the few that fit the user's words.
import { MCP_TOOL_SCHEMA_TOOL } from '../../../agent/catalog/tool-catalog.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { ToolDef } from '../../../foundation/llm/tool-def.ts'
import { type McpToolEntry, mcpAgentTool, mcpCandidate } from '../../../services/mcp/schema-slim.ts'
import { bridge } from '../../core/bridge.ts'
import { ctxLimitsFor } from './context-limits.ts'

const CATALOG_TIMEOUT_MS = 8000
const WEAK_MODEL_LIMIT = 5

/** In the order of the catalog, so that the same choice makes the same request. */
async function choose(tools: McpToolEntry[], query: string, limit: number) {
  if (tools.length <= limit) return tools
  const recalled = await bridge
    .recallAgentTools?.({ query, limit, candidates: tools.map(mcpCandidate) })
    .catch(() => null)
  const ids = new Set(recalled?.tools.map(({ id }) => id))
  return ids.size ? tools.filter(({ agentName }) => ids.has(agentName)) : tools.slice(0, limit)
}

/** Never fails: a turn can do without them. */
export async function recallMcpTools(query: string, isWeakModel: boolean): Promise<ToolDef[]> {
  const listing = bridge.getMcpRuntimeTools?.({ catalogOnly: true, skipSlow: true })
  const tools = (await withTimeout(listing, CATALOG_TIMEOUT_MS, { mode: 'null' }))?.tools ?? []
  if (!tools.length) return []
  const { TOOL_RECALL_LIMIT } = ctxLimitsFor()
  const chosen = await choose(
    tools,
    query,
    isWeakModel ? Math.min(WEAK_MODEL_LIMIT, TOOL_RECALL_LIMIT) : TOOL_RECALL_LIMIT,
  )
  return [MCP_TOOL_SCHEMA_TOOL, ...chosen.flatMap((tool) => mcpAgentTool(tool) ?? [])]
}
