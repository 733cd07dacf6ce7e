/*
 * Checks the rules behind a wake on plain state objects and a fixed clock. Each case builds a
 * fresh state, hands it to the functions under test and compares the fields or the verdict that
 * result. Time comes in as an argument, so hours and days pass without waiting. Several tests run
 * many calls on one state, and there the order of the calls is part of what is checked.
 */
import { expect, test } from 'vitest'
import { aliveConfigOf } from '../../../src/entrances/alive/vitals/config.ts'
import { applyDecision } from '../../../src/entrances/alive/vitals/decide.ts'
import { driftThreshold, pruneLoops, stableId, upsertLoops } from '../../../src/entrances/alive/vitals/loops.ts'
import {
  type AliveState,
  createInitialState,
  rollDay,
  stepPhase,
  stepVitals,
} from '../../../src/entrances/alive/vitals/state.ts'
import { evaluate } from '../../../src/entrances/alive/vitals/wake-decision.ts'
import { DAY_MS, HOUR_MS } from '../../../src/foundation/base/durations.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'

const cfg = { ...aliveConfigOf(AGENT_LIMITS_DEFAULTS), tensionEps: 0, fatigueEps: 0 }
/**
 * Noon in local time, so a shift by whole days lands on the intended date even where daylight
 * saving moves the hour.
 */
const nowMs = new Date(2026, 2, 7, 12).getTime()
const moment = { cfg, nowMs }
const stateWith = (fields: Partial<AliveState> = {}) => ({ ...createInitialState(cfg, nowMs), ...fields })

// Tension starts at 30. A clock that went back five hours counts as no time passed, so neither
// value moves; in the last row both stop at 100.
test.each([
  ['an idle hour with open loops', 1, { loopTension: 20 }, { tension: 43, fatigue: 44 }],
  ['no time, only tokens', 0, { tokens: 8000 }, { tension: 30, fatigue: 52, totalTokens: 8000 }],
  ['a clock that went back', -5, { loopTension: 20 }, { tension: 30, fatigue: 50 }],
  ['more than the ranges hold', 30, { tokens: 1e9 }, { tension: 100, fatigue: 100 }],
])('the vitals after %s', (_, hours, step, expected) => {
  const state = stateWith({ fatigue: 50 })
  stepVitals(state, { cfg, nowMs: nowMs + hours * HOUR_MS, tokens: 0, loopTension: 0, closedLoops: 0, ...step })
  expect(state).toMatchObject(expected)
})

test('midnight renews the allowances once, also when the clock crosses it again', () => {
  const state = stateWith()
  // One state sees all six days. Going back to day 0 and again to day 1 renews nothing, but a jump
  // of 300 days back does, so a clock once set far ahead cannot block renewals for long.
  const renewals = [0, 1, 0, 1, 2, -300].map((days) => rollDay(state, nowMs + days * DAY_MS))
  expect(renewals).toEqual([false, true, false, false, true, true])
})

test('a phase needs its ticks in a row, and fatigue comes before load', () => {
  const state = stateWith()
  const phaseAfter = (load: number) => (stepPhase(state, { ...moment, load }) ? state.phase[0] : '')
  // The 0.2 breaks the first run of zeros, so S comes only with the fourth zero after it. Two
  // ticks of full load lead back to A.
  expect([0, 0, 0, 0.2, 0, 0, 0, 0, 1, 1].map(phaseAfter).join('')).toBe('AAAAAAASSA')
  state.fatigue = 80
  expect([1, 1].map(phaseAfter).join('')).toBe('AC')
})

// Rows that meet two conditions fix the order of the checks: threshold before phase, phase before
// cooldown. The cooldown ends exactly at the minimum interval, and a count equal to its cap
// already refuses.
test.each<[Partial<AliveState>, string]>([
  [{}, 'tension'],
  [{ tension: 59.9, phase: 'COMPRESS' }, 'below-threshold'],
  [{ phase: 'COMPRESS', lastWakeAt: nowMs }, 'compressing'],
  [{ lastWakeAt: nowMs - cfg.wakeMinIntervalMs + 1 }, 'cooldown'],
  [{ lastWakeAt: nowMs - cfg.wakeMinIntervalMs }, 'tension'],
  [{ wakeCountToday: cfg.wakeMaxPerDay }, 'daily-cap'],
  [{ tokenToday: cfg.dailyTokenBudget }, 'token-day-cap'],
])('at the threshold with %j: %s', (fields, reason) => {
  const state = stateWith({ tension: 60, ...fields })
  expect(evaluate({ state, ...moment })).toEqual({ wake: reason === 'tension', reason })
})

test('loops are merged by sentence or id, capped by tension, and fade', () => {
  expect(['abc', '中'].map(stableId)).toEqual(['loop-1a47e90b', 'loop-28619638'])
  const state = stateWith()
  // The second and third entries become one once white space is collapsed, an id seen twice keeps
  // its first text, and the empty object is dropped. With room for two, 'first' falls out.
  const declared = [
    'first',
    ' a \n b ',
    { text: 'a b', weight: 5 },
    { id: 'x', text: 'old' },
    { id: 'x', text: 'new' },
    {},
  ]
  upsertLoops(state, declared, { nowMs, cfg: { ...cfg, loopMax: 2 } })
  expect(state.loops).toMatchObject([
    { id: stableId('a b'), text: 'a b', weight: 3 },
    { id: 'x', text: 'old', weight: 1 },
  ])
  pruneLoops(state, { cfg, nowMs: nowMs + 5 * DAY_MS })
  expect(state.loops).toHaveLength(1)
})

test('a refusal counts only when it closes a loop, but every one lowers the threshold', () => {
  const state = stateWith({ fatigue: 50 })
  const decide = (args: Record<string, unknown>) => applyDecision(state, args, moment)
  expect(decide({ decision: 'maybe', loops: ['a'] })).toMatchObject({ ok: false })
  // Nothing closes here, because the invalid decision before it did not store its loop.
  expect(decide({ decision: 'REFUSE', loopId: stableId('a') })).toMatchObject({ ok: true, closedLoop: null })
  // Loops are added before done is handled, so one call can declare 'a' and finish it. The unknown
  // id is left out of doneIds.
  expect(decide({ decision: ' act ', loops: ['a', 'b'], done: [stableId('a'), 'unknown'] })).toMatchObject({
    decision: 'ACT',
    doneIds: [stableId('a')],
  })
  // Two decisions do not move the threshold yet. After the third, two refusals in three give 4 *
  // (0.2 - 2/3), about -1.87, although refuseCount is only 1.
  driftThreshold(state, { ...moment, dtH: 1 })
  expect(state.wakeThreshold).toBe(60)
  decide({ decision: 'REFUSE', loopId: stableId('b'), intent: 'why'.repeat(200) })
  expect(state).toMatchObject({ loops: [], actCount: 1, refuseCount: 1, refuseToday: 1 })
  expect(state.intents.map(({ intent }) => intent.length)).toEqual([300])
  driftThreshold(state, { ...moment, dtH: 1 })
  expect(state.wakeThreshold).toBeCloseTo(60 + 4 * (0.2 - 2 / 3))
})
