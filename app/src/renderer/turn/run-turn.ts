// A turn from its live run to its end: prepared and run when it is new, run on when it was paused.

import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { appendAgentContinueRow } from '../chat/bubbles/continue-row.ts'
import { focusChatInput, isFocusFree } from '../chat/focus-input.ts'
import { attachLiveRunBubble, finishSessionActiveRun } from '../chat/live-run.ts'
import { stopTtsPlayback } from '../chat/read-aloud/read-aloud.ts'
import { scheduleHistoryListRefresh } from '../chat/run-dispatch.ts'
import { modelSupportsMultimodal, resolveComposerModelForSend } from '../composer/model-pick/resolve-model.ts'
import { canFlushComposerQueueSession } from '../composer/queue/queue-flush.ts'
import { sessionIsPeerChat } from '../panes/bot/peer-state.ts'
import { autoCloseBrowserAfterAgentRun } from '../panes/browser/pane-opening.ts'
import { refreshContextProgress, resetActiveRunContextUiState } from '../panes/context/context-estimate.ts'
import { beginComposerUsageAttribution } from '../panes/context/session-usage.ts'
import { sessionGoalPanelView } from '../panes/goal/goal-pane.ts'
import type { SessionActiveRun } from '../sessions/chat-state.ts'
import {
  chatList,
  currentSessionId,
  isSessionBusy,
  isSessionSending,
  sessionActiveRuns,
} from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { loadChatFromGateway, refreshSessionAfterBackgroundTurn } from '../sessions/load-session.ts'
import { isSessionCacheDiverged } from '../sessions/message-cache.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { waitForAgentAbortable } from './abort.ts'
import { completeAgentRunAfterSuccess, nextGoalTurn } from './completion.ts'
import { getAgentContinueState } from './continue-state.ts'
import { emitAgentRunEvent } from './emit-run-event.ts'
import { keepBrokenAnswer } from './loop/trace-segments.ts'
import { pauseAgentForNetworkDisconnect, pauseAgentForToolLimit } from './pauses.ts'
import { followFanOut } from './planner/fan-out.ts'
import { tryDetectResumeCheckpoint } from './planner/resume-checkpoint.ts'
import type { PreparedTurn } from './prepare/prepare-turn.ts'
import { prepareTurn } from './prepare/prepare-turn.ts'
import { takeSessionRemoteLease } from './remote-lease.ts'
import { releaseTurn, reserveTurn, takeUpPausedTurn } from './reserve-turn.ts'
import type { RunOptions } from './segment.ts'
import { runAgentCompletion } from './segment.ts'
import { sendMessage } from './send-message.ts'
import { handleSendAgentError } from './turn-failure.ts'
import { type AgentContinueState, type AgentRunFrame, answersLetter, type SendTurnState } from './turn-state.ts'
import { completeUserTurnFooter, modelMeta, type SentUserTurn, updateTurnMeta } from './user-turn.ts'

/** What a live run starts from. */
interface RunStart {
  trace: TraceEntry[]
  streamContent: string
  workspacePath: string | null
}

/** Runs before its first wait, so that the stop button and the gate of a second send find the run. */
function installSendRunShell(turn: SendTurnState, start: RunStart, abortController: AbortController) {
  const { runSessionId: sessionId } = turn
  if (isSessionSending(sessionId)) sessionActiveRuns.get(sessionId)?.abortController?.abort()
  resetActiveRunContextUiState(sessionId)
  beginComposerUsageAttribution(sessionId)
  stopTtsPlayback()
  const live: SessionActiveRun = {
    ...start,
    runId: turn.agentRunId,
    placeholderEl: turn.placeholder,
    agentServiceRequestId: turn.agentServiceRequestId,
    abortController,
    undoTurnId: turn.turnMeta.undoTurnId ?? null,
    turnMeta: turn.turnMeta,
    ensureUserLocalMsgId: turn.ensureUserLocalMsgId,
  }
  sessionActiveRuns.set(sessionId, live)
  syncComposerForActiveSession()
  refreshContextProgress()
  return { live, signal: abortController.signal }
}

export async function runNewTurn(turn: SendTurnState, sent: SentUserTurn, stop: AbortController): Promise<void> {
  const { live, signal } = installSendRunShell(turn, { trace: [], streamContent: '', workspacePath: null }, stop)
  let prepared: PreparedTurn
  try {
    prepared = await prepareTurn(turn, sent, live, signal)
  } catch (error) {
    return handleSendAgentError(turn, error).finally(() => finalizeSendAgentRun(turn))
  }
  const { frame, ...firstSegment } = prepared
  const { resumeFromRunId } = turn
  const planner = resumeFromRunId ? { userText: frame.userText, resumeFromRunId } : undefined
  await runSegmentToItsEnd(turn, frame, { signal, ...firstSegment, planner })
}

/** The pause may be what led the user to another model, or to mend the address or key of this one. */
function withCurrentModel({ turn, frame, partialResult, ...paused }: AgentContinueState): AgentContinueState {
  const { hasImages } = frame
  const pick = resolveComposerModelForSend('', { hasImages, sessionId: turn.runSessionId })
  const { model, route, apiConfig, thinkingEffort } = pick
  if (!apiConfig.baseUrl || (hasImages && !modelSupportsMultimodal(model, route)))
    return { turn, frame, partialResult, ...paused }
  updateTurnMeta(turn, modelMeta(pick))
  return {
    ...paused,
    turn,
    frame: { ...frame, apiConfig, modelRoute: route, payload: { ...frame.payload, model, thinkingEffort } },
    partialResult: { ...partialResult, body: { ...partialResult.body, model, thinkingEffort } },
  }
}

export async function runPausedTurn(paused: AgentContinueState): Promise<void> {
  const { turn, frame, partialResult, workspacePath, reason } = withCurrentModel(paused)
  const { content } = partialResult
  const trace = reason === 'network' ? keepBrokenAnswer(partialResult.trace, content) : partialResult.trace
  const start = { trace, streamContent: content, workspacePath }
  const { live, signal } = installSendRunShell(turn, start, new AbortController())
  scheduleHistoryListRefresh()
  turn.placeholder.classList.add('loading')
  turn.placeholder.classList.remove('error')
  // After a switch the list was drawn anew, and the run gets another bubble. Its answer comes last.
  attachLiveRunBubble(turn.runSessionId, { force: !turn.placeholder.isConnected })
  turn.placeholder = live.placeholderEl ?? turn.placeholder
  completeUserTurnFooter(turn) // nothing can be taken back while it runs
  emitAgentRunEvent(turn.runSessionId, 'trace', { runId: turn.agentRunId, trace, streamContent: content })
  const ready = Promise.all([takeUpPausedTurn(turn), takeSessionRemoteLease(turn.runSessionId, workspacePath)])
  const [isOurs] = await waitForAgentAbortable(ready, signal).catch(() => [true]) // the segment ends a stopped turn
  if (!isOurs) return leaveOvertakenTurn(turn)
  await runSegmentToItsEnd(turn, frame, { signal, continueFrom: { ...partialResult, trace } })
}

/** Whoever sent the newer message has closed the turn in the ledger. */
async function leaveOvertakenTurn(turn: SendTurnState) {
  const { runSessionId: sessionId } = turn
  finalizeSendAgentRun(turn)
  turn.notifyAgentServiceDone({ status: 'stopped', trace: [] })
  showAgentToast(t('turn_cannot_continue'), t('turn_nothing_to_continue'), { variant: 'warn' })
  await refreshSessionAfterBackgroundTurn(sessionId)
}

async function runSegmentToItsEnd(turn: SendTurnState, frame: AgentRunFrame, options: RunOptions) {
  let goalGoesOn = false
  let planHasAnswered = false
  try {
    const { done, result } = await followFanOut(turn, frame, options, await runAgentCompletion(turn, frame, options))
    planHasAnswered = result.planRun !== undefined
    if (done) await completeAgentRunAfterSuccess(turn, result)
    else await pauseAgentForToolLimit(turn, frame, result)
    goalGoesOn = (done || answersLetter(turn)) && result.goal?.cont === true && !options.signal.aborted
  } catch (error) {
    if (!(await pauseAgentForNetworkDisconnect(turn, frame, error))) await handleSendAgentError(turn, error)
  } finally {
    finalizeSendAgentRun(turn)
  }
  if (goalGoesOn && nextGoalTurn(turn.runSessionId) === 'begins') setTimeout(startGoalTurn, 0, turn.runSessionId) // its bubble and the queue settle first
  if (frame.plannerHasRun && !planHasAnswered) await offerToResumePlan(turn)
}

/** To a planner run, a stop or a failure is a pause. */
async function offerToResumePlan({ runSessionId: sessionId }: SendTurnState) {
  await tryDetectResumeCheckpoint(sessionId)
  const bubble = [...chatList.querySelectorAll(':scope > .msg.assistant')].at(-1)
  if (bubble && sessionId === currentSessionId) appendAgentContinueRow(bubble)
}

function finalizeSendAgentRun({ runSessionId: sessionId, agentRunId }: SendTurnState) {
  releaseTurn(agentRunId, getAgentContinueState(sessionId)?.turn.agentRunId === agentRunId)
  autoCloseBrowserAfterAgentRun(sessionId)
  finishSessionActiveRun(sessionId, agentRunId)
  scheduleHistoryListRefresh()
  syncComposerForActiveSession()
  if (sessionId !== currentSessionId) return
  if (isFocusFree()) focusChatInput()
  // Messages reached the ledger while the view could only use its cached copy.
  if (isSessionCacheDiverged(sessionId)) void loadChatFromGateway(null, sessionId, { forceRefresh: true })
}

/** A session that was left waits, and so does a goal that was paused or cleared since its last turn was judged. */
export async function startGoalTurn(sessionId: string) {
  if (sessionIsPeerChat(sessionId)) return // what another machine has begun goes on at its next letter, not by itself
  const turnId = await reserveTurn(sessionId)
  try {
    if (canFlushComposerQueueSession(sessionId)) return // the user's next message goes first, and its turn judges the goal
    const goal = await sessionGoalPanelView(sessionId)
    if (goal?.status !== 'active' || goal.outcome || sessionId !== currentSessionId || isSessionBusy(sessionId)) return
    await sendMessage('', { sessionId, turnId, goalTurn: { recallQuery: goal.objective } })
  } catch (error) {
    console.warn('goal turn failed', error)
  } finally {
    releaseTurn(turnId)
  }
}
