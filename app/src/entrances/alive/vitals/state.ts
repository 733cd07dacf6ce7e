// The heartbeat's inner state and its drift. Clock and chance are parameters, so that a month can be lived in a test.
import { clampNumber } from '../../../foundation/base/clamp.ts'
import { DAY_MS, HOUR_MS } from '../../../foundation/base/durations.ts'
import type { AliveConfig } from './config.ts'

export const STATE_VERSION = 1
export const PHASES = ['ALERT', 'LOW', 'SETTLE', 'COMPRESS'] as const
export const DECISIONS = ['ACT', 'DEFER', 'REFUSE'] as const

export type Phase = (typeof PHASES)[number]
export type Decision = (typeof DECISIONS)[number]

/** A matter that the model has declared unfinished. */
export interface AliveLoop {
  id: string
  text: string
  /** 1 to 3. */
  weight: number
  createdAt: number
  /** Its decay counts from here. */
  updatedAt: number
}

export type AliveState = ReturnType<typeof createInitialState>

export interface Moment {
  cfg: AliveConfig
  nowMs: number
}

export interface VitalsStep extends Moment {
  /** Burned by wake turns since the previous step. */
  tokens: number
  loopTension: number
  closedLoops: number
  rng?: () => number
}

const RELIEF_PER_CLOSED_LOOP_HOUR = 0.05
const LONGEST_STEP_HOURS = 24
/** A clock that goes back further than this was wrong before, and is not merely crossing midnight again. */
const CLOCK_SLIP_MS = 2 * DAY_MS

export const clamp = (value: unknown, low: number, high: number) => clampNumber(value, low, high, low)

export const hoursSince = (then: number, nowMs: number) => Math.max(0, (nowMs - then) / HOUR_MS)

export const stepHours = (hours: number) => clamp(hours, 0, LONGEST_STEP_HOURS)

export function createInitialState(cfg: AliveConfig, nowMs: number) {
  return {
    version: STATE_VERSION,
    bornAt: nowMs,
    lastTickAt: nowMs,
    /** 0: never. */
    lastWakeAt: 0,
    tickCount: 0,
    tension: cfg.tensionMean,
    fatigue: 0,
    wakeThreshold: clamp(cfg.wakeThreshold, cfg.wakeThresholdMin, cfg.wakeThresholdMax),
    phase: 'ALERT' as Phase,
    phaseEnteredAt: nowMs,
    phaseStreak: 0,
    phaseCandidate: '' as Phase | '',
    loops: [] as AliveLoop[],
    wakeCountToday: 0,
    dayKey: dayKey(nowMs),
    actCount: 0,
    deferCount: 0,
    /** Only refusals that closed a loop. */
    refuseCount: 0,
    refuseToday: 0,
    voiceCountToday: 0,
    lastVoiceAt: 0,
    tokenToday: 0,
    lastWakeTokens: 0,
    lastWakeDurationMs: 0,
    lastWakeText: '',
    lastWakeTextAt: 0,
    decisions: [] as { ts: number; decision: Decision }[],
    /** The model's reasons. They never leave the state file: not into an event, not to a page. */
    intents: [] as { ts: number; decision: Decision; intent: string }[],
    totalTokens: 0,
  }
}

export function dayKey(nowMs: number) {
  const date = new Date(nowMs)
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`
}

/** A clock that is set back over midnight earns no new allowance, neither then nor when midnight comes again. */
export function rollDay(state: AliveState, nowMs: number): boolean {
  const known = [nowMs, nowMs + DAY_MS / 2, nowMs + DAY_MS, nowMs + CLOCK_SLIP_MS].map(dayKey)
  if (known.includes(state.dayKey)) return false
  Object.assign(state, { dayKey: known[0], wakeCountToday: 0, refuseToday: 0, voiceCountToday: 0, tokenToday: 0 })
  return true
}

/** After the clock was set back, a pause that began in the future would last until the clock is there again. */
export function forgetFutureTimes(state: AliveState, nowMs: number) {
  for (const field of ['bornAt', 'lastWakeAt', 'lastVoiceAt', 'phaseEnteredAt'] as const)
    state[field] = Math.min(state[field], nowMs)
  for (const loop of state.loops) loop.updatedAt = Math.min(loop.updatedAt, nowMs)
}

function gaussian(rng: () => number) {
  const positive = (): number => rng() || positive()
  return Math.sqrt(-2 * Math.log(positive())) * Math.cos(2 * Math.PI * positive())
}

/** The longer nothing happens, the higher tension settles. */
function effectiveTensionMean(state: AliveState, nowMs: number, cfg: AliveConfig) {
  const idleHours = Math.max(0, hoursSince(state.lastWakeAt || state.bornAt, nowMs) - cfg.tensionIdleGraceHours)
  return cfg.tensionMean + Math.min(cfg.tensionIdleMax, cfg.tensionIdleRampPerHour * idleHours)
}

/** An Ornstein–Uhlenbeck step. Rates are per hour and noise grows with the root of time, so the interval is free. */
export function stepVitals(state: AliveState, step: VitalsStep) {
  const { cfg, nowMs, tokens, loopTension, closedLoops, rng = Math.random } = step
  const hours = stepHours(hoursSince(state.lastTickAt, nowMs))
  const noise = (amplitude: number) => amplitude * Math.sqrt(hours) * gaussian(rng)
  const tensionRate =
    cfg.tensionGainPerHour * loopTension +
    cfg.tensionRestorePerHour * (effectiveTensionMean(state, nowMs, cfg) - state.tension) -
    RELIEF_PER_CLOSED_LOOP_HOUR * closedLoops
  const fatigueChange = (tokens / 1000) * cfg.fatiguePerKToken - cfg.fatigueSettlePerHour * hours

  state.tension = clamp(state.tension + tensionRate * hours + noise(cfg.tensionEps), 0, cfg.tensionMax)
  state.fatigue = clamp(state.fatigue + fatigueChange + noise(cfg.fatigueEps), 0, 100)
  state.totalTokens += tokens
  state.lastTickAt = nowMs
  state.tickCount++
  rollDay(state, nowMs)
}

function targetPhase({ fatigue }: AliveState, load: number, cfg: AliveConfig): Phase {
  if (fatigue >= cfg.phaseFatigueHigh) return 'COMPRESS'
  if (load >= cfg.phaseLoadHigh) return 'ALERT'
  return load <= cfg.phaseLoadLow && fatigue <= cfg.phaseFatigueLow ? 'SETTLE' : 'LOW'
}

const inertiaFor = (phase: Phase, cfg: AliveConfig) =>
  ({
    ALERT: cfg.phaseInertiaAlert,
    LOW: cfg.phaseInertiaLow,
    SETTLE: cfg.phaseInertiaSettle,
    COMPRESS: cfg.phaseInertiaCompress,
  })[phase]

/** The only way into a phase: several ticks in a row must point to it, and never fewer than two. */
export function stepPhase(state: AliveState, { cfg, nowMs, load }: Moment & { load: number }) {
  const from = state.phase
  const to = targetPhase(state, load, cfg)
  const streak = to === state.phaseCandidate ? state.phaseStreak + 1 : 1
  const isPending = to !== from && streak < Math.max(2, inertiaFor(to, cfg))
  state.phaseCandidate = isPending ? to : ''
  state.phaseStreak = isPending ? streak : 0
  if (isPending || to === from) return { changed: false as const }
  state.phase = to
  state.phaseEnteredAt = nowMs
  return { changed: true as const, from, to }
}
