// The embedding entries of the model settings: their one normal form, and the top-level copy of the active one.
import { isFilled, trimmed } from '../base/unknown-value.ts'
import type { ModelSettings, ModelSettingsInput, RequestDecorations } from './model-api-config.ts'

const EMBEDDING_DIMENSIONS_MIN = 64
const EMBEDDING_DIMENSIONS_MAX = 8192
export const DEFAULT_EMBEDDING_DIMENSIONS = 1024

export interface EmbeddingEntry extends RequestDecorations {
  id: string
  name: string
  baseUrl: string
  apiKey: string
  dimensions: number
  active: boolean
}

type StoredEntry = Record<string, unknown> | null | undefined

/** An entry of a built-in model that no longer exists. */
function isLegacyBuiltinEmbeddingEntry(entry: StoredEntry): boolean {
  return (
    entry?.builtin === true ||
    String(entry?.id ?? '').startsWith('embedding-builtin-') ||
    trimmed(entry?.baseUrl) === '内置'
  )
}

export function normalizeEmbeddingEntry(entry: StoredEntry, index: number): EmbeddingEntry {
  const { id, name, baseUrl, apiKey, dimensions, active, headers, authMode, userAgent } = entry ?? {}
  const size = Number(dimensions) || DEFAULT_EMBEDDING_DIMENSIONS
  const normal: EmbeddingEntry = {
    // From the position, not from a clock: the same stored list must always get the same ids.
    id: String(id ?? '') || `embedding-${index + 1}`,
    name: trimmed(name),
    baseUrl: trimmed(baseUrl),
    apiKey: trimmed(apiKey),
    dimensions: Math.min(EMBEDDING_DIMENSIONS_MAX, Math.max(EMBEDDING_DIMENSIONS_MIN, size)),
    active: active === true,
  }
  if (isFilled(headers)) normal.headers = headers
  if (isFilled(authMode)) normal.authMode = trimmed(authMode)
  if (isFilled(userAgent)) normal.userAgent = trimmed(userAgent)
  return normal
}

/** `raw` is the object as stored; it only tells whether the file has a list at all, since `merged` always has one. */
export function normalizeEmbeddingModels(raw: unknown, merged: ModelSettingsInput): EmbeddingEntry[] {
  const entries = storedEntries(raw, merged)
    .filter((entry) => !isLegacyBuiltinEmbeddingEntry(entry))
    .map(normalizeEmbeddingEntry)
    .filter((entry) => entry.name && entry.baseUrl)
    .filter((entry) => !(entry.id === 'embedding-default' && entry.name === 'text-embedding-v4'))
  const firstActive = entries.findIndex((entry) => entry.active)
  return entries.map((entry, index) => ({ ...entry, active: index === firstActive }))
}

function storedEntries(raw: unknown, merged: ModelSettingsInput): StoredEntry[] {
  if (raw && typeof raw === 'object' && Object.hasOwn(raw, 'embeddingModels')) {
    const { embeddingModels } = raw as { embeddingModels: unknown }
    return Array.isArray(embeddingModels) ? embeddingModels : []
  }
  if (!trimmed(merged?.embeddingModel) && !trimmed(merged?.embeddingBaseUrl)) return []
  return [
    {
      id: 'embedding-legacy',
      name: merged?.embeddingModel,
      baseUrl: merged?.embeddingBaseUrl,
      apiKey: merged?.embeddingApiKey,
      dimensions: merged?.embeddingDimensions,
      active: merged?.embeddingEnabled !== false,
    },
  ]
}

/** Writes the list and the copy of its active entry into `settings` and returns that same object. */
export function applyActiveEmbedding<T extends Partial<ModelSettings>>(
  settings: T | null | undefined,
  list: EmbeddingEntry[],
): T & Pick<ModelSettings, 'embeddingModels' | 'embeddingEnabled'> {
  const embeddingModels = Array.isArray(list) ? list : []
  const active = embeddingModels.find((entry) => entry.active)
  return Object.assign(settings ?? ({} as T), {
    embeddingModels,
    embeddingEnabled: Boolean(active),
    embeddingModel: active?.name ?? '',
    embeddingBaseUrl: active?.baseUrl ?? '',
    embeddingApiKey: active?.apiKey ?? '',
    embeddingDimensions: active?.dimensions || DEFAULT_EMBEDDING_DIMENSIONS,
  })
}
