// The cat: standing, seen from the side, its face turned to the viewer. The gait's regions are measured on this drawing.
import { bez, distance, type Polyline, polyLen, polyline, sampleByArc, type Vertex } from './curves.ts'

const CANDIDATE_SPACING = 0.006

// biome-ignore format: one curve to a line
const STROKES: Polyline[] = [
  // The back, the rump and the far hind leg
  bez(0.42, 0.3,  0.15, 0.24, -0.1, 0.4, -0.4, 0.33,
    -0.72, 0.25, -0.66, -0.2, -0.55, -0.46,
    -0.62, -0.62, -0.6, -0.8, -0.59, -0.95),
  polyline(-0.59, -0.95, -0.5, -0.96),
  // The belly and the chest
  bez(-0.55, -0.46,  -0.3, -0.36, -0.1, -0.44, 0.2, -0.42,
    0.55, -0.42, 0.68, -0.15, 0.68, 0.16),
  // The other three legs, each with its paw
  [...bez(-0.22, -0.42,  -0.3, -0.6, -0.3, -0.78, -0.28, -0.95), [-0.19, -0.96]],
  [...bez(0.19, -0.43,  0.18, -0.6, 0.17, -0.8, 0.17, -0.95), [0.26, -0.96]],
  [...bez(0.49, -0.33,  0.51, -0.6, 0.5, -0.8, 0.5, -0.95), [0.6, -0.96]],
  // The tail
  bez(-0.56, 0.24,  -0.8, 0.22, -1, 0.36, -0.99, 0.62,
    -0.98, 0.86, -0.84, 0.99, -0.69, 0.96),
  // The cheeks and the chin; the ears
  bez(0.36, 0.66,  0.24, 0.36, 0.42, 0.16, 0.66, 0.16,
    0.9, 0.16, 1.08, 0.36, 0.96, 0.66),
  polyline(0.36, 0.66, 0.36, 0.97, 0.57, 0.77, 0.75, 0.77, 0.96, 0.97, 0.96, 0.66),
]

/** Single points that the smallest cat must have: the eyes, the nose and the tips of the ears. */
const FEATURES = polyline(0.54, 0.52, 0.81, 0.52, 0.675, 0.39, 0.36, 0.97, 0.96, 0.97)

/** Each point is the one farthest from all before it, so that a higher count only adds points between the others. */
export function catCloud(count: number): Polyline {
  const candidates = STROKES.flatMap((line) => sampleByArc(line, Math.ceil(polyLen(line) / CANDIDATE_SPACING)))
  const room = candidates.map(() => Number.POSITIVE_INFINITY)
  const cloud: Vertex[] = []
  while (cloud.length < count) {
    const next = FEATURES[cloud.length] ?? candidates[room.indexOf(Math.max(...room))]!
    cloud.push(next)
    for (const [index, candidate] of candidates.entries())
      room[index] = Math.min(room[index]!, distance(candidate, next))
  }
  return cloud
}
