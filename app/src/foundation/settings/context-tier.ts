// The list of context tiers with their one normaliser, and the facts of a model route: name, modality, window, tier.
// What the settings declare decides; the model's name is read for clues only where they declare nothing.
import { trimmed } from '../base/unknown-value.ts'
import {
  type CustomModel,
  findCustomModel,
  findSupplier,
  isUsableApiConfig,
  listSuppliers,
  type ModelModality,
  type ModelSettingsInput,
  type ModelSupplier,
  matchPlainRoute,
  type ParsedModelRoute,
  parseModelRoute,
} from './model-api-config.ts'
import { type ContextTierId, MODEL_RUNTIME_PRESETS, remapLegacyContextTierId } from './model-runtime-presets.ts'
import { compaction } from './shared-constants.ts'

export const CONTEXT_WINDOW_FLOOR = compaction.contextWindowFloorTokens

export interface ModelFacts {
  route: string
  kind: ParsedModelRoute['kind']
  supplierId: string
  modelId: string
  customId: string
  modality: ModelModality
  /** The model's own window; null: the tier's window counts. */
  contextWindow: number | null
  contextTierId: ContextTierId
}

const TIER_IDS: readonly ContextTierId[] = MODEL_RUNTIME_PRESETS.map((preset) => preset.id)

export function isValidContextTierId(id: unknown): boolean {
  return (TIER_IDS as readonly string[]).includes(trimmed(id))
}

/** Pass an empty fallback to learn that there is no valid tier. */
export function normalizeContextTierId(value: unknown): ContextTierId
export function normalizeContextTierId<T extends string>(value: unknown, fallback: T): ContextTierId | T
export function normalizeContextTierId(value: unknown, fallback = 'default'): string {
  const id = remapLegacyContextTierId(value)
  return isValidContextTierId(id) ? id : fallback
}

// The first match decides, so a size in the name beats the family it belongs to.
const NAME_TIERS: readonly [RegExp, ContextTierId][] = [
  [/\b2[\s_-]?m\b|\b2000k\b/, 'ctx-2m'],
  [/\b1[\s_-]?m\b|\b1000k\b/, 'ctx-1m'],
  [/\b512k\b/, 'ctx-512k'],
  [/\b200k\b/, 'ctx-200k'],
  [/\b128k\b/, 'ctx-128k'],
  [/\b64k\b/, 'ctx-64k'],
  [/\b32k\b/, 'ctx-32k'],
  [/\b(?:16|8)k\b/, 'ctx-16k'],
  [/gemini|gpt-4\.1|ravoror|qwen-long/, 'ctx-1m'],
  [/claude/, 'ctx-200k'],
  [/mistral-large|qwen2\.5-32b/, 'ctx-64k'],
  [/gpt-4o|gpt-4-turbo|gpt-5|o1|o3|o4-mini|deepseek|qwen2\.5-72b|qwen3/, 'ctx-128k'],
  [/gpt-3\.5|llama-2|tiny|mini-8k|gpt-3\b/, 'ctx-16k'],
]

export function inferContextTierFromModelName(name: unknown): ContextTierId {
  const text = String(name ?? '').toLowerCase()
  return NAME_TIERS.find(([pattern]) => pattern.test(text))?.[1] ?? 'default'
}

/** A model named as 8K falls into the 16K tier; this keeps its requests within what it takes. */
function inferContextWindowFromModelName(name: unknown): number | null {
  return /\b8k\b/i.test(String(name ?? '')) ? 8192 : null
}

/** A model that declares nothing counts as text, so that it is never sent a picture. */
export function normalizeModalitySetting(value: unknown, kind?: unknown): ModelModality {
  const isModality = (text: unknown): text is ModelModality =>
    text === 'text' || text === 'vision' || text === 'speech' || text === 'tts'
  if (isModality(value)) return value
  return isModality(kind) ? kind : 'text'
}

export function firstUsableSupplier(settings: ModelSettingsInput): ModelSupplier | undefined {
  const suppliers = listSuppliers(settings)
  return suppliers.find(isUsableApiConfig) ?? suppliers[0]
}

function customModelFacts(model: CustomModel): Omit<ModelFacts, 'route' | 'kind' | 'supplierId'> {
  const name = String(model.name ?? '')
  const ownWindow = Math.floor(Number(model.contextWindow))
  let contextWindow: number | null = null
  if (Number.isFinite(ownWindow) && ownWindow > 0) contextWindow = Math.max(ownWindow, CONTEXT_WINDOW_FLOOR)
  else if (!model.contextTier) contextWindow = inferContextWindowFromModelName(name)
  return {
    customId: String(model.id ?? ''),
    modelId: name,
    modality: normalizeModalitySetting(model.modalitySetting, model.kind),
    contextWindow,
    contextTierId: normalizeContextTierId(model.contextTier || inferContextTierFromModelName(name || model.id)),
  }
}

function supplierModelFacts(
  supplier: ModelSupplier | undefined,
  modelId: string,
): Pick<ModelFacts, 'modality' | 'contextWindow' | 'contextTierId'> {
  const declaredTier = supplier?.contextTierByModel?.[modelId] || supplier?.contextTier
  return {
    modality: normalizeModalitySetting(supplier?.modelModalities?.[modelId]),
    contextWindow: declaredTier ? null : inferContextWindowFromModelName(modelId),
    contextTierId: normalizeContextTierId(declaredTier || inferContextTierFromModelName(modelId)),
  }
}

export function resolveModelFacts(settings: ModelSettingsInput, route: string | null | undefined): ModelFacts {
  const parsed = parseModelRoute(route)
  const facts: ModelFacts = {
    route: trimmed(route),
    kind: parsed.kind,
    supplierId: '',
    modelId: '',
    customId: '',
    modality: 'text',
    contextWindow: null,
    contextTierId: 'default',
  }
  switch (parsed.kind) {
    case 'default':
      return facts
    case 'custom': {
      const model = findCustomModel(settings, parsed.customId)
      return model ? { ...facts, ...customModelFacts(model) } : { ...facts, customId: parsed.customId }
    }
    case 'builtin': {
      const { supplierId, modelId } = parsed
      const supplier = supplierId ? findSupplier(settings, supplierId) : firstUsableSupplier(settings)
      return { ...facts, supplierId, modelId, ...supplierModelFacts(supplier, modelId) }
    }
    case 'plain': {
      const match = matchPlainRoute(settings, parsed.name)
      if (match && 'custom' in match) return { ...facts, ...customModelFacts(match.custom) }
      // The row that the request will go to, or the tier would be that of another supplier's models.
      const supplier = match?.supplier ?? firstUsableSupplier(settings)
      return { ...facts, modelId: parsed.name, ...supplierModelFacts(supplier, parsed.name) }
    }
  }
}

// The composer's automatic pick has no route until a message is sent.
const hasNoRoute = (route: string) => !route || route === 'auto'

export function resolveModelContextWindowFromSettings(
  settings: ModelSettingsInput,
  route: string | null | undefined,
): number | null {
  const text = trimmed(route)
  return hasNoRoute(text) ? null : resolveModelFacts(settings, text).contextWindow
}

export function resolveContextTierIdFromSettings(
  settings: ModelSettingsInput,
  route: string | null | undefined,
): ContextTierId {
  const text = trimmed(route)
  return hasNoRoute(text) ? 'default' : resolveModelFacts(settings, text).contextTierId
}
