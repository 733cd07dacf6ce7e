import { expect, test } from 'vitest'
import { shapeTraceForDisplay, trimToolForDisplay } from '../../../src/foundation/messages/trace-display.ts'

const diff = { added: 1, beforeText: '', afterText: '' }

for (const [why, tool, expected, trimmed] of [
  ['results and arguments go', { name: 'a', result: 1, args: {} }, { name: 'a' }, true],
  ['a lone file path stays', { toolArgs: { filePath: 'x' } }, { toolArgs: { filePath: 'x' } }, false],
  [
    'of the arguments only the path stays',
    { toolArgs: { filePath: 'x', data: 'y' } },
    { toolArgs: { filePath: 'x' } },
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
