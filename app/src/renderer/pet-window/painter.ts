// Draws the dots in perspective, the far ones first, and knows where they were last seen.
import { clampNumber } from '../../foundation/base/clamp.ts'
import { COLORS } from '../../services/pet/pet-looks.ts'
import type { Rect } from '../../services/shell/shell.ts'
import type { Sight } from './body.ts'
import type { Dot } from './cloud.ts'
import { TURN } from './curves.ts'

/** In radii. */
const VIEW_DISTANCE = 3.4
/** The body's radius, as a share of the window's side. */
const BODY_SHARE = 0.335
/** A dot that is lit more than this has a halo. */
const HALO_FROM = 0.62
/** In dot radii. */
const HIT_RADIUS = 2.4

/** The colours are pale: without a dark rim the pet would vanish over a white window. */
const RIM = { px: 0.8, opacity: 0.55 }

interface Spot {
  x: number
  y: number
  /** How near the pointer must come. */
  reach: number
}

const NOWHERE = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity }

const farFirst = (a: Dot, b: Dot) => a.pos.z - b.pos.z

export function createPainter(canvas: HTMLCanvasElement) {
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  let drawOrder: Dot[] = []
  let seen: Spot[] = []
  let drawnDots: Sight['dots'] | undefined
  /** The boxes around what this frame and the last have drawn. */
  let [box, lastBox] = [{ ...NOWHERE }, NOWHERE]

  /** At every frame: a page that is not on a screen is not told of a new size. */
  function clear() {
    const pixels = Math.max(1, Math.round(innerWidth * devicePixelRatio))
    lastBox = box
    box = { ...NOWHERE }
    if (canvas.width !== pixels || canvas.height !== pixels) {
      canvas.width = canvas.height = pixels
      lastBox = { left: 0, top: 0, right: innerWidth, bottom: innerWidth }
    }
    context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0)
    context.clearRect(0, 0, innerWidth, innerWidth)
  }

  function fillDisc({ x, y }: Spot, radius: number, style: string, opacity: number) {
    context.fillStyle = style
    context.globalAlpha = clampNumber(opacity, 0, 1, 0)
    context.beginPath()
    context.arc(x, y, radius, 0, TURN)
    context.fill()
    box.left = Math.min(box.left, x - radius)
    box.top = Math.min(box.top, y - radius)
    box.right = Math.max(box.right, x + radius)
    box.bottom = Math.max(box.bottom, y + radius)
  }

  /** In the canvas's own pixels. */
  function changedPart(): Rect {
    const x = Math.floor(Math.min(box.left, lastBox.left) * devicePixelRatio) - 1
    const y = Math.floor(Math.min(box.top, lastBox.top) * devicePixelRatio) - 1
    const right = Math.ceil(Math.max(box.right, lastBox.right) * devicePixelRatio) + 1
    const bottom = Math.ceil(Math.max(box.bottom, lastBox.bottom) * devicePixelRatio) + 1
    return { x, y, width: right - x, height: bottom - y }
  }

  function render({ dots, focused, dim, color, dotScale }: Sight, t: number) {
    if (dots !== drawnDots) {
      drawnDots = dots
      drawOrder = [...dots]
      seen = dots.map(() => ({ x: 0, y: 0, reach: 0 }))
    }
    clear()
    const style = `rgb(${COLORS[color]})`
    const centre = innerWidth / 2
    const bodyRadius = BODY_SHARE * innerWidth
    for (const { index, pos, glow, gait } of drawOrder.sort(farFirst)) {
      const scale = (bodyRadius * VIEW_DISTANCE) / (VIEW_DISTANCE - clampNumber(pos.z, -0.98, 0.98, 0))
      const radius = Math.max(1.2, 0.052 * scale * dotScale * (0.72 + 0.28 * gait.shade) * (0.85 + 0.15 * dim))
      const spot = seen[index]!
      spot.x = centre + pos.x * scale
      spot.y = centre - pos.y * scale
      spot.reach = Math.max(6, 0.14 * bodyRadius, HIT_RADIUS * radius)

      const shimmer = 0.5 + 0.45 * Math.sin(0.0009 * t - 0.055 * index)
      const light = Math.min(1, glow + 0.35 * shimmer + (focused ? 0.18 : 0))
      const opacity = (0.3 + (0.7 * (pos.z + 1)) / 2) * (0.45 + 0.55 * light) * gait.shade * dim
      if (light > HALO_FROM) fillDisc(spot, 2.1 * radius, style, 0.5 * (light - HALO_FROM) * opacity)
      fillDisc(spot, radius + RIM.px, 'black', RIM.opacity * opacity)
      fillDisc(spot, radius, style, opacity)
    }
  }

  const hitTest = (px: number, py: number, pad: number) =>
    seen.some(({ x, y, reach }) => Math.hypot(px - x, py - y) <= reach * pad)

  return { render, changedPart, hitTest }
}
