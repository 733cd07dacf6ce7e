// Brings the main process's model settings, tier values and agent limits into the page, before anything reads them.

import { sendLimitsToMain } from '../../foundation/settings/agent-limits.ts'
import { getAllLimitsByTier, hydrateLimitsByTier } from '../../foundation/settings/agent-limits-by-tier.ts'
import { migrateGlobalSettingsToDefaultTier } from '../../foundation/settings/model-runtime-by-tier.ts'
import { bridge } from '../core/bridge.ts'
import { buildSettingsWithRuntimeTier, resolveContextTierId } from './runtime-settings.ts'
import { followSettingsFile, loadSettings, replaceSettings, settings } from './settings-store.ts'
import { hydrateRuntimeByTierFromMain } from './tier-values.ts'

export async function initModels() {
  // The limits' module also runs in the main process and can't import the page: it asks this global for the tier.
  Object.assign(globalThis, { resolveContextTierId })
  await Promise.all([loadSettings(), hydrateRuntimeByTierFromMain(), hydrateAgentLimitsFromMain()])
  migrateGlobalSettingsToDefaultTier(settings)
  replaceSettings(buildSettingsWithRuntimeTier(settings, 'default'))
  addEventListener('focus', followSettingsFile)
}

async function hydrateAgentLimitsFromMain() {
  const stored = await bridge.getAgentLimitsFromMain?.().catch(() => undefined)
  // Else those that the page has stored hold, and must not do so for the page alone.
  if (!hydrateLimitsByTier(stored) && stored && Object.keys(getAllLimitsByTier()).length) void sendLimitsToMain()
}
