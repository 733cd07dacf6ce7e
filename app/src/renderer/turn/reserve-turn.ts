// A turn's place among all turns of its session, of which this page drives only some.

import { createTraceRunId } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'
import { getAgentContinueState } from './continue-state.ts'

/** Waits for the turns that came before. The answer names the run that may begin now; it is to be released in any case. */
export async function reserveTurn(sessionId: string): Promise<string> {
  const turnId = createTraceRunId()
  await bridge.agentBeginTurn?.({ sessionId, turnId, waits: true })
  return turnId
}

/**
 * For work on the session's last turn. Null while a turn that another window, a phone or a channel has started is at work
 * there; otherwise the answer is to be released.
 */
export async function takeIdleSession(sessionId: string): Promise<string | null> {
  const turnId = createTraceRunId()
  // The task of a paused turn still has the session.
  const taskId = getAgentContinueState(sessionId)?.turn.agentServiceRequestId
  const hasBegun = await bridge.agentBeginTurn?.({ sessionId, turnId, taskId }).catch(() => false)
  return hasBegun === false ? null : turnId
}

/** Harmless for a turn that has ended. */
export const releaseTurn = (turnId: string) => void bridge.agentEndTurn?.({ turnId })
