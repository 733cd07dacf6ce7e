/*
 * Checks the compact form of an edit, an array in which strings are lines marked with a space, `-`
 * or `+`, and numbers stand for runs of unchanged lines left out. Edits that follow on from each
 * other are joined into one and held against the first and last text. Random stories cover what
 * single examples would miss.
 */
import { expect, test } from 'vitest'
import { changedLines, countChangedLines, joinChangedLines } from '../../../src/services/files/changed-lines.ts'
import { computeLineDiffStats } from '../../../src/services/files/line-diff.ts'

test('an edit keeps its lines, three around them, and the number of the others', () => {
  const lines = Array.from({ length: 20 }, (_, at) => `line ${at}`)
  const edited = changedLines(lines.join('\n'), lines.with(9, 'new').join('\n'))
  expect(edited).toEqual([6, ' line 6', ' line 7', ' line 8', '-line 9', '+new', ' line 10', ' line 11', ' line 12', 7])
  // Without a former text every line is new, including the empty one after the final newline.
  expect(changedLines(null, 'a\n')).toEqual(['+a', '+'])
})

test('the edits of a file come to what its first and its last text differ in', () => {
  let seed = 7
  // The fixed seed makes each run go through the same stories, so a failure can be repeated.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  function editOf(text: readonly string[]) {
    const at = random(text.length + 1)
    // An edit removes at most two lines, and a text of fewer than three always gains one. No text
    // becomes empty, which once joined would read as one empty line.
    const added = Array.from({ length: random(3) + Number(text.length < 3) }, () => 'abcdef'[random(6)]!)
    return text.toSpliced(at, random(3), ...added)
  }
  for (let story = 0; story < 2000; story++) {
    const texts = [Array.from({ length: 1 + random(30) }, (_, at) => `${at % 9}`)]
    for (let edits = 1 + random(6); edits > 0; edits--) texts.push(editOf(texts.at(-1)!))
    const edits = texts.slice(1).map((text, at) => changedLines(texts[at]!.join('\n'), text.join('\n')))
    const parts = joinChangedLines(edits)
    // Each edit starts from the text the previous one ended with, so all of them join into a
    // single part.
    expect(parts).toHaveLength(1)
    // Each known line stands where it stood in the first text, and where it stands in the last.
    for (const [text, other] of [
      [texts[0]!, '+'],
      [texts.at(-1)!, '-'],
    ] as const) {
      let at = 0
      for (const line of parts[0]!) {
        if (typeof line === 'number') at += line
        else if (line[0] !== other) expect(text[at++]).toBe(line.slice(1))
      }
      expect(at).toBe(text.length)
    }
    const exact = computeLineDiffStats(texts[0]!.join('\n'), texts.at(-1)!.join('\n'))
    const { added, removed } = countChangedLines(parts[0]!)
    // The difference is the change in the number of lines, on which any two correct diffs agree.
    expect(added - removed).toBe(exact.added - exact.removed)
  }
})

test('edits with a foreign change between them stay apart', () => {
  expect(joinChangedLines([changedLines('a', 'b'), changedLines('c', 'd')])).toEqual([
    ['-a', '+b'],
    ['-c', '+d'],
  ])
})
