// Runs one segment of a turn and hands its progress to the live run.

import type { PlannerRunRequest } from '../../agent/planner/planner-turn.ts'
import { countTraceTools, FAN_OUT_TOOL_NAME } from '../../agent/turn/turn-delivery.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { updateSessionRunProgress } from '../chat/run-dispatch.ts'
import { resolveContextTierId } from '../models/runtime-settings.ts'
import { noteComposerSessionUsage } from '../panes/context/session-usage.ts'
import { trackArtifactsFromTrace } from '../panes/files/store/trace-artifacts.ts'
import { sessionActiveRuns, setSessionLastTrace } from '../sessions/chat-state.ts'
import { throwIfAgentAborted, waitForAgentAbortable } from './abort.ts'
import { withPicturesGone } from './continue-state.ts'
import { requireAgentRuntime } from './loop/agent-runtime.ts'
import { runLoopSegment } from './loop/core-loop-client.ts'
import { createTraceJoiner } from './loop/trace-segments.ts'
import { runPlannerPipelineViaMain } from './planner/planner-client.ts'
import { reprojectContinueFromBody } from './prepare/completion-messages.ts'
import {
  type AgentRunFrame,
  answersLetter,
  type LoopPartialResult,
  type SegmentOptions,
  type SegmentOutcome,
  type SegmentProgress,
  type SegmentResult,
  type SendTurnState,
} from './turn-state.ts'

export interface RunOptions extends Pick<SegmentOptions, 'signal' | 'taskTier' | 'contextAudit'> {
  /** The paused segment that this one goes on from, with a whole budget of its own. */
  continueFrom?: LoopPartialResult
  /** Sends the segment to the planner: after `fan_out`, or to go on from a checkpoint. */
  planner?: Pick<PlannerRunRequest, 'userText' | 'resumeFromRunId' | 'plannerRoutePhase' | 'plannerRouteReason'>
  /** The rows of the turn before the planner took over. */
  baseTrace?: TraceEntry[]
}

export async function runAgentCompletion(
  turn: SendTurnState,
  frame: AgentRunFrame,
  { continueFrom, planner, baseTrace = [], ...given }: RunOptions,
): Promise<SegmentOutcome> {
  const { runSessionId: sessionId, agentRunId: runId } = turn
  const { signal } = given
  requireAgentRuntime()
  throwIfAgentAborted(signal)
  const workspacePath = sessionActiveRuns.get(sessionId)?.workspacePath ?? undefined
  const { undoTurnId } = turn.turnMeta

  function onProgress(trace: TraceEntry[], streamContent: string) {
    const live = sessionActiveRuns.get(sessionId)
    if (!live || live.finished || live.runId !== runId || signal.aborted) return
    setSessionLastTrace(sessionId, trace)
    updateSessionRunProgress(sessionId, trace, streamContent, { runId })
    trackArtifactsFromTrace(trace, { sessionId })
  }

  const options: SegmentOptions = {
    ...given,
    sessionId,
    runId,
    onProgress,
    apiConfig: frame.apiConfig,
    modelRoute: frame.modelRoute,
    hasImages: frame.hasImages,
    runWorkspaceRoot: workspacePath,
    undoTurnId,
  }
  if (continueFrom) {
    const body = { ...continueFrom.body, messages: withPicturesGone(continueFrom.body.messages) }
    options.body = await waitForAgentAbortable(reprojectContinueFromBody(sessionId, frame, body), signal)
    options.trace = continueFrom.trace
    options.tokenUsage = continueFrom.tokenUsage
  }
  const running = planner
    ? runPlannerSegment(frame, planner, baseTrace, options)
    : runLoopSegment(frame.payload, frame.agentTools, options)
  const result = await waitForAgentAbortable(running, signal)
  trackArtifactsFromTrace(result.trace, { sessionId })
  // A goal that goes on gets a new turn, with a fresh prompt and budget, in place of a pause. What is left of a plan only
  // its checkpoint knows: a new turn would do it all again. And no turn of the user's goal finishes what a letter asked for.
  const goalGoesOn = result.goal?.cont === true && !result.planRun && !answersLetter(turn)
  return { done: !result.hitRoundLimit || goalGoesOn, result }
}

async function runPlannerSegment(
  frame: AgentRunFrame,
  planner: NonNullable<RunOptions['planner']>,
  baseTrace: TraceEntry[],
  options: SegmentOptions,
): Promise<SegmentResult> {
  const { sessionId, apiConfig, modelRoute, undoTurnId, runWorkspaceRoot: workspacePath } = options
  const { sysContent, chatHistoryBlock, hasImages, agentTools: tools, payload } = frame
  const place = { apiConfig, modelRoute, undoTurnId, workspacePath }
  const request = { ...planner, sysContent, chatHistoryBlock, hasImages, tools, ...place }
  const mergeTraceSegments = createTraceJoiner(baseTrace)
  const onProgress: SegmentProgress = (trace, text) => options.onProgress(mergeTraceSegments(trace), text)
  frame.plannerHasRun = true
  const reply = await runPlannerPipelineViaMain(
    { ...request, model: payload.model, contextTierId: resolveContextTierId({ sessionId }) },
    { ...options, onProgress },
  )
  const trace = mergeTraceSegments(reply.trace)
  if ('plannerFallback' in reply) {
    frame.agentTools = tools.filter((tool) => tool.function.name !== FAN_OUT_TOOL_NAME)
    const body = await waitForAgentAbortable(reprojectContinueFromBody(sessionId, frame, payload), options.signal)
    return runLoopSegment(body, frame.agentTools, { ...options, trace })
  }
  noteComposerSessionUsage(sessionId, reply.tokenUsage)
  return { ...reply, trace, body: payload, toolCallsUsed: countTraceTools(trace), planRun: reply }
}
