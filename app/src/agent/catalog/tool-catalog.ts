// The one entrance to the tool catalog: everybody takes tool schemas, lists and look-ups from here.

export { mcpAgentTool, mcpCandidate } from '../../services/mcp/schema-slim.ts'
export { isMcpServerToolName } from '../../services/mcp/tool-name.ts'
export {
  ALL_KNOWN_TOOLS,
  ALL_STATIC_TOOLS,
  CHANNEL_RUNTIME_TOOL_NAMES,
  factsOf,
  getToolByName,
  PLAN_RUNTIME_TOOL_NAMES,
  type ToolName,
  toolsByNames,
  toolsOfSection,
} from './groups.ts'
export { isWeakToolCallerModel } from './tool-model-capability.ts'
export { GREP_TOOL } from './tools/code-search-tools.ts'
export { GOAL_START_TOOL } from './tools/goal-tools.ts'
export { MCP_TOOL_SCHEMA_TOOL } from './tools/mcp-tools.ts'
export { SESSION_RECALL_TOOL } from './tools/memory-tools.ts'
