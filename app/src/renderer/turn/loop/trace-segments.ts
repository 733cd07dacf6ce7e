// Joins the traces of the runs that make up one turn.
import { isIsolatedCardEntry, sealTraceRow, type TraceEntry } from '../../../foundation/messages/run-events.ts'

/** Several runs may count their sub-agents from 1, and the window knows a card by its id. */
export function withOwnCardId(earlier: readonly TraceEntry[], row: TraceEntry): TraceEntry {
  if (!isIsolatedCardEntry(row)) return row
  const isTaken = earlier.some((other) => isIsolatedCardEntry(other) && other.subagentId === row.subagentId)
  const card = isTaken ? { ...row, subagentId: `${row.subagentId}-${earlier.length}` } : row
  return card
}

/** Puts `base` before each trace that it is given, and counts the rounds on. A row that comes again stays the same record. */
export function createTraceJoiner(base: readonly TraceEntry[]) {
  const joined = new WeakMap<TraceEntry, TraceEntry>()
  function join(row: TraceEntry, at: number) {
    const round = base.length + at + 1
    const known = joined.get(row)
    const own = known?.round === round ? known : sealTraceRow({ ...withOwnCardId(base, row), round })
    joined.set(row, own)
    return own
  }
  return (segment: TraceEntry[]) => (base.length ? [...base, ...segment.map(join)] : segment)
}

/** An answer that broke off is asked for anew. Cut off sooner than before, the turn would have lost what was read already. */
export function keepBrokenAnswer(trace: TraceEntry[], answer: string): TraceEntry[] {
  const last = trace.at(-1)
  return last && answer ? [...trace.slice(0, -1), sealTraceRow({ ...last, visibleContent: answer })] : trace
}

/** The new answer stands in its place: a round that came to its end has such a text only beside tools. */
export const dropBrokenAnswers = (trace: readonly TraceEntry[]): TraceEntry[] =>
  trace.map((row) => (row.visibleContent && !row.tools.length ? { ...row, visibleContent: undefined } : row))
