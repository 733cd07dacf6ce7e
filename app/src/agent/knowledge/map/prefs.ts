// What the user wants done with proposals for the project map. The window writes it; everyone reads it anew each time.
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { type AgentsMdPrefs, normalizeAgentsMdPrefs } from './project-map.ts'

const PREFS_FILE = 'agents-md-prefs.json'

export const readAgentsMdPrefs = (userDataPath?: string | null) =>
  normalizeAgentsMdPrefs(userDataPath && readJsonFile(join(userDataPath, PREFS_FILE)))

export function writeAgentsMdPrefs(userDataPath: string, given: unknown): AgentsMdPrefs {
  const prefs = normalizeAgentsMdPrefs(given)
  atomicWriteFileSync(join(userDataPath, PREFS_FILE), JSON.stringify(prefs, null, 2))
  return prefs
}
