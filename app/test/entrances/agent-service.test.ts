// Tasks from outside: their session, their events and their stop.
import { expect, test } from 'vitest'
import type { AgentServiceTaskCancel } from '../../src/agent/turn/agent-service-task.ts'
import { claimSessionTurn } from '../../src/agent/turn/session-turns.ts'
import { AgentService, type AgentServiceEvent } from '../../src/entrances/agent-service.ts'
import { packMessageMeta } from '../../src/foundation/messages/message-meta.ts'
import { inboundText } from '../../src/services/peer/letters.ts'
import type { PeerEnvelope } from '../../src/services/peer/wire.ts'
import { startCoreGateway } from '../fixtures/agent/core-gateway.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'

/**
 * Collects the events in the order they are emitted, from before the first task, so that a test
 * can also show that none was sent.
 */
async function openService() {
  const { gateway, dataDir } = await startCoreGateway()
  const service = new AgentService({ gateway, userDataPath: dataDir })
  const events: AgentServiceEvent[] = []
  service.on('event', (event) => events.push(event))
  return { gateway, service, events }
}

test('a task is pinned to its session’s workspace, and one that cannot run is refused', async () => {
  const { gateway, service, events } = await openService()
  // No executor is set yet, but blank text is still answered with its own code: the text is
  // checked first.
  await expect(service.submitTask({ text: ' ' })).rejects.toMatchObject({ code: 'INVALID_TEXT' })
  await expect(service.submitTask({ text: 'go' })).rejects.toMatchObject({ code: 'EXECUTOR_UNAVAILABLE' })
  // An executor that does nothing is enough for a task to be accepted; the session is settled on
  // submission.
  service.setExecutor(() => {})
  await expect(service.submitTask({ text: 'go', sessionId: 'gone' })).rejects.toMatchObject({
    code: 'SESSION_NOT_FOUND',
  })
  // None of the three refusals may leave a task behind that a listener believes to be queued.
  expect(events).toEqual([])

  const [shown, later, declared] = [tempDir(), tempDir(), tempDir()]
  gateway.setWorkspace(shown)
  // The new session takes the workspace shown at this moment. Changing it afterwards must not move
  // the session, or a follow-up would work in another folder.
  const { sessionId } = await service.submitTask({ text: 'go' })
  gateway.setWorkspace(later)
  // Work in an archived session brings it back: the next task leaves `archived` at 0.
  await gateway.invokeRpc('memory.session_archive', { sessionId, archived: true })
  await service.submitTask({ text: 'go', sessionId })
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({
    workspacePath: shown,
    archived: 0,
  })
  // The caller can't name just any folder. The same call fails first and succeeds once a session
  // with a user's message exists for that folder, and then it moves the pinned session there.
  const toFolder = () => service.submitTask({ text: 'go', sessionId, workspacePath: declared })
  await expect(toFolder()).rejects.toMatchObject({ code: 'WORKSPACE_UNKNOWN' })
  const { id } = await gateway.invokeRpc('memory.session_create', { workspacePath: declared })
  await gateway.invokeRpc('memory.message_append', { sessionId: id, role: 'user', content: 'hi' })
  await toFolder()
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({ workspacePath: declared })

  // What the user has had done without a folder lies in the default one, and so does what he means next.
  const letter = inboundText({ from: { peerId: 'p', name: 'bob' }, hops: 1, text: 'And you?' } as PeerEnvelope)
  // The shown workspace is still `later`. A session whose question the user typed keeps no folder,
  // while one begun by a peer's letter or a schedule takes the shown one.
  for (const [question, workspacePath] of [
    ['Write my notes', null],
    [letter, later],
    [packMessageMeta('Write the report', { trigger: { kind: 'schedule' } }, { role: 'user' }), later],
  ] as const) {
    const { id: sessionId } = await gateway.invokeRpc('memory.session_create', {})
    for (const [role, content] of [
      ['user', question],
      ['assistant', 'Done'],
    ] as const)
      await gateway.invokeRpc('memory.message_append', { sessionId, role, content })
    await service.submitTask({ text: 'Delete them again', sessionId })
    expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({ workspacePath })
  }
})

test('reports become events until the task ends, and a stop reaches the session’s oldest task', async () => {
  const { service, events } = await openService()
  const cancels: AgentServiceTaskCancel[] = []
  // Accepting at once makes `task.started` follow `task.queued` without a separate step in the
  // test.
  service.setExecutor((task) => service.acceptTask(task))
  service.setCanceller((cancel) => cancels.push(cancel))
  const { requestId, sessionId } = await service.submitTask({ text: ' light\nit ' })
  service.progressTask({ requestId, streamContent: 'so far' })
  // A report without text must not erase the earlier one: the trace and the second progress event
  // both still carry 'so far'.
  service.progressTask({ requestId })
  expect(await service.getTrace({ sessionId })).toMatchObject({ live: true, streamContent: 'so far' })
  // The submission id makes a repeated request harmless: the second call returns the first answer
  // and queues no further task.
  const second = await service.submitTask({ text: 'more', sessionId, submissionId: 'once' })
  expect(await service.submitTask({ text: 'more', sessionId, submissionId: 'once' })).toEqual(second)
  // Two tasks are open and only the session is named, so the stop goes to the first one.
  expect(service.stopTask({ sessionId })).toEqual({ ok: true })
  expect(cancels).toEqual([{ requestId, sessionId, reason: '手机端停止' }])
  service.completeTask({ requestId, status: 'stopped' })
  service.rejectTask({ requestId: second.requestId })
  const again = await service.submitTask({ text: 'more', sessionId, submissionId: 'once' })
  expect(again.requestId, 'what was refused can be sent again').not.toBe(second.requestId)
  service.rejectTask({ requestId: again.requestId })
  // A turn of the window's own, which phones are only told of. One that they have not heard of yet is not theirs to stop.
  let stops = 0
  // `using` gives the turn back when the test ends, also after a failed assertion. The counter
  // shows whether a stop really reached it.
  using _turn = claimSessionTurn(sessionId, { asker: { kind: 'user' }, start() {}, stop: () => void stops++ })
  service.progressTask({ requestId: '', sessionId, streamContent: 'mine' }, new AbortController().signal)
  // Taking the event out here, and the next one below, leaves the refusal of `again` as the last
  // event for the check at the end.
  const { at } = events.pop()!
  // Ten seconds before the event the phone could not have known of this turn, so its stop must
  // mean something else. With `heardAt` equal to the event's time it goes through.
  expect(service.stopTask({ requestId: '', sessionId, heardAt: at - 10_000 }).ok).toBe(false)
  expect(stops).toBe(0)
  expect(service.stopTask({ requestId: '', sessionId, heardAt: at }).ok).toBe(true)
  expect(stops).toBe(1)
  service.completeTask({ requestId: '', sessionId, status: 'pending_apply' })
  expect(events.pop()).toMatchObject({ type: 'task.completed', unapplied: true })

  // The array must match in length too, so a duplicate or extra event of the first task would fail
  // here.
  expect(events.filter((event) => event.requestId === requestId)).toMatchObject([
    { type: 'task.queued', preview: 'light it', runEvent: { type: 'run_start' } },
    { type: 'task.started' },
    { type: 'task.progress' },
    { type: 'task.progress', streamContent: 'so far', sessionId },
    { type: 'task.stopping' },
    { type: 'task.stopped' },
  ])
  expect(events.at(-1)).toMatchObject({ type: 'task.failed', error: '任务被拒绝', sessionId })
  expect(service.info().active).toEqual([])
  expect(service.stopTask({ requestId })).toEqual({ ok: false, error: '任务未运行' })
})
