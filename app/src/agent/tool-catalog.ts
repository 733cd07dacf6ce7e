// The one entrance to the tool catalog: everybody takes tool schemas, lists and look-ups from here.

export {
  compactMcpToolDef,
  mcpAgentTool,
  mcpCandidate,
  mcpToolDescription,
  slimMcpInputSchema,
} from '../mcp/schema-slim.ts'
export { isMcpServerToolName, MCP_BUILTIN_TOOL_NAMES } from '../mcp/tool-name.ts'
export { MCP_REMOTE_TRANSPORT_KINDS, MCP_REMOTE_TRANSPORTS, MCP_TRANSPORT_KINDS } from '../mcp/vocabulary.ts'
export { AGENTS_MD_PROPOSE_TOOL } from './catalog/agents-md-tool.ts'
export {
  BROWSER_ADVANCED_TOOL_NAMES,
  BROWSER_ADVANCED_TOOLS,
  BROWSER_CORE_TOOLS,
  BROWSER_TOOLS,
} from './catalog/browser-tools.ts'
export { CAMERA_TOOL, DESKTOP_CAMERA_PTZ_TOOL, DESKTOP_CAMERA_TOOL } from './catalog/camera-tools.ts'
export {
  CODEBASE_TOOL,
  GLOB_TOOL,
  GRAPH_TOOL,
  GRAPH_TOOLS,
  GREP_TOOL,
  LSP_TOOL,
  READ_SYMBOL_TOOL,
} from './catalog/code-search-tools.ts'
export { COMPUTER_TOOL } from './catalog/computer-tools.ts'
export { GOAL_START_TOOL, GOAL_TOOLS, GOAL_UPDATE_TOOL } from './catalog/goal-tools.ts'
export {
  ALL_KNOWN_TOOLS,
  ALL_STATIC_TOOLS,
  CHANNEL_RUNTIME_TOOL_NAMES,
  CONDITIONAL_TOOLS,
  getToolByName,
  PLAN_RUNTIME_TOOL_NAMES,
  RENDERER_ONLY_TOOLS,
  toolsByNames,
} from './catalog/groups.ts'
export { HOST_TOOLS } from './catalog/host-tools.ts'
export { MCP_MANAGE_TOOL, MCP_TOOL_SCHEMA_TOOL } from './catalog/mcp-tools.ts'
export { MEMORY_TOOLS } from './catalog/memory-tools.ts'
export type { JsonSchema, ToolDef } from './catalog/params.ts'
export { PEER_TOOLS } from './catalog/peer-tools.ts'
export { PET_ACT_TOOL, PET_SET_TOOL, PET_TOOL_NAMES, PET_TOOLS } from './catalog/pet-tools.ts'
export { PLAN_TOOLS } from './catalog/plan-tools.ts'
export { AGENT_CAPABILITY_TOOL, AGENT_INSPECT_TOOL } from './catalog/self-tools.ts'
export { CLARIFY_TOOL, FAN_OUT_TOOL, SESSION_TOOL, SESSION_WORKSPACE_TOOL } from './catalog/session-tools.ts'
export { SKILL_CREATE_TOOL, SKILL_DELETE_TOOL, SKILL_UPDATE_TOOL } from './catalog/skill-tools.ts'
export { SSH_TOOL } from './catalog/ssh-tool.ts'
export { SUBAGENT_STATUS_TOOL, SUBAGENT_TOOL } from './catalog/subagent-tools.ts'
export { WEB_TOOLS } from './catalog/web-tools.ts'
export { WORKTREE_TOOL } from './catalog/worktree-tool.ts'
export { isWeakToolCallerModel } from './tool-model-capability.ts'
