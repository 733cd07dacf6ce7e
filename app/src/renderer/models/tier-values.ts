// Reading, changing and resetting the runtime values of one context tier, with the main process kept in step.

import { isGiven, isRecord, messageOf } from '../../foundation/base/unknown-value.ts'
import { normalizeContextTierId } from '../../foundation/settings/context-tier.ts'
import {
  getAllRuntimeByTier,
  getEditingContextTierId,
  getRuntimeValuesForTier,
  hydrateRuntimeByTier,
  type RuntimeOverrides,
  resetRuntimeValuesForTier,
  setRuntimeValuesForTier,
} from '../../foundation/settings/model-runtime-by-tier.ts'
import {
  type ContextTierId,
  MODEL_RUNTIME_DEFAULTS,
  type ModelRuntimeValues,
} from '../../foundation/settings/model-runtime-presets.ts'
import { clampModelRuntimeValue } from '../../foundation/settings/model-runtime-schema.ts'
import { bridge } from '../core/bridge.ts'
import { emitPageEvent } from '../core/page-events.ts'
import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { buildSettingsWithRuntimeTier, resolveContextTierId, type TierOptions } from './runtime-settings.ts'
import { saveSettings, settings } from './settings-store.ts'

export interface TierValues extends ModelRuntimeValues {
  contextTierId: ContextTierId
}

const CLAMPED_KEYS = [
  'contextWindow',
  'maxOutputTokens',
  'contextReserveTokens',
  'compactionTriggerRatio',
  'agentToolCallLimit',
  'agentMaxRounds',
] as const

const tierOf = (opts: TierOptions) => (opts.tierId ? normalizeContextTierId(opts.tierId) : resolveContextTierId(opts))

export function getModelRuntimeValues(opts: TierOptions = {}): TierValues {
  const contextTierId = tierOf(opts)
  const stored = getRuntimeValuesForTier(contextTierId)
  const values = { ...MODEL_RUNTIME_DEFAULTS, contextTierId }
  if (Number.isFinite(stored.temperature)) values.temperature = stored.temperature
  for (const key of CLAMPED_KEYS) values[key] = clampModelRuntimeValue(key, stored[key])
  return values
}

function clampModelRuntimePatch(partial: Partial<ModelRuntimeValues>): RuntimeOverrides {
  const patch: RuntimeOverrides = { ...partial }
  for (const key of CLAMPED_KEYS) if (isGiven(patch[key])) patch[key] = clampModelRuntimeValue(key, patch[key])
  if (isGiven(patch.maxOutputTokens)) patch.maxTokens = patch.maxOutputTokens
  return patch
}

export function setModelRuntimeValues(partial: Partial<ModelRuntimeValues>, opts: TierOptions = {}): TierValues {
  const contextTierId = tierOf(opts)
  setRuntimeValuesForTier(contextTierId, clampModelRuntimePatch(partial))
  const values = publishTier(contextTierId)
  emitPageEvent('zolvar:context-tier-change', { contextTierId, values })
  return values
}

/** Without options it is the default tier that is reset, never the active one. */
export function resetModelRuntimeValues({ tierId, editing }: TierOptions = {}): TierValues {
  const contextTierId = !tierId && editing ? getEditingContextTierId() : normalizeContextTierId(tierId)
  resetRuntimeValuesForTier(contextTierId)
  return publishTier(contextTierId)
}

function publishTier(tierId: ContextTierId): TierValues {
  void syncRuntimeByTierToMain()
  // The settings file carries the default tier's values; the other tiers have only their own file.
  if (tierId === 'default') void saveSettings(buildSettingsWithRuntimeTier(settings, tierId))
  const values = getModelRuntimeValues({ tierId })
  refreshContextProgress()
  emitPageEvent('zolvar:model-runtime-change', values)
  return values
}

async function syncRuntimeByTierToMain() {
  try {
    await bridge.syncRuntimeByTier?.(getAllRuntimeByTier())
  } catch (error) {
    // The page keeps its values, and the next change carries them all.
    console.warn('[runtime-by-tier]', messageOf(error))
  }
}

/** With an empty answer the page's values hold: an older installation has them only there, or the file was damaged. */
export async function hydrateRuntimeByTierFromMain() {
  const stored = await bridge.getRuntimeByTierFromMain?.().catch(() => undefined)
  if (!isRecord(stored)) return
  if (Object.keys(stored).length) hydrateRuntimeByTier(stored)
  else if (Object.keys(getAllRuntimeByTier()).length) void syncRuntimeByTierToMain()
}
