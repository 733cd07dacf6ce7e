// The help dialog. It stores nothing: each tab fetches its figures whenever it is shown.
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { refreshUpdateState } from '../../frame/update/update-display.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { bindWindowDialog, markCurrentPage, showWindowDialog } from '../../ui/window-dialog.ts'
import { initEncodingParamsUI, renderEncodingParamsPanel } from './limits/limits-editor.ts'
import { initHelpLogs, loadHelpLogs } from './logs.ts'
import { initHelpStats, loadHelpToolStats } from './tool-stats.ts'

/**
 * Opens the help dialog and switches its tabs. Opening, a click on a page's entry and a language
 * change all end in `switchHelpTab`, which records the tab, marks its page and starts the loader
 * listed for it. Loaders are not awaited, so the dialog appears before their figures do.
 */
const overlay = () => $('help-overlay')

let currentTab = ''

export const isHelpTabShown = (tab: string) => !overlay().hidden && currentTab === tab

async function loadHelpAbout() {
  // A failed call counts as an unknown version, so the update state below is still refreshed.
  const version = await bridge.getVersion().catch(() => '')
  $('help-about-version').textContent = version ? t('about_version', version) : t('about_version_unknown')
  await refreshUpdateState()
}

function switchHelpTab(tab = 'usage') {
  const work: Record<string, () => unknown> = {
    stats: loadHelpToolStats,
    logs: loadHelpLogs,
    'encoding-params': renderEncodingParamsPanel,
    about: loadHelpAbout,
  }
  currentTab = tab
  markCurrentPage(overlay(), ({ helpTab }) => helpTab === tab)
  // A tab without a loader, such as the default 'usage', only has its page marked.
  work[tab]?.()
}

export function openHelpModal(tab?: string) {
  switchHelpTab(tab)
  showWindowDialog(overlay())
}

export function initHelpUI() {
  bindWindowDialog(overlay(), ({ helpTab }) => switchHelpTab(helpTab))
  // The wrapper keeps the click event from arriving as `tab`.
  $('menu-help-trigger').addEventListener('click', () => openHelpModal())
  // Loads the tab again for its texts in the new language; a hidden dialog is left alone.
  onPageEvent('zolvar:language-change', () => overlay().hidden || switchHelpTab(currentTab))
  initHelpStats()
  initHelpLogs()
  initEncodingParamsUI()
}
