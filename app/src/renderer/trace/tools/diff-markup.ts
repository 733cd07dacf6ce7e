// Draws the difference of two texts line by line: unified, or side by side.

import type { ChangedLines } from '../../../foundation/messages/run-events.ts'
import { changedLines } from '../../../services/files/changed-lines.ts'
import { buildLineDiffOps } from '../../../services/files/line-diff.ts'
import { t } from '../../ui/i18n.ts'
import { inLazyBlocks } from '../../ui/lazy-blocks.ts'
import { type Html, html } from '../../ui/markup.ts'

/**
 * Renders signed lines, whose first character tells whether they are kept, removed or added, as
 * one column with gaps, or two whole texts as a pair of columns. The unified form goes through one
 * function, which also handles the empty case and the limit on drawn lines.
 */
const KINDS: Record<string, string> = { ' ': 'eq', '-': 'del', '+': 'add' }
const SIDE_BY_SIDE_CHARS = 24_000
const MAX_DRAWN_LINES = 12_000

const signedLineHtml = (line: string) => html`<div class="diff-line diff-${KINDS[line[0]!]!}">${line}</div>`
const gapHtml = () => html`<div class="diff-line diff-gap">…</div>`
const noDifferenceHtml = () => html`<div class="artifacts-empty">${t('diff_none')}</div>`

/** A line in place of a diff. */
export const diffNoteHtml = (text: string) => html`<div class="diff-line diff-eq">${text}</div>`

/** A gap stands before each stretch of lines. */
export function changedLinesHtml(changed: ChangedLines): Html {
  // Numbers draw nothing themselves, but the text line after one gets a gap before it: [4, " a",
  // "+b", 9, "-c"] becomes gap, " a", "+b", gap, "-c".
  const rows = changed.flatMap((line, at) =>
    typeof line === 'number' ? [] : typeof changed[at - 1] === 'string' ? line : [null, line],
  )
  if (!rows.length) return noDifferenceHtml()
  const lines = rows.slice(0, MAX_DRAWN_LINES).map((line) => (line === null ? gapHtml() : signedLineHtml(line)))
  // Gaps count as rows here, so 12,005 rows draw 12,000 and report 5 left.
  const left = rows.length - lines.length
  return html`${inLazyBlocks(lines)}${left > 0 && diffNoteHtml(t('diff_lines_left', left))}`
}

export const formatInlineUnifiedDiffHtml = (beforeText: string, afterText: string): Html =>
  changedLinesHtml(changedLines(beforeText || null, afterText))

/** Two columns with the same number of lines. */
export function formatAgentsMdSideBySideDiffHtml(beforeText: string, afterText: string) {
  const ops = buildLineDiffOps(beforeText.slice(0, SIDE_BY_SIDE_CHARS), afterText.slice(0, SIDE_BY_SIDE_CHARS))
  // The no-break space gives an empty line its height, which keeps both columns level.
  const cell = (kind: string, line = '') =>
    html`<div class="agents-md-diff-line diff-${kind}">${line || '\u00a0'}</div>`
  // Each operation yields one cell in either column: an added line is a pad on the left and the
  // text on the right.
  const columnWithout = (other: 'add' | 'del') =>
    html`${ops.map(({ type, line }) => (type === other ? cell('pad') : cell(type, line)))}`
  return { beforeHtml: columnWithout('add'), afterHtml: columnWithout('del') }
}
