// Model settings, limits and runtime values, whose files in the main process are the one truth.
import type { LimitsByTier } from '../../foundation/settings/agent-limits-by-tier.ts'
import type { ModelDetection, ModelListOptions } from '../../foundation/settings/model-list.ts'
import type { RuntimeByTier } from '../../foundation/settings/model-runtime-by-tier.ts'
import type { ApplyModelSettingsResult, ModelSettings } from '../../foundation/settings/model-settings.ts'
import { DESKTOP_ONLY, request } from '../channel.ts'

export interface ModelListRequest extends Omit<ModelListOptions, 'concurrency'> {
  baseUrl: string
  apiKey?: string
}

/** The page's whole copy. With what it had before the edit, only the difference is stored. */
export type EditedSettings = Partial<ModelSettings> & { editedFrom?: Partial<ModelSettings> }

export const SETTINGS_CHANNELS = {
  syncModelSettings: request<EditedSettings, ApplyModelSettingsResult>()('model:sync-settings', {
    web: { call: 'desktop.save_model_settings', as: 'settings' },
  }),
  getModelSettingsFromMain: request<void, ModelSettings>()('model:get-settings', {
    web: { call: 'desktop.get_model_settings' },
  }),
  syncAgentLimits: request<LimitsByTier, { ok: true }>()('agent:sync-limits', DESKTOP_ONLY),
  getAgentLimitsFromMain: request<void, LimitsByTier>()('agent:get-limits', DESKTOP_ONLY),
  syncRuntimeByTier: request<RuntimeByTier, { ok: true }>()('model:sync-runtime-by-tier', DESKTOP_ONLY),
  getRuntimeByTierFromMain: request<void, RuntimeByTier>()('model:get-runtime-by-tier', DESKTOP_ONLY),
  fetchBuiltinModels: request<ModelListRequest, ModelDetection>()('models:fetch-list', {
    web: { call: 'desktop.fetch_models', as: 'payload' },
  }),
}
