// A list of rows of one height, of which only those near the visible part exist once there are many.
import { elementOf, type Html } from '../../../ui/markup.ts'

const ARTIFACTS_VIRTUALIZE_MIN_ROWS = 120
export const ARTIFACTS_VIRTUAL_ROW_H = 26
const ARTIFACTS_VIRTUAL_BUFFER = 8

/** `viewTop` is measured from the first row, and is negative while something above the rows is in view. */
export function drawnRange(count: number, viewTop: number, viewHeight: number) {
  if (count < ARTIFACTS_VIRTUALIZE_MIN_ROWS) return { start: 0, end: count }
  const first = Math.floor(viewTop / ARTIFACTS_VIRTUAL_ROW_H)
  const last = Math.ceil((Math.max(0, viewTop) + viewHeight) / ARTIFACTS_VIRTUAL_ROW_H)
  return { start: Math.max(0, first - ARTIFACTS_VIRTUAL_BUFFER), end: Math.min(count, last + ARTIFACTS_VIRTUAL_BUFFER) }
}

interface RowSource {
  count: number
  /** A row whose markup stays the same keeps its element, and with it the focus and a click in progress. */
  rowHtml(index: number): Html
}

/** `scroller` is the offset parent of `host`. */
export function createVirtualRows(scroller: HTMLElement, host: HTMLElement) {
  let source: RowSource | undefined
  let drawn = new Map<string, HTMLElement>()

  function draw() {
    if (!source) return
    const { start, end } = drawnRange(source.count, scroller.scrollTop - host.offsetTop, scroller.clientHeight)
    const wanted = new Map<string, HTMLElement>()
    for (let index = start; index < end; index++) {
      const markup = source.rowHtml(index)
      const row = drawn.get(String(markup)) ?? elementOf(markup)
      row.dataset.row = String(index)
      row.style.top = `${index * ARTIFACTS_VIRTUAL_ROW_H}px`
      wanted.set(String(markup), row)
    }
    for (const [markup, row] of drawn) if (!wanted.has(markup)) row.remove()
    for (const [at, row] of [...wanted.values()].entries())
      if (host.children[at] !== row) host.insertBefore(row, host.children[at] ?? null)
    drawn = wanted
  }

  function show(rows: RowSource) {
    source = rows
    host.style.height = `${rows.count * ARTIFACTS_VIRTUAL_ROW_H}px`
    draw()
  }

  /** Scrolls no further than it must for the row to exist and be seen. */
  function reveal(index: number) {
    const top = host.offsetTop + index * ARTIFACTS_VIRTUAL_ROW_H
    const least = top + ARTIFACTS_VIRTUAL_ROW_H - scroller.clientHeight
    scroller.scrollTop = Math.min(top, Math.max(least, scroller.scrollTop))
    draw()
    return host.querySelector<HTMLElement>(`[data-row="${index}"]`)
  }

  return { show, draw, reveal }
}
