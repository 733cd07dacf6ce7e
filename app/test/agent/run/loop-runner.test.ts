/*
 * Runs the agent loop against a scripted model service and checks its result, its phases, its log
 * and the requests it sends. startTurn ties these together: the script answers requests in order,
 * the loop reports through onPhase and log, and both are recorded for the checks. Most tests share
 * one real core, which is configured before the first of them; the one that kills its core starts
 * its own, and those with fake time put a stub in its place. Where a test runs the loop again on
 * the same turn, the script goes on where it was.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import {
  type AgentLoopOptions,
  getActiveAgentLoopCount,
  type LoopPhase,
  type LoopPhases,
  runAgentLoop,
} from '../../../src/agent/run/loop-runner.ts'
import { noteSubagentActivity } from '../../../src/agent/tool-calls/subagent-activity.ts'
import type { ChatMessage, FoldFact, RequestSnapshotRow } from '../../../src/foundation/core-client/core-protocol.ts'
import { type ModelScript, type ScriptedAnswer, startModelService } from '../../fixtures/agent/model-service.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

let core: Awaited<ReturnType<typeof startRealCore>>
beforeAll(async () => {
  core = await startRealCore()
  await core.bridge.invoke('core.configure', { data_dir: core.dataDir })
})
afterAll(() => core.stop())

const call = (name: string, args: object = {}) => ({ name, args })
const user = (content: string): ChatMessage => ({ role: 'user', content })
/**
 * Never settles: stands for an answer or a tool that hangs.
 */
const NEVER = new Promise(() => {})
const NO_RETRY = { llmMaxRetries: 0, llmReconnectMaxWaitMs: 0 }

/**
 * Requests take the answers of the script in turn, across the runs started from here. `run` merges
 * `startParams` field by field, while other options replace the default whole: a test that gives
 * its own onPhase records no phases.
 */
async function startTurn(script: ModelScript) {
  const service = await startModelService(script)
  // Closes the service even when the test fails.
  onTestFinished(service.close)
  // A union of pairs, so that a phase's name fixes the type of its data.
  const phases: { [P in LoopPhase]: [phase: P, data: LoopPhases[P]] }[LoopPhase][] = []
  const log: string[] = []
  /** Phases, and the line that ends the run. */
  const steps: string[] = []
  const run = ({ startParams, ...more }: Partial<AgentLoopOptions> = {}) =>
    runAgentLoop({
      coreBridge: core.bridge,
      llm: { baseUrl: service.baseUrl, apiKey: 'key' },
      startParams: { model: 'm', messages: [user('go')], maxToolCalls: 20, maxRounds: 20, ...startParams },
      delegateTool: async (name) => `${name} ok`,
      onPhase(...event) {
        phases.push(event)
        steps.push(event[0])
      },
      log(line) {
        log.push(line)
        // The end of a run is a log line and no phase; noting it here shows its place among the
        // phases.
        if (line.includes('run.end')) steps.push('run.end')
      },
      ...more,
    })
  return {
    service,
    phases,
    log,
    run,
    /** Without repeats: how many pieces a text comes in is up to the network. */
    steps: () => steps.filter((step, i) => step !== steps[i - 1]),
    dataOf: <P extends LoopPhase>(phase: P) =>
      phases.filter((event) => event[0] === phase).map((event) => event[1] as LoopPhases[P]),
    endOfLog: () => log.findLast((line) => line.includes('run.end')),
  }
}

const overflow: ScriptedAnswer = { text: 'abc', streamError: { message: 'maximum context length exceeded' } }

test('a run reports its rounds in order, gives the tools’ results back, and leaves a snapshot of each request', async () => {
  const turn = await startTurn([
    { reasoning: '想', text: ['看', '看'], toolCalls: [call('grep', { pattern: 'a' }), call('glob')] },
    { text: '好了', usage: { prompt_tokens: 9, completion_tokens: 2, odd: { field: 1 } }, model: 'm-2' },
  ])
  const bothRun = Promise.withResolvers<void>()
  let started = 0
  // The counter belongs to the module, so the checks compare with its earlier value instead of
  // zero.
  const before = getActiveAgentLoopCount()
  const running = turn.run({
    sessionId: 'session',
    runSource: 'main',
    contextAudit: { index: { allow: true } },
    // Neither call would end if the second began only after the first.
    async delegateTool(name) {
      if (++started === 2) bothRun.resolve()
      await bothRun.promise
      return name === 'grep' ? 'x'.repeat(20_000) : { files: 2 }
    },
  })
  // Nothing has been awaited since the call, so the run has to count itself at once.
  expect(getActiveAgentLoopCount()).toBe(before + 1)
  const result = await running
  expect(getActiveAgentLoopCount()).toBe(before)

  expect(result).toMatchObject({ phase: 'done', content: '好了', hitRoundLimit: false })
  expect(result.messages?.at(-1)).toMatchObject({ role: 'assistant', content: '好了' })
  expect(turn.steps()).toEqual([
    ...['start', 'llm_request', 'llm_delta', 'llm_response', 'delegate_start', 'delegate_parallel'],
    ...['delegate_result', 'llm_request', 'llm_delta', 'llm_response', 'done', 'run.end'],
  ])
  const { runId } = result
  // A delta carries the whole text so far, not the latest piece: two pieces make 看看.
  expect(turn.dataOf('llm_delta').findLast(({ round }) => round === 0)).toEqual({
    ...{ runId, round: 0, content: '看看', reasoning: '想' },
    ...{ contentChannel: 'answer', hasToolCalls: false },
  })
  expect(turn.dataOf('llm_response')[1]).toEqual({
    ...{ runId, round: 1, toolCalls: 0, model: 'm-2', content: '好了', reasoning: '', persistRound: true },
    usage: { prompt_tokens: 9, completion_tokens: 2, odd: { field: 1 } },
  })
  // Third from the end, before the result of glob and the final answer. The model gets the first
  // 14,000 characters and a note, while the phase below keeps all 20,000.
  expect(result.messages?.at(-3)?.content).toMatch(/^x{14000}\n…（工具结果已截断，原文 20000 字符）$/)
  expect(turn.service.requests[1]!.body.messages.at(-1)).toMatchObject({ role: 'tool', content: '{"files":2}' })
  expect(turn.dataOf('delegate_result').find(({ name }) => name === 'grep')!.result).toHaveLength(20_000)

  // The snapshots may be stored after the run has ended, hence the waiting.
  const snapshots = await waitFor(async () => {
    const rows = await core.bridge.invoke('memory.request_snapshot_recent', { sessionId: 'session' })
    expect(rows).toHaveLength(2)
    return rows
  })
  // Newest first. The audit is kept with the first request and not repeated with the second.
  expect(snapshots.map(({ round, source, contextAuditJson }) => [round, source, contextAuditJson])).toEqual([
    [1, 'main', null],
    [0, 'main', '{"index":{"allow":true}}'],
  ])
  const row = (await core.bridge.invoke('memory.request_snapshot_get', { id: snapshots[0]!.id })) as RequestSnapshotRow
  // The snapshot holds exactly the messages that went over the wire.
  expect(JSON.parse(row.messagesJson)).toEqual(turn.service.requests[1]!.body.messages)

  expect(turn.log).toEqual([
    `[zolvar:agent] run.start run=${runId} session=session source=main model=m`,
    '工具执行: grep, glob',
    expect.stringMatching(/run\.end run=run-\d+-[0-9a-z]{8} .* reason=completed rounds=2 tools=2 durationMs=\d+$/),
  ])
})

test('each call keeps its own outcome in the trace, beside a malformed one and under an id that comes again', async () => {
  // Both edits come under one id, in two rounds. A trace that looked results up by id alone would
  // show one diff twice.
  const edit = (filePath: string) => ({ ...call('fs_edit', { filePath }), id: 'same' })
  const big = 'x'.repeat(20_000)
  // The first arguments break off inside a string; that call fails by itself, and the one beside
  // it still runs.
  const turn = await startTurn([
    { toolCalls: [{ name: 'host_exec', args: '{"command": "npm' }, call('host_exec', { command: 'npm test' })] },
    { toolCalls: [edit('a')] },
    { toolCalls: [edit('b')] },
    { text: 'done' },
  ])
  const { trace = [] } = await turn.run({
    delegateTool: async (name, { filePath }) =>
      name === 'host_exec'
        ? { code: 1, stdout: 'one\n2 failed' }
        : { path: filePath, diff: { afterText: filePath + big } },
  })
  const [[broken, tests] = [], ...edits] = trace.map(({ tools }) => tools)
  expect(broken).toMatchObject({ name: 'host_exec', failed: true, summary: expect.stringContaining('完整的 JSON') })
  expect(tests).toMatchObject({ argsBrief: 'npm test', exitCode: 1 })
  expect(edits.map(([tool]) => tool?.diff?.afterText)).toEqual([`a${big}`, `b${big}`])
})

test('an answer that was written beside the last tools is delivered whole, whatever follows it', async () => {
  // These 559 characters count as an answer, while a remark such as "Go on." doesn't.
  const report = 'Rome fell for many reasons. '.repeat(20).trim()
  const [first, second] = ['One: ', 'Two: '].map((title) => title + report.repeat(2))
  const beside = (text = '') => ({ text, toolCalls: [call('memory_remember')] })
  // The added last answer is fetched when the run finds nothing to deliver, so "written anew"
  // means that the texts before it were passed over.
  const contentOf = async (...answers: ScriptedAnswer[]) => {
    const turn = await startTurn([...answers, { text: 'written anew' }])
    return (await turn.run({ turnEndSynthesis: true })).content
  }
  const retold = report.replace('many', 'three')
  expect(await contentOf(beside(report), { text: 'Saved.' })).toBe(`${report}\n\nSaved.`)
  // One word in a hundred differs, so this is the same answer told again, and it replaces the
  // first.
  expect(await contentOf(beside(report), { text: retold })).toBe(retold)
  // The two long parts are joined, and the remark between them is left out.
  expect(await contentOf(beside(first), beside('Go on.'), beside(second), { text: 'Saved.' })).toBe(
    `${first}\n\n${second}\n\nSaved.`,
  )
  expect(await contentOf(beside(first), beside(report), { text: '' })).toBe(`${first}\n\n${report}`)
  expect(await contentOf(beside(report), beside('Go on.'), { text: '' })).toBe('written anew')

  // A remark on what the last tool was to find out is no answer, and no draft stands for its shorter form.
  expect(await contentOf(beside(`Perhaps: ${report}`), { text: '' })).toBe('written anew')
  const shorter = report.slice(0, -100)
  // The later draft is 100 characters shorter and still replaces the earlier one.
  expect(await contentOf(beside(report), beside(shorter), { text: 'It fits now.' })).toBe(`${shorter}\n\nIt fits now.`)
  const whole = `Here it is:\n\n${second}\n\nSaved.`
  // The last text already contains the second part, so it is taken alone, and the first part isn't
  // put before it.
  expect(await contentOf(beside(first), beside(second), { text: whole })).toBe(whole)

  // Before a sub-agent's conclusion, what it has supposed on its way would fill its bounded report.
  const child = await startTurn([beside(first), { text: 'Found.' }])
  expect((await child.run()).content).toBe('Found.')
})

test('turn undo hears of a batch before its first tool runs, and whether it only reads', async () => {
  const turn = await startTurn([
    { toolCalls: [call('grep')] },
    { toolCalls: [call('grep'), call('fs_edit'), call('host_exec')] },
    { text: 'done' },
  ])
  const heard: string[] = []
  await turn.run({
    // Called once for a batch, with true as soon as one of its tools may change something, even if
    // the first one reads.
    beginToolBatch: (hasChanges) => void heard.push(hasChanges ? 'changes' : 'reads'),
    delegateTool: (name) => void heard.push(name),
  })
  expect(heard).toEqual(['reads', 'grep', 'changes', 'grep', 'fs_edit', 'host_exec'])
})

test('runs side by side hear only their own text', async () => {
  // The delay makes the streams overlap in the one core that they share.
  const turns = await Promise.all(['甲', '乙', '丙'].map((text) => startTurn([{ text: [text, text], delayMs: 5 }])))
  const results = await Promise.all(turns.map((turn) => turn.run()))
  expect(results.map(({ content }) => content)).toEqual(['甲甲', '乙乙', '丙丙'])
  for (const [i, turn] of turns.entries())
    expect(turn.dataOf('llm_delta').at(-1)).toMatchObject({ runId: results[i]!.runId, content: results[i]!.content })
})

test('a run keeps to its budget, and its requests carry what the settings say', async () => {
  const turn = await startTurn([{ toolCalls: [call('grep')] }, { text: 'more' }])
  const settings = { customModels: [{ id: 'c', name: 'm', thinkingSupport: 'supported' }] }
  // The undefined maxRounds overwrites the 20 of startTurn, so the limit of one comes from
  // loopSpec. The tool round uses it up and no second request is sent, though the log already
  // counts two rounds.
  const result = await turn.run({
    llm: { baseUrl: turn.service.baseUrl, apiKey: 'key', authMode: 'x-api-key', headers: 'X-Run: {{runId}}' },
    settings,
    modelRoute: 'custom:c',
    loopSpec: { maxRounds: 1 },
    startParams: { maxRounds: undefined, reasoningEffort: 'high' },
  })
  const [request] = turn.service.requests
  // The placeholder in the header text is filled with the id of this run.
  expect(request!.headers).toMatchObject({ 'x-api-key': 'key', 'x-run': result.runId })
  expect(request!.body).toMatchObject({ reasoning_effort: 'high', stream: true })
  expect(turn.service.requests).toHaveLength(1)
  expect(result.hitRoundLimit).toBe(true)
  expect(turn.endOfLog()).toContain('reason=round_limit rounds=2')
  expect(turn.log).toHaveLength(3) // no word of an empty reply: the end came without a request
  // What is left can be taken up by a new run: every call has its answer.
  expect(await turn.run({ startParams: { messages: [...result.messages!, user('继续')] } })).toMatchObject({
    content: 'more',
  })
})

// ---- Stops ---------------------------------------------------------------------------------------------------------

test('a stop ends the open model call at once, and the session can go on', async () => {
  const turn = await startTurn([{ text: 'half', holdEnd: NEVER }, { text: 'next' }])
  const stop = new AbortController()
  const running = turn.run({ signal: stop.signal })
  // Without this wait the stop could come before the request, and there would be no open call to
  // end.
  const request = await turn.service.received(1)
  // The code of the reason makes the log say superseded, while the caller gets the plain
  // AbortError.
  stop.abort(Object.assign(new Error('RUN_SUPERSEDED by turn-2'), { code: 'RUN_SUPERSEDED' }))
  await expect(running).rejects.toMatchObject({ name: 'AbortError', message: '已停止' })
  // The connection itself has to be closed, not just the promise given up.
  await request.hungUp
  // Whether the first piece got through before the stop depends on timing.
  expect(turn.steps().at(-2)).toMatch(/^llm_(request|delta)$/)
  expect(turn.endOfLog()).toMatch(/reason=superseded .* supersededBy=RUN_SUPERSEDED by turn-2$/)
  expect(await turn.run()).toMatchObject({ content: 'next' })
})

test('a stop does not wait for running tools, and their results go nowhere', async () => {
  const turn = await startTurn([{ toolCalls: [call('grep')] }])
  const stop = new AbortController()
  const delegateTool = () => {
    // Stops the run after the tool has been started and has handed back its promise.
    queueMicrotask(() => stop.abort())
    return NEVER
  }
  await expect(turn.run({ signal: stop.signal, delegateTool })).rejects.toThrow('已停止')
  expect(turn.service.requests).toHaveLength(1)
  expect(turn.endOfLog()).toContain('reason=aborted rounds=1 tools=1')
})

test('a run that is cancelled in the core ends as stopped', async () => {
  const turn = await startTurn([{ holdStart: NEVER }])
  const running = turn.run()
  await turn.service.received(1)
  // The id has to come from the start phase, as the result that carries it is still out.
  const { runId } = turn.dataOf('start')[0]!
  await core.bridge.invoke('agent.run.cancel', { runId })
  await expect(running).rejects.toMatchObject({ name: 'AbortError' })
  expect(turn.steps()).toEqual(['start', 'llm_request', 'run.end'])
})

test('a stop does not wait for a core that hangs', async () => {
  vi.useFakeTimers()
  const stop = new AbortController()
  // Answers nothing, not even a request to cancel.
  const coreBridge = { invoke: () => NEVER } as unknown as AgentLoopOptions['coreBridge']
  const running = runAgentLoop({ coreBridge, llm: { baseUrl: 'http://x' }, log: () => {}, signal: stop.signal })
  // Attached before time moves on, or the rejection would come while nobody handles it.
  const ended = expect(running).rejects.toThrow('已停止')
  stop.abort()
  await vi.advanceTimersByTimeAsync(3000)
  await ended
})

// ---- Failures ------------------------------------------------------------------------------------------------------

const BUSY: ScriptedAnswer = { status: 503, body: { error: { message: 'busy' } } }
const ONE_RETRY = { llmMaxRetries: 1, llmRetryBaseMs: 200, llmReconnectMaxWaitMs: 0 }

test('a first request that nobody answered is sent again', async () => {
  const turn = await startTurn([BUSY, { toolCalls: [call('grep')] }, { ...BUSY, headers: { 'retry-after': '3600' } }])
  // The third failure comes after a tool round, which the host can't repeat.
  await expect(turn.run({ loopSpec: ONE_RETRY })).rejects.toThrow(/^模型接口返回 HTTP 503/)
  // The first try, its repeat, and the round after the tool; that last one isn't repeated although
  // a retry is allowed.
  expect(turn.service.requests).toHaveLength(3)
  // The 200 ms are shown rounded up to a whole second.
  expect(turn.log[1]).toMatch(/^模型接口连接中断，1s 后自动重试（第 1 次）：模型接口返回 HTTP 503/)
  expect(turn.dataOf('llm_reconnect_wait')).toMatchObject([{ round: 0, attempt: 1, waitMs: 200, maxRetries: 1 }])
  const messages = [user('go'), { role: 'assistant' }, { role: 'tool' }]
  // The checkpoint reaches up to the tool's result, so a new run needn't call the tool again.
  expect(turn.dataOf('loop_failed')).toMatchObject([{ checkpoint: { model: 'm', messages, tools: [] } }])
})

test('an address and a key that are mended while a run waits, or between its rounds, hold from the next request on', async () => {
  const userData = tempDir()
  const configure = (baseUrl: string, apiKey: string) => {
    const customModels = [{ id: 'c', name: 'm', baseUrl, apiKey }]
    writeFileSync(join(userData, 'model-settings.json'), JSON.stringify({ customModels }))
  }
  const turn = await startTurn([{ toolCalls: [call('glob')] }, { text: 'there' }])
  const { baseUrl } = turn.service
  const deadEnd = 'http://127.0.0.1:1/v1'
  configure(deadEnd, 'old')
  const running = turn.run({
    userData,
    modelRoute: 'auto-custom:c',
    llm: { baseUrl: deadEnd, apiKey: 'old' },
    loopSpec: ONE_RETRY,
    // Rewrites the settings while the retry is pending; the retry has to read them again.
    onPhase(...[phase]) {
      if (phase === 'llm_reconnect_wait') configure(baseUrl, 'new')
    },
    async delegateTool() {
      configure(baseUrl, 'newer')
    },
  })
  expect(await running).toMatchObject({ content: 'there' })
  // The first try went to the dead address and isn't here. The retry has the key written during
  // the wait, the second round the one written by the tool.
  expect(turn.service.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer new', 'Bearer newer'])
})

test('a network that stays lost ends the run with the number of attempts', async () => {
  const turn = await startTurn([BUSY, { text: '', drop: true }])
  // One failure and one dropped repeat use up the single retry, and the message counts the repeat,
  // not both requests.
  await expect(turn.run({ loopSpec: ONE_RETRY })).rejects.toMatchObject({
    code: 'LLM_RECONNECT_EXHAUSTED',
    message: expect.stringMatching(/^已自动重连 1 次仍未恢复：/),
  })
  expect(turn.endOfLog()).toContain('reason=error rounds=0')
})

test('a first request that has begun to answer is not sent again', async () => {
  const turn = await startTurn([{ text: 'half', drop: true }, { text: 'again' }])
  // Part of the answer may have been shown by then, and a second try would begin it anew. The
  // plain transport code tells this from used-up retries.
  await expect(turn.run({ loopSpec: ONE_RETRY })).rejects.toMatchObject({ code: 'LLM_TRANSPORT' })
})

test('a full context delivers what has come so far', async () => {
  const turn = await startTurn([{ toolCalls: [call('grep')] }, overflow])
  const result = await turn.run({ turnEndSynthesis: true })
  // The text that came before the stream error is the answer, and the run counts as done instead
  // of failing.
  expect(result).toMatchObject({ phase: 'done', content: 'abc', overflowStopped: true, stopReason: 'context_overflow' })
  expect(turn.phases.at(-1)).toMatchObject(['turn_overflow_stopped', { round: 1 }])
  expect(turn.endOfLog()).toContain('reason=context_overflow')
})

test('a missing endpoint fails before anything is sent or logged', async () => {
  const turn = await startTurn([])
  const before = getActiveAgentLoopCount()
  await expect(turn.run({ llm: { baseUrl: ' ' } })).rejects.toThrow('LLM baseUrl 未配置')
  // A refused run must not stay in the count of active ones.
  expect([turn.log, turn.phases, getActiveAgentLoopCount()]).toEqual([[], [], before])
})

test('a killed core fails the run with what is needed to take the turn up again', async () => {
  // A core of its own, since killing the shared one would break the other tests; `await using`
  // disposes of it at the end.
  await using own = await startRealCore()
  const turn = await startTurn([{ holdStart: NEVER }, { text: 'back' }])
  const running = turn.run({ coreBridge: own.bridge, loopSpec: NO_RETRY })
  // The kill has to hit a run that is under way.
  await turn.service.received(1)
  process.kill(own.pid(), 'SIGKILL')
  await expect(running).rejects.toThrow('zolvar-core 已退出')
  await own.bridge.start()
  // The messages of the checkpoint are all that the second run is given of the first.
  const { checkpoint } = turn.dataOf('loop_failed')[0]!
  const result = await turn.run({ coreBridge: own.bridge, startParams: { messages: checkpoint.messages } })
  expect(result.content).toBe('back')
})

test('a run without progress is reported, and after a long time cancelled, which the machine was awake for', async () => {
  vi.useFakeTimers()
  const log: string[] = []
  const answer = Promise.withResolvers<never>()
  const invoke = vi.fn(async (method: string) => {
    // Stays open until the cancel call below rejects it, so the run ends through that cancel.
    if (method === 'agent.run.start') return answer.promise
    answer.reject(Object.assign(new Error('run 已取消'), { code: 'AGENT_CANCELLED' }))
  })
  const options = { llm: { baseUrl: 'http://x' }, log: (line: string) => void log.push(line) }
  const running = runAgentLoop({ ...options, coreBridge: { invoke } as unknown as AgentLoopOptions['coreBridge'] })
  const ended = expect(running).rejects.toThrow('已停止')
  // The clock jumps an hour without timers running, as after sleep. That hour must not count as
  // lack of progress.
  vi.setSystemTime(Date.now() + 60 * 60_000)
  // These 44.5 minutes bring the one report, made after 300,000 ms, which is five minutes. The
  // next minute passes the limit of 2700 s, or 45 minutes, and the run is cancelled.
  await vi.advanceTimersByTimeAsync(44.5 * 60_000)
  expect(log.slice(1)).toEqual([expect.stringMatching(/^RUN_STALL run=run-\S+ stage=agent.run.start idleMs=300000 /)])
  await vi.advanceTimersByTimeAsync(60_000)
  await ended
  expect(log[2]).toMatch(/^RUN_STALL_ABORT .*\(2700s 无任何进展\) — 已调用 agent.run.cancel/)
  expect(log[3]).toContain('reason=aborted')
})

test('long tools and sub-agents that get on are no stall, however long their batch takes', async () => {
  vi.useFakeTimers()
  const minutes = (count: number) => new Promise((resolve) => setTimeout(resolve, count * 60_000))
  const calls = ['host_exec', 'host_exec', 'subagent'].map((name, i) => ({ id: `c${i}`, name, arguments: {} }))
  const answers: Record<string, object> = {
    'agent.run.start': { phase: 'need_tools', delegates: calls },
    'agent.run.tools': { phase: 'done', content: 'built' },
  }
  const invoke = vi.fn(async (method: string) => answers[method])
  const running = runAgentLoop({
    coreBridge: { invoke } as unknown as AgentLoopOptions['coreBridge'],
    llm: { baseUrl: 'http://x' },
    log: () => {},
    async delegateTool(name) {
      await minutes(30)
      // The sub-agent takes an hour, more than the 45 minutes allowed without progress; this sign
      // of life halfway starts the wait anew.
      noteSubagentActivity()
      if (name === 'subagent') await minutes(30)
    },
  })
  // Even one after another, the three take 30 + 30 + 60 = 120 minutes.
  await vi.advanceTimersByTimeAsync(121 * 60_000)
  expect(await running).toMatchObject({ content: 'built' })
  expect(invoke).not.toHaveBeenCalledWith('agent.run.cancel', expect.anything())
})

// ---- What requests carry -------------------------------------------------------------------------------------------

test('a fold of the core is shown and archived', async () => {
  const turn = await startTurn([{ text: 'ok' }])
  const archived: (FoldFact | null | undefined)[] = []
  const archiveFold = async (fact?: FoldFact | null) => void archived.push(fact)
  const messages: ChatMessage[] = [user('before'), { role: 'assistant', content: 'long '.repeat(4000) }, user('now')]
  // The fold is due at 4000 × 0.8 = 3200 tokens, which the 4000 words of the old reply exceed. The
  // function itself does nothing and serves to carry archiveFold, so the folding is the core's.
  await turn.run({
    startParams: { messages },
    foldSpec: { tokenBudget: 4000, triggerRatio: 0.8 },
    compactMessages: Object.assign(() => {}, { archiveFold }) as unknown as AgentLoopOptions['compactMessages'],
  })
  const [fold] = turn.dataOf('compacted')
  expect(fold).toMatchObject({ round: 0, level: 2, triggerSource: 'estimate' })
  expect(fold!.tokensAfter).toBeLessThan(fold!.tokensBefore / 2)
  expect(archived).toMatchObject([{ level: 2, foldedTexts: 1 }])
  expect(turn.steps().slice(-4)).toEqual(['compacted', 'llm_response', 'done', 'run.end'])
})

test('of two models with one name, each has its own window', async () => {
  const userData = tempDir()
  const modelOf = (id: string, contextWindow: number) => ({ id, name: 'm', baseUrl: 'http://m', contextWindow })
  const customModels = [modelOf('large', 200_000), modelOf('small', 8192)]
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify({ customModels }))
  // 12,000 words are too many for a window of 8192 tokens and few for 200,000. Both models are
  // called m, so the window has to be found by the id in the route.
  const messages: ChatMessage[] = [user('before'), { role: 'assistant', content: 'long '.repeat(12_000) }, user('now')]
  for (const { id } of customModels) {
    const turn = await startTurn([{ text: 'ok' }])
    await turn.run({ userData, modelRoute: `custom:${id}`, startParams: { messages } })
    expect(turn.dataOf('compacted')).toHaveLength(id === 'small' ? 1 : 0)
  }
})

test('a model that only thinks still answers, and after tools its answer is written from what they did', async () => {
  const model = 'mimo-v2.5-pro'
  const plain = await startTurn([{ text: '四' }])
  // Without tool calls the first text stands as the answer, even with turnEndSynthesis set.
  expect((await plain.run({ startParams: { model }, turnEndSynthesis: true })).content).toBe('四')

  const turn = await startTurn([
    { toolCalls: [call('grep')] },
    { text: '看过了，没有问题' },
    { text: ['没有', '问题'] },
  ])
  const result = await turn.run({ startParams: { model }, turnEndSynthesis: true })
  // After tools, the text of the second round gives way to that of a third request, which writes
  // the closing answer.
  expect(result.content).toBe('没有问题')
  // The closing request has to carry the same key as the rounds.
  expect(turn.service.requests[2]!.headers.authorization).toBe('Bearer key')
  // The run is over, for whoever asks whether the machine is busy, before its answer is written.
  expect(turn.steps().slice(-5)).toEqual(['done', 'synthesis_start', 'run.end', 'synthesis_delta', 'synthesis_done'])
  // The closing step gets a trace entry of its own at the end.
  expect(result.trace!.at(-1)).toMatchObject({ phase: '汇总', thought: '已完成' })
})
