/*
 * Checks the two conversions between a file and the editor, first on named cases and then on every
 * short text.
 */
import { expect, test } from 'vitest'
import { toEditorText, toFileText } from '../../../../../src/renderer/panes/files/editor/file-text.ts'

test.each([
  ['line feeds', 'a\nb\n', 'a\nx\nb\n', 'a\nx\nb\n'],
  ['a BOM and Windows line ends', '\uFEFFa\r\nb', 'a\nb\nc\n', '\uFEFFa\r\nb\r\nc\r\n'],
  ['carriage returns alone', 'a\rb\r', 'a\nx\nb\n', 'a\rx\rb\r'],
  ['mixed ends between two edits', 'a\r\nb\nc\r\nd\r\ne\n', 'A\nb\nc\nD\ne\n', 'A\r\nb\nc\r\nD\r\ne\n'],
  ['a dropped last line end', 'a\r\nb\r\n', 'a\nb', 'a\r\nb'],
  ['an emptied file', '\uFEFFa\r\n', '', '\uFEFF'],
])('a save keeps %s', (_, file, edited, saved) => expect(toFileText(edited, file)).toBe(saved))

test('whatever the file, it is saved unchanged as it was, and reads back as it was edited', () => {
  // Builds each text of up to the given length from four signs: 341 texts for length 4 and 1365
  // for length 5.
  const textsOf = (length: number): string[] =>
    length ? ['', ...textsOf(length - 1).flatMap((rest) => [...'ab\r\n'].map((sign) => sign + rest))] : ['']
  // Different line ends become the same editor text, so the Set drops the repeats.
  const edits = [...new Set(textsOf(4).map(toEditorText))]
  const wrong = textsOf(5).filter(
    (file) =>
      toFileText(toEditorText(file), file) !== file ||
      edits.some((edited) => toEditorText(toFileText(edited, file)) !== edited),
  )
  expect(wrong).toEqual([])
})
