// The run coordinator, the checkpoint files, and the rule for several attempts.
import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  deleteCheckpoint,
  listCheckpoints,
  loadCheckpoint,
  saveCheckpoint,
} from '../../../src/agent/planner/checkpoint-store.ts'
import { AgentRunCoordinator } from '../../../src/agent/planner/coordinator.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('tasks time out by their policy, and a cancelled run takes no more', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const coordinator = new AgentRunCoordinator()
  const { runId } = coordinator.startRun({})
  // The first and third have no worker and go to A, as does 'G'. 'c-bn2' is accepted and put in
  // capitals.
  const specs = [
    { timeoutMs: 1000 },
    { worker: 'c-bn2', timeoutMs: 5000, exceptionPolicy: 'escalate' } as const,
    { timeoutMs: 5000 },
    { worker: 'G' },
  ]
  // All four ask for the same id, yet must end with different states, so the later calls use the
  // id of the returned task and not the requested one.
  const tasks = specs.map((spec) => coordinator.enqueueTask(runId, { taskId: 'same', ...spec }).task)
  for (const { taskId } of tasks) coordinator.markTaskRunning(runId, taskId)
  coordinator.completeTask(runId, tasks[2]!.taskId, 'done')
  // The first task fails at 1000 ms under the default policy and the second escalates at 5000 ms.
  // The third is already completed, so its own limit at 5000 ms must not change it. The fourth has
  // no limit and is still running when the run is cancelled.
  vi.advanceTimersByTime(5000)
  coordinator.cancelRun(runId)
  coordinator.endRun(runId)

  expect(tasks.map(({ roleId, status }) => `${roleId} ${status}`)).toEqual([
    'A failed',
    'C-BN2 timeout',
    'A completed',
    'A cancelled',
  ])
  expect(coordinator.getTrace(runId)).toMatchObject({
    status: 'cancelled',
    pendingArbitration: { taskId: tasks[1]!.taskId, reason: 'timeout' },
  })
  expect(coordinator.getMessagesForRole(runId, 'C-BN2').map(({ type }) => type)).toEqual([
    'task_assign',
    'error',
    'cancel',
  ])
  // The clock has not moved since the cancelling, so nothing is later than now, and the given time
  // comes back as the mark for the next call.
  expect(coordinator.getMessagesForRoleSince(runId, 'A', Date.now())).toEqual({ messages: [], lastAt: Date.now() })
  expect(() => coordinator.enqueueTask(runId, {})).toThrow('运行已取消')
  // A run that nobody knows counts as cancelled, and no timeout may stay behind after the end.
  expect([coordinator.isRunCancelled('unknown'), vi.getTimerCount()]).toEqual([true, 0])
})

test('checkpoints are listed newest first, damaged ones too, and no id leads out of their folder', () => {
  const home = tempDir()
  // The id is trimmed to 'old', and the file time is set to one second after the epoch so that the
  // damaged file is surely newer.
  utimesSync(saveCheckpoint(home, ' old ', { status: 'running', sessionId: 's' }).path, 1, 1)
  writeFileSync(join(home, 'agent-checkpoints/broken.json'), '{')
  writeFileSync(join(home, 'outside.json'), '{}')

  expect(listCheckpoints(home)).toMatchObject([
    { runId: 'broken', status: 'unknown', sessionId: null },
    { runId: 'old', status: 'running', sessionId: 's' },
  ])
  // The session has to be filtered before the limit of 1 is applied, or 'broken' would take the
  // only place.
  expect(listCheckpoints(home, 1, 's'), 'newer ones of other sessions are not in the way').toMatchObject([
    { runId: 'old' },
  ])
  expect(loadCheckpoint(home, 'broken').ok).toBe(false)
  // The file outside does exist, so not_found here means that the id was turned down, not that the
  // disk had nothing.
  expect(loadCheckpoint(home, '../outside')).toEqual({ ok: false, error: 'not_found' })
  expect(() => saveCheckpoint(home, '../outside', {})).toThrow()
  deleteCheckpoint(home, 'broken')
  expect(listCheckpoints(home)).toHaveLength(1)
})
