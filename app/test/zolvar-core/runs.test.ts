/*
 * Plays whole agent runs and single completions against model services that answer from a script.
 * `startService` gives a test its service and run id, with `start` to open the run and `goOn` to
 * hand back tool results; an answer in phase `need_tools` has to go through `goOn`, and `done`
 * ends the run. What the core really sent is read back from `service.requests`, often through
 * `sent`. Most of this shares one core, so events are told apart by run id or by their position in
 * `core.events`. Tests that need a special environment, a kill or a freshly started process bring
 * their own core.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import http from 'node:http'
import https from 'node:https'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { attachRoundPrepare, createRoundPreparation } from '../../src/agent/run/round-prepare.ts'
import type { ChatMessage, RunAnswer, RunStartParams } from '../../src/foundation/core-client/core-protocol.ts'
import {
  isContextOverflowError,
  isTransientLlmError,
  parseHttpStatus,
} from '../../src/foundation/llm/llm-reconnect-retry.ts'
import { type ModelScript, type ScriptedAnswer, startModelService } from '../fixtures/agent/model-service.ts'
import { startRealCore } from '../fixtures/agent/real-core.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { listen } from '../fixtures/network/listen.ts'
import { waitFor } from '../fixtures/waiting.ts'

/**
 * Goes out as the bearer token of the runs, and the failure tests check that it shows up neither
 * in the masked message nor in the core's log.
 */
const KEY = 'sk-0123456789abcdef'
const TOOLS = [{ type: 'function' as const, function: { name: 'look' } }]
/**
 * Holds an answer or a preparation open for good, so a test that uses it can end only by a cancel,
 * an abort or a kill.
 */
const NEVER = new Promise(() => {})

let core: Awaited<ReturnType<typeof startRealCore>>
/**
 * Counts up over the whole file, because two tests with the same run id would mix their events and
 * run state in the shared core.
 */
let lastRun = 0
beforeAll(async () => {
  core = await startRealCore()
})
afterAll(() => core.stop())

async function startService(script: ModelScript) {
  const service = await startModelService(script)
  onTestFinished(service.close)
  const runId = `run-${++lastRun}`
  // Spread into both `start` and `goOn`, so the address and headers travel again with the tool
  // results.
  const transport = { runId, url: service.chatUrl, stream: true, llm: { headers: { Authorization: `Bearer ${KEY}` } } }
  // `params` is spread last and therefore wins over the defaults, even with an explicit
  // `undefined`, which the budget test uses to take a limit away.
  const start = (params: Partial<RunStartParams> = {}) =>
    core.bridge.invoke('agent.run.start', {
      ...transport,
      model: 'm',
      messages: [{ role: 'user', content: 'go' }],
      tools: TOOLS,
      maxToolCalls: 10,
      maxRounds: 10,
      ...params,
    })
  /** Gives every call of the answer the same result. */
  const goOn = (answer: RunAnswer, result: unknown = 'seen', more: Partial<RunStartParams> = {}) => {
    // Narrows the answer to the phase that has delegates, and names the actual phase when a run
    // ended sooner than the test expected.
    if (answer.phase !== 'need_tools') throw new Error(`the run is ${answer.phase}`)
    return core.bridge.invoke('agent.run.tools', {
      ...transport,
      ...more,
      results: answer.delegates.map(({ id }) => ({ id, result })),
    })
  }
  return { service, runId, start, goOn }
}

/**
 * An empty id is kept as an empty id and just `undefined` leaves the field out, since the tests
 * need both cases. A string in `args` allows arguments that are not valid JSON.
 */
const look = (args: object | string, id?: string) => ({ name: 'look', args, ...(id !== undefined && { id }) })
/**
 * The index counts all requests to this service from 0, so one that was refused and sent again
 * takes up two places.
 */
const sent = (service: { requests: { body: { messages: ChatMessage[] } }[] }, index: number) =>
  service.requests[index]!.body.messages

test('a run: pieces cut anywhere, several tool calls, and the results in the next request', async () => {
  // Pieces of 5 bytes cut through the 3-byte Chinese characters and the 4-byte emoji, so the core
  // has to carry unfinished bytes over to the next piece.
  const { service, runId, start, goOn } = await startService([
    {
      reasoning: ['先想', '一想'],
      text: ['我来', '看看😀'],
      toolCalls: [look({ path: '甲' }), look({ path: '乙' })],
      chunkBytes: 5,
    },
    { text: '看完了' },
  ])
  // Other tests have left events in the shared list, so this run's own begin at this position.
  const before = core.events.length
  const first = await start()
  expect(first).toEqual({
    phase: 'need_tools',
    runId,
    delegates: [
      { id: 'call_0_0', name: 'look', arguments: { path: '甲' } },
      { id: 'call_0_1', name: 'look', arguments: { path: '乙' } },
    ],
  })
  const events = core.events.slice(before)
  const streamed = events.flatMap((event) => (event.type === 'agent.delta' ? [event] : []))
  expect(streamed.map(({ reasoning }) => reasoning).join('')).toBe('先想一想')
  expect(streamed.map(({ content }) => content).join('')).toBe('我来看看😀')
  expect(events.at(-1)).toMatchObject({ type: 'agent.usage', runId, model: 'm', usage: { prompt_tokens: 100 } })

  const last = await goOn(first, { found: 1 })
  expect(last).toMatchObject({ phase: 'done', content: '看完了', hitRoundLimit: false })
  // If the phase were not `done`, the left side would be `false` and the comparison would fail, so
  // the narrowing hides nothing.
  expect(last.phase === 'done' && last.trace).toEqual([
    {
      round: 1,
      thought: '先想一想',
      fullThought: '先想一想',
      visibleContent: '我来看看😀',
      tools: [
        { id: 'call_0_0', name: 'look', args: { path: '甲' }, result: { found: 1 } },
        { id: 'call_0_1', name: 'look', args: { path: '乙' }, result: { found: 1 } },
      ],
    },
  ])
  // The opening user message is skipped. An object result is sent as JSON text, while a plain
  // string such as 'seen' goes out without quotes, as later tests show.
  expect(sent(service, 1).slice(1)).toMatchObject([
    {
      role: 'assistant',
      content: '我来看看😀',
      reasoning_content: '先想一想',
      tool_calls: [{ id: 'call_0_0' }, { id: 'call_0_1' }],
    },
    { role: 'tool', tool_call_id: 'call_0_0', content: '{"found":1}' },
    { role: 'tool', tool_call_id: 'call_0_1', content: '{"found":1}' },
  ])
  expect(service.requests[0]).toMatchObject({
    headers: { authorization: `Bearer ${KEY}` },
    body: { model: 'm', tools: TOOLS, stream: true, stream_options: { include_usage: true } },
  })
})

test('the first piece of an answer arrives while the model is still writing', async () => {
  const end = Promise.withResolvers<void>()
  // The service can't finish before `end` resolves, so a core that passed on text at the end of
  // the answer would let `waitFor` run out.
  const { runId, start } = await startService([{ text: 'early', holdEnd: end.promise }])
  const answer = start()
  await waitFor(() =>
    expect(core.events).toContainEqual({ type: 'agent.delta', runId, content: 'early', reasoning: '' }),
  )
  end.resolve()
  await expect(answer).resolves.toMatchObject({ content: 'early' })
})

test('the host decides what each request carries, and the transcript stays', async () => {
  const { service, start, goOn } = await startService([{ toolCalls: [look({})] }, { text: 'ok' }])
  const rounds: number[] = []
  // What the host returns replaces the messages of that one request. The second round is offered 3
  // messages (user, assistant, tool), not the prepared system message, so the replacement never
  // enters the transcript.
  onTestFinished(
    core.bridge.onCoreCall('round.prepare', ({ round, messages }) => {
      rounds.push(round)
      return { messages: [{ role: 'system', content: `prepared ${messages.length}` }] }
    }),
  )
  const last = await goOn(await start())
  expect(rounds).toEqual([0, 1])
  expect([sent(service, 0), sent(service, 1)]).toEqual([
    [{ role: 'system', content: 'prepared 1' }],
    [{ role: 'system', content: 'prepared 3' }],
  ])
  expect(last.phase === 'done' && last.messages.map(({ role }) => role)).toEqual([
    'user',
    'assistant',
    'tool',
    'assistant',
  ])
})

test('a transcript goes to the host once, and again after a fold', async () => {
  const { service, runId, start, goOn } = await startService([
    { toolCalls: [look({ path: 'a' })] },
    { toolCalls: [look({ path: 'b' })], usage: { prompt_tokens: 95_000 } },
    { toolCalls: [look({ path: 'c' })] },
    { text: 'ok' },
  ])
  // `prepare` keeps what it was given in earlier rounds: the second round brings 2 messages, yet
  // the request that comes out of it has 5.
  const prepare = createRoundPreparation({
    ...{ runId, model: 'm', tools: [], toolsChars: 0, userData: null, contextTierId: undefined, acceptsImages: false },
    ...{ vision: null, contextAudit: null, signal: null, watchdog: { note() {} } },
    snapshots: { enabled: false, write: async () => null },
    onPhase() {},
    currentRound: () => 0,
  })
  // Notes how many messages cross from the core to the host, before `prepare` puts them together
  // with those it already has.
  const brought: number[] = []
  onTestFinished(
    attachRoundPrepare(core.bridge, runId, (params) => {
      brought.push(params.messages.length)
      return prepare(params)
    }),
  )
  const old: ChatMessage = { role: 'assistant', content: 'o'.repeat(9000) }
  const messages: ChatMessage[] = [{ role: 'user', content: 'before' }, old, { role: 'user', content: 'go' }]
  // Folding is due at 100,000 × 0.9 = 90,000 tokens, and the second answer reports 95,000, so the
  // third round is the first one after a fold.
  let answer = await start({ messages, tokenBudget: 100_000, triggerRatio: 0.9 })
  while (answer.phase === 'need_tools') answer = await goOn(answer)
  // The first round brings all 3 messages and the second the 2 new ones. The fold changes old
  // text, so all 7 go over again, and then 2 once more.
  expect(brought).toEqual([3, 2, 7, 2])
  // The host cuts old texts to 8000 characters, the fold to 300.
  const lengths = service.requests.map(({ body }) => body.messages.map(({ content }) => content?.length ?? 0))
  // Dividing by 100 leaves room for a short mark at the cut: 8000 to 8099 characters count as 80,
  // and 300 to 399 as 3.
  expect(lengths.map(([, second]) => Math.floor(second! / 100))).toEqual([80, 80, 3, 3])
  expect(lengths.map((row) => row.length)).toEqual([3, 5, 7, 9])
  expect(sent(service, 3).slice(-2)).toMatchObject([{ tool_calls: [{ id: 'call_2_0' }] }, { content: 'seen' }])
})

test('broken and doubled tool calls never reach the host as if they were whole', async () => {
  // One answer with three kinds of trouble: arguments that break off, arguments encoded as JSON
  // twice, and empty arguments under an id that is already taken.
  const { service, start, goOn } = await startService([
    { toolCalls: [look('{"path": "a', 'x'), look(JSON.stringify('{"path":"b"}'), 'y'), look('', 'y')] },
    { toolCalls: [look('[1]')] },
    { text: 'ok' },
  ])
  const first = await start()
  const delegates = first.phase === 'need_tools' ? first.delegates : []
  // The broken call is held back, the doubly encoded one is unpacked to an object, and empty
  // arguments become `{}`. The two that remain need different ids, or their results could not be
  // told apart.
  expect(delegates.map((call) => call.arguments)).toEqual([{ path: 'b' }, {}])
  expect(new Set(delegates.map(({ id }) => id)).size).toBe(2)
  const second = await goOn(first)
  // `[1]` is valid JSON but no object, so nothing is left for the host to do. The phase is still
  // `need_tools`, and the run goes on once `goOn` sends an empty list of results.
  expect(second).toMatchObject({ phase: 'need_tools', delegates: [] })
  await expect(goOn(second)).resolves.toMatchObject({ content: 'ok' })
  const results = sent(service, 2).filter(({ role }) => role === 'tool')
  // Held-back calls still get a tool message, in the order of the calls: three from the first
  // answer and one from the second. The errors are written by the core, so the model learns what
  // was wrong.
  expect(results.map(({ content }) => content)).toEqual([
    expect.stringMatching(/"ok":false.*JSON/),
    'seen',
    'seen',
    expect.stringMatching(/"ok":false.*JSON/),
  ])
})

test('names that a model makes up can be sent back', async () => {
  const names = ['functions.look', 'multi_tool_use.parallel', 'x'.repeat(90), '']
  const { service, start, goOn } = await startService([
    { toolCalls: names.map((name) => ({ name, args: {} })) },
    { text: 'ok' },
  ])
  const first = await start()
  const called = first.phase === 'need_tools' ? first.delegates.map(({ name }) => name) : []
  // The `functions.` prefix is dropped, other dots become underscores and 90 characters are cut to
  // 64. The empty name never becomes a delegate.
  expect(called).toEqual(['look', 'multi_tool_use_parallel', 'x'.repeat(64)])
  await goOn(first)
  const sentNames = sent(service, 1).flatMap(({ tool_calls = [] }) => tool_calls.map((call) => call.function.name))
  // The nameless call stays in the history, so it too must carry a name of 1 to 64 word characters
  // or hyphens.
  expect(sentNames).toEqual([...called, expect.stringMatching(/^[\w-]{1,64}$/)])
})

test('calls that a service leaves without ids stay apart', async () => {
  // Both calls carry an empty id, which must not be taken for one shared id.
  const { start } = await startService([{ toolCalls: [look({ path: 'a' }, ''), look({ path: 'b' }, '')] }])
  const answer = await start({ stream: false })
  const delegates = answer.phase === 'need_tools' ? answer.delegates : []
  expect(delegates.map((call) => call.arguments)).toEqual([{ path: 'a' }, { path: 'b' }])
  expect(new Set(delegates.map(({ id }) => id)).size).toBe(2)
})

// Each row is a scripted answer and the error it must become. A service's own words are passed on
// with two changes: the key turns into `***`, and 已停止 becomes 已经停止, so that a search for the
// wording of a user's stop doesn't match.
test.each<[string, ScriptedAnswer, object]>([
  [
    'HTTP error',
    { status: 503, body: { error: { message: 'overloaded' } } },
    { code: 'LLM_HTTP_ERROR', message: '模型接口返回 HTTP 503：overloaded' },
  ],
  [
    'refused key',
    { status: 401, body: { error: { message: `bad key ${KEY}` } } },
    { message: '模型接口返回 HTTP 401：bad key ***' },
  ],
  [
    "words that would pass for the user's own stop",
    { status: 401, body: { error: { message: '该模型已停止服务' } } },
    { message: '模型接口返回 HTTP 401：该模型已经停止服务' },
  ],
  [
    'error page',
    { status: 502, body: '<html><style>a{}</style><h1>Bad gateway</h1></html>' },
    { message: '模型接口返回 HTTP 502：Bad gateway' },
  ],
  ['page of a site', { body: '<!doctype html><p>Log in' }, { message: expect.stringContaining('请检查接口地址') }],
  [
    'error in the stream',
    { text: 'a', streamError: { message: 'model crashed' } },
    { code: 'LLM_RESPONSE_ERROR', message: 'model crashed' },
  ],
  [
    'cut connection',
    { text: 'a', drop: true },
    { code: 'LLM_TRANSPORT', message: expect.stringMatching(/^模型接口传输失败/) },
  ],
  [
    'early end',
    { text: 'a', unfinished: true },
    { code: 'LLM_TRANSPORT', message: expect.stringMatching(/^模型接口传输失败/) },
  ],
  [
    'break told as a finish reason',
    { text: 'a', finishReason: 'insufficient_system_resource' },
    { code: 'LLM_TRANSPORT', message: expect.stringMatching(/^模型接口传输失败/) },
  ],
])('a failure is no answer: %s', async (_name, answer, expected) => {
  const { service, start, goOn } = await startService([answer])
  // The failure is turned into a value so that several checks can look at it. Should the run
  // succeed, its answer would land here and fail the match.
  const error = await start().catch((failure) => failure)
  expect(error).toMatchObject(expected)
  // A body without a status is the web page that came back as a success, which points to a wrong
  // address and not to a passing fault.
  const isPage = answer.body !== undefined && !answer.status
  const transient = !answer.streamError && !isPage && answer.status !== 401
  // The host's retry code has to read the core's errors rightly: 503, 502 and broken transfers are
  // worth another try, while a refused key, an error in the stream or a web page is not. Status 0
  // means that the error names none.
  expect([isTransientLlmError(error), parseHttpStatus(error)]).toEqual([transient, answer.status ?? 0])
  // The core itself does not try again here; that is left to the host.
  expect(service.requests).toHaveLength(1)
  // `goOn` takes the run id from `transport`, so the empty one here has no effect. A failed run is
  // forgotten, and results for it are refused.
  await expect(goOn({ phase: 'need_tools', runId: '', delegates: [] })).rejects.toMatchObject({ code: 'RUN_NOT_FOUND' })
  expect(core.log.join('\n')).not.toContain(KEY)
})

test('an endpoint that nobody serves is a transport failure', async () => {
  const { service, start } = await startService([])
  // The address was taken from a live service, so once it is closed the port refuses connections.
  await service.close()
  const error = await start().catch((failure) => failure)
  expect(error).toMatchObject({ code: 'LLM_TRANSPORT', message: expect.stringContaining('ECONNREFUSED') })
})

test("a certificate of the office is trusted once it is in the system's store, and the failure says so", async () => {
  const request = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout - -days 2 -subj /CN=office'
  // `-keyout -` writes the key to stdout next to the certificate, so the one text serves below as
  // both `key` and `cert`. The address is needed as an alternative name because the client
  // connects by IP, not by host name.
  const pem = execFileSync('openssl', [...request.split(' '), '-addext', 'subjectAltName=IP:127.0.0.1'], {
    stdio: 'pipe',
  })
  const answer = JSON.stringify({ choices: [{ message: { content: 'hello' }, finish_reason: 'stop' }] })
  const server = https.createServer({ key: pem, cert: pem }, (_, response) => response.end(answer))
  onTestFinished(() => void server.close())
  const url = `https://127.0.0.1:${await listen(server)}/v1/chat/completions`
  const body = { model: 'm', messages: [] }
  await expect(core.bridge.invoke('llm.complete', { url, body })).rejects.toThrow(
    /certificate（.*：系统不信任对方的证书/,
  )

  const store = join(tempDir(), 'store.pem')
  writeFileSync(store, pem)
  // The store is handed over through the environment of a new process, so the shared core, which
  // just refused the certificate, can't be used for this half.
  await using other = await startRealCore({ env: { SSL_CERT_FILE: store } })
  expect(await other.bridge.invoke('llm.complete', { url, body })).toMatchObject({ content: 'hello' })
})

test.each([
  ['a model call', { holdStart: NEVER }, false],
  ['a streaming answer', { text: 'a', holdEnd: NEVER }, false],
  ['the preparation of a round', {}, true],
] as const)('cancelling ends %s at once', async (_name, answer, preparing) => {
  const { service, runId, start, goOn } = await startService([answer])
  const asked = Promise.withResolvers<void>()
  // In this case the host itself never answers, so the run is stuck before a model request exists.
  if (preparing)
    onTestFinished(
      core.bridge.onCoreCall('round.prepare', () => {
        asked.resolve()
        return NEVER as Promise<never>
      }),
    )
  const answered = start().catch((failure) => failure)
  // The cancel has to hit the stage named in the row, so the test waits until that stage is
  // reached. `asked` resolves without a value, which is why `request` may be undefined below.
  const request = await (preparing ? asked.promise : service.received(1))
  await core.bridge.invoke('agent.run.cancel', { runId })
  expect(await answered).toMatchObject({ code: 'AGENT_CANCELLED', message: 'run 已取消' })
  await request?.hungUp
  // A cancelled run is remembered as such: late results get `AGENT_CANCELLED`, not the
  // `RUN_NOT_FOUND` of a failed run.
  await expect(goOn({ phase: 'need_tools', runId, delegates: [] })).rejects.toMatchObject({ code: 'AGENT_CANCELLED' })
  expect(service.requests).toHaveLength(preparing ? 0 : 1)
})

test('a stop of the host hangs up the model, and the same run id can start again', async () => {
  const { service, runId, start } = await startService([{ text: 'a', holdEnd: NEVER }, { text: 'again' }])
  const answered = start().catch((failure) => failure)
  const request = await service.received(1)
  // This drops the pending call on the host's side, so its error code differs from that of
  // `agent.run.cancel`. The model connection must be closed all the same.
  core.bridge.abortPending({ runId })
  expect(await answered).toMatchObject({ code: 'CORE_RPC_CANCELLED' })
  await request.hungUp
  await expect(start()).resolves.toMatchObject({ content: 'again' })
})

test.each(['length', 'content_filter', 'sensitive'])(
  'an answer that was cut off by the service is told: %s',
  async (finishReason) => {
    const { start } = await startService([{ text: 'half an ans', finishReason }])
    // The text so far is kept and the run counts as done, so `cutOff` is what sets it apart from a
    // complete answer.
    expect(await start()).toMatchObject({ phase: 'done', content: 'half an ans', cutOff: true })
  },
)

test('a budget ends the run after the results are in', async () => {
  const { start, goOn } = await startService((_request, index) => ({ text: `round ${index}`, toolCalls: [look({})] }))
  // Either limit is used up by the first round. The results are still taken in, which leaves a
  // tool message at the end of the transcript, but the model isn't asked again and `content` is
  // the text it wrote along with the call.
  for (const budget of [{ maxRounds: 1 }, { maxToolCalls: 1 }]) {
    const last = await goOn(await start(budget))
    expect(last).toMatchObject({ phase: 'done', hitRoundLimit: true, content: expect.stringMatching(/^round/) })
    expect(last.phase === 'done' && last.messages.at(-1)).toMatchObject({ role: 'tool', content: 'seen' })
  }
  await expect(start({ maxRounds: undefined as never })).rejects.toMatchObject({ code: 'INVALID_PARAMS' })
})

test('a context that the service finds too long is folded and sent once more', async () => {
  const tooLong = { status: 400, body: { error: { message: "This model's maximum context length is 10 tokens" } } }
  const messages: ChatMessage[] = [
    { role: 'assistant', content: 'old '.repeat(2000) },
    { role: 'user', content: 'task '.repeat(500) },
  ]
  // The first run takes two of these answers and the second takes one. The last is there to catch
  // a needless repeat.
  const { service, start } = await startService([tooLong, { text: 'ok' }, tooLong, tooLong])
  // About 10,500 characters are far below the 90,000 tokens at which folding starts, so it is the
  // service's refusal that sets off the fold.
  const budget = { tokenBudget: 100_000, triggerRatio: 0.9, messages }
  await expect(start(budget)).resolves.toMatchObject({ content: 'ok', compacted: { level: 2, foldedTexts: 1 } })
  expect(sent(service, 1)[0]!.content!.length).toBeLessThan(1000)
  // The old assistant text shrinks from 8000 characters to under 1000, while the user's task must
  // arrive unchanged.
  expect(sent(service, 1)[1]).toEqual(messages[1])

  // With the old text gone there is nothing to fold, so the refusal is passed on after a single
  // request.
  const error = await start({ ...budget, messages: messages.slice(1) }).catch((failure) => failure)
  expect(isContextOverflowError(error)).toBe(true)
  expect(service.requests).toHaveLength(3)
})

test('results that are too much together, as of ten files read at once, are cut and do not end the run', async () => {
  const isTooLong = ({ body }: { body: object }) => JSON.stringify(body).length > 100_000
  const tooLong = { status: 400, body: { error: { message: 'maximum context length is 100000 tokens' } } }
  // Ten results of 14,000 characters make 140,000, over the limit of this service. Cut to 2000 at
  // each end they come to about 40,000 and pass, so request 0 asks for the tools, 1 is refused and
  // 2 succeeds.
  const { service, start, goOn } = await startService((request, index) =>
    isTooLong(request) ? tooLong : index ? { text: 'ok' } : { toolCalls: new Array(10).fill(look({})) },
  )
  // Ten calls stay under a limit of 11, so the budget can't be what ends the run.
  const read = await start({ tokenBudget: 100_000, triggerRatio: 0.9, maxToolCalls: 11 })
  await expect(goOn(read, 'x'.repeat(14_000))).resolves.toMatchObject({ content: 'ok', compacted: { level: 4 } })
  expect(sent(service, 2).slice(2)).toEqual(
    new Array(10).fill(expect.objectContaining({ content: expect.stringMatching(/^x{2000}\n….*分次.*…\nx{2000}$/) })),
  )
})

test('an endpoint that takes no images gets the round without them', async () => {
  const refused = { status: 400, body: { error: { message: 'unknown variant `image_url`, expected `text`' } } }
  const { service, start } = await startService([refused, { text: 'ok' }])
  const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0KGgo=' } }
  const messages: ChatMessage[] = [{ role: 'user', content: [{ type: 'text', text: 'see' }, image] }]
  const answer = await start({ messages })
  // A text stands in for the image, so the model can still tell that something was there.
  expect(sent(service, 1)[0]!.content).toEqual([
    { type: 'text', text: 'see' },
    { type: 'text', text: expect.any(String) },
  ])
  // The transcript keeps the image; the change concerns what is sent to this endpoint.
  expect(answer.phase === 'done' && answer.messages[0]).toEqual(messages[0])
})

test('an endpoint that does not know the request for usage is asked only once', async () => {
  const refused = { status: 400, body: { error: { message: 'Unrecognized request argument: stream_options' } } }
  const { service, start, goOn } = await startService([refused, { toolCalls: [look({})] }, { text: 'ok' }])
  await expect(start().then((answer) => goOn(answer))).resolves.toMatchObject({ content: 'ok' })
  // The refused request is repeated without `stream_options`, and the next round already leaves it
  // out, so the refusal costs one request and not one a round.
  expect(service.requests.map(({ body }) => 'stream_options' in body)).toEqual([true, false, false])
})

test('text that was cut inside a character leaves the machine well-formed', async () => {
  const { service, start } = await startService([{ text: 'ok' }])
  // The first half of the emoji is a lone surrogate, which UTF-8 can't express, so it becomes
  // U+FFFD. The six characters after "and" merely look like its JSON escape and must survive,
  // which a plain search in the JSON text would get wrong.
  await start({ messages: [{ role: 'user', content: `${'😀'.slice(0, 1)} and \\ud83d` }] })
  expect(sent(service, 0)[0]!.content).toBe('\ufffd and \\ud83d')
})

test('the thinking of a single-text model answers only a run without tools', async () => {
  const { start, goOn } = await startService([
    { text: 'hm', toolCalls: [look({})] },
    { text: 'thus' },
    { text: 'just so' },
  ])
  const channel = { contentChannel: 'reasoning' as const }
  // The channel is passed again because `goOn` starts from `transport`, which doesn't have it.
  const last = await goOn(await start(channel), 'seen', channel)
  expect(last).toMatchObject({ content: '', trace: [{ thought: 'hm' }, { thought: 'thus' }] })
  // Tools are offered here too, but none was called, so the thinking is taken as the answer.
  await expect(start(channel)).resolves.toMatchObject({ content: 'just so', trace: [{ thought: 'just so' }] })
})

test('one call outside a run: whole or streamed', async () => {
  const { service, runId } = await startService([
    { text: 'whole', reasoning: 'why', toolCalls: [look({ a: 1 })] },
    { text: ['in ', 'pieces'], usage: null },
    { text: 'hm, `a` and ``b`` or `c`.</think> `d` is `144`' },
    { text: 'hm\n```\n12 * 12\n```</think>```\n144\n```' },
    { text: '`</think>` ends it:\n```\nhm\n</think>\n144\n```' },
    { reasoning: 'why', text: 'The mark </think> ends it.' },
  ])
  const call = { url: service.chatUrl, body: { model: 'm', messages: [] }, llm: { headers: {} } }
  // Arguments stay a JSON string here, unlike the parsed objects that a run gives to the host, and
  // `raw` is null unless it was asked for.
  await expect(core.bridge.invoke('llm.complete', call)).resolves.toMatchObject({
    content: 'whole',
    reasoning: 'why',
    toolCalls: [{ id: 'call_0_0', name: 'look', arguments: '{"a":1}' }],
    finishReason: 'tool_calls',
    usage: { prompt_tokens: 100 },
    raw: null,
  })
  const streamed = await core.bridge.invoke('llm.complete', { ...call, stream: true, includeRaw: true, runId })
  expect(streamed).toMatchObject({ content: 'in pieces', usage: null, raw: expect.stringContaining('[DONE]') })
  const pieces = core.events.flatMap((event) => (event.type === 'agent.delta' && event.runId === runId ? [event] : []))
  expect(pieces.map(({ content }) => content).join('')).toBe('in pieces')

  // A closing mark without an opening one still ends the thinking. The code spans before it are
  // all closed, so the mark isn't part of a quotation.
  const halfMarked = await core.bridge.invoke('llm.complete', call)
  expect(halfMarked, 'a template wrote the first mark').toMatchObject({
    content: '`d` is `144`',
    reasoning: 'hm, `a` and ``b`` or `c`.',
  })
  const betweenBlocks = await core.bridge.invoke('llm.complete', call)
  expect(betweenBlocks).toMatchObject({ content: '```\n144\n```', reasoning: 'hm\n```\n12 * 12\n```' })
  // Here the marks stand inside a code span and a fenced block, so they are quoted text and
  // nothing is split off.
  const quoting = await core.bridge.invoke('llm.complete', call)
  expect(quoting).toMatchObject({ content: expect.stringContaining('ends it:'), reasoning: null })
  // The reasoning came in its own field, so a mark in the text, even a bare one, is left alone.
  const thoughtApart = await core.bridge.invoke('llm.complete', call)
  expect(thoughtApart).toMatchObject({ content: 'The mark </think> ends it.', reasoning: 'why' })
})

test('a model that has thought up to the limit of its answer is asked again without one', async () => {
  const { service } = await startService([{ reasoning: 'hm', finishReason: 'length' }, { text: 'a title' }])
  const call = { url: service.chatUrl, body: { model: 'm', messages: [], max_tokens: 40 } }
  await expect(core.bridge.invoke('llm.complete', call)).resolves.toMatchObject({ content: 'a title' })
  // With the same limit the second try could again spend everything on thinking and give no text.
  expect(service.requests[1]!.body).not.toHaveProperty('max_tokens')
})

test('a kept connection that the service has closed meanwhile does no harm', async () => {
  const used = new WeakSet<object>()
  const server = http.createServer((req, res) => {
    // The first request on a socket is answered and a second one gets the socket destroyed, as
    // when a service drops an idle connection just as it is used again. The core has to get its
    // answer over a new one.
    if (used.has(req.socket)) return void req.socket.destroy()
    used.add(req.socket)
    req.resume().on('end', () => res.end('{"choices":[{"message":{"content":"ok"}}]}'))
  })
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${await listen(server)}`
  for (let i = 0; i < 3; i++)
    await expect(core.bridge.invoke('llm.complete', { url, body: {} })).resolves.toMatchObject({ content: 'ok' })
})

test('a killed core fails its open run with its last words', async () => {
  await using own = await startRealCore()
  const { service, runId } = await startService([{ holdStart: NEVER }])
  const answered = own.bridge
    .invoke('llm.complete', { url: service.chatUrl, body: {}, runId })
    .catch((failure) => failure.message)
  // The kill must come after the request has arrived, or there would be no open model connection
  // to see closed.
  const request = await service.received(1)
  process.kill(own.pid(), 'SIGKILL')
  // A process ended by a signal has no exit code, so `code=` is followed by nothing.
  expect(await answered).toBe('zolvar-core 已退出\ncode= signal=SIGKILL')
  await request.hungUp
})

test('a cancel that must first load the planner does not end the run that follows it', async () => {
  // A core that has just started is needed, since in the shared one the planner may be loaded
  // already and the cancel would not be delayed.
  await using fresh = await startRealCore()
  const cancelled = Promise.withResolvers<unknown>()
  const { chatUrl: url, close } = await startModelService([
    { text: 'first' },
    { text: 'again', holdEnd: cancelled.promise },
  ])
  onTestFinished(close)
  const run = {
    runId: 'r',
    url,
    stream: true,
    model: 'm',
    maxToolCalls: 1,
    maxRounds: 1,
    messages: [{ role: 'user' as const, content: 'go' }],
  }
  await fresh.bridge.invoke('agent.run.start', run)
  // Resolving with the call's promise keeps the second answer open until the cancel is through.
  // The cancel is sent first but not awaited, so the new run with the same id is under way when it
  // takes effect, and must still finish.
  cancelled.resolve(fresh.bridge.invoke('planner.run.cancel', { runId: 'r' }))
  expect(await fresh.bridge.invoke('agent.run.start', run)).toMatchObject({ content: 'again' })
})
