// The cat's walk on the spot: right front, left hind, left front, right hind, each a quarter cycle after the other.
// A leg's point moves by its depth below the hip and is not turned about it, which would tear the leg from the belly.
import { mix, smoothstep, TURN, type Vec } from './curves.ts'

const LEG_TOP_Y = -0.47
const HIP_Y = -0.46
const LEG_DEPTH = 0.5
/** Each holds a far leg left of `midX` and a near one right of it. */
const ZONES = [
  { xMin: -0.68, xMax: -0.02, midX: -0.4, farPhase: 0.75, nearPhase: 0.25 },
  { xMin: -0.02, xMax: 0.72, midX: 0.35, farPhase: 0.5, nearPhase: 0 },
]
/** Half the width over which the two legs of a zone fade into each other. */
const BLEND = 0.16
const TAIL = { baseX: -0.58, baseY: 0.3 }
const HEAD = { xMin: 0.28, yMin: 0.12 }

/** The share of a cycle in which a foot is on the ground. */
const DUTY = 0.66
const STRIDE = 0.18
const LIFT = 0.13
const LIFT_RAMP = 0.3
const BOB = 0.04
const SWAY = 0.018
const SPINE_WAVE = 0.02
/** The head takes only this share of bob and sway. */
const HEAD_BOB = 0.3
const HEAD_NOD = 0.01
const TAIL_WALK = 0.085
const TAIL_IDLE = 0.05
/** The far legs are darker, not deeper: the perspective would lift their feet off the ground. */
const FAR_SHADE = 0.5

export interface Walk {
  /** Radians. */
  phase: number
  /** 0 stands, 1 is a normal walk. */
  amp: number
  tMs: number
}

export interface GaitOffset {
  dx: number
  dy: number
  shade: number
}

const isTail = ({ x, y }: Vec) => x <= -0.68 || (x < -0.55 && y > -0.18)
const isHead = ({ x, y }: Vec) => x > HEAD.xMin && y > HEAD.yMin

/** Below 0 while the foot is down; then from 0 to 1 through its swing. */
const swingAt = (cycle: number) => (cycle - Math.floor(cycle) - DUTY) / (1 - DUTY)

/** From 1, where the foot lands, back to -1 at an even pace, and forward again. */
function reachAt(cycle: number) {
  const swing = swingAt(cycle)
  return swing < 0 ? 1 - (2 * (cycle - Math.floor(cycle))) / DUTY : 2 * smoothstep(swing) - 1
}

const liftAt = (cycle: number) => Math.sin(Math.PI * Math.max(0, swingAt(cycle)))

/** Writes into `out`: it runs for every point of every frame. */
export function computeGait(rest: Vec, walk: Walk, out: GaitOffset) {
  out.shade = 1
  if (isTail(rest)) return swingTail(rest, walk, out)
  if (rest.y < LEG_TOP_Y)
    for (const zone of ZONES) if (rest.x > zone.xMin && rest.x < zone.xMax) return moveLeg(rest, zone, walk, out)
  carryBody(rest, walk, out)
}

/** The swing lags along the tail, and grows towards its tip. */
function swingTail(rest: Vec, { phase, amp, tMs }: Walk, out: GaitOffset) {
  const x = rest.x - TAIL.baseX
  const y = rest.y - TAIL.baseY
  const along = Math.min(1, Math.hypot(x, y) / 1.2)
  const swing = TAIL_WALK * amp * Math.sin(phase - 1.4 * along) + TAIL_IDLE * Math.sin(0.00055 * tMs)
  const angle = swing * (0.45 + 0.9 * along)
  out.dx = x * Math.cos(angle) - y * Math.sin(angle) - x
  out.dy = x * Math.sin(angle) + y * Math.cos(angle) - y
}

function moveLeg({ x, y }: Vec, zone: (typeof ZONES)[number], { phase, amp }: Walk, out: GaitOffset) {
  const nearness = smoothstep((x - zone.midX + BLEND) / (2 * BLEND))
  const far = phase / TURN + zone.farPhase
  const near = phase / TURN + zone.nearPhase
  const depth = HIP_Y - y
  out.dx = amp * (STRIDE / LEG_DEPTH) * mix(reachAt(far), reachAt(near), nearness) * depth
  out.dy = amp * LIFT * mix(liftAt(far), liftAt(near), nearness) * smoothstep(depth / LIFT_RAMP)
  out.shade = mix(FAR_SHADE, 1, nearness)
}

function carryBody(rest: Vec, { phase, amp }: Walk, out: GaitOffset) {
  const share = isHead(rest) ? HEAD_BOB : 1
  const wave = rest.y > LEG_TOP_Y ? SPINE_WAVE * Math.sin(phase - 3.1 * rest.x) : 0
  const nod = isHead(rest) ? HEAD_NOD * Math.sin(2 * phase) : 0
  out.dx = amp * SWAY * Math.sin(phase) * share
  out.dy = amp * (wave + nod - BOB * Math.cos(2 * phase) * share)
}
