// The one converter between a plan's stored schedule and the values of the schedule form. All its times are local.

import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { parseRruleParts, ruleTimeText, untilInstant } from '../../../agent/plans/rule-text.ts'
import { clamp } from '../../../foundation/base/clamp.ts'
import { fmtClock, fmtPad2 } from '../../ui/format.ts'

export const PERIODIC_UNITS = ['day', 'week'] as const
export const WEEK_DAYS = ['MO', 'TU', 'WE', 'TH', 'FR', 'SA', 'SU'] as const
/** Not more often than every five minutes: each run costs a turn of a model. */
export const INTERVAL_UNIT_OPTIONS = [
  { key: 'minute', freq: 'MINUTELY', min: 5, max: 1440, def: 60 },
  { key: 'hour', freq: 'HOURLY', min: 1, max: 168, def: 1 },
  { key: 'day', freq: 'DAILY', min: 1, max: 365, def: 1 },
] as const
const MAX_RUN_COUNT = 9999
const DEFAULT_TIME = '09:00'

export type Schedule = Pick<PlanRecord, 'rrule' | 'onceAt' | 'trigger'>

/** As the controls hold them. */
export interface ScheduleForm {
  /** `periodic`, `interval`, `once`, `idle` or `goal`. */
  tab: string
  unit: string
  weekday: string
  /** HH:MM */
  time: string
  intervalUnit: string
  intervalValue: string
  /** Empty: no limit. */
  runCount: string
  onceAtInput: string
  untilDate: string
}

const numOrNull = (text = '') => (text.trim() && Number.isFinite(Number(text)) ? Number(text) : null)

const wholeWithin = (text: string | undefined, min: number, max: number, fallback: number) =>
  clamp(Math.round(numOrNull(text) ?? fallback), min, max)

export function toLocalDateInputValue(time: string | Date): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return ''
  return `${String(date.getFullYear()).padStart(4, '0')}-${fmtPad2(date.getMonth() + 1)}-${fmtPad2(date.getDate())}`
}

export const toLocalDatetimeInputValue = (time: string | number) =>
  fmtClock(time) && `${toLocalDateInputValue(new Date(time))}T${fmtClock(time)}`

export const intervalUnitMeta = (unit: string) =>
  INTERVAL_UNIT_OPTIONS.find(({ key }) => key === unit) ?? INTERVAL_UNIT_OPTIONS[0]

export function clampInterval(unit: string, value?: string): number {
  const { min, max, def } = intervalUnitMeta(unit)
  return wholeWithin(value, min, max, def)
}

const clampRunCount = (value?: string) => clamp(Math.floor(numOrNull(value) ?? 0), 0, MAX_RUN_COUNT)

const knownWeekday = (code = '') => WEEK_DAYS.find((day) => day === code.trim()) ?? 'MO'

/** A rule has a count or a last day, never both. */
function limitSuffix({ runCount, untilDate }: ScheduleForm): string {
  const count = clampRunCount(runCount)
  if (count) return `;COUNT=${count}`
  return /^\d{4}-\d\d-\d\d$/.test(untilDate) ? `;UNTIL=${ruleTimeText(new Date(`${untilDate}T23:59:59`))}` : ''
}

function ruleOf({ tab, unit, weekday, time, intervalUnit, intervalValue }: ScheduleForm): string {
  if (tab === 'interval')
    return `FREQ=${intervalUnitMeta(intervalUnit).freq};INTERVAL=${clampInterval(intervalUnit, intervalValue)}`
  const [hour, minute] = (time || DEFAULT_TIME).split(':').map(Number)
  return `FREQ=${unit === 'week' ? `WEEKLY;BYDAY=${knownWeekday(weekday)}` : 'DAILY'};BYHOUR=${hour};BYMINUTE=${minute}`
}

export function buildAutomationRrule(form: ScheduleForm): Schedule {
  const { tab, onceAtInput } = form
  if (tab === 'idle' || tab === 'goal') return { rrule: '', onceAt: '', trigger: tab }
  if (tab === 'once') return { rrule: '', onceAt: new Date(onceAtInput).toJSON() ?? '', trigger: 'schedule' }
  return { rrule: ruleOf(form) + limitSuffix(form), onceAt: '', trigger: 'schedule' }
}

/**
 * A rule may say more than the controls can show: workdays, or a day of each month. Whoever sets another time there still
 * counts on them. `shown` is what the controls made of it before, and `now` what they make of it.
 */
export function changeRule(rrule: string, shown: string, now: string): string {
  const [parts, before, after] = [parseRruleParts(rrule), parseRruleParts(shown), parseRruleParts(now)]
  if (!now || !parts.FREQ || before.FREQ !== after.FREQ) return now
  const laterHours = parts.BYHOUR?.split(',').slice(1) ?? [] // pills in the morning and in the evening
  const isNewTime = before.BYHOUR !== after.BYHOUR || before.BYMINUTE !== after.BYMINUTE
  for (const name of Object.keys({ ...before, ...after }))
    if (before[name] !== after[name] || (isNewTime && /^BY(?:HOUR|MINUTE)$/.test(name))) parts[name] = after[name]
  if (isNewTime && laterHours.length) parts.BYHOUR = [after.BYHOUR, ...laterHours].join(',')
  const said = Object.entries(parts).filter(([, value]) => value !== undefined)
  return said.map(([name, value]) => `${name}=${value}`).join(';')
}

/** Of a rule that says more than the form can, this is an approximation, which must not be saved unasked. */
export function automationScheduleFromPlan(plan?: Schedule & Pick<PlanRecord, 'dtstart'>): ScheduleForm {
  const { trigger = 'schedule', rrule = '', onceAt = '', dtstart = '' } = plan ?? {}
  const { FREQ, INTERVAL, BYHOUR, BYMINUTE, BYDAY, COUNT, UNTIL = '' } = parseRruleParts(rrule)
  const [hour = 0, minute = 0] = (fmtClock(dtstart) || DEFAULT_TIME).split(':').map(Number)
  const isInterval = FREQ !== 'DAILY' || INTERVAL !== undefined
  const interval = INTERVAL_UNIT_OPTIONS.find(({ freq }) => isInterval && freq === FREQ)
  const timedTab = onceAt ? 'once' : interval ? 'interval' : 'periodic'
  const intervalUnit = interval?.key ?? 'minute'
  return {
    tab: trigger === 'goal' || (trigger === 'idle' && !rrule && !onceAt) ? trigger : timedTab,
    unit: FREQ === 'WEEKLY' ? 'week' : 'day',
    weekday: knownWeekday(BYDAY?.split(',').find((code) => code.trim())),
    time: `${fmtPad2(wholeWithin(BYHOUR?.split(',')[0], 0, 23, hour))}:${fmtPad2(wholeWithin(BYMINUTE, 0, 59, minute))}`,
    intervalUnit,
    intervalValue: String(clampInterval(intervalUnit, interval && INTERVAL)),
    runCount: String(clampRunCount(COUNT) || ''),
    onceAtInput: toLocalDatetimeInputValue(onceAt),
    untilDate: toLocalDateInputValue(untilInstant(UNTIL)),
  }
}
