// The MCP tab of the skills page, and the way between its two views.
import { $ } from '../../ui/dom.ts'
import { initMcpAddDialog } from './add-dialog.ts'
import { initMcpCatalogUI, openMcpCatalog } from './catalog-view.ts'
import { initMcpConfigDialog } from './config-dialog.ts'
import { initMcpList, renderMcpList } from './server-list.ts'

/**
 * Switches the tab between the server list and the catalog by hiding one view and showing the
 * other. Going back to the list also loads it anew.
 */
function showView(view: 'list' | 'catalog') {
  // Read before anything is hidden, because a hidden element can't keep the focus. Focus moves to
  // the new view's button only if it was inside these views.
  const hadFocus = $('mcp-list-view').parentElement?.contains(document.activeElement)
  $('mcp-list-view').hidden = view !== 'list'
  $('mcp-catalog-view').hidden = view !== 'catalog'
  if (hadFocus) $(view === 'list' ? 'mcp-catalog-open-btn' : 'mcp-catalog-back').focus()
}

export function showMcpListView() {
  showView('list')
  return renderMcpList()
}

export function initMcpTab() {
  initMcpList()
  initMcpAddDialog()
  initMcpConfigDialog()
  initMcpCatalogUI()
  $('mcp-catalog-back').addEventListener('click', showMcpListView)
  $('mcp-catalog-open-btn').addEventListener('click', () => {
    showView('catalog')
    openMcpCatalog()
  })
}
