// How a turn ends that was stopped or has failed.

import { withFailureBefore, withNoteAfter } from '../../agent/turn/turn-delivery.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { finalizeAssistantBubble } from '../chat/live-run.ts'
import { pauseComposerQueueAfterUserStop } from '../composer/queue/queue-flush.ts'
import { pauseComposerQueue } from '../composer/queue/send-queue.ts'
import type { SessionActiveRun } from '../sessions/chat-state.ts'
import { currentSessionId, sessionActiveRuns } from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { t } from '../ui/i18n.ts'
import { replyPreviewText, showTrayBalloon } from '../ui/toast.ts'
import { formatAgentApiError } from './loop/model-errors.ts'
import { isUserAbortError } from './loop/user-abort.ts'
import { finishAgentPrepPhase, hasRealThinking } from './prepare/checklist.ts'
import { normalizeStoppedTrace, persistEndedTurn } from './records/ended-turn.ts'
import { closeTraceCheckpoints } from './records/trace-checkpoint.ts'
import type { SegmentFailure, SendTurnState } from './turn-state.ts'
import { completeUserTurnFooter, finalizeUndoForUserTurn } from './user-turn.ts'

export const STOPPED_REPLY = '已停止生成。'
export const FAILED_REPLY_START = '调用失败：'

/** Undefined once a newer run of the session has taken its place: a late end must leave that one alone. */
export function liveRunOf({
  runSessionId,
  agentRunId,
}: Pick<SendTurnState, 'runSessionId' | 'agentRunId'>): SessionActiveRun | undefined {
  const live = sessionActiveRuns.get(runSessionId)
  return live?.runId === agentRunId ? live : undefined
}

/** Whoever does something else meanwhile waits for the notice that the task is done. */
export function tellWhoIsAway(sessionId: string, body: string): void {
  if (sessionId !== currentSessionId || !document.hasFocus()) void showTrayBalloon(t('turn_blocked'), body, 'warn')
}

export async function handleSendAgentError(turn: SendTurnState, error: unknown): Promise<void> {
  const { runSessionId: sessionId, agentRunId: ownerRunId } = turn
  const live = liveRunOf(turn)
  const stopped = isUserAbortError(error)
  // Then the answer is complete, and only its check has ended.
  const answer = live?.loopReturned ? live.streamContent : ''
  const text = live?.streamContent ?? ''
  const content =
    answer ||
    (stopped
      ? withNoteAfter(text, STOPPED_REPLY)
      : withFailureBefore(text, FAILED_REPLY_START + formatAgentApiError(error)))
  const trace = resolveEndedDisplayTrace(error, live)
  if (live) finishAgentPrepPhase(sessionId)
  if (live && stopped) pauseComposerQueueAfterUserStop(sessionId)
  // What is queued may build on this, and would mostly fail too, one message after the other.
  else if (live && !answer) pauseComposerQueue(sessionId, 'soft_fail')
  closeTraceCheckpoints(turn)

  // The reply takes its place in the view and the ledger at once: the next message may follow at any moment.
  finalizeAssistantBubble(sessionId, turn.placeholder, {
    content,
    trace,
    stopped,
    error: !stopped && !answer,
    ownerRunId,
  })
  if (!stopped && !answer) tellWhoIsAway(sessionId, replyPreviewText(formatAgentApiError(error)))
  const stored = persistEndedTurn(turn, answer ? 'completed' : stopped ? 'stopped' : 'failed', content, trace)
  if (stopped) syncComposerForActiveSession()
  await Promise.all([stored, finalizeUndoForUserTurn(turn)])
  completeUserTurnFooter(turn)
  turn.notifyAgentServiceDone(
    stopped
      ? { status: 'stopped', summary: answer || STOPPED_REPLY, trace }
      : { status: 'failed', error: messageOf(error), trace },
  )
}

/** The thinking that was streamed last; never the checklist. */
function resolveEndedDisplayTrace(error: unknown, live: SessionActiveRun | undefined): TraceEntry[] {
  const failure: SegmentFailure = fieldsOf(error)
  return normalizeStoppedTrace([failure.trace, live?.lastDisplayedTrace, live?.trace].find(hasRealThinking) ?? [])
}
