// How a turn ends that has an answer. The verdicts on it are the main process's; here they are only shown.

import { stripReadinessNotes } from '../../agent/tool-calls/tool-guardrails.ts'
import { TURN_EMPTY_REPLY_TEXT } from '../../agent/turn/turn-delivery.ts'
import { pinDeliverableMediaInAnswer } from '../chat/answer/deliverable-media.ts'
import { finishSessionActiveRun, settleAssistantBubbleAfterLoop } from '../chat/live-run.ts'
import { clearComposerQueuePause, getComposerQueue } from '../composer/queue/send-queue.ts'
import { bridge } from '../core/bridge.ts'
import { rowUnderReview } from '../panes/changes/plan/pending-row.ts'
import { hasChangesToReview } from '../panes/changes/plan/review.ts'
import { openWorktreeReviewAfterPlan } from '../panes/changes/plan/review-actions.ts'
import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { currentSessionId } from '../sessions/chat-state.ts'
import { holdComposerQueueFlush, releaseComposerQueueFlush } from '../sessions/composer-sync.ts'
import { settleSessionHandoff } from '../sessions/handoff.ts'
import { normalizeAssistantReplyForStorage } from '../trace/stored-reply.ts'
import { tracePrefs } from '../trace/trace-prefs.ts'
import { t } from '../ui/i18n.ts'
import { replyPreviewText, showTrayBalloon } from '../ui/toast.ts'
import { emitAgentRunEvent } from './emit-run-event.ts'
import { buildAssistantMessage, saveEndedRun, showAssistantMessage, withAccount } from './records/ended-turn.ts'
import { storeViewMessage } from './records/run-records.ts'
import { buildAgentStateSnapshot, compactPlainText } from './records/state-snapshot.ts'
import { closeTraceCheckpoints } from './records/trace-checkpoint.ts'
import { liveRunOf } from './turn-failure.ts'
import { answersLetter, type SegmentResult, type SendTurnState } from './turn-state.ts'
import { completeUserTurnFooter, finalizeUndoForUserTurn } from './user-turn.ts'

const END_TITLES = {
  completed: { inView: 'turn_done', inBackground: 'turn_done_in_background' },
  blocked: { inView: 'turn_blocked', inBackground: 'turn_blocked_in_background' },
  /** What it has changed is not in the workspace yet. */
  unreviewed: { inView: 'turn_awaits_review', inBackground: 'turn_awaits_review' },
  /** Its goal asks for another turn, which begins only in view. */
  unreached: { inView: 'turn_goal_unreached', inBackground: 'turn_goal_left' },
  /** Whoever waits for a task of his own must not take this for its end. */
  letter: { inView: 'turn_letter_answered', inBackground: 'turn_letter_answered' },
  givenUp: { inView: 'turn_goal_given_up', inBackground: 'turn_goal_given_up' },
} as const

/** Whether it begins by itself once this one has ended. */
export function nextGoalTurn(sessionId: string) {
  if (sessionId !== currentSessionId) return 'waits'
  // What a plan has done is not in the workspace yet: the goal's checks would fail there, and its work be done again.
  return rowUnderReview() ? 'awaits-review' : 'begins'
}

export async function completeAgentRunAfterSuccess(turn: SendTurnState, result: SegmentResult): Promise<void> {
  const { runSessionId: sessionId, agentRunId: runId } = turn
  const { readiness, planRun } = result
  const readinessReason = readiness?.ok === false ? readiness.reason : null
  // Any other failed check only adds its note.
  const completionGatePassed = readinessReason !== 'reviewer_validation_failed'
  const status = completionGatePassed && !result.overflowStopped ? 'completed' : 'blocked'
  const text = normalizeAssistantReplyForStorage(result.content, result.trace)
  const content = applyReadinessNote(result.overflowStopped ? withAccount(text, result.trace) : text, readiness)

  holdComposerQueueFlush(sessionId)
  try {
    const { content: reply, trace } = await pinDeliverableMediaInAnswer({ sessionId, content, trace: result.trace })
    if (liveRunOf(turn) && sessionId === currentSessionId)
      settleAssistantBubbleAfterLoop(sessionId, turn.placeholder, { content: reply, trace })
    closeTraceCheckpoints(turn)
    // In a large repository the look at its files takes long. Whoever ends the program meanwhile has read the answer.
    const undoIsClosed = finalizeUndoForUserTurn(turn)
    const awaitsReview =
      completionGatePassed && planRun !== undefined && (await hasChangesToReview({ runId: planRun.runId, sessionId }))

    // The run lasts until its answer is stored: no next message gets in front of it, and no visit takes it for cut off.
    const userMessageId = await turn.ensureUserLocalMsgId()
    const record = {
      sessionId,
      runId,
      status: awaitsReview ? 'pending_apply' : status,
      reply,
      trace,
      planRun,
      userMessageId,
    } as const
    const message = buildAssistantMessage(record, turn.turnMeta)
    const messageId = await storeViewMessage(sessionId, message)
    // Without its message the run stays "running", which lets the next visit recover its thinking.
    if (messageId !== null) {
      await saveEndedRun(record, messageId)
      // Left behind it only offers once more what is done.
      if (planRun && !result.hitRoundLimit) await bridge.agentCheckpointDelete?.(planRun.runId).catch(() => {})
    }
    await undoIsClosed

    emitAgentRunEvent(sessionId, 'done', {
      runId,
      trace,
      streamContent: reply,
      summary: compactPlainText(reply),
      requestId: turn.agentServiceRequestId || null,
      meta: { completionGatePassed, completionStatus: status, agentStatus: 'final', readinessReason },
    })
    settleSessionHandoff(sessionId)
    finishSessionActiveRun(sessionId, runId)
    const isOnScreen = showAssistantMessage(record, message)
    // The list is not drawn anew: the bubble is complete, and its folds and a selection in it stay as they are.
    completeUserTurnFooter(turn)
    refreshContextProgress()
    const isDone = status === 'completed' && !awaitsReview
    const goal = isDone ? result.goal : null // of one that is reached there is nothing to be told
    const isLetter = answersLetter(turn) // which is answered, whatever becomes of the user's goal
    if (messageId !== null) {
      const own = goal ? (goal.cont ? 'unreached' : 'givenUp') : isDone || status === 'blocked' ? status : 'unreviewed'
      const end = isLetter && isDone && own !== 'givenUp' ? 'letter' : own
      const isQueueLeft = end === 'completed' && !isOnScreen && getComposerQueue(sessionId).length > 0
      const title = t(isQueueLeft ? 'turn_queue_left' : END_TITLES[end][isOnScreen ? 'inView' : 'inBackground'])
      void showTrayBalloon(title, replyPreviewText(reply), status === 'blocked' ? 'warn' : 'success')
    }
    if (planRun && completionGatePassed)
      await openWorktreeReviewAfterPlan(planRun.runId, sessionId, turn.turnMeta.undoTurnId ?? null)
    const { summary } = buildAgentStateSnapshot(record)
    const next = goal?.cont ? nextGoalTurn(sessionId) : 'waits'
    const unreached = { status: next === 'awaits-review' ? 'pending_apply' : 'awaiting_user' } as const
    const ofGoal = goal && !isLetter && { ...unreached, goesOn: next === 'begins' }
    turn.notifyAgentServiceDone({ status: record.status, ...ofGoal, runId, summary, trace })
  } finally {
    // What the user has stopped goes on after his next word here, where he sees the queue. A phone does not show it, and
    // another machine's word is not his.
    if (!turn.agentServiceRequestId && !answersLetter(turn)) clearComposerQueuePause(sessionId)
    releaseComposerQueueFlush(sessionId)
  }
}

/** Earlier notes go first: the model may repeat one from the history. */
export function applyReadinessNote(reply: string, readiness: SegmentResult['readiness']): string {
  if (!readiness || readiness.ok || !readiness.note || !tracePrefs.showReadiness) return reply
  const body = stripReadinessNotes(reply).trim() || TURN_EMPTY_REPLY_TEXT
  return `${body}\n\n---\n\n> \u26a0\ufe0f **完成验收**：${readiness.note}`
}
