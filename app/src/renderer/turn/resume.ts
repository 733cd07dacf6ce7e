// Going on with a paused turn.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { askingPeerIn } from '../../services/peer/letters.ts'
import { currentSessionId, isSessionBusy, messages } from '../sessions/chat-state.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { clearAgentContinueState, getAgentContinueState, hasAgentContinueCheckpoint } from './continue-state.ts'
import { getPendingResumeCheckpoint } from './planner/resume-checkpoint.ts'
import { runPausedTurn } from './run-turn.ts'
import { sendMessage } from './send-message.ts'

/** Shown and stored like a typed message; it is the checkpoint that makes the turn a resume. */
const RESUME_TURN_LABEL = '继续上次任务'

/** False when there is nothing to go on with, or it is being taken back. */
export function requestResumeInterruptedTurn(sessionId = currentSessionId): boolean {
  if (sessionId !== currentSessionId || isSessionBusy(sessionId) || !hasAgentContinueCheckpoint(sessionId)) return false
  if (getAgentContinueState(sessionId)) void resumeAgentToolLoop()
  else void resumeFromCheckpoint(sessionId)
  return true
}

/** Of the paused turn. */
function askingPeer() {
  const questions = messages.flatMap(({ role, content }) => (role === 'user' ? unpackMessageMeta(content).content : []))
  return askingPeerIn(questions.filter((text) => text !== RESUME_TURN_LABEL))
}

async function resumeFromCheckpoint(sessionId: string) {
  const resumeFromRunId = getPendingResumeCheckpoint(sessionId)
  try {
    // It is this machine's agent that goes on, also where the user's words go to a peer.
    const own = { peerId: '', peer: resumeFromRunId ? undefined : askingPeer() }
    await sendMessage(RESUME_TURN_LABEL, { sessionId, attachments: [], resumeFromRunId, ...own })
  } catch (error) {
    showAgentToast(t('turn_cannot_continue'), messageOf(error), { variant: 'warn' })
  }
}

export async function resumeAgentToolLoop(): Promise<void> {
  const paused = getAgentContinueState()
  if (!paused) return showAgentToast(t('turn_cannot_continue'), t('turn_nothing_to_continue'), { variant: 'warn' })
  const { runSessionId } = paused.turn
  if (isSessionBusy(runSessionId)) return
  clearAgentContinueState(runSessionId) // a second click finds nothing
  await runPausedTurn(paused)
}
