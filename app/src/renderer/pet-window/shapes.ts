// Where each point rests in each shape. All fill the same frame, and are the same at every start.
import type { ShapeId } from '../../services/pet/pet-looks.ts'
import { catCloud } from './cat-cloud.ts'
import { bez, type Polyline, polyLen, polyline, sampleByArc, TURN, type Vec, type Vertex } from './curves.ts'

/** The question mark is a pose of a moment, which nobody can name. */
export type Shape = ShapeId | 'question'

/** Half the thickness of a flat shape. */
const SLAB = 0.06
/** So that even the eye and the small fins show as lines. */
const LEAST_SHARE = 2

const QUESTION_PIECES: Polyline[] = [
  bez(-0.26, -0.02, -0.5, 0.12, -0.5, 0.42, -0.28, 0.58),
  bez(-0.28, 0.58, -0.05, 0.75, 0.18, 0.78, 0.3, 0.68),
  bez(0.3, 0.68, 0.44, 0.56, 0.42, 0.38, 0.24, 0.22),
  bez(0.24, 0.22, 0.12, 0.14, 0.08, 0.1, 0.06, 0.02),
  polyline(0.06, 0.02, 0.04, -0.22),
  polyline(0.02, -0.62, 0.1, -0.56, 0.11, -0.46, 0.03, -0.41, -0.06, -0.46, -0.07, -0.56, 0.02, -0.62),
]

const FISH_PIECES: Polyline[] = Object.values({
  body: [
    ...bez(0.74, 0, 0.62, 0.32, 0.2, 0.44, -0.16, 0.34, -0.4, 0.27, -0.58, 0.14, -0.66, 0.04),
    ...bez(-0.66, -0.04, -0.58, -0.14, -0.4, -0.27, -0.16, -0.34, 0.2, -0.44, 0.62, -0.32, 0.74, 0),
  ],
  upperLobe: polyline(-0.66, 0.05, -0.84, 0.2, -0.98, 0.4, -1.02, 0.44, -0.88, 0.16, -0.8, 0),
  lowerLobe: polyline(-0.66, -0.05, -0.84, -0.2, -0.98, -0.4, -1.02, -0.44, -0.88, -0.16, -0.8, 0),
  dorsalFin: bez(-0.24, 0.33, -0.12, 0.56, 0.04, 0.52, 0.12, 0.38),
  pectoralFin: polyline(0.34, -0.02, 0.26, -0.24, 0.46, -0.14, 0.34, -0.02),
  pelvicFin: polyline(-0.14, -0.33, -0.22, -0.5, -0.02, -0.36),
  eye: Array.from(
    { length: 13 },
    (_, k): Vertex => [0.5 + 0.052 * Math.cos((TURN * k) / 12), 0.12 + 0.052 * Math.sin((TURN * k) / 12)],
  ),
})

const GENERATORS: Record<Shape, (count: number) => Vec[]> = {
  sphere: spherePoints,
  cat: (count) => inSlab(catCloud(count), 0xca7),
  fish: (count) => inSlab(outline(FISH_PIECES, count), 0xf15),
  question: (count) => inSlab(outline(QUESTION_PIECES, count), 0x3f3f),
}

const SHAPE_CACHE = new Map<string, readonly Readonly<Vec>[]>()

export const shapePointsFor = (shape: Shape, count: number) =>
  SHAPE_CACHE.getOrInsertComputed(`${shape} ${count}`, () => GENERATORS[shape](count))

/** The golden-angle spiral, from the top pole down. */
function spherePoints(count: number): Vec[] {
  return Array.from({ length: count }, (_, index) => {
    const y = 1 - (2 * index) / (count - 1)
    const radius = Math.sqrt(1 - y * y)
    const angle = index * Math.PI * (3 - Math.sqrt(5))
    return { x: radius * Math.cos(angle), y, z: radius * Math.sin(angle) }
  })
}

function mulberry32(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let bits = Math.imul(state ^ (state >>> 15), state | 1)
    bits ^= bits + Math.imul(bits ^ (bits >>> 7), bits | 61)
    return ((bits ^ (bits >>> 14)) >>> 0) / 2 ** 32
  }
}

function inSlab(flat: Polyline, seed: number): Vec[] {
  const draw = mulberry32(seed)
  return flat.map(([x, y]) => ({ x, y, z: (draw() - 0.5) * 2 * SLAB }))
}

/** By largest remainder, a tie going to the earlier piece. */
export function allocByWeight(count: number, weights: number[]): number[] {
  const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b)
  const quotas = weights.map((weight) => (weight / sum(weights)) * count)
  const shares = quotas.map(Math.floor)
  const byRemainder = [...quotas.keys()].sort((a, b) => (quotas[b]! % 1) - (quotas[a]! % 1))
  for (const piece of byRemainder.slice(0, count - sum(shares))) shares[piece]!++
  for (const [piece, share] of shares.entries()) {
    if (share >= LEAST_SHARE) continue
    shares[shares.indexOf(Math.max(...shares))]! -= LEAST_SHARE - share
    shares[piece] = LEAST_SHARE
  }
  return shares
}

/** The points spread over the pieces by their lengths, centred, with a longest half-axis of 1. */
function outline(pieces: Polyline[], count: number): Polyline {
  const shares = allocByWeight(count, pieces.map(polyLen))
  const points = pieces.flatMap((piece, index) => sampleByArc(piece, shares[index]!))
  function extent(axis: 0 | 1) {
    const values = points.map((point) => point[axis])
    const [least, most] = [Math.min(...values), Math.max(...values)]
    return { centre: (least + most) / 2, half: (most - least) / 2 }
  }
  const [across, up] = [extent(0), extent(1)]
  const half = Math.max(across.half, up.half)
  return points.map(([x, y]) => [(x - across.centre) / half, (y - up.centre) / half])
}
