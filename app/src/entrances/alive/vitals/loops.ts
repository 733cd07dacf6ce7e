// The open loops with the tension that they give, and the slow drift of the wake threshold. Only the model declares loops.

import { MINUTE_MS } from '../../../foundation/base/durations.ts'
import { isRecord, listOf, oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import type { AliveConfig } from './config.ts'
import { type AliveLoop, type AliveState, clamp, hoursSince, type Moment, stepHours } from './state.ts'

const LOOP_TEXT_MAX = 160
const DECISIONS_FOR_A_RATE = 3

/** FNV-1a over UTF-16 code units. */
export function stableId(text: string) {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return `loop-${(hash >>> 0).toString(16).padStart(8, '0')}`
}

const normalizeLoopText = (text: unknown) => oneLine(text).slice(0, LOOP_TEXT_MAX)

export const loopTension = ({ weight, updatedAt }: AliveLoop, nowMs: number, cfg: AliveConfig) =>
  weight * cfg.loopTensionUnit * Math.exp(-hoursSince(updatedAt, nowMs) / cfg.loopStaleHours)

export const totalLoopTension = (loops: readonly AliveLoop[], nowMs: number, cfg: AliveConfig) =>
  loops.reduce((sum, loop) => sum + loopTension(loop, nowMs, cfg), 0)

/** A known id or sentence is renewed. Above the cap, the loops that press least go. */
export function upsertLoops(state: AliveState, declared: unknown, { cfg, nowMs }: Moment) {
  const { loops } = state
  for (const item of listOf(declared)) {
    const fields = isRecord(item) ? item : { text: item }
    const text = normalizeLoopText(fields.text)
    if (!text) continue
    const id = textOf(fields.id).slice(0, LOOP_TEXT_MAX)
    const weight = clamp(fields.weight, 1, 3)
    const known = loops.find((loop) => loop.id === id) ?? loops.find((loop) => loop.text === text)
    if (known) Object.assign(known, { weight, updatedAt: nowMs })
    else loops.push({ id: id || stableId(text), text, weight, createdAt: nowMs, updatedAt: nowMs })
  }
  const weakestFirst = loops.toSorted((a, b) => loopTension(a, nowMs, cfg) - loopTension(b, nowMs, cfg))
  const dropped = new Set(weakestFirst.slice(0, -cfg.loopMax))
  state.loops = loops.filter((loop) => !dropped.has(loop))
}

export function closeLoop({ loops }: AliveState, loopId: string): AliveLoop | null {
  const index = loops.findIndex(({ id }) => id === loopId)
  return index < 0 ? null : loops.splice(index, 1)[0]!
}

export function pruneLoops(state: AliveState, { cfg, nowMs }: Moment) {
  state.loops = state.loops.filter((loop) => loopTension(loop, nowMs, cfg) >= 1)
}

const recentDecisions = ({ decisions }: AliveState, { cfg, nowMs }: Moment) =>
  decisions.filter(({ ts }) => ts >= nowMs - Math.max(MINUTE_MS, cfg.refusalWindowMs))

export function pruneDecisions(state: AliveState, moment: Moment) {
  state.decisions = recentDecisions(state, moment)
}

function refusalRate(state: AliveState, moment: Moment) {
  const recent = recentDecisions(state, moment)
  const refused = recent.filter(({ decision }) => decision === 'REFUSE').length
  return { rate: refused ? refused / recent.length : 0, decided: recent.length }
}

/** One that rarely refuses grows pickier, and so does a tired one. */
export function driftThreshold(state: AliveState, { dtH, ...moment }: Moment & { dtH: number }) {
  const { cfg } = moment
  const { rate, decided } = refusalRate(state, moment)
  const byRefusals = decided < DECISIONS_FOR_A_RATE ? 0 : cfg.wakeThresholdMuPerHour * (cfg.wakeRefusalBaseline - rate)
  const byFatigue = cfg.wakeThresholdNuPerHour * (state.fatigue / 100 - 0.5)
  const drifted = state.wakeThreshold + (byRefusals + byFatigue) * stepHours(dtH)
  state.wakeThreshold = clamp(drifted, cfg.wakeThresholdMin, cfg.wakeThresholdMax)
}
