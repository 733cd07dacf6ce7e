// The settings overlay: which page it shows, and the back arrow by which a page's editor returns to its list.
import { onPageEvent } from '../core/page-events.ts'
import { $ } from '../ui/dom.ts'
import { type LabelKey, t } from '../ui/i18n.ts'
import { html, setHtml } from '../ui/markup.ts'
import { bindWindowDialog, closeWindowDialog, markCurrentPage, showWindowDialog } from '../ui/window-dialog.ts'

export type ModelTab = 'defined' | 'embedding' | 'builtin'

export interface SettingsPage {
  /** The `data-settings` of its markup. */
  page: string
  /** The model page has three panels, each with its own item in the navigation. */
  modelTab?: ModelTab
  group: LabelKey
  label: LabelKey
  /** Once, at the start of the window. */
  init?(): unknown
  /** Each time it comes up, and after a switch of the language. */
  onShown?(): unknown
}

let pages: readonly SettingsPage[] = []
let current: SettingsPage | undefined
let layerCloser: (() => void) | undefined

const tabOf = ({ page, modelTab }: SettingsPage) => modelTab ?? page

export const hasSettingsPage = (name: string) => pages.some(({ page }) => page === name)

const isSettingsModalOpen = () => !$('settings-overlay').hidden

export const isSettingsPageOpen = (page: string) => isSettingsModalOpen() && current?.page === page

/** The closer returns its page to the list, and then clears itself here. */
export function setSettingsLayerCloser(closer?: () => void) {
  layerCloser = closer
  $('settings-back').hidden = !closer
}

/** Whether an editor was open. */
export function closeSettingsLayer() {
  const closer = layerCloser
  closer?.()
  return Boolean(closer)
}

/** `tab` names a page or a model tab; one that does not exist gives the first. */
function switchSettingsTab(tab?: string) {
  const entry = pages.find((candidate) => tabOf(candidate) === tab) ?? pages[0]!
  closeSettingsLayer()
  current = entry
  markCurrentPage($('settings-overlay'), ({ settings, settingsTab, modelTab }) =>
    settings ? settings === entry.page : (settingsTab ?? modelTab) === tabOf(entry),
  )
  entry.onShown?.()
}

export function openSettingsModal(tab?: string) {
  switchSettingsTab(tab)
  showWindowDialog($('settings-overlay'), closeSettingsLayer)
}

export function closeSettingsModal() {
  if (isSettingsModalOpen()) closeWindowDialog()
}

function navItem({ page, modelTab, label }: SettingsPage) {
  const target = modelTab ? html`data-model-tab="${modelTab}"` : html`data-settings-tab="${page}"`
  return html`<button type="button" class="settings-nav-item" ${target} data-i18n="${label}">${t(label)}</button>`
}

export function initSettingsShell(table: readonly SettingsPage[]) {
  pages = table
  const groups = [...Map.groupBy(pages, ({ group }) => group)].map(
    ([group, members]) =>
      html`<div class="settings-nav-label" data-i18n="${group}">${t(group)}</div>${members.map(navItem)}`,
  )
  setHtml($('settings-nav-model'), groups)
  bindWindowDialog($('settings-overlay'), ({ settingsTab, modelTab }) => switchSettingsTab(settingsTab ?? modelTab))
  $('settings-back').addEventListener('click', closeSettingsLayer)
  $('menu-app-trigger').addEventListener('click', () => openSettingsModal())
  onPageEvent('zolvar:open-model-settings', () => openSettingsModal())
  onPageEvent('zolvar:language-change', () => {
    if (current && isSettingsModalOpen()) switchSettingsTab(tabOf(current))
  })
  document.addEventListener('keydown', (event) => {
    // One thing at a time. An input method takes the key to drop its word.
    if (event.key === 'Escape' && !event.isComposing && !closeSettingsLayer()) closeWindowDialog()
  })
  for (const { init } of pages) init?.()
}
