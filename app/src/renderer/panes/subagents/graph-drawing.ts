// The picture of a run: a diagonal bus along which time runs, with the sub-agents as branches on both sides. Every point
// is computed, nothing is rotated, so all text stays level.
import type { TraceGraphResult, TraceLane, TraceSpan } from '../../../agent/subagents/trace-graph.ts'
import { clipped } from '../../../foundation/base/clipped.ts'
import { cardTitle } from '../../trace/cards/card-state.ts'
import { t } from '../../ui/i18n.ts'
import { formatTraceSpanMs, type Point } from './graph-geometry.ts'

/**
 * Computes the SVG shapes of a trace graph and the view box that holds them, without adding
 * anything to the page. drawTraceGraph makes one board, which turns a time and a lane side into a
 * point, and hands it to the axis and then to the lanes. Shapes made through the board widen its
 * shared bounds as a side effect, so the view box has to be read after the last of them. Texts
 * count with a fixed estimate of their size.
 */
const TRACE_GRAPH_MAX_TICKS = 5
/**
 * The share of a distance across the 45° bus that goes to x and to y: a LANE_GAP of 34 moves a
 * point by about 24 in each.
 */
const C = Math.SQRT1_2
const LANE_GAP = 34
const PAD = 18
/** Left for the names beside the bus, so that the picture need not shrink until they can't be read. */
const NAMES_W = 240
const MIN_BUS_W = 160
const NAME_HEIGHT = 12
const SUBAGENT_HUES = [200, 268, 330, 155, 32, 96]
const MIN_LABEL_GAP = 56
const LABEL_CHARS = 14
/** Texts are not measured: the picture is laid out before it is in the page. */
const TEXT_REACH = { x: 60, y: 10 }

type Attributes = Record<string, string | number>

/** +1, -1, +2, -2 …; the main lane is 0. */
const laneSide = (k: number) => (k % 2 ? (k + 1) / 2 : -k / 2)

/** Across the bus: toward the lower left for a positive distance. */
const aside = ({ x, y }: Point, distance: number): Point => ({ x: x - C * distance, y: y + C * distance })

function svgElement(tag: string, attributes: Attributes = {}, ...children: (Element | string)[]) {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  element.append(...children)
  return element
}

/** Its shapes note how far the picture reaches. */
function createBoard({ start, end }: TraceGraphResult['range'], width: number) {
  // At least 1, because at() divides by it and a range may start and end at the same time.
  const span = Math.max(1, end - start)
  const names: Point[] = []
  // Inverted at first, so that the first covered point sets all four sides.
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity }

  function cover({ x, y }: Point, reach: Point = { x: 0, y: 0 }) {
    bounds.minX = Math.min(bounds.minX, x - reach.x)
    bounds.maxX = Math.max(bounds.maxX, x + reach.x)
    bounds.minY = Math.min(bounds.minY, y - reach.y)
    bounds.maxY = Math.max(bounds.maxY, y + reach.y)
  }

  return {
    start,
    span,
    /** Moves up a name that would lie on another. */
    placeName({ x, y }: Point): Point {
      // Only y gives way, in steps of 6. With a name at (100, 50), another for the same point
      // tries 50 and 44, and settles at 38, where the distance of 12 is no longer below
      // NAME_HEIGHT.
      const name = { x, y }
      while (
        names.some((other) => Math.abs(other.x - x) < 2 * TEXT_REACH.x && Math.abs(other.y - name.y) < NAME_HEIGHT)
      )
        name.y -= NAME_HEIGHT / 2
      // Noted only after the loop: a name that was already in the list would collide with itself
      // for ever.
      names.push(name)
      return name
    },
    // x and y grow alike, which makes the diagonal. At a width of 640 the bus spans 640 - 240 =
    // 400, so half the time lies at (200, 200), and on side 1 at about (176, 224).
    at(time: number, side = 0) {
      const along = ((time - start) / span) * Math.max(MIN_BUS_W, width - NAMES_W)
      return aside({ x: along, y: along }, side * LANE_GAP)
    },
    line(from: Point, to: Point, opacity: number) {
      cover(from)
      cover(to)
      return svgElement('line', { x1: from.x, y1: from.y, x2: to.x, y2: to.y, opacity })
    },
    dot(at: Point, r: number, attributes: Attributes) {
      cover(at, { x: r, y: r })
      return svgElement('circle', { cx: at.x, cy: at.y, r, ...attributes })
    },
    text(at: Point, text: string, attributes: Attributes) {
      cover(at, TEXT_REACH)
      return svgElement('text', { ...at, 'font-size': 9, 'text-anchor': 'middle', ...attributes }, text)
    },
    cover,
    viewBox({ minX, minY, maxX, maxY } = bounds) {
      return { x: minX - PAD, y: minY - PAD, width: maxX - minX + 2 * PAD, height: maxY - minY + 2 * PAD }
    },
  }
}

type Board = ReturnType<typeof createBoard>

function drawAxis(board: Board): Element[] {
  return Array.from({ length: TRACE_GRAPH_MAX_TICKS }, (_, tick) => {
    // Five ticks leave four equal steps: a span of 2000 ms is marked at 0, 500, 1000, 1500 and
    // 2000.
    const elapsed = (board.span * tick) / (TRACE_GRAPH_MAX_TICKS - 1)
    const at = board.at(board.start + elapsed)
    const label = board.text(aside(at, -8), tick ? `+${formatTraceSpanMs(elapsed)}` : '0', {
      opacity: 0.5,
      'text-anchor': 'start',
    })
    return svgElement('g', {}, board.line(aside(at, -4), aside(at, 4), 0.35), label)
  })
}

function describeSpan({ round, label, tools, failed, running, timed, start, end, text }: TraceSpan): string {
  const time = running ? t('trace_node_running') : timed ? formatTraceSpanMs(end - start) : t('trace_node_untimed')
  // Zero counts and empty texts drop out below, so a span without tools or failures shows neither
  // fact.
  const facts = [
    round ? t('trace_node_round', round) : label,
    tools && t('trace_node_tools', tools),
    failed && t('trace_node_failures', failed),
    time,
  ]
  return [facts.filter(Boolean).join(' · '), text].filter(Boolean).join('\n')
}

function drawNode(board: Board, span: TraceSpan, at: Point, isUntimed: boolean): Element {
  const look: Attributes = isUntimed ? { class: 'is-untimed', opacity: 0.35 } : { opacity: 0.95 }
  const reach = board.dot(at, 7, { class: 'trace-node-reach' })
  const node = svgElement(
    'g',
    { class: 'trace-node' },
    svgElement('title', {}, describeSpan(span)),
    reach,
    board.dot(at, span.running ? 2.6 : 2, look),
  )
  // The cross reaches 4 to each side of the dot and so stays within the radius of 7 that is
  // already covered; it needs no cover() of its own.
  if (span.failed)
    node.append(svgElement('path', { d: `M${at.x - 4} ${at.y - 4}l8 8m0 -8l-8 8`, 'stroke-width': 1.2, opacity: 0.95 }))
  return node
}

function drawNodes(board: Board, { card, spans }: TraceLane, side: number, degraded: boolean): Element[] {
  let labelledX = -Infinity
  return spans.flatMap((span) => {
    const at = board.at(span.timed ? (span.start + span.end) / 2 : span.start, side)
    // Faded only where other nodes do have times. In a degraded graph that would fade the whole
    // picture.
    const node = drawNode(board, span, at, !span.timed && !degraded)
    const numbered = span.round ? t('trace_node_round', span.round) : ''
    const label = card ? numbered : span.label || span.text || numbered
    // The gap is measured from the last labelled node, not from the last node: of ordinary ones at
    // x 0, 30 and 60, the first and third get a label. Failed and running nodes are labelled
    // however close they are, and they move the mark too.
    if (!label || !(span.failed || span.running || at.x - labelledX >= MIN_LABEL_GAP)) return node
    labelledX = at.x
    const look = { opacity: span.failed ? 0.85 : 0.55, 'text-anchor': side > 0 ? 'end' : 'start' }
    // Labels of a branch stand on its outer side. On the bus they go 24 away, beyond the tick
    // labels at 8.
    return [node, board.text(aside(at, side > 0 ? 9 : side ? -9 : -24), clipped(label, LABEL_CHARS), look)]
  })
}

function drawLane(board: Board, lane: TraceLane, k: number, degraded: boolean): Element {
  const { id, card, spans } = lane
  const side = laneSide(k)
  // A lane must have at least one span, and its first one must be the earliest, since the branch
  // leaves the bus there.
  const firstStart = spans[0]!.start
  const from = board.at(firstStart, side)
  // The main run waits for its branches, so the bus reaches as far as they do.
  const to = board.at(card ? Math.max(...spans.map(({ end }) => end)) : board.start + board.span, side)
  const group = svgElement(
    'g',
    { 'data-lane': id, 'data-lane-kind': card ? 'subagent' : 'main' },
    board.line(from, to, card ? 0.6 : 0.5),
  )
  if (card) {
    // The point of the bus at the same time, so the connecting line stands square to the bus.
    const via = board.at(firstStart)
    const name = board.placeName({ x: from.x - Math.sign(side) * 8, y: from.y - 6 })
    // Branches count from 1, so the first takes the first hue, and the seventh takes it again.
    group.style.setProperty('--lane', `hsl(${SUBAGENT_HUES[(k - 1) % SUBAGENT_HUES.length]} 52% 58%)`)
    group.append(board.line(via, from, 0.5), board.dot(via, 1.8, { opacity: 0.9 }))
    // Level with its start and away from the bus, where no lane runs.
    board.cover({ x: name.x - Math.sign(side) * TEXT_REACH.x, y: name.y }, TEXT_REACH)
    group.append(
      board.text(name, clipped(cardTitle(card), 2 * LABEL_CHARS), {
        'font-size': 10,
        opacity: 0.6,
        'text-anchor': side > 0 ? 'end' : 'start',
      }),
    )
  } else {
    const look = { 'font-size': 11, 'font-weight': 600, opacity: 0.9, 'text-anchor': 'end' }
    group.append(board.text({ x: from.x - 4, y: from.y - 10 }, t('trace_graph_main'), look))
  }
  // Added after the lines, because SVG paints later elements on top.
  group.append(...drawNodes(board, lane, side, degraded))
  if (lane.running) group.append(board.dot(to, 2.6, { opacity: 0.9 }))
  return group
}

export function drawTraceGraph({ range, lanes, degraded }: TraceGraphResult, width: number) {
  const board = createBoard(range, width)
  // Without a main lane in front, the branches still count from 1. At 0 the first would lie on the
  // bus, and its hue would be looked up at index -1.
  const firstBranch = lanes[0]?.card ? 1 : 0
  const shapes = [
    ...(degraded ? [] : drawAxis(board)),
    ...lanes.map((lane, at) => drawLane(board, lane, at + firstBranch, degraded)),
  ]
  return { shapes, viewBox: board.viewBox() }
}
