import { expect, test } from 'vitest'
import {
  sentenceAtRatio,
  splitTtsChunksDetailed,
  ttsSpeakableText,
} from '../../../src/foundation/messages/spoken-text.ts'

const sentence = (chars: number) => `${'字'.repeat(chars - 1)}。`

test.each([
  [sentence(50) + sentence(40), [90]],
  [sentence(60) + sentence(40), [60, 40]],
  [sentence(150), [150]],
  [sentence(400) + sentence(10), [180, 180, 50]],
  [`${'a'.repeat(179)}😀`, [179, 2]],
  [' \r\n\n', []],
])('sentences are merged up to the target, and cut only beyond the maximum: %#', (text, lengths) => {
  const chunks = splitTtsChunksDetailed(text).map((chunk) => chunk.text)
  expect(chunks.map(({ length }) => length)).toEqual(lengths)
  expect(chunks.join('')).toBe(text.trim())
})

test('the sentence that sounds is found by its share of the chunk', () => {
  const chunk = splitTtsChunksDetailed(` ${sentence(20)}\n${sentence(20)}${sentence(40)}`)[0]!
  expect([0, 0.24, 0.25, 0.5, 1].map((ratio) => sentenceAtRatio(chunk, ratio).start)).toEqual([1, 1, 22, 42, 42])
})

test('markup is not spoken', () => {
  const markdown = '# Title\n- see [docs](x) and `a.b` ![alt](y)\n1. **bold**\n```js\ncode\n```\n| a | b |\n|---|---|'
  expect(ttsSpeakableText(markdown).replace(/\s+/g, ' ')).toBe('Title see docs and a.b 1. bold a b')
})
