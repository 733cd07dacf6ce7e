// What the editors' fields have in common: header text, the tags of the model types, and a failure shown at its field.

import {
  type ConfiguredHeaders,
  normalizeConfiguredHeaders,
  renderHeaderTemplate,
} from '../../../foundation/llm/llm-request.ts'
import { MODALITY_LABELS, MODALITY_OPTIONS } from '../../models/model-capabilities.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { html, insertHtml } from '../../ui/markup.ts'

export const headersToEditorText = (headers: ConfiguredHeaders) =>
  Object.entries(normalizeConfiguredHeaders(headers))
    .map(([name, value]) => `${name}: ${value}`)
    .join('\n')

/** Undefined for none. */
export function readHeadersFromEditor(field: HTMLTextAreaElement) {
  const headers = normalizeConfiguredHeaders(field.value)
  return Object.keys(headers).length ? headers : undefined
}

/** Text that yields no header at all is refused at its field, so that a save never drops it silently. */
export function checkHeaders(field: HTMLTextAreaElement, status: HTMLElement) {
  if (!field.value.trim() || readHeadersFromEditor(field)) return true
  setStatusLine(status, t('model_headers_unreadable'), false)
  showFieldError(field, t('model_headers_unreadable'))
  field.focus()
  return false
}

/** For requests that belong to no session. */
export function renderProbeHeaders(headers: ConfiguredHeaders, model: string) {
  const rendered = Object.entries(normalizeConfiguredHeaders(headers)).map(
    ([name, template]) => [name, renderHeaderTemplate(template, { sessionId: 'probe', model })] as const,
  )
  return Object.fromEntries(rendered.filter(([, value]) => value))
}

export const modalityTagsHtml = () =>
  MODALITY_OPTIONS.map(
    (kind) =>
      html`<button type="button" role="radio" data-modality="${kind}">${t(MODALITY_LABELS[kind].label)}</button>`,
  )

export function clearFieldError(field: Element) {
  field.ariaInvalid = null
  field.closest('.field')?.querySelector('.field-error')?.remove()
}

export function clearFieldErrors() {
  for (const field of $('settings-form').querySelectorAll('[aria-invalid]')) clearFieldError(field)
}

/** It stays until the field is edited or tried again. */
export function showFieldError(field: HTMLElement, text: string) {
  clearFieldError(field)
  field.ariaInvalid = 'true'
  insertHtml(field, 'afterend', html`<span class="field-error selectable" role="alert">${shownReport(text)}</span>`)
  field.closest('.field')?.scrollIntoView({ block: 'nearest' })
}

/** Marks the empty ones, and moves to the first of them. */
export function checkFilled(...fields: HTMLInputElement[]) {
  clearFieldErrors()
  const empty = fields.filter((field) => !field.value.trim())
  for (const field of empty) field.ariaInvalid = 'true'
  empty[0]?.focus()
  return !empty.length
}
