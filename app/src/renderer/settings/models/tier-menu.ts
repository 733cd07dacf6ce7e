// The context tiers as the editors offer and name them.
import { normalizeContextTierId } from '../../../foundation/settings/context-tier.ts'
import { getModelRuntimePresetById, MODEL_RUNTIME_PRESETS } from '../../../foundation/settings/model-runtime-presets.ts'
import { getLanguage, type LabelKey, t } from '../../ui/i18n.ts'
import type { SelectMenuInstance } from '../../ui/select-menu.ts'

export function formatContextTierLabel(id: string | undefined) {
  const preset = getModelRuntimePresetById(id)
  if (!preset) return t('tier_inferred')
  return preset.id === 'default' ? t('tier_default') : preset.label
}

/** The presets' own hints are Chinese; in English a tier is told by its figures. */
export const contextTierOptions = () =>
  MODEL_RUNTIME_PRESETS.map(({ id, hint, values }) => {
    const label = formatContextTierLabel(id)
    const figures = [values.contextWindow, values.maxOutputTokens].map((count) => count.toLocaleString('en'))
    return { key: id, label, title: getLanguage() === 'en' ? t('tier_hint', label, ...figures) : hint }
  })

/** `unset` labels a first item that leaves the tier open; without it there is always one. */
export function populateContextTierMenu(menu: SelectMenuInstance, tier: string | undefined, unset?: LabelKey) {
  menu.setOptions([...(unset ? [{ key: '', label: t(unset) }] : []), ...contextTierOptions()])
  menu.setValue(normalizeContextTierId(tier, unset ? '' : 'default'))
}
