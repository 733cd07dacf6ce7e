/*
 * Feeds the sink a growing text and then the final answer, and compares the joined output.
 */
import { expect, test } from 'vitest'
import { createTerminalSink } from '../../src/headless/commands.ts'

// 'Done.' continues 'Do', so the output is not 'DoDone.'. 'Saved.' does not continue 'Report' and
// therefore starts a new line.
test.each([
  ['the text of the last round', ['Do', 'Done.'], 'Done.', 'Done.'],
  ['a note after it', ['Do', 'Done.'], 'Done.\n\n(cut)', 'Done.\n\n(cut)'],
  ['an answer that was written before the last tool', ['Report', 'Saved.'], 'Report\n\nSaved.', 'Report\nSaved.'],
  ['a text of its own', [], 'Written afterwards.', 'Written afterwards.'],
])('the terminal shows each text once: %s', (_what, rounds, answer, shown) => {
  let output = ''
  const sink = createTerminalSink({ write: (text) => (output += text) })
  for (const text of rounds) sink.push(text)
  sink.complete(answer)
  expect(output).toBe(shown)
})
