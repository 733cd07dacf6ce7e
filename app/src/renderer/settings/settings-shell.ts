// The settings overlay: which page it shows, and the back arrow by which a page's editor returns to its list.
import type { Bridge } from '../../bridge/channels.ts'
import { hostOffers } from '../core/bridge.ts'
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
  /** So has the skills page: this is the `data-skills-tab` of a `tab.html`. */
  skillsTab?: 'mcp' | 'list' | 'automation'
  group: LabelKey
  label: LabelKey
  /** A host whose bridge lacks this method does not show it. */
  needs?: keyof Bridge
  /** Once, at the start of the window. */
  init?(): unknown
  /** Each time it comes up, and after a switch of the language. */
  onShown?(): unknown
}

let pages: readonly SettingsPage[] = []
let current: SettingsPage | undefined
let layerCloser: (() => void) | undefined

const tabOf = ({ page, modelTab, skillsTab }: SettingsPage) => modelTab ?? skillsTab ?? page
const tabOfElement = ({ settingsTab, modelTab, skillsTab }: DOMStringMap) => settingsTab ?? modelTab ?? skillsTab

export const hasSettingsPage = (name: string) => pages.some(({ page }) => page === name)

const isSettingsModalOpen = () => !$('settings-overlay').hidden

export const isSettingsPageOpen = (page: string) => isSettingsModalOpen() && current?.page === page

/** The closer returns its page to the list, and then clears itself here. */
export function setSettingsLayerCloser(closer?: () => void) {
  layerCloser = closer
  $('settings-back').hidden = !closer
}

/** What it holds is lost with any other page that comes up. */
export const isSettingsLayerOpen = () => layerCloser !== undefined

/** Whether an editor was open. */
export function closeSettingsLayer() {
  const closer = layerCloser
  closer?.()
  return Boolean(closer)
}

/** `tab` names a page or one of a page's tabs; one that does not exist gives the first. */
function switchSettingsTab(tab?: string) {
  const entry =
    pages.find((candidate) => tabOf(candidate) === tab) ?? pages.find(({ page }) => page === tab) ?? pages[0]!
  closeSettingsLayer()
  current = entry
  markCurrentPage($('settings-overlay'), (data) =>
    data.settings ? data.settings === entry.page : tabOfElement(data) === tabOf(entry),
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

export function toggleSettingsSkillsPage() {
  if (isSettingsPageOpen('skills')) closeSettingsModal()
  else openSettingsModal('list')
}

function navTarget({ page, modelTab, skillsTab }: SettingsPage) {
  if (skillsTab) return html`data-settings-action="skills" data-skills-tab="${skillsTab}"`
  return modelTab ? html`data-model-tab="${modelTab}"` : html`data-settings-tab="${page}"`
}

function navItem(entry: SettingsPage) {
  const { label } = entry
  return html`<button type="button" class="settings-nav-item" ${navTarget(entry)} data-i18n="${label}">${t(label)}</button>`
}

export function initSettingsShell(table: readonly SettingsPage[]) {
  pages = table.filter(({ needs }) => hostOffers(needs))
  const groups = [...Map.groupBy(pages, ({ group }) => group)].map(
    ([group, members]) =>
      html`<div class="settings-nav-label" data-i18n="${group}">${t(group)}</div>${members.map(navItem)}`,
  )
  setHtml($('settings-nav-model'), groups)
  bindWindowDialog($('settings-overlay'), (item) => switchSettingsTab(tabOfElement(item)))
  $('settings-back').addEventListener('click', closeSettingsLayer)
  $('menu-app-trigger').addEventListener('click', () => openSettingsModal())
  onPageEvent('zolvar:open-model-settings', () => openSettingsModal())
  onPageEvent('zolvar:language-change', () => {
    if (current && isSettingsModalOpen()) switchSettingsTab(tabOf(current))
  })
  document.addEventListener('keydown', (event) => {
    if (document.querySelector('dialog:modal')) return // its own, also when a disabled button has dropped the focus
    // One thing at a time. An input method takes the key to drop its word.
    if (event.key === 'Escape' && !event.isComposing && !closeSettingsLayer()) closeWindowDialog()
  })
  for (const { init } of pages) init?.()
}
