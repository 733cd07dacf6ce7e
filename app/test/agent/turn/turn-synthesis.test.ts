/*
 * Checks the extra model call that writes an answer for a turn which used tools but ended without
 * a text. `applyTurnEndSynthesis` decides whether the call is needed, streams the text through the
 * phases and keeps a single trace row about its progress. `buildAgentSynthesisBody` makes the
 * request from the user's task and the tool facts. Some tests use a real core with a scripted
 * model service, and others put a function in place of the request. A failure keeps what the turn
 * already has, and only a cancellation rejects.
 */
import { expect, test } from 'vitest'
import { buildCurrentTaskText, TURN_RIDE_HEADER } from '../../../src/agent/context/system-prompt-pack.ts'
import {
  SYNTHESIS_DONE,
  SYNTHESIS_FAILED,
  SYNTHESIS_START,
  upsertSynthesisTraceRound,
} from '../../../src/agent/turn/turn-delivery.ts'
import {
  applyTurnEndSynthesis,
  buildAgentSynthesisBody,
  extractLastUserMessageText,
  type FinishedTurn,
  type TurnSynthesisOptions,
} from '../../../src/agent/turn/turn-synthesis.ts'
import type { ChatMessage } from '../../../src/foundation/core-client/core-protocol.ts'
import type { TraceEntry } from '../../../src/foundation/messages/run-events.ts'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { toolRow } from '../../fixtures/agent/trace-tool.ts'

const trace: TraceEntry[] = [
  {
    round: 1,
    thought: 'a private thought',
    fullThought: 'a private thought',
    tools: [
      { name: 'grep', summary: '3 处命中' },
      { name: 'fs_edit', summary: 'no such file' },
    ],
  },
]
/**
 * The last user message is a note of the system and not the task, so the search has to go back
 * past it. The image part adds nothing to the text.
 */
const messages: ChatMessage[] = [
  { role: 'user', content: [{ type: 'text', text: 'fix the lamp' }, { type: 'image_url' }] },
  { role: 'user', content: '[系统] 目标尚未收尾' },
]
const done = { runId: 'r1', content: '', trace, messages, model: 'm' }

function recordPhases() {
  const phases: { phase: string; text: string | undefined; content: string | undefined }[] = []
  const onPhase = (phase: string, data: object) => {
    const { trace: shown, content } = data as { trace?: TraceEntry[]; content?: string }
    // The thought is read at the moment of the phase, so each record shows what the synthesis row
    // said just then.
    phases.push({ phase, text: shown?.at(-1)?.thought, content })
  }
  return { phases, onPhase }
}

test('a turn that ends without a text gets one, written from the task and the tool facts and streamed as it comes', async () => {
  await using core = await startRealCore()
  await using service = await startModelService([{ text: ['灯修好了。', '\n\n', '- 一处改动'] }])
  const { phases, onPhase } = recordPhases()
  const llm = { baseUrl: service.baseUrl, apiKey: 'k' }
  const result = await applyTurnEndSynthesis({ done, llm, onPhase, coreBridge: core.bridge })

  expect(result).toMatchObject({ runId: 'r1', content: '灯修好了。\n\n- 一处改动', messages })
  // The synthesis adds a second round behind the existing one, whose private thought stays in the
  // trace.
  expect(result.trace?.map(({ round, phase, thought }) => [round, phase, thought])).toEqual([
    [1, undefined, 'a private thought'],
    [2, '汇总', SYNTHESIS_DONE],
  ])
  expect(phases[0]).toEqual({ phase: 'synthesis_start', text: SYNTHESIS_START, content: undefined })
  // The last delta already holds the whole text, which shows that deltas carry the text so far and
  // not single pieces.
  expect(phases.filter(({ phase }) => phase === 'synthesis_delta').at(-1)?.content).toBe(result.content)
  expect(phases.at(-1)).toEqual({ phase: 'synthesis_done', text: SYNTHESIS_DONE, content: result.content })

  const { body } = service.requests[0]!
  expect(body).toMatchObject({ model: 'm', stream: true, temperature: 0.3, max_tokens: 2048 })
  expect(body.tools).toBeUndefined()
  // The private thought is missing here on purpose: the request tells the task and what the tools
  // returned, not what the model was thinking.
  expect(body.messages[1]!.content).toBe(
    '【用户任务】\nfix the lamp\n\n【Agent 执行过程摘要】\n- 工具 grep: 3 处命中\n- 工具 fs_edit: no such file\n\n请根据以上信息，用面向用户的 Markdown 写出最终答复。',
  )
})

test('no call is made for a turn that has a text, was cut short, or has nothing to write about', async () => {
  const { phases, onPhase } = recordPhases()
  // If the call were made, its failure would add a row to the trace and the turn would no longer
  // be the same object.
  const settle = (turn: FinishedTurn) =>
    applyTurnEndSynthesis({ done: turn, onPhase, fetchSynthesisOnce: () => Promise.reject(new Error('called')) })
  // The one turn has thoughts but no tools, the other tools but no thoughts. Neither is enough for
  // a synthesis, which needs both.
  const thoughtOnly = { ...done, trace: [{ ...trace[0]!, tools: [] }] }
  const silent = { ...done, trace: [{ ...trace[0]!, thought: '', fullThought: '' }] }
  for (const turn of [{ ...done, content: 'answer' }, thoughtOnly, silent]) expect(await settle(turn)).toBe(turn)
  // At the round limit the turn counts as cut short, so its reasoning is delivered under the label
  // and no request is made.
  expect(await settle({ ...done, hitRoundLimit: true })).toMatchObject({
    content: '（以下为模型思考，本轮未成文）\n\na private thought',
    trace,
  })
  expect(phases).toEqual([])
})

test('a failed synthesis leaves the turn its own text, a cancelled one ends it', async () => {
  const run = async (options: Partial<TurnSynthesisOptions<typeof done>>) => {
    const { phases, onPhase } = recordPhases()
    const result = await applyTurnEndSynthesis({ done, onPhase, ...options })
    return [result.content, result.trace.at(-1)?.thought, phases.at(-1)?.content]
  }
  const answer = (content: string) => ({ fetchSynthesisOnce: async () => ({ content }) })
  expect(await run(answer(' 已完成。 '))).toEqual(['已完成。', SYNTHESIS_DONE, '已完成。'])
  // An empty placeholder, a leaked call and a rejection that is not even an Error all end the same
  // way: the content stays empty and the row says that it failed.
  for (const unusable of [answer('(空响应)'), answer('<tool_call>'), { fetchSynthesisOnce: () => Promise.reject('x') }])
    expect(await run(unusable)).toEqual(['', SYNTHESIS_FAILED, undefined])

  const user = new AbortController()
  const cancelled = run({
    signal: user.signal,
    fetchSynthesisOnce: ({ signal }) =>
      new Promise((_, reject) => {
        // The listener has to be in place before `user.abort()` runs, because an abort event that
        // has already fired is not repeated and the promise would never settle.
        signal.addEventListener('abort', () => reject(signal.reason))
        user.abort()
      }),
  })
  // The cancellation is passed on as an error, so the caller cannot mistake it for a failed
  // synthesis, which resolves.
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', message: '已停止' })
})

test('what streamed in before a failure is kept as the answer', async () => {
  await using core = await startRealCore()
  await using service = await startModelService([{ text: ['first half, '], drop: true }])
  const result = await applyTurnEndSynthesis({ done, llm: { baseUrl: service.baseUrl }, coreBridge: core.bridge })
  // The text that arrived is trimmed and kept, although the row reports the failure.
  expect([result.content, result.trace.at(-1)?.thought]).toEqual(['first half,', SYNTHESIS_FAILED])
})

test('facts come from results where a row has nothing else, and one row tells of the synthesis', () => {
  expect(extractLastUserMessageText(messages)).toBe('fix the lamp')
  // This row has a result but no summary, so the fact has to be drawn from the error in the
  // result.
  const bare = [{ ...trace[0]!, tools: [toolRow('fs_read_file', {}, { result: { error: 'gone' } })] }]
  const [, user] = buildAgentSynthesisBody({ trace: bare })['messages'] as ChatMessage[]
  expect(user!.content).toMatch(/^【Agent 执行过程摘要】\n- 工具 fs_read_file: .*gone/)
  // The second call finds the row that the first one added and replaces it, so there are two rows
  // and not three.
  const twice = upsertSynthesisTraceRound(upsertSynthesisTraceRound(trace, { streaming: true }), { failed: true })
  expect(twice.map(({ thought }) => thought)).toEqual(['a private thought', SYNTHESIS_FAILED])
  expect(trace).toHaveLength(1)
})

test('the task goes along without its context, and with the question that follows a long text', () => {
  // The log takes 8000 characters, so the question stands at the far end of a long text, with the
  // turn's context behind it. Cutting only from the end would lose the question.
  const content = `${buildCurrentTaskText(`${'log '.repeat(2000)}What is wrong?`)}\n\n${TURN_RIDE_HEADER}\nnow`
  const { messages } = buildAgentSynthesisBody({ messages: [{ role: 'user', content }] }) as { messages: ChatMessage[] }
  // The heading follows the question directly, which proves that the context after it was taken
  // off.
  expect(messages[1]!.content).toMatch(/^【用户任务】\nlog .*What is wrong\?\n\n【Agent 执行过程摘要】/s)
})

test('of a very long turn the answer is written from its end, not from failures that were mended since', () => {
  // The summaries come to 83,600 characters in all, about ten times what the message may hold.
  const failures = Array.from({ length: 200 }, (_, at) => ({ name: 'host_exec', summary: `exit 1 ${at} `.repeat(40) }))
  const tools = [...failures, { name: 'host_exec', summary: 'all tests pass' }]
  const { messages } = buildAgentSynthesisBody({ trace: [{ ...trace[0]!, tools }] }) as { messages: ChatMessage[] }
  const lines = String(messages[1]!.content).split('\n')
  // The first line is the heading, and the second counts the earlier calls that were left out, so
  // the gap is told.
  expect(lines[1]).toMatch(/^- （更早的 \d+ 次从略）$/)
  expect(lines).toContain('- 工具 host_exec: all tests pass')
  // The limit covers the whole message with its headings, not just the facts.
  expect(lines.join('\n').length).toBeLessThan(8200)
})
