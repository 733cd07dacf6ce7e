// A reminder whose conversation is at work for another plan when its time comes.
import { expect, test, vi } from 'vitest'
import type { PlanRecord } from '../../../src/agent/plans/plan-record.ts'
import { createPlansStore } from '../../../src/agent/plans/plans-store.ts'
import { claimSessionTurn } from '../../../src/agent/turn/session-turns.ts'
import { createPlanTurns, type PlanTurnDeps } from '../../../src/entrances/plans/plan-turns.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('behind a long one its text is told, behind a short one it just follows', async () => {
  vi.useFakeTimers()
  const userData = tempDir()
  // `expect.fail` stands in as the callback, so the test fails if the store ever calls it.
  const plansStore = createPlansStore(userData, expect.fail)
  const told: string[] = []
  const { runPlan } = createPlanTurns({
    userData,
    plansStore,
    log: { info() {}, warn() {} },
    sessions: { ensurePlanSession: async (plan: PlanRecord) => plan },
    onEvent() {},
    onFinished() {},
    onHeldUp: ({ prompt }: PlanRecord) => told.push(prompt),
    isEnding: () => false,
  } as unknown as PlanTurnDeps)
  // The limit between short and long lies somewhere between these two waits: after 10 seconds
  // nothing is told, after 60 the text is.
  for (const [prompt, seconds] of [
    ['pills', 10],
    ['train', 60],
  ] as const) {
    // Another plan takes the turn of the session "chat" first, so runPlan finds it occupied.
    const news = claimSessionTurn('chat', { asker: { kind: 'plan', name: 'news' }, start() {} })
    const plan = plansStore.upsert({ prompt, rrule: 'FREQ=DAILY', sessionId: 'chat' })
    const withdrawn = new AbortController().signal
    // The run is not awaited yet. It waits for the turn that is only given up below, and the faked
    // clock moves only when the test moves it.
    const run = runPlan(plan, { dueAt: Date.now(), wanted: () => null, withdrawn })
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    // Gives up the turn, whereupon the held-up plan can run and its promise can settle.
    news[Symbol.dispose]()
    await run
  }
  vi.useRealTimers()
  expect(told).toEqual(['train'])
})
