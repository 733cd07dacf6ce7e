// The model picker and the thinking-level picker in the composer's foot.

import { isNonChatModality } from '../../../foundation/settings/model-api-config.ts'
import {
  normalizeThinkingLevel,
  THINKING_LEVELS,
  thinkingEffortLabel,
  thinkingEffortValue,
} from '../../../foundation/settings/thinking-effort.ts'
import { onPageEvent } from '../../core/page-events.ts'
import type { ComposerSupplierModel } from '../../models/model-lookups.ts'
import { getTextModelId } from '../../models/model-lookups.ts'
import { hasModels, settings } from '../../models/settings-store.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { bindPickerMenu } from '../../ui/picker-menu.ts'
import type { ComposerModelPick } from './model-pick.ts'
import {
  AUTO_CHOICE,
  activateComposerModelForSession,
  isAutoPick,
  resolveComposerModelPickForSend,
  saveComposerModelPick,
} from './model-pick.ts'
import { composerModelIdOfPick, pickTakesThinkingLevels } from './resolve-model.ts'
import {
  builtinModels,
  getEnabledBuiltinModels,
  loadBuiltinModels,
  migrateLegacyBuiltinEnabledToSuppliers,
} from './supplier-models.ts'

/**
 * The checkbox works in both directions: each render sets it from the resolved pick, and
 * onAutoToggle reads it back after the user changed it.
 */
const autoToggle = () => $<HTMLInputElement>('composer-model-auto-toggle')

/** The supplier is named only where two list the same model. */
function supplierModelLabel(model: ComposerSupplierModel) {
  // Twins are told apart by object identity, so the model must be an entry of builtinModels itself
  // and not a copy, which would count as its own twin. A twin that is switched off counts too.
  const hasTwin = builtinModels.some((other) => other !== model && other.id === model.id)
  return hasTwin ? `${model.supplierName} / ${model.id}` : model.id
}

function renderComposerModelLists(pick: ComposerModelPick) {
  // Auto is compared under the one key 'auto', whatever selection the pick still carries, so no
  // model row is marked beside it.
  const picked = isAutoPick(pick) ? 'auto' : pick.selection
  // bindPickerMenu's callback reads data-selection back as the new pick, and aria-selected decides
  // which row gets the focus when the menu opens.
  const row = (selection: string, label: string) => html`
    <button type="button" class="composer-model-item ${selection === picked && 'active'}" role="option"
      aria-selected="${String(selection === picked)}" data-selection="${selection}"><span title="${label}">${label}</span></button>`
  const supplierRows = getEnabledBuiltinModels().map((model) => row(model.routeKey, supplierModelLabel(model)))
  const customRows = settings.customModels
    .filter(({ kind }) => !isNonChatModality(kind))
    .map(({ id, name }) => row(`custom:${id}`, name))
  const note = html`<div class="composer-model-note" data-i18n="no_supplier_models">${t('no_supplier_models')}</div>`

  // Setting checked from code fires no change event, so a render does not run onAutoToggle.
  autoToggle().checked = pick.autoMode
  // The Auto row stays even when no supplier model is enabled. The note then stands below it
  // without the option role, so the arrow keys pass it by.
  setHtml($('composer-builtin-list'), [row('auto', 'Auto'), supplierRows.length ? supplierRows : note])
  setHtml($('composer-custom-list'), customRows)
  $('composer-custom-list').hidden = $('composer-custom-title').hidden = !customRows.length
}

function getComposerModelDisplayLabel(pick: ComposerModelPick) {
  if (isAutoPick(pick)) return 'Auto'
  // Without a default text model, a pick whose model is gone is sent as Auto would.
  const standIn = settings.baseUrl ? getTextModelId() : hasModels() && 'Auto'
  // The first non-empty value wins. For "custom:text" the pick's own model id is empty, so with a
  // baseUrl the default text model's id is shown; without one it is 'Auto' if there are models,
  // else the general label.
  return composerModelIdOfPick(pick) || standIn || t('composer_model')
}

/** Only a model that is known to take levels is offered any. */
function renderComposerThinkingPicker(pick: ComposerModelPick) {
  const levels = pickTakesThinkingLevels(pick) ? THINKING_LEVELS : []
  const label = thinkingEffortLabel(pick.thinking)
  const value = thinkingEffortValue(pick.thinking)
  const trigger = $<HTMLButtonElement>('composer-think-trigger')
  // An empty list of levels hides the picker and disables its trigger in one step, and the rows
  // below come out empty as well.
  $('composer-think-wrap').hidden = trigger.disabled = !levels.length
  $('composer-think-trigger-label').textContent = label
  trigger.title = value
    ? `Thinking level: ${label} (sends reasoning_effort=${value})`
    : 'Thinking level (reasoning_effort): Default sends nothing — the model decides'
  const rows = levels.map(
    (level) => html`
      <button type="button" class="composer-think-item ${level.id === pick.thinking && 'active'}" role="option"
        aria-selected="${String(level.id === pick.thinking)}" data-level="${level.id}">${level.label}</button>`,
  )
  setHtml($('composer-think-menu'), rows)
}

export function renderComposerPickers() {
  // The pick is resolved once for all three parts, so the label, the marked row and the levels
  // describe the same choice.
  const pick = resolveComposerModelPickForSend()
  $('composer-model-trigger-label').textContent = getComposerModelDisplayLabel(pick)
  renderComposerModelLists(pick)
  renderComposerThinkingPicker(pick)
}

function onAutoToggle() {
  if (autoToggle().checked) return saveComposerModelPick(AUTO_CHOICE)
  // Leaving Auto needs a concrete model only if the selection is 'auto' itself. An Auto pick that
  // still holds "custom:7" goes back to that model; otherwise the first enabled supplier model is
  // taken.
  const { selection } = resolveComposerModelPickForSend()
  // "custom:text" names no model: it stands for the default text model.
  const first = getEnabledBuiltinModels()[0]?.routeKey ?? 'custom:text'
  saveComposerModelPick({ autoMode: false, selection: selection === 'auto' ? first : selection })
}

export function initComposerPickers() {
  // The list must be filled first: until then builtinModels is empty, and a render would show the
  // note in place of the supplier rows. The migration on the next line is not awaited, so the
  // pickers do not wait for its save.
  loadBuiltinModels()
  void migrateLegacyBuiltinEnabledToSuppliers()
  activateComposerModelForSession(currentSessionId)
  autoToggle().addEventListener('change', onAutoToggle)
  // The mode follows the row: choosing a model turns Auto off, and choosing the Auto row turns it
  // on.
  bindPickerMenu($('composer-model-trigger'), $('composer-model-menu'), ({ dataset: { selection } }) =>
    saveComposerModelPick({ autoMode: selection === 'auto', selection }),
  )
  bindPickerMenu($('composer-think-trigger'), $('composer-think-menu'), ({ dataset: { level } }) =>
    saveComposerModelPick({ thinking: normalizeThinkingLevel(level) }),
  )
  // Some labels take their words from t() while drawing, so a new language needs a new render.
  onPageEvent('zolvar:language-change', renderComposerPickers)
}
