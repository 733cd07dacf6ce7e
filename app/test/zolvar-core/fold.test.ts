/*
 * Builds long conversations and checks how foldMessages shrinks them to a token budget: when it
 * starts, how far it goes and what it must leave whole. A message that a fold leaves alone stays
 * the same object, so the tests find the cuts by comparing identities position by position. Sizes
 * are set relative to the estimate of the same messages or are far from the limits, so no test
 * depends on an exact token count.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../../src/foundation/core-client/core-protocol.ts'
import { estimateMessagesTokens } from '../../src/foundation/llm/token-estimate.ts'
import { estimateTranscript, foldMessages } from '../../src/zolvar-core/run/fold.ts'

const long = (mark: string) => `${mark} `.repeat(3000)

/** A conversation with an older turn and a current task that has gone through some rounds with tools. */
function transcript(rounds: number): ChatMessage[] {
  // Position 0 holds the rules, 1 and 2 the older turn, 3 the task. Round i adds its call at 4 +
  // 2i and its result at 5 + 2i, so eight rounds end at 19.
  const messages: ChatMessage[] = [
    { role: 'system', content: long('rules') },
    {
      role: 'user',
      content: [
        { type: 'text', text: long('before') },
        { type: 'image_url', image_url: { url: 'data:' } },
      ],
    },
    { role: 'assistant', content: long('reply') },
    { role: 'user', content: long('task') },
  ]
  for (let i = 0; i < rounds; i++)
    messages.push(
      {
        role: 'assistant',
        content: '',
        tool_calls: [{ id: `c${i}`, type: 'function', function: { name: 'a', arguments: '{}' } }],
      },
      { role: 'tool', tool_call_id: `c${i}`, content: long(`result${i}`) },
    )
  return messages
}

/**
 * Equal content in a new object counts as changed.
 */
const changedPositions = (before: ChatMessage[], after: ChatMessage[]) =>
  after.flatMap((message, i) => (message === before[i] ? [] : [i]))

test('a fold cuts only old content, as gently as the goal allows, and breaks no pair', () => {
  const messages = transcript(8)
  const total = estimateTranscript(messages)
  // Positions 5 to 13 hold the results of the old rounds; 1 and 2 the older turn.
  const cases = [
    { tokenBudget: total, level: 1, changed: [5, 7, 9, 11, 13] },
    { tokenBudget: total * 0.8, level: 2, changed: [1, 2, 5, 7, 9, 11, 13] },
    { tokenBudget: total * 0.1, level: 3, changed: [1, 2, 5, 7, 9, 11, 13] },
  ]
  // The results at 15, 17 and 19 belong to the newest three rounds and stay whole even at a tenth
  // of the budget. The rules at 0 and the task at 3 are never cut here either.
  for (const { tokenBudget, level, changed } of cases) {
    const result = foldMessages({ messages, tokenBudget, triggerRatio: 0.9 })
    expect(result).toMatchObject({
      compacted: true,
      triggered: true,
      level,
      tokensBefore: total,
      triggerSource: 'estimate',
    })
    expect(changedPositions(messages, result.messages)).toEqual(changed)
    expect(result.tokensAfter).toBe(estimateTranscript(result.messages))
    // Roles and call ids must keep their order and number: a result without its call, or a call
    // without its result, would break the conversation.
    expect(result.messages.map(({ role, tool_call_id }) => [role, tool_call_id])).toEqual(
      messages.map(({ role, tool_call_id }) => [role, tool_call_id]),
    )
    // The one picture lies in the older turn at position 1, which level 1 does not touch.
    expect(result.foldedImages).toBe(level === 1 ? 0 : 1)
  }
})

test('the pictures of a tool do not pass for the task, which stays whole beside them', () => {
  const pictures = { type: 'image_url', image_url: { url: 'data:' } }
  // The pictures come as a user message at position 20. Taken for the task, they would turn the
  // real one at 3 into old content, and 3 would appear among the changes.
  const messages: ChatMessage[] = [...transcript(8), { role: 'user', content: [pictures] }]
  const folded = foldMessages({ messages, tokenBudget: 1000, triggerRatio: 0.9 })
  expect(changedPositions(messages, folded.messages)).toEqual([1, 2, 5, 7, 9, 11, 13])
})

test('whether it folds is decided by the count of the service when there is one', () => {
  const messages = transcript(5)
  const total = estimateTranscript(messages)
  // The fold starts at 0.9 of the budget, here 1.8 times the estimate. The estimate alone stays
  // below that; a count of twice the estimate from the service goes over it.
  const spec = { messages, tokenBudget: total * 2, triggerRatio: 0.9 }
  expect(foldMessages(spec)).toMatchObject({ triggered: false, compacted: false, messages })
  expect(foldMessages(spec)).not.toHaveProperty('foldSkipped')
  const observed = foldMessages({ ...spec, observedPromptTokens: total * 2 })
  expect(observed).toMatchObject({
    compacted: true,
    triggerSource: 'usage',
    tokensBefore: total * 2,
    tokensBeforeEstimated: total,
  })
  expect(foldMessages({ ...spec, force: true })).toMatchObject({ compacted: true, triggered: true })
  // Without the older turn, the task and five rounds make 1 + 10 messages. All are still there
  // after the fold, since it shortens messages and removes none.
  expect(foldMessages({ ...spec, messages: messages.slice(3), force: true }).messages).toHaveLength(11)
  // Three rounds are all recent, so even a forced fold finds nothing to cut and says why.
  const nothingOld = foldMessages({ ...spec, messages: transcript(3).slice(3), force: true })
  expect(nothingOld).toMatchObject({ triggered: true, compacted: false, foldSkipped: 'no_foldable' })
})

test('what the model wrote long ago makes room too, and stays a call with its file', () => {
  const messages = transcript(6)
  // The file is named after the position of its call, 4 to 14, so the names below also prove that
  // no call was lost or moved.
  for (const [i, { tool_calls: calls }] of messages.entries())
    if (calls)
      calls[0]!.function.arguments = JSON.stringify({ filePath: `${i}.ts`, edits: [{ newText: long('code') }] })
  const tokens = estimateMessagesTokens(messages)
  const fold = { messages, tokenBudget: tokens, triggerRatio: 0.9, observedPromptTokens: tokens }
  const { messages: folded, tokensAfter } = foldMessages(fold)
  expect(tokensAfter).toBe(estimateMessagesTokens(folded))
  const args = folded.flatMap(({ tool_calls: calls = [] }) => calls.map((call) => JSON.parse(call.function.arguments)))
  expect(args.map(({ filePath }) => filePath)).toEqual(['4.ts', '6.ts', '8.ts', '10.ts', '12.ts', '14.ts'])
  // Of six calls the older three have their long text cut and the newest three keep it. Parsing
  // them shows that shortened arguments are still valid JSON.
  expect(args.map(({ edits }) => edits[0].newText.length < 2000)).toEqual([true, true, true, false, false, false])
})

test('a fold cuts neither the rules of the first message nor, as far as there is room, the newest answers', () => {
  const rules = `Never translate names. ${'One more rule of the house. '.repeat(60)}Use single quotes.`
  const later = Array.from(
    { length: 12 },
    (_, i): ChatMessage => ({ role: i % 2 ? 'user' : 'assistant', content: long('x') }),
  )
  const messages: ChatMessage[] = [{ role: 'user', content: rules }, ...later, { role: 'user', content: 'the next' }]
  const folded = foldMessages({ messages, tokenBudget: 16_000, triggerRatio: 0.9 })
  expect(folded).toMatchObject({ level: 3, messages: [{ content: rules }, ...later.map(() => ({})), {}] })
  // Of the twelve long messages only the last four, 9 to 12, stay whole, although level 3 was
  // needed.
  expect(changedPositions(messages, folded.messages)).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
  // The fold starts at 14,400 tokens but must get below 10,080, so that the next few messages
  // don't set it off again.
  expect(folded.tokensAfter).toBeLessThan(0.7 * 0.9 * 16_000)
  // What the model has found in the files that it read early in this turn belongs to its report.
  const [call, result] = transcript(1).slice(4) as [ChatMessage, ChatMessage]
  const finding = { ...call, content: 'a mistake on page one '.repeat(30) }
  // Three short rounds follow the finding, so it is no longer among the newest three and would be
  // open to cutting.
  const rounds = [finding, result, ...Array.from({ length: 3 }, () => [call, { ...result, content: 'short' }]).flat()]
  const turn = foldMessages({ messages: [...messages, ...rounds], tokenBudget: 16_000, triggerRatio: 0.9 })
  expect(turn).toMatchObject({ level: 3, messages: expect.arrayContaining([finding]) })
  const small = foldMessages({ messages, tokenBudget: 4000, triggerRatio: 0.9 })
  // The rules have about 1,700 characters; with a budget of 4000 even they are shortened.
  expect(String(small.messages[0]!.content).length, 'no more than a small window has room for').toBeLessThan(600)
})
