// Going on with a paused turn.

import { currentSessionId, isSessionSending } from '../sessions/chat-state.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { clearAgentContinueState, getAgentContinueState } from './continue-state.ts'
import { runPausedTurn } from './run-turn.ts'

/** False when there is nothing to go on with. */
export function requestResumeInterruptedTurn(sessionId = currentSessionId): boolean {
  if (sessionId !== currentSessionId || !getAgentContinueState(sessionId)) return false
  void resumeAgentToolLoop()
  return true
}

export async function resumeAgentToolLoop(): Promise<void> {
  const paused = getAgentContinueState()
  if (!paused) return showAgentToast(t('turn_cannot_continue'), t('turn_nothing_to_continue'), { variant: 'warn' })
  const { runSessionId } = paused.turn
  if (isSessionSending(runSessionId)) return
  clearAgentContinueState(runSessionId) // a second click finds nothing
  await runPausedTurn(paused)
}
