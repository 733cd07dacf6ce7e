/*
 * Runs the heartbeat runtime against real files in a temporary folder, with a fake clock and a
 * function in place of the model's turn. That function gets a wake with its state, an abort signal
 * and callbacks, and the tests then check what the runtime reports and what it left on disk.
 * Starting again with the same folder counts as a restart, because the state is read back from
 * there. The clock must be faked before a runtime starts, and a runtime must be stopped before the
 * next one takes over its folder.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAliveRuntime, type Wake } from '../../../src/entrances/alive/runtime.ts'
import { appendNote, readNote } from '../../../src/entrances/alive/senses/drawer.ts'
import { dayKey } from '../../../src/entrances/alive/vitals/state.ts'
import { deedOf } from '../../../src/entrances/alive/wake/deeds.ts'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../src/foundation/base/durations.ts'
import { recordLlmUsage } from '../../../src/foundation/llm/llm-complete.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

// One minute past midnight local time, so that 13 and 11 hours together end just after the next
// midnight. Months count from 0, so 2 is March.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 1, 0, 1) }))
afterEach(() => void vi.useRealTimers())

function startRuntime(userData: string, turnRunner: (wake: Wake) => Promise<string | null>) {
  const runtime = createAliveRuntime({ userData, log() {}, onNotice() {}, turnRunner })
  runtime.start()
  return runtime
}

test('a month of a greedy model, restarts and a jumping clock keeps the allowances and the sizes of the files', async () => {
  const userData = tempDir()
  // Keyed by the day the runtime itself believes in, since its allowances are counted by that and
  // the clock jumps.
  const days = new Map<string, { wakes: number; tokens: number }>()
  const ROUND_TOKENS = 20_000
  let wakes = 0
  let isEndless = false

  // Asks for more than it should get in every respect: long loops, intents and notes, and as many
  // tokens as it is given.
  async function greedy({ state, signal, applyDecision, burnTokens, recordEvent }: Wake) {
    const day = days.get(state.dayKey) ?? { wakes: 0, tokens: 0 }
    days.set(state.dayKey, day)
    day.wakes++
    const loops = Array.from({ length: 9 }, (_, n) => ({ text: `${wakes} ${n} ${'长'.repeat(500)}`, weight: 3 }))
    wakes++
    applyDecision({ decision: 'ACT', intent: '因'.repeat(900), loops })
    appendNote(userData, '记'.repeat(900), Date.now())
    for (let n = 0; n < 6; n++) recordEvent({ kind: 'ACTION', tool: 'host_exec', ok: true })
    // The loop never awaits, so no timer can fire inside it. On endless days only burnTokens
    // itself can bring the abort, once the budget is used up.
    do {
      day.tokens += ROUND_TOKENS
      burnTokens(ROUND_TOKENS)
    } while (isEndless && !signal.aborted)
    return signal.aborted ? null : 'done'
  }

  let runtime = startRuntime(userData, greedy)
  const { cfg } = runtime
  // Shifts of the clock by day of the loop, applied while the runtime is stopped. On day 3 it goes
  // from 13:01 back to 23:01 of the day before.
  const jumps = new Map([
    [3, -14 * HOUR_MS],
    [9, 400 * DAY_MS],
    [11, -400 * DAY_MS],
    [20, -30 * HOUR_MS],
  ])
  for (let day = 0; day < 30; day++) {
    const before = wakes
    isEndless = day % 10 === 5
    await vi.advanceTimersByTimeAsync(13 * HOUR_MS)
    await runtime.stop()
    // A timer left after the stop would go on waking beside the next runtime.
    expect(vi.getTimerCount()).toBe(0)
    vi.setSystemTime(Date.now() + (jumps.get(day) ?? 0))
    runtime = startRuntime(userData, greedy)
    await vi.advanceTimersByTimeAsync(11 * HOUR_MS)
    // Day 9 put the clock 400 days ahead and day 11 took it back, so the stored state has seen
    // dates far in the future. Waiting for them would mean no wakes for a year.
    if (day === 12) expect(wakes, 'after a clock that was a year ahead').toBeGreaterThan(before)
  }
  await runtime.stop()

  const most = (field: 'wakes' | 'tokens') => Math.max(...[...days.values()].map((day) => day[field]))
  // Equality shows that the allowance is reached and not passed. For tokens it also relies on the
  // budget being a multiple of ROUND_TOKENS; otherwise the last round would overshoot it.
  expect(most('wakes')).toBe(cfg.wakeMaxPerDay)
  expect(most('tokens')).toBe(cfg.dailyTokenBudget)
  const file = (name: string) => join(userData, 'alive', name)
  const lineCount = (name: string) => readFileSync(file(name), 'utf8').trimEnd().split('\n').length
  // Makes sure that enough was written for the limits below to mean something.
  expect(wakes * 9).toBeGreaterThan(2000)
  expect(lineCount('events.jsonl')).toBeLessThanOrEqual(2000)
  expect(lineCount('history.jsonl')).toBeLessThanOrEqual(4000)
  expect(statSync(file('state.json')).size).toBeLessThan(40_000)
  expect(readNote(userData).length).toBeLessThanOrEqual(32_768)
  // When old notes are cut away, the file must still begin with a whole entry. Each entry of 900
  // characters was shortened to 600.
  expect(readNote(userData)).toMatch(/^- \[\d{4}-\d\d-\d\d \d\d:\d\d\] 记{600}\n/)
  expect(readdirSync(file('.')).sort()).toEqual(['events.jsonl', 'history.jsonl', 'state.json', 'workspace'])
  const { samples, total } = runtime.history({ points: 240 })
  expect([samples.length, total > 1000, dayKey(samples.at(-1)!.ts)]).toEqual([240, true, dayKey(Date.now())])
  // The intent is the model's own reasoning and must not show in what the runtime reports.
  expect(JSON.stringify([runtime.status(), runtime.decisions(200)])).not.toContain('因')
})

test('left alone it settles, wakes by itself within hours, and knows whether somebody is there', async () => {
  const loads: number[] = []
  const runtime = startRuntime(tempDir(), async ({ load }) => {
    loads.push(load)
    // Recorded after an await, to show that a call is still known as the wake's own then. It adds
    // nothing to the load, while the four calls made outside a wake raise it to 0.5.
    await Promise.resolve().then(() => recordLlmUsage({}, 'its own call'))
    return ''
  })
  await vi.advanceTimersByTimeAsync(9 * HOUR_MS)
  // The empty answer came without applyDecision, so the log adds WAKE_NO_DECISION after the end of
  // the wake.
  expect(
    runtime
      .decisions(50)
      .map(({ kind }) => kind)
      .slice(0, 5),
  ).toEqual(['BIRTH', 'PHASE', 'WAKE', 'WAKE_END', 'WAKE_NO_DECISION'])
  await runtime.wakeNow()
  for (let call = 0; call < 4; call++) recordLlmUsage({}, 'the user’s')
  await runtime.wakeNow()
  expect(loads.slice(-2)).toEqual([0, 0.5])
  await runtime.stop()
})

test('a wake that hangs is ended by its time-out, by the switch, and by a reset that it leaves no trace of', async () => {
  const userData = tempDir()
  const runtime = startRuntime(userData, async ({ signal, applyDecision, burnTokens }) => {
    // Stays until it is aborted and then still decides and burns tokens, as a model's late answer
    // would.
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    applyDecision({ decision: 'ACT' })
    burnTokens(5)
    return null
  })
  const timedOut = runtime.wakeNow()
  // Only one wake runs at a time; a second is refused at once and not queued.
  expect(await runtime.wakeNow()).toEqual({ ok: false, error: '上一轮还没结束' })
  await vi.advanceTimersByTimeAsync(15 * MINUTE_MS)
  expect(await timedOut).toEqual({ ok: false, error: '已中止：这一轮超时了' })

  void runtime.wakeNow()
  await runtime.stop()
  // Two aborted wakes burned 5 tokens each, and these count although the wakes failed. The refused
  // one is not counted.
  expect(runtime.status()).toMatchObject({ running: false, totalTokens: 10, wakeCountToday: 2 })
  expect(await runtime.wakeNow()).toEqual({ ok: false, error: '生命模式未启用' })

  runtime.start()
  const outlived = runtime.wakeNow()
  // The late decision and tokens arrive after the files are gone. Writing them would bring the old
  // state back.
  runtime.reset()
  await outlived
  expect(readdirSync(join(userData, 'alive'))).toEqual([])
  await runtime.stop()
})

// Broken JSON, another version, and valid JSON with an unusable entry: all three must lead to a
// new birth.
test.each(['{"version":1,"ten', '{"version":2}', '{"version":1,"loops":[null]}'])(
  'a state file of %s is kept aside, and a torn line costs only itself',
  async (text) => {
    const userData = tempDir()
    const dir = join(userData, 'alive')
    mkdirSync(dir)
    writeFileSync(join(dir, 'state.json'), text)
    // The torn line has no line break at its end, so the next entry must not be glued to it, or
    // BIRTH would be lost too.
    appendFileSync(join(dir, 'events.jsonl'), '{"kind":"WA')
    const runtime = startRuntime(userData, async () => '')
    await runtime.stop()
    expect(runtime.decisions(5)).toMatchObject([{ kind: 'BIRTH' }])
    const kept = readdirSync(dir).find((name) => name.includes('.corrupt-'))!
    expect(readFileSync(join(dir, kept), 'utf8')).toBe(text)
  },
)

test('a link in place of the drawer leads to no other file', () => {
  const userData = tempDir()
  const secret = join(userData, 'secret')
  writeFileSync(secret, 'key')
  mkdirSync(join(userData, 'alive/workspace'), { recursive: true })
  symlinkSync(secret, join(userData, 'alive/workspace/note.md'))
  expect(readNote(userData)).toBe('')
  expect(appendNote(userData, ' \r\n', Date.now())).toEqual({ ok: false, error: '内容为空' })
  appendNote(userData, 'one\n\n\ntwo', Date.now())
  // The note went into a file of its own and not through the link, since the other file still
  // holds 'key'. The line breaks became one space, because a note is one line.
  expect([readNote(userData), readFileSync(secret, 'utf8')]).toEqual(['- [2026-03-01 00:01] one two\n', 'key'])
})

// An error in the result makes `ok` false even without an `ok` field. `bash` is logged as
// host_exec, and its command of 500 characters is cut to 160.
test.each([
  ['fs_edit', { filePath: 'a', newString: 'code' }, {}, { tool: 'fs_edit', ok: true, target: 'a' }],
  ['web_fetch', { url: 'u' }, { error: 'refused' }, { ok: false, target: 'u' }],
  ['bash', { command: 'x'.repeat(500) }, { ok: true }, { tool: 'host_exec', target: 'x'.repeat(160) }],
  ['camera_look', {}, { errorCode: 'SENSE_DISABLED' }, { kind: 'EYE', ok: false, errorCode: 'SENSE_DISABLED' }],
])('the log entry of %s', (name, args, result, expected) => {
  expect(deedOf(name, args, result)).toMatchObject(expected)
})
