// What the user wants done with proposals for the project map. The window writes it; everyone reads it anew each time.
import { join } from 'node:path'
import { readJsonFile, writeJsonFile } from '../../../foundation/base/json-file.ts'
import { type AgentsMdPrefs, normalizeAgentsMdPrefs } from './project-map.ts'

const PREFS_FILE = 'agents-md-prefs.json'

export const readAgentsMdPrefs = (userDataPath?: string | null) =>
  normalizeAgentsMdPrefs(userDataPath && readJsonFile(join(userDataPath, PREFS_FILE)))

export function writeAgentsMdPrefs(userDataPath: string, given: unknown): AgentsMdPrefs {
  const prefs = normalizeAgentsMdPrefs(given)
  writeJsonFile(join(userDataPath, PREFS_FILE), prefs)
  return prefs
}
