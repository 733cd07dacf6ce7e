// The trace of a segment while it runs, and its delivery to whoever shows it.
// Rows are sealed and replaced, never changed: a finished round is not copied, compared or drawn a second time.

import { createProgressFlush } from '../../../agent/run/progress-flush.ts'
import { withToolOutcome } from '../../../agent/tool-results/tool-row.ts'
import {
  type IsolatedCard,
  sealTraceRow,
  type TraceEntry,
  type TraceTool,
} from '../../../foundation/messages/run-events.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { type BootStep, cloneBootSteps, createBootSteps } from '../../trace/rounds/boot-steps.ts'
import { TRACE_DESKTOP_THOUGHT_CHARS } from '../../ui/display-constants.ts'
import type { SegmentProgress } from '../turn-state.ts'
import { withOwnCardId } from './trace-segments.ts'

export type LiveTrace = ReturnType<typeof createLiveTrace>

/** Stays the same while only texts grow. Nothing but the live row and the round before it changes its structure. */
function traceStructureSig(trace: readonly TraceEntry[]): string {
  const tail = trace
    .slice(-2)
    .map(({ tools, visibleContent }) => [tools.map(({ pending }) => pending), !visibleContent])
  return `${trace.length}:${tail.join('|')}`
}

/** Thins out a segment's progress: text follows the frames of the display, structure comes at most once an interval. */
export function createRendererProgressFlush<T>(flush: (payload: T) => void, signature: (payload: T) => string) {
  return createProgressFlush<T>({
    flush,
    signature,
    minIntervalMs: getAgentLimits().agentProgressFlushMs,
    requestFrame: (run) => requestAnimationFrame(run),
    cancelFrame: (frame) => cancelAnimationFrame(Number(frame)),
  })
}

export function createLiveTrace(prefix: readonly TraceEntry[], onProgress: SegmentProgress) {
  let rows = [...prefix]
  /** Where the live row stands: behind the prefix and the rounds that have called their tools. */
  let liveIndex = rows.length
  let content = ''
  let roundStartedAt = 0
  let bootSteps: BootStep[] | null = createBootSteps()

  /** By sub-agent, in the order in which they first reported. */
  const cards = new Map<string, TraceEntry>()

  const progress = createRendererProgressFlush<void>(
    () => onProgress(mergeIsolatedSubagentTrace(), content),
    () => traceStructureSig(rows),
  )

  /** The cards stand behind the last round that has sent out a sub-agent. */
  function mergeIsolatedSubagentTrace(): TraceEntry[] {
    if (!cards.size) return [...rows]
    const dispatchAt = rows.findLastIndex(({ tools }) => tools.some(({ name }) => name === 'subagent'))
    return rows.toSpliced(dispatchAt + 1 || rows.length, 0, ...cards.values())
  }

  function showCard(card: IsolatedCard) {
    cards.set(card.subagentId, sealTraceRow(withOwnCardId(prefix, card)))
    progress.push()
  }

  function put(index: number, row: TraceEntry) {
    rows[index] = sealTraceRow(row)
    progress.push()
  }

  function patchRow(index: number, fields: Partial<TraceEntry>) {
    const row = rows[index]
    if (row) put(index, { ...row, ...fields })
  }

  const patchLive = (fields: Partial<TraceEntry>) => patchRow(liveIndex, fields)

  function pushLive(fullThought: string, fields?: Partial<TraceEntry>) {
    put(liveIndex, {
      round: liveIndex + 1,
      thought: fullThought.slice(0, TRACE_DESKTOP_THOUGHT_CHARS),
      fullThought,
      tools: [],
      ...(roundStartedAt > 0 && { startedAt: roundStartedAt }),
      ...(bootSteps && { bootSteps: cloneBootSteps(bootSteps) }),
      ...fields,
    })
  }

  /** The only way in which a text of the program enters a row. */
  const pushPlaceholder = (text: string) => pushLive(text, { placeholder: true })

  function beginRound(waitLabel: string) {
    roundStartedAt = Date.now()
    pushPlaceholder(waitLabel)
  }

  function endModelOutput() {
    roundStartedAt = 0
    patchLive({ endedAt: rows[liveIndex]?.endedAt ?? Date.now() })
  }

  /** Makes the live row a tool round and answers its place. */
  function freezeLiveWithTools(tools: TraceTool[]): number {
    endModelOutput()
    patchLive({ tools })
    liveIndex++
    pushPlaceholder('…')
    return liveIndex - 1
  }

  function finishTool(event: Parameters<typeof withToolOutcome>[1]) {
    patchRow(liveIndex - 1, { tools: withToolOutcome(rows[liveIndex - 1]?.tools ?? [], event) })
  }

  function setLiveNote(liveNote: string) {
    if (liveNote !== (rows[liveIndex]?.liveNote ?? '')) patchLive({ liveNote })
  }

  function patchBootSteps(move: (steps: BootStep[]) => void) {
    if (!bootSteps) return
    move(bootSteps)
    patchLive({ bootSteps: cloneBootSteps(bootSteps) })
    progress.flushNow()
  }

  /** The strip never comes back in the same run. */
  function finishBootDisplay() {
    if (!bootSteps) return
    bootSteps = null
    const live = rows[liveIndex]
    if (!live) return
    const { bootSteps: _shown, ...row } = live
    put(liveIndex, row)
  }

  function setContent(text: string) {
    content = text
    progress.push()
  }

  /** For what follows the last round: nothing is live any more. */
  function replaceRows(trace: readonly TraceEntry[]) {
    rows = [...trace]
    liveIndex = rows.length
    progress.push()
  }

  return {
    get trace() {
      return mergeIsolatedSubagentTrace()
    },
    /** The turn's own, without the cards of its sub-agents. */
    get rows() {
      return [...rows]
    },
    get content() {
      return content
    },
    pushLive,
    pushPlaceholder,
    patchLive,
    patchRow,
    beginRound,
    endModelOutput,
    freezeLiveWithTools,
    finishTool,
    setLiveNote,
    patchBootSteps,
    finishBootDisplay,
    setContent,
    showCard,
    replaceRows,
    deliverNow: progress.flushNow,
  }
}
