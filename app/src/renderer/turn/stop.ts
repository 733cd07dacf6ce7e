// The stop button. It only aborts: every wait of the turn then fails, and the turn ends itself as stopped.

import { currentSessionId, sessionActiveRuns, startingSends } from '../sessions/chat-state.ts'
import { showAgentToast } from '../ui/toast.ts'
import { cancelActiveAgentBackendsForSession } from './abort.ts'
import { finishAgentPrepPhase } from './prepare/checklist.ts'

export function stopAgentRun(sessionId = currentSessionId): void {
  const live = sessionActiveRuns.get(sessionId)
  cancelActiveAgentBackendsForSession(sessionId)
  startingSends.get(sessionId)?.abort()
  live?.abortController?.abort()
  if (live?.stopRequested) return
  if (live) live.stopRequested = true
  finishAgentPrepPhase(sessionId)
  showAgentToast('正在停止', '已发送停止信号', { variant: 'info' })
}
