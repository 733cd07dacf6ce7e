// Where a square window may stand among the displays' work areas, of which the primary one is the first.
import { clampNumber } from '../../foundation/base/clamp.ts'
import type { Rect } from '../shell/shell.ts'

export type Point = Pick<Rect, 'x' | 'y'>

const FALLBACK_WORK_AREA: Rect = { x: 0, y: 0, width: 1280, height: 800 }
const PET_DOCK_MARGIN = 24

function distanceToRectSq(px: number, py: number, { x, y, width, height }: Rect) {
  return Math.max(x - px, 0, px - x - width) ** 2 + Math.max(y - py, 0, py - y - height) ** 2
}

/** A point in a gap between displays goes to the nearest. */
function pickWorkArea(areas: Rect[], cx: number, cy: number): Rect {
  return (
    areas.find(({ x, y, width, height }) => cx >= x && cx < x + width && cy >= y && cy < y + height) ??
    areas.toSorted((a, b) => distanceToRectSq(cx, cy, a) - distanceToRectSq(cx, cy, b))[0] ??
    FALLBACK_WORK_AREA
  )
}

/** Into the work area of its centre. */
export function clampIntoWorkArea(areas: Rect[], x: number, y: number, edge: number): Rect {
  const area = pickWorkArea(areas, x + edge / 2, y + edge / 2)
  const within = (at: number, from: number, room: number) => Math.round(clampNumber(at, from, from + room - edge, from))
  return { x: within(x, area.x, area.width), y: within(y, area.y, area.height), width: edge, height: edge }
}

export function dockedPlace([area = FALLBACK_WORK_AREA]: Rect[], edge: number): Rect {
  const inset = edge + PET_DOCK_MARGIN
  return { x: area.x + area.width - inset, y: area.y + area.height - inset, width: edge, height: edge }
}

export const offsetForPointer = (bounds: Rect, { x, y }: Point): Point => ({ x: x - bounds.x, y: y - bounds.y })

export const positionForPointer = (areas: Rect[], bounds: Rect, offset: Point, { x, y }: Point) =>
  clampIntoWorkArea(areas, x - offset.x, y - offset.y, bounds.width)
