// Draws the difference of two texts line by line: unified, or side by side.

import { buildLineDiffOps, type LineDiffOp } from '../../../services/files/line-diff.ts'
import { t } from '../../ui/i18n.ts'
import { inLazyBlocks } from '../../ui/lazy-blocks.ts'
import { type Html, html } from '../../ui/markup.ts'

const SIGNS = { eq: ' ', del: '-', add: '+' }
const SIDE_BY_SIDE_CHARS = 24_000
const CONTEXT_LINES = 3
const MAX_DRAWN_LINES = 12_000

const opHtml = ({ type, line }: LineDiffOp) => html`<div class="diff-line diff-${type}">${SIGNS[type]}${line}</div>`
const gapHtml = () => html`<div class="diff-line diff-gap">…</div>`
const noDifferenceHtml = () => html`<div class="artifacts-empty">${t('diff_none')}</div>`

/** A line in place of a diff. */
export const diffNoteHtml = (text: string) => html`<div class="diff-line diff-eq">${text}</div>`

/** The changes and the lines around them. Null stands before each stretch. */
function withContext(ops: readonly LineDiffOp[]): (LineDiffOp | null)[] {
  const shown = new Uint8Array(ops.length)
  for (const [at, { type }] of ops.entries())
    if (type !== 'eq') shown.fill(1, Math.max(0, at - CONTEXT_LINES), at + CONTEXT_LINES + 1)
  return ops.flatMap((op, at) => (!shown[at] ? [] : shown[at - 1] ? op : [null, op]))
}

export function formatInlineUnifiedDiffHtml(beforeText: string, afterText: string): Html {
  if (beforeText === afterText) return noDifferenceHtml()
  const rows = withContext(buildLineDiffOps(beforeText || null, afterText))
  if (!rows.length) return noDifferenceHtml()
  const lines = rows.slice(0, MAX_DRAWN_LINES).map((op) => (op ? opHtml(op) : gapHtml()))
  const left = rows.length - lines.length
  return html`${inLazyBlocks(lines)}${left > 0 && diffNoteHtml(t('diff_lines_left', left))}`
}

/** Two columns with the same number of lines. */
export function formatAgentsMdSideBySideDiffHtml(beforeText: string, afterText: string) {
  const ops = buildLineDiffOps(beforeText.slice(0, SIDE_BY_SIDE_CHARS), afterText.slice(0, SIDE_BY_SIDE_CHARS))
  const cell = (kind: string, line = '') =>
    html`<div class="agents-md-diff-line diff-${kind}">${line || '\u00a0'}</div>`
  const columnWithout = (other: 'add' | 'del') =>
    html`${ops.map(({ type, line }) => (type === other ? cell('pad') : cell(type, line)))}`
  return { beforeHtml: columnWithout('add'), afterHtml: columnWithout('del') }
}
