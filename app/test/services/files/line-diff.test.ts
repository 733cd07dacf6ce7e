/*
 * Line counts, operations and summaries of a diff are checked, first with fixed texts and then
 * with random ones. The random texts are judged by a plain longest-common-subsequence table, which
 * is slow but simple enough to serve as the reference. Its length is the number of lines a
 * smallest diff keeps.
 */
import { expect, test } from 'vitest'
import {
  buildLineDiffOps,
  computeLineDiffStats,
  DIFF_FULL_TEXT_CAP,
  summarizeLineDiff,
} from '../../../src/services/files/line-diff.ts'

const lines = (count: number, text = (n: number) => `line ${n}`) => Array.from({ length: count }, (_, n) => text(n))

// Columns are before, after, added and removed. Reversing 600 lines leaves one line in common, so
// with the extra "x" 600 are added and 599 removed. For 5000 reversed lines an exact diff would
// give 4999 each; the expected 5000 shows that the whole text is replaced instead.
test.each([
  ['a new file counts its last empty line', null, 'a\nb\n', 3, 0],
  ['an empty file holds one line', '', 'abc', 1, 1],
  ['line ends do not matter', 'a\r\nb\r\n', 'a\nb\n', 0, 0],
  ['lines kept between changes are no change', 'a\nb\nc\nd', 'x\nb\nc\ny\nz', 3, 2],
  ['a repeated line counts each time', 'a\na\na\nb', 'a\nc\na\nb', 1, 1],
  [
    'one line in the middle of a long file',
    lines(10_000).join('\n'),
    lines(10_000, (n) => (n === 5000 ? 'x' : `line ${n}`)).join('\n'),
    1,
    1,
  ],
  ['large blocks are compared exactly', lines(600).join('\n'), `x\n${lines(600).reverse().join('\n')}`, 600, 599],
  ['changes far apart', `a\n${lines(9000).join('\n')}\nb`, `c\n${lines(9000).join('\n')}\nd`, 2, 2],
  [
    'a text shuffled beyond comparing is replaced',
    lines(5000).join('\n'),
    lines(5000).reverse().join('\n'),
    5000,
    5000,
  ],
])('%s', (_, before, after, added, removed) => {
  expect(computeLineDiffStats(before, after)).toEqual({ added, removed })
})

function longestCommon(before: string[], after: string[]) {
  let row = Array<number>(after.length + 1).fill(0)
  // Cell n of a row holds the longest common length of the lines read so far and the first n lines
  // of the other text. Equal lines extend the diagonal cell by one; otherwise the better neighbour
  // is carried over.
  for (const line of before) {
    const next = [0]
    for (const [at, other] of after.entries())
      next.push(line === other ? row[at]! + 1 : Math.max(next[at]!, row[at + 1]!))
    row = next
  }
  return row.at(-1)
}

test('the operations of random texts give back both, keep as much as can be kept, and delete before they add', () => {
  let seed = 1
  // A fixed seed makes a failing round repeatable. The product stays far below 2^53, so the
  // arithmetic is exact.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  for (let round = 0; round < 3000; round++) {
    // Each text has 1 to 14 lines drawn from 2 to 5 letters, so repeated lines are frequent.
    const text = () => lines(1 + random(14), () => 'abcde'[random(2 + (round % 4))]!)
    const [before, after] = [text(), text()]
    const ops = buildLineDiffOps(before.join('\n'), after.join('\r\n'))
    const without = (other: string) => ops.filter(({ type }) => type !== other).map(({ line }) => line)
    expect([without('add'), without('del')]).toEqual([before, after])
    expect(ops.filter(({ type }) => type === 'eq').length).toBe(longestCommon(before, after))
    expect(ops.map(({ type }) => type).join()).not.toContain('add,del')
  }
})

test('a summary carries the changed block, and the whole texts unless one is too long', () => {
  expect(summarizeLineDiff('a\nb\nc', 'a\nx\ny\nc')).toEqual({
    ...{ added: 2, removed: 1, beforeLines: 3, afterLines: 4, created: false },
    ...{ beforeText: 'a\nb\nc', afterText: 'a\nx\ny\nc', beforeSnippet: 'b', afterSnippet: 'x\ny' },
  })
  expect(summarizeLineDiff(null, '')).toEqual({
    ...{ added: 1, removed: 0, beforeLines: 0, afterLines: 1, created: true },
    ...{ beforeText: '', afterText: '', beforeSnippet: '', afterSnippet: '' },
  })
  // One text over the cap drops both full texts, even the short "y", while counts and snippets
  // remain.
  const long = summarizeLineDiff('x'.repeat(DIFF_FULL_TEXT_CAP + 1), 'y')
  expect(long).toMatchObject({ textTruncated: true, added: 1, removed: 1, afterSnippet: 'y' })
  expect(long).not.toHaveProperty('afterText')
})
