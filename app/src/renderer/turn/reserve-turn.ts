// A turn's place among all turns of its session, of which this page drives only some.

import { createTraceRunId } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'
import type { SendTurnState } from './turn-state.ts'

/** Waits for the turns that came before. The answer names the run that may begin now; it is to be released in any case. */
export async function reserveTurn(sessionId: string): Promise<string> {
  const turnId = createTraceRunId()
  await bridge.agentBeginTurn?.({ sessionId, turnId, purpose: 'queued' })
  return turnId
}

/**
 * For work on the session's last turn. Null while a turn that another window, a phone or a channel has started is at work
 * there, and for a recovery also while one is paused; otherwise the answer is to be released.
 */
export async function takeIdleSession(sessionId: string, purpose?: 'recovery'): Promise<string | null> {
  const turnId = createTraceRunId()
  const hasBegun = await bridge.agentBeginTurn?.({ sessionId, turnId, purpose }).catch(() => false)
  return hasBegun === false ? null : turnId
}

/** Of turns that are not this page's. False when one is only paused. */
export const awaitOtherTurns = async (sessionId: string) =>
  (await bridge.agentBeginTurn?.({ sessionId, turnId: createTraceRunId(), purpose: 'awaiting' }).catch(() => false)) ===
  true

/** Harmless for a turn that has ended. */
export const releaseTurn = (turnId: string, isPaused = false) => void bridge.agentEndTurn?.({ turnId, isPaused })

/** For a paused turn that goes on. False when a newer message from elsewhere has ended it. */
export async function takeUpPausedTurn({ runSessionId: sessionId, agentRunId: turnId }: SendTurnState) {
  return (await bridge.agentBeginTurn?.({ sessionId, turnId, purpose: 'resume' })) !== false
}
