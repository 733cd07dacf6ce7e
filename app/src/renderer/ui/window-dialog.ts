// The dialogs that fill the window. One shows at a time, and what lies behind it takes neither focus nor keys.
import { bindArrowKeys } from './arrow-keys.ts'

let shown: { overlay: HTMLElement; onClosed?: () => void } | undefined
let opener: Element | null = null

function setPageInert(inert: boolean) {
  document.querySelector('.app-shell')?.toggleAttribute('inert', inert)
}

function hide() {
  const closed = shown
  shown = undefined
  if (!closed) return
  closed.overlay.hidden = true
  closed.onClosed?.()
}

/** Call it once the page to show is marked: the focus starts on that page's item of the navigation. */
export function showWindowDialog(overlay: HTMLElement, onClosed?: () => void) {
  if (!shown) opener = document.activeElement
  if (shown?.overlay !== overlay) hide()
  shown = { overlay, onClosed }
  overlay.hidden = false
  overlay.querySelector<HTMLElement>(':is(nav, [role="tablist"]) .active')?.focus()
  setPageInert(true)
}

/** Whether one was shown. */
export function closeWindowDialog() {
  if (!shown) return false
  hide()
  setPageInert(false)
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  return true
}

/** The current item of the navigation is also the title. A page that comes up is read from its top. */
export function markCurrentPage(overlay: HTMLElement, isCurrent: (data: DOMStringMap) => boolean) {
  for (const page of overlay.querySelectorAll<HTMLElement>('.settings-page, .settings-model-panel, .skills-tab-page')) {
    const current = isCurrent(page.dataset)
    if (current && !page.classList.contains('active')) scrollPagesToTop(overlay)
    page.classList.toggle('active', current)
  }
  for (const item of overlay.querySelectorAll<HTMLElement>('.settings-nav-item'))
    item.ariaCurrent = item.classList.toggle('active', isCurrent(item.dataset)) ? 'page' : null
  overlay.querySelector('h1')!.textContent = overlay.querySelector('nav .active')?.textContent ?? ''
}

export function scrollPagesToTop(overlay: HTMLElement) {
  overlay.querySelector('.settings-pages')!.scrollTop = 0
}

export function bindWindowDialog(overlay: HTMLElement, onNavigate: (item: DOMStringMap) => void) {
  overlay.querySelector('[data-win-control="close"]')!.addEventListener('click', closeWindowDialog)
  for (const item of overlay.querySelectorAll<HTMLElement>('.settings-nav-item'))
    item.addEventListener('click', () => onNavigate(item.dataset))
  bindArrowKeys(overlay.querySelector('nav')!)
}
