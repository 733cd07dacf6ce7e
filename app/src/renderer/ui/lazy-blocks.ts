// Long runs of rows in blocks, of which the browser styles and lays out only those near the visible part.
import { type Html, html } from './markup.ts'

const ROWS_IN_BLOCK = 100

/** `--lazy-row-height` of the surroundings is what a row counts for until it has been seen. */
export function inLazyBlocks(rows: readonly Html[]): Html {
  if (rows.length <= ROWS_IN_BLOCK) return html`${rows}`
  const blocks: Html[] = []
  for (let at = 0; at < rows.length; at += ROWS_IN_BLOCK) {
    const own = rows.slice(at, at + ROWS_IN_BLOCK)
    blocks.push(html`<div class="lazy-block" style="--rows: ${own.length}">${own}</div>`)
  }
  return html`${blocks}`
}
