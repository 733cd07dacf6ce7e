// The heartbeat's vitals in words.
import type { AliveStatus } from '../../../entrances/alive/controls.ts'
import type { Phase } from '../../../entrances/alive/vitals/state.ts'
import { fmtClock } from '../../ui/format.ts'
import { getLanguage, t } from '../../ui/i18n.ts'

/** A text and, unless it is plain, whether it is good news. */
export type Line = [text: string, ok?: boolean]

/**
 * Words a heartbeat status as short lines and formats the tokens, durations and phases that the
 * trend chart shows too. Each line function takes the whole status and returns a Line; an empty
 * text means there is nothing to say and clears the place. A limit that is reached carries false
 * as its second element, while coming within 80 percent of it gives a plain text.
 */
const NEAR_LIMIT = 0.8
const HUNDRED_MILLION = 100_000_000

/**
 * Falsy parts are dropped together with their separator, so a caller can pass an empty string for
 * a part that does not apply.
 */
export const joinParts = (...parts: unknown[]) => parts.filter(Boolean).join(' · ')

/**
 * The label key is built from the phase, so a new phase needs a label of the same name.
 */
export const phaseText = (phase: Phase) => t(`alive_phase_${phase}`)

/**
 * 950 gives "950", 15300 gives "15.3k" and 2500000 gives "2.50M"; a negative count gives "0". From
 * a hundred million on, languages other than English count in 亿: 250000000 is "2.50亿" there and
 * "250.00M" in English.
 */
export function aliveFmtTokens(count: number) {
  if (count < 1000) return String(Math.max(0, Math.round(count)))
  if (count < 1_000_000) return `${(count / 1000).toFixed(1)}k`
  if (count >= HUNDRED_MILLION && getLanguage() !== 'en') return `${(count / HUNDRED_MILLION).toFixed(2)}亿`
  return `${(count / 1_000_000).toFixed(2)}M`
}

/**
 * Rounds down: 59999 ms is 59 seconds, and 3900000 ms is 65 minutes, shown as 1 hour and 5
 * minutes. A negative span, as when two clocks disagree, counts as 0 seconds.
 */
export function aliveFmtDuration(ms: number) {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (!minutes) return t('alive_seconds', seconds)
  return minutes < 60 ? t('alive_minutes', minutes) : t('alive_hours', Math.floor(minutes / 60), minutes % 60)
}

/** 15.3k token / 42.7s */
export const wakeCostText = (tokens: number, durationMs: number) =>
  [tokens && `${aliveFmtTokens(tokens)} token`, durationMs && `${(durationMs / 1000).toFixed(1)}s`]
    .filter(Boolean)
    .join(' / ')

export function aliveStatusHead(status: AliveStatus): Line {
  if (!status.exists) return [t(status.enabled ? 'alive_unborn' : 'alive_off')]
  const { running, phase, phaseEnteredAt, tickCount, lastTickAt } = status
  const age = aliveFmtDuration(Date.now() - phaseEnteredAt)
  const head = t('alive_head', t(running ? 'alive_beating' : 'alive_stopped'), phaseText(phase), age, tickCount)
  return [head + t('alive_head_last', fmtClock(lastTickAt))]
}

export function aliveStatusDetail(status: AliveStatus): Line {
  if (!status.exists) return ['']
  const { tension, wakeThreshold, fatigue, wakeCountToday, wakeMaxPerDay, actCount, deferCount, refuseCount } = status
  // A daily budget of zero or less means no limit, and aliveBudgetNote stays silent for the same
  // values.
  const budget = status.dailyTokenBudget > 0 ? aliveFmtTokens(status.dailyTokenBudget) : t('alive_unlimited')
  const cost = wakeCostText(status.lastWakeTokens, status.lastWakeDurationMs)
  return [
    joinParts(
      t('alive_detail_vitals', tension.toFixed(1), wakeThreshold.toFixed(1), fatigue.toFixed(1), status.loops),
      t('alive_detail_wakes', wakeCountToday, wakeMaxPerDay, actCount, deferCount, refuseCount),
      t('alive_detail_tokens', aliveFmtTokens(status.tokenToday), budget, aliveFmtTokens(status.totalTokens)),
      cost && t('alive_detail_last', cost),
    ),
  ]
}

export function aliveBudgetNote(status: AliveStatus): Line {
  if (!status.exists || status.dailyTokenBudget <= 0) return ['']
  const { tokenToday, dailyTokenBudget } = status
  const amounts = [tokenToday, dailyTokenBudget].map(aliveFmtTokens)
  // The spent case is tested first because it would pass the test for near as well. With a budget
  // of 100000, 79999 says nothing, 80000 is near and 100000 is spent.
  if (tokenToday >= dailyTokenBudget) return [t('alive_budget_spent', ...amounts), false]
  return [tokenToday >= dailyTokenBudget * NEAR_LIMIT ? t('alive_budget_near', ...amounts) : '']
}

export function aliveFatigueNote(status: AliveStatus): Line {
  if (!status.exists) return ['']
  const { fatigue, fatigueHigh, fatigueSettlePerHour } = status
  // Same order as for the budget: the reached limit comes before the near one.
  if (fatigue >= fatigueHigh)
    return [t('alive_fatigue_high', fatigue.toFixed(1), fatigueHigh, Math.round(fatigueSettlePerHour)), false]
  return [fatigue >= fatigueHigh * NEAR_LIMIT ? t('alive_fatigue_near', fatigue.toFixed(1), fatigueHigh) : '']
}

export const aliveSessionNote = (status: AliveStatus): Line => [
  (status.exists || status.enabled) && !status.sessionId ? t('alive_no_session') : '',
]

export const aliveObedienceNote = (status: AliveStatus): Line => [status.suspiciousObedience ? t('alive_obedient') : '']
