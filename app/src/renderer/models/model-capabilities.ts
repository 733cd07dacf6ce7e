// The modalities of models: their labels, which model takes pictures, and which one transcribes or reads aloud.

import { normalizeModalitySetting } from '../../foundation/settings/context-tier.ts'
import {
  type ApiConfig,
  asConfig,
  type CustomModel,
  endpointOr,
  findSupplier,
  isSupplierModelEnabled,
  type ModelModality,
  type ModelSupplier,
  requestOptionsFrom,
  supplierModelIds,
} from '../../foundation/settings/model-api-config.ts'
import { DEFAULTS } from '../../foundation/settings/model-settings-defaults.ts'
import { t } from '../ui/i18n.ts'
import type { PageSettings } from './normalize-settings.ts'

/**
 * Answers what a configured model can do and which one serves a given modality. Models come from
 * two places, the user's own rows and the suppliers' lists, and each is named by a route,
 * "custom:…" or "builtin:…". `pickModel` looks through the user's rows first and the suppliers
 * after that, and the functions at the end turn its pick into a request configuration. Nothing is
 * stored here: each answer is worked out from the settings passed in.
 */
export const MODALITY_OPTIONS: readonly ModelModality[] = ['text', 'vision', 'speech', 'tts']
/** What the editors give a new model. A stored model that declares nothing counts as text. */
export const DEFAULT_MODALITY: ModelModality = 'vision'

/** Keys of the message table. */
export const MODALITY_LABELS = {
  text: { label: 'modality_text', short: 'modality_text' },
  vision: { label: 'modality_vision', short: 'modality_vision' },
  speech: { label: 'modality_speech', short: 'modality_speech_short' },
  tts: { label: 'modality_tts', short: 'modality_tts_short' },
} as const

/**
 * A chosen model with all that a request to it needs. `supplierId` is set only when the source is
 * a supplier.
 */
interface ModalityModelPick {
  model: string
  route: string
  source: 'custom' | 'supplier'
  supplierId?: string
  apiConfig: ApiConfig
  /** For reading aloud; empty leaves them to the server. */
  voice: string
  format: string
}

export const builtinRouteKey = (supplierId: string, modelId: string) => `builtin:${supplierId}:${modelId}`

/** Null for any other route, also for one that Auto chose. Older routes name no supplier. */
export function parseBuiltinRoute(route: string): { supplierId?: string; modelId: string } | null {
  // The supplier ends at the first colon, and the model keeps the others: "builtin:s1:m:7b" gives
  // "s1" and "m:7b". The older "builtin:m" gives only the model. Without a match `modelId` is
  // undefined, which is told apart from the empty name in "builtin:".
  const [, supplierId, modelId] = /^builtin:(?:([^:]*):)?(.*)$/s.exec(route) ?? []
  return modelId === undefined ? null : { supplierId, modelId }
}

const effectiveCustomModelKind = (model: CustomModel) => normalizeModalitySetting(model.modalitySetting, model.kind)

/**
 * A missing supplier and a model without an entry are both normalised from undefined, so callers
 * need not test for them.
 */
export const getSupplierModelModality = (supplier: ModelSupplier | null | undefined, modelId: string) =>
  normalizeModalitySetting(supplier?.modelModalities?.[modelId])

function describeSupplierModelModality(modality: unknown) {
  const kind = normalizeModalitySetting(modality)
  return { label: t(MODALITY_LABELS[kind].label), short: t(MODALITY_LABELS[kind].short), kind }
}

export const describeCustomModelModality = (model: CustomModel) =>
  describeSupplierModelModality(effectiveCustomModelKind(model))

/** Such as "全模态×2 · 转写×1"; text models are not counted. */
export function supplierModalitySummary(supplier: ModelSupplier): string {
  // Disabled models are left out before counting. The order of the result follows
  // `MODALITY_OPTIONS`, not the supplier's list.
  const kinds = Object.keys(supplier.enabledModels ?? {})
    .filter((id) => isSupplierModelEnabled(supplier, id))
    .map((id) => getSupplierModelModality(supplier, id))
  return MODALITY_OPTIONS.filter((kind) => kind !== 'text' && kinds.includes(kind))
    .map((kind) => `${t(MODALITY_LABELS[kind].short)}×${kinds.filter((other) => other === kind).length}`)
    .join(' · ')
}

/**
 * The match is exact: a vision model is not offered for "text", nor a disabled one for anything.
 */
const supplierOffers = (supplier: ModelSupplier, modelId: string, modality: ModelModality) =>
  isSupplierModelEnabled(supplier, modelId) && getSupplierModelModality(supplier, modelId) === modality

/** The row that the route names decides: two rows may share a model's name and differ in what they declare. */
export function modelSupportsMultimodalInSettings(settings: PageSettings, modelId: string, route = ''): boolean {
  const name = modelId.trim()
  if (!name) return false
  // A route that Auto chose is judged like the plain one: "auto-builtin:s1:m" is looked up as
  // "builtin:s1:m".
  const plainRoute = route.replace(/^auto-/, '')
  const builtin = parseBuiltinRoute(plainRoute)
  const supplier = builtin?.supplierId && findSupplier(settings, builtin.supplierId)
  // Final, even when it is false: another row of the same name must not lend this one its
  // pictures. Only a route whose supplier is not found goes on to the search by name.
  if (supplier && builtin.modelId) return supplierOffers(supplier, builtin.modelId, 'vision')
  const custom =
    settings.customModels.find(({ id }) => plainRoute === `custom:${id}`) ??
    settings.customModels.find((model) => model.name === name || model.id === name)
  if (custom) return custom.kind === 'vision'
  // With no row to go by, one supplier that offers the name with vision is enough.
  return settings.modelSuppliers.some((other) => supplierOffers(other, name, 'vision'))
}

const rowConfig = (row: ModelSupplier | CustomModel) => asConfig(row.baseUrl, row.apiKey, '', requestOptionsFrom(row))

function findSupplierModelByModality(settings: PageSettings, modality: ModelModality): ModalityModelPick | null {
  for (const supplier of settings.modelSuppliers) {
    // The first supplier in the list with a fitting model wins, and within it the first such
    // model, so the order of the settings decides.
    const model = supplierModelIds(supplier).find((id) => supplierOffers(supplier, id, modality))
    if (!model) continue
    const route = builtinRouteKey(supplier.id, model)
    return {
      model,
      route,
      source: 'supplier',
      supplierId: supplier.id,
      apiConfig: rowConfig(supplier),
      voice: '',
      format: '',
    }
  }
  return null
}

function pickModel(settings: PageSettings, modality: ModelModality): ModalityModelPick | null {
  // A row without an address can't be called and is passed over, in favour of a later row or a
  // supplier's model.
  const custom = settings.customModels.find(({ kind, baseUrl }) => kind === modality && baseUrl)
  if (!custom) return findSupplierModelByModality(settings, modality)
  const { id, name, voice = '', format = '' } = custom
  // The request carries the row's name, but the route its id, since two rows may share a name.
  return { model: name, route: `custom:${id}`, source: 'custom', apiConfig: rowConfig(custom), voice, format }
}

const pickSpeechModel = (settings: PageSettings) => pickModel(settings, 'speech')
/** A transcription model never stands in: it gives no sound. */
export const pickTtsModel = (settings: PageSettings) => pickModel(settings, 'tts')

/**
 * Always gives a configuration: without a speech model it is built from the separate speech
 * fields, with a default for the model's name.
 */
export function getSpeechApiConfigFromSettings(settings: PageSettings) {
  const pick = pickSpeechModel(settings)
  if (pick) return { ...pick.apiConfig, model: pick.model }
  const endpoint = endpointOr({ baseUrl: settings.speechBaseUrl, apiKey: settings.speechApiKey }, settings)
  return { ...endpoint, model: settings.speechWhisperModel || DEFAULTS.speechWhisperModel }
}

/**
 * Null when no model reads aloud. Unlike transcription there is no fallback, so the caller has to
 * handle it.
 */
export function getTtsApiConfigFromSettings(settings: PageSettings) {
  const pick = pickTtsModel(settings)
  return pick && { ...pick.apiConfig, model: pick.model, voice: pick.voice, format: pick.format }
}
