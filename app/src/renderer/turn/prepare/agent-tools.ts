// The tools that a turn of the window offers the model.

import { isWeakToolCallerModel, type ToolName, toolsOfSection } from '../../../agent/catalog/tool-catalog.ts'
import type { ToolSection } from '../../../agent/catalog/tool-facts.ts'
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
const WEAK_MODEL_BROWSER_TOOLS: ReadonlySet<string> = new Set<ToolName>([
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
  /**
   * Left out, no checklist step is reported, and the question about advanced browser tools falls
   * back to the session on screen.
   */
  prepSessionId?: string
  /**
   * Looked at once, before any work begins. An abort that comes during the listing does not cut it
   * short here.
   */
  signal?: AbortSignal
  /** No plan can take the turn over. */
  staysInLoop?: boolean
}

/** The switches that capture the real world or drive the desktop count only when they are set. */
function flagsOf(permissions: Partial<HostPermissions>) {
  // Without `hostControl` each flag drawn from `host` is false, whatever the single permissions
  // say. Only `webFetch` is read past this gate.
  const host = permissions.hostControl ? permissions : undefined
  const desktop = gwState.transport === 'web' ? undefined : host // a server has no view, screen or camera of its own
  // `webFetch` and `browser` stay on until they are set to false, while the rest need a value that
  // is set. So `{}` gives web fetching alone, and `{ hostControl: true }` on the desktop adds
  // `hostControl` and `browser`, but no commands, files or cameras.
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

/**
 * Without a login, or when the request for permissions fails, even web fetching is off, so no flag
 * is on. An answer of null is treated differently: it becomes `{}`, which leaves web fetching on.
 */
async function getHostToolFlags() {
  const nothing = { webFetch: false }
  return flagsOf(gwState.authed ? ((await bridge.getPermissions().catch(() => nothing)) ?? {}) : nothing)
}

/**
 * Works section by section: a table says which sections are on, and the catalog supplies the tools
 * of each. Permissions are asked for on each call, so a change to them counts from the next
 * listing on.
 */
async function listTools({ model, prepSessionId, staysInLoop }: AgentToolsOptions): Promise<ToolDef[]> {
  const weak = isWeakToolCallerModel(model)
  const flags = await getHostToolFlags()
  // These tools run in the page, and a browser's host can't hand it a call.
  const hasPageTools = Boolean(bridge.onAgentMainToolDelegate)
  // Limits are read for the session being prepared, which need not be the one on screen.
  const { plannerMultiAgentEnabled } = getAgentLimits({ sessionId: prepSessionId })
  // In the order in which the model sees them.
  const isOffered: Record<ToolSection, boolean> = {
    links: flags.hostControl,
    commands: flags.exec,
    reading: flags.fsRead,
    writing: flags.fsWrite,
    projectMap: flags.fsWrite && getAgentsMdMode() !== 'off',
    skills: flags.hostControl,
    web: flags.webFetch,
    browser: flags.browser,
    browserAdvanced: flags.browser && !weak && (await shouldExposeAdvancedBrowserTools(prepSessionId)),
    computer: flags.osControl && !weak,
    camera: flags.camera,
    desktopCamera: flags.desktopCamera,
    pet: Boolean(bridge.petGetSettings),
    ssh: Boolean(bridge.sshConnect),
    worktrees: flags.fsWrite,
    peers: true,
    codeSearch: gwState.authed,
    memory: gwState.authed,
    graph: gwState.authed,
    plans: true,
    goals: true,
    goalUpdate: true,
    questions: hasPageTools,
    mcp: true,
    sessions: hasPageTools,
    subagents: true,
    fanOut: !staysInLoop && plannerMultiAgentEnabled === true && Boolean(bridge.agentPlannerRun),
    self: true,
  }
  // String keys keep the order in which they were written, so moving a line of the table moves its
  // tools in the request. The `Record` type demands a line for each section, so a new one cannot
  // be forgotten without a type error.
  const sections = (Object.keys(isOffered) as ToolSection[]).filter((section) => isOffered[section])
  const tools = sections.flatMap(toolsOfSection)
  // The allowlist judges only names that begin with `browser_`. With a weak model
  // `browser_snapshot` stays, a `browser_` tool outside the list goes, and a file tool passes
  // unchecked. The computer and advanced browser sections were already left out above.
  return weak
    ? tools.filter(({ function: { name } }) => !name.startsWith('browser_') || WEAK_MODEL_BROWSER_TOOLS.has(name))
    : tools
}

/**
 * Puts the window's own tools first and the recalled MCP tools after them. An aborted turn throws
 * before the checklist step is opened, so no step is left active by it.
 */
export async function buildAgentTools(userQuery = '', opts: AgentToolsOptions = {}): Promise<ToolDef[]> {
  const { prepSessionId, signal } = opts
  throwIfAgentAborted(signal)
  if (prepSessionId) agentPrepStepStart(prepSessionId, 'tools')
  try {
    // Not awaited yet, so that the recall overlaps with the listing. The order of the result does
    // not depend on which of the two ends first.
    const mcpTools = recallMcpTools(userQuery, isWeakToolCallerModel(opts.model))
    return [...(await listTools(opts)), ...(await mcpTools)]
  } finally {
    // Also runs when the listing or the recall throws. Otherwise the step would stay active in the
    // bubble.
    if (prepSessionId) agentPrepStepDone(prepSessionId, 'tools')
  }
}
