// What the page does for the project map of the workspace on screen: it makes sure that there is one, has a new one
// filled, and follows the agent's proposals.

import { AGENTS_MD_PATH } from '../../agent/knowledge/map/agents-md.ts'
import { AGENTS_DRAFT_PATH, createProjectMap, type ProjectMap } from '../../agent/knowledge/map/project-map.ts'
import { workspaceFiles } from '../../agent/knowledge/workspace-files.ts'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import { projectWorkspacePath } from '../../foundation/workspace/target.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, isLocalGatewayReady } from '../core/gateway.ts'
import { ctxLimitsFor } from '../turn/prepare/context-limits.ts'
import { untilTypingPauses } from '../turn/unasked-view.ts'
import { getLanguage, t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { askForColdStartUpdates } from './cold-start.ts'
import { getAgentsMdMode, getAgentsMdPrefs, syncAgentsMdPrefs } from './map-prefs.ts'
import { announceCommit, loadPendingAgentsMdProposalFromDisk, showAgentsMdPreviewOverlay } from './map-review.ts'

const beingTouched = new Set<string>()

/**
 * Without a session, so that work for one workspace is never tied to the session on screen. A copy has no map of its own:
 * it would be filled anew in each conversation, and be in the way when the user applies the copy's changes.
 */
const filesOf = (workspacePath: string) =>
  workspaceFiles(gatewayCall, { runWorkspaceRoot: projectWorkspacePath(workspacePath) })

/** Null where the host has no upkeep. */
export function projectMapOf(workspacePath: string): ProjectMap | null {
  const { getAgentsMdTemplate, applyAgentsMdUpdates } = bridge
  if (!getAgentsMdTemplate || !applyAgentsMdUpdates) return null
  return createProjectMap({
    files: filesOf(workspacePath),
    workspacePath,
    injectBudget: ctxLimitsFor({}).AGENTS_MD_MAX,
    loadTemplate: getAgentsMdTemplate,
    applyUpdates: (content, updates, source) => applyAgentsMdUpdates({ content, updates, source }),
  })
}

/** Never fails. What could not be done is tried again at the next touch. */
export async function touchAgentsMdForWorkspace(workspacePath: string) {
  const map = projectMapOf(workspacePath)
  if (!map || !isLocalGatewayReady()) return
  try {
    await syncAgentsMdPrefs()
    await loadPendingAgentsMdProposalFromDisk(workspacePath)
    if (getAgentsMdMode() === 'off' || beingTouched.has(workspacePath)) return
    beingTouched.add(workspacePath)
    await coldStartAgentsMd(map, workspacePath).finally(() => beingTouched.delete(workspacePath))
  } catch (error) {
    console.warn(`[zolvar:agents-md] ${workspacePath}`, error)
  }
}

async function coldStartAgentsMd(map: ProjectMap, workspacePath: string) {
  // Whoever only looks at a folder in read-only mode is not asked about a write.
  if ((await gatewayCall('permissions.sandbox_state', { runWorkspaceRoot: workspacePath })).mode === 'read-only') return
  await map.ensure()
  if ((await map.loadMeta()).coldStartDone || (await map.loadPending())) return
  const updates = await askForColdStartUpdates(filesOf(workspacePath), workspacePath)
  if (!updates.length || getAgentsMdMode() === 'off') return

  const outcome = await map.propose(updates, 'cold-start', getAgentsMdPrefs())
  if (outcome.kind === 'skipped') return
  await map.markColdStartDone()
  if (outcome.kind === 'draft') announceDraft()
  else if (outcome.kind === 'pending') await reviewPending(workspacePath)
  else announceCommit(outcome.proposal, t('map_entries_added', outcome.proposal.updates.length))
}

const announceDraft = () => showAgentToast(t('map_draft'), t('map_written_to', AGENTS_DRAFT_PATH), { variant: 'info' })

async function reviewPending(workspacePath: string) {
  await untilTypingPauses()
  if (await loadPendingAgentsMdProposalFromDisk(workspacePath)) await showAgentsMdPreviewOverlay()
}

export function maybeShowProposeToolPreview(name: string, result: unknown) {
  const { ok, pending, workspacePath, draft, applied, message } = fieldsOf(result)
  if (name !== 'agents_md_propose' || ok !== true) return
  if (pending) reviewPending(textOf(workspacePath)).catch(console.warn)
  else if (draft) announceDraft()
  else if (applied)
    showAgentToast(t('map_updated'), getLanguage() === 'en' ? t('map_written_to', AGENTS_MD_PATH) : textOf(message), {
      variant: 'info',
    })
}
