// The user's runtime values of each context tier, and the input budget that follows from them. The page edits its own
// copy and pushes it whole to the main process, which keeps it in a file and reads that file at every use.
import {
  CONTEXT_WINDOW_FLOOR,
  isValidContextTierId,
  normalizeContextTierId,
  resolveContextTierIdFromSettings,
} from './context-tier.ts'
import type { ModelSettingsInput } from './model-api-config.ts'
import {
  type ContextTierId,
  foldLegacyContextTierRecord,
  getModelRuntimePresetById,
  MODEL_RUNTIME_DEFAULTS,
  type ModelRuntimeValues,
  remapLegacyContextTierId,
} from './model-runtime-presets.ts'
import { readDataFile, readPageItem, writeDataFile, writePageItem } from './tier-storage.ts'

export const STORAGE_KEY = 'zolvia.model.runtimeByTier.v1'
export const RUNTIME_BY_TIER_FILE = 'model-runtime-by-tier.json'
/** The deduction for large tool schemas stops at the same floor: were it higher, it would raise the budget. */
export const MIN_INPUT_BUDGET_TOKENS = CONTEXT_WINDOW_FLOOR

const EDITING_TIER_KEY = 'zolvia.model.runtimeEditingTier.v1'
const SAME_VALUE_TOLERANCE = 0.0001

/** Only what differs from the tier's preset, so that a better factory value reaches whoever never touched it. */
export type RuntimeOverrides = Partial<ModelRuntimeValues> & Record<string, unknown>
export type RuntimeByTier = Partial<Record<ContextTierId, RuntimeOverrides>>
export type TierRuntimeValues = ModelRuntimeValues & Record<string, unknown>

export interface ApplyTierRuntimeOptions {
  tierId?: string
  model?: string
}

const presetValues = (tierId: ContextTierId): ModelRuntimeValues =>
  getModelRuntimePresetById(tierId)?.values ?? MODEL_RUNTIME_DEFAULTS

const foldByTier = (record: unknown) => foldLegacyContextTierRecord(record, isValidContextTierId) as RuntimeByTier

function extractRuntimeOverrides(tierId: ContextTierId, values: object): RuntimeOverrides {
  const preset: Record<string, unknown> = { ...presetValues(tierId) }
  return Object.fromEntries(
    Object.entries(values).filter(([key, value]) => value !== undefined && value !== preset[key]),
  )
}

/** Known tiers with their differences only; a tier without any has no entry. */
function cleanByTier(record: unknown): RuntimeByTier {
  const cleaned: RuntimeByTier = {}
  for (const [id, values] of Object.entries(foldByTier(record)) as [ContextTierId, RuntimeOverrides][]) {
    const overrides = extractRuntimeOverrides(id, values)
    if (Object.keys(overrides).length) cleaned[id] = overrides
  }
  return cleaned
}

export function computeEffectiveInputBudget(
  values?: Partial<Record<'contextWindow' | 'maxOutputTokens' | 'contextReserveTokens', unknown>> | null,
): number {
  const whole = (value: unknown) => {
    const number = Math.floor(Number(value))
    return Number.isFinite(number) ? number : 0
  }
  const output = Math.max(0, whole(values?.maxOutputTokens))
  const reserve = Math.max(0, whole(values?.contextReserveTokens))
  return Math.max(MIN_INPUT_BUDGET_TOKENS, whole(values?.contextWindow) - output - reserve)
}

// The page's store. In the main process it stays empty.

let runtimeByTier: RuntimeByTier = {}
reloadRuntimeByTier()

export function reloadRuntimeByTier(): RuntimeByTier {
  try {
    runtimeByTier = foldByTier(JSON.parse(readPageItem(STORAGE_KEY) || '{}'))
  } catch {
    runtimeByTier = {} // damaged: the factory values count
  }
  return runtimeByTier
}

const saveRuntimeByTier = () => writePageItem(STORAGE_KEY, JSON.stringify(runtimeByTier))

export function getRuntimeValuesForTier(tierId?: string): TierRuntimeValues {
  const id = normalizeContextTierId(tierId)
  return { ...presetValues(id), ...runtimeByTier[id] }
}

export function setRuntimeValuesForTier(tierId: string | undefined, partial: RuntimeOverrides): TierRuntimeValues {
  const id = normalizeContextTierId(tierId)
  const overrides = extractRuntimeOverrides(id, { ...runtimeByTier[id], ...partial })
  if (Object.keys(overrides).length) runtimeByTier[id] = overrides
  else delete runtimeByTier[id]
  saveRuntimeByTier()
  return getRuntimeValuesForTier(id)
}

export function resetRuntimeValuesForTier(tierId?: string): TierRuntimeValues {
  const id = normalizeContextTierId(tierId)
  delete runtimeByTier[id]
  saveRuntimeByTier()
  return getRuntimeValuesForTier(id)
}

export function getAllRuntimeByTier(): RuntimeByTier {
  return foldByTier(runtimeByTier)
}

export function hydrateRuntimeByTier(fromMain: unknown): boolean {
  runtimeByTier = cleanByTier(fromMain)
  saveRuntimeByTier()
  return Object.keys(runtimeByTier).length > 0
}

export function getEditingContextTierId(): ContextTierId {
  return normalizeContextTierId(readPageItem(EDITING_TIER_KEY))
}

export function setEditingContextTierId(tierId?: string): ContextTierId {
  const id = normalizeContextTierId(tierId)
  writePageItem(EDITING_TIER_KEY, id)
  return id
}

/** Moves the runtime values of settings that were made before tiers existed; once, while no tier is changed yet. */
export function migrateGlobalSettingsToDefaultTier(globalSettings: unknown): boolean {
  if (!globalSettings || typeof globalSettings !== 'object' || Object.keys(runtimeByTier).length) return false
  const stored = globalSettings as Record<string, unknown>
  const moved: RuntimeOverrides = {}
  for (const [key, preset] of Object.entries(MODEL_RUNTIME_DEFAULTS)) {
    const value = Number(stored[key] ?? Number.NaN)
    if (Number.isFinite(value) && Math.abs(value - preset) > SAME_VALUE_TOLERANCE) moved[key] = value
  }
  if (!Object.keys(moved).length) return false
  runtimeByTier.default = moved
  saveRuntimeByTier()
  return true
}

// The main process's file.

export function loadRuntimeByTierFromMain(userDataPath?: string | null): RuntimeByTier {
  return userDataPath ? foldByTier(readDataFile(userDataPath, RUNTIME_BY_TIER_FILE)) : {}
}

export function saveRuntimeByTierToMain(userDataPath: string | null | undefined, byTier: unknown): RuntimeByTier {
  if (!userDataPath) return {}
  const cleaned = cleanByTier(byTier)
  writeDataFile(userDataPath, RUNTIME_BY_TIER_FILE, cleaned)
  return cleaned
}

function getRuntimeValuesForTierFromMain(userDataPath: string | null | undefined, tierId?: string): TierRuntimeValues {
  const id = normalizeContextTierId(tierId)
  return { ...presetValues(id), ...loadRuntimeByTierFromMain(userDataPath)[id] }
}

/** The settings as a run of this tier sees them. The default tier's values are the settings' own. */
export function applyTierRuntime<T extends NonNullable<ModelSettingsInput>>(
  settings: T | null | undefined,
  userDataPath: string | null | undefined,
  { tierId, model }: ApplyTierRuntimeOptions = {},
): T {
  const base = settings && typeof settings === 'object' ? settings : ({} as T)
  const id = normalizeContextTierId(remapLegacyContextTierId(tierId) || resolveContextTierIdFromSettings(base, model))
  if (id === 'default') return base
  const merged = { ...base, ...getRuntimeValuesForTierFromMain(userDataPath, id) }
  const room = (Number(merged.contextWindow) || 0) - (Number(merged.maxOutputTokens) || 0)
  merged.contextReserveTokens = Math.min(Number(merged.contextReserveTokens) || 0, Math.max(0, room))
  return merged
}
