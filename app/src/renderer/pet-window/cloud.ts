// The pet's points. Each is pulled by a spring towards a target that follows from its shape and from the frame's pose.
import { clampNumber } from '../../foundation/base/clamp.ts'
import { computeGait, type GaitOffset, type Walk } from './cat-gait.ts'
import { mix, smoothstep, TURN, type Vec } from './curves.ts'
import { type Shape, shapePointsFor } from './shapes.ts'

const MORPH_STAGGER_MS = 220
const MORPH_JITTER_MS = 90
const MORPH_TRAVEL_MS = 520
const MORPH_MS = MORPH_STAGGER_MS + MORPH_JITTER_MS + MORPH_TRAVEL_MS + 60
/** Together they overshoot a little. */
const SPRING_K = 110
const SPRING_D = 13
const RIPPLE_MAX = 4
/** Radii per millisecond. */
const RIPPLE_SPEED = 0.0016
const RIPPLE_BAND = 0.22
const RIPPLE_END = 1.7
const AXES = ['x', 'y', 'z'] as const

export interface Dot {
  index: number
  fromRest: Readonly<Vec>
  toRest: Readonly<Vec>
  morphDelay: number
  pos: Vec
  vel: Vec
  target: Vec
  /** Of its own wobble. */
  phase: number
  /** The light that ripples leave. */
  glow: number
  gait: GaitOffset
}

/** What a frame does to the whole body. */
export interface Pose {
  spin: number
  scale: Vec
  sag: number
  wobble: number
  walk: Walk | null
}

const origin = (): Vec => ({ x: 0, y: 0, z: 0 })

export function createCloud() {
  let dots: Dot[] = []
  let morphStart: number | null = null
  let ripples: { t0: number; strength: number }[] = []
  const base = origin()

  /** A new body is born at the centre, and springs out into its shape. */
  function allocate(shape: Shape, count: number) {
    morphStart = null
    dots = shapePointsFor(shape, count).map((rest, index) => ({
      index,
      fromRest: rest,
      toRest: rest,
      morphDelay: 0,
      pos: origin(),
      vel: origin(),
      target: origin(),
      phase: Math.random() * TURN,
      glow: 0,
      gait: { dx: 0, dy: 0, shade: 1 },
    }))
  }

  /** Where the dot rests at this moment of a morph. Valid until the next call. */
  function baseOf({ fromRest, toRest, morphDelay }: Dot, t: number): Readonly<Vec> {
    if (morphStart === null) return toRest
    const share = smoothstep((t - morphStart - morphDelay) / MORPH_TRAVEL_MS)
    for (const axis of AXES) base[axis] = mix(fromRest[axis], toRest[axis], share)
    return base
  }

  function morphTo(shape: Shape, now: number) {
    const table = shapePointsFor(shape, dots.length)
    for (const dot of dots) {
      dot.fromRest = { ...baseOf(dot, now) }
      dot.toRest = table[dot.index]!
      dot.morphDelay = (MORPH_STAGGER_MS * dot.index) / dots.length + Math.random() * MORPH_JITTER_MS
    }
    morphStart = now
  }

  function computeTarget(dot: Dot, { spin, scale, sag, wobble, walk }: Pose, t: number) {
    const { target, gait, phase } = dot
    const { x, y, z } = baseOf(dot, t)
    if (walk) computeGait(dot.toRest, walk, gait)
    else {
      gait.dx = gait.dy = 0
      gait.shade = 1
    }
    const cos = Math.cos(spin)
    const sin = Math.sin(spin)
    target.x = (x * cos + z * sin + gait.dx) * scale.x + wobble * Math.sin(0.0011 * t + phase)
    target.y = (y + gait.dy) * scale.y - sag + wobble * Math.sin(0.0017 * t + 1.31 * phase)
    target.z = (z * cos - x * sin) * scale.z + wobble * Math.sin(0.0013 * t + 0.73 * phase)
  }

  function integrate({ pos, vel, target }: Dot, seconds: number) {
    for (const axis of AXES) {
      vel[axis] += (SPRING_K * (target[axis] - pos[axis]) - SPRING_D * vel[axis]) * seconds
      pos[axis] += vel[axis] * seconds
    }
  }

  /** A ripple is a shell of light that runs outwards, and nudges the dots that it passes. */
  function applyRipples(dot: Dot, t: number, dt: number) {
    const { target, vel } = dot
    dot.glow *= Math.exp(-0.0026 * dt)
    for (const { t0, strength } of ripples) {
      const reach = Math.hypot(target.x, target.y, target.z)
      const band = Math.exp(-(((reach - RIPPLE_SPEED * (t - t0)) / RIPPLE_BAND) ** 2))
      if (band < 0.01) continue
      dot.glow = Math.max(dot.glow, 0.9 * band * strength)
      if (reach > 0.0001)
        for (const axis of AXES) vel[axis] += ((target[axis] / reach) * 0.55 * band * strength * dt) / 1000
    }
  }

  function step(pose: Pose, t: number, dt: number) {
    ripples = ripples.filter(({ t0 }) => RIPPLE_SPEED * (t - t0) <= RIPPLE_END)
    for (const dot of dots) {
      computeTarget(dot, pose, t)
      // In two halves: a whole frame is too long a step for springs as stiff as these.
      integrate(dot, dt / 2000)
      integrate(dot, dt / 2000)
      applyRipples(dot, t, dt)
    }
    if (morphStart !== null && t - morphStart > MORPH_MS) morphStart = null
  }

  function addRipple(now: number, strength: number) {
    ripples = [...ripples, { t0: now, strength: clampNumber(strength, 0.2, 1.5, 1) }].slice(-RIPPLE_MAX)
  }

  return { dots: () => dots, isMorphing: () => morphStart !== null, allocate, morphTo, step, addRipple }
}
