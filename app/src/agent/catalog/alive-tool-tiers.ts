// What the agent may call when the heartbeat wakes it in the background: a whitelist for each power, and what it is shown.
import { toolsOfSection } from './tool-catalog.ts'

const ALIVE_READ_ONLY_TOOL_NAMES: readonly string[] = Object.freeze([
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
])

/** Their `filePath` must lie inside the wake root. */
export const ALIVE_WAKE_WRITE_TOOL_NAMES: readonly string[] = Object.freeze(['fs_write_file', 'fs_edit'])

const WRITE_TIER = Object.freeze([...ALIVE_READ_ONLY_TOOL_NAMES, ...ALIVE_WAKE_WRITE_TOOL_NAMES])

/** Tools that message other machines, start sub-loops or run plans are in no tier: they would escape root and budgets. */
const ALIVE_WAKE_POWER_TOOL_NAMES = Object.freeze({
  read: ALIVE_READ_ONLY_TOOL_NAMES,
  write: WRITE_TIER,
  exec: Object.freeze([...WRITE_TIER, 'host_exec', 'web_search', 'web_fetch']) as readonly string[],
})

/** Sense tool to the switch that it needs. */
export const ALIVE_SENSE_TOOLS: Readonly<Record<string, string>> = Object.freeze({
  camera_look: 'eyes',
  desktop_camera_look: 'eyes',
})

/** Tools that take the screen, keyboard and mouse, and so give way while another run is active. */
const ALIVE_YIELD_TOOL_NAMES: readonly string[] = Object.freeze(['computer'])
const ALIVE_YIELD_TOOL_PREFIXES: readonly string[] = Object.freeze(['browser_'])

const PLAYBACK_TOOL_NAMES: readonly string[] = Object.freeze([
  ...toolsOfSection('browser').map((tool) => tool.function.name),
  'computer',
])

function tierNames(power: unknown): readonly string[] {
  return power === 'write' || power === 'exec' ? ALIVE_WAKE_POWER_TOOL_NAMES[power] : ALIVE_READ_ONLY_TOOL_NAMES
}

/** Senses and permissions are checked apart from this. */
export function isAliveWakeToolAllowed(power: unknown, name: string): boolean {
  return tierNames(power).includes(name) || (power === 'exec' && PLAYBACK_TOOL_NAMES.includes(name))
}

export function isAliveYieldTool(name: unknown): boolean {
  const text = typeof name === 'string' ? name : ''
  return ALIVE_YIELD_TOOL_NAMES.includes(text) || ALIVE_YIELD_TOOL_PREFIXES.some((prefix) => text.startsWith(prefix))
}

/** The tools offered to a wake turn. One whose switch is off is left out, or the model would try it at every wake. */
export function aliveWakeToolNames(power: unknown, switches?: Readonly<Record<string, unknown>> | null): string[] {
  const isOn = (key: string) => switches?.[key] === true
  const names = power === 'exec' ? [...tierNames(power), ...PLAYBACK_TOOL_NAMES] : tierNames(power)
  return names.filter((name) => {
    const sense = ALIVE_SENSE_TOOLS[name]
    if (sense) return isOn(sense)
    if (name === 'computer') return isOn('osControl')
    return !isAliveYieldTool(name) || isOn('browserAutomation')
  })
}
