// Brings the composer in line with the viewed session, and decides when a send queue may go on by itself.

import { updateLastTurnFloat } from '../chat/scroll/overlays.ts'
import { flushComposerQueue } from '../composer/queue/queue-flush.ts'
import { updateComposerQueueUi } from '../composer/queue/queue-strip.ts'
import { getComposerQueue, isComposerQueuePaused } from '../composer/queue/send-queue.ts'
import { setComposerSendingState } from '../composer/sending-state.ts'
import { renderPeerSessionRow } from '../panes/bot/peer-chat.ts'
import { hasPausedRun } from '../turn/continue-state.ts'
import { currentSessionId, isSessionBusy } from './chat-state.ts'
import { isSessionSwitchInFlight } from './switch-session.ts'

/** A run counts as finished before its completion has ended; the hold keeps the next message out of that gap. */
const sessionQueueFlushHold = new Set<string>()

export function holdComposerQueueFlush(sessionId: string) {
  sessionQueueFlushHold.add(sessionId)
}

export function releaseComposerQueueFlush(sessionId: string) {
  sessionQueueFlushHold.delete(sessionId)
}

const isComposerQueueFlushHeld = (sessionId: string) => sessionQueueFlushHold.has(sessionId)

/** A run that is paused at a limit is not pushed aside by the next queued message. */
export function shouldAutoFlushComposerQueue(sessionId = currentSessionId): boolean {
  return (
    !isComposerQueueFlushHeld(sessionId) &&
    !isComposerQueuePaused(sessionId) &&
    !isSessionBusy(sessionId) &&
    (!hasPausedRun(sessionId) || getComposerQueue(sessionId).some(({ endsPause }) => endsPause))
  )
}

export function syncComposerForActiveSession() {
  setComposerSendingState(isSessionBusy(currentSessionId))
  updateComposerQueueUi()
  updateLastTurnFloat()
  renderPeerSessionRow()
  if (!isSessionSwitchInFlight() && shouldAutoFlushComposerQueue()) void flushComposerQueue(currentSessionId)
}
