/*
 * Encodes a series of related message lists, with and without tools, and compares each joined
 * result with plain JSON.
 */
import { expect, test } from 'vitest'
import { encodeBody } from '../../src/zolvar-core/llm/body-bytes.ts'

test('a body is its JSON whatever was sent before it, and no later body changes it', () => {
  const [a, b, c, d, e] = ['规则'.repeat(50), 'b', '三', 'd', 'e'.repeat(999)].map((content) => ({ content }))
  const lists = [[], [a], [a, b], [a, b], [a, { ...b }, c], [a, b, d], [a, b, d, e], [a, b], [a, b, c], [b, a]]
  const tools = ['读', 'write'].map((name) => ({ name }))
  const given = lists.flatMap((messages) => [
    { model: 'm', messages },
    { model: 'm', tools, messages },
  ])
  // Every body is encoded before the first is read, so pieces overwritten by a later call would
  // show up.
  const bodies = given.map(encodeBody)
  expect(bodies.map((pieces) => String(Buffer.concat(pieces)))).toEqual(given.map((body) => JSON.stringify(body)))
})
