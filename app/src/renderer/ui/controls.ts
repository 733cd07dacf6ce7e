// The small controls of the settings and of help: status lines, passing hints, tabs that choose, sliders.

import { clamp } from '../../foundation/base/clamp.ts'
import { shownReport, t } from './i18n.ts'
import { html } from './markup.ts'

/** Without `ok` the line is neutral. */
export function setStatusLine(line: HTMLElement, text = '', ok?: boolean) {
  line.textContent = shownReport(text)
  line.classList.toggle('ok', ok === true)
  line.classList.toggle('warn', ok === false)
}

const hintTimers = new WeakMap<Element, ReturnType<typeof setTimeout>>()

/** A `.save-hint` shows for a while; a failure stays until the next hint. */
export function flashHint(line: HTMLElement, text: string, { ms = 2000, failed = false } = {}) {
  clearTimeout(hintTimers.get(line))
  setStatusLine(line, text, failed ? false : undefined)
  line.classList.add('show')
  if (!failed)
    hintTimers.set(
      line,
      setTimeout(() => line.classList.remove('show'), ms),
    )
}

/** Calls back with the `data-…` attribute `name` of the element in `container` that was clicked. */
export function onDataClick(container: HTMLElement, name: string, action: (value: string) => unknown) {
  container.addEventListener('click', ({ target }) => {
    const value = (target as Element).closest(`[data-${name}]`)?.getAttribute(`data-${name}`)
    if (typeof value === 'string') action(value)
  })
}

/** The action does not start again while it runs. A form around the button is only there for the Enter key. */
export function onClickOnce(button: HTMLElement, action: () => Promise<unknown>) {
  button.addEventListener('click', async (event) => {
    event.preventDefault()
    if (button.ariaBusy) return
    button.ariaBusy = 'true'
    try {
      await action()
    } finally {
      button.ariaBusy = null
    }
  })
}

/** Of the buttons in a group, the one whose attribute `data-<name>` is `value` is the chosen one. */
export function markChoice(group: HTMLElement, name: string, value: string) {
  for (const button of group.querySelectorAll(`[data-${name}]`)) {
    const chosen = button.classList.toggle('active', button.getAttribute(`data-${name}`) === value)
    button.setAttribute(button.role === 'radio' ? 'aria-checked' : 'aria-pressed', String(chosen))
  }
}

export function paintRangeFill(range: HTMLInputElement) {
  const [min, max] = [Number(range.min), Number(range.max)]
  const share = max > min ? ((range.valueAsNumber - min) / (max - min)) * 100 : 0
  range.style.setProperty('--range-fill', `${clamp(share, 0, 100)}%`)
}

/** Beside a setting that is stored, and that nothing reads in this version. Static markup writes the same by hand. */
export const notInEffectTag = () =>
  html`<span class="tag" title="${t('not_in_effect_why')}">${t('not_in_effect')}</span>`

/** Shows a stored text, but not over what the user has typed and not yet saved. */
export function followStored(field: HTMLInputElement, stored: string) {
  if (field.value === field.defaultValue) field.value = stored
  field.defaultValue = stored
}

/** Dims the row of settings in which `control` lies, and disables all that can be used in it. */
export function setRowEnabled(control: Element, enabled: boolean) {
  const row = control.closest('.setting-row')!
  row.classList.toggle('disabled', !enabled)
  for (const element of row.querySelectorAll<HTMLButtonElement>('button, input')) element.disabled = !enabled
}
