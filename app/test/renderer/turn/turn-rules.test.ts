/*
 * Checks the rules that shape what a turn sends to the model, what it stores and what it shows. No
 * window or core is started: each test builds small values by hand, passes them to one function
 * and compares the result. `call` and `row` fill in the fields that a case does not care about, so
 * what a test spells out is what its rule depends on.
 */
import { expect, test, vi } from 'vitest'
import type { ChatMessage, ChatToolCall, IndexStatus } from '../../../src/foundation/core-client/core-protocol.ts'
import { UNSUPPORTED_IMAGE_PLACEHOLDER } from '../../../src/foundation/llm/outbound-images.ts'
import { REASONING_PLACEHOLDER } from '../../../src/foundation/llm/reasoning-backfill.ts'
import { isSyntheticLoopUserContent } from '../../../src/foundation/messages/message-text.ts'
import type { TraceEntry } from '../../../src/foundation/messages/run-events.ts'
import { applyReadinessNote } from '../../../src/renderer/turn/completion.ts'
import { buildSegmentContinueMessages } from '../../../src/renderer/turn/continue-state.ts'
import { sanitizeMessagesForChatApi } from '../../../src/renderer/turn/prepare/chat-api-messages.ts'
import { formatPrepIndexProgress } from '../../../src/renderer/turn/prepare/index-gate.ts'
import { normalizeStoppedTrace } from '../../../src/renderer/turn/records/ended-turn.ts'
import { buildAgentStateSnapshot } from '../../../src/renderer/turn/records/state-snapshot.ts'

const call = (id: string, args: string, name = 'grep'): ChatToolCall => ({
  id,
  type: 'function',
  function: { name, arguments: args },
})
const row = (fields: Partial<TraceEntry>): TraceEntry => ({
  round: 1,
  thought: '',
  fullThought: '',
  tools: [],
  ...fields,
})

test('a call that the API would refuse goes with its result, and its id stays free for later rounds', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // In the first message 'a' has cut-off JSON and 'c' a blank name, so only 'b' survives with its
  // result. 'd' was the only call of its message, which becomes plain text. The later 'a' is a new
  // call, and the earlier removal must not take its result away.
  const history: ChatMessage[] = [
    {
      role: 'assistant',
      content: null,
      tool_calls: [call('a', '{"cut'), call('b', '{ "x" : 1 }'), call('c', '{}', ' ')],
    },
    ...['a', 'b', 'c'].map((id): ChatMessage => ({ role: 'tool', tool_call_id: id, content: id })),
    { role: 'assistant', content: 'only broken', tool_calls: [call('d', '[')] },
    { role: 'tool', tool_call_id: 'd', content: 'd' },
    {
      role: 'assistant',
      content: '',
      reasoning_content: 'own',
      tool_calls: [call('a', ''), call('', '1'), call('', '2')],
    },
    { role: 'tool', tool_call_id: 'a', content: 'second a' },
  ]
  // The first number is the place of the call in its own message, so the two calls without an id
  // get different ones.
  const fallbackId = (position: number) => expect.stringMatching(`^call_zolvar_${position}_\\d+_\\d+$`)
  // Arguments are written again without spaces, and empty ones become '{}'. The placeholder for
  // reasoning goes only to a message that keeps a call and has no reasoning of its own.
  expect(sanitizeMessagesForChatApi(history, false, 'm')).toEqual([
    { role: 'assistant', content: '', reasoning_content: REASONING_PLACEHOLDER, tool_calls: [call('b', '{"x":1}')] },
    { role: 'tool', tool_call_id: 'b', content: 'b' },
    { role: 'assistant', content: 'only broken' },
    {
      role: 'assistant',
      content: '',
      reasoning_content: 'own',
      tool_calls: [call('a', '{}'), call(fallbackId(1), '1'), call(fallbackId(2), '2')],
    },
    { role: 'tool', tool_call_id: 'a', content: 'second a' },
  ])
})

test('parts of other dialects become text and images, and an unusable image a note', () => {
  // The bytes at the head tell the image type: WebP has RIFF, four bytes of size and then WEBP,
  // while BMP starts with BM.
  const dataUrl = (type: string, head: string) => `data:image/${type};base64,${btoa(head.padEnd(32, '\0'))}`
  const webp = dataUrl('webp', 'RIFF0000WEBP')
  const content = [
    { type: 'input_text', text: 'look' },
    { type: 'input_image', url: webp },
    { type: 'image_url', image_url: { url: dataUrl('bmp', 'BM') } },
    { type: 'image_url' },
    { type: 'audio', id: 7 },
  ]
  const history: ChatMessage[] = [
    { role: 'user', content },
    { role: 'user', content: [] },
  ]
  // Five parts become four, as the two unusable images leave one note. The unknown audio part is
  // kept as its JSON, and an empty list turns into an empty string.
  expect(sanitizeMessagesForChatApi(history, false, 'm').map((message) => message.content)).toEqual([
    [
      { type: 'text', text: 'look' },
      { type: 'image_url', image_url: { url: webp } },
      UNSUPPORTED_IMAGE_PLACEHOLDER,
      { type: 'text', text: '{"type":"audio","id":7}' },
    ],
    '',
  ])
})

test('stored reasoning is sent only with tools, and never under its own name', () => {
  const reply: ChatMessage = { role: 'assistant', content: 'yes', reasoning: 'why' }
  // With tools the text moves from `reasoning` to `reasoning_content`; without them both are gone.
  expect([true, false].flatMap((hasTools) => sanitizeMessagesForChatApi([reply], hasTools, 'm'))).toEqual([
    { role: 'assistant', content: 'yes', reasoning_content: 'why' },
    { role: 'assistant', content: 'yes' },
  ])
})

// An answer equal to the last message, or a blank one, adds nothing; 'more' is appended.
test.each([
  ['said', ['said']],
  [' ', ['said']],
  ['more', ['said', 'more']],
])('a segment that ended with %j goes on without repeating itself', (answer, kept) => {
  const next = buildSegmentContinueMessages([{ role: 'assistant', content: 'said' }], answer)
  // `pop` also takes the added user message off, so the next check sees only the replies.
  expect(isSyntheticLoopUserContent(next.pop()?.content)).toBe(true)
  expect(next.map(({ content }) => content)).toEqual(kept)
})

test('a reply carries one readiness note, the newest', () => {
  const failed = (note: string) => ({ ok: false, note, surfaceToUser: true, reason: 'validation_failed' })
  const section = '\n\n---\n\n> ⚠️ **完成验收**：new'
  // The second call removes the 'old' section before it adds its own.
  expect(applyReadinessNote(applyReadinessNote('done', failed('old')), failed('new'))).toBe(`done${section}`)
  expect(applyReadinessNote('', failed('new'))).toBe(`（模型未生成文字答复。）${section}`)
  // A passed check adds nothing, even with a note that is meant for the user.
  expect(applyReadinessNote('done', { ...failed('new'), ok: true })).toBe('done')
})

test('nothing in a stopped trace looks as if it went on', () => {
  const pending = (summary: string) => ({ name: 'grep', pending: true, summary })
  // The text for a running call and the empty summary are replaced, but '3 hits' is a real result
  // and stays.
  const trace = [
    row({ thought: 'short', fullThought: 'the whole', tools: [pending('执行中…'), pending(''), pending('3 hits')] }),
    row({ thought: '生成中…', placeholder: true }),
  ]
  const [first, second] = normalizeStoppedTrace(trace)
  // The full thought takes the place of the shortened one, as no more text will come.
  expect([first?.thought, second?.thought]).toEqual(['the whole', '（已停止）'])
  expect(first?.tools).toMatchObject(['已停止', '已停止', '3 hits'].map((summary) => ({ pending: false, summary })))
})

test('a run is summed up by its reply, else by its last five rounds', () => {
  // The empty thought is skipped before counting: six remain, and the last five are 2 to 6.
  const trace = ['1', '2', '3', '4', '', '5', '6'].map((thought) => row({ thought }))
  expect(buildAgentStateSnapshot({ reply: '', trace, status: 'stopped' })).toMatchObject({
    summary: '2 / 3 / 4 / 5 / 6',
    stateSnapshot: { taskStage: '暂停' },
  })
  const reply = 'see\n```js\na\nb\n```\nthere'
  // The fenced block shrinks to a marker, and line breaks become spaces.
  expect(buildAgentStateSnapshot({ reply, trace, status: 'completed' }).summary).toBe('see [代码块] there')
})

// Counts appear only when there is a total. An existing index makes it a refresh instead of a
// first build, and an error comes before both, though `indexing` is still set.
test.each<[Partial<IndexStatus>, string]>([
  [{}, '未就绪且未在跑，本轮用 grep，可在侧栏「索引」面板重建'],
  [{ indexing: true, filesDone: 12, filesTotal: 340 }, '后台首建 · proj · 12/340 文件，本轮用 grep'],
  [{ indexing: true, indexed: true }, '后台刷新 · proj，本轮用 grep'],
  [{ indexing: true, lastError: ' disk full ' }, '索引失败：disk full，本轮用 grep'],
])('an index in the state %j is explained as %j', (given, text) => {
  const none = { indexed: false, indexing: false, lastError: '', phase: '', filesDone: 0, filesTotal: 0 }
  const status = { ...none, fileCount: 0, indexedAt: 0, skipped: {}, ...given }
  // The path lies in a worktree, yet the name shown is that of the project, 'proj', and not the
  // last folder, 'main'.
  expect(formatPrepIndexProgress(status, '/home/u/proj/.zolvar/worktrees/abc/main', false)).toBe(text)
})
