// What becomes of a reminder whose time comes while the program is closed.
import { readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PlanRecord } from '../../../src/agent/plans/plan-record.ts'
import { bootPlansRuntime } from '../../../src/entrances/plans/runtime.ts'
import { bootHeadless } from '../../../src/headless/boot.ts'
import { createLogger } from '../../../src/headless/log.ts'
import { withoutPeers } from '../../fixtures/desktop/without-peers.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { until } from '../../fixtures/waiting.ts'

test('the next start tells once of a time that passed without the program, and does not run it late', async () => {
  tempHome()
  // Both starts share this directory, so the second one finds what the first has recorded.
  const userData = tempDir()
  withoutPeers(userData)
  const named: string[] = []
  async function start() {
    const boot = await bootHeadless({ userData, workspace: tempDir(), log: createLogger({ level: 'error' }) })
    const plans = bootPlansRuntime(boot, { onMissed: (missed) => named.push(...missed.map(({ id }) => id)) })
    onTestFinished(plans.stop)
    return boot
  }
  const path = join(userData, 'plans.json')
  const stored = (): PlanRecord[] => JSON.parse(readFileSync(path, 'utf8')).plans
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
  const base = { prompt: 'call the bank', createdAt: '2026-01-01T00:00:00Z', onceAt: hoursAgo(1) }
  const rule = { ...base, onceAt: '', dtstart: '2026-01-02T09:00:00' }
  // The first four were missed, the other six were not. The daily one began 25 hours ago and ran
  // then, so its next time was 24 hours later, one hour ago. "ran" has run since its time, and
  // "never-meant" was created only after its time had passed.
  const plans: Partial<PlanRecord>[] = [
    { ...base, id: 'missed' },
    { ...rule, id: 'counted', rrule: 'FREQ=DAILY;COUNT=1', dtstart: hoursAgo(1) },
    { ...rule, id: 'weekly', rrule: 'FREQ=WEEKLY', dtstart: hoursAgo(1) },
    { ...rule, id: 'daily', rrule: 'FREQ=DAILY', dtstart: hoursAgo(25), lastRunOk: true, lastRunAt: hoursAgo(25) },
    { ...rule, id: 'moved-here-later', rrule: 'FREQ=WEEKLY', dtstart: hoursAgo(3) },
    { ...rule, id: 'hourly', rrule: 'FREQ=HOURLY' },
    { ...rule, id: 'never', rrule: 'every day' },
    { ...base, id: 'ran', lastRunOk: false, lastRunAt: hoursAgo(0.5) },
    { ...base, id: 'off', enabled: false },
    { ...base, id: 'never-meant', createdAt: hoursAgo(0.5) },
  ]
  writeFileSync(path, JSON.stringify({ version: 1, plans }))

  // Writing the file has just set its time to now, so it is put back two hours afterwards. Times
  // since then count as missed: one hour ago is told, while the three hours of "moved-here-later"
  // lie before it and are not.
  utimesSync(path, new Date(), new Date(hoursAgo(2)))
  // The second round must leave the records as they are and add no name to the notice.
  for (let starts = 0; starts < 2; starts++) {
    const { gateway, stop } = await start()
    const missed = { lastRunSummary: expect.stringContaining('到点时程序没有运行') }
    // A plan that had never run is marked as failed. The daily one keeps the time and the success
    // of its real last run, and only its summary changes.
    const [first, again] = [
      { ...missed, lastRunOk: false },
      { ...missed, lastRunAt: plans[3]!.lastRunAt, lastRunOk: true },
    ]
    await until(() => stored().slice(0, 4)).toMatchObject([first, first, first, again])
    // No session exists, which shows that none of the missed plans was run late.
    expect(await gateway.invokeRpc('memory.sessions_list', {})).toEqual([])
    await stop()
  }
  expect(named, 'in one notice').toEqual(['missed', 'counted', 'weekly', 'daily'])
  // A plan without a last run must still have null there, and "ran" must keep the time it came
  // with.
  expect(stored().slice(4)).toMatchObject(plans.slice(4).map(({ lastRunAt = null }) => ({ lastRunAt })))
})
