// The dialog that tells how another device reaches this agent. Only the tab in view is read: each reading has a cost.

import { hostOffers } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { refreshPeerPanel } from '../../panes/bot/peer-pane.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { closeWindowDialog, showWindowDialog } from '../../ui/window-dialog.ts'
import { initPhoneTab, refreshMobileConnectInfo } from './phone-tab.ts'

/**
 * Runs the connect dialog. Opening it, clicking a tab and changing the language all lead to
 * `applyConnectTab`, which records the tab, marks its button, shows its pane and starts a new
 * reading for it. The recorded tab outlives closing, so an opening without an argument returns to
 * it.
 */
type ConnectTab = 'mobile' | 'peer'

let activeTab: ConnectTab = 'mobile'

export const isConnectModalOpen = () => !$('connect-overlay').hidden
export const activeConnectTabId = () => activeTab

function applyConnectTab(tab: ConnectTab) {
  activeTab = tab
  // With a second argument `toggle` returns whether the class is now set, so one test serves both
  // the look and the accessible state.
  for (const button of $('connect-tabs').querySelectorAll('button'))
    button.ariaSelected = String(button.classList.toggle('active', button.dataset.connectTab === tab))
  for (const pane of $('connect-overlay').querySelectorAll<HTMLElement>('.connect-pane'))
    pane.hidden = pane.dataset.connectPane !== tab
  void (tab === 'peer' ? refreshPeerPanel() : refreshMobileConnectInfo())
}

export function openConnectModal(tab = activeTab) {
  applyConnectTab(tab)
  showWindowDialog($('connect-overlay'))
}

function closeConnectModal() {
  // `closeWindowDialog` is not told which dialog to close, hence the check that it is this one.
  if (isConnectModalOpen()) closeWindowDialog()
}

export function initConnectDialog() {
  // Without that call the phone tab could only report that it is missing.
  if (!hostOffers('getMobileInfo')) activeTab = 'peer'
  $('menu-connect-trigger').addEventListener('click', () => openConnectModal())
  $('connect-close').addEventListener('click', closeConnectModal)
  onDataClick($('connect-tabs'), 'connect-tab', (tab) => applyConnectTab(tab === 'peer' ? tab : 'mobile'))
  bindArrowKeys($('connect-tabs'))
  // A closed dialog is skipped, since its next opening applies the tab anyway.
  onPageEvent('zolvar:language-change', () => isConnectModalOpen() && applyConnectTab(activeTab))
  initPhoneTab()
}
