// How a server's tool becomes an agent tool name, and how such names are recognised. Nobody else builds or tests them.

/** The limit that model interfaces set on tool names. */
const MCP_TOOL_NAME_MAX = 64
const LONG_FORM_SERVER_MAX = 24

/** The system's own tools that share the prefix; no server registers them. */
export const MCP_BUILTIN_TOOL_NAMES: readonly string[] = Object.freeze(['mcp_tool_schema', 'mcp_manage'])

const sanitizeMcpNamePart = (part: string | null | undefined) => (part ?? '').replace(/[^A-Za-z0-9_-]/g, '_')

/** 32-bit FNV-1a over UTF-16 code units, in base 36. */
export function simpleHash(text: string): string {
  let hash = 2166136261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  return (hash >>> 0).toString(36)
}

export function encodeMcpToolName(serverId: string, toolName: string): string {
  const name = `mcp_${sanitizeMcpNamePart(`${serverId}__${toolName}`)}`
  return name.length <= MCP_TOOL_NAME_MAX ? name : longForm(serverId, toolName)
}

const longForm = (serverId: string, toolName: string) =>
  `mcp_${sanitizeMcpNamePart(serverId).slice(0, LONG_FORM_SERVER_MAX)}_${simpleHash(`${serverId}__${toolName}`)}`

/** By the server's own names. Several that would fall together, as Chinese ones of one length do, get the long form. */
export function encodeMcpToolNames(serverId: string, toolNames: readonly string[]): Map<string, string> {
  const names = new Map(toolNames.map((toolName) => [toolName, encodeMcpToolName(serverId, toolName)]))
  const byName = Map.groupBy(names.keys(), (toolName) => names.get(toolName)!)
  for (const alike of byName.values())
    if (alike.length > 1) for (const toolName of alike) names.set(toolName, longForm(serverId, toolName))
  return names
}

/** What all short-form tool names of a server begin with; '' when no prefix is safe to match by. */
export function mcpToolNamePrefix(serverId: string | null | undefined): string {
  const id = sanitizeMcpNamePart(serverId)
  const prefix = `mcp_${id}__`
  return id && prefix.length <= MCP_TOOL_NAME_MAX ? prefix : ''
}

/** By the short form, which nearly all have. */
export function couldBeToolOf(serverId: string, agentName: string): boolean {
  const prefix = mcpToolNamePrefix(serverId)
  return prefix !== '' && agentName.startsWith(prefix)
}

export function isMcpServerToolName(name: unknown): boolean {
  return typeof name === 'string' && name.startsWith('mcp_') && !MCP_BUILTIN_TOOL_NAMES.includes(name)
}
