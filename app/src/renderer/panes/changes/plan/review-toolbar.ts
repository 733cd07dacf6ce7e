// The controls of a review: what they say, when they can be used, and the offer to restore the last apply.
import { messageOf } from '../../../../foundation/base/unknown-value.ts'
import { $, setLineText, setTextIfChanged } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { showAgentToast } from '../../../ui/toast.ts'
import { patchChangesPane } from '../changes-pane.ts'
import { viewedLastApply } from './last-apply.ts'
import type { WorktreeReview } from './review.ts'
import { applyWorktreeReview, dismissWorktreeReview, restoreLastApply } from './review-actions.ts'

/**
 * Sets the state of the review's controls and runs their actions. Each sync stores the review it
 * is given; the listeners are bound once and read it from here when pressed, so they act on the
 * latest one. `isBusy` is shared: a press on one button locks all three and the select-all box
 * until its action has settled, with a patch of the pane asked for before and after.
 */
let review: WorktreeReview | null = null
/** One press, one apply. */
let isBusy = false

const button = (name: 'apply' | 'dismiss' | 'restore') => $<HTMLButtonElement>(`changes-review-${name}`)
const selectAll = () => $<HTMLInputElement>('changes-review-select-all')

/** Without a review only the offer to restore can be seen. */
export function syncWorktreeReviewToolbar(shown: WorktreeReview | null, metaText = '') {
  review = shown
  const count = shown?.changes.length ?? 0
  $('changes-review-toolbar').hidden = $('changes-review-select-wrap').hidden = !shown
  setLineText($('changes-review-meta'), metaText)
  selectAll().disabled = isBusy || !count
  // Without the check on `count`, an empty review would show the box ticked, since 0 accepted
  // equals 0 changes.
  selectAll().checked = count > 0 && shown?.accepted.size === count
  // A live run can be dismissed but not applied, as its workers may still be writing.
  button('apply').disabled = isBusy || !count || shown?.live === true
  button('dismiss').disabled = isBusy || !shown

  const applied = viewedLastApply()
  $('changes-applied-bar').hidden = !applied
  setTextIfChanged($('changes-applied-meta'), applied ? t('review_applied_body', applied.count) : '')
  button('restore').disabled = isBusy
}

function onPress(name: 'apply' | 'dismiss' | 'restore', act: () => Promise<unknown>) {
  button(name).addEventListener('click', async () => {
    isBusy = true
    patchChangesPane()
    // A rejected action ends in a toast here, so the lines below still run and the buttons do not
    // stay locked.
    await act().catch((error) => showAgentToast(button(name).textContent, messageOf(error), { variant: 'error' }))
    isBusy = false
    patchChangesPane()
  })
}

export function initWorktreeReviewToolbar() {
  onPress('apply', () =>
    applyWorktreeReview(review?.changes.filter(({ changeId }) => review?.accepted.has(changeId)) ?? []),
  )
  onPress('dismiss', dismissWorktreeReview)
  onPress('restore', restoreLastApply)
  selectAll().addEventListener('change', () => {
    if (review) review.accepted = new Set(selectAll().checked ? review.changes.map(({ changeId }) => changeId) : [])
    patchChangesPane()
  })
}
