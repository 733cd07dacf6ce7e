/*
 * Follows agent runs through the ledger: their traces, run records, plans and the request
 * snapshots kept beside them. A trace is saved in pieces from a given position, while the run
 * record holds status and state; the two have a status each and can differ. What a session shows
 * is put together from its latest run and that run's plan. Snapshots are numbered across sessions
 * and pruned as new ones are appended.
 */
import { expect, test, vi } from 'vitest'
import type { CoreParams } from '../../../src/foundation/core-client/core-protocol.ts'
import { openLedger } from './ledger.ts'

test('checkpoints replace the tail of a trace and keep the run record until the run is finished', async () => {
  const { call, session } = await openLedger()
  const sessionId = session.id
  // Replaces everything from index `traceFrom` on with `trace`. `more` comes last, so it can
  // override the status 'running'.
  const save = (traceFrom: number, trace: unknown[], more: Partial<CoreParams<'agent.trace_save'>> = {}) =>
    call('agent.trace_save', { runId: 'run', sessionId, traceFrom, trace, status: 'running', ...more })
  const stored = async () => (await call('agent.trace_get', { runId: 'run' }))?.trace

  // Nothing is stored yet, so starting at index 1 would leave a gap. The save is refused and
  // creates no run either, as the next line shows.
  expect(await save(1, ['b'])).toEqual({ ok: false, stale: true })
  expect(await call('agent.state_get', { sessionId })).toBeNull()
  expect(await save(0, [{ round: 1 }, 'b'], { stateSnapshot: { taskStage: '执行' } })).toEqual({ ok: true })
  // Index 0 stays and 'b' gives way to three entries. The null is an entry of its own and keeps
  // its place.
  expect(await save(1, ['B', null, 'd'])).toEqual({ ok: true })
  expect(await stored()).toEqual([{ round: 1 }, 'B', null, 'd'])
  // Cuts as well as writes: null and 'd' go, which leaves three entries. Index 4 is then beyond
  // the end, and the refused save leaves the trace as it was.
  expect(await save(2, ['C'])).toEqual({ ok: true })
  expect(await save(4, ['e'])).toEqual({ ok: false, stale: true })
  expect(await stored()).toEqual([{ round: 1 }, 'B', 'C'])
  // The snapshot was sent with one save only; later saves without it do not clear it.
  const running = { runId: 'run', status: 'running', stateSnapshot: { taskStage: '执行' }, plan: null, steps: [] }
  expect(await call('agent.state_get', { sessionId })).toMatchObject(running)

  // From here on the run has been given a status of its own, and the trace saves that follow may
  // not overwrite it.
  await call('agent.run_upsert', { id: 'run', status: 'pending_apply', assistantMessageId: 7 })
  await save(0, ['final'], { status: 'completed', messageId: 7 })
  // A late checkpoint still adds its entry at index 1, but its 'running' does not undo the
  // 'completed' of the trace.
  await save(1, ['late'])
  expect(await call('agent.state_get', { sessionId })).toMatchObject({ ...running, status: 'pending_apply' })
  expect(await call('agent.trace_get', { messageId: 7 })).toMatchObject({
    status: 'completed',
    trace: ['final', 'late'],
  })
  // An unknown run id in the list does not make the call fail.
  expect(await call('agent.traces_get', { runIds: ['run', 'none'] })).toMatchObject({ rows: { run: { runId: 'run' } } })
})

test('the state of a session is that of its latest run with its newest plan', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { call, session } = await openLedger()
  const sessionId = session.id
  for (const id of ['one', 'two']) {
    // Sets the runs 10 ms apart, so that 'two' is clearly the latest.
    vi.advanceTimersByTime(10)
    await call('agent.run_upsert', { id, sessionId, status: 'completed', summary: id })
  }
  const first = await call('agent.plan_save', { runId: 'two', sessionId, version: 1, summary: '草案', steps: [] })
  // The second step has neither id nor status. It gets its position as key, '2', and the status
  // 'pending'.
  const steps = [{ id: 'a', title: '查', status: 'done' }, { title: '改' }]
  // Saving the same version of the same run again overwrites that plan and gives back the same
  // answer as before.
  expect(await call('agent.plan_save', { runId: 'two', sessionId, version: 1, summary: '定稿', steps })).toEqual(first)
  expect(await call('agent.state_get', { sessionId })).toMatchObject({
    runId: 'two',
    plan: { ...first, summary: '定稿' },
    steps: [
      { step_key: 'a', step_number: 1, title: '查', status: 'done' },
      { step_key: '2', step_number: 2, title: '改', status: 'pending' },
    ],
  })
})

test('the work of a plan waits for the user also when the reviewer has refused it', async () => {
  const { call, session } = await openLedger()
  // Rows are run id, status and state snapshot. The plan is found through `planRunId`, so a
  // blocked run without one is not listed, nor is a completed run that has one.
  const stored = [
    ['accepted', 'pending_apply', { planRunId: 'plan-1' }],
    ['refused', 'blocked', { planRunId: 'plan-2' }],
    ['no plan', 'blocked', {}],
    ['without changes', 'completed', { planRunId: 'plan-3' }],
  ] as const
  for (const [id, status, stateSnapshot] of stored)
    await call('agent.run_upsert', { id, sessionId: session.id, status, stateSnapshot })
  const { plans } = await call('agent.plans_in_review', {})
  // Sorted because the order of the plans is not part of what is tested.
  expect(plans.map(({ runId }) => runId).sort()).toEqual(['plan-1', 'plan-2'])
})

test('request snapshots are pruned to the numbers given and say what the index contributed', async () => {
  const { call } = await openLedger()
  type Snapshot = CoreParams<'memory.request_snapshot_append'>
  const append = (sessionId: string, more: Partial<Snapshot>) =>
    call('memory.request_snapshot_append', { sessionId, messagesJson: '[1]', compacted: false, ...more } as Snapshot)
  // Only the `index` part of an audit is filled in, as that is what the summary counts.
  const audit = (index: object) => ({ contextAuditJson: JSON.stringify({ index }) })

  await append('s', { compacted: true, ...audit({ allow: true, code: 'auto', repoMap: true }) })
  await append('s', { compacted: true, ...audit({ allow: true, code: 'explicit', repoMap: false }) })
  await append('s', { contextAuditJson: 'broken' })
  await append('s', {})
  // All four rows count in `total`, but only the two with a readable audit count in `rounds`. The
  // broken JSON is passed over without an error.
  expect(await call('memory.request_snapshot_index_audit', {})).toMatchObject({
    rounds: 2,
    total: 4,
    repoMap: 1,
    codeAuto: 1,
    codeExplicit: 1,
  })
  const ids = async (sessionId: string) =>
    (await call('memory.request_snapshot_recent', { sessionId })).map(({ id }) => id)
  // The newest two, 5 and 4, stay. Of the older 3, 2 and 1, the last two are compacted and one
  // such may stay, which is 2. So 3 and 1 are pruned.
  expect(await append('s', { keepPerSession: 2, keepCompacted: 1 })).toEqual({ id: 5, pruned: 2, continuable: true })
  expect(await ids('s')).toEqual([5, 4, 2])
  // The total limit reaches across sessions: of 2, 4, 5 and 6 only the newest two remain. A
  // `keepPerSession` of 0 does not remove the row just written.
  expect(await append('t', { keepPerSession: 0, keepTotalRows: 2 })).toEqual({ id: 6, pruned: 2, continuable: true })
  expect([await ids('s'), await ids('t')]).toEqual([[5], [6]])
  const [head] = await call('memory.request_snapshot_recent', { sessionId: 't' })
  // The list leaves out the large message text; it has to be fetched by id.
  expect(head).not.toHaveProperty('messagesJson')
  expect(await call('memory.request_snapshot_get', { id: 6 })).toMatchObject({ messagesJson: '[1]' })
})
