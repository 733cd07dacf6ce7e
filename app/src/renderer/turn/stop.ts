// The stop button. It only aborts: every wait of the turn then fails, and the turn ends itself as stopped.

import { pauseSessionGoal } from '../panes/goal/goal-pane.ts'
import { currentSessionId, sessionActiveRuns, startingSends, withdrawingSessions } from '../sessions/chat-state.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { cancelActiveAgentBackendsForSession } from './abort.ts'
import { finishAgentPrepPhase } from './prepare/checklist.ts'

export function stopAgentRun(sessionId = currentSessionId): void {
  // Half of a turn taken back would be neither one thing nor the other.
  if (withdrawingSessions.has(sessionId)) {
    showAgentToast(t('withdraw_restoring'), t('withdraw_restoring_body'), { variant: 'info' })
    return
  }
  const live = sessionActiveRuns.get(sessionId)
  cancelActiveAgentBackendsForSession(sessionId)
  startingSends.get(sessionId)?.abort()
  live?.abortController?.abort()
  if (live?.stopRequested) return
  if (live) live.stopRequested = true
  if (live || startingSends.has(sessionId)) void pauseSessionGoal(sessionId)
  finishAgentPrepPhase(sessionId)
  showAgentToast(t('turn_stopping'), t('turn_stop_sent'), { variant: 'info' })
}
