// The models of the supplier in the editor, a row each: type, tier, thinking support, and whether it is offered.
import { normalizeModalitySetting } from '../../../foundation/settings/context-tier.ts'
import type { ModelModality } from '../../../foundation/settings/model-api-config.ts'
import type { ThinkingSupport } from '../../../foundation/settings/thinking-effort.ts'
import { DEFAULT_MODALITY } from '../../models/model-capabilities.ts'
import { switchedModelIds } from '../../models/model-lookups.ts'
import type { PageSupplier } from '../../models/normalize-settings.ts'
import { markChoice, onDataClick } from '../../ui/controls.ts'
import { t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { mountSelectMenu } from '../../ui/select-menu.ts'
import { modalityTagsHtml } from './editor-fields.ts'
import { THINKING_LABELS } from './thinking-detection.ts'
import { populateContextTierMenu } from './tier-menu.ts'

/**
 * One object per model, shared by its row and by whoever reads the draft. A row changes it in
 * place, so a save needs only to collect these objects.
 */
export interface SupplierModelChoice {
  id: string
  enabled: boolean
  modality: ModelModality
  /** Empty: the supplier's. */
  tier: string
  thinking: ThinkingSupport
}

export type SupplierRow = ReturnType<typeof createSupplierRow>

/**
 * A model seen for the first time is offered at once, follows the supplier's tier and declares
 * nothing about thinking.
 */
export const newModelChoice = (id: string): SupplierModelChoice => ({
  id,
  enabled: true,
  modality: DEFAULT_MODALITY,
  tier: '',
  thinking: '',
})

/**
 * Turns the supplier's maps, each keyed by model id, into one choice per model, in the order of
 * switchedModelIds. Only an explicit false switches a model off; an id missing from a map gets the
 * default. supplierFieldsOf is the way back.
 */
export const storedModelChoices = (supplier: PageSupplier) =>
  switchedModelIds(supplier).map(
    (id): SupplierModelChoice => ({
      id,
      enabled: supplier.enabledModels[id] !== false,
      modality: supplier.modelModalities[id] ?? DEFAULT_MODALITY,
      tier: supplier.contextTierByModel[id] ?? '',
      thinking: supplier.thinkingSupportByModel[id] ?? '',
    }),
  )

/** The store's normal form drops the empty tiers and declarations. */
export function supplierFieldsOf(choices: readonly SupplierModelChoice[]) {
  // Every id goes into every map, empty values included. If an id occurred twice, the later choice
  // would win.
  const mapOf = (field: keyof SupplierModelChoice) =>
    Object.fromEntries(choices.map((choice) => [choice.id, choice[field]]))
  // For the ids `beta` and `7`, the maps would list `7` first, so the order is kept apart. Without
  // such an id the maps hold the order themselves, and `undefined` is given.
  const ids = choices.map(({ id }) => id)
  return {
    enabledModels: mapOf('enabled'),
    modelModalities: mapOf('modality'),
    contextTierByModel: mapOf('tier'),
    thinkingSupportByModel: mapOf('thinking'),
    // A map puts ids that are numbers first, wherever they stood.
    modelOrder: ids.some((id) => /^\d+$/.test(id)) ? ids : undefined,
  }
}

/** The row edits `choice` in place, and is never rebuilt: a detection that ends leaves an open dropdown alone. */
export function createSupplierRow(choice: SupplierModelChoice, onDetectThinking: () => unknown) {
  const element = elementOf(html`
    <div class="supplier-model-row">
      <span class="supplier-model-id selectable" title="${choice.id}">${choice.id}</span>
      <div class="segmented" role="radiogroup" aria-label="${t('supplier_row_modality', choice.id)}">${modalityTagsHtml()}</div>
      <div class="supplier-model-tier"></div>
      <button type="button" class="btn btn-small supplier-model-think-btn"></button>
      <input type="checkbox" class="switch" aria-label="${choice.id}">
    </div>`)
  // These lookups rely on the class names in the markup above. If one changes there, it has to
  // change here too.
  const tags = element.querySelector<HTMLElement>('.segmented')!
  const thinkButton = element.querySelector<HTMLButtonElement>('.supplier-model-think-btn')!
  const toggle = element.querySelector('input')!
  // Kept out of `choice`, so that a running detection never ends up in what is saved.
  let isDetecting = false

  // Draws the row from `choice` and `isDetecting` alone, so it can run at any time and as often as
  // needed. The tier is not drawn here, since its menu is filled apart.
  function paint() {
    const { short, tip } = THINKING_LABELS[choice.thinking]
    markChoice(tags, 'modality', choice.modality)
    // While a detection runs, the button says so and takes no second click, but its tip still
    // tells the last known support.
    thinkButton.textContent = t(isDetecting ? 'supplier_detecting' : short)
    thinkButton.title = t(tip)
    thinkButton.disabled = isDetecting
    thinkButton.dataset.thinkingSupport = choice.thinking
    toggle.checked = choice.enabled
    toggle.title = t(choice.enabled ? 'supplier_row_on' : 'supplier_row_off')
    element.classList.toggle('disabled', !choice.enabled)
  }

  // Every change to the row goes through here, so data and display stay in step. Assigning into
  // the same object matters: a copy would leave the draft and a repeated fetch with the old
  // values.
  function change(fields: Partial<SupplierModelChoice>) {
    Object.assign(choice, fields)
    paint()
  }

  function setDetecting(on: boolean) {
    isDetecting = on
    paint()
  }

  const tierMenu = mountSelectMenu({
    wrap: element.querySelector<HTMLElement>('.supplier-model-tier')!,
    title: t('model_tier'),
    ariaLabel: t('supplier_row_tier', choice.id),
    onPick: (tier) => change({ tier }),
  })
  // The extra label stands for the empty tier, with which the model follows its supplier.
  populateContextTierMenu(tierMenu, choice.tier, 'tier_inherit')
  // The clicked tag gives a plain string from its attribute, which the normalizer turns into a
  // modality.
  onDataClick(tags, 'modality', (kind) => change({ modality: normalizeModalitySetting(kind) }))
  // The browser has flipped the switch before this event, so its new state is read, not inverted.
  toggle.addEventListener('change', () => change({ enabled: toggle.checked }))
  thinkButton.addEventListener('click', onDetectThinking)
  // The markup leaves the button without a label and the switch off, so the row is not right until
  // this first call.
  paint()
  // `change` and `setDetecting` let code outside the row, such as a detection, update it without
  // building it anew.
  return { choice, element, change, setDetecting }
}
