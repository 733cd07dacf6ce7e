// What a turn needs before it can begin, and its errors that may be shown to anyone: a core that runs, and a model.

import { resolveContextTierIdFromSettings } from '../../foundation/settings/context-tier.ts'
import type { ApiConfig } from '../../foundation/settings/model-api-config.ts'
import { lacksApiKey } from '../../foundation/settings/model-api-config.ts'
import { resolveTextApiConfig } from '../../foundation/settings/model-request-config.ts'
import { loadModelSettings, type ModelSettings } from '../../foundation/settings/model-settings.ts'
import type { CoreBridgeLike } from '../run/loop-runner.ts'

export const CORE_BUILD_COMMAND = 'node app/scripts/bootstrap.mjs setup'

export type TurnCore = CoreBridgeLike & { isReady(): boolean }

/** An error whose message may be shown to anyone as it stands. */
export function userError(message: string, code?: string) {
  return Object.assign(new Error(message), { userSafe: true as const, ...(code && { code }) })
}

export function assertCoreReady(core: TurnCore | null): asserts core is TurnCore {
  if (!core?.isReady()) throw userError(`zolvar-core 未就绪（请运行 ${CORE_BUILD_COMMAND} 并重启）`, 'CORE_UNAVAILABLE')
}

export interface TurnModelRequest {
  userData: string
  route?: string
  model?: string
  /** False: a route that no longer exists falls back to the default supplier. */
  strict?: boolean
  tierHint?: string
}

export interface TurnModel {
  settings: ModelSettings
  llmModel: string
  contextTierId: string
  apiCfg: ApiConfig
}

export function resolveTurnModel({ userData, route, model, strict, tierHint }: TurnModelRequest): TurnModel {
  const settings = loadModelSettings(userData)
  const llm = resolveTextApiConfig(settings, route || model ? { route, model, strict: strict !== false } : {})
  if (lacksApiKey(llm) || !llm.baseUrl) throw userError('未配置 API Key，请在「模型设置」里填写', 'NO_API_KEY')
  const llmModel = llm.model || settings.textModel
  if (!llmModel) throw userError('没有可用的默认模型，请在「模型设置」里启用一个供应商模型', 'NO_MODEL')
  const contextTierId = resolveContextTierIdFromSettings(settings, tierHint?.trim() || llm.model)
  return { settings, llmModel, contextTierId, apiCfg: { ...llm, model: llmModel } }
}
