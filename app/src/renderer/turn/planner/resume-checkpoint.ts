// The planner run that each session may have left unfinished, and that its checkpoint lets go on.

import { bridge } from '../../core/bridge.ts'
import { currentSessionId, isSessionBusy } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { clearAgentContinueState } from '../continue-state.ts'

const CHECKPOINTS_ASKED_FOR = 3
const OFFER_MS = 6000

/** By session: the id of the run. */
const pendingResumeCheckpoints = new Map<string, string>()

export const getPendingResumeCheckpoint = (sessionId = currentSessionId) => pendingResumeCheckpoints.get(sessionId)

export function setPendingResumeCheckpoint(runId: string, sessionId: string): void {
  pendingResumeCheckpoints.set(sessionId, runId)
}

export function clearPendingResumeCheckpoint(sessionId: string): void {
  pendingResumeCheckpoints.delete(sessionId)
}

/** With its work discarded, a run would go on as if that work were there. */
export async function giveUpResumeCheckpoint(runId: string, sessionId: string): Promise<void> {
  if (getPendingResumeCheckpoint(sessionId) === runId) clearAgentContinueState(sessionId)
  await bridge.agentCheckpointDelete?.(runId)
}

/** With their session goes what its planner runs have found out. */
export async function deleteCheckpointsOf(sessionId: string): Promise<void> {
  const listed = await bridge.agentCheckpointList?.(Number.MAX_SAFE_INTEGER, sessionId).catch(() => null)
  await Promise.allSettled((listed?.items ?? []).map(({ runId }) => bridge.agentCheckpointDelete?.(runId)))
}

/**
 * Answers whether the session has one. A run that is still going on has a checkpoint too, which is none to offer.
 * Never fails.
 */
export async function tryDetectResumeCheckpoint(sessionId: string): Promise<boolean> {
  const listed = await bridge.agentCheckpointList?.(CHECKPOINTS_ASKED_FOR, sessionId).catch(() => null)
  const found = listed?.items.find((item) => item.status === 'running')
  if (!found || isSessionBusy(sessionId)) {
    clearPendingResumeCheckpoint(sessionId)
    return false
  }
  if (found.runId === getPendingResumeCheckpoint(sessionId)) return true
  setPendingResumeCheckpoint(found.runId, sessionId)
  showAgentToast(t('turn_can_resume'), t('turn_how_to_resume'), { variant: 'info', duration: OFFER_MS })
  return true
}
