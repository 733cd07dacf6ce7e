import { expect, test } from 'vitest'
import { encodeBody } from '../../src/zolvar-core/llm/body-bytes.ts'

test('a body is its JSON whatever was sent before it, and no later body changes it', () => {
  const [a, b, c, d, e] = ['规则'.repeat(50), 'b', '三', 'd', 'e'.repeat(999)].map((content) => ({ content }))
  const lists = [[], [a], [a, b], [a, b], [a, { ...b }, c], [a, b, d], [a, b, d, e], [a, b], [a, b, c], [b, a]]
  const bodies = lists.map((messages) => encodeBody({ model: 'm', messages }))
  expect(bodies.map((pieces) => String(Buffer.concat(pieces)))).toEqual(
    lists.map((messages) => JSON.stringify({ model: 'm', messages })),
  )
})
