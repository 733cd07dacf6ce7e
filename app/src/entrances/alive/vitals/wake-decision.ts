// Whether the agent is woken. What it does once awake is the model's choice.
import type { AliveConfig } from './config.ts'
import { type AliveState, clamp, type Moment } from './state.ts'

const WAKE_COUNT_MAX = 1000

export const isTokenBudgetSpent = ({ tokenToday }: AliveState, { dailyTokenBudget }: AliveConfig) =>
  dailyTokenBudget > 0 && tokenToday >= dailyTokenBudget

function obstacle(state: AliveState, { cfg, nowMs }: Moment) {
  if (state.tension < state.wakeThreshold) return 'below-threshold'
  if (state.phase === 'COMPRESS') return 'compressing'
  if (state.lastWakeAt && nowMs - state.lastWakeAt < cfg.wakeMinIntervalMs) return 'cooldown'
  if (state.wakeCountToday >= cfg.wakeMaxPerDay) return 'daily-cap'
  return isTokenBudgetSpent(state, cfg) ? 'token-day-cap' : null
}

export function evaluate({ state, ...moment }: Moment & { state: AliveState }) {
  const reason = obstacle(state, moment)
  return { wake: !reason, reason: reason ?? 'tension' }
}

export function markWoken(state: AliveState, nowMs: number) {
  state.lastWakeAt = nowMs
  state.wakeCountToday = clamp(state.wakeCountToday + 1, 0, WAKE_COUNT_MAX)
}
