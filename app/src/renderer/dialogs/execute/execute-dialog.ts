// The execute dialog, which only its shortcut opens. Its three pages announce features and hold no settings.
import { $ } from '../../ui/dom.ts'
import { bindWindowDialog, closeWindowDialog, markCurrentPage, showWindowDialog } from '../../ui/window-dialog.ts'

const overlay = () => $('execute-overlay')

const switchExecuteTab = (tab = 'anchor') => markCurrentPage(overlay(), ({ executeTab }) => executeTab === tab)

export function toggleExecuteModal() {
  if (!overlay().hidden) return void closeWindowDialog()
  switchExecuteTab()
  showWindowDialog(overlay())
}

export function initExecuteDialog() {
  bindWindowDialog(overlay(), ({ executeTab }) => switchExecuteTab(executeTab))
}
