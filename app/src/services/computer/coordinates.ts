// The model points in pixels of the last image that it saw; the desktop counts physical pixels. Only here do they meet.
import { clampNumber } from '../../foundation/base/clamp.ts'
import type { Rect, Size } from '../shell/shell.ts'

export interface Point {
  x: number
  y: number
}

/** The model's coordinate space: an image of this size that shows `area` of the desktop. */
export interface ComputerView extends Size {
  area: Rect
}

const rectOnly = ({ x, y, width, height }: Rect): Rect => ({ x, y, width, height })

export const viewOf = (area: Rect, { width, height }: Size = area): ComputerView => ({
  area: rectOnly(area),
  width,
  height,
})

const clampInt = (value: unknown, low: number, high: number) => Math.round(clampNumber(value, low, high, low))

/** A point outside the image is pulled to its edge, so it never lands on another display. */
export function viewPointToScreenPhysical({ area, width, height }: ComputerView, [x, y]: readonly unknown[] = []) {
  return {
    x: area.x + Math.round((clampInt(x, 0, width - 1) * area.width) / width),
    y: area.y + Math.round((clampInt(y, 0, height - 1) * area.height) / height),
  }
}

/** What lies elsewhere gets coordinates outside the image. */
export function screenPhysicalToViewPoint({ area, width, height }: ComputerView, { x, y }: Point): Point {
  return { x: Math.round(((x - area.x) * width) / area.width), y: Math.round(((y - area.y) * height) / area.height) }
}

/** One axis of a region. Without a length it reaches the edge. */
function physicalSpan(start: unknown, length: unknown, shown: number, physical: number) {
  const from = clampInt(start, 0, shown - 1)
  const wanted = Math.round(Number(length))
  const to = wanted > 0 ? Math.min(from + wanted, shown) : shown
  const scale = physical / shown
  const offset = Math.round(from * scale)
  return [offset, clampInt((to - from) * scale, 1, physical - offset)] as const
}

/** At least a pixel, and within the view. */
export function viewRectToPhysicalRect(view: ComputerView, region: readonly unknown[]): Rect {
  const [left, width] = physicalSpan(region[0], region[2], view.width, view.area.width)
  const [top, height] = physicalSpan(region[1], region[3], view.height, view.area.height)
  return { x: view.area.x + left, y: view.area.y + top, width, height }
}

export function physicalRectToViewRect(view: ComputerView, rect: Rect): Rect {
  const from = screenPhysicalToViewPoint(view, rect)
  const to = screenPhysicalToViewPoint(view, { x: rect.x + rect.width, y: rect.y + rect.height })
  return { ...from, width: Math.max(0, to.x - from.x), height: Math.max(0, to.y - from.y) }
}

export const holdsPoint = (rect: Rect, { x, y }: Point) =>
  x >= rect.x && x < rect.x + rect.width && y >= rect.y && y < rect.y + rect.height

export const holdsRect = (outer: Rect, inner: Rect) =>
  holdsPoint(outer, inner) && holdsPoint(outer, { x: inner.x + inner.width - 1, y: inner.y + inner.height - 1 })

/** Only pictures of one space tell whether the screen has changed. */
export const sameViewSpace = (a: ComputerView, b: ComputerView) =>
  a.width === b.width && a.height === b.height && holdsRect(a.area, b.area) && holdsRect(b.area, a.area)
