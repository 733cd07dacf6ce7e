// From model settings and a route to the endpoint, key, model name and headers of one request.
// Nothing here reads a file or keeps a copy, so a changed setting counts from the next call on.
import { fieldsOf, isRecord, trimmed } from '../base/unknown-value.ts'
import { type ConfiguredHeaders, type HeaderMap, normalizeConfiguredHeaders } from '../llm/llm-request.ts'
import type { ModelRuntimeValues } from './model-runtime-presets.ts'
import type { EmbeddingEntry } from './model-settings-embedding.ts'

export type ModelModality = 'text' | 'vision' | 'speech' | 'tts'

/** How a row of the settings wants its requests dressed, as stored. */
export interface RequestDecorations {
  /**
   * Kept raw as stored. `requestOptionsFrom` normalises it, and a row whose headers come out empty
   * passes none on.
   */
  headers?: ConfiguredHeaders
  /**
   * Two values have an effect in this module: 'bearer' is the default and gets dropped by
   * `requestOptionsFrom`, and 'none' lets a row without a key pass as usable.
   */
  authMode?: string
  userAgent?: string
}

export interface ModelSupplier extends RequestDecorations {
  id: string
  name?: string
  baseUrl?: string
  apiKey?: string
  contextTier?: string
  // The key order of these maps is the user's order of preference.
  enabledModels?: Record<string, boolean>
  modelModalities?: Record<string, string>
  contextTierByModel?: Record<string, string>
  thinkingSupportByModel?: Record<string, string>
  /** Only where the maps can't hold that order: see model-order.ts. */
  modelOrder?: string[]
}

export interface CustomModel extends RequestDecorations {
  id: string
  name?: string
  baseUrl?: string
  apiKey?: string
  /**
   * Blank counts as text. 'speech' and 'tts' rows never become the default text model by their
   * place in the list, and 'vision' rows are tried last.
   */
  kind?: string
  modalitySetting?: string
  contextTier?: string
  contextWindow?: number
  voice?: string
  format?: string
  thinkingSupport?: string
  channelPolicy?: unknown
}

export const MODEL_SETTINGS_FILE = 'model-settings.json'

/** The content of that file after normalisation; every key is in plain text here. */
export interface ModelSettings extends ModelRuntimeValues, RequestDecorations {
  textModel: string
  model?: string
  baseUrl: string
  apiKey: string
  builtinBaseUrl: string
  builtinApiKey: string
  system: string
  maxTokens: number
  modelSuppliers?: ModelSupplier[]
  customModels?: CustomModel[]
  embeddingModels: EmbeddingEntry[]
  embeddingEnabled: boolean
  embeddingModel: string
  embeddingBaseUrl: string
  embeddingApiKey: string
  embeddingDimensions: number
  embeddingProvider?: string
  embeddingDisabled?: boolean
  reviewerEnabled: boolean
  reviewerModel: string
  reviewerBaseUrl: string
  reviewerApiKey: string
  graphAutoIncremental: boolean
  codebaseAutoIncremental: boolean
  indexSemanticSearch: boolean
  speechWhisperModel: string
  speechLanguage: string
  speechBaseUrl?: string
  speechApiKey?: string
  ttsAutoRead: boolean
  channelPolicyByModel?: Record<string, unknown>
  shortcuts?: Record<string, string>
}

/** What the resolvers accept: any part of the settings, or none. */
export type ModelSettingsInput = Partial<ModelSettings> | null | undefined

/**
 * The four shapes that `parseModelRoute` yields. `resolveApiConfigForRoute` switches over `kind`
 * without a default branch, so a new shape needs its own case there.
 */
export type ParsedModelRoute =
  | { kind: 'default' }
  | { kind: 'custom'; customId: string }
  | { kind: 'builtin'; supplierId: string; modelId: string }
  | { kind: 'plain'; name: string }

export interface RequestOptions {
  headers?: HeaderMap
  authMode?: string
  userAgent?: string
}

export interface ApiConfig extends RequestOptions {
  baseUrl: string
  apiKey: string
  model: string
}

const NON_CHAT_MODALITIES: ReadonlySet<string> = new Set(['speech', 'tts'])
/**
 * At least one character must follow the colon, so a lone "custom:" is read as a plain model name.
 * The `s` flag lets an id contain line breaks.
 */
const CUSTOM_ROUTE_RE = /^(?:auto-)?custom:(.+)$/s
/**
 * Takes the bare word or the word with a colon. A model called "builtin-x" therefore stays a plain
 * name.
 */
const BUILTIN_ROUTE_RE = /^(?:auto-)?builtin(?::|$)/

export const isNonChatModality = (kind: unknown) => NON_CHAT_MODALITIES.has(trimmed(kind))

/**
 * Any kind other than vision, speech and tts passes as text, an unknown one included.
 */
function isTextCustomModel(model: CustomModel): boolean {
  const kind = trimmed(model.kind) || 'text'
  return kind !== 'vision' && !isNonChatModality(kind)
}

export const listSuppliers = (settings: ModelSettingsInput): ModelSupplier[] => rows(settings?.modelSuppliers)
export const listCustomModels = (settings: ModelSettingsInput): CustomModel[] => rows(settings?.customModels)

/**
 * Settings may come from a file in any shape: what is not an array counts as empty, and null
 * entries are dropped, so callers can read fields of a row without a check.
 */
function rows<T>(list: T[] | undefined): T[] {
  return Array.isArray(list) ? list.filter(Boolean) : []
}

/**
 * Never fails: text that fits neither prefix comes back as a plain name, and blank or missing text
 * as the default route. Whether the named row exists is left to the resolvers.
 */
export function parseModelRoute(route: string | null | undefined): ParsedModelRoute {
  const text = trimmed(route)
  if (!text) return { kind: 'default' }
  const customId = CUSTOM_ROUTE_RE.exec(text)?.[1]
  if (customId) return { kind: 'custom', customId }
  if (!BUILTIN_ROUTE_RE.test(text)) return { kind: 'plain', name: text }
  // Just the first colon splits, because model ids may contain colons themselves:
  // "auto-builtin:s1:m:8b" leaves "s1:m:8b", which gives supplier "s1" and model "m:8b".
  const rest = text.replace(/^auto-/, '').slice('builtin:'.length)
  const colon = rest.indexOf(':')
  // Without a colon, `colon` is -1. `Math.max` then makes the supplier id empty, where a plain
  // slice to -1 would return the text less its last character; the whole rest becomes the model
  // id.
  return { kind: 'builtin', supplierId: rest.slice(0, Math.max(colon, 0)), modelId: rest.slice(colon + 1) }
}

/** All three maps count: `enabledModels` only holds the models whose switch the user has touched. */
export const MODEL_MAPS = ['enabledModels', 'modelModalities', 'contextTierByModel'] as const

/**
 * Ids in `modelOrder` come first, but just those that a map still holds, then the others in map
 * order. With `modelOrder` ['b', 'x'] and maps holding a and b, the result is ['b', 'a']. The
 * position matters, since `pickSupplierModelId` takes the first match.
 */
export function supplierModelIds(supplier: ModelSupplier | null | undefined): string[] {
  const ids = new Set(MODEL_MAPS.flatMap((map) => Object.keys(fieldsOf(supplier?.[map]))))
  const ordered = (supplier?.modelOrder ?? []).filter((id) => ids.has(id))
  return [...new Set([...ordered, ...ids])].filter(Boolean)
}

/**
 * A model is on unless its own entry is exactly `false`, so one that appears in another map alone
 * counts as enabled.
 */
export function isSupplierModelEnabled(supplier: ModelSupplier | null | undefined, modelId: string): boolean {
  if (!supplier || typeof supplier !== 'object' || !modelId) return false
  const { enabledModels } = supplier
  return !(isRecord(enabledModels) && Object.hasOwn(enabledModels, modelId) && enabledModels[modelId] === false)
}

/**
 * Prefers the first enabled model that is not declared as speech or tts. If all enabled ones are,
 * the first of them is taken, and with none enabled the name is empty.
 */
export function pickSupplierModelId(supplier: ModelSupplier | null | undefined): string {
  const enabled = supplierModelIds(supplier).filter((id) => isSupplierModelEnabled(supplier, id))
  const modalities = supplier?.modelModalities
  return enabled.find((id) => !(isRecord(modalities) && isNonChatModality(modalities[id]))) ?? enabled[0] ?? ''
}

/**
 * Leaves out blank fields instead of setting them to undefined. `mergedRequestOptions` relies on
 * that: a present but undefined field would overwrite the fallback's value in the spread.
 */
export function requestOptionsFrom(row: RequestDecorations | null | undefined): RequestOptions {
  if (!row || typeof row !== 'object') return {}
  const options: RequestOptions = {}
  const headers = normalizeConfiguredHeaders(row.headers)
  if (Object.keys(headers).length) options.headers = headers
  const authMode = trimmed(row.authMode)
  if (authMode && authMode !== 'bearer') options.authMode = authMode
  const userAgent = trimmed(row.userAgent)
  if (userAgent) options.userAgent = userAgent
  return options
}

function mergedRequestOptions(
  primary: RequestDecorations | null | undefined,
  fallback: RequestDecorations | null | undefined,
): RequestOptions {
  const own = requestOptionsFrom(primary)
  const base = requestOptionsFrom(fallback)
  const merged = { ...base, ...own }
  // The spread above replaces `headers` as a whole, so they are joined again name by name. With
  // base {A: 1, B: 2} and own {B: 3} the request carries A: 1 and B: 3.
  if (base.headers && own.headers) merged.headers = { ...base.headers, ...own.headers }
  return merged
}

/**
 * Called without arguments it gives the empty configuration, with three empty strings. The
 * resolvers use that for "nothing found", and `isUsableApiConfig` rejects it because it has no
 * address.
 */
export function asConfig(
  baseUrl?: string | null,
  apiKey?: string | null,
  model?: string | null,
  extra?: RequestOptions | null,
): ApiConfig {
  const config: ApiConfig = { baseUrl: trimmed(baseUrl), apiKey: trimmed(apiKey), model: trimmed(model) }
  if (extra?.headers && Object.keys(extra.headers).length) config.headers = extra.headers
  const authMode = trimmed(extra?.authMode)
  if (authMode) config.authMode = authMode
  const userAgent = trimmed(extra?.userAgent)
  if (userAgent) config.userAgent = userAgent
  return config
}

type Access = Partial<Pick<ApiConfig, 'baseUrl' | 'apiKey' | 'authMode'>>

/** An endpoint that is declared to take no authentication would never be sent a key. */
export const lacksApiKey = ({ apiKey, authMode }: Access) =>
  !trimmed(apiKey) && trimmed(authMode).toLowerCase() !== 'none'

/**
 * Doesn't look at the model name: a configuration can be usable here and still have an empty
 * `model`.
 */
export const isUsableApiConfig = (config: Access) => Boolean(trimmed(config.baseUrl)) && !lacksApiKey(config)

export type Endpoint = Pick<ApiConfig, 'baseUrl' | 'apiKey'>

/** The fallback's key goes only to the fallback's address. */
export function endpointOr(own: Partial<Endpoint>, fallback: Partial<Endpoint> | null | undefined): Endpoint {
  // The addresses are compared as trimmed text, so even a trailing slash makes them differ. An own
  // address A without a key, next to a fallback B with one, ends as A with an empty key; an own
  // key without an address goes to the fallback's address.
  const baseUrl = trimmed(own.baseUrl) || trimmed(fallback?.baseUrl)
  return {
    baseUrl,
    apiKey: trimmed(own.apiKey) || (baseUrl === trimmed(fallback?.baseUrl) ? trimmed(fallback?.apiKey) : ''),
  }
}

/**
 * The default applies to `undefined` but not to an empty string, so a caller that wants the model
 * picked must pass `undefined`.
 */
const supplierConfig = (supplier: ModelSupplier, model = pickSupplierModelId(supplier)) =>
  asConfig(supplier.baseUrl, supplier.apiKey, model, requestOptionsFrom(supplier))

const topLevelConfig = (settings: ModelSettingsInput) =>
  asConfig(settings?.baseUrl, settings?.apiKey, settings?.textModel, requestOptionsFrom(settings))

const builtinConfig = (settings: ModelSettingsInput) =>
  asConfig(settings?.builtinBaseUrl, settings?.builtinApiKey, settings?.textModel, requestOptionsFrom(settings))

/**
 * The stored id is turned into text first, so a numeric 7 in the file matches a route that says
 * "7".
 */
export const findSupplier = (settings: ModelSettingsInput, id: string) =>
  listSuppliers(settings).find((supplier) => String(supplier.id ?? '') === id)

export const findCustomModel = (settings: ModelSettingsInput, id: string) =>
  listCustomModels(settings).find((model) => String(model.id ?? '') === id)

/** The first usable supplier that declares this model and has it switched on. */
function findModelSupplier(settings: ModelSettingsInput, modelId: string): ModelSupplier | undefined {
  // All three conditions must hold for the same supplier. One that declares the model but lacks a
  // key is passed over in favour of a later one that can serve it.
  return listSuppliers(settings).find(
    (supplier) =>
      isUsableApiConfig(supplier) &&
      supplierModelIds(supplier).includes(modelId) &&
      isSupplierModelEnabled(supplier, modelId),
  )
}

/** Who a bare model name means: a defined model, else the supplier that the request will go to. */
export function matchPlainRoute(
  settings: ModelSettingsInput,
  name: string,
): { custom: CustomModel } | { supplier: ModelSupplier } | undefined {
  // Needs no usable endpoint here, because `customConfig` fills in a missing address or key from
  // the top level of the settings.
  const custom = listCustomModels(settings).find((model) => model.name === name)
  if (custom) return { custom }
  const supplier = findModelSupplier(settings, name)
  return supplier && { supplier }
}

export function resolveSupplierApiConfig(settings: ModelSettingsInput, supplierId?: string | null): ApiConfig {
  const id = trimmed(supplierId)
  if (id) {
    const named = findSupplier(settings, id)
    // An id that matches nothing gives the empty configuration, not the next supplier. A supplier
    // that is found is returned even if it has no key, so the caller has to check.
    return named ? supplierConfig(named) : asConfig()
  }
  const usable = listSuppliers(settings).find(isUsableApiConfig)
  return usable ? supplierConfig(usable) : builtinConfig(settings)
}

/** A default model that the user wrote down wins over the order of the suppliers. */
function resolveExplicitDefaultModel(settings: ModelSettingsInput): ApiConfig | undefined {
  const model = trimmed(settings?.textModel)
  if (!model) return undefined
  const supplier = findModelSupplier(settings, model)
  if (supplier) return supplierConfig(supplier, model)
  // The row must be usable by itself, since its endpoint is taken as it stands, without the
  // top-level fallback that `customConfig` applies.
  const custom = listCustomModels(settings).find((row) => trimmed(row.name) === model && isUsableApiConfig(row))
  return custom && asConfig(custom.baseUrl, custom.apiKey, model, requestOptionsFrom(custom))
}

/**
 * Tries the written-down default model, then the first usable supplier, then the candidates below
 * in their order. The order decides which account a request without a route goes to.
 */
export function resolveDefaultApiConfig(settings: ModelSettingsInput): ApiConfig {
  const explicit = resolveExplicitDefaultModel(settings)
  if (explicit) return explicit
  const supplier = listSuppliers(settings).find(isUsableApiConfig)
  if (supplier) return supplierConfig(supplier)
  const configsOf = (models: CustomModel[]) =>
    models.map((model) => asConfig(model.baseUrl, model.apiKey, model.name, requestOptionsFrom(model)))
  const builtin = builtinConfig(settings)
  const candidates = [
    ...configsOf(listCustomModels(settings).filter(isTextCustomModel)),
    topLevelConfig(settings),
    builtin,
    // The editor gives a new model this type, so it is often the only one.
    ...configsOf(listCustomModels(settings).filter(({ kind }) => kind === 'vision')),
  ]
  // With no usable candidate the builtin configuration is returned all the same, possibly with an
  // empty address. Callers must test the result with `isUsableApiConfig`.
  return candidates.find(isUsableApiConfig) ?? builtin
}

function customConfig(settings: ModelSettingsInput, custom: CustomModel): ApiConfig {
  const { baseUrl, apiKey } = endpointOr(custom, settings)
  return asConfig(baseUrl, apiKey, custom.name, mergedRequestOptions(custom, settings))
}

/** Strict: a route to something that no longer exists gives an empty configuration instead of another endpoint. */
export function resolveApiConfigForRoute(
  settings: ModelSettingsInput,
  route: string | null | undefined,
  options?: { strict?: boolean } | null,
): ApiConfig {
  // Has no effect on the default route, nor on a builtin route that names a supplier: an unknown
  // supplier gives the empty configuration in both modes.
  const strict = options?.strict === true
  const parsed = parseModelRoute(route)
  switch (parsed.kind) {
    case 'default':
      return resolveDefaultApiConfig(settings)
    case 'custom': {
      const custom = findCustomModel(settings, parsed.customId)
      if (custom) return customConfig(settings, custom)
      return strict ? asConfig() : resolveDefaultApiConfig(settings)
    }
    case 'builtin': {
      const supplierId = parsed.supplierId.trim()
      if (supplierId) {
        const supplier = findSupplier(settings, supplierId)
        // A route such as "builtin:s1:" has an empty model part. `|| undefined` turns it into a
        // missing argument, so that `supplierConfig` picks a model itself.
        return supplier ? supplierConfig(supplier, parsed.modelId.trim() || undefined) : asConfig()
      }
      const config = resolveSupplierApiConfig(settings)
      return strict || isUsableApiConfig(config) ? config : resolveDefaultApiConfig(settings)
    }
    case 'plain': {
      const match = matchPlainRoute(settings, parsed.name)
      if (match)
        return 'custom' in match ? customConfig(settings, match.custom) : supplierConfig(match.supplier, parsed.name)
      if (!strict) return resolveDefaultApiConfig(settings)
      // The last resort in strict mode is the single endpoint at the top level. Its `model` is
      // `textModel`, not the name asked for; `resolveTextApiConfig` puts that name back when it
      // came as `model`.
      const single = topLevelConfig(settings)
      return isUsableApiConfig(single) ? single : asConfig()
    }
  }
}
