// The two ends of a segment after which the user can go on: its budget is used up, or the connection is lost.

import { isReasoningFallbackText, normalizeDeliverableText, withNoteAfter } from '../../agent/turn/turn-delivery.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { LLM_RECONNECT_EXHAUSTED } from '../../foundation/llm/llm-reconnect-retry.ts'
import { cloneTrace } from '../../foundation/messages/run-events.ts'
import { finalizeAssistantBubble } from '../chat/live-run.ts'
import { bridge } from '../core/bridge.ts'
import { canMutateViewMessages } from '../sessions/chat-state.ts'
import { t } from '../ui/i18n.ts'
import { replyPreviewText, showAgentToast } from '../ui/toast.ts'
import {
  BUDGET_PAUSE_END,
  clearAgentContinueState,
  getAgentContinueState,
  getAgentMaxRounds,
  getAgentToolCallLimit,
  setAgentContinueState,
} from './continue-state.ts'
import { setPendingResumeCheckpoint } from './planner/resume-checkpoint.ts'
import { hasRealThinking } from './prepare/checklist.ts'
import { normalizeStoppedTrace, persistEndedTurn, persistNetworkPausedTurn, withAccount } from './records/ended-turn.ts'
import { closeTraceCheckpoints } from './records/trace-checkpoint.ts'
import { releaseTurn } from './reserve-turn.ts'
import { liveRunOf, STOPPED_REPLY, tellWhoIsAway } from './turn-failure.ts'
import type {
  AgentContinueState,
  AgentRunFrame,
  LoopPartialResult,
  SegmentFailure,
  SegmentResult,
  SendTurnState,
} from './turn-state.ts'
import { completeUserTurnFooter, finalizeUndoForUserTurn, updateTurnMeta } from './user-turn.ts'

const GATEWAY_DISCONNECT_RE = /Gateway\s*(?:未就绪|已断开)|WebSocket\s*已关闭|连接已关闭/

/** Stored as stopped: a turn left running would be taken for one that a crash cut off. */
export async function pauseAgentForToolLimit(
  turn: SendTurnState,
  frame: AgentRunFrame,
  result: SegmentResult,
): Promise<void> {
  const { runSessionId: sessionId, agentRunId: runId } = turn
  const { trace, toolCallsUsed } = result
  const maxToolCalls = getAgentToolCallLimit(sessionId)
  const maxRounds = getAgentMaxRounds(sessionId)
  const limits = `工具 ${Math.min(toolCallsUsed, maxToolCalls)}/${maxToolCalls}，最多 ${maxRounds} 轮`
  const note = `本段预算用完（${limits}）${BUDGET_PAUSE_END}`
  const content = normalizeDeliverableText(result.content)

  // Stored before the row is offered: the run that goes on has the same id, and this one's end must not remove it.
  closeTraceCheckpoints(turn)
  const answer = isReasoningFallbackText(content) ? '' : content // never stored, and the note would go with it
  const told = withAccount(answer, trace)
  await persistEndedTurn(turn, 'stopped', told ? `${told}\n\n——（${note}）` : `（${note}）`, trace)
  const limitInfo = { toolCallsUsed, maxToolCalls, maxRounds }
  if (result.planRun) await offerToResume(turn, result.planRun.runId, { ...result, content })
  else offerToContinue({ turn, frame, partialResult: { ...result, content }, reason: 'tool_limit', limitInfo })
  tellWhoIsAway(sessionId, replyPreviewText(note))
  turn.notifyAgentServiceDone({ status: 'awaiting_user', runId, summary: note, trace })
  turn.agentServiceRequestId = '' // the task has ended: what goes on is the user's own, and is stopped as such
}

/** False when the error is no loss of connection, or came before the turn had anything to keep. */
export async function pauseAgentForNetworkDisconnect(
  turn: SendTurnState,
  frame: AgentRunFrame,
  error: unknown,
): Promise<boolean> {
  const failure: SegmentFailure = fieldsOf(error)
  const isGatewayLost = GATEWAY_DISCONNECT_RE.test(messageOf(error))
  const partialResult = failure.partialResult ?? (isGatewayLost ? partialResultOfLiveRun(turn, frame) : null)
  if (!partialResult) return false

  const isExhausted = fieldsOf(error).code === LLM_RECONNECT_EXHAUSTED
  const title = isGatewayLost ? 'turn_gateway_lost' : isExhausted ? 'turn_reconnects_used_up' : 'turn_model_lost'
  closeTraceCheckpoints(turn) // a late one would be without the text
  await persistNetworkPausedTurn(turn, partialResult)
  showAgentToast(t(title), t('turn_how_to_continue'), { variant: 'warn' })
  tellWhoIsAway(turn.runSessionId, t(title))
  offerToContinue({ turn, frame, partialResult, reason: 'network' })
  // A phone that only watches would take the turn for running, and send nothing.
  if (turn.agentServiceRequestId) tellPausedTask(turn, partialResult)
  else turn.notifyAgentServiceDone({ status: 'stopped', summary: t(title), trace: partialResult.trace })
  return true
}

/** A task waits with its turn. Whoever gave it may be far from this window, and the next one must not wait behind it. */
function tellPausedTask({ agentServiceRequestId, runSessionId, agentRunId }: SendTurnState, result: LoopPartialResult) {
  releaseTurn(agentRunId, true)
  bridge.agentServiceTaskProgress?.({
    requestId: agentServiceRequestId,
    sessionId: runSessionId,
    trace: cloneTrace(result.trace),
    streamContent: result.content,
    isPaused: true,
  })
}

/**
 * A new message ends the session's paused turn. One that lost its connection has no reply yet: it is stored as stopped,
 * so that what it did stays on record and the next turn knows of it.
 */
export async function giveUpPausedTurn(sessionId: string): Promise<void> {
  const paused = getAgentContinueState(sessionId)
  clearAgentContinueState(sessionId)
  if (!paused) return
  const { turn, partialResult, reason } = paused
  const trace = normalizeStoppedTrace(partialResult.trace)
  const isOurs = (await bridge.agentEndTurn?.({ turnId: turn.agentRunId, forGood: true })) !== false
  if (isOurs && reason === 'network' && canMutateViewMessages(sessionId))
    await persistEndedTurn(turn, 'stopped', withNoteAfter(partialResult.content, STOPPED_REPLY), trace)
  await finalizeUndoForUserTurn(turn)
  completeUserTurnFooter(turn)
  turn.notifyAgentServiceDone({ status: 'stopped', summary: STOPPED_REPLY, trace })
}

function partialResultOfLiveRun(turn: SendTurnState, frame: AgentRunFrame): LoopPartialResult | null {
  const live = liveRunOf(turn)
  if (!live || !(hasRealThinking(live.trace) || live.streamContent)) return null
  const trace = hasRealThinking(live.trace) ? live.trace : []
  return { runId: turn.agentRunId, content: live.streamContent, trace, body: frame.payload, tokenUsage: null }
}

/** The bubble keeps only what the model produced: it is the one in which the turn goes on. */
function offerToContinue(paused: Omit<AgentContinueState, 'workspacePath'>) {
  const { turn, partialResult } = paused
  const live = liveRunOf(turn)
  if (live) setAgentContinueState({ ...paused, workspacePath: live.workspacePath })
  showPausedBubble(turn, partialResult)
}

/** A planner run goes on in a turn of its own, so this one is closed. */
async function offerToResume(turn: SendTurnState, planRunId: string, partialResult: LoopPartialResult) {
  setPendingResumeCheckpoint(planRunId, turn.runSessionId)
  showPausedBubble(turn, partialResult)
  await finalizeUndoForUserTurn(turn)
}

function showPausedBubble(turn: SendTurnState, partialResult: LoopPartialResult) {
  updateTurnMeta(turn)
  finalizeAssistantBubble(turn.runSessionId, turn.placeholder, {
    content: partialResult.content,
    trace: partialResult.trace,
    hitRoundLimit: true,
    ownerRunId: turn.agentRunId,
  })
  completeUserTurnFooter(turn)
}
