// Whole turns against model services as strict, as busy and as peculiar as the real ones.
import { expect, test, vi } from 'vitest'
import { type LoopPhases, setLoopRunnerLog } from '../../../src/agent/run/loop-runner.ts'
import { type ChatBody, type ScriptedAnswer, strictly } from '../../fixtures/agent/model-service.ts'
import { startSession } from '../../fixtures/agent/turn-session.ts'

setLoopRunnerLog(() => {})

/**
 * The command adds a line to `runs` and prints the number of lines, so its output is 1 on the
 * first run and 2 on a second. That makes a repeated execution visible in the trace.
 */
const count = { name: 'host_exec', args: { command: 'echo x >> runs; wc -l < runs' } }
const toolRound: ScriptedAnswer = { reasoning: 'hm', toolCalls: [count] }
const answer: ScriptedAnswer = { text: '144' }
const signature = { signed: 'abc' }
/**
 * A retry-after of 0 asks for no wait, so the retries in these scripts cost the tests no time.
 */
const busy = (status: number): ScriptedAnswer => ({ status, headers: { 'retry-after': '0' } })

/**
 * On the first request of a turn no message carries tool calls, so this is empty and checks built
 * on it find nothing to refuse.
 */
const toolRounds = ({ messages }: ChatBody) => messages.filter(({ tool_calls }) => tool_calls)
/**
 * Wraps each piece as a delta of its own, all with index 0, so the pieces belong to one entry.
 * Text 'a', text 'b' and signature 's' arrive as three deltas and have to go back as a single
 * entry with the text 'ab' and that signature.
 */
const details = (...pieces: object[]) =>
  pieces.map((piece) => ({ reasoning_details: [{ type: 'reasoning.text', index: 0, ...piece }] }))
/**
 * Gives false when every earlier tool round is right, which includes having none, and otherwise
 * the text of the refusal. The first request therefore passes, and the check begins to matter once
 * a tool round is sent back.
 */
const unless = (isRight: (round: ChatBody['messages'][number]) => unknown) => (body: ChatBody) =>
  !toolRounds(body).every(isRight) && 'bad signature'

// The number in each row counts all requests, refused ones included, while a refusal uses up none
// of the scripted answers. A service that takes no null gets 3: the tool round, the refused second
// request and its repaired repetition. The one that refuses reasoning gets 4 for three answers, so
// the third round no longer tries what was refused in the second. The limit of 12 tools is hit by
// the very first request, and the smaller set is then kept, which gives 3 rather than 4.
test.each([
  [
    'takes no conditions at the top of a schema',
    strictly(
      ({ tools }) =>
        ['allOf', 'anyOf', 'oneOf', 'not', 'if'].find((key) => tools?.some((tool) => key in tool.function.parameters!)),
      [toolRound, answer],
    ),
    2,
  ],
  [
    'demands the reasoning back',
    strictly(
      unless((round) => round.reasoning_content === 'hm'),
      [toolRound, answer],
    ),
    2,
  ],
  [
    'refuses the reasoning, which is found out once',
    strictly(
      (body) => toolRounds(body).some((round) => 'reasoning_content' in round) && 'extra input: reasoning_content',
      [toolRound, { toolCalls: [{ name: 'fs_list_dir', args: { dirPath: '.' } }] }, answer],
      422,
    ),
    4,
  ],
  [
    'refuses max_tokens when the missing answer is written',
    strictly((body) => 'max_tokens' in body && "Unsupported parameter: 'max_tokens'", [toolRound, {}, answer]),
    4,
  ],
  [
    'takes no null as the text of a call',
    strictly(
      ({ messages }) => messages.some(({ content }) => content === null) && 'content: Input should be a valid string',
      [toolRound, answer],
    ),
    3,
  ],
  [
    'has no room for all the tools, only for the most important',
    strictly(({ tools }) => tools!.length > 12 && 'maximum context length is 8192', [toolRound, answer]),
    3,
  ],
  [
    'signs its call and its message',
    strictly(
      unless(
        (round) =>
          JSON.stringify([round.extra_content, round.tool_calls![0]!.extra_content]) ===
          JSON.stringify([signature, signature]),
      ),
      [{ deltas: [{ extra_content: signature }], toolCalls: [{ ...count, signature }] }, answer],
    ),
    2,
  ],
  [
    'signs its thinking',
    strictly(
      unless(
        (round) =>
          JSON.stringify(round.reasoning_details) ===
          '[{"type":"reasoning.text","index":0,"text":"ab","signature":"s"}]',
      ),
      [{ deltas: details({ text: 'a' }, { text: 'b' }, { signature: 's' }), toolCalls: [count] }, answer],
    ),
    2,
  ],
  ['is busy or fails after the tools', [toolRound, busy(429), busy(500), busy(529), answer], 5],
  ['drops the connection after the tools', [toolRound, { drop: true }, answer], 3],
  ['answers in parts and pieces', [toolRound, { deltas: [{ content: [{ type: 'text', text: '1' }] }], text: '44' }], 2],
  ['answers with a refusal', [toolRound, { deltas: [{ refusal: '144' }] }], 2],
])('a service that %s', async (_what, script, requests) => {
  const { turn, service } = await startSession(script)
  const { content, trace } = await turn()
  expect(content).toBe('144')
  // A summary of '1' is the line count after one run. If a refused, busy or dropped request made
  // the loop repeat the tool round, this would be '2'.
  expect(trace[0]?.tools, 'the command ran once').toMatchObject([{ summary: '1' }])
  expect(service.requests).toHaveLength(requests)
})

// Each form is laid over the plain answer, so the text stays '144' unless the row brings its own.
// The tags in the second row are split between chunks, such as '<thi' and 'nk>h', and must still
// be recognised. Reasoning that arrives in two fields of one delta is expected as 'hm', not as
// 'hmhm'.
test.each<[string, ScriptedAnswer, object]>([
  [
    'thinking among the parts',
    { deltas: [{ content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'hm' }] }] }] },
    { reasoning: 'hm', content: '144' },
  ],
  [
    'thinking at the start of the text',
    { text: ['\n<thi', 'nk>h', 'm</th', 'ink>1', '44'] },
    { reasoning: 'hm', content: '144' },
  ],
  ['an empty block of it', { text: ['<think>\n', '\n</think>144'] }, { reasoning: '', content: '144' }],
  ['thinking only in its details', { deltas: details({ text: 'hm' }) }, { reasoning: 'hm' }],
  ['thinking in two places', { deltas: [{ reasoning: 'hm', ...details({ text: 'hm' })[0] }] }, { reasoning: 'hm' }],
  [
    'usage under a key of its own',
    { usage: null, lastChunk: { x_own: { usage: { total_tokens: 7 } } } },
    { usage: { total_tokens: 7 } },
  ],
])('%s is read', async (_what, form, expected) => {
  const { turn } = await startSession([{ ...answer, ...form }])
  const responses: LoopPhases['llm_response'][] = []
  await turn({ onPhase: (phase, data) => phase === 'llm_response' && responses.push(data) })
  // Matching against a list of one also demands that the turn made exactly one response.
  expect(responses).toMatchObject([expected])
})

// Four busy answers in a row use up the attempts for one round, and the error names the last
// status, 429, although an answer would have come next. A connection that drops after some text
// has arrived ends the turn, unlike one that drops before any, which is tried again.
test.each<[string, ScriptedAnswer[], RegExp]>([
  ['an error in a list', [{ status: 400, body: [{ error: { message: 'no such model' } }] }], /HTTP 400：no such model/],
  ['an error line in the stream', [{ body: 'error: {"message":"out of slots"}\n\n' }], /^out of slots$/],
  ['a service that stays busy', [toolRound, busy(503), busy(503), busy(503), busy(429), answer], /HTTP 429/],
  [
    'a wait longer than anybody has',
    [toolRound, { status: 429, headers: { 'retry-after': '3600' } }, answer],
    /HTTP 429/,
  ],
  ['a cut after the first words', [toolRound, { text: '1', drop: true }, answer], /传输失败/],
  [
    'a context that is too long',
    new Array(9).fill({ status: 400, body: { error: 'length of prompt_tokens must be less than max_seq_len 8' } }),
    /上下文超出/,
  ],
])('%s ends the turn and is named', async (_what, script, message) => {
  await expect((await startSession(script)).turn()).rejects.toThrow(message)
})

test('a stop ends the wait for a busy service', async () => {
  // A wait of 59 seconds is still accepted, unlike one of 3600, so the turn is really waiting when
  // the stop comes.
  const { turn, service } = await startSession([toolRound, { status: 503, headers: { 'retry-after': '59' } }, answer])
  const stop = new AbortController()
  const ended = turn({ signal: stop.signal })
  // The second request must have arrived before the stop, or the stop would hit the tool round
  // instead of the wait.
  await service.received(2)
  stop.abort()
  // A stopped turn resolves with `aborted` instead of rejecting, and no third request follows.
  expect(await ended).toMatchObject({ aborted: true })
  expect(service.requests).toHaveLength(2)
})

test('two turns begin with the same bytes, a cut answer and a call written as text are told, and a failing listener does no harm', async () => {
  // The text breaks off inside a code fence. The turn has to close the fence first, or the note
  // about the cut would be shown as code.
  const half = { text: '```js\nconst a =', finishReason: 'length' }
  const call = '<tool_call>{"name":"fs_write_file","arguments":{"filePath":"a","content":"b"}}</tool_call>'
  const { turn, service } = await startSession([answer, half, { text: `It is written.\n${call}` }])
  await turn({ afterAgentRun: () => Promise.reject(new Error('busy')) })
  // Only the date is faked, so real timers keep running for the requests. A jump of one day would
  // show up in the first message if that message depended on the clock.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  expect((await turn()).content).toMatch(/const a =\n```\n\n——（模型的回答被截断/)
  const [first, second] = service.requests.map(({ body }) => body.messages)
  expect(second![0]).toEqual(first![0])
  // The time is told once in the second request, which means that the time of the first turn is
  // not carried along in the history.
  expect(JSON.stringify(second).match(/【系统时间/g)).toHaveLength(1)
  expect((await turn()).content).toMatch(/^It is written\.\n\n——（模型把工具调用写成了文字，fs_write_file 没有执行/)
})

// A pattern means that a note is added to the answer, and null that the text must come back
// unchanged. An ending colon gets a note after a tool round but not in a turn without one. JSON
// counts as a call when it names a tool such as host_exec, while the name 'Ann' with a list of
// arguments stays an answer.
test.each<[string, ScriptedAnswer[], RegExp | null]>([
  [
    'a next step that was only named',
    [toolRound, { text: '接下来修改配置：' }],
    /^接下来修改配置：\n\n——（模型说了下一步/,
  ],
  ['a question', [{ text: '要改哪一个：' }], null],
  [
    'a call as bare JSON, also after tools',
    [toolRound, { text: '{"name": "host_exec", "arguments": {"command": "ls"}}' }],
    /host_exec 没有执行/,
  ],
  ['one in a fence', [{ text: '```json\n{"name": "host_exec", "arguments": {}}\n```' }], /host_exec 没有执行/],
  [
    'a call in tags after tools',
    [
      { ...toolRound, text: 'First I count.' },
      { text: 'I look.\n<tool_call>{"name": "host_exec", "arguments": {}}</tool_call>' },
    ],
    /^I look\.\n\n——.*host_exec 没有执行/,
  ],
  ['JSON that is an answer', [{ text: '{"name": "Ann", "arguments": []}' }], null],
  [
    'a request of which the service has read the end',
    [{ ...toolRound, usage: { prompt_tokens: 4096 } }, answer],
    /4096 个 token.*OLLAMA_CONTEXT_LENGTH/,
  ],
  [
    'one that was cut to half the window in a later round',
    [toolRound, { ...answer, usage: { prompt_tokens: 2050 } }],
    /2050 个 token/,
  ],
  ['a service that counts in its own way', [{ ...answer, usage: { prompt_tokens: 100 } }], null],
])('whether the answer tells of %s', async (_what, script, note) => {
  const { content, isShort } = await (await startSession(script)).turn()
  if (note) expect(content).toMatch(note)
  else expect(content).toBe(script.at(-1)!.text)
  // `isShort` may be absent, hence the conversion, and it has to be set in exactly the rows that
  // expect a note.
  expect(Boolean(isShort)).toBe(note !== null)
})

test('an alias of the shell waits for the write before it', async () => {
  const write = { name: 'fs_write_file', args: { filePath: 's.sh', content: 'echo 144' } }
  // Both calls come in one answer, so they could run side by side. The script prints 144 only if
  // the file has been written before the shell starts.
  const { turn } = await startSession([{ toolCalls: [write, { name: 'bash', args: { command: 'sh s.sh' } }] }, answer])
  expect((await turn()).trace[0]?.tools[1]).toMatchObject({ summary: '144' })
})
