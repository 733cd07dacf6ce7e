// What the grids of the skills page share: tiles, category tabs, the search box and the bar that turns their pages.
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'

const SKILLS_GRID_PAGE_SIZE = 15
const SEARCH_DELAY_MS = 200

/** What the user has chosen in one grid. `prefix` begins the ids of its `-grid`, `-search`, `-tabs` and `-pagination`. */
export interface GridState {
  readonly prefix: string
  query: string
  category: string
  pageIndex: number
}

export interface GridCategory<Item> {
  id: string
  label: string
  matches(item: Item): boolean
}

export interface GridPaging {
  loading?: boolean
  /** The host has more than the grid was given. */
  hasMore?: boolean
  /** In place of the number of items. */
  label?: string
}

export interface GridHooks {
  render(): unknown
  /** In place of `render`, after the search text has changed. */
  onSearch?(): unknown
  /** Awaited before a page is turned past the last one. */
  loadMore?(): Promise<unknown>
}

export interface Tile {
  id: string
  title: string
  tag?: string
  description?: string
  hint: string
  footer: HtmlValue
  state?: 'enabled' | 'pending'
  /** A click on it comes as `data-open`. */
  opens?: boolean
}

function tileHtml({ id, title, tag, description, hint, footer, state, opens }: Tile) {
  const name = opens
    ? html`<button type="button" data-open="${id}" data-focus="open:${id}" title="${hint}">${title}</button>`
    : title
  return html`
    <article class="grid-tile ${state && `is-${state}`}" data-id="${id}">
      <header><h3>${name}</h3>${tag && html`<span class="tag">${tag}</span>`}</header>
      <p class="grid-tile-text">${description || t('grid_no_description')}</p>
      <p class="grid-tile-hint" title="${hint}">${hint}</p>
      <footer>${footer}</footer>
    </article>`
}

/** The focus stays on the control with the same `data-focus`. */
function redraw(container: HTMLElement, content: HtmlValue) {
  const focused = container.querySelector<HTMLElement>(':focus')?.dataset.focus
  setHtml(container, content)
  if (focused) container.querySelector<HTMLElement>(`[data-focus="${CSS.escape(focused)}"]`)?.focus()
}

/** In place of the tiles. */
export function showGridNote({ prefix }: GridState, text: string, { failed = false } = {}) {
  setHtml($(`${prefix}-grid`), html`<p class="settings-empty ${failed && 'warn'}" role="status">${text}</p>`)
  $(`${prefix}-pagination`).hidden = true
}

/** Draws the present page, or the last one when there are no longer so many. */
export function renderGrid<Item>(
  state: GridState,
  items: Item[],
  tileOf: (item: Item) => Tile,
  paging: GridPaging = {},
) {
  const pageCount = Math.max(1, Math.ceil(items.length / SKILLS_GRID_PAGE_SIZE))
  state.pageIndex = Math.min(state.pageIndex, pageCount - 1)
  const first = state.pageIndex * SKILLS_GRID_PAGE_SIZE
  redraw(
    $(`${state.prefix}-grid`),
    items
      .slice(first, first + SKILLS_GRID_PAGE_SIZE)
      .map(tileOf)
      .map(tileHtml),
  )
  updateGridPagination(state, pageCount, { label: t('grid_total', items.length), ...paging })
}

function updateGridPagination({ prefix, pageIndex }: GridState, pageCount: number, paging: GridPaging) {
  const { loading = false, hasMore = false, label = '' } = paging
  const isLast = pageIndex >= pageCount - 1
  const [bar, next] = [$(`${prefix}-pagination`), $<HTMLButtonElement>(`${prefix}-page-next`)]
  bar.hidden = pageCount <= 1 && !hasMore
  $(`${prefix}-page-info`).textContent = loading
    ? t('grid_loading')
    : t('grid_position', pageIndex + 1, pageCount, label)
  $<HTMLButtonElement>(`${prefix}-page-prev`).disabled = loading || pageIndex === 0
  next.disabled = loading || (isLast && !hasMore)
  next.toggleAttribute('data-loads-more', isLast)
}

export function inGridCategory<Item>({ category }: GridState, categories: GridCategory<Item>[], items: Item[]) {
  const chosen = categories.find(({ id }) => id === category)
  return chosen ? items.filter(chosen.matches) : [...items]
}

/** The counts are those of all items, whatever is searched. */
export function renderGridCategoryTabs<Item>(state: GridState, categories: GridCategory<Item>[], items: Item[]) {
  const tab = (id: string, label: string, count = 0) => {
    const isActive = id === state.category
    return html`<button type="button" class="${isActive && 'active'}" aria-pressed="${String(isActive)}" data-category="${id}" data-focus="${id}">${count ? `${label} ${count}` : label}</button>`
  }
  const tabs = categories.map(({ id, label, matches }) => tab(id, label, items.filter(matches).length))
  redraw($(`${state.prefix}-tabs`), [tab('all', t('grid_all')), tabs])
}

function bindGridSearchInput(state: GridState, onRefresh: () => unknown) {
  const box = $<HTMLInputElement>(`${state.prefix}-search`)
  let timer: ReturnType<typeof setTimeout> | undefined
  const search = (delayMs: number) => {
    Object.assign(state, { query: box.value, pageIndex: 0 })
    clearTimeout(timer)
    timer = setTimeout(onRefresh, delayMs)
  }
  box.addEventListener('input', () => search(SEARCH_DELAY_MS))
  box.addEventListener('keydown', ({ key, isComposing }) => {
    if (key !== 'Escape' || isComposing) return
    box.value = ''
    search(0)
  })
}

function bindGridPagination(state: GridState, { render, loadMore }: GridHooks) {
  const { prefix } = state
  const button = (id: string, label: LabelKey) =>
    html`<button type="button" class="btn btn-small" id="${prefix}-page-${id}" data-i18n="${label}" disabled>${t(label)}</button>`
  const position = html`<span id="${prefix}-page-info" role="status">1 / 1</span>`
  setHtml($(`${prefix}-pagination`), [button('prev', 'grid_previous'), position, button('next', 'grid_next')])
  const turn = (step: number) => {
    state.pageIndex += step
    render()
    $(`${prefix}-tabs`).scrollIntoView({ block: 'nearest' })
  }
  const next = $(`${prefix}-page-next`)
  $(`${prefix}-page-prev`).addEventListener('click', () => turn(-1))
  next.addEventListener('click', async () => {
    if (next.hasAttribute('data-loads-more')) await loadMore?.()
    turn(1)
  })
}

export function bindGrid(state: GridState, hooks: GridHooks) {
  bindGridSearchInput(state, hooks.onSearch ?? hooks.render)
  bindGridPagination(state, hooks)
  onDataClick($(`${state.prefix}-tabs`), 'category', (category) => {
    Object.assign(state, { category, pageIndex: 0 })
    hooks.render()
  })
}
