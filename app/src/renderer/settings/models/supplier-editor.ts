// The editor of a supplier: one endpoint and key, whose models are picked from the endpoint's own list.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { getSupplierById } from '../../models/model-lookups.ts'
import { normalizeSupplierEntry, type PageSupplier } from '../../models/normalize-settings.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { ensureSelectMenu } from '../../ui/select-menu.ts'
import {
  checkFilled,
  checkHeaders,
  headersToEditorText,
  readHeadersFromEditor,
  renderProbeHeaders,
  showFieldError,
} from './editor-fields.ts'
import { openEditorLayer, saveModelList, withEntry, withoutEntry } from './editor-layer.ts'
import { blameField } from './endpoint-test.ts'
import {
  createSupplierRow,
  newModelChoice,
  type SupplierModelChoice,
  type SupplierRow,
  storedModelChoices,
  supplierFieldsOf,
} from './supplier-rows.ts'
import { autoDetectSupplierThinking, type Detection, detectSupplierModelThinking } from './supplier-thinking.ts'
import { populateContextTierMenu } from './tier-menu.ts'

/**
 * `supplier` stays as it was when the editor opened, while the rows hold the live choices. Typed
 * text lives only in the fields until collectEndpoint and the save read it.
 */
let draft: { supplier: PageSupplier; rows: SupplierRow[]; closed: AbortSignal }

const controls = () => ({
  name: $<HTMLInputElement>('supplier-editor-name'),
  baseUrl: $<HTMLInputElement>('supplier-editor-base-url'),
  apiKey: $<HTMLInputElement>('supplier-editor-api-key'),
  userAgent: $<HTMLInputElement>('supplier-editor-user-agent'),
  headers: $<HTMLTextAreaElement>('supplier-editor-headers'),
  tier: ensureSelectMenu('supplier-editor-context-tier')!,
  status: $('supplier-editor-detect-status'),
})

/**
 * Fills the editor from the stored supplier, or from a new one with an id made from the clock.
 * `draft` has to be set before showModels, which writes its rows there, and the status line comes
 * after, as it counts those rows.
 */
export function openSupplierEditor(id = '') {
  const stored = getSupplierById(id)
  const supplier = stored ?? normalizeSupplierEntry({ id: `supplier-${Date.now()}` }, 0)
  const form = controls()
  const closed = openEditorLayer($('supplier-model-list-layer'), $('supplier-model-editor-layer'), supplier.id)
  draft = { supplier, rows: [], closed }

  $('supplier-editor-title').textContent = t(stored ? 'supplier_edit' : 'supplier_add')
  $('supplier-editor-delete').hidden = !stored
  for (const key of ['name', 'baseUrl', 'apiKey', 'userAgent'] as const) form[key].value = supplier[key] ?? ''
  form.headers.value = headersToEditorText(supplier.headers)
  populateContextTierMenu(form.tier, supplier.contextTier)
  showModels(storedModelChoices(supplier))
  // A fetch cut off by closing leaves the button busy, because it no longer touches the page.
  // Opening resets it.
  setSupplierEditorDetecting(false)
  setStatusLine(form.status, draft.rows.length ? t('supplier_loaded', draft.rows.length) : t('supplier_not_fetched'))
}

/**
 * Replaces all rows, but takes the choice objects as they are, so settings made in an old row
 * carry over to the new one with the same object.
 */
function showModels(choices: readonly SupplierModelChoice[]) {
  const list = $('supplier-editor-models-list')
  draft.rows = choices.map((choice) => {
    // The callback runs only on a click, when `row` is long assigned. It also collects the
    // endpoint at that moment, so a key typed after the rows were drawn is used.
    const row: SupplierRow = createSupplierRow(choice, () => detectSupplierModelThinking(row, startDetection()))
    return row
  })
  if (choices.length) list.replaceChildren(...draft.rows.map(({ element }) => element))
  else setHtml(list, html`<p class="settings-empty">${t('supplier_no_models')}</p>`)
}

function setSupplierEditorDetecting(on: boolean) {
  const button = $<HTMLButtonElement>('supplier-editor-detect')
  button.textContent = t(on ? 'supplier_detecting' : 'supplier_detect')
  button.disabled = on
  $('supplier-editor-models').ariaBusy = String(on)
}

/**
 * `authMode` has no control here and comes from the draft. Headers are undefined when the field
 * yields none.
 */
function collectEndpoint() {
  const { baseUrl, apiKey, userAgent, headers } = controls()
  return {
    baseUrl: baseUrl.value.trim(),
    apiKey: apiKey.value.trim(),
    userAgent: userAgent.value.trim(),
    headers: readHeadersFromEditor(headers),
    authMode: draft.supplier.authMode,
  }
}

/** It goes on with the fields as they are now, whatever is typed meanwhile. */
function startDetection() {
  const { closed } = draft
  // The signal is the one of this opening. Once it is aborted, reports are dropped, since the
  // status line may by then belong to another supplier.
  const report: Detection['report'] = (text, ok) => {
    if (!closed.aborted) setStatusLine(controls().status, text, ok)
  }
  return { endpoint: collectEndpoint(), closed, report }
}

/** The rows stay: with a key mistyped or the service in trouble, a save must not cost the user's choices. */
function showFetchFailure(words: string) {
  const form = controls()
  // The status is read out of the message, so this pattern has to keep step with the text that the
  // fetch produces. `模型列表 HTTP 401` gives 401 and blames the key. A message of any other form has
  // no status and blames the address. The `s` flag lets the body run over several lines.
  const [, status, body = ''] = /^模型列表 HTTP (\d+)(.*)/s.exec(words) ?? []
  const field = blameField(status ? Number(status) : undefined, body)
  setStatusLine(form.status, t('supplier_detect_failed', words), false)
  // A verdict of `name` also lands at the address: it means a model's name, and the name field
  // here is the supplier's.
  if (field) showFieldError(field === 'apiKey' ? form.apiKey : form.baseUrl, words)
}

/**
 * Fetches the endpoint's list, merges it into the rows, then has the thinking support detected.
 * Only the address is required. After each wait the signal is checked before the page or the draft
 * is touched.
 */
async function detectSupplierModelsForEditor() {
  const detection = startDetection()
  const { endpoint, closed, report } = detection
  const { name, baseUrl } = controls()
  if (!checkFilled(baseUrl)) return report(t('supplier_url_first'), false)
  setSupplierEditorDetecting(true)
  report(t('supplier_fetching'))
  // The rendered headers come after the spread and so replace the templates. No single model is
  // asked for, so the supplier's name fills the model's place in them. A rejected call is turned
  // into the shape of a refusal, and one branch handles both.
  const found = await bridge
    .fetchBuiltinModels({
      ...endpoint,
      headers: renderProbeHeaders(endpoint.headers, name.value.trim()),
      validate: true,
    })
    .catch((error: unknown) => ({ ok: false as const, error: messageOf(error) }))
  if (closed.aborted) return

  // An empty list leaves the rows alone, as a failure does.
  if (found.ok && !found.models.length) report(t('supplier_none_offered'), false)
  else if (found.ok) {
    // Known ids keep their choice, new ones start with the defaults, and those no longer offered
    // disappear. With a switched off and b on, a list of a and c gives a still off, c on, and no
    // b.
    const known = new Map(draft.rows.map(({ choice }) => [choice.id, choice]))
    showModels(found.models.map(({ id }) => known.get(id) ?? newModelChoice(id)))
    report(t('supplier_found', found.models.length) + (found.removed ? t('supplier_removed', found.removed) : ''), true)
    // The button stays busy until this ends too. It gets the same detection, so it asks the
    // endpoint that offered these models, even if the fields have changed since.
    await autoDetectSupplierThinking(draft.rows, detection)
  } else showFetchFailure(found.error)
  // If the editor was closed meanwhile, the button may already serve another opening.
  if (!closed.aborted) setSupplierEditorDetecting(false)
}

/**
 * The editor stays open after a refusal, so the message has a place to appear and the draft can be
 * saved again.
 */
async function save(edit: (suppliers: readonly PageSupplier[]) => readonly object[]) {
  if (!(await saveModelList('modelSuppliers', edit, draft.closed)))
    setStatusLine(controls().status, t('model_not_saved'), false)
}

async function saveSupplierFromEditor() {
  const { name, baseUrl, headers, tier, status } = controls()
  if (!checkFilled(baseUrl)) return setStatusLine(status, t('supplier_url_required'), false)
  // checkHeaders has already shown its message and moved the focus.
  if (!checkHeaders(headers, status)) return
  // Later spreads win. The draft supplies what has no control. The endpoint's `headers` is present
  // even when undefined, so emptying the field removes the stored headers instead of keeping them.
  const supplier = {
    ...draft.supplier,
    ...collectEndpoint(),
    name: name.value,
    contextTier: tier.getValue(),
    ...supplierFieldsOf(draft.rows.map(({ choice }) => choice)),
  }
  await save((suppliers) => withEntry(suppliers, supplier))
}

export function initSupplierEditor() {
  $('supplier-editor-detect').addEventListener('click', detectSupplierModelsForEditor)
  $('supplier-editor-save').addEventListener('click', saveSupplierFromEditor)
  $('supplier-editor-delete').addEventListener('click', () =>
    save((suppliers) => withoutEntry(suppliers, draft.supplier.id)),
  )
}
