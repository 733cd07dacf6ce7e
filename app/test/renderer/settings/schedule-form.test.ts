/*
 * Checks how a plan's schedule is turned into form fields and back, without a window. The first
 * table goes from form to schedule and back again, the second reads rules that the form can show
 * only in part, and the third makes sure that an edit leaves the other parts of such a rule alone.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  automationScheduleFromPlan,
  buildAutomationRrule,
  changeRule,
} from '../../../src/renderer/settings/plans/schedule-form.ts'

/**
 * The start is 09:30 in Shanghai, which supplies the 30 minutes wherever a rule gives none.
 */
const stored = { trigger: 'schedule', rrule: '', onceAt: '', dtstart: '2025-01-01T01:30:00.000Z' } as const

// The fixed zone is eight hours ahead of UTC, so the last second of 31 January becomes 15:59:59 in
// UTC.
beforeEach(() => void vi.stubEnv('TZ', 'Asia/Shanghai'))
afterEach(() => void vi.unstubAllEnvs())

test.for([
  [{ time: '00:05' }, { rrule: 'FREQ=DAILY;BYHOUR=0;BYMINUTE=5' }],
  [{ unit: 'week', weekday: 'SU', runCount: '10' }, { rrule: 'FREQ=WEEKLY;BYDAY=SU;BYHOUR=9;BYMINUTE=0;COUNT=10' }],
  [{ untilDate: '2025-01-31' }, { rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0;UNTIL=20250131T155959Z' }],
  [{ tab: 'interval', intervalUnit: 'minute', intervalValue: '5' }, { rrule: 'FREQ=MINUTELY;INTERVAL=5' }],
  [{ tab: 'interval', intervalUnit: 'hour', intervalValue: '168' }, { rrule: 'FREQ=HOURLY;INTERVAL=168' }],
  [
    { tab: 'interval', intervalUnit: 'day', intervalValue: '1', runCount: '2' },
    { rrule: 'FREQ=DAILY;INTERVAL=1;COUNT=2' },
  ],
  [
    { tab: 'once', onceAtInput: '2025-03-01T14:05' },
    { onceAt: '2025-03-01T06:05:00.000Z', rrule: '' },
  ],
  [{ tab: 'idle' }, { trigger: 'idle' }],
  [{ tab: 'goal' }, { trigger: 'goal' }],
])('the form %o survives the way to a schedule and back', ([form, expected]) => {
  // Fields that a row leaves out come from the defaults, such as daily at 09:00.
  const schedule = buildAutomationRrule({ ...automationScheduleFromPlan(), ...form })
  expect(schedule).toMatchObject(expected!)
  expect(automationScheduleFromPlan({ ...stored, ...schedule })).toMatchObject(form!)
})

// Lists are shown by their first entry, 999 days are cut to 365, and two months become 60 days.
test.for([
  ['RRULE:freq=daily; byhour=7 ;byminute=5;count=3', { tab: 'periodic', time: '07:05', runCount: '3' }],
  ['FREQ=WEEKLY;BYDAY=WE,FR;BYHOUR=10', { unit: 'week', weekday: 'WE', time: '10:30' }],
  ['FREQ=DAILY;BYHOUR=8,20;BYMINUTE=0', { time: '08:00' }],
  ['FREQ=DAILY;INTERVAL=999', { tab: 'interval', intervalValue: '365' }],
  ['FREQ=HOURLY;UNTIL=20250131', { intervalUnit: 'hour', intervalValue: '1', untilDate: '2025-01-31' }],
  ['FREQ=MONTHLY;INTERVAL=2;BYHOUR=9,18', { tab: 'periodic', unit: 'day', time: '09:30', intervalValue: '60' }],
] as const)('the form comes as near to %s as it can', ([rrule, form]) => {
  expect(automationScheduleFromPlan({ ...stored, rrule })).toMatchObject(form)
})

const WORKDAYS = 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0'

test.for([
  [WORKDAYS, { time: '08:30' }, 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=8;BYMINUTE=30'],
  [`${WORKDAYS};COUNT=5`, { runCount: '', untilDate: '2025-01-31' }, `${WORKDAYS};UNTIL=20250131T155959Z`],
  ['FREQ=MONTHLY;BYMONTHDAY=1;BYHOUR=9', { time: '10:30' }, 'FREQ=MONTHLY;BYMONTHDAY=1;BYHOUR=10;BYMINUTE=30'],
  ['FREQ=DAILY;BYHOUR=8,20;BYMINUTE=0', { time: '07:30' }, 'FREQ=DAILY;BYHOUR=7,20;BYMINUTE=30'],
  ['FREQ=DAILY;INTERVAL=2;BYHOUR=7', { intervalValue: '3' }, 'FREQ=DAILY;INTERVAL=3;BYHOUR=7'],
] as const)('what the form can’t show of %s outlasts %o', ([rrule, change, expected]) => {
  const form = automationScheduleFromPlan({ ...stored, rrule })
  // Both rules come from the form, so their difference is the user's edit alone. With hours 8 and
  // 20, a change from 08:00 to 07:30 replaces the 8 and the minute, and 20 stays.
  const [before, now] = [form, { ...form, ...change }].map((values) => buildAutomationRrule(values).rrule)
  expect(changeRule(rrule, before!, now!)).toBe(expected)
})
