// Which tools a run without a chat window is offered, and what planner workers and sub-agents keep of a list.

import type { CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import type { ToolDef } from '../../foundation/llm/tool-def.ts'
import type { McpToolEntry } from '../../services/mcp/schema-slim.ts'
import { couldBeToolOf } from '../../services/mcp/tool-name.ts'
import {
  factsOf,
  isMcpServerToolName,
  mcpAgentTool,
  PLAN_RUNTIME_TOOL_NAMES,
  type ToolName,
  toolsByNames,
  toolsOfSection,
} from './tool-catalog.ts'

/** Read-only research. Never `subagent`: this is the sub-agent's own set, and sub-agents must not multiply. */
export const EXPLORE_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>([
  'fs_read_file',
  'fs_list_dir',
  'grep',
  'glob',
  'read_symbol',
  'lsp',
  'web_fetch',
  'web_search',
  'memory_recall',
  'browser_snapshot',
  'browser_observe',
  'browser_wait_for',
  'browser_status',
  'browser_a11y_snapshot',
  'browser_network',
  'browser_console',
  'browser_frames',
  'browser_timeline',
  'browser_expect',
])

const SHELL_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>([
  'host_exec',
  'host_proc',
  'fs_read_file',
  'fs_list_dir',
  'grep',
  'glob',
  'read_symbol',
  'lsp',
])

/** Tools that no worker gets: they change how the workspace itself can be changed, or start sub-agents. */
export const COORDINATOR_ONLY_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>([
  'subagent',
  'subagent_status',
  'worktree',
  'plan_create',
  'plan_delete',
  'plan_run',
  'plan_cancel',
  'mcp_manage',
  'skill_create',
  'skill_delete',
  'ssh',
  'agents_md_propose',
  'session_new',
  'session_set_workspace',
  'agent_clarify',
])

/** Servers that refuse writes by themselves; a promise in a prompt is not enough to be listed here. */
const READONLY_MCP_SERVER_IDS: readonly string[] = Object.freeze(['mcp-postgres'])

export function isReadOnlyMcpToolName(name: unknown): boolean {
  return isMcpServerToolName(name) && READONLY_MCP_SERVER_IDS.some((id) => couldBeToolOf(id, String(name)))
}

/** Then a mail may have been sent, and the same call once more would send another. */
export const mayHaveActed = (name: string): boolean =>
  isMcpServerToolName(name) ? !isReadOnlyMcpToolName(name) : factsOf(name).changes !== 'nothing'

type ToolList<Tool> = readonly Tool[] | null | undefined

function keepTools<Tool extends CoreToolSchema>(tools: ToolList<Tool>, keep: (name: string) => boolean): Tool[] {
  return (tools ?? []).filter((tool) => Boolean(tool?.function?.name) && keep(tool.function.name))
}

export function buildExploreTools<Tool extends CoreToolSchema>(tools: ToolList<Tool>): Tool[] {
  return keepTools(tools, (name) => EXPLORE_TOOL_NAMES.has(name) || isReadOnlyMcpToolName(name))
}

export function buildShellTools<Tool extends CoreToolSchema>(tools: ToolList<Tool>): Tool[] {
  return keepTools(tools, (name) => SHELL_TOOL_NAMES.has(name) || isReadOnlyMcpToolName(name))
}

export function buildBuildTools<Tool extends CoreToolSchema>(tools: ToolList<Tool>): Tool[] {
  return keepTools(tools, (name) => !COORDINATOR_ONLY_TOOL_NAMES.has(name))
}

/** The part of the MCP runtime that lists the tools of its servers. */
export interface McpToolLister {
  listAgentTools(options: { catalogOnly: true; skipSlow: true }): Promise<{ tools: readonly McpToolEntry[] }>
}

/**
 * A new tool list for a turn in the main process. An explicit list is complete as it is: it also says what the turn
 * may call, and MCP names are not known when it is written.
 */
export async function buildMainAgentTools(
  mcpRuntime: McpToolLister,
  names?: readonly unknown[] | null,
): Promise<ToolDef[]> {
  if (Array.isArray(names)) {
    return toolsByNames(names.filter((name): name is string => typeof name === 'string' && name.trim() !== ''))
  }
  const tools = [...toolsByNames(PLAN_RUNTIME_TOOL_NAMES), ...toolsOfSection('peers')]
  try {
    const listed = await mcpRuntime.listAgentTools({ catalogOnly: true, skipSlow: true })
    return [...tools, ...listed.tools.flatMap((entry) => mcpAgentTool(entry) ?? [])]
  } catch {
    return tools // the turn can be finished without MCP tools
  }
}
