// The real store, claims and scheduler on a clock of the test's own.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPlanClaims } from '../../../src/agent/plans/plan-claims.ts'
import { createPlansStore } from '../../../src/agent/plans/plans-store.ts'
import { scheduleFacts } from '../../../src/agent/plans/recurrence.ts'
import { createPlansScheduler, type PlanStart } from '../../../src/agent/plans/scheduler.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const AT_NINE = 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0'

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Moves the date without firing timers, as when a machine has slept or its clock is set.
 */
const setClock = (time: string) => vi.setSystemTime(new Date(time))

beforeEach(() => {
  vi.stubEnv('TZ', 'UTC')
  vi.useFakeTimers({ now: new Date('2027-01-04T08:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

/** One process on a data directory. */
function startProgram(dir = tempDir(), runs: string[] = []) {
  // Read afresh as the program goes on, so a test can change it halfway. A promise in `hold` keeps
  // a run open, `isOk` decides how it ends, and `start` is what the latest run was given.
  const state = {
    start: undefined as PlanStart | undefined,
    isBusy: false,
    hold: undefined as Promise<void> | undefined,
    isOk: true,
    reports: [] as string[],
  }
  const store = createPlansStore(dir, (message) => state.reports.push(message))
  const scheduler = createPlansScheduler({
    getPlans: store.list,
    claims: createPlanClaims(dir),
    isBusy: () => state.isBusy,
    idlePollMs: MINUTE,
    idleQuietMs: 5 * MINUTE,
    log: (line) => expect.fail(line),
    async runPlan(plan, start) {
      state.start = start
      // Noted before the hold, so a run that is still open shows too. The time is in UTC to the
      // minute, like 01-04T09:00, whatever zone is set.
      runs.push(`${plan.name} ${new Date().toISOString().slice(5, 16)}`)
      await state.hold
      store.updateRunResult(plan, { ok: state.isOk })
      return { ok: state.isOk }
    },
  })
  scheduler.reload()
  // Fields with an `id` change that plan, others make a new one. The reload shows it to the
  // scheduler at once instead of at its next look.
  function add(name: string, fields: object) {
    const plan = store.upsert({ name, prompt: 'p', ...fields })
    scheduler.reload()
    return plan
  }
  return { dir, runs, state, store, add, runNow: scheduler.runNow, clearAll: scheduler.clearAll }
}

// Each row has a zone, a rule, the present moment and the expected start in UTC. Nine in New York
// is 13:00Z on 14 March, when summer time has begun, and not 14:00Z. An UNTIL that is a bare day
// lets in that whole local day: 20:00 on the 4th in New York is 01:00Z on the 5th and still
// counts. 30 February never comes, so the search through a rule of every second must end without a
// result.
test.for([
  ['Asia/Shanghai', AT_NINE, '2027-01-04T00:00Z', '2027-01-04T01:00'],
  [
    'Asia/Shanghai',
    'rrule:freq=daily;byhour=20;byminute=0;UNTIL=20270104T155959Z',
    '2027-01-04T00:00Z',
    '2027-01-04T12:00',
  ],
  ['America/New_York', AT_NINE, '2027-03-13T15:00Z', '2027-03-14T13:00'],
  ['America/New_York', 'FREQ=DAILY;BYHOUR=20;BYMINUTE=0;UNTIL=20270104', '2027-01-04T15:00Z', '2027-01-05T01:00'],
  [
    'America/New_York',
    'FREQ=DAILY;BYHOUR=20;BYMINUTE=0;UNTIL=20270104T210000',
    '2027-01-04T15:00Z',
    '2027-01-05T01:00',
  ],
  // A time that is skipped comes after the change; one that is repeated comes once, and the plan lives on.
  ['America/New_York', 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2027-03-14T05:00Z', '2027-03-14T07:30'],
  ['Europe/Berlin', 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2027-03-28T00:00Z', '2027-03-28T01:30'],
  ['America/New_York', 'FREQ=DAILY;BYHOUR=1;BYMINUTE=30', '2027-11-07T06:10Z', '2027-11-08T06:30'],
  ['UTC', `${AT_NINE};COUNT=3`, '2027-01-03T09:01Z', undefined],
  [
    'UTC',
    'FREQ=MONTHLY;BYMONTHDAY=28,29,30,31;BYSETPOS=-1;BYHOUR=9;BYMINUTE=0',
    '2027-02-01T00:00Z',
    '2027-02-28T09:00',
  ],
  ['UTC', 'FREQ=SECONDLY;BYMONTH=2;BYMONTHDAY=30', '2027-01-04T00:00Z', undefined],
  ['UTC', 'every day', '2027-01-04T00:00Z', undefined],
])('next run in %s of %s after %s', ([zone, rrule = '', now = '', next]) => {
  vi.stubEnv('TZ', zone)
  // COUNT=3 from this start is used up by the 1st, 2nd and 3rd, so a minute after the third
  // nothing is left.
  const plan = { enabled: true, onceAt: '', rrule, dtstart: '2027-01-01T00:00:00Z' }
  expect(scheduleFacts(plan, Date.parse(now))?.nextAt.slice(0, 16)).toBe(next)
})

test('an occurrence has one run: with two programs, after a restart, and when the clock is set back', async () => {
  const one = startProgram()
  const two = startProgram(one.dir, one.runs)
  const { id } = one.add('a', { rrule: AT_NINE })
  await pass(2 * HOUR)
  expect(one.runs).toEqual(['a 01-04T09:00'])

  // The clock passes nine a second time, for a new program and for `two`, which has never stopped.
  // The claim of the first run has to hold for both.
  setClock('2027-01-04T08:30Z')
  one.clearAll()
  const restarted = startProgram(one.dir, one.runs)
  await pass(HOUR)
  expect(one.runs).toHaveLength(1)

  // The other program has learnt of the plan by itself, and neither overwrites what the other stores.
  restarted.clearAll()
  two.store.upsert({ name: 'b', prompt: 'p', onceAt: '2020-01-01T00:00Z' })
  one.store.upsert({ ...one.store.get(id), name: 'renamed' })
  await pass(24 * HOUR)
  expect(one.runs).toEqual(['a 01-04T09:00', 'renamed 01-05T09:00'])
  expect(two.store.list().map(({ name }) => name)).toEqual(['renamed', 'b'])
})

test('nothing fires early; a sleep is made up for once, a time without the program not at all', async () => {
  const program = startProgram()
  // This is 37 days ahead, while a timer of Node holds at most 2^31-1 ms, about 24.8 days, and
  // fires at once when given more. The wait can't be one single timer.
  const once = program.add('far', { onceAt: '2027-02-10T12:00:00' })
  await pass(Date.parse('2027-02-10T12:00Z') - Date.now() - 1)
  expect(program.runs).toEqual([])
  await pass(1)
  expect(program.runs.splice(0)).toEqual(['far 02-10T12:00'])
  expect(program.store.get(once.id)?.enabled).toBe(false)

  program.add('a', { rrule: AT_NINE })
  // Four nines pass in the jump, on the 11th to the 14th. They get one run, at the first look
  // after waking, and it stands for the newest.
  setClock('2027-02-14T15:00Z')
  await pass(HOUR)
  expect(program.runs.splice(0)).toEqual(['a 02-14T15:01'])
  expect(program.state.start?.dueAt, 'that of today').toBe(Date.parse('2027-02-14T09:00Z'))

  // From here no program is open. The nines of the 15th to the 20th are not made up for, and the
  // next run is that of the 21st.
  program.clearAll()
  setClock('2027-02-20T10:00Z')
  startProgram(program.dir, program.runs)
  await pass(24 * HOUR)
  expect(program.runs).toEqual(['a 02-21T09:00'])
})

// 4 January 2027 is a Monday, and the program closes at 08:00 that day. By Wednesday evening the
// times of Monday and Tuesday are missed and Tuesday's is named; on the next Monday morning it is
// Friday's.
test.for([
  ['BYDAY=MO,TU;BYHOUR=20', '2027-01-06T22:00Z', '2027-01-05T20:00Z'],
  ['BYDAY=MO,TU,WE,TH,FR;BYHOUR=20', '2027-01-11T08:00Z', '2027-01-08T20:00Z'],
])('the newest of the times that were missed is named: %s, started %s', ([days, start, missed]) => {
  const { add, dir } = startProgram()
  const plan = add('bins', { rrule: `FREQ=WEEKLY;${days};BYMINUTE=0` })
  const closedAt = Date.now()
  expect(createPlanClaims(dir).missedTime(plan, Date.parse(start!), closedAt)).toBe(Date.parse(missed!))
})

test('a clock that was ahead at the start, until it was set, takes no run away', async () => {
  const { add, clearAll, dir, runs } = startProgram()
  const plan = add('a', { rrule: AT_NINE })
  add('once', { onceAt: '2027-01-04T09:00:00' })
  clearAll()
  const closedAt = Date.now()
  setClock('2027-01-04T09:30Z')
  startProgram(dir, runs)
  // By the wrong clock nine has been missed, and naming it must leave it open: once the clock is
  // back at 08:30, both plans still run at nine.
  expect(createPlanClaims(dir).missedTime(plan, Date.now(), closedAt)).toBe(Date.parse('2027-01-04T09:00Z'))
  setClock('2027-01-04T08:30Z')
  await pass(HOUR)
  expect(runs).toEqual(['a 01-04T09:00', 'once 01-04T09:00'])
})

test('a traveller is reminded by the clock of the new place', async () => {
  const { add, runs } = startProgram()
  add('a', { rrule: AT_NINE, dtstart: '2027-01-01T00:00Z' })
  vi.stubEnv('TZ', 'America/New_York')
  await pass(24 * HOUR)
  expect(runs).toEqual(['a 01-04T14:00'])
  setClock('2027-01-05T15:30Z') // asleep on the way, past nine by the clock of the old place
  // 15:30Z is 10:30 in New York but 07:30 in Los Angeles, so nine is still to come there, at
  // 17:00Z, and nothing is made up for on waking.
  vi.stubEnv('TZ', 'America/Los_Angeles')
  await pass(2 * HOUR)
  expect(runs).toEqual(['a 01-04T14:00', 'a 01-05T17:00'])
})

test('a journey takes no run away', async () => {
  const { add, runs } = startProgram()
  add('watch', { rrule: 'FREQ=HOURLY' })
  await pass(2 * HOUR)
  // Compared by wall clock, the next hour would seem far off; the runs go on at 11:00Z and 12:00Z.
  vi.stubEnv('TZ', 'America/New_York') // where it is five again
  await pass(2 * HOUR)
  expect(runs.splice(0)).toEqual(['watch 01-04T09:00', 'watch 01-04T10:00', 'watch 01-04T11:00', 'watch 01-04T12:00'])
  add('call', { onceAt: '2027-01-04T09:00:00' })
  // Saved in New York, the time meant 14:00Z; in London it means 09:00Z, three hours ago. The plan
  // runs at the next look rather than being dropped.
  vi.stubEnv('TZ', 'Europe/London') // where nine has passed
  await pass(2 * MINUTE)
  expect(runs).toEqual(['call 01-04T12:01'])
})

test.for([
  ['DTSTART=20270111;FREQ=WEEKLY;INTERVAL=2;BYDAY=MO;BYHOUR=9;BYMINUTE=0', '2027-01-11'],
  ['DTSTART=20270105;FREQ=DAILY;INTERVAL=2;BYHOUR=9;BYMINUTE=0', '2027-01-05'],
] as const)('on a journey too, %s comes on its own days', ([rrule, first]) => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  const plan = startProgram().store.upsert({ prompt: 'p', rrule }, { mustRun: true })
  // For the first rule, midnight of the 11th in Shanghai is 16:00Z on the 10th. Kept as a mere
  // instant, the start would fall on the 10th further west and could shift which weeks count.
  for (const zone of ['Asia/Shanghai', 'Europe/London', 'America/Los_Angeles']) {
    vi.stubEnv('TZ', zone)
    expect(scheduleFacts(plan)?.nextAt.slice(0, 10), zone).toBe(first)
  }
})

test('a rule of every second runs once a minute, and never beside itself', async () => {
  const program = startProgram()
  const { id } = program.add('a', { rrule: 'FREQ=SECONDLY' })
  await pass(3 * MINUTE)
  expect(program.runs.splice(0)).toHaveLength(3)

  const end = Promise.withResolvers<void>()
  program.state.hold = end.promise
  const run = program.runNow(id)
  await pass(5 * MINUTE)
  await expect(startProgram(program.dir).runNow(id)).rejects.toThrow('计划正在执行')
  await expect(program.runNow('nobody')).rejects.toThrow('计划不存在')
  end.resolve()
  await run
  expect(program.runs).toHaveLength(1)
})

test('a single time that is written into the file half a minute ahead has its run, and one that is over has none', async () => {
  const { dir, runs } = startProgram()
  await pass(10_000)
  const plans = ['2027-01-04T08:00:40', '2027-01-04T07:59:00'].map((onceAt) => ({ name: onceAt, prompt: 'p', onceAt }))
  // Written past the store and without a reload, as by hand. At 08:00:10 the first time is still
  // ahead and is picked up at 08:01; the second lies before the program began.
  writeFileSync(join(dir, 'plans.json'), JSON.stringify({ plans }))
  await pass(HOUR)
  expect(runs).toEqual(['2027-01-04T08:00:40 01-04T08:01'])
})

test('a single time that the plan is given while it runs is kept', async () => {
  const { add, runs, state, store } = startProgram()
  const end = Promise.withResolvers<void>()
  state.hold = end.promise
  const { id } = add('a', { onceAt: '2027-01-04T09:00:00' })
  await pass(HOUR)
  // The end of the nine o'clock run turns off a plan with a single time, but it must notice that
  // the plan has another one by now. Otherwise noon would be lost.
  add('a', { id, onceAt: '2027-01-04T12:00:00' })
  end.resolve()
  await pass(5 * HOUR)
  expect(runs).toEqual(['a 01-04T09:00', 'a 01-04T12:00'])
  expect(store.get(id)?.enabled).toBe(false)
})

test('a run is withdrawn when its plan is to begin later, and not by other words', async () => {
  const { add, state } = startProgram()
  const end = Promise.withResolvers<void>()
  state.hold = end.promise
  const { id } = add('bins', { rrule: AT_NINE })
  await pass(HOUR)
  add('paper bins', { id, rrule: AT_NINE })
  expect(state.start?.withdrawn.aborted).toBe(false)
  add('bins', { id, rrule: AT_NINE, dtstart: '2027-01-11T00:00Z' })
  expect(state.start?.withdrawn.aborted).toBe(true)
  end.resolve()
})

test('a count counts the runs to come, and a save does not refill it', async () => {
  const { add, runs, store } = startProgram()
  // Counted from the start on the 3rd, two runs would end on the 4th. They are counted from the
  // save, so the 4th and the 5th have one.
  const { id } = add('a', { rrule: `${AT_NINE};COUNT=2`, dtstart: '2027-01-03T00:00Z' })
  await pass(2 * HOUR)
  // The same rule in other letters is no new rule: two fresh runs would reach the 6th. What runs
  // have recorded isn't changed by a save either, so 7 and false are dropped.
  add('a', { id, rrule: ` ${AT_NINE};count=2`.toLowerCase(), attempt: 7, lastRunOk: false })
  add('old', {
    id: add('old', { rrule: AT_NINE, enabled: false, dtstart: '2026-01-01T00:00Z' }).id,
    rrule: `${AT_NINE};COUNT=1`,
  })
  expect(store.get(id)).toMatchObject({ attempt: 0, lastRunOk: true })
  await pass(72 * HOUR)
  expect(runs).toEqual(['a 01-04T09:00', 'a 01-05T09:00', 'old 01-05T09:00'])
  expect(store.get(id)?.enabled).toBe(false)
})

test.for([
  ['FREQ=DAILY;BYHOUR=18;BYMINUTE=0;COUNT=5', '18', '17', '2027-01-04T17:00'],
  ['DTSTART=20270114T180000;FREQ=WEEKLY;INTERVAL=2;BYDAY=TH;BYHOUR=18;BYMINUTE=0', '18', '17', '2027-01-14T17:00'],
  ['FREQ=WEEKLY;BYDAY=SU;BYHOUR=18;BYMINUTE=0;COUNT=3', 'SU', 'WE', '2027-01-06T18:00'],
] as const)('before it has begun, %s with %s made %s skips no time', ([rrule, old, now, first]) => {
  const { store } = startProgram()
  const plan = store.upsert({ prompt: 'p', rrule }, { mustRun: true })
  // The start must not be pinned to the first time of the old rule: Sunday the 10th would hide
  // Wednesday the 6th, and 18:00 would hide 17:00 of the same day.
  const changed = store.upsert({ ...plan, rrule: plan.rrule.replace(old, now) }, { mustRun: true })
  expect(scheduleFacts(changed)?.nextAt.slice(0, 16)).toBe(first)
})

test('a due goal runs as soon as nothing else does, an idle plan only after the quiet time', async () => {
  const { add, runs, store, state } = startProgram()
  add('idle', { trigger: 'idle' })
  const goal = add('goal', { trigger: 'goal' })
  state.isBusy = true
  await pass(10 * MINUTE)
  state.isBusy = false
  await pass(MINUTE)
  // Puts the goal off past the end of the test. Its run at 08:11 also restarts the quiet time, so
  // the idle plan follows five minutes later, at 08:16.
  store.scheduleNextAttempt(goal.id, HOUR)
  await pass(30 * MINUTE)
  expect(runs).toEqual(['goal 01-04T08:11', 'idle 01-04T08:16'])
})

test('an idle plan that fails all weekend is tried a few times, and at once when a plan has been changed', async () => {
  const program = startProgram()
  program.state.isOk = false
  program.add('idle', { trigger: 'idle' })
  await pass(48 * HOUR)
  // The pauses double: 5, 10, then 20 minutes.
  expect(program.runs.slice(0, 4)).toEqual([
    'idle 01-04T08:05',
    'idle 01-04T08:10',
    'idle 01-04T08:20',
    'idle 01-04T08:40',
  ])
  expect(program.runs.splice(0).length).toBeLessThan(12)
  program.state.isOk = true
  program.add('other', { rrule: 'FREQ=YEARLY' })
  await pass(2 * MINUTE)
  expect(program.runs).toHaveLength(1)
})

test('a damaged file is kept and reported, and what can never run is refused', () => {
  const dir = tempDir()
  writeFileSync(join(dir, 'plans.json'), '{"plans": [{"name": "mine"')
  const { add, state, store } = startProgram(dir)
  add('a', { trigger: 'idle' })
  const kept = readdirSync(dir).find((name) => name.startsWith('plans.json.damaged-'))!
  expect(readFileSync(join(dir, kept), 'utf8')).toContain('mine')
  expect(state.reports).toEqual([expect.stringContaining(kept)])

  expect(() => add('b', {})).toThrow('rrule 或 onceAt 至少填一项')
  expect(() => add('b', { trigger: 'idle', prompt: ' ' })).toThrow('prompt 必填')
  expect(() => add('b', { trigger: 'goal', goal: { checks: ['x'.repeat(2001)] } })).toThrow('超过 2000 字符')
  expect(store.list()).toHaveLength(1)
})

test('a single day begins by the clock of this place', () => {
  vi.stubEnv('TZ', 'America/New_York')
  const { store } = startProgram()
  // JavaScript reads a bare date as midnight UTC, which is 19:00 on 31 January in New York;
  // expected is local midnight, 05:00Z.
  const plan = store.upsert({ prompt: 'rent', onceAt: '2027-02-01' }, { mustRun: true })
  expect(scheduleFacts(plan)?.nextAt).toBe('2027-02-01T05:00:00.000Z')
})

test('"every other week" counts from the day that the rule names', () => {
  const { store } = startProgram()
  const nextOf = (rrule: string) =>
    scheduleFacts(store.upsert({ prompt: 'paper bin', rrule }, { mustRun: true }))?.nextAt.slice(0, 16)
  const every = 'FREQ=WEEKLY;INTERVAL=2;BYDAY=TH'
  expect(nextOf(`${every};BYHOUR=18;BYMINUTE=0`)).toBe('2027-01-07T18:00')
  expect(nextOf(`DTSTART=20270114;${every};BYHOUR=18;BYMINUTE=0`)).toBe('2027-01-14T18:00')
  // 31 December is a Thursday, so two weeks on is the 14th, and the 7th is an off week. The rule
  // names no hour and takes 18:00 from DTSTART.
  expect(nextOf(`DTSTART;TZID=UTC:20261231T180000\nRRULE:${every}`)).toBe('2027-01-14T18:00')
  expect(() => nextOf(`DTSTART=next week;${every}`)).toThrow(expect.objectContaining({ code: 'PLAN_RULE_UNSUPPORTED' }))
})
