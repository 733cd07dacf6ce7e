// What is known of a turn when it has ended: whether it is really done, and whether the session's goal asks for another.
// Facts are advice: nothing here fails a turn.

import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { isGoalContinueUserContent } from '../../foundation/messages/message-text.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { findCurrentTaskIndex, unwrapCurrentTaskPlainText } from '../context/system-prompt-pack.ts'
import { judgeAfterTurn } from '../goals/session-goal.ts'
import { mergeReviewerIntoReadiness, runTurnReviewer } from '../review/turn-reviewer.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import type { ChatTurnReply, ChatTurnRequest } from './chat-turn.ts'
import { evaluateTurnReadiness } from './turn-readiness.ts'

export interface TurnFactsOptions {
  gateway: GatewayCaller
  userData: string
  payload: ChatTurnRequest
  workspacePath: string
  turnStartedAt: number
  signal: AbortSignal
}

export function isAutoGoalTurnPayload({ startParams }: ChatTurnRequest): boolean {
  const last = startParams?.messages?.at(-1)
  return last?.role === 'user' && isGoalContinueUserContent(last.content)
}

/** What the user asked for, without our own notices and without the context that rides on it. */
function lastUserTextOf(messages: readonly ChatMessage[] = []): string {
  return unwrapCurrentTaskPlainText(messages[findCurrentTaskIndex(messages)]?.content)
}

export const runUserText = ({ startParams }: ChatTurnRequest) => lastUserTextOf(startParams?.messages)

/** A planner's result has its plan. */
type JudgedResult = Pick<LoopResult, 'trace'> & { plan?: { planSummary?: string } | null }

export async function attachTurnFacts<Result extends JudgedResult>(result: Result, options: TurnFactsOptions) {
  const { gateway, userData, payload, workspacePath, turnStartedAt, signal } = options
  const { sessionId } = payload
  const { trace = [], plan } = result
  const evidenceVerdict = await evaluateTurnReadiness({
    gateway,
    trace,
    sessionId,
    workspacePath,
    userDataPath: userData,
    startedAt: turnStartedAt,
  })
  const { diagnostics, browser } = evidenceVerdict.evidence
  const review = await runTurnReviewer({
    settings: loadModelSettings(userData),
    facts: { userTask: runUserText(payload), trace, diagnostics, browser, planSummary: plan?.planSummary },
    signal,
    log: console.warn,
  })
  const reply: Result & Pick<ChatTurnReply, 'readiness' | 'goal'> = {
    ...result,
    readiness: mergeReviewerIntoReadiness(evidenceVerdict, review),
  }
  if (sessionId) reply.goal = await judgeAfterTurn(gateway, sessionId, getAgentLimits(userData)).catch(() => null)
  return reply
}
