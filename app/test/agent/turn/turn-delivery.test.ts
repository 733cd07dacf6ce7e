/*
 * Checks how the raw end of a turn becomes the text that people see and the text that is stored. A
 * reply is first tested for tool calls written as text and for the empty placeholder. What is left
 * goes out as the answer, and otherwise the reasoning, a synthesis or a fixed text takes its
 * place. The helpers build small traces, because whether the turn used tools changes the verdict
 * on the same reply.
 */
import { expect, test } from 'vitest'
import {
  deliverableAnswer,
  emptyTurnFailureMessage,
  findFanOutRequest,
  needsAssistantReplySynthesis,
  persistableTurnText,
  pickNormalizedAssistantReply,
  reasoningTextFromTrace,
  replyHasToolCallMarkup,
  resolveTurnDelivery,
  stripTraceUiOnlyFields,
  TURN_EMPTY_REPLY_TEXT,
  TURN_REASONING_FALLBACK_LABEL,
  toolCallMarkupIndex,
} from '../../../src/agent/turn/turn-delivery.ts'
import type { TraceEntry, TraceTool } from '../../../src/foundation/messages/run-events.ts'

const row = (thought: string, fields: Partial<TraceEntry> = {}): TraceEntry => {
  return { round: 1, thought, fullThought: '', tools: [], ...fields }
}
const withTools = (...tools: TraceTool[]) => [row('', { tools })]
const used = withTools({ name: 'grep' })

test('tool calls written as text are recognised in every form, and other text is not', () => {
  const markup = [
    '<tool_call>',
    '<Tool_Calls x>',
    '</invoke>',
    '<function_call/>',
    '< function=x>',
    '<| |DSML| | invoke name="x">',
    '<｜tool_calls>',
    '</ antml:y>',
    '|DSML｜',
  ]
  for (const text of markup) expect(replyHasToolCallMarkup(`see ${text}`), text).toBe(true)
  // These look close to markup but lack an exact tag name or a proper opening, as
  // '<tool_callback>' does, and must be left alone.
  for (const text of ['?function=getUser', '<tool_callback>', 'invoke it', '<||| invoke', '<functions>'])
    expect(replyHasToolCallMarkup(text), text).toBe(false)
  // The index is that of the first of the two tags: 'ab' and the line break take places 0 to 2, so
  // it is 3.
  expect(toolCallMarkupIndex('ab\n<invoke> <tool_call>')).toBe(3)
  // The padding makes 200,000 characters after a single '<', the input on which a backtracking
  // pattern would take very long.
  expect(replyHasToolCallMarkup('<'.padEnd(200_000)), 'a long run of blanks costs no time').toBe(false)
})

test('a reply is an answer unless it is empty or a leaked call of a turn with tools', () => {
  // The same leaked call is dropped after tools and kept as text in a turn without them.
  for (const [reply, trace, answer, needsSynthesis] of [
    [' done ', used, 'done', false],
    ['done <tool_call>', used, '', true],
    ['done <tool_call>', [], 'done <tool_call>', false],
    [' (空响应) ', used, '', true],
    ['（空响应）', used, '（空响应）', false],
    [null, [], '', false],
  ] as const) {
    expect(deliverableAnswer(reply, trace)).toBe(answer)
    expect(needsAssistantReplySynthesis(reply, trace)).toBe(needsSynthesis)
  }
})

test('without an answer a turn delivers its reasoning, a synthesis or the placeholder', () => {
  const labelled = `${TURN_REASONING_FALLBACK_LABEL}\n\nwhy`
  expect(resolveTurnDelivery({ answer: 'a', reasoning: 'why', truncated: true })).toEqual({
    state: 'answer',
    text: 'a',
  })
  // Only a truncated turn shows its reasoning under the label. The same reasoning without that
  // flag asks for a synthesis, as the next case shows.
  expect(resolveTurnDelivery({ reasoning: ' why ', truncated: true })).toEqual({
    state: 'reasoning-fallback',
    text: labelled,
  })
  expect(resolveTurnDelivery({ reasoning: 'why' })).toEqual({ state: 'synthesis', text: '' })
  expect(resolveTurnDelivery({ answer: '(空响应)' })).toEqual({ state: 'empty', text: TURN_EMPTY_REPLY_TEXT })

  expect(pickNormalizedAssistantReply('', used, { reasoningFallback: 'why', toolFallback: 't' })).toBe(labelled)
  expect(pickNormalizedAssistantReply('', used, { toolFallback: ' t ' })).toBe('t')
  expect(pickNormalizedAssistantReply('')).toBe(TURN_EMPTY_REPLY_TEXT)
  expect(persistableTurnText(labelled), 'the label never reaches the ledger').toBe(TURN_EMPTY_REPLY_TEXT)
  expect(persistableTurnText(' a ')).toBe('a')
  expect(emptyTurnFailureMessage(3)).toBe('模型执行了 3 次工具调用但未生成任何正文，请查看日志后重试')
  // A negative count and one that is no number both fall back to the same message.
  expect(emptyTurnFailureMessage(-2)).toBe(emptyTurnFailureMessage('x'))
})

test('reasoning is what the model thought last', () => {
  const trace = [
    ...['1', '2', '3', '4', '5'].map((thought) => row(thought)),
    row('short', { fullThought: ' 6 ' }),
    row('正在生成最终答复…', { phase: '汇总' }),
    row('old check', { phase: '完成验收' }),
    row('请求 LLM…', { placeholder: true }),
  ]
  // Only the last four thoughts count, so '1' and '2' are gone. The full thought ' 6 ' is trimmed
  // and wins over 'short', while the synthesis, acceptance and placeholder rows are passed over.
  expect(reasoningTextFromTrace(trace)).toBe('3\n\n4\n\n5\n\n6')
})

test('only a real fan_out call asks to split the work, and the first one counts', () => {
  expect(findFanOutRequest([row('I will call fan_out', { tools: [{ name: 'grep' }] })])).toBeNull()
  // The tool name is matched after trimming, and `toolArgs` is preferred to `args`, so the reason
  // comes from ' two\n parts ' with its blanks folded.
  const trace = withTools(
    { name: ' fan_out ', args: { reason: 'x' }, toolArgs: { reason: ' two\n parts ', subtasks: ['a', 'b'] } },
    { name: 'fan_out', args: { reason: 'later' } },
  )
  expect(findFanOutRequest(trace)).toEqual({ reason: 'two parts', subtasks: ['a', 'b'] })
  // A blank reason gets the default one, and subtasks that are not a list become an empty list.
  expect(findFanOutRequest(withTools({ name: 'fan_out', args: { reason: ' ', subtasks: 'a' } }))).toEqual({
    reason: '模型判断这件事需要拆成多路并行执行',
    subtasks: [],
  })
})

test('notes of the live view are not stored', () => {
  const plain = row('a')
  const stored = stripTraceUiOnlyFields([plain, { ...row('b'), liveNote: 'x' }])
  // A row without a live note is returned as the same object, not as a copy.
  expect(stored[0]).toBe(plain)
  expect(stored[1]).toEqual(row('b'))
  expect(stripTraceUiOnlyFields(null)).toEqual([])
})
