import { expect, test } from 'vitest'
import { computeLineDiffStats, DIFF_FULL_TEXT_CAP, summarizeLineDiff } from '../../../src/services/files/line-diff.ts'

const lines = (count: number, text = (n: number) => `line ${n}`) => Array.from({ length: count }, (_, n) => text(n))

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
  ['still larger ones are only counted', `a\n${lines(698).join('\n')}\nb`, `c\n${lines(698).join('\n')}\nd`, 700, 700],
])('%s', (_, before, after, added, removed) => {
  expect(computeLineDiffStats(before, after)).toEqual({ added, removed })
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
  const long = summarizeLineDiff('x'.repeat(DIFF_FULL_TEXT_CAP + 1), 'y')
  expect(long).toMatchObject({ textTruncated: true, added: 1, removed: 1, afterSnippet: 'y' })
  expect(long).not.toHaveProperty('afterText')
})
