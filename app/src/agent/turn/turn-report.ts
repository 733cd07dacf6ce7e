// Tells the window of a turn that no page drives: that it has begun, how it goes on, and how it has ended.

import {
  type AgentRunEvent,
  type AgentRunEventInput,
  type AgentRunEventType,
  createAgentRunEvent,
} from '../../foundation/messages/run-events.ts'
import { createPlanRunTrace } from '../plans/plan-run-trace.ts'
import { createProgressFlush } from '../run/progress-flush.ts'
import { stoppedToolRow } from '../tool-results/tool-row.ts'

export interface TurnReportOptions {
  runId: string
  /** Asked at each event. */
  getSessionId(): string
  meta?: object
  phaseLabel: string
  minIntervalMs: number
  onEvent(event: AgentRunEvent): void
}

export type TurnReport = ReturnType<typeof createTurnReport>

export function createTurnReport({ runId, getSessionId, meta, phaseLabel, minIntervalMs, onEvent }: TurnReportOptions) {
  function send(type: AgentRunEventType, fields?: AgentRunEventInput) {
    onEvent(createAgentRunEvent(type, { runId, sessionId: getSessionId() || null, meta, ...fields }))
  }
  const progress = createProgressFlush<void>({
    minIntervalMs,
    flush: () => send('trace', { trace: live.snapshot(), streamContent: live.getStreamContent() }),
  })
  const live = createPlanRunTrace({ phaseLabel, onUpdate: () => progress.push() })

  return {
    onPhase: live.handlePhase,
    begin: () => send('run_start'),
    /** For a turn that ends here without an answer. */
    traceSoFar: () =>
      live
        .snapshot()
        .filter(({ placeholder, tools }) => !placeholder || tools.length > 0)
        .map((row) => ({ ...row, tools: row.tools.map(stoppedToolRow) })),
    textSoFar: live.getStreamContent,
    /** Once the answer is stored, for the window then reads the session anew. */
    end(type: 'done' | 'error' | 'stopped', fields?: AgentRunEventInput) {
      progress.flushNow()
      send(type, fields)
    },
  }
}
