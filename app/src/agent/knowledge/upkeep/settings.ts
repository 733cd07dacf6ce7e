// Whether and how often memory is consolidated, and how the last periodic run ended. The file is read at every use.
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'

const KNOWLEDGE_SETTINGS_FILE = 'knowledge-maintenance.json'
const SUMMARY_MAX_CHARS = 240

/** `idle` puts a periodic run off while the agent works. */
export const KNOWLEDGE_MODES = ['off', 'idle', 'on'] as const
export const KNOWLEDGE_INTERVAL_CHOICES = [6, 12, 24] as const

export interface KnowledgeSettings {
  mode: (typeof KNOWLEDGE_MODES)[number]
  intervalHours: number
  /** What a periodic run gathers. */
  scopes: Record<'recentChat' | 'longMemory' | 'projectMemory' | 'agents', boolean>
  /** 0: never. */
  lastRunAt: number
  lastRunOk: boolean | null
  lastRunSummary: string
}

const DEFAULTS: KnowledgeSettings = {
  mode: 'on',
  intervalHours: 6,
  scopes: { recentChat: true, longMemory: true, projectMemory: true, agents: true },
  lastRunAt: 0,
  lastRunOk: null,
  lastRunSummary: '',
}

/** A field that is not allowed leaves the current value. */
function applyKnowledgeSettingsPatch(current: KnowledgeSettings, patch: unknown): KnowledgeSettings {
  const { mode, intervalHours, scopes, lastRunAt, lastRunOk, lastRunSummary } = fieldsOf(patch)
  const scope = (name: keyof KnowledgeSettings['scopes']) => {
    const given = fieldsOf(scopes)[name]
    return typeof given === 'boolean' ? given : current.scopes[name]
  }
  return {
    mode: KNOWLEDGE_MODES.find((known) => known === mode) ?? current.mode,
    intervalHours: KNOWLEDGE_INTERVAL_CHOICES.find((hours) => hours === Number(intervalHours)) ?? current.intervalHours,
    scopes: {
      recentChat: scope('recentChat'),
      longMemory: scope('longMemory'),
      projectMemory: scope('projectMemory'),
      agents: scope('agents'),
    },
    lastRunAt: Number.isFinite(Number(lastRunAt)) ? Number(lastRunAt) : current.lastRunAt,
    lastRunOk: typeof lastRunOk === 'boolean' ? lastRunOk : current.lastRunOk,
    lastRunSummary:
      typeof lastRunSummary === 'string' ? lastRunSummary.slice(0, SUMMARY_MAX_CHARS) : current.lastRunSummary,
  }
}

export const readKnowledgeSettings = (userData: string) =>
  applyKnowledgeSettingsPatch(DEFAULTS, readJsonFile(join(userData, KNOWLEDGE_SETTINGS_FILE)))

/** Fails when the file can't be written: a user who switches the upkeep off must not be told that it is off. */
export function writeKnowledgeSettings(userData: string, patch: unknown): KnowledgeSettings {
  const settings = applyKnowledgeSettingsPatch(readKnowledgeSettings(userData), patch)
  atomicWriteFileSync(join(userData, KNOWLEDGE_SETTINGS_FILE), `${JSON.stringify(settings, null, 2)}\n`)
  return settings
}
