// The page's store of agent limits: the user's overrides of each context tier, in memory and in local storage.
import { isRecord } from '../base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits, normalizeAgentLimits, SCHEMA_BY_KEY } from './agent-limits-schema.ts'
import { isValidContextTierId, normalizeContextTierId } from './context-tier.ts'
import { type ContextTierId, foldLegacyContextTierRecord, remapLegacyContextTierId } from './model-runtime-presets.ts'
import { readPageItem, writePageItem } from './tier-storage.ts'

const STORAGE_KEY = 'zolvia.agent.limitsByTier.v1'
/** One flat record for all tiers, from before limits were kept per tier. */
const LEGACY_STORAGE_KEY = 'zolvia.agent.limits.v1'

export type LimitOverrides = Partial<AgentLimits>
export type LimitsByTier = Partial<Record<ContextTierId, LimitOverrides>>

export function isLimitsByTierShape(raw: unknown): boolean {
  return isRecord(raw) && Object.keys(raw).some((key) => isValidContextTierId(remapLegacyContextTierId(key)))
}

/** Known tiers under their current ids, with the values as stored. */
export function foldLimitsByTier(record: unknown): LimitsByTier {
  return foldLegacyContextTierRecord(record, isValidContextTierId)
}

/** What a record really changes: a value equal to the default is no override and never pins an old default. */
export function extractLimitOverrides(values: unknown): LimitOverrides {
  const limits = normalizeAgentLimits(values) as Record<string, unknown>
  const defaults = AGENT_LIMITS_DEFAULTS as Record<string, unknown>
  const changed = [...SCHEMA_BY_KEY.keys()].filter((key) => limits[key] !== defaults[key])
  return Object.fromEntries(changed.map((key) => [key, limits[key]]))
}

/** Known tiers with their explicit overrides; a tier without any has no entry. */
export function cleanLimitsByTier(record: unknown): LimitsByTier {
  const cleaned: LimitsByTier = {}
  for (const [id, values] of Object.entries(foldLimitsByTier(record))) {
    const overrides = extractLimitOverrides(values)
    if (Object.keys(overrides).length) cleaned[id as ContextTierId] = overrides
  }
  return cleaned
}

const completed = new WeakMap<LimitOverrides, AgentLimits>()

/** One frozen record for each set of overrides: limits are read in every tool call, and copying the table is slow. */
export function completeLimits(overrides: LimitOverrides | undefined): AgentLimits {
  if (!overrides) return AGENT_LIMITS_DEFAULTS
  let limits = completed.get(overrides)
  if (!limits) {
    limits = Object.freeze(normalizeAgentLimits(overrides))
    completed.set(overrides, limits)
  }
  return limits
}

let limitsByTier: LimitsByTier = {}
reloadLimitsByTier()

function reloadLimitsByTier(): LimitsByTier {
  try {
    const stored = readPageItem(STORAGE_KEY)
    const legacy = stored ? '' : readPageItem(LEGACY_STORAGE_KEY)
    limitsByTier = legacy
      ? cleanLimitsByTier({ default: JSON.parse(legacy) })
      : foldLimitsByTier(JSON.parse(stored || '{}'))
  } catch {
    limitsByTier = {} // damaged: the defaults count until the main process has answered
  }
  return limitsByTier
}

const save = () => writePageItem(STORAGE_KEY, JSON.stringify(limitsByTier))

function replaceTier(id: ContextTierId, overrides: LimitOverrides) {
  if (Object.keys(overrides).length) limitsByTier[id] = overrides
  else delete limitsByTier[id]
  save()
}

export function getLimitsForTier(tierId?: string): AgentLimits {
  return completeLimits(limitsByTier[normalizeContextTierId(tierId)])
}

/** Answers the clamped values, which a slider reads back to move to what was stored. */
export function setLimitsForTier(tierId: string | undefined, partial: LimitOverrides): AgentLimits {
  const id = normalizeContextTierId(tierId)
  replaceTier(id, extractLimitOverrides({ ...limitsByTier[id], ...partial }))
  return getLimitsForTier(id)
}

export function resetLimitsForTier(tierId?: string): AgentLimits {
  const id = normalizeContextTierId(tierId)
  replaceTier(id, {})
  return getLimitsForTier(id)
}

export function getAllLimitsByTier(): LimitsByTier {
  return foldLimitsByTier(limitsByTier)
}

/** Takes the main process's record; false when there was nothing to take. */
export function hydrateLimitsByTier(record: unknown): boolean {
  if (!isRecord(record)) return false
  if (isLimitsByTierShape(record)) {
    limitsByTier = cleanLimitsByTier(record)
    save()
    return true
  }
  const overrides = extractLimitOverrides(record)
  if (!Object.keys(overrides).length) return false
  replaceTier('default', overrides)
  return true
}
