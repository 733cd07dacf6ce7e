// The strip of tabs above the editing area.
import { bindArrowKeys } from '../../../ui/arrow-keys.ts'
import { $ } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../../ui/markup.ts'
import { isMonacoPathDirty } from './documents.ts'
import {
  type ArtifactTab,
  activateArtifactTab,
  activeArtifactTab,
  artifactsOpenTabs,
  artifactTabName,
  closeArtifactTab,
} from './tabs.ts'

const MIDDLE_BUTTON = 1
const STRIP_PADDING_PX = 6

const strip = () => $('artifacts-tabs')

function tabHtml(tab: ArtifactTab) {
  const name = artifactTabName(tab.path)
  const isActive = tab === activeArtifactTab()
  const isDirty = isMonacoPathDirty(tab.readPath)
  const isTabStop = tab === (activeArtifactTab() ?? artifactsOpenTabs[0])
  return html`<button type="button" role="tab" class="artifacts-tab${isActive && ' active'}" aria-selected="${String(isActive)}" aria-keyshortcuts="Delete" tabindex="${isTabStop ? 0 : -1}" title="${isDirty ? t('editor_tab_unsaved', tab.path) : tab.path}">
    <span class="artifacts-tab-name">${name}</span>
    ${isDirty && html`<span class="artifacts-tab-dirty" title="${t('editor_unsaved')}">●</span>`}
    <span class="artifacts-tab-close" role="button" title="${t('close')}" aria-label="${t('close')} ${name}">×</span>
  </button>`
}

/** Within the strip alone: `scrollIntoView` would also move the panel while it opens. */
function scrollToTab({ offsetLeft, offsetWidth }: HTMLElement) {
  const least = offsetLeft + offsetWidth + STRIP_PADDING_PX - strip().clientWidth
  strip().scrollLeft = Math.min(offsetLeft - STRIP_PADDING_PX, Math.max(least, strip().scrollLeft))
}

/** Unchanged tabs keep their elements, and with them the focus and a click in progress. */
export function renderArtifactsTabStrip() {
  const before = strip().firstElementChild
  const hadFocus = strip().contains(document.activeElement)
  strip().hidden = !artifactsOpenTabs.length
  setHtmlIfChanged(strip(), artifactsOpenTabs.map(tabHtml))
  const stop = strip().querySelector<HTMLElement>('[tabindex="0"]')
  if (!stop || strip().firstElementChild === before) return
  scrollToTab(stop)
  if (hadFocus) stop.focus({ preventScroll: true })
}

function onTab<Name extends 'click' | 'auxclick' | 'keydown'>(
  name: Name,
  act: (tab: ArtifactTab, event: HTMLElementEventMap[Name]) => unknown,
) {
  strip().addEventListener(name, (event) => {
    const tab = artifactsOpenTabs[[...strip().children].findIndex((button) => button.contains(event.target as Node))]
    if (tab) act(tab, event)
  })
}

export function initArtifactsTabStrip() {
  bindArrowKeys(strip())
  onTab('click', (tab, { target }) =>
    (target as Element).closest('.artifacts-tab-close') ? closeArtifactTab(tab) : activateArtifactTab(tab),
  )
  onTab('auxclick', (tab, { button }) => button === MIDDLE_BUTTON && closeArtifactTab(tab))
  onTab('keydown', (tab, { key }) => key === 'Delete' && closeArtifactTab(tab))
  strip().addEventListener('wheel', ({ deltaY }) => strip().scrollBy(deltaY, 0), { passive: true })
  // Or a strip that overflows would start to scroll by itself.
  strip().addEventListener('mousedown', (event) => event.button === MIDDLE_BUTTON && event.preventDefault())
}
