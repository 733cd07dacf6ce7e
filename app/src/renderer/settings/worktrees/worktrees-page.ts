// The settings page of worktrees: the limits of their clean-up, and the runs that have some in the current workspace.

import type { WorktreeAnswer } from '../../../bridge/channels/worktree.ts'
import { clamp } from '../../../foundation/base/clamp.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ManagedWorktreeRun } from '../../../services/worktree/local/retention.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { fmtBytes, fmtDateTime } from '../../ui/format.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import {
  loadWorktreeCleanupSettings,
  maybeEnforceWorktreeCleanupPolicy,
  protectedWorktreeRunIds,
  saveWorktreeCleanupSettings,
} from './cleanup-policy.ts'

/**
 * Lets the user set the clean-up limits, lists the runs that have worktrees and removes single
 * ones. Limits pass from the form through storage to the clean-up, and the form is then filled
 * from storage again. Saving and removing both end in `refreshWorktreesSettingsPanel`, which
 * fetches the list anew and writes to the status line they share, so a final message has to be set
 * after it.
 */
type Listing = WorktreeAnswer<'listManaged'>

const maxRunsField = () => $<HTMLInputElement>('worktrees-max-runs')
const maxSizeField = () => $<HTMLInputElement>('worktrees-max-size-gb')
/**
 * Undefined for a failure without a code too; the callers then show the listing's own error text.
 */
const codeOfListing = (listing: Listing) => ('code' in listing ? listing.code : undefined)

const setWorktreesSettingsHint = (text = '', ok?: true) => setStatusLine($('worktrees-settings-hint'), text, ok)

function syncWorktreeCleanupForm() {
  const { maxRuns, maxSizeGb } = loadWorktreeCleanupSettings()
  maxRunsField().valueAsNumber = maxRuns
  maxSizeField().valueAsNumber = maxSizeGb
}

/**
 * An empty field counts as 0. The field needs both `min` and `max` in the markup, since a missing
 * one reads as 0. A step changes only the field; nothing is kept until the form is saved.
 */
function bindWorktreeStepper(field: HTMLInputElement) {
  const stepBy = (step: number) => () => {
    field.valueAsNumber = clamp((field.valueAsNumber || 0) + step, Number(field.min), Number(field.max))
  }
  $(`${field.id}-minus`).addEventListener('click', stepBy(-1))
  $(`${field.id}-plus`).addEventListener('click', stepBy(1))
}

// ---- The list ----------------------------------------------------------------------------------------------------

const showListNote = (text: string) =>
  setHtml($('worktrees-run-list'), html`<div class="settings-empty">${shownReport(text)}</div>`)

function runRowHtml({ runId, bytes, workers, mtimeMs }: ManagedWorktreeRun, inReview: readonly string[]) {
  return html`<div class="setting-row" data-run-id="${runId}">
    <div><bdi>${runId}</bdi>${inReview.includes(runId) && html`<span class="tag">${t('worktrees_in_review')}</span>`}
      <p class="settings-note">${t('worktrees_run_meta', fmtBytes(bytes), workers.length, fmtDateTime(mtimeMs) || '—')}</p></div>
    <button type="button" class="btn btn-small" data-remove="${runId}" title="${t('worktrees_remove_tip')}">${t('settings_delete')}</button></div>`
}

function renderWorktreeRunsList(listing: Listing, inReview: readonly string[]) {
  // A failed listing may carry the path as well, so it is read before `ok` is looked at.
  const repoPath = ('repoPath' in listing && listing.repoPath) || ''
  Object.assign($('worktrees-repo-path'), { textContent: repoPath || t('plan_fallback_no_workspace'), title: repoPath })
  const summary = $('worktrees-run-summary')
  if (!listing.ok) {
    const code = codeOfListing(listing)
    summary.textContent = ''
    // `path_missing` has a note of its own, and the other codes share one.
    return showListNote(code ? t(code === 'path_missing' ? 'worktrees_path_missing' : 'worktrees_none') : listing.error)
  }
  const { runs, totalBytes } = listing
  summary.textContent = runs.length
    ? t('worktrees_total', runs.length, fmtBytes(totalBytes))
    : t('worktrees_total_none')
  if (runs.length)
    setHtml(
      $('worktrees-run-list'),
      runs.map((run) => runRowHtml(run, inReview)),
    )
  else showListNote(t('worktrees_list_empty'))
}

function announceListing(listing: Listing) {
  if (!listing.ok) {
    const code = codeOfListing(listing)
    const variant = code === 'remote_workspace' ? 'warn' : 'error'
    // The label's name is built from the code, so each code that a listing can bring needs its own
    // title among the labels.
    return showAgentToast(code ? t(`worktrees_${code}_title`) : listing.error, t('worktrees_see_help'), {
      variant,
      duration: 3200,
    })
  }
  const { runs, totalBytes } = listing
  const body = runs.length ? t('worktrees_count', runs.length, fmtBytes(totalBytes)) : t('worktrees_count_none')
  showAgentToast(t('worktrees_list_refreshed'), body, { variant: 'info', duration: 2200 })
}

/**
 * Toasts appear only when the user asked for the refresh; otherwise the list and the status line
 * tell the result. Errors end here, so callers can go on after it.
 */
async function refreshWorktreesSettingsPanel({ fromUser = false } = {}) {
  setWorktreesSettingsHint(t('review_loading'))
  try {
    const listing = await bridge.worktreeListManaged?.()
    if (!listing) throw new Error(t('worktrees_unavailable'))
    // The ids in review are fetched before anything is drawn. If that fails, the error takes the
    // place of the list, and no run appears without its review tag.
    renderWorktreeRunsList(listing, await protectedWorktreeRunIds())
    setWorktreesSettingsHint(t('worktrees_refreshed'), true)
    if (fromUser) announceListing(listing)
  } catch (error) {
    showListNote(messageOf(error))
    setWorktreesSettingsHint()
    if (fromUser) showAgentToast(t('worktrees_refresh_failed'), messageOf(error), { variant: 'error' })
  }
}

// ---- Removing ----------------------------------------------------------------------------------------------------

/** Nothing is asked: the run's work is archived on its branches first. */
async function removeWorktreeRun(runId: string) {
  try {
    // Asked again at the click, because a run may have come up for review since the list was
    // drawn.
    if ((await protectedWorktreeRunIds()).includes(runId))
      return showAgentToast(t('worktrees_cannot_remove'), t('worktrees_still_in_review'), { variant: 'warn' })
    setWorktreesSettingsHint(t('worktrees_removing'))
    const cleanup = await bridge.worktreeCleanupRun!(runId)
    // This may remove further runs, so it comes before the refresh.
    if (cleanup.ok) await maybeEnforceWorktreeCleanupPolicy()
    await refreshWorktreesSettingsPanel()
    // The redraw takes away the clicked button, and the focus falls to the body. It moves to the
    // refresh button then, but stays put if the user has already focused something else.
    if (document.activeElement === document.body) $('worktrees-refresh').focus({ preventScroll: true })
    if (!cleanup.ok) {
      // The error of the first blocked entry is preferred, and the general one is used when there
      // is none.
      const reason = ('blocked' in cleanup && cleanup.blocked[0]?.error) || cleanup.error
      return showAgentToast(t('worktrees_not_removed'), reason, { variant: 'warn', duration: 4200 })
    }
    const archived = cleanup.archived.length ? t('worktrees_archived', cleanup.archived.length) : ''
    showAgentToast(t('archive_deleted'), `worktree run ${runId}${archived}`, { variant: 'info', duration: 2600 })
  } catch (error) {
    // Clears the note on the removal in progress, which would otherwise stay.
    setWorktreesSettingsHint()
    showAgentToast(t('archive_delete_failed'), messageOf(error), { variant: 'error' })
  }
}

/**
 * The order matters: the clean-up reads its limits from storage, so they are saved first, and the
 * list is fetched after it to show what is left.
 */
async function saveWorktreeCleanupAndEnforce() {
  saveWorktreeCleanupSettings({ maxRuns: maxRunsField().value, maxSizeGb: maxSizeField().value })
  // Shows what was really kept: an empty field for the runs is saved as the default 25, and -3 as
  // 0.
  syncWorktreeCleanupForm()
  setWorktreesSettingsHint(t('worktrees_saving'))
  const report = await maybeEnforceWorktreeCleanupPolicy()
  await refreshWorktreesSettingsPanel()
  const counts = [
    ['worktrees_cleaned_runs', report?.removed?.length],
    ['worktrees_cleaned_branches', report?.pruned?.deleted.length],
    ['worktrees_cleaned_blocked', report?.blocked?.length],
  ] as const
  // Drops counts that are 0 or absent: 2 runs removed, 0 branches and 1 blocked give two parts.
  // With both limits at 0 the report is null, and no part is left.
  const parts = counts.flatMap(([label, count]) => (count ? [t(label, count)] : []))
  setWorktreesSettingsHint([t('worktrees_saved'), ...parts].join(' · '), true)
  const variant = report?.blocked?.length ? 'warn' : 'success'
  showAgentToast(t('worktrees_settings_saved'), parts.join(' · '), { variant, duration: 2600 })
}

export function onWorktreesSettingsTabShown() {
  syncWorktreeCleanupForm()
  // Not awaited, as the refresh shows its own failures.
  void refreshWorktreesSettingsPanel()
}

export function initWorktreesSettings() {
  bindWorktreeStepper(maxRunsField())
  bindWorktreeStepper(maxSizeField())
  $('worktrees-cleanup-save').addEventListener('click', saveWorktreeCleanupAndEnforce)
  $('worktrees-refresh').addEventListener('click', () => refreshWorktreesSettingsPanel({ fromUser: true }))
  onDataClick($('worktrees-run-list'), 'remove', removeWorktreeRun)
}
