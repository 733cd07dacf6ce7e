// The arithmetic of the trace graph: its zoom, and how it writes a duration.
import { clampNumber } from '../../../foundation/base/clamp.ts'

const TRACE_VIEW_MIN_SCALE = 0.4
const TRACE_VIEW_MAX_SCALE = 12

export type Point = { x: number; y: number }

/** A point `w` of the drawing is shown at `(x, y) + scale × w`. */
export type TraceGraphView = Point & { scale: number }

export const UNZOOMED: TraceGraphView = { scale: 1, x: 0, y: 0 }

/** What lies under `point` stays there. */
export function zoomTraceView(view: TraceGraphView, point: Point, factor: number): TraceGraphView {
  const scale = clampNumber(view.scale * factor, TRACE_VIEW_MIN_SCALE, TRACE_VIEW_MAX_SCALE, 1)
  const grown = scale / view.scale
  return { scale, x: point.x - (point.x - view.x) * grown, y: point.y - (point.y - view.y) * grown }
}

export function formatTraceSpanMs(ms: number): string {
  if (ms < 1000) return `${Math.max(0, Math.round(ms))}ms`
  if (ms < 10_000) return `${(ms / 1000).toFixed(1)}s`
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds}s`
  return `${Math.floor(seconds / 60)}m${seconds % 60 ? `${seconds % 60}s` : ''}`
}
