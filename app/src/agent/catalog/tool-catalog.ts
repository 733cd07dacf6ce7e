// The one entrance to the tool catalog: everybody takes tool schemas, lists and look-ups from here.

export {
  mcpAgentTool,
  mcpCandidate,
  mcpToolDescription,
  slimMcpInputSchema,
} from '../../services/mcp/schema-slim.ts'
export { isMcpServerToolName, MCP_BUILTIN_TOOL_NAMES } from '../../services/mcp/tool-name.ts'
export {
  MCP_REMOTE_TRANSPORT_KINDS,
  MCP_REMOTE_TRANSPORTS,
  MCP_TRANSPORT_KINDS,
} from '../../services/mcp/vocabulary.ts'
export {
  ALL_KNOWN_TOOLS,
  ALL_STATIC_TOOLS,
  CHANNEL_RUNTIME_TOOL_NAMES,
  CONDITIONAL_TOOLS,
  getToolByName,
  PLAN_RUNTIME_TOOL_NAMES,
  RENDERER_ONLY_TOOLS,
  toolsByNames,
} from './groups.ts'
export { isWeakToolCallerModel } from './tool-model-capability.ts'
export { AGENTS_MD_PROPOSE_TOOL } from './tools/agents-md-tool.ts'
export {
  BROWSER_ADVANCED_TOOL_NAMES,
  BROWSER_ADVANCED_TOOLS,
  BROWSER_CORE_TOOLS,
  BROWSER_TOOLS,
} from './tools/browser-tools.ts'
export { CAMERA_TOOL, DESKTOP_CAMERA_PTZ_TOOL, DESKTOP_CAMERA_TOOL } from './tools/camera-tools.ts'
export {
  CODEBASE_TOOL,
  GLOB_TOOL,
  GRAPH_TOOL,
  GRAPH_TOOLS,
  GREP_TOOL,
  LSP_TOOL,
  READ_SYMBOL_TOOL,
} from './tools/code-search-tools.ts'
export { COMPUTER_TOOL } from './tools/computer-tools.ts'
export { GOAL_START_TOOL, GOAL_TOOLS, GOAL_UPDATE_TOOL } from './tools/goal-tools.ts'
export { HOST_TOOLS } from './tools/host-tools.ts'
export { MCP_MANAGE_TOOL, MCP_TOOL_SCHEMA_TOOL } from './tools/mcp-tools.ts'
export { MEMORY_TOOLS } from './tools/memory-tools.ts'
export { PEER_TOOLS } from './tools/peer-tools.ts'
export { PET_ACT_TOOL, PET_SET_TOOL, PET_TOOL_NAMES, PET_TOOLS } from './tools/pet-tools.ts'
export { PLAN_TOOLS } from './tools/plan-tools.ts'
export { AGENT_CAPABILITY_TOOL, AGENT_INSPECT_TOOL } from './tools/self-tools.ts'
export { CLARIFY_TOOL, FAN_OUT_TOOL, SESSION_TOOL, SESSION_WORKSPACE_TOOL } from './tools/session-tools.ts'
export { SKILL_CREATE_TOOL, SKILL_DELETE_TOOL, SKILL_UPDATE_TOOL } from './tools/skill-tools.ts'
export { SSH_TOOL } from './tools/ssh-tool.ts'
export { SUBAGENT_STATUS_TOOL, SUBAGENT_TOOL } from './tools/subagent-tools.ts'
export { WEB_TOOLS } from './tools/web-tools.ts'
export { WORKTREE_TOOL } from './tools/worktree-tool.ts'
