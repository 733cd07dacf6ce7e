// Shows the graph of a run and lets the user zoom and pan it. A redraw changes neither, and ends no drag.
import { buildTraceGraph, type TraceGraphResult } from '../../../agent/subagents/trace-graph.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { drawTraceGraph } from './graph-drawing.ts'
import { formatTraceSpanMs, type Point, type TraceGraphView, UNZOOMED, zoomTraceView } from './graph-geometry.ts'
import type { SubagentPanelSnapshot } from './run-snapshots.ts'

/**
 * Draws the trace of the shown run into the SVG of the page and moves it by wheel, keys and
 * dragging. The handlers all end in setView, which stores the view under the key of the run and
 * writes it as the transform of the first child of the SVG. A redraw swaps only the children of
 * that group and then applies the stored view again, so the SVG keeps its listeners and its
 * pointer capture.
 */
const MIN_DRAW_W = 320
/**
 * Used as an exponent, so equal turns back and forth cancel out: a deltaY of 100 scales by about
 * 0.86, and -100 by about 1.16.
 */
const WHEEL_ZOOM = -0.0015
const DRAG_THRESHOLD_PX = 3
const KEY_ZOOMS: Partial<Record<string, number>> = { '+': 1.25, '=': 1.25, '-': 0.8 }
const KEY_PANS: Partial<Record<string, Point>> = {
  ArrowLeft: { x: 20, y: 0 },
  ArrowRight: { x: -20, y: 0 },
  ArrowUp: { x: 0, y: 20 },
  ArrowDown: { x: 0, y: -20 },
}

/**
 * Weak, so that a view goes once nothing else holds the key of its run.
 */
const traceGraphViews = new WeakMap<object, TraceGraphView>()
let shownRun: object = {}

const picture = () => $('trace-graph-mount').querySelector('svg')!
const currentView = () => traceGraphViews.get(shownRun) ?? UNZOOMED

function setView(view: TraceGraphView) {
  traceGraphViews.set(shownRun, view)
  picture().firstElementChild!.setAttribute('transform', `translate(${view.x} ${view.y}) scale(${view.scale})`)
}

/**
 * A drag passes the view it began with, so its moves are not added up on top of each other.
 */
function panBy({ x, y }: Point, from = currentView()) {
  setView({ scale: from.scale, x: from.x + x, y: from.y + y })
}

/**
 * Gives units of the view box, before the transform of the inner group, which are the units of a
 * view's x and y.
 */
const clientToUser = ({ clientX, clientY }: MouseEvent) =>
  new DOMPoint(clientX, clientY).matrixTransform(picture().getScreenCTM()?.inverse())

function describeTotals({ degraded, totals: { lanes, spans, tools, failed, wallMs } }: TraceGraphResult): string {
  const time = degraded ? t('trace_graph_untimed') : t('trace_graph_wall', formatTraceSpanMs(wallMs))
  return [t('trace_graph_totals', lanes, spans, tools), failed && t('trace_graph_failures', failed), time]
    .filter(Boolean)
    .join(' · ')
}

export function renderTraceGraph({ runKey, trace, running }: SubagentPanelSnapshot) {
  const graph = buildTraceGraph(trace, { now: Date.now(), running })
  $('trace-graph-empty').hidden = graph.lanes.length > 0
  $('trace-graph-mount').hidden = !graph.lanes.length
  if (!graph.lanes.length) return
  setTextIfChanged($('trace-graph-summary'), describeTotals(graph))
  // Measured after the mount is shown, as a hidden element has no width.
  const { shapes, viewBox } = drawTraceGraph(graph, Math.max(MIN_DRAW_W, picture().clientWidth))
  picture().setAttribute('viewBox', `${viewBox.x} ${viewBox.y} ${viewBox.width} ${viewBox.height}`)
  picture().firstElementChild!.replaceChildren(...shapes)
  // Must come before currentView(), which looks up the view under this key.
  shownRun = runKey
  setView(currentView())
}

/** The end of a drag is no click. */
function bindDrag(svg: SVGSVGElement, onBranchClick: () => void) {
  svg.addEventListener('pointerdown', (press) => {
    if (press.button !== 0) return
    const [view, origin] = [currentView(), clientToUser(press)]
    // Decided at the press: once the pointer is captured, later events have the SVG as their
    // target.
    const isOnBranch =
      press.target instanceof Element && press.target.closest('[data-lane-kind="subagent"] .trace-node')
    const drag = new AbortController()
    const { signal } = drag
    let hasMoved = false

    function move(event: PointerEvent) {
      const { x, y } = clientToUser(event)
      // Stays true once set, so a drag that returns to its origin is no click. A shift of 2 and 2
      // pixels counts as 4 and is over the threshold.
      hasMoved ||= Math.abs(event.clientX - press.clientX) + Math.abs(event.clientY - press.clientY) > DRAG_THRESHOLD_PX
      panBy({ x: x - origin.x, y: y - origin.y }, view)
    }

    function end({ type }: PointerEvent) {
      drag.abort()
      svg.classList.remove('is-panning')
      if (type === 'pointerup' && isOnBranch && !hasMoved) onBranchClick()
    }

    svg.setPointerCapture(press.pointerId)
    svg.classList.add('is-panning')
    svg.addEventListener('pointermove', move, { signal })
    svg.addEventListener('pointerup', end, { signal })
    svg.addEventListener('pointercancel', end, { signal })
  })
}

function onKey(event: KeyboardEvent) {
  // Leaves combinations such as Ctrl and + to the browser.
  if (event.ctrlKey || event.metaKey || event.altKey) return
  const { x, y, width, height } = picture().viewBox.baseVal
  const [factor, step] = [KEY_ZOOMS[event.key], KEY_PANS[event.key]]
  if (factor) setView(zoomTraceView(currentView(), { x: x + width / 2, y: y + height / 2 }, factor))
  else if (step) panBy(step)
  else if (event.key === '0') setView(UNZOOMED)
  else return
  event.preventDefault()
}

function onWheel(event: WheelEvent) {
  event.preventDefault()
  setView(zoomTraceView(currentView(), clientToUser(event), Math.exp(WHEEL_ZOOM * event.deltaY)))
}

/**
 * To be called once, as a second call would add the listeners again.
 */
export function initTraceGraph(onBranchClick: () => void) {
  const svg = picture()
  svg.tabIndex = 0 // its keys zoom and pan
  bindDrag(svg, onBranchClick)
  // Not passive, or onWheel could not keep the page from scrolling.
  svg.addEventListener('wheel', onWheel, { passive: false })
  svg.addEventListener('keydown', onKey)
  svg.addEventListener('dblclick', () => setView(UNZOOMED))
}
