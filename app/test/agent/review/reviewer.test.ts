// What the reviewer is shown of a turn, and how its answer is read.
import { expect, test } from 'vitest'
import { collectReviewerFileDiffs } from '../../../src/agent/review/reviewer-file-diffs.ts'
import { extractReviewerJson } from '../../../src/agent/review/reviewer-json.ts'
import { toolRow } from '../../fixtures/agent/trace-tool.ts'

// Answers that break off are read as far as they go: a verdict and the texts before the cut are
// kept. A lone true still passes, with a note as its reason, while a list of missing things that
// never came is filled with a notice.
test.each([
  ['a fence', '```JSON\n{"accepted":true}\n```', { accepted: true }],
  ['prose around it', 'Well: {"accepted":false} so', { accepted: false }],
  ['a cut inside a text', '{"accepted":false,"missing":["a\\"b', { accepted: false, missing: ['a"b'] }],
  [
    'a cut after a key',
    '{"accepted":false,"reason":"a\\nb","missing":',
    { reason: 'a\nb', missing: ['Reviewer 输出不完整'] },
  ],
  ['capitals', '{"accepted": TRUE, ', { accepted: true, reason: 'Reviewer JSON 不完整，按已通过处理' }],
  ['no verdict', '{"reason":', null],
])('an answer with %s', (_what, text, answer) => {
  // Wrapped in an object because toMatchObject refuses a bare null, which the row without a
  // verdict expects.
  expect({ answer: extractReviewerJson(text) }).toMatchObject({ answer })
})

test('a file has its longest diff, and files that were only read leave room for it', () => {
  const reads = Array.from({ length: 12 }, (_, at) => toolRow('fs_read_file', { filePath: `read${at}` }))
  const edit = (diff: object) => toolRow('fs_edit', { filePath: 'a' }, { result: { diff } })
  const tools = [
    ...reads,
    edit({ added: 2, beforeText: 'old', afterText: 'newer' }),
    edit({ removed: 1, afterText: 'x' }),
  ]
  // Twelve reads and `a` make 13 paths for 12 places, so one read has to give way.
  const files = collectReviewerFileDiffs([{ round: 1, thought: '', fullThought: '', tools }])
  expect(files).toHaveLength(12)
  // Added lines come from the first edit and removed ones from the second, while the diff is that
  // of the longer edit alone.
  expect(files.at(-1)).toEqual({
    path: 'a',
    added: 2,
    removed: 1,
    created: false,
    diff: '--- before\nold\n+++ after\nnewer',
  })
})
