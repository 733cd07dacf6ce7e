// How a turn ends that has an answer. The verdicts on it are the main process's; here they are only shown.

import { stripReadinessNotes } from '../../agent/tool-calls/tool-guardrails.ts'
import { isShortAnswer, TURN_EMPTY_REPLY_TEXT } from '../../agent/turn/turn-delivery.ts'
import { pinDeliverableMediaInAnswer } from '../chat/answer/deliverable-media.ts'
import { finishSessionActiveRun, settleAssistantBubbleAfterLoop } from '../chat/live-run.ts'
import { clearComposerQueuePause } from '../composer/queue/send-queue.ts'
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

/** Whether it begins by itself once this one has ended. */
export function nextGoalTurn(sessionId: string) {
  if (sessionId !== currentSessionId) return 'waits'
  // What a plan has done is not in the workspace yet: the goal's checks would fail there, and its work be done again.
  return rowUnderReview() ? 'awaits-review' : 'begins'
}

/** The run lasts until its answer is stored: no next message gets in front of it, and no visit takes it for cut off. */
async function storeAnswer(
  turn: SendTurnState,
  result: SegmentResult,
  verdict: { isVetoed: boolean; isWhole: boolean },
) {
  const { runSessionId: sessionId, agentRunId: runId } = turn
  const { planRun, readiness, overflowStopped } = result
  const text = normalizeAssistantReplyForStorage(result.content, result.trace)
  const content = applyReadinessNote(overflowStopped ? withAccount(text, result.trace) : text, readiness)
  const { content: reply, trace } = await pinDeliverableMediaInAnswer({ sessionId, content, trace: result.trace })
  if (liveRunOf(turn) && sessionId === currentSessionId)
    settleAssistantBubbleAfterLoop(sessionId, turn.placeholder, { content: reply, trace })
  closeTraceCheckpoints(turn)
  // In a large repository the look at its files takes long. Whoever ends the program meanwhile has read the answer.
  const undoIsClosed = finalizeUndoForUserTurn(turn)
  const awaitsReview = planRun && !verdict.isVetoed && (await hasChangesToReview({ runId: planRun.runId, sessionId }))
  const status = awaitsReview ? 'pending_apply' : verdict.isWhole ? 'completed' : 'blocked'

  const userMessageId = await turn.ensureUserLocalMsgId()
  const record = { sessionId, runId, status, reply, trace, planRun, userMessageId } as const
  const message = buildAssistantMessage(record, turn.turnMeta)
  const messageId = await storeViewMessage(sessionId, message)
  // Without its message the run stays "running", which lets the next visit recover its thinking.
  if (messageId !== null) {
    await saveEndedRun(record, messageId)
    // Left behind it only offers once more what is done.
    if (planRun && !result.hitRoundLimit) await bridge.agentCheckpointDelete?.(planRun.runId).catch(() => {})
  }
  await undoIsClosed
  return { record, message, isStored: messageId !== null }
}

export async function completeAgentRunAfterSuccess(turn: SendTurnState, result: SegmentResult): Promise<void> {
  const { runSessionId: sessionId, agentRunId: runId } = turn
  const { readiness, planRun } = result
  const readinessReason = readiness?.ok === false ? readiness.reason : null
  const isVetoed = readinessReason === 'reviewer_validation_failed' // any other failed check only adds its note
  const isWhole = !isVetoed && !result.overflowStopped
  const isOfPeer = answersLetter(turn)

  holdComposerQueueFlush(sessionId)
  try {
    const { record, message, isStored } = await storeAnswer(turn, result, { isVetoed, isWhole })
    const { status, reply, trace } = record
    emitAgentRunEvent(sessionId, 'done', {
      runId,
      trace,
      streamContent: reply,
      summary: compactPlainText(reply),
      requestId: turn.agentServiceRequestId || null,
      meta: {
        completionGatePassed: !isVetoed,
        completionStatus: isWhole ? 'completed' : 'blocked',
        agentStatus: 'final',
        readinessReason,
      },
    })
    settleSessionHandoff(sessionId)
    finishSessionActiveRun(sessionId, runId)
    const isOnScreen = showAssistantMessage(record, message)
    // The list is not drawn anew: the bubble is complete, and its folds and a selection in it stay as they are.
    completeUserTurnFooter(turn)
    refreshContextProgress()
    // One that is reached is none any more, and a peer's letter is answered whatever becomes of the user's goal.
    const unreachedGoal = status === 'completed' && !isOfPeer ? result.goal : null
    const isShort = isShortAnswer(result)
    if (isStored) tellOfEnd(reply, { isDone: isWhole && !isShort && !unreachedGoal, isOnScreen })
    if (planRun && !isVetoed)
      await openWorktreeReviewAfterPlan(planRun.runId, sessionId, turn.turnMeta.undoTurnId ?? null)
    const { summary } = buildAgentStateSnapshot(record)
    const ofGoal = unreachedGoal && reportOfGoal(unreachedGoal, sessionId)
    const told = isShort && status === 'completed' ? 'blocked' : status
    turn.notifyAgentServiceDone({ status: told, ...ofGoal, runId, summary, trace })
  } finally {
    // What the user has stopped goes on after his next word here, where he sees the queue. A phone does not show it, and
    // another machine's word is not his.
    if (!turn.agentServiceRequestId && !isOfPeer) clearComposerQueuePause(sessionId)
    releaseComposerQueueFlush(sessionId)
  }
}

function tellOfEnd(reply: string, { isDone, isOnScreen }: { isDone: boolean; isOnScreen: boolean }) {
  const title = isOnScreen
    ? t(isDone ? 'turn_done' : 'turn_blocked')
    : t(isDone ? 'turn_done_in_background' : 'turn_blocked_in_background')
  void showTrayBalloon(title, replyPreviewText(reply), isDone ? 'success' : 'warn')
}

/** For who has sent the task: a phone is not told of an end while the next round begins by itself. */
function reportOfGoal({ cont }: NonNullable<SegmentResult['goal']>, sessionId: string) {
  const next = cont ? nextGoalTurn(sessionId) : 'waits'
  return { status: next === 'awaits-review' ? 'pending_apply' : 'awaiting_user', goesOn: next === 'begins' } as const
}

/** Earlier notes go first: the model may repeat one from the history. */
export function applyReadinessNote(reply: string, readiness: SegmentResult['readiness']): string {
  if (!readiness || readiness.ok || !readiness.note || !tracePrefs.showReadiness) return reply
  const body = stripReadinessNotes(reply).trim() || TURN_EMPTY_REPLY_TEXT
  return `${body}\n\n---\n\n> \u26a0\ufe0f **完成验收**：${readiness.note}`
}
