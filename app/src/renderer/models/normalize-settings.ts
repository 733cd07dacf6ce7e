// The normal form of the model settings as the page edits them: the lists are the truth, the single fields follow.
import { fieldsOf, isFilled, isGiven, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import {
  CONTEXT_WINDOW_FLOOR,
  normalizeContextTierId,
  normalizeModalitySetting,
} from '../../foundation/settings/context-tier.ts'
import {
  type CustomModel,
  endpointOr,
  type ModelModality,
  type ModelSettings,
  type ModelSupplier,
  type RequestDecorations,
} from '../../foundation/settings/model-api-config.ts'
import type { ContextTierId } from '../../foundation/settings/model-runtime-presets.ts'
import { clampModelRuntimeValue } from '../../foundation/settings/model-runtime-schema.ts'
import { DEFAULTS, normalizeModelSettings } from '../../foundation/settings/model-settings-defaults.ts'
import { normalizeThinkingSupport } from '../../foundation/settings/thinking-effort.ts'

export interface PageSupplier extends ModelSupplier {
  name: string
  baseUrl: string
  apiKey: string
  contextTier: ContextTierId
  enabledModels: Record<string, boolean>
  modelModalities: Record<string, ModelModality>
  contextTierByModel: Record<string, ContextTierId>
  thinkingSupportByModel: Record<string, 'supported' | 'unsupported'>
}

export interface PageCustomModel extends CustomModel {
  name: string
  baseUrl: string
  apiKey: string
  kind: ModelModality
  modalitySetting: ModelModality
}

export interface PageSettings extends ModelSettings {
  modelSuppliers: PageSupplier[]
  customModels: PageCustomModel[]
  speechBaseUrl: string
  speechApiKey: string
  shortcuts: Record<string, string>
}

/** For these a stored null means "not set"; for window and output it is a number, and ends at their minimum. */
const NULL_IS_DEFAULT = ['contextReserveTokens', 'compactionTriggerRatio', 'agentToolCallLimit', 'agentMaxRounds']

/** Entries whose value comes out empty are dropped. */
function mapValues<T extends string>(map: unknown, change: (value: unknown) => T | ''): Record<string, T> {
  return Object.fromEntries(
    Object.entries(fieldsOf(map)).flatMap(([key, value]) => {
      const changed = change(value)
      return key && changed ? [[key, changed]] : []
    }),
  )
}

function decorationsOf({ headers, authMode, userAgent }: Record<string, unknown>): RequestDecorations {
  return {
    ...(isFilled(headers) && { headers }),
    ...(isFilled(authMode) && { authMode: trimmed(authMode) }),
    ...(isFilled(userAgent) && { userAgent: trimmed(userAgent) }),
  }
}

export function normalizeSupplierEntry(entry: unknown, position: number): PageSupplier {
  const stored = fieldsOf(entry)
  const switches = Object.entries(fieldsOf(stored.enabledModels))
  return {
    id: textOf(stored.id) || `supplier-${position + 1}`,
    name: trimmed(stored.name),
    baseUrl: trimmed(stored.baseUrl),
    apiKey: trimmed(stored.apiKey),
    contextTier: normalizeContextTierId(stored.contextTier),
    enabledModels: Object.fromEntries(switches.map(([id, enabled]) => [id, enabled !== false])),
    modelModalities: mapValues(stored.modelModalities, (value) => normalizeModalitySetting(value)),
    contextTierByModel: mapValues(stored.contextTierByModel, (value) => normalizeContextTierId(value, '')),
    thinkingSupportByModel: mapValues(stored.thinkingSupportByModel, normalizeThinkingSupport),
    ...(Array.isArray(stored.modelOrder) && { modelOrder: stored.modelOrder.map(textOf) }),
    ...decorationsOf(stored),
  }
}

function normalizeCustomModel(entry: unknown, position: number): PageCustomModel {
  const stored = fieldsOf(entry)
  const kind = normalizeModalitySetting(stored.modalitySetting, stored.kind)
  const contextTier = normalizeContextTierId(stored.contextTier, '')
  const ownWindow = Number(stored.contextWindow)
  const hasOwnWindow = Number.isFinite(ownWindow) && ownWindow >= CONTEXT_WINDOW_FLOOR
  const voice = kind === 'tts' ? trimmed(stored.voice) : ''
  const format = kind === 'tts' ? trimmed(stored.format) : ''
  const thinkingSupport = normalizeThinkingSupport(stored.thinkingSupport)
  return {
    id: textOf(stored.id) || `model-${position + 1}`,
    name: trimmed(stored.name),
    baseUrl: trimmed(stored.baseUrl),
    apiKey: trimmed(stored.apiKey),
    modalitySetting: kind,
    ...(contextTier && { contextTier }),
    ...(hasOwnWindow && { contextWindow: clampModelRuntimeValue('contextWindow', ownWindow) }),
    kind,
    ...decorationsOf(stored),
    ...(voice && { voice }),
    ...(format && { format }),
    ...(thinkingSupport && { thinkingSupport }),
    // Written into the file by hand; no editor shows it, and a save must not cost it.
    ...(isGiven(stored.channelPolicy) && { channelPolicy: stored.channelPolicy }),
  }
}

/** Settings from before there were lists have their one supplier in single fields. */
function suppliersOf({ modelSuppliers, builtinBaseUrl, builtinApiKey }: ModelSettings): PageSupplier[] {
  const entries: readonly unknown[] = Array.isArray(modelSuppliers)
    ? modelSuppliers
    : [{ id: 'supplier-default', baseUrl: builtinBaseUrl, apiKey: builtinApiKey }]
  return entries.map(normalizeSupplierEntry).filter((supplier) => supplier.baseUrl)
}

/** And likewise their one model. */
function customModelsOf({ customModels, textModel, baseUrl, apiKey }: ModelSettings): PageCustomModel[] {
  const isLegacy = !isGiven(customModels) && trimmed(baseUrl)
  const entries = isLegacy ? [{ id: 'legacy-text', name: textModel, baseUrl, apiKey }] : listOf(customModels)
  return entries.map(normalizeCustomModel).filter((model) => model.name)
}

function speechFieldsOf(base: ModelSettings, models: PageCustomModel[], textModel: PageCustomModel | undefined) {
  const model = models.find(({ kind }) => kind === 'speech')
  if (!model)
    return {
      speechWhisperModel: trimmed(base.speechWhisperModel) || DEFAULTS.speechWhisperModel,
      speechBaseUrl: textOf(base.speechBaseUrl),
      speechApiKey: textOf(base.speechApiKey),
    }
  const { baseUrl, apiKey } = endpointOr(model, textModel)
  return { speechWhisperModel: model.name, speechBaseUrl: baseUrl, speechApiKey: apiKey }
}

export function normalizeSettings(raw: unknown): PageSettings {
  const stored = { ...fieldsOf(raw) }
  for (const key of NULL_IS_DEFAULT) if (!isGiven(stored[key])) delete stored[key]
  const base = normalizeModelSettings(stored)
  const modelSuppliers = suppliersOf(base)
  const customModels = customModelsOf(base)
  const textModel = customModels.find(({ kind }) => kind === 'text')
  const temperature = Number(stored.temperature)
  return {
    ...base,
    temperature: Number.isFinite(temperature) ? temperature : DEFAULTS.temperature,
    ttsAutoRead: stored.ttsAutoRead === true,
    shortcuts: mapValues(stored.shortcuts, (combo) => (typeof combo === 'string' ? combo.trim() : '')),
    modelSuppliers,
    builtinBaseUrl: modelSuppliers[0]?.baseUrl ?? '',
    builtinApiKey: modelSuppliers[0]?.apiKey ?? '',
    customModels,
    textModel: textModel?.name ?? trimmed(base.textModel),
    baseUrl: textModel?.baseUrl ?? '',
    apiKey: textModel?.apiKey ?? '',
    ...speechFieldsOf(base, customModels, textModel),
  }
}
