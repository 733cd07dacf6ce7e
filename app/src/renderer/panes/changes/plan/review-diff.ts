// The diff of the selected change of a review, under a line that says whose it is.

import type { WorktreeChange } from '../../../../services/worktree/run-changes.ts'
import { $ } from '../../../ui/dom.ts'
import { shownReport, t } from '../../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../../ui/markup.ts'
import { renderChangesPaneDiffPreview, showDiffNote } from '../diff-view.ts'
import { isCutText, readChangeDiff } from './review.ts'
import { workerLabel } from './worker-labels.ts'

/**
 * Shows one change at a time: a meta line on top and the diff, or a note in its place, below.
 * `shown` holds the change object on display, and the object itself, not its id, tells whether
 * work is current. Asking for the same object again does nothing; a new object with the same id is
 * a newer state and keeps the old diff on screen until its own is read. Another id puts up a
 * loading note and is read at once.
 */
const WORKTREE_DIFF_PAINT_MS = 400

let shown: WorktreeChange | null = null
let refreshTimer: ReturnType<typeof setTimeout> | undefined

export const kindLabelWorktree = ({ kind }: WorktreeChange) => t(`review_kind_${kind}`)

export const activeChangeId = () => shown?.changeId

/**
 * Emptying `shown` also discards a diff that is still being read, because `drawDiff` compares
 * against it when the answer comes.
 */
export function clearWorktreeChangePreview() {
  shown = null
  clearTimeout(refreshTimer)
  $('changes-preview-meta').hidden = true
}

function paintMeta(change: WorktreeChange, live: boolean, { added = 0, removed = 0 } = {}) {
  const details = [
    workerLabel(change.roleId),
    kindLabelWorktree(change),
    added + removed > 0 && `+${added} -${removed}`,
    change.conflict && t('review_conflict_long'),
    change.mainDirty && t('review_main_dirty'),
  ]
  const meta = $('changes-preview-meta')
  meta.hidden = false
  setHtmlIfChanged(
    meta,
    html`<bdi class="changes-preview-path" title="${change.repoPath}">${change.repoPath}</bdi>
      ${live && html`<span class="changes-preview-live">${t('review_writing')}</span>`}
      <span class="changes-preview-detail">${details.filter(Boolean).join(' · ')}</span>`,
  )
}

async function drawDiff(change: WorktreeChange, live: boolean) {
  const diff = await readChangeDiff(change)
  if (shown !== change) return
  const view = $('changes-file-view')
  // A refused or failed read leaves both texts empty, so it ends in the note below, with the error
  // if there is one.
  const { beforeText = '', afterText = '' } = diff?.ok ? diff : {}
  paintMeta(change, live, diff ?? undefined)
  // A NUL character in either text is taken as the sign of a binary file.
  if (beforeText.includes('\0') || afterText.includes('\0')) return showDiffNote(view, t('review_binary'))
  if (!beforeText && !afterText) return showDiffNote(view, shownReport(diff?.error ?? t('diff_none')))
  const textTruncated = isCutText(beforeText) || isCutText(afterText)
  renderChangesPaneDiffPreview(view, { path: change.changeId, diff: { beforeText, afterText, textTruncated } })
}

/** A newer state of the change that is shown keeps its place; while the plan runs it waits for a quiet moment. */
export function showWorktreeChangePreview(change: WorktreeChange, live: boolean) {
  if (shown === change) return
  const isSame = shown?.changeId === change.changeId
  shown = change
  clearTimeout(refreshTimer)
  if (!isSame) {
    paintMeta(change, live)
    showDiffNote($('changes-file-view'), t('diff_preview_loading'))
  }
  // Each newer state restarts the wait: states at 0, 300 and 600 ms lead to one read, at 1000 ms.
  if (isSame && live) refreshTimer = setTimeout(() => drawDiff(change, live), WORKTREE_DIFF_PAINT_MS)
  else void drawDiff(change, live)
}
