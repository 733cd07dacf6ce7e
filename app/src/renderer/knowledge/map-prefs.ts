// The user's choice of how the project map is kept. The main process is told of it, since its tools and its upkeep follow it too.
import { type AgentsMdPrefs, normalizeAgentsMdPrefs } from '../../agent/knowledge/map/project-map.ts'
import { bridge } from '../core/bridge.ts'
import { readStored, writeStored } from '../core/stored-keys.ts'

let synced: Promise<unknown> | undefined

export const getAgentsMdPrefs = () =>
  normalizeAgentsMdPrefs({
    mode: readStored('agentsMdMode'),
    preview: !['0', 'false'].includes(readStored('agentsMdPreview')),
  })

export const getAgentsMdMode = () => getAgentsMdPrefs().mode

export async function setAgentsMdPrefs(change: { mode?: string; preview?: boolean }) {
  const prefs: AgentsMdPrefs = normalizeAgentsMdPrefs({ ...getAgentsMdPrefs(), ...change })
  writeStored('agentsMdMode', prefs.mode)
  writeStored('agentsMdPreview', prefs.preview ? '1' : '0')
  await bridge.setAgentsMdPrefs?.(prefs)
}

/** Once. A page that knows no choice, as in a new profile, takes that of the main process instead of switching it back on. */
export function syncAgentsMdPrefs() {
  const sync = async () =>
    setAgentsMdPrefs(readStored('agentsMdMode') ? {} : ((await bridge.getAgentsMdPrefs?.()) ?? {}))
  synced ??= sync().catch(console.warn)
  return synced
}
