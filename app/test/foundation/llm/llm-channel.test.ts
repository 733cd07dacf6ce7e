import { expect, test } from 'vitest'
import { channelPolicyFromSettings, classifyDelta, getChannelPolicy } from '../../../src/foundation/llm/llm-channel.ts'
import { backfillReasoningContent, REASONING_PLACEHOLDER } from '../../../src/foundation/llm/reasoning-backfill.ts'

const twoChannels = { reasoningField: 'reasoning_content', singleChannel: false, echoReasoning: false }

test.each([
  [
    'the built-in model, however it is written',
    ' MiMo-v2.5-Pro ',
    undefined,
    { reasoningField: '', singleChannel: true },
  ],
  ['an unknown model', 'constructor', undefined, twoChannels],
  ['an empty declaration replaces the table', 'mimo-v2.5-pro', {}, twoChannels],
  [
    'a declared field is trimmed',
    'x',
    { singleChannel: true, reasoningField: ' thinking ' },
    { reasoningField: 'thinking', singleChannel: true },
  ],
  ['only a boolean counts', 'x', { singleChannel: 'true', echoReasoning: 1 }, twoChannels],
])('channel policy: %s', (_why, model, declaration, expected) => {
  expect(getChannelPolicy(model, declaration)).toMatchObject(expected)
})

test('the settings table wins over a custom model, and entries that are no objects are passed over', () => {
  const settings = {
    channelPolicyByModel: { ' QWEN ': 'single', qwen: { singleChannel: true } },
    customModels: [
      { name: 'Qwen', channelPolicy: { echoReasoning: true } },
      { name: 'other', channelPolicy: { reasoningField: 'thinking' } },
    ],
  }
  expect(channelPolicyFromSettings(settings, 'Qwen')).toBe(settings.channelPolicyByModel.qwen)
  expect(channelPolicyFromSettings(settings, 'other')).toBe(settings.customModels[1]!.channelPolicy)
  expect(channelPolicyFromSettings(settings, '')).toBeUndefined()
})

test.each([
  ['answer before reasoning', { content: 'A', reasoning_content: 'R' }, undefined, ['answer:A', 'reasoning:R']],
  ['the first field with text', { reasoning_content: '', thinking: 'T' }, 'any-model', ['reasoning:T']],
  ['one text field means reasoning', { content: 'C', reasoning_content: 'R' }, 'mimo-v2.5-pro', ['reasoning:C']],
  [
    'the declared field first',
    { reasoning_content: 'R', thinking: 'T' },
    { reasoningField: 'thinking' },
    ['reasoning:T'],
  ],
  ['no object', 'text', undefined, []],
])('classifyDelta: %s', (_why, delta, policy, expected) => {
  expect(classifyDelta(delta, policy).map((piece) => `${piece.channel}:${piece.text}`)).toEqual(expected)
})

test('assistant messages get the reasoning that a request with tools needs, and never leak the stored field', () => {
  const messages = [
    { role: 'user', content: 'u', reasoning: 'untouched' },
    { role: 'assistant', content: 'a', reasoning: ' stored ' },
    { role: 'assistant', content: 'b', reasoning_content: '  ' },
    { role: 'assistant', content: 'c', reasoning_content: 'own', reasoning: 'other' },
  ]
  const sent = backfillReasoningContent(messages, true)
  expect(sent).toEqual([
    messages[0],
    { role: 'assistant', content: 'a', reasoning_content: 'stored' },
    { role: 'assistant', content: 'b', reasoning_content: REASONING_PLACEHOLDER },
    { role: 'assistant', content: 'c', reasoning_content: 'own' },
  ])
  expect(sent[0]).toBe(messages[0])
  expect(REASONING_PLACEHOLDER.trim()).toHaveLength(1)
  expect(backfillReasoningContent(sent, true)).toBe(sent)
})

test('without tools only tool calls or a model that wants its reasoning back need a value', () => {
  const plain = { role: 'assistant', content: 'a', reasoning: 'r' }
  const calling = { role: 'assistant', content: '', tool_calls: [{ id: '1' }] }
  expect(backfillReasoningContent([plain, calling])).toEqual([
    { role: 'assistant', content: 'a' },
    { ...calling, reasoning_content: REASONING_PLACEHOLDER },
  ])
  expect(backfillReasoningContent([plain], false, true)).toEqual([
    { role: 'assistant', content: 'a', reasoning_content: 'r' },
  ])
})
