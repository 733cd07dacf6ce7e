/*
 * Takes sessions through their whole life in the ledger: naming, paging, ordering, handing over
 * and deleting. A session's title, preview and trigger are derived from its messages, so appending
 * or withdrawing a turn changes the row that `session_get` returns. The last tests check that
 * deletion reaches every table filled here except long-term memory, and that bad input is refused
 * with a code. Where order or age matters, a fake `Date` is moved by hand.
 */
import { expect, test, vi } from 'vitest'
import type { CoreMethod } from '../../../src/foundation/core-client/core-protocol.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { openLedger } from './ledger.ts'

test('a session shows its first user message until somebody names it', async () => {
  const { call, session } = await openLedger()
  const sessionId = session.id
  const row = () => call('memory.session_get', { sessionId })
  // A session without messages is not listed, though `session_get` can fetch it.
  expect(await call('memory.sessions_list', { archived: false })).toEqual([])

  // The full stop 。 ends the title, while the dot in v2.1 does not. The 500 characters after it
  // make the body longer than the preview holds.
  const body = `检查 v2.1 的登录。${'长'.repeat(500)}`
  const trigger = { kind: 'schedule', planName: '巡检' }
  // Packing puts the metadata in front of the body, so the prefix is `content.length -
  // body.length` characters long. The preview keeps that prefix whole and 400 characters of the
  // body.
  const content = packMessageMeta(body, { trigger }, { role: 'user' })
  const { localMsgId } = await call('memory.message_append', { sessionId, role: 'user', content })
  await call('memory.message_append', { sessionId, role: 'user', content: '第二条' })
  expect(await row()).toMatchObject({
    title: '检查 v2.1 的登录。',
    titleSource: 'heuristic',
    triggerKind: 'schedule',
    preview: content.slice(0, content.length - body.length + 400),
    workspacePath: '/srv/app',
    archived: 0,
  })

  // The first title replaces the heuristic one; the second changes nothing, since the session is
  // named by then. An explicit `session_set_title` still wins, and later touches leave it alone.
  await call('memory.touch_session', { sessionId, title: '[计划] 巡检' })
  await call('memory.touch_session', { sessionId, title: '再来一个' })
  expect((await row())!.title).toBe('[计划] 巡检')
  await call('memory.session_set_title', { sessionId, title: '登录问题', source: 'ai' })
  await call('memory.touch_session', { sessionId, title: '再来一个' })
  expect(await row()).toMatchObject({ title: '登录问题', titleSource: 'ai' })

  // The withdrawn turn no longer describes the session, but its text can be found.
  expect(await call('memory.messages_delete_turn', { sessionId, messageId: [localMsgId, 999] })).toEqual({ deleted: 1 })
  // Of the ids 999 was unknown and not counted. Preview and trigger are worked out again from the
  // message that is left, while the given title stays.
  const described = await row()
  expect(described).toMatchObject({ title: '登录问题', preview: '第二条' })
  expect(described).not.toHaveProperty('triggerKind')
  const { results } = await call('memory.compaction_folded', { query: '登录', snippetChars: 60 })
  // `chars` counts the body alone, without the packed metadata.
  expect(results).toMatchObject([{ kind: 'turn_delete', sessionId, chars: body.length }])
  expect((await call('memory.messages_search', { query: '登录' })).results).toEqual([])
  // An empty list of ids deletes nothing by itself. With `removeCount` 5 the one message left is
  // deleted, and asking for more than there are is no error.
  expect(await call('memory.messages_delete_turn', { sessionId, messageId: [] })).toEqual({ deleted: 0 })
  expect(await call('memory.messages_delete_turn', { sessionId, messageId: [], removeCount: 5 })).toEqual({
    deleted: 1,
  })
  // Withdrawn turns are kept for searching but do not appear as compactions.
  expect(await call('memory.compaction_recent', { sessionId })).toEqual([])
})

test('messages come in pages, oldest first, and sessions by their last use', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { call, session } = await openLedger()
  const other = await call('memory.session_create', { title: '另一个' })
  // The contents are the loop numbers, so the first session holds 0, 2, 4, 5 and the other 1, 3.
  // One second lies between messages.
  for (const [i, { id }] of [session, other, session, other, session, session].entries()) {
    vi.advanceTimersByTime(1000)
    await call('memory.message_append', { sessionId: id, role: 'assistant', content: `${i}`, reasoning: 'r' })
  }
  const sessionId = session.id
  const recent = await call('memory.messages_recent', { sessionId, limit: 2 })
  expect(recent.map(({ content }) => content)).toEqual(['4', '5'])
  // `beforeId` is exclusive: message 4, the oldest of the page before, does not come again.
  const older = await call('memory.messages_older', { sessionId, beforeId: recent[0]!.id, limit: 5 })
  expect(older.map(({ content }) => content)).toEqual(['0', '2'])
  // `opening` adds the first messages to the newest ones. With limit 1 that is 0, 2 and 5; with
  // limit 3 message 2 belongs to both ends and still appears once.
  const texts = async (limit: number, opening: number) =>
    (await call('memory.messages_recent', { sessionId, limit, opening })).map(({ content }) => content).join('')
  expect([await texts(1, 2), await texts(3, 2), await texts(9, 2)], 'with how it began').toEqual([
    '025',
    '0245',
    '0245',
  ])

  const listed = async (archived: boolean) =>
    (await call('memory.sessions_list', { archived })).map(({ id }) => (id === other.id ? 'other' : 'first'))
  // The first session was written to last, at second 6, the other at second 4.
  expect(await listed(false)).toEqual(['first', 'other'])
  vi.advanceTimersByTime(1000)
  // Touching counts as use even without a title or a message, so the order turns round.
  await call('memory.touch_session', { sessionId: other.id })
  expect(await listed(false)).toEqual(['other', 'first'])
  await call('memory.session_archive', { sessionId: other.id, archived: true })
  expect([await listed(false), await listed(true)]).toEqual([['first'], ['other']])
})

test('a handoff is taken once and stays readable for the session that took it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { call, session } = await openLedger()
  const sessionId = session.id
  await call('memory.handoff_save', { sessionId, title: '旧', payload: '旧' })
  // The faked clock stands still between the two saves, so the later one has to win although both
  // bear the same time.
  await call('memory.handoff_save', { sessionId, title: '交接', payload: '正文' })
  const row = { sessionId, title: '交接', payload: '正文', workspacePath: '/srv/app' }
  // The only handoff comes from the excluded session itself, hence null.
  expect(await call('memory.handoff_latest', { excludeSessionId: sessionId })).toBeNull()
  expect(await call('memory.handoff_latest', { excludeSessionId: null })).toMatchObject(row)
  expect(await call('memory.handoff_take', { sessionId })).toMatchObject(row)
  // Taking uses the handoff up: a second take and `handoff_latest` both find nothing, while
  // `handoff_get` still returns it to its session.
  expect(await call('memory.handoff_take', { sessionId })).toBeNull()
  expect(await call('memory.handoff_latest', { excludeSessionId: null })).toBeNull()
  vi.advanceTimersByTime(25 * 3_600_000) // its first message may wait for the next working day
  expect(await call('memory.handoff_get', { sessionId })).toMatchObject(row)
  // A new save after the take makes a handoff available again.
  await call('memory.handoff_save', { sessionId, title: '新', payload: '新' })
  expect(await call('memory.handoff_latest', { excludeSessionId: null })).toMatchObject({ title: '新' })
})

test('deleting a session removes all that belongs to it, but not the memories it wrote', async () => {
  const { call, session } = await openLedger()
  const sessionId = session.id
  await call('memory.message_append', { sessionId, role: 'user', content: '要删除的内容' })
  // Searching once before the deletion makes sure that the search afterwards cannot answer from
  // anything prepared here.
  await call('memory.messages_search', { query: '删除' })
  await call('memory.compaction_archive', { sessionId, summary: '摘要', foldedTranscript: '折叠的内容' })
  await call('memory.session_goal_put', { sessionId, goalJson: '{"a":1}' })
  await call('memory.handoff_save', { sessionId, title: '', payload: 'x' })
  await call('agent.trace_save', { runId: 'r', sessionId, trace: [{ round: 1 }], status: 'running' })
  await call('agent.plan_save', { runId: 'r', sessionId, steps: [{ title: 's' }] })
  await call('memory.long_add', { content: '长期记忆', sessionId })
  expect(await call('memory.session_goal_get', { sessionId })).toEqual({ goalJson: '{"a":1}' })

  await call('memory.session_delete', { sessionId })
  // Deleting a session that is already gone must not reject.
  await call('memory.session_delete', { sessionId })
  const next = await call('memory.session_create', {}) // later writes work on
  // The new text does not contain 内容, so the empty searches below speak only of the deleted
  // session.
  await call('memory.message_append', { sessionId: next.id, role: 'user', content: '后来' })

  expect(await call('memory.session_get', { sessionId })).toBeNull()
  expect(await call('memory.messages_recent', { sessionId })).toEqual([])
  expect((await call('memory.messages_search', { query: '内容' })).results).toEqual([])
  expect((await call('memory.compaction_folded', { query: '内容' })).results).toEqual([])
  // A missing goal is an object with null inside, unlike the other lookups, which return null
  // itself.
  expect(await call('memory.session_goal_get', { sessionId })).toEqual({ goalJson: null })
  expect(await call('memory.handoff_get', { sessionId })).toBeNull()
  expect(await call('agent.trace_get', { runId: 'r' })).toBeNull()
  expect(await call('agent.state_get', { sessionId })).toBeNull()
  // The memory carries the session's id but outlives it; only `long_forget_session` archives by
  // session.
  expect(await call('memory.long_recent', {})).toMatchObject([{ content: '长期记忆' }])
})

test('what the ledger cannot store is refused by name', async () => {
  const { call, session } = await openLedger()
  const sessionId = session.id
  // Each row is a method, its parameters and the expected code. An empty session id counts as a
  // session not found, while a wrong role or a missing field is an invalid parameter.
  const refused: [CoreMethod, object, string][] = [
    ['memory.message_append', { sessionId: '', role: 'user', content: 'x' }, 'SESSION_NOT_FOUND'],
    ['memory.message_append', { sessionId, role: 'tool', content: 'x' }, 'INVALID_PARAMS'],
    ['memory.message_append', { sessionId, role: 'user' }, 'INVALID_PARAMS'],
    ['memory.session_archive', { sessionId: 'x', archived: true }, 'SESSION_NOT_FOUND'],
    ['memory.session_goal_put', { sessionId, goalJson: 'x'.repeat(64_001) }, 'GOAL_TOO_LARGE'],
    ['memory.handoff_save', { sessionId: 'x', title: '', payload: 'x' }, 'SESSION_NOT_FOUND'],
    ['agent.run_upsert', { id: 'r', sessionId: 'x', status: 'completed' }, 'SESSION_NOT_FOUND'],
    ['agent.run_upsert', { id: 'r' }, 'INVALID_PARAMS'],
    ['memory.long_status_set', { memoryId: 5, status: 'archived' }, 'MEMORY_NOT_FOUND'],
  ]
  // The casts let wrong parameters past the type checker, so that the check at run time is what
  // gets tested.
  for (const [method, params, code] of refused)
    await expect(call(method as 'memory.message_append', params as never), method).rejects.toMatchObject({ code })
  // Touching an unknown session is answered with `ok: false` and does not reject like the calls
  // above.
  expect(await call('memory.touch_session', { sessionId: 'x' })).toEqual({ ok: false })
  // No refused message was stored, otherwise the session would now be listed.
  expect(await call('memory.sessions_list', {})).toEqual([])
})
