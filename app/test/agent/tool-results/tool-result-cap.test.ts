/*
 * Checks how a tool result is made to fit a character limit before the model sees it.
 * capToolResultValue goes by the shape of the value: file slices, written files, spilled output
 * and browser pages are each shortened in a way that keeps them usable. Other records turn into a
 * preview of the beginning and end of their JSON, and plain texts are cut with a note.
 * capDelegateResults applies the same limit to the result in each row and leaves rows with an
 * error alone.
 */
import { expect, test } from 'vitest'
import {
  capDelegateResults,
  capToolResultValue,
  type TruncatedToolResult,
} from '../../../src/agent/tool-results/tool-result-cap.ts'

/** An object whose JSON has exactly so many characters. */
const objectOf = (chars: number) => ({ text: 'x'.repeat(chars - '{"text":""}'.length) })
/**
 * JSON.stringify throws on an object that contains itself, so this value needs another way to
 * become text.
 */
const circular: Record<string, unknown> = { name: 'loop' }
circular.self = circular

// The tail is 30 percent of the cap, rounded down and at most 4000, and the head is the rest. For
// 9999.7 the cap is first cut to 9999, which gives 2999 and 7000. Zero and a text are no usable
// caps and fall back to 14,000.
test.each([
  [14_000, 10_000, 4000],
  [4000, 2800, 1200],
  [30_000, 26_000, 4000],
  [9999.7, 7000, 2999],
  [0, 10_000, 4000],
  ['many', 10_000, 4000],
])('a record above a cap of %s keeps %s characters of its beginning and %s of its end', (cap, head, tail) => {
  const fitting = objectOf(head + tail)
  // Exactly at the cap the same object comes back, not a copy; one character more and it is cut.
  expect(capToolResultValue(fitting, cap)).toBe(fitting)
  const cut = capToolResultValue(objectOf(head + tail + 1), cap) as TruncatedToolResult
  expect([cut.preview.length, cut.previewTail.length, cut.originalChars]).toEqual([head, tail, head + tail + 1])
  // The two pieces are parts of the JSON text, so neither can be parsed by itself.
  expect(cut.preview.startsWith('{"text"') && cut.previewTail.endsWith('x"}')).toBe(true)
})

test('texts, numbers, nothing, and what JSON can’t hold', () => {
  // The note is added on top of the cap, so a cut text ends up longer than the limit.
  expect(capToolResultValue('字'.repeat(20), 10)).toBe(`${'字'.repeat(10)}\n…（工具结果已截断，原文 20 字符）`)
  expect([42, true, null].map((value) => capToolResultValue(value))).toEqual(['42', 'true', null])
  expect(capToolResultValue(circular)).toMatchObject({ truncated: true, preview: expect.stringContaining('loop') })
})

test('rows keep their order, and a call that raised passes whole', () => {
  // The JSON of this result has 61 characters, far above the cap of 20, so it is the error that
  // keeps the row whole.
  const raised = { id: 'b', result: { long: 'x'.repeat(50) }, error: 'bad' }
  const rows = [{ id: 'a', result: { long: 'x'.repeat(50) } }, raised]
  const capped = capDelegateResults(rows, 20)
  expect(capped[0]).toMatchObject({ id: 'a', result: { truncated: true } })
  expect(capped[1]).toBe(raised)
  // Capping builds new rows; the caller's own are not changed.
  expect(rows[0]!.result.long).toHaveLength(50)
  expect(capDelegateResults(null, 20)).toEqual([])
})

test('a large file is read on where it was cut, and no line, character or escape is lost', () => {
  // Quotes, backslashes and control characters grow when written as JSON, the emoji takes two
  // UTF-16 units, and every 300th line is very long. A cut that counted raw characters or split a
  // pair would show up here.
  const lines = Array.from({ length: 900 }, (_, i) => `${i}: "中文" \\ \u0001 😀${i % 300 ? '' : '长'.repeat(900)}\n`)
  const file = Buffer.from(lines.join(''))
  let text = ''
  for (let offset = 0, reads = 0; offset < file.length; reads++) {
    // Offsets count bytes of the file, not characters of the text, so each round resumes at the
    // byte that the last result named.
    const slice = { data: file.toString('utf8', offset), encoding: 'utf8', path: '/a', size: file.length, offset }
    const result = capToolResultValue({ ...slice, truncated: false }, 4000) as typeof slice & { nextOffset?: number }
    expect(JSON.stringify(result).length).toBeLessThanOrEqual(4000)
    text += result.data
    // No nextOffset means that the rest of the file fitted.
    offset = result.nextOffset ?? file.length
    // Stops the loop if the offset should ever fail to move on.
    if (reads > 50) throw new Error('no end')
  }
  expect(text).toBe(file.toString())
  const table = { data: '姓名,1\n'.repeat(900), encoding: 'gbk', path: '/a', size: 6300, offset: 0 }
  const { data, nextOffset } = capToolResultValue(table, 4000) as { data: string; nextOffset: number }
  // A row has 5 characters but 7 bytes in GBK, two for each Chinese character. Counting in UTF-8
  // would give 9 and skip parts of the file.
  expect(nextOffset).toBe((data.length / 5) * 7)
  // Five thousand replacement characters cannot come from 9 bytes of valid text. The byte position
  // of a cut is then unknown, so the result gets the plain head and tail and no offset to read on
  // from.
  const garbled = { data: '\ufffd'.repeat(5000), encoding: 'utf8', path: '/a', size: 9, offset: 0 }
  expect(capToolResultValue(garbled, 4000)).toHaveProperty('previewTail')
})

test('of a written file the model learns what has changed, and not its text again', () => {
  const texts = { beforeText: 'a', afterText: 'b', beforeSnippet: 'a', afterSnippet: 'b' }
  const written = { ok: true, replacements: 1, changes: [{ line: 1, text: 'b' }] }
  const diff = { added: 1, removed: 1, created: false, beforeLines: 1, afterLines: 1 }
  // This happens without regard to size, as the record is far below the default cap. `created`
  // goes as well when it is false.
  expect(capToolResultValue({ ...written, diff: { ...diff, ...texts } })).toEqual({
    ...written,
    diff: { added: 1, removed: 1 },
  })
})

test('one endless line of output shows its two ends and the file that has it whole', () => {
  const kept = { code: 0, outputFile: '.zolvar/tool-output/a.log', outputBytes: 20_002 }
  // The preview is a single line of 20,002 characters, so it cannot be shortened by dropping
  // lines.
  const capped = capToolResultValue({ ...kept, preview: `[${'"x",'.repeat(5000)}]` }, 4000)
  expect(capped).toEqual({ ...kept, preview: expect.stringMatching(/^\["x",.*\n…\n.*"x",\]$/) })
})

test('of a long page the model sees as many controls as there is room for, and what is missing', () => {
  const row = { tag: 'button', role: '', href: '', value: '', frame: 'main', framePath: 'main' }
  const elements = Array.from({ length: 120 }, (_, i) => ({ ref: `ref-${i}@s1`, ...row, name: `Buy ${i}` }))
  const page = { ok: true, textPreview: 'x'.repeat(6000), elements, snapshotId: 's1', renderHealth: { visual: {} } }
  // Empty fields and the main frame say nothing and are dropped first, which already makes room
  // for all 120 controls.
  expect(Object(capToolResultValue(page)).elements).toEqual(
    elements.map(({ ref, name }) => ({ ref, tag: 'button', name })),
  )
  const withPaths = elements.map((row) => ({
    ...row,
    selector: 'table.el-date-table > tbody > tr > td:nth-of-type(3)',
  }))
  const capped = Object(capToolResultValue({ ...page, elements: withPaths }, 9000))
  expect(JSON.stringify(capped).length).toBeLessThanOrEqual(9000)
  expect(capped.elements.at(-1)).toMatchObject({ name: 'Buy 119' })
  const missing = Number(/省略 (\d+) 个/.exec(capped.elements.join())?.[1])
  // One entry in the list is the marker for the omitted rows, hence the 1 added to those that
  // remain.
  expect(capped.elements).toHaveLength(120 - missing + 1)
  expect(missing).toBeLessThan(80)
  // The page text alone has 6000 characters, so under this cap the page gets the general cut.
  expect(capToolResultValue(page, 5000)).toHaveProperty('previewTail')

  const options = Array.from({ length: 30 }, (_, i) => ({ value: `${i}`, label: `Day ${i}`, selected: i === 0 }))
  const form = elements.slice(0, 9).map((row) => ({ ...row, options }))
  const cut = Object(capToolResultValue({ ...page, textPreview: '', elements: form }, 6000))
  expect(cut.elements).toHaveLength(9)
  // An option that is not selected shrinks to its label, so that all nine controls can stay.
  expect(cut.elements[0].options[1]).toBe('Day 1')
})
