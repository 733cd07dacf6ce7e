// The shell around the panes: which tab is selected, and whether the panel is open, closing or fills the whole area.
import type { Bridge } from '../../bridge/channels.ts'
import { hostOffers } from '../core/bridge.ts'
import { readStored, writeStored } from '../core/stored-keys.ts'
import { bindArrowKeys } from '../ui/arrow-keys.ts'
import { $, motionMs } from '../ui/dom.ts'
import { type LabelKey, labelButton } from '../ui/i18n.ts'
import { elementOf, type Html, html } from '../ui/markup.ts'

export type SidePanelTab =
  | 'changes'
  | 'scm'
  | 'terminal'
  | 'ssh'
  | 'browser'
  | 'files'
  | 'artifacts'
  | 'context'
  | 'goal'
  | 'bot'
  | 'alive'
  | 'subagents'
  | 'index'

/** Its markup is the element with `data-side-pane` set to its tab. */
export interface Pane {
  tab: SidePanelTab
  label: LabelKey
  icon: () => Html
  /** A host whose bridge lacks this method does not show it. */
  needs?: keyof Bridge
  init?: () => void
  /** At each selection, also while the panel is closed: ask `isPaneVisible` before painting or polling. */
  onShown?: () => void
  onHidden?: () => void
}

const DEFAULT_TAB = 'files'
const FORMER_TABS: Record<string, SidePanelTab> = { codebase: 'index', graph: 'index' }
const CLOSING = 'is-panel-closing'
const CLOSE_MARGIN_MS = 120

let panes: readonly Pane[] = []
let selectedTab: SidePanelTab = DEFAULT_TAB
/** What was asked for; the panel's element stays until it has slid shut. */
let open = false
let maximized = false
let closeTimer = 0
/** A session's tab is restored before its workspace is known, and with that whether it has this one. */
let isSshTabPending = false

const panel = () => $('artifacts-panel')
const splitter = () => $('artifacts-pane-resizer')

export const railButtonOf = (tab: SidePanelTab) => $(`side-tab-${tab}`)

export const getSidePanelTab = () => selectedTab

/** Also while it slides shut. */
export const isSidePanelOpen = () => !panel().hidden

export const isPaneVisible = (tab: SidePanelTab) => open && selectedTab === tab

/** Another pane than this one has the keyboard. Whatever takes that one away takes what the user types there. */
export const isOtherPaneInUse = (tab: SidePanelTab) =>
  open && selectedTab !== tab && panel().contains(document.activeElement)

function paneFor(tab: string) {
  const find = (wanted: string) => panes.find((pane) => pane.tab === wanted && hostOffers(pane.needs))
  return find(FORMER_TABS[tab] ?? tab) ?? find(DEFAULT_TAB) ?? panes[0]!
}

/** A tab that no pane has selects the default one. */
export function setSidePanelTab(tab: string) {
  const isWithheld = tab === 'ssh' && !!railButtonOf('ssh').hidden
  isSshTabPending ||= isWithheld
  const selected = paneFor(isWithheld ? DEFAULT_TAB : tab)
  selectedTab = selected.tab
  writeStored('sidePanelTab', selectedTab)
  for (const element of panel().querySelectorAll<HTMLElement>('[data-side-pane]'))
    element.hidden = element.dataset.sidePane !== selectedTab
  for (const pane of panes) {
    const button = railButtonOf(pane.tab)
    button.ariaSelected = String(button.classList.toggle('active', pane === selected))
    if (pane === selected) pane.onShown?.()
    else pane.onHidden?.()
  }
}

export function consumePendingSshTabRequest() {
  const wasPending = isSshTabPending
  isSshTabPending = false
  return wasPending
}

/** Showing the open pane again draws it anew. */
export function redrawOpenPane() {
  if (open) setSidePanelTab(selectedTab)
}

function showPanel(shown: boolean) {
  clearTimeout(closeTimer)
  for (const element of [panel(), splitter()]) {
    element.hidden = !shown
    element.classList.remove(CLOSING)
  }
  $('agent-main').classList.toggle('side-panel-open', shown)
  $('workspace-panel-btn').classList.toggle('active', shown)
  $('side-panel-maximize').ariaDisabled = String(!shown) // it stays in the order of the rail's keys
}

export function openSidePanel({ tab = selectedTab }: { tab?: SidePanelTab } = {}) {
  open = true
  showPanel(true)
  panel().getBoundingClientRect() // laid out at no width first, so that the transition has a start
  panel().classList.add('is-open')
  setSidePanelTab(tab)
}

function completeClose() {
  if (!panel().classList.contains(CLOSING)) return
  showPanel(false)
  for (const pane of panes) pane.onHidden?.()
}

export function closeSidePanelSilently() {
  if (!isSidePanelOpen()) return
  open = false
  applySidePanelMaximizedState(false) // or neither the chat nor the panel would be left
  panel().classList.remove('is-open')
  for (const element of [panel(), splitter()]) element.classList.add(CLOSING)
  // No transition ends in a hidden window, or with reduced motion.
  clearTimeout(closeTimer)
  closeTimer = window.setTimeout(completeClose, motionMs('--motion-slow') + CLOSE_MARGIN_MS)
}

function toggleSidePanelTab(tab: SidePanelTab) {
  if (isPaneVisible(tab)) closeSidePanelSilently()
  else openSidePanel({ tab })
}

function applySidePanelMaximizedState(on: boolean) {
  maximized = on && open
  $('agent-main').classList.toggle('side-panel-maximized', maximized)
  $('side-panel-maximize').ariaPressed = String(maximized)
  labelButton($('side-panel-maximize'), maximized ? 'side_panel_split' : 'side_panel_maximize')
}

function addRailButton({ tab, label, icon, needs }: Pane) {
  const button = elementOf(
    html`<button type="button" class="side-rail-btn" role="tab" id="side-tab-${tab}" data-side-tab="${tab}">${icon()}</button>`,
  )
  labelButton(button, label)
  button.classList.toggle('host-lacks', !hostOffers(needs))
  button.addEventListener('click', () => toggleSidePanelTab(tab))
  $('side-rail').append(button)
}

export function initSidePanel(table: readonly Pane[]) {
  panes = table
  for (const pane of panes) addRailButton(pane)
  for (const pane of panes) pane.init?.()
  setSidePanelTab(readStored('sidePanelTab'))
  applySidePanelMaximizedState(false)
  bindArrowKeys($('side-rail'))
  $('workspace-panel-btn').addEventListener('click', () => toggleSidePanelTab(selectedTab))
  $('side-panel-maximize').addEventListener('click', () => applySidePanelMaximizedState(!maximized))
  // Tab belongs to the terminal and the editor.
  panel().addEventListener('keydown', (event) => {
    if (event.key !== 'F6') return
    event.preventDefault()
    railButtonOf(selectedTab).focus()
  })
  panel().addEventListener('transitionend', ({ target, propertyName }) => {
    if (target === panel() && propertyName === 'width') completeClose()
  })
}
