// A strip of tabs that can be closed: by their cross, the middle button, or Delete.
import { bindArrowKeys } from './arrow-keys.ts'
import { t } from './i18n.ts'
import { type HtmlValue, html, setHtmlIfChanged } from './markup.ts'

const MIDDLE_BUTTON = 1
const STRIP_PADDING_PX = 6

export interface StripTab {
  name: string
  tooltip: string
  active: boolean
  /** Not loaded yet. */
  pending?: boolean
  /** Stands behind the name. */
  mark?: HtmlValue
}

export interface TabStripActions {
  activate(index: number): unknown
  close(index: number): unknown
}

/** Within the strip alone: `scrollIntoView` would also move the panel while it opens. */
function scrollToTab(strip: HTMLElement, { offsetLeft, offsetWidth }: HTMLElement) {
  const least = offsetLeft + offsetWidth + STRIP_PADDING_PX - strip.clientWidth
  strip.scrollLeft = Math.min(offsetLeft - STRIP_PADDING_PX, Math.max(least, strip.scrollLeft))
}

/** Unchanged tabs keep their elements, and with them the focus and a click in progress. */
export function drawTabStrip(strip: HTMLElement, tabs: StripTab[], closeTooltip = t('close')) {
  const before = strip.firstElementChild
  const hadFocus = strip.contains(document.activeElement)
  const tabStop = tabs.find(({ active }) => active) ?? tabs[0]
  const tabHtml = (tab: StripTab) =>
    html`<button type="button" role="tab" class="artifacts-tab${tab.active && ' active'}${tab.pending && ' is-pending'}" aria-selected="${String(tab.active)}" aria-keyshortcuts="Delete" tabindex="${tab === tabStop ? 0 : -1}" title="${tab.tooltip}">
    <span class="artifacts-tab-name">${tab.name}</span>
    ${tab.mark}
    <span class="artifacts-tab-close" role="button" title="${closeTooltip}" aria-label="${t('close')} ${tab.name}">×</span>
  </button>`
  setHtmlIfChanged(strip, tabs.map(tabHtml))
  const stop = strip.querySelector<HTMLElement>('[tabindex="0"]')
  if (!stop || strip.firstElementChild === before) return
  scrollToTab(strip, stop)
  if (hadFocus) stop.focus({ preventScroll: true })
}

export function bindTabStrip(strip: HTMLElement, { activate, close }: TabStripActions) {
  function onTab<Name extends 'click' | 'auxclick' | 'keydown'>(
    name: Name,
    act: (index: number, event: HTMLElementEventMap[Name]) => unknown,
  ) {
    strip.addEventListener(name, (event) => {
      const index = [...strip.children].findIndex((button) => button.contains(event.target as Node))
      if (index >= 0) act(index, event)
    })
  }

  bindArrowKeys(strip)
  onTab('click', (index, { target }) =>
    (target as Element).closest('.artifacts-tab-close') ? close(index) : activate(index),
  )
  onTab('auxclick', (index, { button }) => button === MIDDLE_BUTTON && close(index))
  onTab('keydown', (index, { key }) => key === 'Delete' && close(index))
  strip.addEventListener('wheel', ({ deltaY }) => strip.scrollBy(deltaY, 0), { passive: true })
  // Or a strip that overflows would start to scroll by itself.
  strip.addEventListener('mousedown', (event) => event.button === MIDDLE_BUTTON && event.preventDefault())
}
