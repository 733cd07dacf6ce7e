// The user's MCP servers as tiles: finding one, switching it, deleting it, and the warning about unreadable credentials.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { McpServerView } from '../../../services/mcp/config/server-config.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick } from '../../ui/controls.ts'
import { alertDialog, confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { whileDisabled } from '../skills/detail-dialog.ts'
import {
  bindGrid,
  type GridCategory,
  type GridState,
  inGridCategory,
  renderGrid,
  renderGridCategoryTabs,
  showGridNote,
  type Tile,
} from '../skills/grid.ts'
import { inWindowLanguage } from './builtin-texts.ts'
import { openMcpConfigDialog } from './config-dialog.ts'
import { mcpHost } from './mcp-host.ts'

/**
 * Draws the configured servers as tiles and carries out what is clicked on them. renderMcpList
 * loads the servers into `mcpServersCache`, and drawServers filters and draws from that cache
 * without asking the host, which is enough for a new search or category. Switching, deleting and
 * resetting credentials go to the host first and then load the list again. Connecting a server is
 * a separate, slower step, after which the list is loaded once more.
 */
const grid: GridState = { prefix: 'mcp', query: '', category: 'all', pageIndex: 0 }
/**
 * Replaced as a whole after a successful load, so a failed one leaves the earlier servers in
 * place.
 */
let mcpServersCache: McpServerView[] = []

/**
 * The two conditions are opposites, so each server belongs to exactly one category.
 */
const mcpTaxonomy = (): GridCategory<McpServerView>[] => [
  { id: 'efficiency', label: t('mcp_category_builtin'), matches: ({ builtin }) => builtin },
  { id: 'user', label: t('mcp_category_user'), matches: ({ builtin }) => !builtin },
]

const nameOf = ({ id, name }: McpServerView) => name || id
/**
 * The ids come from tiles drawn out of this same cache, hence the assertion that a server is
 * found.
 */
const serverById = (serverId: string) => mcpServersCache.find(({ id }) => id === serverId)!

/**
 * Joins everything searchable into one lowercase text, so a search can match a command, an
 * argument or an address as well as the name. Of the environment variables only the names are
 * included.
 */
function mcpSearchHaystack(server: McpServerView) {
  const { id, name, description, command, args = [], envHintNames, remoteUrl, transportKind } = server
  const texts = [id, name, description, command, ...args, ...envHintNames, remoteUrl, transportKind]
  return texts.filter(Boolean).join(' ').toLowerCase()
}

function getFilteredMcpServers() {
  // Lowercase like the searched text. An empty query is contained in every text and so filters
  // nothing out.
  const wanted = grid.query.trim().toLowerCase()
  // Enabled servers come first, then names in order: for a disabled `a` and an enabled `b` the
  // difference is 1 - 0 = 1, which puts `b` ahead. The sort works on the array made by `filter`,
  // so the cache keeps its order.
  return inGridCategory(grid, mcpTaxonomy(), mcpServersCache)
    .filter((server) => mcpSearchHaystack(server).includes(wanted))
    .sort((a, b) => Number(b.enabled) - Number(a.enabled) || nameOf(a).localeCompare(nameOf(b), 'zh-CN'))
}

function tileOf(server: McpServerView): Tile {
  const { id, description, enabled, needsConfig, transportKind, problem } = server
  // Being enabled outranks missing configuration here, so a running server that lost its
  // credentials is still labelled as on.
  const switchLabel = t(enabled ? 'grid_enabled' : needsConfig ? 'mcp_pending' : 'grid_enable')
  // One that has lost its credentials can still be switched off.
  const footer = html`
    <label class="check-row"><input type="checkbox" class="switch" role="switch" data-switch="${id}" data-focus="switch:${id}" ${enabled && 'checked'} ${needsConfig && !enabled && 'disabled'}>${switchLabel}</label>
    <button type="button" class="btn btn-small" data-delete="${id}" data-focus="delete:${id}" title="${t('mcp_delete_tip')}">${t('settings_delete')}</button>`
  const tile = { id, title: nameOf(server), description, footer, opens: true }
  // The first state that applies wins. Missing configuration comes before a connection problem,
  // and a problem counts only while the server is enabled.
  if (needsConfig) return { ...tile, state: 'pending', tag: t('mcp_pending'), hint: t('mcp_hint_pending') }
  if (enabled && problem) return { ...tile, state: 'pending', tag: t('mcp_no_tools'), hint: shownReport(problem) }
  const state = enabled ? 'enabled' : undefined
  return transportKind === 'remote'
    ? { ...tile, state, tag: t('mcp_remote'), hint: t('mcp_hint_remote') }
    : { ...tile, state, hint: t('mcp_hint_local') }
}

function drawServers() {
  // The tabs get the whole cache, not the servers left by the search.
  renderGridCategoryTabs(grid, mcpTaxonomy(), mcpServersCache)
  const visible = getFilteredMcpServers()
  if (visible.length) renderGrid(grid, visible, tileOf)
  else if (!mcpServersCache.length) showGridNote(grid, t('mcp_none'))
  else showGridNote(grid, t(grid.query.trim() ? 'mcp_no_match' : 'mcp_none_in_category'))
}

export async function renderMcpList() {
  // Not awaited: the warning must not hold up the list. Every reload also refreshes it.
  void refreshMcpCredentialsWarning()
  // Shown only while there is nothing to look at, so a reload doesn't make existing tiles flicker
  // away.
  if (!mcpServersCache.length) showGridNote(grid, t('grid_loading'))
  try {
    // mcpHost throws at once when the host lacks the method, so the call has to stand inside the
    // try block.
    mcpServersCache = (await mcpHost('listMcpServers')()).map(inWindowLanguage)
    drawServers()
  } catch (error) {
    showGridNote(grid, t('grid_load_failed', messageOf(error)), { failed: true })
  }
}

/** Connects a server anew, and shows in the list how that went. */
export async function tryMcpServer(id: string) {
  // The answer and any failure are ignored here. What the user sees comes from the list loaded
  // next, where `problem` marks a tile.
  await bridge.getMcpRuntimeTools?.({ force: true, serverIds: [id] }).catch(() => null)
  await renderMcpList()
}

async function switchServer(box: HTMLInputElement, id: string) {
  try {
    // The browser has already flipped the box when the change event arrives, so `checked` is the
    // wanted state.
    await whileDisabled(box, () => mcpHost('setMcpEnabled')({ id, enabled: box.checked }))
    await renderMcpList()
    // Not awaited, since connecting can take long. The list already shows the new state, and
    // tryMcpServer draws it again afterwards.
    if (box.checked) void tryMcpServer(id)
  } catch (error) {
    // Puts the switch back to what still holds. Setting `checked` from code fires no change event,
    // so this doesn't start another switch.
    box.checked = !box.checked
    await alertDialog(t('mcp_switch_failed', messageOf(error)))
  }
}

async function deleteMcpItem(server: McpServerView) {
  const question = t('mcp_delete_confirm', nameOf(server)) + (server.builtin ? `\n${t('mcp_delete_builtin')}` : '')
  if (!(await confirmDialog(question))) return
  try {
    await mcpHost('deleteMcpServer')({ id: server.id })
    await renderMcpList()
    $('mcp-search').focus({ preventScroll: true }) // the button that had the focus is gone
  } catch (error) {
    await alertDialog(t('grid_delete_failed', messageOf(error)))
  }
}

/** While the file can't be read, every server looks unconfigured and every save is refused. */
async function refreshMcpCredentialsWarning() {
  const health = await bridge.mcpCredentialsHealth?.().catch(() => null)
  // Without the method, or when the call fails, `health` is empty and the warning stays hidden.
  $('mcp-credentials-warning').hidden = !health?.corrupt
}

async function resetMcpCredentialsStore() {
  if (!(await confirmDialog(t('mcp_credentials_confirm')))) return
  try {
    const { moved, backupPath } = await mcpHost('mcpCredentialsReset')()
    const body = moved ? t('mcp_credentials_moved', backupPath) : t('mcp_credentials_absent')
    showAgentToast(t('mcp_credentials_rebuilt'), body, { variant: 'info' })
  } catch (error) {
    showAgentToast(t('mcp_credentials_failed'), messageOf(error), { variant: 'error' })
  }
  // Runs after success and failure alike, and brings both the tiles and the credentials warning up
  // to date.
  await renderMcpList()
}

export function initMcpList() {
  // The listeners sit on the container, so tiles that are drawn anew need no binding of their own.
  const tiles = $('mcp-grid')
  bindGrid(grid, { render: drawServers })
  onDataClick(tiles, 'open', (id) => openMcpConfigDialog(serverById(id)))
  onDataClick(tiles, 'delete', (id) => deleteMcpItem(serverById(id)))
  tiles.addEventListener('change', ({ target }) => {
    if (target instanceof HTMLInputElement) void switchServer(target, target.dataset.switch!)
  })
  $('mcp-credentials-reset').addEventListener('click', resetMcpCredentialsStore)
}
