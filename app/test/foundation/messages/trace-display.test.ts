import { expect, test } from 'vitest'
import { shapeTraceForDisplay, trimToolForDisplay } from '../../../src/foundation/messages/trace-display.ts'
import { mergeEditDiffs, withChangedLines } from '../../../src/services/files/changed-lines.ts'

const diff = { added: 1, beforeText: '', afterText: '' }

for (const [why, tool, expected, trimmed] of [
  ['results and arguments go', { name: 'a', result: 1, args: {} }, { name: 'a' }, true],
  ['a lone file path stays', { toolArgs: { filePath: 'x' } }, { toolArgs: { filePath: 'x' } }, false],
  [
    'of the arguments only the path stays, and what tells a picture',
    { toolArgs: { filePath: 'x', encoding: 'base64', data: 'y' } },
    { toolArgs: { filePath: 'x', encoding: 'base64' } },
    true,
  ],
  ['arguments without a path go', { toolArgs: { data: 'y' } }, {}, true],
  [
    'texts of a diff are emptied',
    { diff: { ...diff, afterText: 'b' } },
    { diff: { ...diff, textTrimmed: true } },
    true,
  ],
  ['an empty diff needs no mark', { diff }, { diff }, false],
] as const)
  test(`tool row: ${why}`, () => {
    const before = structuredClone(tool)
    expect(trimToolForDisplay<unknown>(tool)).toEqual({ tool: expected, trimmed })
    expect(tool).toEqual(before)
  })

test('thoughts keep their head, cards of sub-agents keep everything', () => {
  const card = { isolated: true, fullThought: 'abcdef', tools: [{ result: 1 }] }
  const row = { runId: 'r', trace: [{ fullThought: 'abcd' }, { fullThought: 'abcde', tools: [{ result: 1 }] }, card] }
  const shown = shapeTraceForDisplay(row, { thoughtHeadChars: 4.9 })
  expect(shown).toEqual({
    runId: 'r',
    trace: [
      { fullThought: 'abcd' },
      { fullThought: 'abcd', fullThoughtTruncated: true, fullThoughtChars: 5, tools: [{}] },
      card,
    ],
    displayShape: { thoughtHeadChars: 4, truncatedThoughts: 1, trimmedFields: 1 },
  })
  expect(shapeTraceForDisplay(row).trace[1]).toEqual({ fullThought: 'abcde', tools: [{}] })
  const empty = { trace: [] }
  expect(shapeTraceForDisplay(empty)).toBe(empty)
})

test('an edit of a file that was edited before tells what it adds to the change of the turn', () => {
  const edit = (beforeText: string, afterText: string, added: number, removed: number) => ({
    name: 'fs_edit',
    toolArgs: { filePath: 'a' },
    diff: { added, removed, created: false, textTruncated: false, beforeText, afterText },
  })
  const row = (...tools: object[]) => ({ round: 1, thought: '', fullThought: '', tools })
  const trace = [row(edit('a', 'a\nw + h', 1, 0)), row({ name: 'grep' }, edit('a\nw + h', 'a\nw * h', 1, 1))]
  for (const stored of [trace, withChangedLines(trace)]) {
    const shown = shapeTraceForDisplay({ trace: stored }, { mergeEdits: mergeEditDiffs })
    expect(shown.trace.flatMap(({ tools }) => tools)).toMatchObject([
      { diff: expect.not.objectContaining({ share: expect.anything() }) },
      { name: 'grep' },
      { diff: { added: 1, removed: 1, share: { added: 0, removed: 0 }, textTrimmed: true } },
    ])
  }
})
