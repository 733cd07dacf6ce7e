// Runs one segment of a turn and hands its progress to the live run.

import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { updateSessionRunProgress } from '../chat/run-dispatch.ts'
import { trackArtifactsFromTrace } from '../panes/files/store/trace-artifacts.ts'
import { sessionActiveRuns, setSessionLastTrace } from '../sessions/chat-state.ts'
import { throwIfAgentAborted, waitForAgentAbortable } from './abort.ts'
import { requireAgentRuntime } from './loop/agent-runtime.ts'
import { chatCompletionWithToolsViaRust } from './loop/core-loop-client.ts'
import { reprojectContinueFromBody } from './prepare/completion-messages.ts'
import type { AgentRunFrame, LoopPartialResult, SegmentOptions, SegmentOutcome, SendTurnState } from './turn-state.ts'

export interface RunOptions extends Pick<SegmentOptions, 'signal' | 'taskTier' | 'contextAudit'> {
  /** The paused segment that this one goes on from, with a whole budget of its own. */
  continueFrom?: LoopPartialResult
}

export async function runAgentCompletion(
  turn: SendTurnState,
  fc: AgentRunFrame,
  { continueFrom, ...given }: RunOptions,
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
    apiConfig: fc.apiConfig,
    modelRoute: fc.modelRoute,
    hasImages: fc.hasImages,
    runWorkspaceRoot: workspacePath,
    undoTurnId,
  }
  if (continueFrom) {
    options.body = await waitForAgentAbortable(reprojectContinueFromBody(sessionId, fc, continueFrom.body), signal)
    options.trace = continueFrom.trace
    options.tokenUsage = continueFrom.tokenUsage
  }
  const result = await waitForAgentAbortable(chatCompletionWithToolsViaRust(fc.payload, fc.agentTools, options), signal)
  trackArtifactsFromTrace(result.trace, { sessionId })
  // A goal that goes on gets a new turn, with a fresh prompt and budget, in place of a pause.
  return { done: !result.hitRoundLimit || result.goal?.cont === true, result }
}
