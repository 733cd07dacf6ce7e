// The tools that a turn of the window offers the model, in the order in which the model sees them.

import {
  BROWSER_CORE_TOOLS,
  BROWSER_TOOLS,
  isWeakToolCallerModel,
  toolsByNames,
} from '../../../agent/catalog/tool-catalog.ts'
import { BROWSER_ADVANCED_TOOL_NAMES } from '../../../agent/catalog/tools/browser-tools.ts'
import type { ToolDef } from '../../../foundation/llm/tool-def.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import type { HostPermissions } from '../../../gateway/sandbox/host-permissions.ts'
import { bridge } from '../../core/bridge.ts'
import { gwState } from '../../core/gateway.ts'
import { getAgentsMdMode } from '../../knowledge/map-prefs.ts'
import { throwIfAgentAborted } from '../abort.ts'
import { shouldExposeAdvancedBrowserTools } from './browser-task.ts'
import { agentPrepStepDone, agentPrepStepStart } from './checklist.ts'
import { recallMcpTools } from './mcp-tools.ts'

/** A small model gets no tool that acts on a page. */
const WEAK_MODEL_BROWSER_TOOLS = new Set([
  'browser_navigate',
  'browser_snapshot',
  'browser_a11y_snapshot',
  'browser_network',
  'browser_console',
  'browser_frames',
  'browser_timeline',
  'browser_observe',
  'browser_status',
  'browser_close',
])

export interface AgentToolsOptions {
  model?: string
  prepSessionId?: string
  signal?: AbortSignal
}

/** The switches that capture the real world or drive the desktop count only when they are set. */
function flagsOf(permissions: Partial<HostPermissions>) {
  const host = permissions.hostControl ? permissions : undefined
  const desktop = gwState.transport === 'web' ? undefined : host // a server has no view, screen or camera of its own
  return {
    hostControl: Boolean(host),
    exec: Boolean(host?.shellExec),
    fsRead: Boolean(host?.fsRead),
    fsWrite: Boolean(host?.fsWrite),
    webFetch: permissions.webFetch !== false,
    browser: desktop !== undefined && desktop.browserAutomation !== false,
    osControl: desktop?.osControl === true,
    camera: host?.camera === true,
    desktopCamera: desktop?.desktopCamera === true,
  }
}

async function getHostToolFlags() {
  const nothing = { webFetch: false }
  return flagsOf(gwState.authed ? ((await bridge.getPermissions().catch(() => nothing)) ?? {}) : nothing)
}

function browserToolNames(weak: boolean) {
  const names = (weak ? BROWSER_TOOLS : BROWSER_CORE_TOOLS).map((tool) => tool.function.name)
  return weak ? names.filter((name) => WEAK_MODEL_BROWSER_TOOLS.has(name)) : names
}

async function listTools({ model, prepSessionId }: AgentToolsOptions): Promise<ToolDef[]> {
  const weak = isWeakToolCallerModel(model)
  const flags = await getHostToolFlags()
  // These tools run in the page, and a browser's host can't hand it a call.
  const hasPageTools = Boolean(bridge.onAgentMainToolDelegate)
  const { plannerMultiAgentEnabled } = getAgentLimits({ sessionId: prepSessionId })
  const rows: [offered: boolean, names: string[]][] = [
    [flags.hostControl, ['host_open_url']],
    [flags.exec, ['host_print_image', 'host_exec', 'host_proc']],
    [flags.fsRead, ['fs_read_file', 'fs_list_dir', 'grep', 'glob', 'read_symbol', 'lsp']],
    [flags.fsWrite, ['fs_edit', 'fs_write_file']],
    [flags.fsWrite && getAgentsMdMode() !== 'off', ['agents_md_propose']],
    [flags.hostControl, ['skill_create', 'skill_delete', 'skill_update']],
    [flags.webFetch, ['web_fetch', 'web_search']],
    [flags.browser, browserToolNames(weak)],
    [
      flags.browser && !weak && (await shouldExposeAdvancedBrowserTools(prepSessionId)),
      [...BROWSER_ADVANCED_TOOL_NAMES],
    ],
    [flags.osControl && !weak, ['computer']],
    [flags.camera, ['camera_look']],
    [flags.desktopCamera, ['desktop_camera_look', 'desktop_camera_ptz']],
    [Boolean(bridge.petGetSettings), ['pet_set', 'pet_act']],
    [Boolean(bridge.sshConnect), ['ssh']],
    [flags.fsWrite, ['worktree']],
    [true, ['peer_list', 'peer_send', 'peer_claim']],
    [gwState.authed, ['codebase_search', 'memory_recall', 'memory_forget', 'graph']],
    [true, ['plan_create', 'plan_list', 'plan_delete', 'plan_run', 'plan_cancel', 'plan_update', 'plan_set_enabled']],
    [true, ['goal_start', 'goal_check', 'goal_finish', 'goal_update']],
    [hasPageTools, ['agent_clarify']],
    [true, ['mcp_manage']],
    [hasPageTools, ['session_new', 'session_set_workspace']],
    [true, ['subagent']],
    [plannerMultiAgentEnabled === true && Boolean(bridge.agentPlannerRun), ['fan_out']],
    [true, ['subagent_status', 'agent_inspect', 'agent_capability']],
  ]
  return toolsByNames(rows.flatMap(([offered, names]) => (offered ? names : [])))
}

export async function buildAgentTools(userQuery = '', opts: AgentToolsOptions = {}): Promise<ToolDef[]> {
  const { prepSessionId, signal } = opts
  throwIfAgentAborted(signal)
  if (prepSessionId) agentPrepStepStart(prepSessionId, 'tools')
  try {
    const mcpTools = recallMcpTools(userQuery, isWeakToolCallerModel(opts.model))
    return [...(await listTools(opts)), ...(await mcpTools)]
  } finally {
    if (prepSessionId) agentPrepStepDone(prepSessionId, 'tools')
  }
}
