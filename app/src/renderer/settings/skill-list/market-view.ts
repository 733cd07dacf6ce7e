// The marketplace of skills: browsing and searching it, reading a skill before it is installed, and installing it.
import type { CatalogListRequest } from '../../../bridge/channels/mcp.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { SkillCatalogPage, SkillCatalogPreview } from '../../../services/skills/catalog.ts'
import { DEFAULT_MARKET_URL } from '../../../services/skills/market-address.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { bindDetailDialog, showDetailDialog } from '../skills/detail-dialog.ts'
import { bindGrid, type GridState, renderGrid, showGridNote, type Tile } from '../skills/grid.ts'
import { sectionHtml, sourceSectionHtml } from './skill-dialogs.ts'

/**
 * Shows the catalog as a grid of tiles, opens one entry in a dialog and installs from either
 * place. The renderers draw from the variables below, so each step changes these first and renders
 * afterwards. The objects in `loading` and `detail` also serve as tokens: after an await, a
 * function compares its own object with the current one and drops its answer if they differ. The
 * grid and the dialog share `installing`, so both buttons show the same state.
 */
const SHOWN_TEXT_CHARS = 12_000

type Entry = SkillCatalogPage['entries'][number]

const grid: GridState = { prefix: 'skill-catalog', query: '', category: 'all', pageIndex: 0 }
/**
 * The ids of running installs. They are kept apart from the entries because a reload may replace
 * those in the meantime.
 */
const installing = new Set<string>()
/**
 * The last answer that succeeded. A failed load leaves it in place, though the grid then shows the
 * error.
 */
let loaded: SkillCatalogPage | undefined
let loadError = ''
/** The newest load, while it runs. The answer to an older one is dropped. */
let loading: CatalogListRequest | undefined
/** The entry in the dialog, with whether its text has come. */
let detail: { entry: Entry; isRead: boolean } | undefined

/**
 * Until the first answer has come, the host of the default address stands in for the market's
 * name.
 */
const market = () => loaded?.market ?? new URL(DEFAULT_MARKET_URL).host
const hint = (text: string, ok?: boolean) => setStatusLine($('skill-catalog-hint'), text, ok)
const detailHint = (text: string, ok?: boolean) => setStatusLine($('skill-market-hint'), text, ok)
const findSkillCatalogEntry = (wanted: string) => loaded?.entries.find(({ id }) => id === wanted)

function formatInstallCount(count: number): string {
  // 1234 falls under the unit 1000: 12340 / 1000 is 12.34, rounded to 12, then divided by 10,
  // which gives "1.2k". Counts below 1000 get no sign.
  const [unit, sign] = count >= 1e6 ? [1e6, 'M'] : count >= 1e3 ? [1e3, 'k'] : [1, '']
  return t('market_installs', `${Math.round((count * 10) / unit) / 10}${sign}`)
}

/**
 * An entry stays "available" while its install runs, so the set has to be asked too, or a second
 * click could start it again.
 */
const isOffered = ({ id, installState }: Entry) => installState === 'available' && !installing.has(id)
const stateLabelOf = ({ id }: Entry) => t(installing.has(id) ? 'market_installing' : 'market_installed')

function tileOf(entry: Entry): Tile {
  const { id, name, source, installs, installState } = entry
  const isInstalled = installState === 'installed'
  const tip = t(isInstalled ? 'market_installed_tip' : 'market_install_tip')
  const offered = isOffered(entry)
  return {
    id,
    title: name,
    tag: installs > 0 ? formatInstallCount(installs) : market(),
    description: source,
    hint: t('market_detail_hint'),
    footer: html`
      <span>${t(isInstalled ? 'market_installed' : 'grid_market')}</span>
      <button type="button" class="btn btn-small ${offered && 'btn-primary'}" data-install="${id}" data-focus="${id}" title="${tip}" ${!offered && 'disabled'}>${offered ? t('grid_add') : stateLabelOf(entry)}</button>`,
    state: isInstalled ? 'enabled' : undefined,
    opens: true,
  }
}

function renderSkillCatalogGrid() {
  $('skill-catalog-intro').textContent = t('market_intro', market())
  $<HTMLInputElement>('skill-catalog-search').placeholder = t('market_search', market())
  // A fresh load replaces the tiles with a note. Loading more keeps them and only marks the grid
  // as loading.
  if (loading && !loading.loadMore)
    return showGridNote(grid, loading.search ? t('market_searching', market()) : t('mcp_catalog_loading'))
  if (loadError || !loaded) return showGridNote(grid, t('grid_load_failed', loadError), { failed: true })
  const { entries, hasMore, searchRemote } = loaded
  if (!entries.length) return showGridNote(grid, searchRemote ? t('market_no_match', market()) : t('market_empty'))
  const facts = [
    t('mcp_catalog_shown', entries.length),
    searchRemote && t('market_remote_search', market()),
    hasMore && t('mcp_catalog_has_more'),
  ]
  renderGrid(grid, entries, tileOf, { loading: Boolean(loading), hasMore, label: facts.filter(Boolean).join(' · ') })
}

function loadedHint({ refresh, loadMore }: CatalogListRequest, { hasMore, searchRemote, entries }: SkillCatalogPage) {
  if (refresh) return t('mcp_catalog_refreshed')
  if (loadMore) return t(hasMore ? 'mcp_catalog_more_loaded' : 'mcp_catalog_all_loaded')
  if (searchRemote && entries.length) return t('market_searched', market())
  // An empty text clears the hint when the first answer already holds the whole list.
  return hasMore ? t('mcp_catalog_first_loaded') : ''
}

export async function loadSkillCatalogUI(options: Omit<CatalogListRequest, 'search'> = {}) {
  const request = { ...options, search: grid.query.trim() }
  // Each call makes a new object, so two loads with the same search text can still be told apart
  // below.
  loading = request
  renderSkillCatalogGrid()
  if (request.loadMore) hint(t(request.search ? 'mcp_catalog_searching_more' : 'mcp_catalog_loading_more'))
  // A rejection becomes a text, so the type of the answer tells the cases apart: an object is a
  // page, a string an error, and undefined means that the bridge has no such method.
  const answer = await bridge.skillCatalogList?.(request).catch(messageOf)
  if (loading !== request) return
  loading = undefined
  loadError = typeof answer === 'string' ? answer : ''
  if (typeof answer === 'object') {
    loaded = answer
    // The answer replaces the whole of `loaded`. The grid goes back to its first page only for a
    // new list, not when more was loaded.
    if (!request.loadMore) grid.pageIndex = 0
    hint(loadedHint(request, answer))
  } else hint(t('mcp_catalog_load_failed'), false)
  renderSkillCatalogGrid()
}

/** The list stays where it is: only this entry has changed. */
async function installSkillCatalogEntry(entry: Entry, report: typeof hint) {
  const { id } = entry
  // Marked before the first render, so the button is already disabled while the call runs.
  installing.add(id)
  renderEntryState()
  try {
    const done = await bridge.skillCatalogInstall?.({ id })
    // A reload during the install may have put another object for the same id into `loaded`, while
    // the dialog still holds the old one. Both are marked.
    for (const known of [entry, findSkillCatalogEntry(id)]) if (known && done) known.installState = 'installed'
    report(done?.action === 'install' ? t('market_install_done', done.name) : t('market_was_installed'), true)
  } catch (error) {
    report(t('market_install_failed', messageOf(error)), false)
  }
  // Reached after success and failure alike, since the catch does not rethrow. It has to come
  // before the last render, or the button would go on saying that it is installing.
  installing.delete(id)
  renderEntryState()
}

// ---- One entry ----

function renderEntryState() {
  renderSkillCatalogGrid()
  if (!detail) return
  const { entry, isRead } = detail
  const [open, install] = [$('skill-market-open'), $<HTMLButtonElement>('skill-market-install')]
  // Opening and installing are offered only once the entry's text has been read.
  for (const button of [open, install]) button.hidden = !isRead
  open.textContent = t('market_open', market())
  install.textContent = isOffered(entry) ? t('market_install_here') : stateLabelOf(entry)
  // The toggle returns whether the class is now set, so the button is enabled exactly when it is
  // highlighted.
  install.disabled = !install.classList.toggle('btn-primary', isOffered(entry))
}

function detailHtml({ installs }: Entry, { source, url, description, content, files }: SkillCatalogPreview) {
  const count = installs > 0 && `${t('market_install_count')}  ${formatInstallCount(installs)}\n`
  const facts = html`${t('market_source')}  <code>${source}</code>\n${count}${t('market_link')}  <code>${url}</code>`
  // The source text is cut at SHOWN_TEXT_CHARS: 12,000 characters are shown whole, 12,001 lose the
  // last one and get the note below.
  return [
    sectionHtml(t('market_facts'), facts),
    sectionHtml(t('skill_description'), description),
    sourceSectionHtml('SKILL.md', content.slice(0, SHOWN_TEXT_CHARS)),
    content.length > SHOWN_TEXT_CHARS &&
      html`<p class="settings-note">${t('market_text_cut', SHOWN_TEXT_CHARS.toLocaleString())}</p>`,
    sectionHtml(t('market_files'), files.join(' · ')),
  ]
}

async function openSkillCatalogDetail(entry: Entry) {
  const [title, body] = [$('skill-market-title'), $('skill-market-body')]
  // A new object at each opening, even for the same entry, so that a preview asked for earlier
  // can't fill this dialog.
  const opened = { entry, isRead: false }
  detail = opened
  title.textContent = entry.name
  body.textContent = t('market_detail_loading')
  detailHint('')
  renderEntryState()
  showDetailDialog('skill-market-overlay')
  const preview = await bridge.skillCatalogPreview?.({ id: entry.id }).catch(messageOf)
  // By now the dialog may have been closed, which clears `detail`, or opened for another entry.
  if (detail !== opened) return
  // `isRead` stays false here, so the two buttons remain hidden beside the error.
  if (typeof preview !== 'object') return setHtml(body, t('grid_load_failed', preview ?? ''))
  title.textContent = preview.name
  setHtml(body, detailHtml(entry, preview))
  // The preview's state replaces the one from the list, and the render below brings it to the
  // buttons.
  entry.installState = preview.installState
  opened.isRead = true
  renderEntryState()
}

async function openSkillCatalogUrl({ url }: Entry) {
  await gatewayCall('host.open_url', { url }).catch((error) =>
    detailHint(t('market_open_failed', messageOf(error)), false),
  )
}

export function initSkillCatalogUI() {
  // The markup carries only ids. One that is no longer in the loaded list is ignored.
  const withEntry = (action: (entry: Entry) => unknown) => (id: string) => {
    const entry = findSkillCatalogEntry(id)
    if (entry) action(entry)
  }
  bindGrid(grid, {
    render: renderSkillCatalogGrid,
    // A search text asks for a refresh; an emptied field loads the plain list without one.
    onSearch: () => loadSkillCatalogUI({ refresh: grid.query.trim() !== '' }),
    loadMore: () => loadSkillCatalogUI({ loadMore: true }),
  })
  bindDetailDialog('skill-market-overlay', () => {
    // This drops a preview that is still on its way, and keeps renderEntryState from drawing into
    // the closed dialog.
    detail = undefined
  })
  onDataClick($('skill-catalog-grid'), 'open', withEntry(openSkillCatalogDetail))
  onDataClick(
    $('skill-catalog-grid'),
    'install',
    withEntry((entry) => installSkillCatalogEntry(entry, hint)),
  )
  $('skill-catalog-refresh').addEventListener('click', () => loadSkillCatalogUI({ refresh: true }))
  // Same install as from the grid, but the outcome is reported inside the dialog.
  $('skill-market-install').addEventListener(
    'click',
    () => detail && installSkillCatalogEntry(detail.entry, detailHint),
  )
  $('skill-market-open').addEventListener('click', () => detail && openSkillCatalogUrl(detail.entry))
}
