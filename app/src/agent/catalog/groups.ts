// The order of all tools, the index by name, and what is looked up or derived there.

import type { ToolDef } from '../../foundation/llm/tool-def.ts'
import type { Tool, ToolFacts, ToolSection } from './tool-facts.ts'
import { AGENTS_MD_PROPOSE_TOOL } from './tools/agents-md-tool.ts'
import { BROWSER_TOOL_FORMS, BROWSER_TOOLS } from './tools/browser-tools.ts'
import { CAMERA_TOOL, DESKTOP_CAMERA_PTZ_TOOL, DESKTOP_CAMERA_TOOL } from './tools/camera-tools.ts'
import {
  CODEBASE_TOOL,
  GLOB_TOOL,
  GRAPH_TOOL,
  GREP_TOOL,
  LSP_TOOL,
  READ_SYMBOL_TOOL,
} from './tools/code-search-tools.ts'
import { COMPUTER_TOOL } from './tools/computer-tools.ts'
import { GOAL_START_TOOL, GOAL_TOOLS, GOAL_UPDATE_TOOL } from './tools/goal-tools.ts'
import { HOST_TOOLS } from './tools/host-tools.ts'
import { MCP_MANAGE_TOOL, MCP_TOOL_SCHEMA_TOOL } from './tools/mcp-tools.ts'
import { MEMORY_TOOLS, SESSION_RECALL_TOOL } from './tools/memory-tools.ts'
import { PEER_TOOLS } from './tools/peer-tools.ts'
import { PET_TOOLS } from './tools/pet-tools.ts'
import { PLAN_TOOLS } from './tools/plan-tools.ts'
import { AGENT_CAPABILITY_TOOL, AGENT_INSPECT_TOOL } from './tools/self-tools.ts'
import { CLARIFY_TOOL, FAN_OUT_TOOL, SESSION_TOOL, SESSION_WORKSPACE_TOOL } from './tools/session-tools.ts'
import { SKILL_CREATE_TOOL, SKILL_DELETE_TOOL, SKILL_UPDATE_TOOL } from './tools/skill-tools.ts'
import { SSH_TOOL } from './tools/ssh-tool.ts'
import { SUBAGENT_STATUS_TOOL, SUBAGENT_TOOL } from './tools/subagent-tools.ts'
import { WEB_TOOLS } from './tools/web-tools.ts'
import { WORKTREE_TOOL } from './tools/worktree-tool.ts'

/** A turn offers the tools of a section in this order: a change of it changes the agent's behaviour. */
export const ALL_STATIC_TOOLS = [
  ...HOST_TOOLS,
  ...WEB_TOOLS,
  ...BROWSER_TOOLS,
  CODEBASE_TOOL,
  GREP_TOOL,
  GLOB_TOOL,
  READ_SYMBOL_TOOL,
  LSP_TOOL,
  GRAPH_TOOL,
  AGENTS_MD_PROPOSE_TOOL,
  SKILL_CREATE_TOOL,
  SKILL_DELETE_TOOL,
  SKILL_UPDATE_TOOL,
  ...MEMORY_TOOLS,
  SESSION_RECALL_TOOL,
  ...PLAN_TOOLS,
  MCP_TOOL_SCHEMA_TOOL,
  MCP_MANAGE_TOOL,
  CLARIFY_TOOL,
  SESSION_TOOL,
  SESSION_WORKSPACE_TOOL,
  FAN_OUT_TOOL,
  SUBAGENT_TOOL,
  SUBAGENT_STATUS_TOOL,
  COMPUTER_TOOL,
  CAMERA_TOOL,
  DESKTOP_CAMERA_TOOL,
  DESKTOP_CAMERA_PTZ_TOOL,
  SSH_TOOL,
  WORKTREE_TOOL,
  ...PEER_TOOLS,
  // Last, since they are for what the other tools leave unexplained.
  AGENT_INSPECT_TOOL,
  AGENT_CAPABILITY_TOOL,
]

/** Offered only where their condition holds, yet found by name and validated like the others. */
export const CONDITIONAL_TOOLS = [GOAL_START_TOOL, GOAL_UPDATE_TOOL, ...GOAL_TOOLS, ...PET_TOOLS]

export const ALL_KNOWN_TOOLS = [...ALL_STATIC_TOOLS, ...CONDITIONAL_TOOLS]

export type ToolName = (typeof ALL_KNOWN_TOOLS)[number]['function']['name']

const BY_NAME: ReadonlyMap<string, Tool> = new Map(ALL_KNOWN_TOOLS.map((tool) => [tool.function.name, tool]))

/** The static tools of every turn that runs without a window. */
export const PLAN_RUNTIME_TOOL_NAMES: readonly string[] = ALL_STATIC_TOOLS.filter(
  ({ facts }) => facts.withoutWindow,
).map((tool) => tool.function.name)

/** What a chat channel's turns add; there the main process carries the tool out. */
export const CHANNEL_RUNTIME_TOOL_NAMES: readonly ToolName[] = ['session_set_workspace']

/** Of tools without a record, such as those of MCP servers, nothing is known: they count as reading. */
export const factsOf = (name: string): ToolFacts =>
  getToolByName(BROWSER_TOOL_FORMS.get(name) ?? name)?.facts ?? { changes: 'nothing' }

export const toolsOfSection = (section: ToolSection): ToolDef[] =>
  ALL_KNOWN_TOOLS.filter(({ facts }) => facts.offered === section)

export function getToolByName(name: string | null | undefined): Tool | null {
  return BY_NAME.get(name ?? '') ?? null
}

export function toolsByNames(names: readonly string[] | null | undefined): ToolDef[] {
  return (names ?? []).flatMap((name) => getToolByName(name) ?? [])
}
