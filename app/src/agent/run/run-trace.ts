// The trace of a run: the core's rounds, with each tool call as the host saw it. The core knows a large result only in part.

import type { CoreTraceRow } from '../../foundation/core-client/core-protocol.ts'
import type { TraceEntry, TraceTool } from '../../foundation/messages/run-events.ts'
import { finishedToolRow, pendingToolRow } from '../tool-results/tool-row.ts'
import type { LoopPhaseListener } from './loop-runner.ts'

export function createRunTrace() {
  const calls = new Map<string, TraceTool>()

  const follow: LoopPhaseListener = (phase, data) => {
    if (phase === 'delegate_start') for (const call of data.delegates) calls.set(call.id, pendingToolRow(call))
    if (phase === 'delegate_result') calls.set(data.id, finishedToolRow(calls.get(data.id)!, data))
  }

  const rowsOf = (rounds: readonly CoreTraceRow[] = []): TraceEntry[] =>
    rounds.map((round) => ({
      ...round,
      // A call that the core has refused never came to the host.
      tools: round.tools.map(
        (tool) => calls.get(tool.id) ?? finishedToolRow(pendingToolRow({ ...tool, arguments: tool.args }), tool),
      ),
    }))

  return { follow, rowsOf }
}
