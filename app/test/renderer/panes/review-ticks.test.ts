// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { PendingWorktreeRow } from '../../../src/renderer/panes/changes/plan/pending-row.ts'

test('what the user ticks while the plan is just ending outlasts the last reading', async () => {
  const changes = [{ changeId: 'kept' }, { changeId: 'refused' }, { changeId: 'chosen', conflict: true }]
  vi.stubGlobal('zolvia', { worktreePreviewRun: async () => ({ ok: true, changes }) })
  const { loadWorktreeReviewIfNeeded } = await import('../../../src/renderer/panes/changes/plan/review.ts')
  async function readTicks(live: boolean) {
    // The first call starts the load and resolves once its callback runs. The second returns the
    // loaded review at once, and its `accepted` set is the one the test edits in place.
    const row = { runId: 'r', sessionId: 's', live } as PendingWorktreeRow
    await new Promise<void>((loaded) => loadWorktreeReviewIfNeeded(row, loaded))
    return loadWorktreeReviewIfNeeded(row, () => {})!.accepted
  }

  const ticks = await readTicks(true)
  // A change marked `conflict` starts unticked, so the user must choose it.
  expect([...ticks]).toEqual(['kept', 'refused'])
  ticks.delete('refused')
  ticks.add('chosen')
  // The new reading lists all three changes again, yet must not reset the edited ticks.
  expect([...(await readTicks(false))]).toEqual(['kept', 'chosen'])
})
