// What the agent may call when the heartbeat wakes it in the background: a whitelist for each power, and what it is shown.
import { type ToolName, toolsOfSection } from './tool-catalog.ts'

const READ_TIER: readonly ToolName[] = [
  'fs_read_file',
  'fs_list_dir',
  'grep',
  'glob',
  'read_symbol',
  'codebase_search',
  'graph',
  'lsp',
  'memory_recall',
  'session_recall',
  'plan_list',
  'peer_list',
  'camera_look',
  'desktop_camera_look',
]
const WRITE_TIER: readonly ToolName[] = [...READ_TIER, 'fs_write_file', 'fs_edit']
/** Tools that message other machines, start sub-loops or run plans are in no tier: they would escape root and budgets. */
const EXEC_TIER: readonly ToolName[] = [...WRITE_TIER, 'host_exec', 'web_search', 'web_fetch']

/** Sense tool to the switch that it needs. */
export const ALIVE_SENSE_TOOLS: ReadonlyMap<string, string> = new Map<ToolName, string>([
  ['camera_look', 'eyes'],
  ['desktop_camera_look', 'eyes'],
])

/** Tools that take the screen, keyboard and mouse, and so give way while another run is active. */
export const isAliveYieldTool = (name: string) => name === 'computer' || name.startsWith('browser_')

const PLAYBACK_TOOL_NAMES: readonly string[] = Object.freeze([
  ...toolsOfSection('browser').map((tool) => tool.function.name),
  'computer',
])

function tierNames(power: unknown): readonly string[] {
  if (power === 'exec') return EXEC_TIER
  return power === 'write' ? WRITE_TIER : READ_TIER
}

/** Senses and permissions are checked apart from this. */
export function isAliveWakeToolAllowed(power: unknown, name: string): boolean {
  return tierNames(power).includes(name) || (power === 'exec' && PLAYBACK_TOOL_NAMES.includes(name))
}

/** The tools offered to a wake turn. One whose switch is off is left out, or the model would try it at every wake. */
export function aliveWakeToolNames(power: unknown, switches?: Readonly<Record<string, unknown>> | null): string[] {
  const isOn = (key: string) => switches?.[key] === true
  const names = power === 'exec' ? [...tierNames(power), ...PLAYBACK_TOOL_NAMES] : tierNames(power)
  return names.filter((name) => {
    const sense = ALIVE_SENSE_TOOLS.get(name)
    if (sense) return isOn(sense)
    if (name === 'computer') return isOn('osControl')
    return !isAliveYieldTool(name) || isOn('browserAutomation')
  })
}
