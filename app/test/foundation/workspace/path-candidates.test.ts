/*
 * Tests the search for a file whose given path does not fit: the path is cleaned, its last parts
 * become glob patterns, and the hits are put in order. The three steps feed one another, since the
 * tail decides the globs and their hits are what gets ranked.
 */
import { expect, test } from 'vitest'
import {
  buildCandidateGlobs,
  extractTailSegments,
  normalizeResolveInput,
  rankPathCandidates,
} from '../../../src/foundation/workspace/path-candidates.ts'

// At most three parts are kept by default. A part of 129 characters is skipped and one of 128
// stays, so a moves up beside it; undefined leaves the normalized form unchecked.
test.each([
  [`'C:\\Users\\me\\proj\\src\\ui\\panel\\view.txt'`, 'C:/Users/me/proj/src/ui/panel/view.txt', 'ui/panel/view.txt'],
  ['ssh://user@host:2222/srv/app/x.txt', '/srv/app/x.txt', 'srv/app/x.txt'],
  ['ssh:user@host/srv/x.txt', '/srv/x.txt', 'srv/x.txt'],
  ['ssh://user@host', '/', ''],
  ['C:\\', 'C:/', ''],
  ['../../x.txt', '../../x.txt', 'x.txt'],
  [`/a/${'h'.repeat(129)}/${'k'.repeat(128)}`, undefined, `a/${'k'.repeat(128)}`],
  [null, '', ''],
])('the recognisable tail of %s', (input, normalized, tail) => {
  if (normalized !== undefined) expect(normalizeResolveInput(input)).toBe(normalized)
  expect(extractTailSegments(input).join('/')).toBe(tail)
})

test('asks for the longest tail first', () => {
  expect(buildCandidateGlobs(extractTailSegments('/p/ui/panel/view.txt'))).toEqual([
    '**/ui/panel/view.txt',
    '**/panel/view.txt',
    '**/view.txt',
  ])
  expect(extractTailSegments('a/b', 5)).toEqual(['a', 'b'])
  // A count below one still gives the file name.
  expect(extractTailSegments('a/b', -1)).toEqual(['b'])
})

test('ranks the likeliest file first, each once', () => {
  const hits = [
    { path: '/srv/b/x.txt', mtimeMs: 1 },
    { path: '/srv/app/x.txt', mtimeMs: 1 },
    { path: 'C:\\a\\b.txt', mtimeMs: 9, size: 3 },
    { path: 'C:/a/b.txt', mtimeMs: 10 },
    { path: '/srv/a/x.txt', mtimeMs: 1 },
    { path: ' ' },
  ]
  // Both spellings of C:/a/b.txt are one file and the first hit is kept, with time 9 and not 10;
  // the blank path is dropped, so six hits make four. At equal times the shorter path leads, then
  // the alphabet: b comes before app.
  const { candidates, truncated, total } = rankPathCandidates(hits)
  expect(candidates.map(({ path }) => path)).toEqual(['C:\\a\\b.txt', '/srv/a/x.txt', '/srv/b/x.txt', '/srv/app/x.txt'])
  expect(candidates[0]).toEqual({ path: 'C:\\a\\b.txt', relativePath: '', size: 3, mtimeMs: 9, matchKind: '' })
  expect([truncated, total]).toEqual([false, 4])

  const many = Array.from({ length: 60 }, (_, i) => ({ path: `/f${i}` }))
  // Zero counts as not given and means 20; other numbers are held between 1 and 50, while total
  // still reports all 60.
  for (const [maxCandidates, kept] of [
    [0, 20],
    [undefined, 20],
    [500, 50],
    [-3, 1],
  ] as const) {
    expect(rankPathCandidates(many, { maxCandidates })).toMatchObject({ truncated: true, total: 60 })
    expect(rankPathCandidates(many, { maxCandidates }).candidates).toHaveLength(kept)
  }
})
