// The editor of an embedding model. Its test measures the length of the endpoint's vectors.
import { fieldsOf, listOf } from '../../../foundation/base/unknown-value.ts'
import { type EmbeddingEntry, normalizeEmbeddingEntry } from '../../../foundation/settings/model-settings-embedding.ts'
import { settings } from '../../models/settings-store.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { checkFilled } from './editor-fields.ts'
import { openEditorLayer, saveModelList, withEntry, withoutEntry } from './editor-layer.ts'
import { probeEndpoint, runEndpointTest } from './endpoint-test.ts'

/** The entry keeps the request fields that only the file can set. */
let draft: { entry: EmbeddingEntry; closed: AbortSignal }

/**
 * Looked up afresh on each call. The names serve two ends: those of the text fields match the
 * entry's own, so that one loop fills them all, and the set as a whole fits the TestControls that
 * runEndpointTest asks for.
 */
const controls = () => ({
  name: $<HTMLInputElement>('embedding-model-editor-name'),
  baseUrl: $<HTMLInputElement>('embedding-model-editor-base-url'),
  apiKey: $<HTMLInputElement>('embedding-model-editor-api-key'),
  dimensions: $<HTMLInputElement>('embedding-model-editor-dimensions'),
  active: $<HTMLInputElement>('embedding-model-editor-active'),
  status: $('embedding-model-editor-test-status'),
  test: $<HTMLButtonElement>('embedding-model-editor-test'),
})

/**
 * An id that no stored entry has opens a new entry. Its id comes from the clock and is in no list
 * until a save, where withEntry then appends it instead of replacing one.
 */
export function openEmbeddingModelEditor(id = '') {
  const stored = settings.embeddingModels.find((entry) => entry.id === id)
  const entry =
    stored ?? normalizeEmbeddingEntry({ id: `embedding-${Date.now()}`, dimensions: settings.embeddingDimensions }, 0)
  const form = controls()
  // Each opening gets its own signal. Work still running for the former entry holds the old one,
  // which is aborted by then, and so leaves these fields alone.
  draft = {
    entry,
    closed: openEditorLayer($('embedding-model-list-layer'), $('embedding-model-editor-layer'), entry.id),
  }

  $('embedding-model-editor-title').textContent = t(stored ? 'embedding_edit' : 'embedding_add')
  $('embedding-model-editor-delete').hidden = !stored
  for (const key of ['name', 'baseUrl', 'apiKey', 'dimensions'] as const) form[key].value = String(entry[key])
  form.active.checked = entry.active
  // A test cut off by closing the editor returns without enabling its button again, so each
  // opening has to do it.
  form.test.disabled = false
  setStatusLine(form.status)
}

/**
 * The typed values are spread over the draft, so fields without a control survive. The dimensions
 * are still a string here, left to the normalizer.
 */
function collectEmbeddingEditorConfig() {
  const { name, baseUrl, apiKey, dimensions, active } = controls()
  const typed = { name: name.value, baseUrl: baseUrl.value, apiKey: apiKey.value, dimensions: dimensions.value }
  return normalizeEmbeddingEntry({ ...draft.entry, ...typed, active: active.checked }, 0)
}

/**
 * Tries five shapes of answer in turn: `{ data: [{ embedding: [0.1, 0.2] }] }` gives a vector of
 * length 2. Only null or undefined moves on to the next shape, so an empty vector found early ends
 * the search.
 */
function vectorOf({ data, embeddings, vectors, embedding, vector }: Record<string, unknown>) {
  return listOf(
    fieldsOf(listOf(data)[0]).embedding ?? listOf(embeddings)[0] ?? listOf(vectors)[0] ?? embedding ?? vector,
  )
}

/**
 * Runs inside runEndpointTest, which shows whatever is thrown here. The signal is taken before the
 * request, because `draft` may belong to another entry once the answer is in.
 */
async function testEmbedding() {
  const { closed } = draft
  // The name travels as `model`, id and active stay behind, and the rest goes along, including
  // what has no control.
  const { name: model, id: _id, active: _active, ...request } = collectEmbeddingEditorConfig()
  const { length } = vectorOf(await probeEndpoint({ kind: 'embedding', model, ...request }))
  if (closed.aborted) return
  if (!length) throw new Error(t('embedding_no_vector'))
  const { dimensions, status } = controls()
  // The measured length passes through the same normalizer as a save. If that changes it, the
  // status names both numbers. The field is filled, but nothing is stored until the user saves.
  const filled = normalizeEmbeddingEntry({ dimensions: length }, 0).dimensions
  dimensions.value = String(filled)
  setStatusLine(status, t(filled === length ? 'embedding_passed' : 'embedding_passed_clamped', length, filled), true)
}

async function save(edit: (entries: readonly EmbeddingEntry[]) => readonly object[]) {
  if (!(await saveModelList('embeddingModels', edit, draft.closed)))
    setStatusLine(controls().status, t('model_not_saved'), false)
}

async function saveEmbeddingModelFromEditor() {
  const { name, baseUrl, status } = controls()
  if (!checkFilled(name, baseUrl)) return setStatusLine(status, t('model_required'), false)
  const entry = collectEmbeddingEditorConfig()
  await save((entries) => {
    // Saving an active entry turns the others off: with A active, saving B as active leaves only B
    // on. An inactive entry leaves the flags of the others as they were. The entry's own old
    // version is among these, and withEntry replaces it.
    const others = entries.map((other) => ({ ...other, active: other.active && !entry.active }))
    return withEntry(others, entry)
  })
}

/**
 * The listeners are bound once and read `draft` at the click, so they serve whichever entry is
 * open.
 */
export function initEmbeddingModelEditor() {
  $('embedding-model-editor-test').addEventListener('click', () =>
    runEndpointTest(controls(), draft.closed, testEmbedding),
  )
  $('embedding-model-editor-save').addEventListener('click', saveEmbeddingModelFromEditor)
  $('embedding-model-editor-delete').addEventListener('click', () =>
    save((entries) => withoutEntry(entries, draft.entry.id)),
  )
}
