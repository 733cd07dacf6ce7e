// Draws the difference of two texts line by line: unified, side by side, or as whole files when they are too long.

import { withinLineDiffBudget } from '../../../services/files/line-diff.ts'
import { t } from '../../ui/i18n.ts'
import { type Html, html } from '../../ui/markup.ts'

export interface LineDiffOp {
  type: 'eq' | 'del' | 'add'
  line: string
}

const SIGNS = { eq: ' ', del: '-', add: '+' }
const SIDE_BY_SIDE_CHARS = 24_000
const WHOLE_FILE_LINES = 500

const linesOf = (text: string) => text.split(/\r?\n/)

export const canDrawLineDiff = (before: string, after: string) =>
  withinLineDiffBudget(linesOf(before).length, linesOf(after).length)

/** Null over the budget. Within a changed block the deletions come first. */
export function buildLineDiffOps(beforeText: string, afterText: string): LineDiffOp[] | null {
  const before = linesOf(beforeText)
  const after = linesOf(afterText)
  if (!withinLineDiffBudget(before.length, after.length)) return null

  const width = after.length + 1
  const table = new Uint16Array((before.length + 1) * width)
  const common = (b: number, a: number) => table[b * width + a]!
  for (let b = 1; b <= before.length; b++)
    for (let a = 1; a <= after.length; a++)
      table[b * width + a] =
        before[b - 1] === after[a - 1] ? common(b - 1, a - 1) + 1 : Math.max(common(b - 1, a), common(b, a - 1))

  const ops: LineDiffOp[] = []
  for (let b = before.length, a = after.length; b > 0 || a > 0; ) {
    if (b > 0 && a > 0 && before[b - 1] === after[a - 1]) {
      ops.push({ type: 'eq', line: before[--b]! })
      a--
    } else if (a > 0 && (b === 0 || common(b, a - 1) >= common(b - 1, a))) ops.push({ type: 'add', line: after[--a]! })
    else ops.push({ type: 'del', line: before[--b]! })
  }
  return ops.reverse()
}

const opHtml = ({ type, line }: LineDiffOp) => html`<div class="diff-line diff-${type}">${SIGNS[type]}${line}</div>`
const gapHtml = () => html`<div class="diff-line diff-gap">…</div>`

/** A line in place of a diff. */
export const diffNoteHtml = (text: string) => html`<div class="diff-line diff-eq">${text}</div>`

export function formatInlineUnifiedDiffHtml(beforeText: string, afterText: string, { contextLines = 3 } = {}): Html {
  const ops = buildLineDiffOps(beforeText, afterText) ?? []
  const nearChange = (at: number) =>
    ops.slice(Math.max(0, at - contextLines), at + contextLines + 1).some(({ type }) => type !== 'eq')
  const shown = ops.map((_op, at) => nearChange(at))
  if (!shown.includes(true)) return html`<div class="artifacts-empty">${t('diff_none')}</div>`
  return html`${ops.map((op, at) => shown[at] && [!shown[at - 1] && gapHtml(), opHtml(op)])}`
}

export function buildWholeFileDiffHtml(before: string, after: string): Html {
  if (!before && !after) return diffNoteHtml(t('diff_empty'))
  const side = (type: 'del' | 'add', text: string) => {
    const lines = text ? text.split('\n') : []
    const shown = lines.slice(0, WHOLE_FILE_LINES).map((line) => opHtml({ type, line }))
    return [shown, lines.length > WHOLE_FILE_LINES && gapHtml()]
  }
  return html`${side('del', before)}${side('add', after)}`
}

/** Two columns with the same number of lines. */
export function formatAgentsMdSideBySideDiffHtml(beforeText: string, afterText: string) {
  const before = beforeText.slice(0, SIDE_BY_SIDE_CHARS)
  const after = afterText.slice(0, SIDE_BY_SIDE_CHARS)
  const ops = buildLineDiffOps(before, after)
  if (!ops) return { beforeHtml: html`${before}`, afterHtml: html`${after}` }
  const cell = (kind: string, line = '') =>
    html`<div class="agents-md-diff-line diff-${kind}">${line || '\u00a0'}</div>`
  const columnWithout = (other: 'add' | 'del') =>
    html`${ops.map(({ type, line }) => (type === other ? cell('pad') : cell(type, line)))}`
  return { beforeHtml: columnWithout('add'), afterHtml: columnWithout('del') }
}
