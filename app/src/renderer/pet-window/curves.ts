// The geometry that the pet's shapes and its motion are made of.
import { clampNumber } from '../../foundation/base/clamp.ts'

/** One unit is the body's radius; y points up, z at the viewer. */
export interface Vec {
  x: number
  y: number
  z: number
}

export type Vertex = readonly [x: number, y: number]
export type Polyline = readonly Vertex[]

export const TURN = 2 * Math.PI
const BEZIER_STEPS = 48

export function smoothstep(value: number) {
  const t = clampNumber(value, 0, 1, 0)
  return t * t * (3 - 2 * t)
}

export const mix = (from: number, to: number, share: number) => from + (to - from) * share
export const distance = ([ax, ay]: Vertex, [bx, by]: Vertex) => Math.hypot(bx - ax, by - ay)
const between = ([ax, ay]: Vertex, [bx, by]: Vertex, t: number): Vertex => [mix(ax, bx, t), mix(ay, by, t)]

export const polyLen = (line: Polyline) => line.slice(1).reduce((sum, end, i) => sum + distance(line[i]!, end), 0)

/** From x and y by turns. */
export const polyline = (...numbers: number[]): Polyline =>
  Array.from({ length: numbers.length / 2 }, (_, i) => [numbers[2 * i]!, numbers[2 * i + 1]!])

/** Cubic curves one after another: a start, and then two controls and an end for each. */
export function bez(...numbers: number[]): Polyline {
  const knots = polyline(...numbers)
  const along = (corners: Polyline, t: number): Vertex =>
    corners.length === 1
      ? corners[0]!
      : along(
          corners.slice(1).map((end, i) => between(corners[i]!, end, t)),
          t,
        )
  const line: Vertex[] = []
  for (let first = 0; first + 3 < knots.length; first += 3)
    for (let step = 0; step <= BEZIER_STEPS; step++)
      line.push(along(knots.slice(first, first + 4), step / BEZIER_STEPS))
  return line
}

/** Evenly spaced, both ends included. */
export function sampleByArc(line: Polyline, count: number): Polyline {
  const spacing = polyLen(line) / Math.max(1, count - 1)
  let [segment, passed] = [0, 0]
  const length = () => distance(line[segment]!, line[segment + 1]!) || 1e-9
  return Array.from({ length: count }, (_, index) => {
    for (; segment < line.length - 2 && passed + length() < index * spacing; segment++) passed += length()
    return between(line[segment]!, line[segment + 1]!, Math.min(1, (index * spacing - passed) / length()))
  })
}
