// A turn's place among all turns of its session, of which this page drives only some.

import { createTraceRunId } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'

/** Waits for the turns that came before. The answer names the run that may begin now; it is to be released in any case. */
export async function reserveTurn(sessionId: string): Promise<string> {
  const turnId = createTraceRunId()
  await bridge.agentBeginTurn?.({ sessionId, turnId, waits: true })
  return turnId
}

/** Harmless for a turn that has ended. */
export const releaseTurn = (turnId: string) => void bridge.agentEndTurn?.({ turnId })
