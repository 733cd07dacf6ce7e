// The list of a review: one row for each file and worker, with a tick box. Rows that stay are patched.
import type { WorktreeChange } from '../../../../services/worktree/run-changes.ts'
import { placeChildren } from '../../../trace/elements.ts'
import { $, setTextIfChanged } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { elementOf, html } from '../../../ui/markup.ts'
import { patchChangesPane } from '../changes-pane.ts'
import { showDiffNote } from '../diff-view.ts'
import type { WorktreeReview } from './review.ts'
import {
  activeChangeId,
  clearWorktreeChangePreview,
  kindLabelWorktree,
  showWorktreeChangePreview,
} from './review-diff.ts'
import { syncWorktreeReviewToolbar } from './review-toolbar.ts'
import { roleLabel } from './worker-labels.ts'

/** By change id. */
let rows = new Map<string, HTMLElement>()
/**
 * The review whose rows are in the list, or null when there are none. It is the caller's own
 * object, so a toggle changes the `accepted` set that the next paint reads.
 */
let drawn: WorktreeReview | null = null

export function leaveWorktreeReviewPane() {
  rows = new Map()
  drawn = null
  clearWorktreeChangePreview()
}

/**
 * Marks one row as current and shows its diff. An unknown or undefined id falls back to the first
 * change, so a list with rows has a selection even after the selected change has gone.
 */
function select(changeId: string | undefined) {
  const change = drawn?.changes.find((other) => other.changeId === changeId) ?? drawn?.changes[0]
  if (!drawn || !change) return
  // While the focus is in the list the tab stops stay as they are, so a repaint does not pull them
  // away from the row the user has reached. Otherwise the selected row becomes the one stop at
  // which Tab enters the list.
  const holdsFocus = $('changes-file-list').contains(document.activeElement)
  for (const [id, row] of rows) {
    const button = row.querySelector('button')!
    button.ariaCurrent = String(row.classList.toggle('active', id === change.changeId))
    if (!holdsFocus) button.tabIndex = id === change.changeId ? 0 : -1
  }
  showWorktreeChangePreview(change, drawn.live)
}

function toggle(changeId: string) {
  // `delete` answers whether the id was there: a ticked change loses its tick here, and one
  // without a tick gets it from `add`.
  if (drawn && !drawn.accepted.delete(changeId)) drawn.accepted.add(changeId)
  patchChangesPane()
}

/** The arrow keys move between the rows' buttons; there Enter shows the diff and the space bar ticks. */
function createRow({ changeId, repoPath }: WorktreeChange) {
  const row =
    elementOf(html`<div class="artifacts-file-item changes-review-item" data-change-key="${changeId}" title="${repoPath}">
    <input type="checkbox" tabindex="-1">
    <button type="button" tabindex="-1"><span class="artifacts-file-name"><bdi></bdi></span><span class="changes-row-tag"></span></button></div>`)
  const button = row.querySelector('button')!
  row.querySelector('input')!.addEventListener('change', () => toggle(changeId))
  button.addEventListener('click', () => select(changeId))
  // The browser also turns the space bar on a button into a click, so the key ticks the row and
  // selects it as well.
  button.addEventListener('keyup', ({ key }) => key === ' ' && toggle(changeId))
  return row
}

function paintRow(row: HTMLElement, change: WorktreeChange, isTicked: boolean) {
  // The default matters for the class toggle below: with `undefined` as its second argument,
  // `classList.toggle` would flip the class at each paint.
  const { repoPath, roleId, conflict = false, mainDirty } = change
  const worker = roleLabel(roleId)
  // Several workers can have changed one path. In a conflict the worker is part of the name, as in
  // `a.ts (B)`, and this name also labels the tick box for screen readers.
  const name = conflict ? `${repoPath} (${worker})` : repoPath
  const tags = [
    kindLabelWorktree(change),
    worker,
    conflict && t('review_conflict'),
    mainDirty && t('review_main_dirty'),
  ]
  setTextIfChanged(row.querySelector('bdi')!, name)
  setTextIfChanged(row.querySelector('.changes-row-tag')!, tags.filter(Boolean).join(' · '))
  Object.assign(row.querySelector('input')!, { checked: isTicked, ariaLabel: name })
  row.classList.toggle('is-conflict', conflict)
  row.classList.toggle('is-main-dirty', mainDirty)
}

/** Answers the pane's summary line. */
function renderEmptyReview(review: WorktreeReview): string {
  const { live, runId, error } = review
  // Has to come before the notes are painted: it stops a waiting or running diff read, which could
  // otherwise draw over the note in the file view.
  leaveWorktreeReviewPane()
  const meta = live ? (runId ? 'review_meta_no_changes_yet' : 'review_meta_no_run_yet') : 'review_meta_nothing'
  syncWorktreeReviewToolbar(review, t(meta))
  showDiffNote($('changes-file-list'), error || t(live ? 'review_list_waiting' : 'review_list_nothing'))
  showDiffNote($('changes-file-view'), t(live ? 'review_view_waiting' : 'review_view_nothing'))
  return t(live ? 'review_summary_waiting' : 'review_summary_nothing')
}

/** Answers the pane's summary line. */
export function renderWorktreeReviewPane(review: WorktreeReview): string {
  const { changes, accepted, live } = review
  if (!changes.length) return renderEmptyReview(review)
  drawn = review
  // A row is reused as long as its change id is in the review, which keeps its element, listeners
  // and focus. Rows of vanished changes drop out with the old map, and the new map follows the
  // order of `changes`, which is the order in the list.
  rows = new Map(changes.map((change) => [change.changeId, rows.get(change.changeId) ?? createRow(change)]))
  for (const change of changes) paintRow(rows.get(change.changeId)!, change, accepted.has(change.changeId))
  placeChildren($('changes-file-list'), [...rows.values()])
  // Needs `drawn` and `rows` to be filled. Passing the active id again hands the preview the newer
  // object of the same change, so its diff is refreshed without a new selection.
  select(activeChangeId())
  const count = changes.length
  syncWorktreeReviewToolbar(review, live ? t('review_meta_live', count) : t('review_meta', accepted.size, count))
  return t(live ? 'review_summary_live' : 'review_summary', count)
}
