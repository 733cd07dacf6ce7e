// The editor of a defined model, with its connection test.

import { fieldsOf, listOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { normalizeModalitySetting } from '../../../foundation/settings/context-tier.ts'
import type { CustomModel } from '../../../foundation/settings/model-api-config.ts'
import { normalizeThinkingSupport } from '../../../foundation/settings/thinking-effort.ts'
import { getSpeechLanguage } from '../../composer/voice/transcription.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { DEFAULT_MODALITY } from '../../models/model-capabilities.ts'
import { getCustomModelById } from '../../models/model-lookups.ts'
import type { PageCustomModel } from '../../models/normalize-settings.ts'
import { settings } from '../../models/settings-store.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { markChoice, onDataClick, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { setHtml } from '../../ui/markup.ts'
import { ensureSelectMenu } from '../../ui/select-menu.ts'
import {
  checkFilled,
  checkHeaders,
  headersToEditorText,
  modalityTagsHtml,
  readHeadersFromEditor,
  renderProbeHeaders,
} from './editor-fields.ts'
import { openEditorLayer, saveModelList, withEntry, withoutEntry } from './editor-layer.ts'
import { probeEndpoint, runEndpointTest } from './endpoint-test.ts'
import { detectThinkingFor, THINKING_LABELS } from './thinking-detection.ts'
import { populateContextTierMenu } from './tier-menu.ts'

/**
 * Edits one defined model and tests its connection with the values in the form, saved or not.
 * Opening makes a copy of the model the `draft`; the choice of modality and the detection of
 * thinking write to that copy, while the other fields are read from the page when needed.
 * collectDefinedModelEditorConfig merges both for the tests and for saving. The modality decides
 * which test runs. Each test keeps the signal of its own opening and writes nothing to the page
 * once that is aborted.
 */
const QUOTED_REPLY_CHARS = 30

/** The model holds what no field does: its type, its thinking support, and whatever was written into the file by hand. */
let draft: { model: CustomModel; closed: AbortSignal }

const controls = () => ({
  name: $<HTMLInputElement>('defined-model-editor-name'),
  baseUrl: $<HTMLInputElement>('defined-model-editor-base-url'),
  apiKey: $<HTMLInputElement>('defined-model-editor-api-key'),
  userAgent: $<HTMLInputElement>('defined-model-editor-user-agent'),
  headers: $<HTMLTextAreaElement>('defined-model-editor-headers'),
  tier: ensureSelectMenu('defined-model-editor-context-tier')!,
  contextWindow: $<HTMLInputElement>('defined-model-editor-context-window'),
  modality: $('defined-model-editor-modality-tags'),
  voice: $<HTMLInputElement>('defined-model-editor-voice'),
  thinking: $('defined-model-editor-thinking-status'),
  status: $('defined-model-editor-test-status'),
  test: $<HTMLButtonElement>('defined-model-editor-test'),
})

/**
 * Opens the editor for a stored model, or for a new one if the id is not found. A new model starts
 * with the base URL from the settings and an id made from the current time in milliseconds.
 */
export function openDefinedModelEditor(id = '') {
  const stored = getCustomModelById(id)
  // The spread makes a copy, so a new modality or a detected thinking support doesn't reach the
  // stored model before it is saved.
  const model: CustomModel = {
    ...(stored ?? { id: `model-${Date.now()}`, baseUrl: settings.baseUrl, kind: DEFAULT_MODALITY }),
  }
  const form = controls()
  // Must come before setDefinedModelEditorModality below, which writes to `draft`. Functions still
  // running for an earlier opening hold on to their own model and signal.
  draft = { model, closed: openEditorLayer($('defined-model-list-layer'), $('defined-model-editor-layer'), model.id) }

  $('defined-model-editor-title').textContent = t(stored ? 'defined_edit' : 'defined_add')
  $('defined-model-editor-delete').hidden = !stored
  for (const key of ['name', 'baseUrl', 'apiKey', 'userAgent', 'voice', 'contextWindow'] as const)
    form[key].value = trimmed(model[key])
  form.headers.value = headersToEditorText(model.headers)
  populateContextTierMenu(form.tier, model.contextTier, 'tier_infer')
  // Three outcomes: no known support reads as untested with a neutral status, 'supported' gives
  // true, and any other value gives false.
  const support = normalizeThinkingSupport(model.thinkingSupport)
  setStatusLine(
    form.thinking,
    t(support ? THINKING_LABELS[support].short : 'thinking_untested'),
    support ? support === 'supported' : undefined,
  )
  // The status line and the button are shared by all openings, so what an earlier test left in
  // them is cleared.
  setStatusLine(form.status)
  form.test.disabled = false
  // The tags have to be in the page before the next call can mark one as chosen.
  setHtml(form.modality, modalityTagsHtml())
  setDefinedModelEditorModality(model.kind)
}

/**
 * Runs at opening and at each click on a tag. The kind is kept in the draft, not in a field, and
 * testDefinedModelFromEditor reads it from there. The voice field is shown for 'tts' only, but its
 * text is not erased when it is hidden.
 */
function setDefinedModelEditorModality(value: string | undefined) {
  const kind = normalizeModalitySetting(value)
  Object.assign(draft.model, { kind, modalitySetting: kind })
  markChoice(controls().modality, 'modality', kind)
  $('defined-model-editor-voice-field').hidden = kind !== 'tts'
}

/** The store's normal form drops a window that is too small, and the voice of a model that does not speak. */
function collectDefinedModelEditorConfig() {
  const form = controls()
  // The order matters: the draft comes first and the fields overwrite it, so properties without a
  // field, such as `authMode`, survive a save. An empty context window becomes Number('') = 0.
  return {
    ...draft.model,
    name: form.name.value.trim(),
    baseUrl: form.baseUrl.value.trim(),
    apiKey: form.apiKey.value.trim(),
    userAgent: form.userAgent.value.trim(),
    headers: readHeadersFromEditor(form.headers),
    contextTier: form.tier.getValue(),
    contextWindow: Number(form.contextWindow.value),
    voice: form.voice.value,
  }
}

/**
 * Picks what a connection needs out of the form, with the model's name passed as `model`.
 * `authMode` has no field and comes from the draft.
 */
function probeTarget() {
  const { name, baseUrl, apiKey, authMode, headers, userAgent } = collectDefinedModelEditorConfig()
  return { model: name, baseUrl, apiKey, authMode, headers, userAgent }
}

/**
 * Catches its own errors, so a failed detection shows up on the thinking line only and doesn't
 * turn a passed chat test into a failed one.
 */
async function detectDefinedModelThinking(target: ReturnType<typeof probeTarget>) {
  // Taken before the first wait, because `draft` may belong to another model by the time the
  // answer comes.
  const { model, closed } = draft
  const line = controls().thinking
  setStatusLine(line, t('thinking_detecting'))
  try {
    const { support, description } = await detectThinkingFor({
      ...target,
      headers: renderProbeHeaders(target.headers, target.model),
    })
    // Kept in the draft's model, from where it is stored when the user saves. Closing without
    // saving loses it.
    model.thinkingSupport = support
    if (!closed.aborted) setStatusLine(line, description, support === 'supported')
  } catch (error) {
    if (!closed.aborted) setStatusLine(line, t('supplier_detect_failed', messageOf(error)), false)
  }
}

async function testChat() {
  const { closed } = draft
  const { status } = controls()
  // Collected once, so the thinking detection runs against the values that just passed, even if
  // the user goes on typing.
  const target = probeTarget()
  const { choices } = await probeEndpoint({ kind: 'chat', ...target })
  if (closed.aborted) return
  const { message, delta, text } = fieldsOf(listOf(choices)[0])
  // A reply with audio counts as passed and ends the test here, without the thinking detection.
  if (fieldsOf(message).audio) return setStatusLine(status, t('probe_passed_audio'), true)

  // The reply may stand in the message, in a delta or in a plain `text`; the first one that isn't
  // empty is quoted, cut to 30 characters. An empty reply still passes, only without a quotation.
  const reply = trimmed(fieldsOf(message).content || fieldsOf(delta).content || text).slice(0, QUOTED_REPLY_CHARS)
  const passed = reply ? t('probe_passed_with', reply) : t('probe_passed')
  // An interim status while the detection runs. The plain result replaces it afterwards.
  setStatusLine(status, t('probe_then_thinking', passed), true)
  await detectDefinedModelThinking(target)
  if (!closed.aborted) setStatusLine(status, passed, true)
}

async function testTranscription() {
  const { closed } = draft
  const { text, silent } = await gatewayCall('speech.transcribe_probe', {
    ...probeTarget(),
    language: getSpeechLanguage(),
  })
  // A silent result is a pass as well, with its own wording because there is no text to quote.
  const passed = silent ? t('probe_passed_silent') : t('probe_passed_with', text.slice(0, QUOTED_REPLY_CHARS))
  if (!closed.aborted) setStatusLine(controls().status, passed, true)
}

async function testSynthesis() {
  const { closed } = draft
  const { voice, format: wanted } = collectDefinedModelEditorConfig()
  const sample = { text: 'Zolvar语音合成测试。', voice, format: wanted, sessionId: currentSessionId, skipCache: true }
  const { audioBase64, format } = await gatewayCall('speech.synthesize', { ...probeTarget(), ...sample })
  // Base64 uses four characters for three bytes: 40000 characters are about 30000 bytes, or 29
  // after dividing by 1024 and rounding. Very short audio is shown as 1, never as 0.
  const kilobytes = Math.max(1, Math.round((audioBase64.length * 3) / 4 / 1024))
  if (!closed.aborted) setStatusLine(controls().status, t('probe_passed_speech', format, kilobytes), true)
}

function testDefinedModelFromEditor() {
  // Text and vision models share the chat test. The kind is normalized first, so that it matches
  // one of these keys.
  const tests = { text: testChat, vision: testChat, speech: testTranscription, tts: testSynthesis }
  return runEndpointTest(controls(), draft.closed, tests[normalizeModalitySetting(draft.model.kind)])
}

async function save(edit: (models: readonly PageCustomModel[]) => readonly object[]) {
  if (!(await saveModelList('customModels', edit, draft.closed)))
    setStatusLine(controls().status, t('model_not_saved'), false)
}

async function saveDefinedModelFromEditor() {
  const { name, baseUrl, headers, status } = controls()
  // The required fields are checked before the headers. checkHeaders is given the status line
  // itself, so nothing more is reported here when it refuses.
  if (!checkFilled(name, baseUrl)) setStatusLine(status, t('model_required'), false)
  else if (checkHeaders(headers, status)) await save((models) => withEntry(models, collectDefinedModelEditorConfig()))
}

export function initDefinedModelEditor() {
  onDataClick($('defined-model-editor-modality-tags'), 'modality', setDefinedModelEditorModality)
  $('defined-model-editor-test').addEventListener('click', testDefinedModelFromEditor)
  $('defined-model-editor-save').addEventListener('click', saveDefinedModelFromEditor)
  // The id is read from the draft when the edit runs, so one listener serves every model that is
  // opened.
  $('defined-model-editor-delete').addEventListener('click', () =>
    save((models) => withoutEntry(models, draft.model.id)),
  )
}
