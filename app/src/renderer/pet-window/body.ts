// How the pet behaves: it breathes, turns, walks and changes shape by itself, and answers touches, vitals and the agent.
// Times are milliseconds of one clock, which the caller reads.
import { clampNumber } from '../../foundation/base/clamp.ts'
import type { PetAlivePayload, PetVitals } from '../../services/pet/pet-bridge.ts'
import { DEFAULT_SHAPE, type ShapeId } from '../../services/pet/pet-looks.ts'
import type { PetSettings } from '../../services/pet/pet-settings.ts'
import { createCloud, type Dot, type Pose } from './cloud.ts'
import { mix } from './curves.ts'
import type { Shape } from './shapes.ts'

/**
 * Keeps the pet's changing state in closures and turns it into one drawable sight per frame.
 * Settings, vitals, news and touches only alter that state or start an effect in the cloud;
 * `advance` then reads the clock, settles whether a shape change is due, derives a pose and steps
 * the cloud with it. Walking and fading effects live in two small helpers with their own timers.
 * Calls must share one clock, since deadlines set by one are compared with the time given to
 * another.
 */
type Span = readonly [least: number, most: number]

/**
 * Sphere, cat and fish form a ring. The question mark is outside it: nothing leads there, and
 * stepping on from it gives the sphere.
 */
const NEXT_SHAPE: Record<Shape, ShapeId> = { sphere: 'cat', cat: 'fish', fish: 'sphere', question: 'sphere' }
const FIRST_MORPH_MS: Span = [8000, 20_000]
const SPHERE_STAY_MS: Span = [22_000, 48_000]
const CAT_STAY_MS: Span = [14_000, 30_000]
const QUESTION_HOLD_MS = 2600
const THINK_HOLD_MS = 4000
/** After a stall it does not leap. */
const LONGEST_STEP_MS = 50
const ACT_STRENGTH_FACTOR = 1.2
const HUDDLE: Record<string, number> = { COMPRESS: 0.93, LOW: 0.97 }
const AT_EASE: PetVitals = { phase: '', fatigue: 0 }

const ALIVE_EVENT_FX: Record<string, [effect: string, strength: number]> = {
  WAKE: ['ripple', 1],
  ACT: ['pulse', 0.8],
  DEFER: ['question', 1],
  REFUSE: ['dim', 1],
  SPEAK: ['wave', 0.9],
  ACTION: ['ripple', 0.5],
}

/** What there is to draw. */
export interface Sight extends Pick<PetSettings, 'color' | 'dotScale'> {
  dots: readonly Dot[]
  focused: boolean
  /** 1 at full brightness. */
  dim: number
}

const drawFrom = ([least, most]: Span) => mix(least, most, Math.random())

/** The cat walks for six seconds and stands for twelve; its legs ease from one into the other. */
function createWalkBeat() {
  let walking = false
  let walkToggleAt = 0
  const legs = { phase: 0, amp: 0 }

  return (mayWalk: boolean, t: number, dt: number) => {
    // While walking is allowed, the deadline decides. Once it is forbidden, a walking cat stops on
    // the next step and may not set off again for three seconds; a standing one is left as it is.
    if (mayWalk ? t >= walkToggleAt : walking) {
      walking = !walking
      walkToggleAt = t + (walking ? 6000 : mayWalk ? 12_000 : 3000)
    }
    legs.amp = mix(legs.amp, Number(walking), 0.004 * dt)
    if (legs.amp > 0.01) legs.phase += 0.0024 * dt
    return legs
  }
}

/** The effects that fade by themselves. */
function createMoods() {
  // Minus infinity means never: the elapsed time is then infinite, so there is no squash and
  // brightness stays at 1.
  let squishT = Number.NEGATIVE_INFINITY
  let dimT = Number.NEGATIVE_INFINITY
  let dimAmp = 0

  return {
    squish(now: number) {
      squishT = now
    },
    squashAt(t: number) {
      const seconds = (t - squishT) / 1000
      // Starts at 1 and swings below zero after about 0.17 seconds, which gives the rebound. By
      // 1.2 seconds the envelope is near 0.0025, so cutting to 0 doesn't show.
      return seconds > 1.2 ? 0 : Math.exp(-5 * seconds) * Math.cos(9 * seconds)
    },
    dim(now: number, strength: number) {
      dimT = now
      // Strength 1 gives 0.7, so brightness falls to 0.3 at once. A weaker dimming during the fade
      // restarts it at the earlier, greater depth.
      dimAmp = Math.max(dimAmp, 0.7 * clampNumber(strength, 0.2, 1, 1))
    },
    dimAt(t: number) {
      const seconds = (t - dimT) / 1000
      // Forgets the old depth once it has faded; otherwise the maximum taken in `dim` would bring
      // it back with the next faint dimming.
      if (seconds > 8) dimAmp = 0
      return 1 - dimAmp * Math.exp(-0.9 * seconds)
    },
  }
}

export function createBody(firstSettings: PetSettings, bornAt: number, onShape: (shape: ShapeId) => void) {
  const cloud = createCloud()
  const moods = createMoods()
  const stepLegs = createWalkBeat()
  let settings = firstSettings
  let aliveState = AT_EASE
  let shape: Shape = DEFAULT_SHAPE
  let nextMorphAt = bornAt + drawFrom(FIRST_MORPH_MS)
  let question: { shapeBefore: Shape; until: number } | null = null
  const focus = { thinking: false, holdUntil: 0 }
  const angles = { yaw: 0, think: 0 }
  let lastFrame = bornAt

  function applySettings(next: PetSettings) {
    settings = next
    if (next.count !== cloud.dots().length) cloud.allocate(shape, next.count)
  }

  function applyShape(next: Shape, now: number) {
    // The shape already held is ignored at rest, but during a morph it is started again.
    if (next === shape && !cloud.isMorphing()) return
    shape = next
    cloud.morphTo(next, now)
    // The question mark is a passing pose, so the listener hears only of the other shapes,
    // including the one returned to afterwards.
    if (next !== 'question') onShape(next)
  }

  function poseQuestion(now: number) {
    // Must run before `applyShape` overwrites `shape`. A second question during the first keeps
    // the original shape, or the pet would return to the question mark itself.
    question = { shapeBefore: question?.shapeBefore ?? shape, until: now + QUESTION_HOLD_MS }
    nextMorphAt = Math.max(nextMorphAt, question.until + 800)
    applyShape('question', now)
  }

  function applyEffect(effect: string, strength: number, now: number) {
    if (effect === 'ripple' || effect === 'wave' || effect === 'pulse') cloud.addRipple(now, strength)
    if (effect === 'squish' || effect === 'pulse') moods.squish(now)
    if (effect === 'question') poseQuestion(now)
    if (effect === 'think') focus.holdUntil = now + THINK_HOLD_MS
    if (effect === 'dim') {
      moods.dim(now, strength)
      for (const dot of cloud.dots()) dot.glow *= 1 - 0.8 * strength
    }
  }

  function setVitals(vitals: PetVitals) {
    aliveState = vitals
  }

  function applyAlive(news: PetAlivePayload, now: number) {
    if (news.kind === 'think') focus.thinking = news.on
    if (news.kind === 'shape') applyShape(news.shape, now)
    // A missing or zero strength counts as 0.8, which the factor raises to 0.96.
    if (news.kind === 'act') applyEffect(news.effect, ACT_STRENGTH_FACTOR * (news.strength || 0.8), now)
    if (news.kind === 'event') {
      // An event carries vitals too, so they are taken over even when its name has no effect in
      // the table.
      setVitals(news)
      const reaction = ALIVE_EVENT_FX[news.name]
      if (reaction) applyEffect(...reaction, now)
    }
  }

  const nextShape = (now: number) => applyShape(NEXT_SHAPE[shape], now)

  /** Neither a thought nor the user's hand is interrupted by a change. */
  function changeShapeWhenDue(t: number, focused: boolean, held: boolean) {
    // Waits for a running morph to end, so the question mark is fully formed before it gives way.
    if (question && t >= question.until && !cloud.isMorphing()) {
      applyShape(question.shapeBefore, t)
      question = null
    }
    if (t < nextMorphAt) return
    // The change is put off, not dropped: it is tried again two seconds later during a thought,
    // four while held.
    if (focused || held) nextMorphAt = t + (focused ? 2000 : 4000)
    else {
      nextShape(t)
      // `shape` is already the new one here. A fresh sphere stays 22 to 48 seconds, a cat or fish
      // 14 to 30.
      nextMorphAt = t + drawFrom(shape === 'sphere' ? SPHERE_STAY_MS : CAT_STAY_MS)
    }
  }

  function nextPose(t: number, dt: number, focused: boolean): Pose {
    const { motion } = settings
    const vitals = settings.aliveBind ? aliveState : AT_EASE
    const droop = clampNumber(vitals.fatigue, 0, 100, 0) / 100
    const excite = Number(vitals.phase === 'ALERT')
    // An alert pet with load 1 and no fatigue gets 2.1; full fatigue lowers that to about 1.16.
    const unrest = (1 + 0.6 * excite + 0.5 * clampNumber(vitals.load, 0, 1, 0)) * (1 - 0.45 * droop)
    const turns = shape === 'sphere'
    // Summed up step by step, so a change of `motion` or phase alters the speed without making the
    // angle jump.
    if (turns) angles.yaw += 0.0004 * motion * (1 + 0.6 * excite) * dt
    if (turns && focused) angles.think += 0.0002 * dt

    // One breath takes about 4.7 seconds when rested and 7.2 at full fatigue.
    const breath = 1 + 0.032 * motion * Math.sin(0.00135 * (1 - 0.35 * droop) * t)
    const gather = focused ? 0.62 * (1 + 0.03 * Math.sin(0.0052 * t)) : 1
    const size = breath * gather * (HUDDLE[vitals.phase] ?? 1)
    const squash = moods.squashAt(t)
    const isCat = shape === 'cat' && !question
    // Stepped for other shapes as well, so that the legs come to rest while the cat is away.
    const legs = stepLegs(isCat && !focused, t, dt)
    return {
      spin: turns ? angles.yaw + (focused ? angles.think : 0) : 0,
      scale: { x: size * (1 - 0.16 * squash), y: size * (1 + 0.2 * squash), z: size },
      sag: 0.25 * droop,
      wobble: Math.max(0.004, 0.016 * motion * unrest * (focused ? 0.5 : 1)),
      walk: isCat && !cloud.isMorphing() ? { phase: legs.phase, amp: legs.amp * motion, tMs: t } : null,
    }
  }

  /** `held`: the user is pressing on it. */
  function advance(t: number, held: boolean): Sight {
    // Caps only the step, not the clock: after a three-second stall movement advances by 50 ms,
    // while deadlines see the full time.
    const dt = Math.min(LONGEST_STEP_MS, t - lastFrame)
    lastFrame = t
    const focused = focus.thinking || t < focus.holdUntil
    changeShapeWhenDue(t, focused, held)
    cloud.step(nextPose(t, dt, focused), t, dt)
    return { dots: cloud.dots(), focused, dim: moods.dimAt(t), color: settings.color, dotScale: settings.dotScale }
  }

  // Gives the cloud its first dots when its count differs from the one in the settings.
  applySettings(firstSettings)
  return { applySettings, applyAlive, applyEffect, setVitals, nextShape, advance }
}
