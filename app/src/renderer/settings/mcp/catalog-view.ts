// The catalogs of MCP servers: browsing and searching them, adding an entry, and the list of their addresses.
import type { CatalogListRequest } from '../../../bridge/channels/mcp.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { McpCatalogPage, McpCatalogRow } from '../../../services/mcp/catalog/catalog.ts'
import { filterEntriesLocal } from '../../../services/mcp/catalog/catalog-search.ts'
import { DEFAULT_REGISTRY_URL, REGISTRY_HOST } from '../../../services/mcp/catalog/registry-address.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'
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
import { openMcpConfigDialog } from './config-dialog.ts'
import { mcpHost } from './mcp-host.ts'
import { showMcpListView } from './mcp-tab.ts'

const INSTALL_HINTS = {
  install: 'mcp_catalog_added',
  upgrade: 'mcp_catalog_upgraded',
  restore: 'mcp_catalog_restored',
} as const

const grid: GridState = { prefix: 'mcp-catalog', query: '', category: 'addable', pageIndex: 0 }
let loaded: McpCatalogPage | undefined
let loadError = ''
/** The one load in flight. Another that is asked for meanwhile is dropped. */
let loading: CatalogListRequest | undefined
let lastLoad: Promise<unknown> | undefined
const adding = new Set<string>()

const sourcesField = () => $<HTMLTextAreaElement>('mcp-catalog-sources')
const hint = (text: string, ok?: boolean) => setStatusLine($('mcp-catalog-hint'), text, ok)

const catalogFilters = (): GridCategory<McpCatalogRow>[] => [
  { id: 'addable', label: t('mcp_catalog_addable'), matches: ({ canAdd }) => canAdd },
  { id: 'remote', label: t('mcp_remote'), matches: ({ hasRemote, transport }) => hasRemote || transport === 'remote' },
  { id: 'local', label: t('mcp_catalog_npm'), matches: ({ hasPackage }) => hasPackage },
]

function actionButton({ id, installState, canAdd }: McpCatalogRow) {
  const labels: Record<typeof installState, LabelKey> = {
    installed: 'mcp_catalog_installed',
    upgrade: 'mcp_catalog_update',
    available: canAdd ? 'grid_add' : 'mcp_catalog_unavailable',
  }
  const isOffered = !adding.has(id) && (installState === 'upgrade' || (installState === 'available' && canAdd))
  const tip = t(canAdd ? 'mcp_catalog_add_tip' : 'mcp_catalog_unavailable_tip')
  return html`<button type="button" class="btn btn-small ${isOffered && canAdd && 'btn-primary'}" data-install="${id}" data-focus="${id}" title="${tip}" ${!isOffered && 'disabled'}>${t(labels[installState])}</button>`
}

function stateWord({ installState, hasRemote, hasPackage }: McpCatalogRow) {
  if (installState === 'installed') return t('mcp_catalog_installed')
  return hasRemote ? t('mcp_remote') : hasPackage && t('mcp_catalog_local')
}

function tileOf(entry: McpCatalogRow): Tile {
  const { id, name, description, version, category, envHint, installedVersion, hasRemote, hasPackage } = entry
  const facts = [
    installedVersion ? t('mcp_catalog_has_version', installedVersion) : category,
    envHint && t('mcp_catalog_needs', envHint),
    hasRemote && !hasPackage && t('mcp_catalog_needs_config'),
  ]
  return {
    id,
    title: name,
    tag: `v${version}`,
    description,
    hint: facts.filter(Boolean).join(' · '),
    footer: html`<span>${stateWord(entry)}</span>${actionButton(entry)}`,
    state: entry.installState === 'installed' ? 'enabled' : undefined,
  }
}

function showNothingFound({ errors }: McpCatalogPage) {
  const reasons = [...new Set(errors.map(({ message }) => message.trim()))].filter(Boolean).join('；')
  if (reasons) showGridNote(grid, t('mcp_catalog_sources_failed', reasons), { failed: true })
  else showGridNote(grid, t(grid.query.trim() ? 'mcp_catalog_no_match_query' : 'mcp_catalog_no_match'))
}

function renderMcpCatalogGrid() {
  if (loaded) renderGridCategoryTabs(grid, catalogFilters(), loaded.entries)
  if (loading && !loading.loadMore)
    return showGridNote(grid, t(loading.search ? 'mcp_catalog_searching' : 'mcp_catalog_loading'))
  if (loadError || !loaded) return showGridNote(grid, t('grid_load_failed', loadError), { failed: true })
  const { entries, hasMore, loadedCount, searchRemote } = loaded
  const visible = filterEntriesLocal(inGridCategory(grid, catalogFilters(), entries), searchRemote ? '' : grid.query)
  if (!visible.length) return showNothingFound(loaded)
  const facts = [
    t('mcp_catalog_shown', visible.length),
    loadedCount > visible.length && t('mcp_catalog_loaded', loadedCount),
    searchRemote && t('mcp_catalog_remote_search'),
    hasMore && t('mcp_catalog_has_more'),
  ]
  renderGrid(grid, visible, tileOf, { loading: Boolean(loading), hasMore, label: facts.filter(Boolean).join(' · ') })
}

function loadedHint({ refresh, loadMore, search }: CatalogListRequest, { hasMore, searchRemote }: McpCatalogPage) {
  if (refresh) return t('mcp_catalog_refreshed')
  if (loadMore) return t(hasMore ? 'mcp_catalog_more_loaded' : 'mcp_catalog_all_loaded')
  if (search) return t(searchRemote ? 'mcp_catalog_searched_remote' : 'mcp_catalog_searched_local')
  return hasMore ? t('mcp_catalog_first_loaded') : ''
}

async function loadMcpCatalogUI(options: Omit<CatalogListRequest, 'search'> = {}) {
  if (loading) return
  const request = { ...options, search: grid.query.trim() }
  loading = request
  loadError = ''
  renderMcpCatalogGrid()
  if (request.loadMore) hint(t(request.search ? 'mcp_catalog_searching_more' : 'mcp_catalog_loading_more'))
  try {
    const listing = mcpHost('mcpCatalogList')(request)
    lastLoad = Promise.allSettled([listing])
    loaded = await listing
    if (!request.loadMore) grid.pageIndex = 0
    hint(loadedHint(request, loaded))
  } catch (error) {
    loadError = messageOf(error)
    hint(t('mcp_catalog_load_failed'), false)
  }
  loading = undefined
  renderMcpCatalogGrid()
}

async function addEntry(id: string) {
  adding.add(id)
  renderMcpCatalogGrid()
  hint(t('mcp_catalog_adding'))
  try {
    const { list, action, mcpId } = await mcpHost('mcpCatalogInstall')({ id })
    await loadMcpCatalogUI()
    hint(t(INSTALL_HINTS[action]))
    const server = list.find((candidate) => candidate.id === mcpId)
    if (server?.needsConfig) await Promise.all([showMcpListView(), openMcpConfigDialog(server)])
  } catch (error) {
    hint(t('mcp_catalog_add_failed', messageOf(error)), false)
  }
  adding.delete(id)
  renderMcpCatalogGrid()
}

async function loadMcpCatalogSourcesUI() {
  const sources = await bridge.mcpCatalogSourcesGet?.().catch(() => null)
  sourcesField().value = sources?.urls.join('\n') ?? DEFAULT_REGISTRY_URL
}

async function saveMcpCatalogSourcesFromUI() {
  const urls = sourcesField()
    .value.split(/[\n,]/)
    .flatMap((piece) => piece.trim() || [])
  try {
    await mcpHost('mcpCatalogSourcesSet')({ urls })
  } catch (error) {
    return hint(t('mcp_save_failed', messageOf(error)), false)
  }
  hint(urls.length ? t('mcp_catalog_sources_saved', urls.length) : t('mcp_catalog_sources_default'))
  await lastLoad // it still reads the old sources, and would make this one be dropped
  await loadMcpCatalogUI({ refresh: true })
}

export function openMcpCatalog() {
  $('mcp-catalog-intro').textContent = t('mcp_catalog_intro', REGISTRY_HOST)
  void loadMcpCatalogSourcesUI()
  void loadMcpCatalogUI()
}

export function initMcpCatalogUI() {
  sourcesField().placeholder = DEFAULT_REGISTRY_URL
  bindGrid(grid, {
    render: renderMcpCatalogGrid,
    onSearch: () => loadMcpCatalogUI({ refresh: grid.query.trim() !== '' }),
    loadMore: () => loadMcpCatalogUI({ loadMore: true }),
  })
  onDataClick($('mcp-catalog-grid'), 'install', addEntry)
  $('mcp-catalog-refresh').addEventListener('click', () => loadMcpCatalogUI({ refresh: true }))
  $('mcp-catalog-save-sources').addEventListener('click', saveMcpCatalogSourcesFromUI)
}
