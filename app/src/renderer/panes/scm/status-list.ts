// The working tree's changed files by group, and the diff of the selected one.
import type { ScmGroupId, ScmRow, ScmStatus } from '../../../services/git/scm.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { inLazyBlocks } from '../../ui/lazy-blocks.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { emptyLineHtml } from '../files/view/file-view.ts'
import type { ScmRpc } from './scm-calls.ts'
import { scmFileButtonHtml, showFileBar, showScmDiff, showScmDiffNote, statusWordOf } from './scm-files.ts'

export type ScmAction = 'stage' | 'unstage' | 'discard'

/**
 * How one group of the list looks and which actions its buttons offer. Each action is paired with
 * the label that names its button.
 */
interface ScmGroup {
  id: ScmGroupId
  title: LabelKey
  /** What the head offers for all rows. */
  forAll?: [ScmAction, LabelKey]
  forRow: [ScmAction, LabelKey][]
}

const SIGNS: Record<ScmAction, string> = { stage: '+', unstage: '−', discard: '↺' }
const DISCARD: [ScmAction, LabelKey] = ['discard', 'scm_discard']
const NOT_STAGED = {
  forAll: ['stage', 'scm_stage_all'],
  forRow: [['stage', 'scm_stage'], DISCARD],
} satisfies Partial<ScmGroup>

/**
 * The order matters twice. Row indexes count through the groups in this order, and scmSummaryText
 * takes the first entry to be the conflicts, which it moves to the end.
 */
const SCM_GROUPS: ScmGroup[] = [
  { id: 'conflicted', title: 'scm_conflicted', forRow: [['stage', 'scm_mark_resolved']] },
  {
    id: 'staged',
    title: 'scm_staged',
    forAll: ['unstage', 'scm_unstage_all'],
    forRow: [['unstage', 'scm_unstage'], DISCARD],
  },
  { id: 'unstaged', title: 'scm_unstaged', ...NOT_STAGED },
  { id: 'untracked', title: 'scm_untracked', ...NOT_STAGED },
]

/** In the order of the list. */
let shown: { rows: ScmRow[]; scmRpc: ScmRpc } | null = null
/**
 * Group and path of the selected row, which outlive a redraw where an index would not. The group
 * is part of it because one path can be both staged and unstaged.
 */
let activeKey = ''

const list = () => $('scm-file-list')
const view = () => $('scm-file-view')
const entryKey = ({ group, path }: ScmRow) => `${group}::${path}`
const rowElementAt = (index: number) => list().querySelector<HTMLElement>(`[data-row="${index}"]`)

/**
 * On branch main, 2 ahead and 0 behind, with 3 staged files and 1 unstaged, this gives "main ↑2 ·
 * ", then the staged title with 3, " · " and the unstaged title with 1. Empty groups are left out.
 */
export function scmSummaryText({ branch, detached, ahead, behind, untrackedTruncated, groups }: ScmStatus) {
  const name = branch || (detached ? 'HEAD' : '(no branch)')
  const head = [
    name,
    ahead > 0 && `↑${ahead}`,
    behind > 0 && `↓${behind}`,
    untrackedTruncated && t('scm_untracked_cut'),
  ]
  const counts = [...SCM_GROUPS.slice(1), SCM_GROUPS[0]!]
    .filter(({ id }) => groups[id].length)
    .map(({ id, title }) => `${t(title)} ${groups[id].length}`)
  return `${head.filter(Boolean).join(' ')} · ${counts.join(' · ') || t('scm_clean')}`
}

function groupHtml({ id, title, forAll, forRow }: ScmGroup, rows: readonly ScmRow[], firstIndex: number) {
  const buttons = forRow.map(
    ([action, label]) =>
      html`<button type="button" class="icon-btn" data-action="${action}" title="${t(label)}" aria-label="${t(label)}">${SIGNS[action]}</button>`,
  )
  const offer = forAll
    ? html`<button type="button" class="scm-group-action" data-action="${forAll[0]}" title="${t(forAll[1])}">${t(forAll[1])}</button>`
    : html`<span>${t('scm_conflict_hint')}</span>`
  // The index counts through the whole list, not the group. After 2 conflicted files the first
  // staged row is 2, which is its place in `shown.rows`.
  const rowHtml = (row: ScmRow, at: number) =>
    html`<div class="scm-row" data-row="${firstIndex + at}">${scmFileButtonHtml(row)}${buttons}</div>`
  return html`<section data-group="${id}">
    <header class="scm-group-head"><h3>${t(title)}</h3><span>${rows.length}</span>${offer}</header>
    ${inLazyBlocks(rows.map(rowHtml))}
  </section>`
}

/**
 * Selects a row and asks for its diff. An index outside the list does nothing.
 */
function openScmDiff(index: number, { quiet = false } = {}) {
  const row = shown?.rows[index]
  if (!shown || !row) return
  activeKey = entryKey(row)
  list().querySelector('.scm-row.active')?.classList.remove('active')
  rowElementAt(index)?.classList.add('active')
  showFileBar($('scm-file-bar'), row.path, statusWordOf(row))
  const { path, group, status, origPath } = row
  void showScmDiff(view(), shown.scmRpc('scm.file_diff', { path, group, status, origPath }), { quiet })
}

/**
 * With `shown` null, clicks in the list do nothing. The selection is forgotten too, so the next
 * list opens its first row.
 */
export function showStatusNote(inList: string, inView: string) {
  shown = null
  activeKey = ''
  setHtml(list(), inList && emptyLineHtml(inList))
  showScmDiffNote(view(), inView)
  $('scm-file-bar').hidden = true
}

export function renderScmFileList({ groups }: ScmStatus, scmRpc: ScmRpc) {
  const rows = SCM_GROUPS.flatMap(({ id }) => groups[id])
  if (!rows.length) return showStatusNote('', '')
  // Taken before setHtml, which removes the focused element and the focus with it.
  const focused = list().contains(document.activeElement) ? document.activeElement : null
  const focusedIndex = Number(focused?.closest<HTMLElement>('[data-row]')?.dataset.row ?? 0)
  shown = { rows, scmRpc }
  const filled = SCM_GROUPS.filter(({ id }) => groups[id].length)
  setHtml(
    list(),
    filled.map((group) => groupHtml(group, groups[group.id], rows.indexOf(groups[group.id][0]!))),
  )
  // The row may be gone. If row 4 had the focus and 3 rows are left, row 2 gets it. A focused
  // button in a group's head has no row and counts as row 0.
  if (focused)
    rowElementAt(Math.min(focusedIndex, rows.length - 1))
      ?.querySelector('button')
      ?.focus({ preventScroll: true })
  // A file that moved to another group has another key and is not found, so -1 becomes row 0 and
  // the loading note is shown. A selection that was found is reloaded quietly, without flicker.
  const kept = rows.findIndex((row) => entryKey(row) === activeKey)
  openScmDiff(Math.max(0, kept), { quiet: kept >= 0 })
}

export function initStatusList(onAction: (action: ScmAction, rows: ScmRow[], scmRpc: ScmRpc) => unknown) {
  list().addEventListener('click', ({ target }) => {
    // Each name is looked up on its own, climbing from the click: the action sits on a button, the
    // index on its row and the group on the section.
    const dataOf = (name: string) => (target as Element).closest<HTMLElement>(`[data-${name}]`)?.dataset[name]
    const [action, index, group] = [dataOf('action') as ScmAction | undefined, dataOf('row'), dataOf('group')]
    if (!shown) return
    if (!action) return index && openScmDiff(Number(index))
    // Shows what would be lost before the question comes. Discard is offered on single rows only,
    // so there is an index here.
    if (action === 'discard') openScmDiff(Number(index))
    // A button in a row acts on that row. One in the head has no index and acts on its whole
    // group.
    const rows = shown.rows.filter((row, at) => (index ? at === Number(index) : row.group === group))
    onAction(action, rows, shown.scmRpc)
  })
}
