// The files that a running plan expects to change, shown until its workers have written any.
import { lastPathSegment } from '../../../trace/tools/tool-args.ts'
import { $ } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { icon } from '../../../ui/icons.ts'
import { elementOf, html, setHtml } from '../../../ui/markup.ts'
import { showDiffNote } from '../diff-view.ts'
import type { PlannedChangeTarget, PlanPreviewState } from './planned-targets.ts'
import { workerLabel } from './worker-labels.ts'

/**
 * Draws the expected files as a list of buttons and, beside it, the details of the clicked one.
 * This holds the preview whose rows are in the list, so that repeated drawing leaves them alone.
 */
let drawn: PlanPreviewState | null = null

/**
 * Needed whenever something else takes over the list: with `drawn` still set, the same preview
 * would later be taken for already shown and its rows would not come back.
 */
export function leavePlanPreviewPane() {
  drawn = null
}

function renderPlanPreviewDetail(
  { planSummary, chosen }: PlanPreviewState,
  { title, worker, instruction }: PlannedChangeTarget,
) {
  const view = $('changes-file-view')
  showDiffNote(view, '')
  setHtml(
    view,
    html`<div class="changes-plan-detail selectable">
      <h3>${t('plan_preview_detail', title || t('plan_subtask'))} · ${workerLabel(chosen[worker]?.role ?? worker)}</h3>
      ${planSummary && html`<p>${planSummary}</p>`}
      <p class="changes-plan-instruction">${instruction || t('plan_preview_guess')}</p></div>`,
  )
}

function createRow(preview: PlanPreviewState, target: PlannedChangeTarget) {
  const { path, subtaskId, worker } = target
  const row =
    elementOf(html`<button type="button" class="artifacts-file-item changes-plan-preview-item" data-plan-path="${path}" title="${path}" tabindex="-1">
    ${icon('file')}<bdi class="artifacts-file-name">${lastPathSegment(path)}</bdi>
    <span class="changes-row-tag">${t('plan_expected', subtaskId || worker)}</span></button>`)
  row.addEventListener('click', () => {
    // Only the active row stays in the tab order, since toggle answers whether the class is now
    // set.
    for (const other of $('changes-file-list').querySelectorAll('button'))
      other.tabIndex = other.classList.toggle('active', other === row) ? 0 : -1
    renderPlanPreviewDetail(preview, target)
  })
  return row
}

/** While the planner still divides the task. Answers the pane's summary line. */
export function renderPlanWaitingPane(): string {
  showDiffNote($('changes-file-list'), t('plan_waiting_list'))
  showDiffNote($('changes-file-view'), t('plan_waiting_view'))
  return t('plan_waiting')
}

/** Answers the pane's summary line. */
export function renderPlanPreviewPane(preview: PlanPreviewState): string {
  // Compared by identity: a plan update stores a new object only when its content differs, so a
  // mere refresh keeps the user's selection.
  if (drawn !== preview) {
    const rows = preview.targets.map((target) => createRow(preview, target))
    $('changes-file-list').replaceChildren(...rows)
    // Opens the first file's details through the same handler as a user's click.
    rows[0]?.click()
  }
  drawn = preview
  return t('plan_preview_summary', preview.targets.length)
}
