// One commit's row of the history: its piece of the lane graph, its subject and what points to it.
import type { CommitRefs, ScmLogCommit } from '../../../services/git/scm-log.ts'
import { fmtRelAgo } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'

/**
 * Draws a commit as a button holding its part of the lane graph, its subject, its refs and its
 * author. The graph is made of two halves that meet at the node: lines from above come from
 * inRails, lines going down from linesOut. The strip beside an expanded commit's files uses the
 * same linesOut and widthOf, so its lines start where the row's lines end. A lane is 14 units wide
 * and a row 46 high, which puts the node at 23 and the bends at 34.5.
 */
const SCM_LANE_W = 14
const SCM_ROW_H = 46
const NODE_Y = SCM_ROW_H / 2
const BEND_Y = SCM_ROW_H * 0.75

/**
 * The middle of the column: column 0 is at 7, column 2 at 35.
 */
const xOf = (column: number) => column * SCM_LANE_W + SCM_LANE_W / 2
const upperHalf = (column: number) => `M${xOf(column)} 0V${NODE_Y}`

/**
 * A change of column is a curve whose control points lie straight below the start and straight
 * above the end, so it leaves and arrives upright and joins the next row without a kink.
 */
const lowerHalf = (from: number, to: number) =>
  from === to
    ? `M${xOf(from)} ${NODE_Y}V${SCM_ROW_H}`
    : `M${xOf(from)} ${NODE_Y}C${xOf(from)} ${BEND_Y} ${xOf(to)} ${BEND_Y} ${xOf(to)} ${SCM_ROW_H}`

/** Where each line stands at the row's bottom edge. When the commit's own column ends, those to its right close up. */
function linesOut({ lane, inRails, edges, continues }: ScmLogCommit) {
  // The commit's own column is left out because its onward lines come from edges.
  const passing = inRails.filter((column) => column !== lane)
  // With lines in columns 0, 1 and 2 and the commit ending column 1, column 0 stays and column 2
  // moves to 1.
  return [...passing.map((from) => ({ from, to: from > lane && !continues ? from - 1 : from })), ...edges]
}

/**
 * More lines can come in than the column count says: 2 columns but 3 incoming lines need a width
 * of 42.
 */
const widthOf = ({ columns, inRails }: ScmLogCommit) => Math.max(columns, inRails.length) * SCM_LANE_W

function scmLaneSvg(commit: ScmLogCommit) {
  const { lane, inRails, appears, refs } = commit
  // A commit that first appears here has no line from above in its own column; the others pass as
  // usual.
  const above = inRails.filter((column) => column !== lane || !appears).map(upperHalf)
  const below = linesOut(commit).map(({ from, to }) => lowerHalf(from, to))
  const circle = (kind: string, radius: number) =>
    html`<circle class="${kind}" cx="${xOf(lane)}" cy="${NODE_Y}" r="${radius}"/>`
  // Placed before the node in the drawing, so the node is painted over the ring.
  const ring = refs.head && circle('scm-head-ring', 7)
  const width = widthOf(commit)
  return html`<svg class="scm-lanes" width="${width}" height="${SCM_ROW_H}" viewBox="0 0 ${width} ${SCM_ROW_H}" aria-hidden="true"><path d="${[...above, ...below].join('')}"/>${ring}${circle('scm-node', 3.5)}</svg>`
}

/** Carries the lines on past the files of an expanded commit, however high they are. */
export function scmPassingLanesHtml(commit: ScmLogCommit) {
  // Only the end columns matter below the row. Lines that merge give the same path twice, and the
  // Set further down keeps one. The picture is 1 unit high and stretched without keeping its
  // proportions, so upright lines fit any height.
  const path = linesOut(commit).map(({ to }) => `M${xOf(to)} 0V1`)
  const width = widthOf(commit)
  return html`<div class="scm-passing-lanes" style="width: ${width}px"><svg class="scm-lanes" viewBox="0 0 ${width} 1" preserveAspectRatio="none" aria-hidden="true"><path d="${[...new Set(path)].join('')}"/></svg></div>`
}

function scmRefBadges({ head, branches, remotes, tags }: CommitRefs) {
  const badges = (kind: string, names: string[]) =>
    names.map((name) => html`<bdi class="tag scm-ref" data-kind="${kind}" title="${name}">${name}</bdi>`)
  // The head branch already has a badge of its own and would otherwise appear twice.
  const others = branches.filter((name) => name !== head)
  return [badges('head', head ? [head] : []), badges('branch', others), badges('remote', remotes), badges('tag', tags)]
}

export function scmCommitRowHtml(commit: ScmLogCommit) {
  const { sha, shortSha, subject, author, time, refs } = commit
  // The bdi elements keep a right-to-left subject or name from reordering the text around it. The
  // commit time is in seconds, hence the factor of 1000.
  return html`<button type="button" class="scm-commit" data-sha="${sha}" aria-expanded="false">${scmLaneSvg(commit)}<span class="scm-commit-text"><bdi class="scm-subject" title="${subject}">${subject || t('scm_no_subject')}</bdi><span class="scm-commit-meta"><code>${shortSha}</code>${scmRefBadges(refs)}<span><bdi>${author}</bdi> · ${fmtRelAgo(time * 1000, { fallback: 'date' })}</span></span></span></button>`
}
