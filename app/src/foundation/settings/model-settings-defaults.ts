// The defaults of the model settings and the normal form that the file and the pages share.
import { isRecord, trimmed } from '../base/unknown-value.ts'
import type { ModelSettings } from './model-api-config.ts'
import { clampModelRuntimeValue, MODEL_RUNTIME_DEFAULTS } from './model-runtime-schema.ts'
import {
  applyActiveEmbedding,
  DEFAULT_EMBEDDING_DIMENSIONS,
  normalizeEmbeddingModels,
} from './model-settings-embedding.ts'

export const MAX_TOKENS_DEFAULT = MODEL_RUNTIME_DEFAULTS.maxOutputTokens

/**
 * The freeze is shallow: the embeddingModels array itself stays mutable and is shared by every
 * spread of this object, so replace it in a copy rather than push to it.
 */
export const DEFAULTS: Readonly<ModelSettings> = Object.freeze({
  ...MODEL_RUNTIME_DEFAULTS,
  textModel: 'mimo-v2.5-pro',
  baseUrl: '',
  apiKey: '',
  builtinBaseUrl: '',
  builtinApiKey: '',
  system: '',
  maxTokens: MAX_TOKENS_DEFAULT,
  embeddingModels: [],
  embeddingEnabled: true,
  embeddingModel: '',
  embeddingBaseUrl: '',
  embeddingApiKey: '',
  embeddingDimensions: DEFAULT_EMBEDDING_DIMENSIONS,
  reviewerEnabled: false,
  reviewerModel: '',
  reviewerBaseUrl: '',
  reviewerApiKey: '',
  graphAutoIncremental: true,
  codebaseAutoIncremental: false,
  indexSemanticSearch: false,
  speechWhisperModel: 'whisper-1',
  speechLanguage: 'zh',
  ttsAutoRead: false,
})

export function normalizeModelSettings(raw: unknown): ModelSettings {
  const stored = isRecord(raw) ? raw : {}
  // Stored fields that have no default are carried through unchanged.
  const settings = { ...DEFAULTS, ...stored } as ModelSettings
  // Tests the stored object, because the merged one has a textModel from the defaults even when
  // the file has none.
  if (stored.model && !stored.textModel) settings.textModel = String(stored.model)
  // Must run before the clamp, which then bounds the adopted number too: a stored maxTokens of 500
  // without maxOutputTokens ends as 1024.
  if (Number(stored.maxTokens) && !Number(stored.maxOutputTokens)) settings.maxOutputTokens = Number(stored.maxTokens)
  settings.builtinBaseUrl ||= ''
  settings.builtinApiKey ||= ''

  for (const key of Object.keys(MODEL_RUNTIME_DEFAULTS) as (keyof typeof MODEL_RUNTIME_DEFAULTS)[])
    settings[key] = clampModelRuntimeValue(key, settings[key])
  // From here on both names hold the same clamped number; a differing stored maxTokens is dropped.
  settings.maxTokens = settings.maxOutputTokens
  // Needs the clamped values. A window of 32768 with 30000 output leaves 2768, so a reserve of
  // 8192 shrinks to that; output larger than the window leaves 0.
  const room = Math.max(0, settings.contextWindow - settings.maxOutputTokens)
  settings.contextReserveTokens = Math.min(settings.contextReserveTokens, room)

  // Only a literal true switches this on; a stored 'true' or 1 counts as off.
  settings.reviewerEnabled = stored.reviewerEnabled === true
  settings.reviewerModel = trimmed(stored.reviewerModel)
  settings.reviewerBaseUrl = trimmed(stored.reviewerBaseUrl)
  settings.reviewerApiKey = trimmed(stored.reviewerApiKey)
  // The opposite rule, since this one is on by default: anything but a literal false keeps it on.
  settings.graphAutoIncremental = stored.graphAutoIncremental !== false
  settings.codebaseAutoIncremental = stored.codebaseAutoIncremental === true
  settings.indexSemanticSearch = stored.indexSemanticSearch === true
  // Runs last and overwrites the top-level embedding fields from the active entry. An old file
  // without a list still gets one, built from those same fields while they hold their stored
  // values.
  return applyActiveEmbedding(settings, normalizeEmbeddingModels(stored, settings))
}
