/*
 * Checks the token estimate for plain text and for the message shapes built on it, where an image
 * and the message itself add fixed amounts.
 */
import { expect, test } from 'vitest'
import {
  estimateContentTokens,
  estimateMessageTokens,
  estimateTextTokens,
  IMAGE_PART_EQUIV_TOKENS,
} from '../../../src/foundation/llm/token-estimate.ts'

test.each([
  ['', 0],
  [null, 0],
  ['abc', 1],
  ['abcd', 2],
  ['四个汉字', 3],
  ['三个字abc', 3],
  ['한국어', 2],
  ['😀😀😀', 1],
])('%j takes %i tokens', (text, tokens) => expect(estimateTextTokens(text)).toBe(tokens))

test('content of every shape', () => {
  const image = { type: 'image_url', image_url: { url: `data:image/png;base64,${'A'.repeat(100000)}` } }
  // The 100,000 characters of image data must not be counted as text; the ab beside them adds 1.
  expect(estimateContentTokens([image, { type: 'text', text: 'ab' }])).toBe(IMAGE_PART_EQUIV_TOKENS + 1)
  // Parts are counted one by one, 1 + 1 + 1, while abc in one piece takes 1.
  expect(estimateContentTokens(['a', 'b', 'c'])).toBe(3)
  expect(estimateContentTokens({ text: 12 })).toBe(estimateTextTokens('{"text":12}'))
  const call = { id: 'c', function: { name: 'grep', arguments: '{}' } }
  expect(estimateMessageTokens({ role: 'assistant', content: '', tool_calls: [call] })).toBe(
    6 + estimateTextTokens(JSON.stringify(call)),
  )
  expect(estimateMessageTokens(null)).toBe(6)
})
