// The trace of a finished segment: the rows of its run, with what only the window's live rows know.

import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'

/**
 * Every run counts its rounds from 1; behind a prefix they are counted on, as those of the live trace are. A call that
 * was seen live keeps its row, so that nobody reads or draws it twice.
 */
export function finishedSegmentTrace(
  runTrace: readonly TraceEntry[],
  prefix: readonly TraceEntry[],
  liveTrace: readonly TraceEntry[],
): TraceEntry[] {
  const liveRows = new Map(liveTrace.slice(prefix.length).map((row) => [row.round, row]))
  const rows = runTrace.map((row) => {
    const round = prefix.length + row.round
    const { visibleContent, startedAt, endedAt, checkpointId, tools = [] } = liveRows.get(round) ?? {}
    const seen = new Map(tools.filter(({ pending }) => !pending).map((tool) => [tool.id, tool]))
    return {
      ...row,
      round,
      visibleContent: trimmed(row.visibleContent || visibleContent) || undefined,
      startedAt,
      endedAt,
      checkpointId,
      tools: row.tools.map((tool) => seen.get(tool.id) ?? tool),
    }
  })
  return [...prefix, ...rows]
}
