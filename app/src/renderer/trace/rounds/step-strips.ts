// What a bubble shows before the model has been asked: the checklist of the preparation, then the start of the loop.

import type { AgentPrepStep } from '../../../foundation/messages/run-events.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { i18nText, shownStep, t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { newElement, placeChildren, setLabel } from '../elements.ts'
import { TRACE_LABELS } from '../labels.ts'
import type { BootStep } from './boot-steps.ts'

const BOOT_GLYPHS = { pending: '○', active: '…', done: '✓', skipped: '—', failed: '×' }

/**
 * Only active, failed and skipped steps show their detail, cut to 160 characters while active and
 * to 220 otherwise. An active step without one gets an ellipsis: `Index` becomes `Index…`. A
 * pending or done step shows just its name.
 */
export function prepStepText({ id, label, status, detail }: AgentPrepStep): string {
  const key = `prep_${id}`
  const name = key in TRACE_LABELS ? i18nText(key) : label || id
  if (status === 'active') return detail ? t('step_detail', name, shownStep(detail).slice(0, 160)) : `${name}…`
  if (status === 'failed' && detail) return t('step_detail', name, shownStep(detail).slice(0, 220))
  if (status === 'skipped' && detail) return t('with_remark', name, shownStep(detail).slice(0, 220))
  return name
}

function createPrepRow(id: string) {
  const row = newElement('li')
  row.dataset.stepId = id
  row.append(newElement('span', 'msg-thinking-prep-icon'))
  return { row, label: row.appendChild(newElement('span', 'msg-thinking-prep-label')) }
}

/** The style sheet draws each row's icon from its status. */
export function createPrepPanel() {
  const element = newElement('div', 'msg-thinking-prep')
  const list = newElement('ul', 'msg-thinking-prep-steps')
  // Rows are found again by step id, so an update changes the row in place. Ids must be unique
  // within a list: two steps with the same id would share one row, showing the later one.
  const rows = new Map<string, ReturnType<typeof createPrepRow>>()
  element.append(setLabel(newElement('div', 'msg-thinking-prep-title'), 'thinking_prep'), list)

  function drawRow(step: AgentPrepStep) {
    const { row, label } = rows.get(step.id) ?? createPrepRow(step.id)
    rows.set(step.id, { row, label })
    // The whole class is replaced, which also takes away the class of the previous status.
    row.className = `msg-thinking-prep-step is-${step.status}`
    setTextIfChanged(label, prepStepText(step))
    return row
  }

  return { element, sync: (steps: readonly AgentPrepStep[]) => placeChildren(list, steps.map(drawRow)) }
}

/**
 * For a name `Start` and a detail `ok`, done gives `✓ Start · ok` and active gives `… Start… ·
 * ok`. A pending step keeps its detail to itself, and a skipped one has it set as a remark.
 */
export function bootStepText({ id, status, detail }: BootStep): string {
  const head = `${BOOT_GLYPHS[status]} ${i18nText(`boot_${id}`)}${status === 'active' ? '…' : ''}`
  if (!detail || status === 'pending') return head
  return status === 'skipped' ? t('with_remark', head, shownStep(detail)) : `${head} · ${shownStep(detail)}`
}

/**
 * Brings the right edge of the last active step to the right edge of the row: with offsetLeft 300,
 * a width of 80 and a row 200 wide, it scrolls to 180. A negative result is clamped to 0 by the
 * browser. With no active step the row goes to its end.
 */
function scrollToActiveStep(row: HTMLElement) {
  const active = [...row.querySelectorAll<HTMLElement>('.is-active')].at(-1)
  row.scrollLeft = active ? active.offsetLeft + active.offsetWidth - row.clientWidth : row.scrollWidth
}

/**
 * Builds a new strip on each call, so its scroll position has to be set again each time. Hidden
 * steps are filtered out before the numbering, so the first one shown never has a dot before it.
 */
export function renderBootPanel(steps: readonly BootStep[]): HTMLElement {
  const segments = steps
    .filter(({ optional, status }) => !optional || status !== 'pending')
    .map((step, at) => [
      at > 0 && html`<span aria-hidden="true">·</span>`,
      html`<span class="is-${step.status}">${bootStepText(step)}</span>`,
    ])
  const row = elementOf(html`<div class="msg-thinking-boot-row">${segments}</div>`)
  const strip = newElement('div', 'msg-thinking-boot')
  strip.append(newElement('span', '', t('boot_title')), row)
  requestAnimationFrame(() => scrollToActiveStep(row)) // it has no width before it is in the page
  return strip
}
