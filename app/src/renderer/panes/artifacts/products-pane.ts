// The products pane: an index of the session's files by type. A click opens the file in the files pane.

import { isPaneVisible } from '../../frame/side-panel.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { fmtRelAgo } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { formatArtifactDiffHtml } from '../files/list/diff-badge.ts'
import { openArtifactFileAtLine } from '../files/open-file.ts'
import { sessionArtifacts } from '../files/store/session-artifacts.ts'
import { type WorkspacePlace, workspacePlaceOf } from '../files/workspace-mapping.ts'
import { PRODUCT_GROUP_ORDER, type ProductsPaneItem, productDisplayPath, productsPanelItems } from './product-items.ts'
import { expireProductsScan, productsScanFiles, productWorkspaceRoot, refreshProductsScan } from './products-scan.ts'

/**
 * Lists the session's files under a heading for each type, with the total in the head and the
 * counts per type in its tooltip. A refresh draws at once from the trace and the files of the last
 * scan, then again if a new scan was run. One click listener on the list serves all rows, so a
 * redraw needs no new binding.
 */
const SUMMARY_ORDER = ['image', 'doc', 'data', 'code', 'other'] as const

const list = () => $('products-list')

/** The head has room only for the total. */
function paintProductsSummary(items: readonly ProductsPaneItem[]) {
  const total = t(items.length === 1 ? 'products_count_one' : 'products_count', items.length)
  // Types without files are left out. Two images and one document in English give the tooltip "3
  // items · Media 2 Documents 1".
  const counts = SUMMARY_ORDER.flatMap((group) => {
    const count = items.filter((item) => item.group === group).length
    return count ? `${t(group === 'image' ? 'products_image_short' : `products_${group}`)} ${count}` : []
  })
  const summary = $('products-panel-summary')
  setTextIfChanged(summary, total)
  summary.title = items.length ? `${total} · ${counts.join(' ')}` : ''
}

const productRowHtml = ({ path, name, label, diff, ts }: ProductsPaneItem, place: WorkspacePlace | null, now: number) =>
  html`<button type="button" class="products-row" data-product-path="${path}" title="${path}">
    <span class="products-row-head">
      ${icon('file')}<span class="products-name">${name}</span><span class="tag">${label}</span>
      ${formatArtifactDiffHtml(diff)}<span class="products-age">${fmtRelAgo(ts, { now })}</span>
    </span>
    <span class="products-path${place?.kind === 'ssh' && ' is-remote'}">${productDisplayPath(path, place)}</span>
  </button>`

function productsHtml(items: readonly ProductsPaneItem[], place: WorkspacePlace | null) {
  if (!items.length)
    return html`<div class="artifacts-empty">${t('products_none')}<small>${t('products_none_hint')}</small></div>`
  // One moment for all rows, so that their ages are measured alike.
  const now = Date.now()
  return PRODUCT_GROUP_ORDER.map((group) => {
    const rows = items.filter((item) => item.group === group).map((item) => productRowHtml(item, place, now))
    return rows.length > 0 && html`<h3 class="products-group">${t(`products_${group}`)}</h3>${rows}`
  })
}

/**
 * Looks the rows up anew at each call, because a redraw can replace the elements.
 */
const rows = () => [...list().querySelectorAll<HTMLElement>('.products-row')]

function renderProductsPanel() {
  const place = workspacePlaceOf(productWorkspaceRoot())
  // The trace comes before the scan, and on a file found in both the first path and counts win.
  const items = productsPanelItems([...sessionArtifacts, ...productsScanFiles()], place)
  // Remembers the focused row by its title, which is its full path, before the redraw can remove
  // it. With no row in focus this is undefined, which equals no title, so the focus is left alone.
  const focused = rows().find((row) => row === document.activeElement)?.title
  paintProductsSummary(items)
  setHtmlIfChanged(list(), productsHtml(items, place))
  rows()
    .find(({ title }) => title === focused)
    ?.focus({ preventScroll: true })
}

export async function refreshProductsPanelIfActive() {
  if (!isPaneVisible('artifacts')) return
  renderProductsPanel()
  // The scan waits for the gateway, so the first drawing does not wait for it. False means that no
  // scan was run, and the rows drawn above still hold.
  if (await refreshProductsScan()) renderProductsPanel()
}

export function onProductsPanelShown() {
  // Has to come before the refresh; otherwise a scan that ended less than six seconds ago would
  // count as fresh and its result would be shown again.
  expireProductsScan()
  void refreshProductsPanelIfActive()
}

function openProductItem({ target }: MouseEvent) {
  // On an SSH workspace a click on the path text opens nothing, while the rest of the row still
  // opens the file.
  if (!(target instanceof Element) || target.matches('.products-path.is-remote')) return
  const path = target.closest<HTMLElement>('.products-row')?.dataset.productPath
  if (path) void openArtifactFileAtLine(path)
}

export function initProductsPane() {
  list().addEventListener('click', openProductItem)
}
