// The pet's shapes, its walk and its behaviour, on a clock of the test's own.
import { expect, test } from 'vitest'
import { createBody } from '../../../src/renderer/pet-window/body.ts'
import { computeGait } from '../../../src/renderer/pet-window/cat-gait.ts'
import { allocByWeight, shapePointsFor } from '../../../src/renderer/pet-window/shapes.ts'
import type { PetAlivePayload } from '../../../src/services/pet/pet-bridge.ts'
import { normalizePetSettings, type PetPatch } from '../../../src/services/pet/pet-settings.ts'

/**
 * The spread of the values, so -1 to 1 gives 2. It needs at least one value, as an empty list
 * would give -Infinity.
 */
const span = (values: number[]) => Math.max(...values) - Math.min(...values)

test.each([
  ['sphere', 2, 2],
  ['cat', 1.98, 1.93],
  ['fish', 2, 1.128],
  ['question', 1.23, 2],
] as const)('the %s fills its frame at every count', (shape, width, height) => {
  for (const count of [64, 67, 128, 512]) {
    const points = shapePointsFor(shape, count)
    expect(points).toHaveLength(count)
    expect(Math.abs(span(points.map(({ x }) => x)) - width)).toBeLessThan(0.09)
    expect(Math.abs(span(points.map(({ y }) => y)) - height)).toBeLessThan(0.09)
  }
})

test('more points leave the cat’s where they are, and no piece of an outline goes without', () => {
  expect(shapePointsFor('cat', 128).slice(0, 64)).toEqual(shapePointsFor('cat', 64))
  // Equal weights may differ by one point: the exact shares of 67 are about 30.97, 9.45, 9.45,
  // 4.39, 5.78, 3.98 and 2.97, and of the two equal ones the earlier gets the point that is over.
  // The counts must still add up to 67.
  const fish = [3.3644, 1.0269, 1.0269, 0.4772, 0.6274, 0.432, 0.323]
  expect(allocByWeight(67, fish)).toEqual([31, 10, 9, 4, 6, 4, 3])
  // By weight alone the last piece would get 0.7 of a point. Each keeps at least 2, and the
  // longest pays for it with 4 instead of about 7.
  expect(allocByWeight(16, fish)).toEqual([4, 2, 2, 2, 2, 2, 2])
})

test('the cat lifts one foot after the other, and the others stay on the ground', () => {
  const feet = { LH: -0.59, RH: -0.22, LF: 0.17, RF: 0.55 }
  // The samples lie a quarter of a cycle apart, so each catches another foot in the air. A foot on
  // the ground adds nothing to its list.
  const lifted = [0.08, 0.33, 0.58, 0.83].map((cycle) =>
    Object.entries(feet).flatMap(([foot, x]) => {
      const offset = { dx: 0, dy: 0, shade: 1 }
      computeGait({ x, y: -0.96, z: 0 }, { phase: cycle * 2 * Math.PI, amp: 1, tMs: 0 }, offset)
      return offset.dy > 1e-9 ? [`${foot} ${offset.dy.toFixed(2)} ${offset.shade}`] : []
    }),
  )
  expect(lifted).toEqual([['LH 0.13 0.5'], ['LF 0.13 0.5'], ['RH 0.13 1'], ['RF 0.13 1']])
})

function bornPet(settings: PetPatch = {}) {
  const shapes: string[] = []
  const body = createBody(normalizePetSettings(settings), 0, (shape) => shapes.push(shape))
  let now = 0

  function live(ms: number, held = false) {
    // Time runs in steps of 33 ms and may overshoot: live(1000) from 0 ends at 1023. live(0) takes
    // no step and only reads the present state.
    for (const end = now + ms; now < end; now += 33) body.advance(now, held)
    const { dots, dim } = body.advance(now, held)
    const ys = dots.map(({ pos }) => pos.y)
    return { dim, height: span(ys), middle: Math.min(...ys) + span(ys) / 2, width: span(dots.map(({ pos }) => pos.x)) }
  }
  const hear = (news: PetAlivePayload) => body.applyAlive(news, now)
  const event = (name: string, fatigue = 0) => hear({ kind: 'event', name, phase: 'SETTLE', fatigue })
  return { shapes, live, hear, event }
}

test('it changes shape by itself, but not in the user’s hand or in the middle of a thought', () => {
  const { shapes, live, hear } = bornPet()
  live(30_000, true)
  hear({ kind: 'think', on: true })
  expect(live(30_000).height).toBeLessThan(1.4)
  expect(shapes).toEqual([])
  hear({ kind: 'think', on: false })
  live(65_000)
  expect(shapes.slice(0, 3)).toEqual(['cat', 'fish', 'sphere'])
})

test('a deferral is a question mark and a refusal dims it, each for a moment', () => {
  const { shapes, live, hear, event } = bornPet()
  hear({ kind: 'shape', shape: 'fish' })
  event('DEFER')
  live(1000)
  event('DEFER')
  expect(live(2000).width).toBeLessThan(1.4)
  expect(live(2500).width).toBeGreaterThan(1.8)
  // The question mark itself is not reported. The second fish is the return to the shape that was
  // there before it.
  expect(shapes).toEqual(['fish', 'fish'])
  event('REFUSE')
  // Read at once, before any time has passed.
  expect(live(0).dim).toBeCloseTo(0.3)
  expect(live(8100).dim).toBe(1)
})

test.each([
  [true, -0.25],
  [false, 0],
])('bound to the heartbeat (%s), fatigue lowers it by %d', (aliveBind, middle) => {
  const { live, event } = bornPet({ aliveBind })
  event('TICK', 100)
  expect(live(3000).middle).toBeCloseTo(middle, 1)
})
