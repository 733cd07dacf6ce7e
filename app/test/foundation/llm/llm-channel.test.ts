/*
 * Checks how a model's reasoning travels in a request. One function looks up the policy for a
 * model name; the other rewrites assistant messages, moving the stored reasoning into the field
 * that is sent, or dropping it where the request does not need it.
 */
import { expect, test } from 'vitest'
import { getChannelPolicy } from '../../../src/foundation/llm/llm-channel.ts'
import { backfillReasoningContent, REASONING_PLACEHOLDER } from '../../../src/foundation/llm/reasoning-backfill.ts'

const twoChannels = { reasoningField: 'reasoning_content', singleChannel: false, echoReasoning: false }

test('a model has its own channel policy however it is written, and any other has two channels', () => {
  expect(getChannelPolicy(' MiMo-v2.5-Pro ')).toMatchObject({ reasoningField: '', singleChannel: true })
  // Every plain object inherits a property of this name, so a careless table lookup would find a
  // function instead of nothing.
  expect(getChannelPolicy('constructor')).toEqual(twoChannels)
})

test('assistant messages get the reasoning that a request with tools needs, and never leak the stored field', () => {
  // One message for each case: not an assistant, stored text to be trimmed, a blank value that
  // counts as missing, and an own value that wins over the stored one.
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
  // A second pass finds nothing to change and returns the same array, so the placeholder has to
  // count as a value.
  expect(backfillReasoningContent(sent, true)).toBe(sent)
})

test('without tools only tool calls or a model that wants its reasoning back need a value', () => {
  const plain = { role: 'assistant', content: 'a', reasoning: 'r' }
  const calling = { role: 'assistant', content: '', tool_calls: [{ id: '1' }] }
  // The plain message loses its stored field and gets nothing in return; the tool call has no
  // reasoning to send, so it gets the placeholder.
  expect(backfillReasoningContent([plain, calling])).toEqual([
    { role: 'assistant', content: 'a' },
    { ...calling, reasoning_content: REASONING_PLACEHOLDER },
  ])
  expect(backfillReasoningContent([plain], false, true)).toEqual([
    { role: 'assistant', content: 'a', reasoning_content: 'r' },
  ])
})
