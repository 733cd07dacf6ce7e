// The thinking levels that a user can pick, and whether a model takes them. Only a model that declares support ever
// receives the field.
import { firstUsableSupplier } from './context-tier.ts'
import {
  findCustomModel,
  findSupplier,
  type ModelSettingsInput,
  matchPlainRoute,
  parseModelRoute,
} from './model-api-config.ts'

const THINKING_SUPPORTED = 'supported'

export type ThinkingLevelId = 'default' | 'off' | 'low' | 'medium' | 'high'
export type ThinkingSupport = 'supported' | 'unsupported' | ''

export interface ThinkingLevel {
  id: ThinkingLevelId
  label: string
  /** The request value; empty: the field is not sent and the endpoint decides. */
  value: string
}

const DEFAULT_LEVEL: ThinkingLevel = { id: 'default', label: 'Default', value: '' }

export const THINKING_LEVELS: readonly ThinkingLevel[] = [
  DEFAULT_LEVEL,
  { id: 'off', label: 'Off', value: 'none' },
  { id: 'low', label: 'Low', value: 'low' },
  { id: 'medium', label: 'Medium', value: 'medium' },
  { id: 'high', label: 'High', value: 'high' },
]

/** Takes ids and request values alike: the page sends values, the host turns them back into levels. */
function findLevel(idOrValue: unknown): ThinkingLevel {
  return THINKING_LEVELS.find(({ id, value }) => id === idOrValue || value === idOrValue) ?? DEFAULT_LEVEL
}

export const normalizeThinkingLevel = (idOrValue: unknown): ThinkingLevelId => findLevel(idOrValue).id
export const thinkingEffortValue = (id: unknown): string => findLevel(id).value
export const thinkingEffortLabel = (id: unknown): string => findLevel(id).label

export function normalizeThinkingSupport(value: unknown): ThinkingSupport {
  return value === 'supported' || value === 'unsupported' ? value : ''
}

export const isThinkingSupported = (support: unknown) => normalizeThinkingSupport(support) === THINKING_SUPPORTED

/** Looked up where the request goes: two suppliers with a model of one name keep their own declarations. */
export function thinkingSupportFromSettings(
  settings: ModelSettingsInput,
  modelId: string | null | undefined,
  route: string | null | undefined,
): ThinkingSupport {
  const parsed = parseModelRoute(route)
  if (parsed.kind === 'custom')
    return normalizeThinkingSupport(findCustomModel(settings, parsed.customId)?.thinkingSupport)
  if (parsed.kind === 'builtin') {
    // Without a supplier's id the request takes the first usable one, and that one's own default model.
    const { supplierId } = parsed
    const supplier = supplierId ? findSupplier(settings, supplierId) : firstUsableSupplier(settings)
    const id = (supplierId && parsed.modelId) || modelId || ''
    return normalizeThinkingSupport(supplier?.thinkingSupportByModel?.[id])
  }
  const name = String(modelId ?? '').trim()
  const match = name ? matchPlainRoute(settings, name) : undefined
  if (!match) return ''
  return normalizeThinkingSupport(
    'custom' in match ? match.custom.thinkingSupport : match.supplier.thinkingSupportByModel?.[name],
  )
}
