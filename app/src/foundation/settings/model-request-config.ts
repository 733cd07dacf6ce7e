// From loaded model settings to the request configuration of one kind of call: text, transcription, read-aloud, embedding.
import { trimmed } from '../base/unknown-value.ts'
import type { ConfiguredHeaders } from '../llm/llm-request.ts'
import {
  type ApiConfig,
  asConfig,
  type CustomModel,
  type Endpoint,
  endpointOr,
  findSupplier,
  isSupplierModelEnabled,
  listCustomModels,
  listSuppliers,
  MODEL_SETTINGS_FILE,
  type ModelSettingsInput,
  type ModelSupplier,
  matchPlainRoute,
  parseModelRoute,
  requestOptionsFrom,
  resolveApiConfigForRoute,
  resolveDefaultApiConfig,
  resolveSupplierApiConfig,
  supplierModelIds,
} from './model-api-config.ts'
import { normalizeEmbeddingModels } from './model-settings-embedding.ts'
import { readDataFile } from './tier-storage.ts'

export interface TextApiOptions {
  route?: string
  model?: string
  strict?: boolean
}

export interface SpeechApiConfig extends ApiConfig {
  language: string
}

export interface TtsApiConfig extends ApiConfig {
  voice: string
  format: string
}

export interface EmbeddingConfig {
  baseUrl: string
  apiKey: string
  model: string
  dimensions: number
  headers?: ConfiguredHeaders
  authMode?: string
  userAgent?: string
  disabled?: true
}

/** Endpoint and model name come from one resolution: no endpoint's key is sent with a model name of another. */
export function resolveTextApiConfig(settings: ModelSettingsInput, options: TextApiOptions = {}): ApiConfig {
  const named = trimmed(options.route)
  const route = named === 'default' ? '' : named
  const model = trimmed(options.model)
  const strict = options.strict === true
  if (route) {
    if (namesSupplier(settings, route)) {
      const config = resolveSupplierApiConfig(settings, route)
      return { ...config, model: model || config.model }
    }
    return resolveApiConfigForRoute(settings, route, { strict })
  }
  const config = model ? resolveApiConfigForRoute(settings, model, { strict }) : resolveDefaultApiConfig(settings)
  return { ...config, model: model || config.model || trimmed(settings?.textModel) }
}

/** The command line names a supplier by its bare id. It leaves the model open, unlike every other route. */
function namesSupplier(settings: ModelSettingsInput, route: string): boolean {
  if (parseModelRoute(route).kind !== 'plain' || matchPlainRoute(settings, route)) return false
  return Boolean(findSupplier(settings, route))
}

const rowConfig = (row: ModelSupplier | CustomModel, model?: string) =>
  asConfig(row.baseUrl, row.apiKey, model, requestOptionsFrom(row))

/** The first supplier's model that is declared to be of this type. */
function supplierModelFor(settings: ModelSettingsInput, modality: 'speech' | 'tts'): ApiConfig | null {
  for (const supplier of listSuppliers(settings)) {
    if (!trimmed(supplier.baseUrl)) continue
    const model = supplierModelIds(supplier).find(
      (id) => isSupplierModelEnabled(supplier, id) && trimmed(supplier.modelModalities?.[id]) === modality,
    )
    if (model) return rowConfig(supplier, model)
  }
  return null
}

export function resolveSpeechApiConfig(settings: ModelSettingsInput): SpeechApiConfig {
  const language = trimmed(settings?.speechLanguage) || 'zh'
  const own = listCustomModels(settings).find((model) => model.kind === 'speech' && trimmed(model.name))
  const declared = own ? rowConfig(own, own.name) : supplierModelFor(settings, 'speech')
  if (declared) return { ...declared, language }
  const supplier = listSuppliers(settings).find((row) => trimmed(row.baseUrl))
  const { baseUrl, apiKey } = [
    supplier,
    { baseUrl: settings?.builtinBaseUrl, apiKey: settings?.builtinApiKey },
    settings,
  ].reduce<Partial<Endpoint>>(endpointOr, { baseUrl: settings?.speechBaseUrl, apiKey: settings?.speechApiKey })
  const model = trimmed(settings?.speechWhisperModel) || 'whisper-1'
  return { ...asConfig(baseUrl, apiKey, model, requestOptionsFrom(supplier ?? settings)), language }
}

/** Null when there is no read-aloud model; a transcription model never stands in for one. */
export function resolveTtsApiConfig(settings: ModelSettingsInput): TtsApiConfig | null {
  const own = listCustomModels(settings).find((model) => model.kind === 'tts' && trimmed(model.name))
  if (own) {
    if (!trimmed(own.baseUrl)) return null
    return { ...rowConfig(own, own.name), voice: trimmed(own.voice), format: trimmed(own.format) }
  }
  const offered = supplierModelFor(settings, 'tts')
  return offered && { ...offered, voice: '', format: '' }
}

export function getEmbeddingConfig(settings: ModelSettingsInput): EmbeddingConfig {
  const active = normalizeEmbeddingModels(settings, settings).find((entry) => entry.active)
  if (!active) return { baseUrl: '', apiKey: '', model: '', dimensions: 0, disabled: true }
  const { name, baseUrl, apiKey, dimensions, headers, authMode, userAgent } = active
  return {
    baseUrl,
    apiKey,
    model: name,
    dimensions,
    ...(headers ? { headers } : {}),
    ...(authMode ? { authMode } : {}),
    ...(userAgent ? { userAgent } : {}),
  }
}

/** The one place that decides whether an index build includes vectors: the caller's word, else the lasting wish. */
export function resolveIndexVectorsIntent(userData: string | null | undefined, explicit?: boolean): boolean {
  if (typeof explicit === 'boolean') return explicit
  const settings = userData ? (readDataFile(userData, MODEL_SETTINGS_FILE) as ModelSettingsInput) : null
  return settings?.indexSemanticSearch === true
}
