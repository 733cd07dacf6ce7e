// @vitest-environment happy-dom
// The client against a scripted main process, for the orders and failures that a real run can't be made to show.
import { afterEach, expect, test, vi } from 'vitest'
import type { LoopPhase } from '../../../../src/agent/run/loop-runner.ts'
import type { ChatTurnRequest } from '../../../../src/agent/turn/chat-turn.ts'
import { codedError } from '../../../../src/foundation/base/coded-error.ts'
import { agentRunEventFromTrace, type TraceEntry } from '../../../../src/foundation/messages/run-events.ts'
import { runLoopSegment } from '../../../../src/renderer/turn/loop/core-loop-client.ts'
import type { SegmentOptions } from '../../../../src/renderer/turn/turn-state.ts'

const host = vi.hoisted(() => ({
  agentRustLoopRun: vi.fn(),
  agentRustLoopCancel: vi.fn(),
  onAgentRustLoopPhase: vi.fn(),
}))
vi.mock('../../../../src/renderer/core/bridge.ts', () => ({ bridge: host }))
// Compaction fails in every test here, which gives the start-up strip its skipped step.
vi.mock('../../../../src/renderer/turn/prepare/compaction-preflight.ts', () => ({
  applyContextCompaction: async () => ({ compacted: false, skipped: 'rpc_error', foldError: '坏了' }),
}))
// The id carries the round that asked for it, so batch-2 later proves that a continued segment
// counts on from the earlier rounds.
vi.mock('../../../../src/renderer/turn/records/turn-undo.ts', () => ({
  captureTurnBatchCheckpoint: async ({ round }: { round: number }) => ({ ok: true, batchId: `batch-${round}` }),
}))

afterEach(() => vi.useRealTimers())

const question = { role: 'user', content: '问' } as const
const write = (id: string, filePath: string) => ({ id, name: 'fs_write_file', arguments: { filePath } })
const coreRow = (round: number, tools: object[]) => ({ round, thought: '', fullThought: '', tools })

/**
 * Starts a segment and leaves it waiting for the main process. The test then plays that side: tell
 * delivers phases, and reply settles the run. The outcome never rejects, since an error is turned
 * into its value.
 */
async function startSegment(options: Partial<SegmentOptions> = {}) {
  vi.useFakeTimers()
  const reply = Promise.withResolvers<object>()
  const unsubscribe = vi.fn()
  host.agentRustLoopRun.mockReset().mockReturnValue(reply.promise)
  host.onAgentRustLoopPhase.mockReset().mockReturnValue(unsubscribe)
  // One object is kept and overwritten on each progress call, so tests can read the latest state
  // from it; tell hands out a copy instead.
  const shown = { trace: [] as TraceEntry[], text: '' }
  const stop = new AbortController()
  const outcome = runLoopSegment({ model: 'm', messages: [question] }, [], {
    sessionId: 's',
    runId: 'run',
    undoTurnId: 'turn',
    hasImages: false,
    signal: stop.signal,
    apiConfig: { baseUrl: 'http://127.0.0.1', apiKey: '', model: 'm' },
    onProgress: (trace, text) => Object.assign(shown, { trace, text }),
    ...options,
  }).catch((error) => error)
  // Lets the pending promises run, so that the run has been requested before its cancel token is
  // read from the call.
  await vi.advanceTimersByTimeAsync(0)
  const { cancelToken }: ChatTurnRequest = host.agentRustLoopRun.mock.calls[0]![0]

  /** Answers what is shown once the phase has been delivered. */
  async function tell(phase: LoopPhase, data: object, token = cancelToken) {
    // The token decides whose phase this is. The core's run id 'core' differs from the segment's
    // 'run', so a mix-up of the two would show.
    host.onAgentRustLoopPhase.mock.calls[0]![0]({ cancelToken: token, phase, data: { runId: 'core', ...data } })
    await vi.advanceTimersByTimeAsync(500)
    return { ...shown }
  }
  return { tell, shown, reply, outcome, stop, unsubscribe, cancelToken }
}

test('the start-up strip gives way to the first round, whose note tells of waiting and of silence', async () => {
  const { tell, shown } = await startSegment()
  expect(shown.trace[0]?.bootSteps?.[0]).toMatchObject({ status: 'skipped', detail: '压缩失败：坏了' })
  await tell('llm_request', { model: 'm' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(shown.trace[0]).toEqual(expect.not.objectContaining({ bootSteps: expect.anything() }))
  // 2.5 s have passed since the request, 0.5 in tell and 2 here: too early for a note. One more
  // second makes 3.5, shown as 3s.
  expect(shown.trace[0]?.liveNote).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown.trace[0]?.liveNote).toBe('已请求模型，等待首字 3s')

  await tell('llm_delta', { reasoning: '', content: '别人的' }, 'another run')
  // Content marked as reasoning belongs to the thinking and must leave the answer text empty; the
  // text sent under the other token must not appear at all.
  const thinking = await tell('llm_delta', { reasoning: '', content: '想', contentChannel: 'reasoning' })
  expect([thinking.trace[0]?.fullThought, thinking.text]).toEqual(['想', ''])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(shown.trace[0]?.liveNote).toBe('上游 30s 无数据')
})

test('a continued segment keeps each narration, diff and checkpoint with its own round and call', async () => {
  // One finished round with one call comes first: the new round has to become 2, and the calls
  // used 1 + 3 = 4.
  const read = { name: 'fs_read_file', pending: false }
  const earlier = {
    round: 1,
    thought: '前',
    fullThought: '前',
    tools: [read],
    visibleContent: '旧话',
    checkpointId: 'old',
  }
  const { tell, reply, outcome } = await startSegment({ trace: [earlier], tokenUsage: null })
  await tell('llm_request', { model: 'm' })
  await tell('llm_response', { toolCalls: 3, content: '动手', usage: { prompt_tokens: 5, completion_tokens: 2 } })
  await tell('delegate_start', { delegates: [write('1', 'bad.ts'), write('2', 'small.ts'), write('3', 'big.ts')] })
  const results = [
    { error: '拒绝' },
    { diff: { added: 1, afterText: 'small' } },
    { diff: { added: 9, afterText: 'big' } },
  ]
  // The results come in reverse order, so only the call id can match them. After the third call's
  // result, the two before it are still pending.
  const halfway = await tell('delegate_result', { ...write('3', 'big.ts'), result: results[2] })
  expect(halfway.trace.flatMap(({ tools }) => tools.map(({ pending }) => pending))).toEqual([false, true, true, false])
  await tell('delegate_result', { ...write('2', 'small.ts'), result: results[1] })
  const finished = (await tell('delegate_result', { ...write('1', 'bad.ts'), result: results[0] })).trace[1]

  // A finished round reaches the bubble as the very same row from now on.
  const later = await tell('llm_request', { model: 'm' })
  expect(agentRunEventFromTrace('s', later.trace).trace?.[1]).toBe(finished)

  const calls = results.map((_result, at) => ({ id: String(at + 1), name: 'fs_write_file' }))
  // The core numbers its row 1 and sends just ids and names, yet the result must keep round 2 with
  // its text, checkpoint and diffs.
  reply.resolve({ content: '', hitRoundLimit: true, trace: [coreRow(1, calls)], messages: [question] })
  const result = await outcome
  expect(result).toMatchObject({ content: '(空响应)', toolCallsUsed: 4, tokenUsage: { totalTokens: 7 } })
  expect(result.trace).toMatchObject([earlier, { round: 2, visibleContent: '动手', checkpointId: 'batch-2' }])
  const tools: TraceEntry['tools'] = result.trace[1].tools
  expect(tools.map(({ diff, failed }) => diff?.afterText ?? failed)).toEqual([true, 'small', 'big'])
  expect(tools[2]?.summary).toBe(finished?.tools[2]?.summary)
  expect(result.body.messages.at(-1).content).toMatch(/^\[系统\]/)
})

test('a stop cancels the run and wins over an answer that crosses it', async () => {
  const { tell, reply, outcome, stop, unsubscribe, cancelToken } = await startSegment()
  await tell('llm_delta', { reasoning: '想到一半', content: '' })
  stop.abort()
  // Both happen before the segment can resume, so the answer is already there when the stop is
  // dealt with.
  reply.resolve({ content: '答案', trace: [] })
  expect(await outcome).toMatchObject({ name: 'AbortError', message: '已停止', trace: [{ thought: '想到一半' }] })
  // The core's run id is known only from the phase delivered before.
  expect(host.agentRustLoopCancel).toHaveBeenLastCalledWith({ cancelToken, runId: 'core' })
  expect(unsubscribe).toHaveBeenCalled()
})

// The second column ends the run: an Error rejects it, a plain object resolves it. Each run also
// delivered a checkpoint, but a refusal must not offer it as a partial result, while a lost
// network gives it under the segment's own run id, with the checkpoint's model m2 instead of m.
test.each([
  ['an overflow', { content: '', overflowStopped: true }, { content: expect.stringMatching(/^上下文仍超限/) }],
  [
    'a newer run',
    { content: '', aborted: true },
    { name: 'AbortError', cause: { cause: { message: '已被新消息中断' } } },
  ],
  ['a refusal', new Error('HTTP 401'), expect.not.objectContaining({ partialResult: expect.anything() })],
  [
    'a lost network',
    codedError('LLM_RECONNECT_EXHAUSTED', '断了'),
    { partialResult: { runId: 'run', body: { model: 'm2', messages: [] } } },
  ],
])('%s ends a segment with its thinking kept', async (_how, end, expected) => {
  const { tell, reply, outcome } = await startSegment()
  await tell('llm_delta', { reasoning: '想', content: '' })
  await tell('loop_failed', { checkpoint: { runId: 'core', model: 'm2', messages: [], tools: [] } })
  if (end instanceof Error) reply.reject(end)
  else reply.resolve(end)
  expect({ ended: await outcome }).toMatchObject({ ended: expected })
  expect((await outcome).trace).toMatchObject([{ thought: '想' }])
})
