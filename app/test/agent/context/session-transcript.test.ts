/*
 * Follows a conversation from stored messages to the request that a model gets. Rows are read from
 * the ledger or a snapshot, replies are reduced to their plain text, and the builder wraps the
 * current task and attaches its ride. The built request then serves two later steps: the planner's
 * history is derived from it, and a continued run puts its own tool rounds behind it with a fresh
 * ride. Stored replies may carry an envelope or a thinking trace, which must not leak into any of
 * these texts.
 */
import { expect, test } from 'vitest'
import {
  assistantTextFromMessage,
  buildCompletionMessagesFromHistory,
  buildSessionChatHistoryFromMessages,
  cloneHistoryMessages,
  completionHistoryHelpers,
  type HistoryHelpers,
  loadRecentTurnMessages,
  persistableAssistantText,
  reprojectContinueLoopMessages,
  transcriptFromMessages,
} from '../../../src/agent/context/session-transcript.ts'
import {
  buildCurrentTaskText,
  SESSION_HISTORY_HEADER,
  TURN_RIDE_HEADER,
} from '../../../src/agent/context/system-prompt-pack.ts'
import type { ChatMessage } from '../../../src/foundation/core-client/core-protocol.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { GOAL_CONTINUE_USER_PREFIX } from '../../../src/foundation/messages/message-text.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'

const GOAL_TURN = `${GOAL_CONTINUE_USER_PREFIX}，继续推进`
const NO_REPLY = '（模型未生成文字答复。）'
const helpers = completionHistoryHelpers()
/** As a page reads replies that hold their thinking trace after a marker. */
const pageHelpers: HistoryHelpers = {
  ...helpers,
  splitPersistedAssistantTrace: (raw) => {
    const [content = '', trace] = raw.split('@trace')
    return { content, trace: trace ? JSON.parse(trace) : null }
  },
  toolFallback: (trace) => `did ${trace.length} things`,
}

test('the transcript holds what was said, with its reasoning beside it', () => {
  const calls = [{ id: '1' }]
  // System, null and tool entries are skipped. The time, the tool calls and a non-blank, trimmed
  // `reasoning` pass through; `meta` and `reasoning_content` do not.
  expect(
    transcriptFromMessages([
      { role: 'system', content: 's' },
      null,
      { role: 'tool', content: 't' },
      { role: 'assistant', content: 'a', reasoning: '  ', meta: {}, reasoning_content: 'x' },
      { reasoning: ' r ', tool_calls: calls, content: 'b', role: 'assistant', created_at: 1 },
    ]),
  ).toEqual([
    { role: 'assistant', content: 'a' },
    { role: 'assistant', content: 'b', created_at: 1, tool_calls: calls, reasoning: 'r' },
  ])
  expect(transcriptFromMessages('nothing')).toEqual([])
})

// A weak reply gives way to its tool facts only if there are some. An empty reply stays empty, but
// one that held just the completion check becomes the no-reply text.
test.each([
  ['the body without its envelope', packMessageMeta(' hi ', { modelId: 'm' }), 'hi'],
  ['the tool facts of a weak reply', '(空响应)@trace[1,2]', 'did 2 things'],
  ['a weak reply without facts', '(空响应)@trace[]', '(空响应)'],
  ['nothing', '', ''],
  ['its text without the completion check', 'fixed\n\n---\n> ⚠️ **完成验收**：no test ran', 'fixed'],
  ['no reply when there was only the check', '---\n> ⚠️ **完成验收**：no test ran', NO_REPLY],
])('a reply is read as %s', (_why, content, text) => {
  expect(assistantTextFromMessage({ content }, pageHelpers)).toBe(text)
})

test('a reply is stored so that its text alone tells the next turn enough', () => {
  // The stop notice counts as a weak reply, so the trace speaks for it. A real text wins over its
  // trace and is merely trimmed.
  expect(persistableAssistantText('已停止生成。', [1], pageHelpers)).toBe('did 1 things')
  expect(persistableAssistantText('  ', [], pageHelpers)).toBe(NO_REPLY)
  expect(persistableAssistantText(' done ', [1], pageHelpers)).toBe('done')
})

test('a run’s snapshot of the history stays as it was', () => {
  const viewMessages = [{ meta: { a: 1 } }]
  const [snapshot] = cloneHistoryMessages(viewMessages)
  // The change is made one level down, so a shallow copy would not pass.
  viewMessages[0]!.meta.a = 2
  expect(snapshot).toEqual({ meta: { a: 1 } })
})

test('a turn without a window reads its history from the ledger', async () => {
  const asked: unknown[] = []
  const gateway = fakeGateway(async (method: string, params: object) => {
    asked.push(method, params)
    return [
      { role: 'system', content: 'x', createdAt: 1 },
      { role: 'user', content: null, created_at: 2 },
      { role: 'assistant', content: 'a', createdAt: 3, reasoning: 'r' },
    ]
  })
  // Both spellings of the time come out as `created_at` and null content as an empty string, while
  // the system row and the reasoning are left out.
  expect(await loadRecentTurnMessages(gateway, 's')).toEqual([
    { role: 'user', content: '', created_at: 2 },
    { role: 'assistant', content: 'a', created_at: 3 },
  ])
  expect(asked).toEqual(['memory.messages_recent', { sessionId: 's', limit: 120, opening: 20 }])
})

test('what was left out between the beginning of a conversation and its end is said where it stood', async () => {
  async function historyOf(count: number) {
    const rows = Array.from({ length: count }, (_, id) => ({ id: id + 1, role: 'user', content: 'said' }))
    const history = await loadRecentTurnMessages(
      fakeGateway(async () => rows),
      's',
      5,
    )
    return history.map(({ content }) => content)
  }
  // The call asks for the last 5 rows besides the opening 20. 24 rows are fewer than that sum, so
  // nothing can be missing. With 25 there may be a gap, and the note goes in at index 20, right
  // behind the opening, without displacing a row.
  expect(await historyOf(24)).toEqual(Array(24).fill('said'))
  const said = await historyOf(25)
  expect(said.splice(20, 1)).toEqual([expect.stringContaining('session_recall')])
  expect(said).toEqual(Array(25).fill('said'))
})

const ride = `\n\n${TURN_RIDE_HEADER}\nnow`

test('a request reads system, history, task with its ride, then what the system added', () => {
  const messages = [
    { role: 'user', content: packMessageMeta('earlier', { inputText: 'earlier' }, { role: 'user' }) },
    { role: 'assistant', content: packMessageMeta('answer', { modelId: 'm' }), reasoning: 'thought', tool_calls: [1] },
    { role: 'user', content: packMessageMeta('do it', { inputText: 'do it' }, { role: 'user' }) },
    { role: 'user', content: '[系统] 本段工具轮次已达上限，请继续' },
  ]
  // The task is the last message that a person wrote, not the last in the list, so the system's
  // notice behind it stays as it was and gets no ride. Envelopes are taken off, and an earlier
  // answer keeps its reasoning but loses its tool calls, whose results are not part of this
  // history.
  expect(buildCompletionMessagesFromHistory(messages, 'stable', null, false, helpers, 'now')).toEqual([
    { role: 'system', content: 'stable' },
    { role: 'user', content: 'earlier' },
    { role: 'assistant', content: 'answer', reasoning: 'thought' },
    { role: 'user', content: buildCurrentTaskText('do it') + ride },
    messages[3],
  ])
})

test('what was said on another day is told with that day, for the user may have said "tomorrow"', () => {
  const said = (content: string, created_at: number) => ({ role: 'user', content, created_at })
  const now = Date.now()
  // Months count from zero in `Date.UTC`, so 1 is February. Noon keeps the date at the 28th in
  // time zones less than twelve hours from UTC. The two messages of today get no date line.
  const messages = [
    said('The exam is tomorrow', Date.UTC(2024, 1, 28, 12)),
    said('Hello', now),
    said('Invite them', now),
  ]
  const request = buildCompletionMessagesFromHistory(messages, '', null, false, helpers)
  expect(request.map(({ content }) => content)).toEqual([
    '（说于2024年2月28日星期三）\nThe exam is tomorrow',
    'Hello',
    buildCurrentTaskText('Invite them'),
  ])
})

test('when only the system spoke, its last message is the task', () => {
  const vitals = [1, 2].map((n) => ({ role: 'user', content: `[系统] 生命体征 ${n}` }))
  // The usual choice of a person's message finds nothing here, so the last entry is wrapped as the
  // task and the one before it stays plain.
  expect(buildCompletionMessagesFromHistory(vitals, '', null, false, helpers, 'now')).toEqual([
    vitals[0],
    { role: 'user', content: buildCurrentTaskText('[系统] 生命体征 2') + ride },
  ])
})

test('the planner is told all that the request says of the conversation before it', () => {
  const said = [
    Array.from({ length: 600 }, (_, n) => `- part ${n}`).join('\n'),
    'These prices?\n```json\n{"basic": 19}\n```',
    'Yes, build both',
    'One is done.',
    GOAL_TURN,
  ]
  const messages = said.map((content, i) => ({ role: i % 2 ? 'assistant' : 'user', content }))
  const request = buildCompletionMessagesFromHistory(messages, 'stable', null, false, helpers, 'now')
  const rows = said.slice(0, -1).map((text, i) => `[${i % 2 ? 'assistant' : 'user'}]\n${text}`)
  // Four rows stand before the goal turn, in full: 600 list lines and a code block come through
  // unshortened, and no task wrapper or ride shows. With just the system message and the first
  // user message there is nothing before the task, so the result is empty.
  expect(buildSessionChatHistoryFromMessages(request)).toBe([SESSION_HISTORY_HEADER, rows.join('\n\n')].join('\n'))
  expect(buildSessionChatHistoryFromMessages(request.slice(0, 2))).toBe('')
})

test('images ride with the text that the user typed', () => {
  const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,AA' } }
  const prepared = { content: [{ type: 'text', text: 'prepared' }, image], hasImages: true, multimodalPlainText: ' ' }
  const messages = [{ role: 'user', content: 'look\n\n【用户附件】\n- a.png' }]
  // With images, the typed word `look` replaces both the prepared text and the attachment list,
  // since the picture itself follows. Without them the list stays in the text, as the one trace of
  // the picture.
  const build = (includeImages: boolean) =>
    buildCompletionMessagesFromHistory(messages, '', prepared, includeImages, helpers, 'now')[0]!.content
  expect(build(true)).toEqual([{ type: 'text', text: buildCurrentTaskText('look') + ride }, image])
  expect(build(false)).toBe(buildCurrentTaskText(messages[0]!.content) + ride)
})

test('a continued run keeps its own rounds behind the turn as first built', () => {
  const task: ChatMessage = { role: 'user', content: `${buildCurrentTaskText('do it')}\n\n${TURN_RIDE_HEADER}\nold` }
  const refreshed = { role: 'user', content: buildCurrentTaskText('do it') + ride }
  const prefixMessages: ChatMessage[] = [
    { role: 'system', content: 's' },
    { role: 'assistant', content: 'before' },
    task,
  ]
  const rounds: ChatMessage[] = [
    { role: 'assistant', content: 'calling' },
    { role: 'tool', content: 'result' },
  ]
  // The run has compacted its beginning into a summary. Given a prefix, that summary makes way for
  // the messages as first built and only the rounds behind the task are taken over; without a
  // prefix the summary stays. Either way the old ride is replaced, not added to.
  const liveLoopMessages: ChatMessage[] = [{ role: 'user', content: '【对话摘要】compacted' }, task, ...rounds]
  expect(reprojectContinueLoopMessages({ prefixMessages, liveLoopMessages, turnRide: 'now' })).toEqual([
    ...prefixMessages.slice(0, 2),
    refreshed,
    ...rounds,
  ])
  expect(reprojectContinueLoopMessages({ liveLoopMessages, turnRide: 'now' })).toEqual([
    liveLoopMessages[0],
    refreshed,
    ...rounds,
  ])

  // A turn of a goal stands behind the answers of those before it.
  const goalTurn: ChatMessage[] = [task, { role: 'assistant', content: 'One.' }, { role: 'user', content: GOAL_TURN }]
  const live = [...goalTurn, ...rounds]
  // The fresh ride goes to the task at the front, not to the goal turn, which the system wrote;
  // everything behind the task stays as it was.
  expect(reprojectContinueLoopMessages({ prefixMessages: goalTurn, liveLoopMessages: live, turnRide: 'now' })).toEqual([
    refreshed,
    ...live.slice(1),
  ])
})
