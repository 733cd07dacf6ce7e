// The proposal for the project map that waits for the user, and the dialog in which it is accepted or rejected.
import { AGENTS_MD_PATH, withThousands } from '../../agent/knowledge/map/agents-md.ts'
import type { AgentsMdProposal, ProjectMap } from '../../agent/knowledge/map/project-map.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { activeViewSessionWorkspacePath } from '../sessions/session-workspace.ts'
import { formatAgentsMdSideBySideDiffHtml } from '../trace/tools/diff-markup.ts'
import { $ } from '../ui/dom.ts'
import { t } from '../ui/i18n.ts'
import { setHtml } from '../ui/markup.ts'
import { showAgentToast } from '../ui/toast.ts'
import { projectMapOf } from './map-upkeep.ts'

/**
 * Keeps one waiting proposal and leads it through the dialog to a decision. `hold` stores it and
 * shows or hides the review button; `showAgentsMdPreviewOverlay` prepares it against the current
 * map and records in `shown` exactly what is on screen. Accepting commits that prepared proposal,
 * rejecting drops it, and both end in `settle`, which loads whatever else still waits. The held
 * `map` travels with its updates, so that a decision reaches the workspace it was made for.
 */
interface Held {
  map: ProjectMap
  updates: unknown
  source: string
}

/** Of the workspace that was looked at last. */
let pending: Held | null = null
/** What the dialog shows, and so what the user's "yes" means. */
let shown: { held: Held; proposal: AgentsMdProposal } | null = null

const dialog = () => $<HTMLDialogElement>('agents-md-preview')
const notUpdated = (reason: string) => showAgentToast(t('map_not_updated'), reason, { variant: 'warn' })

function hold(proposal: Held | null) {
  pending = proposal
  $('agents-md-review').hidden = !pending
}

/** Whether one waits there. */
export async function loadPendingAgentsMdProposalFromDisk(workspacePath: string | null): Promise<boolean> {
  const map = workspacePath ? projectMapOf(workspacePath) : null
  const stored = await map?.loadPending()
  // Without a workspace or upkeep this clears the held proposal and hides the button, so nothing
  // of the previous workspace remains.
  hold(map && stored ? { map, ...stored } : null)
  return pending !== null
}

/** Against the map as it is now, which a person may have edited since the proposal was made. */
export async function showAgentsMdPreviewOverlay(held = pending) {
  if (!held) return
  const { map, updates, source } = held
  const proposal = await map.prepare(updates, source)
  // Nothing can be shown for such a proposal, so it is settled at once instead of waiting on and
  // failing to open again.
  if ('skipped' in proposal) {
    notUpdated(proposal.message)
    return settle(held)
  }
  shown = { held, proposal }
  const { beforeHtml, afterHtml } = formatAgentsMdSideBySideDiffHtml(proposal.before, proposal.after)
  setHtml($('agents-md-before'), beforeHtml)
  setHtml($('agents-md-after'), afterHtml)
  dialog().style.setProperty('--diff-rows', String($('agents-md-after').childElementCount))
  $('agents-md-preview-intro').textContent = t('map_review_intro', AGENTS_MD_PATH)
  $('agents-md-preview-meta').textContent = metaLineOf(proposal)
  // Clears the message of an earlier attempt. Whoever wants a note beside a fresh preview must set
  // it after this function.
  $('agents-md-preview-note').textContent = ''
  // After a commit that did not go through, the dialog is still open and only its content is
  // replaced.
  if (!dialog().open) dialog().showModal()
  // Comes after opening, since a closed dialog has no layout to scroll in.
  dialog().querySelector('.diff-add, .diff-del')?.scrollIntoView({ block: 'center' })
}

function metaLineOf({ source, updates, sizeMeta }: AgentsMdProposal): string {
  const { removedLines, backupPath, contentLength, injectBudget } = sizeMeta
  const parts = [t('map_review_source', source), t('map_review_changes', updates.length)]
  // Removed lines take precedence: if lines are lost and the map is over its budget too, this line
  // tells only of the loss, while `announceCommit` tells of both.
  if (removedLines) parts.push(t('map_review_removes', withThousands(removedLines), backupPath))
  else if (contentLength > injectBudget)
    parts.push(t('map_review_over_budget', withThousands(contentLength), withThousands(injectBudget)))
  return parts.join(' · ')
}

/** Whatever was proposed while the user looked at these still waits. */
async function settle({ map, updates }: Held) {
  // Must come before the loading, or the proposal just decided would be held again.
  await map.settlePending(updates)
  const rest = await map.loadPending()
  hold(rest && { map, ...rest })
  dialog().close()
}

async function acceptPendingAgentsMdProposal({ held, proposal }: NonNullable<typeof shown>) {
  const onScreen = activeViewSessionWorkspacePath
  // The user may have moved to another workspace with the dialog open. The error ends up in the
  // dialog's note by way of `answer`; with no workspace on screen the check is passed.
  if (onScreen && onScreen !== proposal.workspacePath)
    throw new Error(t('map_workspace_mismatch', onScreen, proposal.workspacePath))
  if (await held.map.commit(proposal)) {
    announceCommit(proposal, t('map_written_to', AGENTS_MD_PATH))
    return settle(held)
  }
  // The commit was not made, so the same updates are prepared anew and shown. The user has to
  // accept a second time, now for the diff that is visible.
  await showAgentsMdPreviewOverlay(held)
  $('agents-md-preview-note').textContent = t('map_review_changed')
}

/**
 * Up to three toasts: overwritten lines with their backup, a map beyond the budget, and the
 * success itself, which is shown in any case.
 */
export function announceCommit({ sizeMeta }: AgentsMdProposal, detail: string) {
  const { removed, removedLines, backupPath, contentLength, injectBudget } = sizeMeta
  const losses = removed.map(({ section, droppedLines }) => t('map_section_lines', section, droppedLines))
  if (removedLines) {
    const text = t('map_overwritten_detail', withThousands(removedLines), losses.join(t('list_separator')), backupPath)
    showAgentToast(t('map_overwritten'), text, { variant: 'info' })
  }
  if (contentLength > injectBudget) {
    const text = t('map_over_budget_detail', withThousands(contentLength), withThousands(injectBudget))
    showAgentToast(t('map_over_budget'), text, { variant: 'warn' })
  }
  showAgentToast(t('map_updated'), detail, { variant: 'info' })
}

export function initAgentsMdReview() {
  const buttons = [...dialog().querySelectorAll('button')]

  /** A toast would lie under the dialog, so a failure is told in it. */
  async function answer(action: (review: NonNullable<typeof shown>) => Promise<void>) {
    // All buttons are locked while an answer runs, so a double click can't commit or settle twice.
    // They are released after a failure too, and the dialog stays open for another try.
    for (const button of buttons) button.disabled = true
    try {
      if (shown) await action(shown)
    } catch (error) {
      $('agents-md-preview-note').textContent = t('map_not_updated_because', messageOf(error))
    }
    for (const button of buttons) button.disabled = false
  }

  $('agents-md-accept').addEventListener('click', () => answer(acceptPendingAgentsMdProposal))
  $('agents-md-reject').addEventListener('click', () => answer(({ held }) => settle(held)))
  // Here the dialog may not have opened yet, so a failure is told by toast.
  $('agents-md-review').addEventListener('click', () =>
    showAgentsMdPreviewOverlay().catch((error) => notUpdated(messageOf(error))),
  )
  dialog().addEventListener('keydown', (event) => event.stopPropagation()) // Escape closes only this, and decides nothing
}
