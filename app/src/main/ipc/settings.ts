// Keeps the files of model settings, limits and runtime values in step with the page, and lists an endpoint's models.
import type { Handlers } from '../../bridge/channel.ts'
import type { SETTINGS_CHANNELS } from '../../bridge/channels/settings.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { loadLimitsByTierFromDisk, saveAgentLimitsToDisk } from '../../foundation/settings/agent-limits.ts'
import { detectModelsFromPayload, withoutKey } from '../../foundation/settings/model-list.ts'
import { loadRuntimeByTierFromMain, saveRuntimeByTierToMain } from '../../foundation/settings/model-runtime-by-tier.ts'
import { applyModelSettings, loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { MainServices } from '../main-services.ts'

/**
 * Each kind of setting has a channel that writes it and one that reads it back, and the files
 * under `userData` are the common ground; nothing is cached here. Model settings are also handed
 * the gateway, the mobile bridge and the agent service when they are applied. Listing models
 * writes no settings: it returns what was found and logs the outcome.
 */
export function createSettingsHandlers({ userData, gateway, mobileBridge, agentService, log }: MainServices) {
  return {
    'model:sync-settings': (_page, settings) =>
      applyModelSettings({ userData, settings, gateway, mobileBridge, agentService, log: log.warn }),
    'model:get-settings': () => loadModelSettings(userData),

    'agent:sync-limits'(_page, limits) {
      // Anything but a record is ignored and the file stays as it was, yet the page still gets
      // `ok: true`. The runtime values below follow the same rule.
      if (isRecord(limits)) saveAgentLimitsToDisk(userData, limits)
      return { ok: true }
    },
    'agent:get-limits': () => loadLimitsByTierFromDisk(userData),

    'model:sync-runtime-by-tier'(_page, byTier) {
      if (isRecord(byTier)) saveRuntimeByTierToMain(userData, byTier)
      return { ok: true }
    },
    'model:get-runtime-by-tier': () => loadRuntimeByTierFromMain(userData),

    async 'models:fetch-list'(_page, request) {
      // `found` has two shapes, told apart by `ok`: a failure with `error`, or a success with the
      // counts. The counts may be read only once `ok` is known to be true.
      const found = await detectModelsFromPayload(request)
      // The endpoint's error text may repeat the key that was sent, so the key is taken out before
      // the text reaches the log.
      if (!found.ok) log.warn(`拉取模型列表失败: ${withoutKey(found.error, request.apiKey)}`)
      else if (found.removed > 0) {
        // Logged only if some models were dropped; a list that lost none leaves no line.
        const { listed, probed, removed, validated } = found
        log.info(`模型可用性检测：列表 ${listed} 个，探测 ${probed} 个，剔除不可用 ${removed} 个，保留 ${validated} 个`)
      }
      return found
    },
  } satisfies Handlers<typeof SETTINGS_CHANNELS>
}
