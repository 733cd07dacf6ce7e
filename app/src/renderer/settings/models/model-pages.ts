// The lists of defined models, embedding models and suppliers, from which their editors open.
import { onPageEvent } from '../../core/page-events.ts'
import { describeCustomModelModality, supplierModalitySummary } from '../../models/model-capabilities.ts'
import { countSupplierEnabledModels, supplierDisplayName } from '../../models/model-lookups.ts'
import type { PageCustomModel, PageSupplier } from '../../models/normalize-settings.ts'
import { settings } from '../../models/settings-store.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'
import { isSettingsPageOpen } from '../settings-shell.ts'
import { initDefinedModelEditor, openDefinedModelEditor } from './defined-editor.ts'
import { clearFieldError } from './editor-fields.ts'
import { initEmbeddingModelEditor, openEmbeddingModelEditor } from './embedding-editor.ts'
import { initSupplierEditor, openSupplierEditor } from './supplier-editor.ts'
import { formatContextTierLabel } from './tier-menu.ts'

/**
 * Up to eight characters, the first and last four would give the whole key, so a fixed run of
 * stars stands there, which does not tell the length either. A longer one keeps its ends:
 * `abcd1234wxyz` becomes `abcd...wxyz`.
 */
function maskSecret(key: string) {
  if (!key) return t('model_key_missing')
  return key.length <= 8 ? '********' : `${key.slice(0, 4)}...${key.slice(-4)}`
}

/**
 * The extra cells go between the key and the edit button; two of them make six columns, the span
 * of noteRow. `data-edit` carries the id that bindList hands to the editor, and by which
 * openEditorLayer finds the row again to return the focus.
 */
function row(
  { id, name, baseUrl, apiKey }: Record<'id' | 'name' | 'baseUrl' | 'apiKey', string>,
  ...cells: HtmlValue[]
) {
  return html`
    <tr>
      <td class="model-name" title="${name}">${name}</td>
      <td class="mono is-wide" title="${baseUrl}">${baseUrl || '-'}</td>
      <td class="mono">${maskSecret(apiKey)}</td>
      ${cells.map((cell) => html`<td>${cell}</td>`)}
      <td><button type="button" class="btn btn-small" data-edit="${id}">${t('settings_edit')}</button></td>
    </tr>`
}

const noteRow = (text: LabelKey) => html`<tr class="settings-empty"><td colspan="6">${t(text)}</td></tr>`

function definedRow(model: PageCustomModel) {
  const { kind, label, short } = describeCustomModelModality(model)
  return row(
    model,
    html`<span class="tag ${kind}" title="${label}">${short}</span>`,
    formatContextTierLabel(model.contextTier),
  )
}

function supplierRow(supplier: PageSupplier) {
  const count = countSupplierEnabledModels(supplier)
  // A negative count stands for a supplier without a choice per model, where a number or a summary
  // would say nothing. An empty summary is filtered out, so that no separator is left dangling
  // after the count.
  const enabled =
    count < 0 ? [t('supplier_enabled_all')] : [t('supplier_enabled_count', count), supplierModalitySummary(supplier)]
  return row({ ...supplier, name: supplierDisplayName(supplier) }, enabled.filter(Boolean).join(' · '))
}

/**
 * Rebuilds all three lists from the current settings, so nothing may hold on to a row element
 * across a call.
 */
export function renderModelLists() {
  const { customModels, embeddingModels, modelSuppliers } = settings
  setHtml($('defined-model-list'), customModels.length ? customModels.map(definedRow) : noteRow('defined_empty'))
  setHtml($('supplier-list'), modelSuppliers.length ? modelSuppliers.map(supplierRow) : noteRow('supplier_empty'))
  // Unlike the other two lists, this one can show rows and a note together: entries may exist
  // while none is active.
  setHtml($('embedding-model-list'), [
    embeddingModels.map((model) =>
      row(model, model.dimensions, t(model.active ? 'embedding_active' : 'embedding_inactive')),
    ),
    !settings.embeddingEnabled && noteRow(embeddingModels.length ? 'embedding_none_active' : 'embedding_none'),
  ])
}

/**
 * The click handler sits on the list, not on its rows, and so outlives each rendering. The add
 * button needs its wrapper: passed directly, `openEditor` would get the click event as its id.
 */
function bindList(list: HTMLElement, addButton: HTMLElement, openEditor: (id?: string) => void) {
  addButton.addEventListener('click', () => openEditor())
  onDataClick(list, 'edit', openEditor)
}

/**
 * To be called once, as each call would bind every listener again.
 */
export function initModelPages() {
  // Changes that arrive while the settings page is closed cost no rendering.
  onPageEvent('zolvar:model-settings-change', () => isSettingsPageOpen('settings') && renderModelLists())
  // Enter in a text field would otherwise submit the form and reload the page.
  $('settings-form').addEventListener('submit', (event) => event.preventDefault())
  // Input events bubble, so this one listener clears the error of whichever field is being edited.
  $('settings-form').addEventListener('input', ({ target }) => clearFieldError(target as Element))
  bindList($('defined-model-list'), $('defined-model-add'), openDefinedModelEditor)
  bindList($('embedding-model-list'), $('embedding-model-add'), openEmbeddingModelEditor)
  bindList($('supplier-list'), $('supplier-add'), openSupplierEditor)
  initDefinedModelEditor()
  initEmbeddingModelEditor()
  initSupplierEditor()
}
