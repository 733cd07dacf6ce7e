// Joins the traces of the runs that make up one turn.
import { isIsolatedCardEntry, type TraceEntry } from '../../../foundation/messages/run-events.ts'

/** Every run counts its sub-agents from 1, and the window knows a card by its id. */
export function withOwnCardId(earlier: readonly TraceEntry[], row: TraceEntry): TraceEntry {
  if (!isIsolatedCardEntry(row)) return row
  const isTaken = earlier.some((other) => isIsolatedCardEntry(other) && other.subagentId === row.subagentId)
  const card = isTaken ? { ...row, subagentId: `${row.subagentId}-${earlier.length}` } : row
  return card
}

export function mergeTraceSegments(base: readonly TraceEntry[], segment: TraceEntry[]): TraceEntry[] {
  if (!base.length) return segment
  return [...base, ...segment.map((row, at) => ({ ...withOwnCardId(base, row), round: base.length + at + 1 }))]
}
