/*
 * Pins how a chat history is made to fit a request: older messages are folded into one summary
 * message, and the rest is cut or dropped to character budgets. Small builders make messages of
 * known length, so the expected sizes can be worked out by hand. Folding comes first and trimming
 * takes its result, as the helper `folded` chains them. Both steps are also run on their own
 * output, which has to come back unchanged, and they report through an audit object passed in by
 * the caller.
 */
import { expect, test } from 'vitest'
import {
  type CompletionCapOptions,
  type ContextAudit,
  contentCharLen,
  foldOlderCompletionMessages,
  trimMessagesToCharBudget,
} from '../../../src/agent/context/completion-fold.ts'
import { buildCurrentTaskText, TURN_RIDE_HEADER } from '../../../src/agent/context/system-prompt-pack.ts'
import type { ChatMessage } from '../../../src/foundation/core-client/core-protocol.ts'
import { FOLDED_HISTORY_HEADER } from '../../../src/foundation/messages/message-text.ts'

const user = (content: ChatMessage['content']): ChatMessage => ({ role: 'user', content })
/**
 * With `calls` at 0 the spread adds nothing, so the message has no `tool_calls` key at all rather
 * than an empty list.
 */
const assistant = (content: string, calls = 0): ChatMessage => ({
  role: 'assistant',
  content,
  ...(calls && {
    tool_calls: Array.from({ length: calls }, (_, i) => ({
      id: `c${i}`,
      type: 'function',
      function: { name: 'grep', arguments: '{}' },
    })),
  }),
})
const tool = (content: string): ChatMessage => ({ role: 'tool', content, tool_call_id: 'c0' })
const system: ChatMessage = { role: 'system', content: 'S' }
const image = { type: 'image_url', image_url: { url: `data:image/png;base64,${'A'.repeat(50_000)}` } }
const contents = (messages: ChatMessage[]) => messages.map((message) => message.content)

test('images count by a fixed equivalent', () => {
  // The text gives 10 and the two images 12,000: one image counts as 6000, although its data URL
  // holds over 50,000 characters.
  expect(contentCharLen([{ type: 'text', text: '0123456789' }, image, image])).toBe(12_010)
})

test('older history becomes one message; the task and its tool rounds stay word for word', () => {
  const history = Array.from({ length: 30 }, (_, i) => (i % 2 ? assistant(`a${i}`) : user(`u${i}\n  x`)))
  // Tool rounds behind the task don't count as turns. The 30 history messages and the task make
  // 31, of which 24 stay, so 7 are folded and the cut falls before `a7`. Had these 80 messages
  // counted, the task itself would have been folded.
  const rounds = Array.from({ length: 40 }, () => [assistant('', 1), tool('r')]).flat()
  const messages = [system, ...history, user('task'), ...rounds]
  const audit: ContextAudit = {}
  const [first, folded, ...rest] = foldOlderCompletionMessages(messages, {}, { audit })
  expect(first).toBe(system)
  expect(folded!.content).toBe(
    `${FOLDED_HISTORY_HEADER}\n此前 7 条已折叠。用本段恢复目标、约束、已改文件和未完成项；与【当前任务】冲突时以当前任务为准。\n\n` +
      '[user] u0 x\n[assistant] a1\n[user] u2 x\n[assistant] a3\n[user] u4 x\n[assistant] a5\n[user] u6 x',
  )
  expect(rest).toEqual([...history.slice(7), user('task'), ...rounds])
  expect(audit.fold).toMatchObject({ foldedCount: 7, keptRecentTurns: 24, cutRole: 'assistant' })

  // Without the system message and the first seven, exactly 24 turns are left, so nothing is due
  // and the same array comes back, not a copy.
  const short = messages.slice(8)
  expect(foldOlderCompletionMessages(short)).toBe(short)

  // Every request folds what the turn's beginning has folded already.
  const once = foldOlderCompletionMessages(messages)
  expect(foldOlderCompletionMessages(once)).toBe(once)
})

test('the part that stays never begins with tool results', () => {
  // Counted from the end, the three turns are the task, `b` and the message with two calls. The
  // tool results in between are not counted and keep the message that asked for them.
  const messages = [user('a'), assistant('', 2), tool('1'), tool('2'), assistant('b'), user('task')]
  const folded = foldOlderCompletionMessages(messages, {}, { recentTurns: 3 })
  expect(folded.slice(1)).toEqual(messages.slice(1))
  expect(foldOlderCompletionMessages(messages.slice(1), {}, { recentTurns: 3 })).toHaveLength(5)
})

test.each([
  [1, 800],
  [40, 205],
  [100, 80],
])('of %d older exchanges the first question stays, and of each answer %d characters', (exchanges, chars) => {
  const rules = `Never translate names. ${'And another rule. '.repeat(100)}Use single quotes.`
  const talk = Array.from({ length: exchanges }, () => [assistant('x'.repeat(2000)), user('the next scene, please')])
  const messages = [user(rules), ...talk.flat(), user('task')]
  const lines = (foldOlderCompletionMessages(messages, {}, { recentTurns: 1 })[0]!.content as string)
    .split('\n')
    .slice(3)
  expect(lines.slice(0, 3)).toEqual([
    `[user] ${rules}`,
    `[assistant] ${'x'.repeat(chars - 1)}…`,
    `[user] the next scene, please`,
  ])
  // With 40 exchanges the labelled question takes 1848 characters and each exchange 12 + 205 + 29
  // = 246, which makes 11,688, just under the bound.
  expect(lines.join('').length).toBeLessThan(12_000)
})

test('history beyond its budget is folded, not dropped, and of too many lines the middle goes', () => {
  const folded = (messages: ChatMessage[], helpers = {}) => {
    const kept = trimMessagesToCharBudget(foldOlderCompletionMessages(messages, helpers))
    const again = foldOlderCompletionMessages(kept)
    expect(again).toBe(kept)
    return (kept[0]!.content as string).split('\n').slice(3)
  }
  // Fifteen messages are fewer than the 24 turns that may stay, so size alone, 156,000 characters
  // of answers, causes this fold.
  const answers = Array.from({ length: 13 }, () => assistant('x'.repeat(12_000)))
  expect(folded([user('never touch b.txt'), ...answers, user('task')])[0]).toBe('[user] never touch b.txt')

  const read = tool('x'.repeat(9000))
  // Tool output counts towards the size too: there are five turns here, but 18 results of 9000
  // characters.
  const reads = Array.from({ length: 3 }, () => [assistant('', 6), ...new Array<ChatMessage>(6).fill(read)]).flat()
  expect(folded([user('look around'), ...reads, user('and what else?')])[0], 'a follow-up').toBe('[user] look around')

  const talk = Array.from({ length: 200 }, (_, i) => user(`u${i} ${'y'.repeat(500)}`))
  // The task and u177 to u199 are the 24 turns that stay, which makes u176 the last one folded.
  const lines = folded([...talk, user('task')])
  expect(lines[0]).toMatch(/^\[user\] u0 /)
  expect(lines).toContainEqual(expect.stringMatching(/^…（中间 \d+ 条略）$/))
  expect(lines.at(-1)).toMatch(/^\[user\] u176 /)

  // A page shortens code, and an answer may have left its block open.
  const compactPlainText = (text: string) => text.replace(/```.*?```/gs, '[code]')
  // The first fence is not closed in its own message. Were the texts joined before shortening, the
  // pattern would run on to the third message's fence and swallow `between`.
  const code = [assistant('```js'), user('between'), assistant('```ts\na\n```')]
  const helpers = { compactPlainText }
  expect(folded([...code, ...talk.slice(0, 24), user('task')], helpers).slice(0, 3)).toEqual([
    '[assistant] ```js',
    '[user] between',
    '[assistant] [code]',
  ])
})

test('each message is cut in its own way, and the input stays as it is', () => {
  const ride = `${TURN_RIDE_HEADER}\n${'r'.repeat(50_000)}`
  const result = `${'h'.repeat(10_000)}${'t'.repeat(10_000)}`
  // An older message keeps 8000 characters of text and its image, and the later text part goes.
  // The task stays whole while its ride is cut at 32,000. The 24,300 characters of the assistant
  // message behind the task are untouched, and the tool result of 20,000 keeps 9800 from its head
  // and 4200 from its tail.
  const messages = [
    system,
    user([{ type: 'text', text: 'x'.repeat(9000) }, image, { type: 'text', text: 'dropped' }]),
    user(`${buildCurrentTaskText('short task')}\n\n${ride}`),
    assistant('a translation to be saved. '.repeat(900), 1),
    tool(result),
  ]
  const before = structuredClone(messages)
  const audit: ContextAudit = {}
  const [, old, task, own, last] = trimMessagesToCharBudget(messages, { audit })
  expect(own!.content).toBe(messages[3]!.content)
  expect(old!.content).toEqual([{ type: 'text', text: `${'x'.repeat(8000)}\n…（已截断）` }, image])
  expect(task!.content).toBe(
    `${buildCurrentTaskText('short task')}\n\n${ride.slice(0, 32_000)}\n…（已截断，原文 ${ride.length} 字符）`,
  )
  expect(last!.content).toBe(`${'h'.repeat(9800)}\n…（已截断中间 6000 字符）\n${'t'.repeat(4200)}`)
  expect(audit.trim).toMatchObject({ perMessageTruncated: 3, messagesIn: 4, messagesOut: 4, systemMessages: 1 })
  expect(messages).toEqual(before)
})

test('a cut never leaves half a character, which endpoints refuse', () => {
  // The emoji takes two UTF-16 units, so a limit of 2 falls in its middle, where a plain slice
  // would leave a lone surrogate.
  const [message] = trimMessagesToCharBudget([user('a😀b')], { lastUserMaxChars: 2 })
  expect((message!.content as string).isWellFormed()).toBe(true)
})

const sized = (...lengths: number[]) => lengths.map((length) => assistant('x'.repeat(length)))
// The last column holds the lengths that survive after the system message. In the first case 400
// fits but 800 would make 1200, so the walk from the newest stops there, even though the 100
// before it would still fit. In the third, 1705 characters lose 300, 200 and 500, which leaves
// 705; the task is stepped over.
test.each<[string, ChatMessage[], CompletionCapOptions, number[]]>([
  [
    'the first that does not fit ends the history',
    [...sized(100, 800, 400), user('task')],
    { historyMaxChars: 1000 },
    [400, 4],
  ],
  ['one is always kept', [...sized(10, 5000), user('task')], { historyMaxChars: 1000 }, [5000, 4]],
  [
    'over the hard cap the oldest go first, never the task or the last message',
    [...sized(300, 200), user('task'), ...sized(500, 100, 600)],
    { requestMaxChars: 800 },
    [4, 100, 600],
  ],
  [
    'without a real user message only the last one is safe',
    [user('[系统] 生命体征'), ...sized(500, 600)],
    { requestMaxChars: 700 },
    [600],
  ],
])('dropping: %s', (_why, messages, caps, lengths) => {
  const audit: ContextAudit = {}
  const kept = trimMessagesToCharBudget([system, ...messages], { ...caps, audit })
  expect(contents(kept).map(contentCharLen)).toEqual([1, ...lengths])
  expect(audit.trim!.droppedByHistoryBudget + audit.trim!.droppedByRequestCap).toBe(messages.length - lengths.length)
  expect(trimMessagesToCharBudget([system, ...messages], caps)).toEqual(kept)
})

test('over the hard cap the rounds of the task are cut short, so that the model still knows what it has done', () => {
  const round = (id: string, args: object, result: string): ChatMessage[] => [
    {
      role: 'assistant',
      content: '',
      tool_calls: [{ id, type: 'function', function: { name: 'f', arguments: JSON.stringify(args) } }],
    },
    { role: 'tool', tool_call_id: id, content: result },
  ]
  // These results add up to 100,000 characters against a cap of 50,000. Only `old` is dropped; the
  // task and all 42 messages of the rounds remain, shortened where needed.
  const reads = Array.from({ length: 20 }, (_, i) => round(`c${i}`, { path: `${i}.txt` }, 'x'.repeat(5000))).flat()
  const rounds = [...round('mail', { to: 'Ann', text: 'y'.repeat(5000) }, 'sent'), ...reads]
  const kept = trimMessagesToCharBudget([assistant('old'), user('task'), ...rounds], { requestMaxChars: 50_000 })
  expect(kept).toHaveLength(1 + rounds.length)
  // String values are shortened inside the arguments, so the JSON still parses. Of 5000
  // characters, 200 stay at either end and 4600 go.
  expect(JSON.parse(kept[1]!.tool_calls![0]!.function.arguments)).toEqual({
    to: 'Ann',
    text: expect.stringMatching(/^y{200}\n….*4600.*…\ny{200}$/),
  })
  expect(kept[2]!.content).toBe('sent')
  expect(kept.at(-1)).toEqual(rounds.at(-1))
})

test('a last message beyond the hard cap is squeezed; what fits leaves no audit', () => {
  const audit: ContextAudit = {}
  trimMessagesToCharBudget([system, user('fits')], { audit })
  expect(audit).toEqual({})
  const [message] = trimMessagesToCharBudget([user('x'.repeat(20_000))], { requestMaxChars: 5000, audit })
  // Of 20,000 characters 2706 stay, about seven tenths of them at the head, and with the marker
  // the message is below the cap of 5000.
  expect(message!.content).toBe(`${'x'.repeat(1894)}\n…（已截断中间 17294 字符）\n${'x'.repeat(812)}`)
  expect(audit.trim!.perMessageTruncated).toBe(1)
})

test('a question after a long text, and the end of a long answer, stay; a second cut changes nothing', () => {
  const long = (end: string) => 'x'.repeat(50_000) + end
  const messages = [user(long('Why?')), assistant(long('The end.')), user(buildCurrentTaskText(long('What now?')))]
  const once = trimMessagesToCharBudget(messages)
  expect(contents(once)).toEqual([/Why\?$/, /The end\.$/, /What now\?/].map((end) => expect.stringMatching(end)))
  expect(trimMessagesToCharBudget(once)).toEqual(once)
})
