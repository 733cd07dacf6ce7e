// A run's trace as lanes on one time axis: the main run, and one for each sub-agent. No duration is ever made up.
import { fieldsOf, oneLine } from '../../foundation/base/unknown-value.ts'
import {
  type CardRound,
  type IsolatedCard,
  isIsolatedCardEntry,
  type TraceEntry,
} from '../../foundation/messages/run-events.ts'

const MAIN_LANE_ID = 'main'
const TEXT_CHARS = 160

export interface TraceSpan {
  entryIndex: number
  round: number
  /** The phase of a row of the main run; may be empty. */
  label: string
  text: string
  /** Milliseconds; in a degraded graph, places in the sequence. */
  start: number
  end: number
  /** Its start was recorded. */
  timed: boolean
  running: boolean
  tools: number
  failed: number
}

export interface TraceLane {
  id: string
  /** Null for the main lane. */
  card: IsolatedCard | null
  running: boolean
  spans: TraceSpan[]
}

export interface TraceGraphResult {
  /** No row has a time: the spans stand in their sequence. */
  degraded: boolean
  range: { start: number; end: number }
  /** The main lane first, then by their start. */
  lanes: TraceLane[]
  totals: { lanes: number; spans: number; tools: number; failed: number; wallMs: number }
}

export interface TraceGraphOptions {
  /** Where a round without an end has come to. */
  now: number
  /** In a run that is over, such a round was cut off. */
  running: boolean
}

function buildSpan(row: CardRound, entryIndex: number, label: string, { now, running }: TraceGraphOptions): TraceSpan {
  const { round, tools, startedAt: start = 0, endedAt = 0 } = row
  const text = oneLine((row.thought || row.fullThought).slice(0, 4 * TEXT_CHARS))
  const isOpen = running && start > 0 && !endedAt
  return {
    ...{ entryIndex, round, label, start, timed: start > 0, running: isOpen, tools: tools.length },
    text: text.length > TEXT_CHARS ? `${text.slice(0, TEXT_CHARS)}…` : text,
    end: Math.max(start, isOpen ? now : endedAt),
    failed: tools.filter(({ failed, error, result }) => failed || error || fieldsOf(result).ok === false).length,
  }
}

function buildLanes(trace: readonly TraceEntry[], options: TraceGraphOptions): TraceLane[] {
  const lanes = new Map<string, TraceLane>([
    [MAIN_LANE_ID, { id: MAIN_LANE_ID, card: null, running: false, spans: [] }],
  ])
  for (const [at, row] of trace.entries()) {
    const card = isIsolatedCardEntry(row) ? row : null
    const id = card?.subagentId ?? MAIN_LANE_ID
    const lane = lanes.get(id) ?? { id, card, running: false, spans: [] }
    // A sub-agent that has failed in mid-round leaves that round open, while the run goes on.
    const own = { ...options, running: options.running && !card?.runDone }
    const rounds = card?.rounds.length ? card.rounds : [row]
    lane.spans.push(...rounds.map((round) => buildSpan(round, at, card ? '' : (row.phase ?? '').trim(), own)))
    lane.running ||= lane.spans.slice(-rounds.length).some(({ running }) => running)
    lanes.set(id, lane)
  }
  return [...lanes.values()].filter(({ spans }) => spans.length)
}

const startOf = ({ spans }: TraceLane) => {
  const starts = spans.filter(({ timed }) => timed).map(({ start }) => start)
  return starts.length ? Math.min(...starts) : 0
}

/** A span without a time stands, with no length, where the one before it has ended. */
function placeUntimedSpans(lane: TraceLane, firstInstant: number) {
  let cursor = startOf(lane) || firstInstant
  for (const span of lane.spans)
    if (span.timed) cursor = Math.max(cursor, span.end)
    else span.start = span.end = cursor
  lane.spans.sort((a, b) => a.start - b.start || a.entryIndex - b.entryIndex)
}

function compareLanes(a: TraceLane, b: TraceLane): number {
  if (!a.card || !b.card) return a.card ? 1 : -1
  return startOf(a) - startOf(b) || (a.card.phase ?? '').localeCompare(b.card.phase ?? '')
}

export function buildTraceGraph(trace: readonly TraceEntry[], options: TraceGraphOptions): TraceGraphResult {
  const lanes = buildLanes(trace, options).sort(compareLanes)
  const spans = lanes.flatMap((lane) => lane.spans)
  const timed = spans.filter((span) => span.timed)
  const degraded = !timed.length
  const range = degraded
    ? { start: 0, end: Math.max(1, ...lanes.map((lane) => lane.spans.length)) }
    : { start: Math.min(...timed.map(({ start }) => start)), end: Math.max(...timed.map(({ end }) => end)) }
  for (const lane of lanes)
    if (degraded) lane.spans = lane.spans.map((span, at) => ({ ...span, start: at, end: at + 1 }))
    else placeUntimedSpans(lane, range.start)

  const sumOf = (count: 'tools' | 'failed') => spans.reduce((sum, span) => sum + span[count], 0)
  const wallMs = degraded ? 0 : range.end - range.start
  return {
    degraded,
    range,
    lanes,
    totals: { lanes: lanes.length, spans: spans.length, tools: sumOf('tools'), failed: sumOf('failed'), wallMs },
  }
}
