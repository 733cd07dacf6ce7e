// Draws one file's change in the side panel: as a unified diff, or as the whole text before and after.
import type { TraceToolDiff } from '../../../foundation/messages/run-events.ts'
import { changedLinesOf } from '../../../services/files/changed-lines.ts'
import { buildLineDiffOps, type LineDiffOp } from '../../../services/files/line-diff.ts'
import { changedLinesHtml, diffNoteHtml } from '../../trace/tools/diff-markup.ts'
import { pickDiffDisplayText } from '../../trace/tools/trace-diff.ts'
import { t } from '../../ui/i18n.ts'
import { inLazyBlocks } from '../../ui/lazy-blocks.ts'
import { type Html, html, setHtml } from '../../ui/markup.ts'
import { emptyLineHtml } from '../files/view/file-view.ts'

const DIFF_PREVIEW_MAX_CHARS = 50_000
/** Lines above the first change that stay in view. */
const LEAD_PX = 54

export interface FileChange {
  path: string
  diff: Partial<TraceToolDiff>
}

const drawings = new WeakMap<Element, { path: string; text: string }>()

/** A line of text in place of a diff. */
export function showDiffNote(view: HTMLElement, text: string) {
  drawings.delete(view)
  setHtml(view, text && emptyLineHtml(text))
}

/** The start and the end of a long text stay. Null stands where its middle was. */
function trimDiffPreview(lines: readonly LineDiffOp[]): (LineDiffOp | null)[] {
  const length = lines.reduce((sum, { line }) => sum + line.length + 1, -1)
  if (length <= DIFF_PREVIEW_MAX_CHARS) return [...lines]

  function between(from: number, to: number) {
    let next = 0
    return lines.flatMap(({ type, line }) => {
      const start = next
      next += line.length + 1
      return start < to && next > from ? { type, line: line.slice(Math.max(0, from - start), to - start) } : []
    })
  }
  const half = DIFF_PREVIEW_MAX_CHARS / 2
  return [...between(0, half), null, ...between(length - half, length)]
}

function sideLineHtml(op: LineDiffOp | null) {
  if (!op) return html`<div class="diff-side-cut" data-i18n="diff_middle_cut">${t('diff_middle_cut')}</div>`
  return op.type === 'eq' ? html`<div>${op.line}</div>` : html`<div class="diff-${op.type}">${op.line}</div>`
}

function sideHtml(side: 'before' | 'after', text: string, lines: readonly LineDiffOp[]) {
  const [label, empty] =
    side === 'before' ? (['diff_before', 'diff_before_empty'] as const) : (['diff_after', 'diff_after_empty'] as const)
  const body = text
    ? inLazyBlocks(trimDiffPreview(lines).map(sideLineHtml))
    : html`<div class="diff-side-cut" data-i18n="${empty}">${t(empty)}</div>`
  return html`<section class="diff-side"><h3 data-i18n="${label}">${t(label)}</h3><div class="diff-side-text">${body}</div></section>`
}

function sidesHtml(before: string, after: string): Html {
  const ops = buildLineDiffOps(before || null, after)
  const without = (other: LineDiffOp['type']) => ops.filter(({ type }) => type !== other)
  return html`<div class="diff-sides">${sideHtml('before', before, without('add'))}${sideHtml('after', after, without('del'))}</div>`
}

const sideTextsOf = (view: Element) => [...view.querySelectorAll<HTMLElement>('.diff-side-text')]

/** Up to the first change both texts have the same lines. */
function revealFirstChange(view: HTMLElement) {
  const sides = sideTextsOf(view)
  const firstChanges = sides.map((side) => side.querySelector<HTMLElement>('.diff-add, .diff-del'))
  const tops = sides.flatMap((side, at) => {
    const change = firstChanges[at]
    if (!change) return []
    return (change.getBoundingClientRect().top - side.getBoundingClientRect().top) / side.currentCSSZoom
  })
  if (tops.length) for (const side of sides) side.scrollTop = Math.min(...tops) - LEAD_PX
}

/** The same change again leaves the view alone, with its selection; a newer change of the same file keeps the place. */
export function renderChangesPaneDiffPreview(view: HTMLElement, { path, diff }: FileChange) {
  const isUnified = view.id === 'changes-file-view'
  const lines = (isUnified && changedLinesOf(diff)) || []
  const [before, after] = [pickDiffDisplayText(diff, 'before'), pickDiffDisplayText(diff, 'after')]
  const text = isUnified ? lines.join('\n') : `${before}\0${after}`
  const drawn = drawings.get(view)
  if (drawn?.path === path && drawn.text === text) return
  drawings.set(view, { path, text })
  const cutNote = diff.textTruncated && diffNoteHtml(t('diff_only_fragments'))
  const body = isUnified
    ? html`<div class="changes-unified-diff changes-diff-pre agent-scroll">${changedLinesHtml(lines)}</div>`
    : sidesHtml(before, after)
  setHtml(view, html`<div class="artifacts-diff-shell">${cutNote}${body}</div>`)
  if (!isUnified) revealFirstChange(view)
  else if (drawn?.path !== path) view.scrollTop = 0
}
