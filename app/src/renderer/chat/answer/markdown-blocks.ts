// Which lines of an answer form which blocks: fences first, then the block rules of the text between them.

export type AnswerBlock =
  { type: 'text'; value: string; raw: string } | { type: 'fence'; value: string; raw: string; lang: string }

export type AnswerAlign = 'left' | 'right' | 'center' | ''

export interface AnswerTable {
  type: 'table'
  head: string[]
  aligns: AnswerAlign[]
  rows: string[][]
}

export interface AnswerList {
  type: 'list'
  ordered: boolean
  /** `number` is the written one, in a numbered list. */
  items: { text: string; number?: number; lists: AnswerList[] }[]
}

/** Texts still hold their inline marks. */
export type TextBlock =
  | AnswerTable
  | { type: 'heading'; level: number; title: string }
  | { type: 'rule' }
  | { type: 'quote'; text: string }
  | AnswerList
  | { type: 'paragraph'; text: string }

/** A block, and the index of the first line after it. */
type Match = { block: TextBlock; next: number }

/** With more backticks behind it, it is a code span that a line begins with. */
const ANSWER_MD_FENCE_OPEN_RE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})[ \t]*([^\s`]*)/
const ANSWER_MD_FENCE_CLOSE_RE = /^ {0,3}(`{3,}|~{3,})[ \t]*$/
const ANSWER_MD_HEADING_RE = /^ {0,3}(#{1,6})[ \t]+(.*)/s
const ANSWER_MD_HR_RE = /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/
const ANSWER_MD_QUOTE_RE = /^ {0,3}>[ \t]?/
const ANSWER_MD_UL_RE = /^ {0,3}[-*+][ \t]+/
const ANSWER_MD_OL_RE = /^ {0,3}\d+[.)][ \t]+/
const ITEM_RE = /^([ \t]*)(?:[-*+]|(\d+)[.)])[ \t]+(.*)/s
const HEADING_CLOSE_RE = /(?<![ \t])[ \t]+#+[ \t]*$/
const ITEM_CONTINUATION_RE = /^ {2,}\S/
const MARKED_LINE_RES = [ANSWER_MD_HEADING_RE, ANSWER_MD_QUOTE_RE, ANSWER_MD_UL_RE, ANSWER_MD_OL_RE]
/** By how many spaces an item must be indented further than another one to lie inside it. */
const NESTING_INDENT = 2

/** The index of the first line from `start` on that does not belong, else the number of lines. */
function endOfRun(lines: readonly string[], start: number, belongs: (line: string, at: number) => boolean) {
  let at = start
  while (at < lines.length && belongs(lines[at]!, at)) at++
  return at
}

const skipBlank = (lines: readonly string[], start: number) => endOfRun(lines, start, (line) => !line.trim())

// ---- Fences ------------------------------------------------------------------------------------------------------

const closesFence = (line: string, marker: string) => ANSWER_MD_FENCE_CLOSE_RE.exec(line)?.[1]?.startsWith(marker)

export function scanAnswerBlocks(source: string): AnswerBlock[] {
  const lines = source.split(/\r\n?|\n/)
  const between = (start: number, end: number) => lines.slice(start, end).join('\n')
  const blocks: AnswerBlock[] = []
  for (let at = 0; at < lines.length; ) {
    const opener = endOfRun(lines, at, (line) => !ANSWER_MD_FENCE_OPEN_RE.test(line))
    const text = between(at, opener)
    if (text.trim()) blocks.push({ type: 'text', value: text, raw: text })
    if (opener === lines.length) break

    const [, marker = '', lang = ''] = ANSWER_MD_FENCE_OPEN_RE.exec(lines[opener]!)!
    const closer = endOfRun(lines, opener + 1, (line) => !closesFence(line, marker))
    at = closer + 1
    blocks.push({ type: 'fence', value: between(opener + 1, closer), raw: between(opener, at), lang })
  }
  return blocks
}

// ---- Tables ------------------------------------------------------------------------------------------------------

/** A model that has lost its way writes cells without end, and so many columns hold the page up for minutes. */
const MAX_TABLE_COLUMNS = 500

const splitAnswerTableRow = (line: string) =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll('\\|', '|'))

const isAnswerTableSeparator = (line: string) => splitAnswerTableRow(line).every((cell) => /^:?-+:?$/.test(cell))

function isTableHeader(lines: readonly string[], at: number) {
  const columns = lines[at]!.split('|', MAX_TABLE_COLUMNS + 1).length
  return columns > 1 && columns <= MAX_TABLE_COLUMNS && isAnswerTableSeparator(lines[at + 1] ?? '')
}

function alignOf(cell: string): AnswerAlign {
  if (cell.endsWith(':')) return cell.startsWith(':') ? 'center' : 'right'
  return cell.startsWith(':') ? 'left' : ''
}

function matchAnswerTable(lines: readonly string[], at: number): Match | null {
  if (!isTableHeader(lines, at)) return null
  const next = endOfRun(lines, at + 2, (line) => line.includes('|'))
  const [head = [], separator = [], ...rows] = lines.slice(at, next).map(splitAnswerTableRow)
  return { block: { type: 'table', head, aligns: separator.map(alignOf), rows }, next }
}

// ---- Lists -------------------------------------------------------------------------------------------------------

function readItem(line = '') {
  const [, lead, digits, text = ''] = ITEM_RE.exec(line) ?? []
  if (lead === undefined || ANSWER_MD_HR_RE.test(line)) return null
  return { indent: lead.replaceAll('\t', '    ').length, ordered: digits !== undefined, number: Number(digits), text }
}

/** Blank lines between items do not end a list. `outerIndent` is that of the item which the list lies in. */
function readList(lines: readonly string[], start: number, outerIndent = -Infinity) {
  const list: AnswerList = { type: 'list', ordered: readItem(lines[start])!.ordered, items: [] }
  let indent = 0
  let next = start
  for (;;) {
    const at = skipBlank(lines, next)
    const item = readItem(lines[at])
    const last = list.items.at(-1)
    if (last && !item && ITEM_CONTINUATION_RE.test(lines[next] ?? '')) last.text += ` ${lines[next++]!.trim()}`
    else if (last && item && item.indent >= indent + NESTING_INDENT) {
      const inner = readList(lines, at, indent)
      last.lists.push(inner.block)
      next = inner.next
    } else if (item?.ordered === list.ordered && item.indent >= outerIndent + NESTING_INDENT) {
      list.items.push({ text: item.text, ...(item.ordered && { number: item.number }), lists: [] })
      indent = item.indent
      next = at + 1
    } else return { block: list, next }
  }
}

const matchList = (lines: readonly string[], at: number): Match | null =>
  readItem(lines[at]) && isMarkedLine(lines, at) ? readList(lines, at) : null

// ---- The other blocks --------------------------------------------------------------------------------------------

/** A heading, quote, list item or table header: a line that makes a text markdown. A rule alone does not. */
export const isMarkedLine = (lines: readonly string[], at: number) =>
  MARKED_LINE_RES.some((pattern) => pattern.test(lines[at]!)) || isTableHeader(lines, at)

const isAnswerBlockStart = (lines: readonly string[], at: number) =>
  !lines[at]!.trim() || ANSWER_MD_HR_RE.test(lines[at]!) || isMarkedLine(lines, at)

function matchHeading(lines: readonly string[], at: number): Match | null {
  const [, marks, title = ''] = ANSWER_MD_HEADING_RE.exec(lines[at]!) ?? []
  if (!marks) return null
  return { block: { type: 'heading', level: marks.length, title: title.replace(HEADING_CLOSE_RE, '') }, next: at + 1 }
}

const matchRule = (lines: readonly string[], at: number): Match | null =>
  ANSWER_MD_HR_RE.test(lines[at]!) ? { block: { type: 'rule' }, next: at + 1 } : null

function matchQuote(lines: readonly string[], at: number): Match | null {
  const next = endOfRun(lines, at, (line) => ANSWER_MD_QUOTE_RE.test(line))
  const pieces = lines.slice(at, next).map((line) => line.replace(ANSWER_MD_QUOTE_RE, ''))
  return next > at ? { block: { type: 'quote', text: pieces.join(' ') }, next } : null
}

function matchParagraph(lines: readonly string[], at: number): Match {
  const next = endOfRun(lines, at + 1, (_line, index) => !isAnswerBlockStart(lines, index))
  return { block: { type: 'paragraph', text: lines.slice(at, next).join('\n') }, next }
}

/** The blocks of a text that holds no fence. */
export function* parseTextBlocks(text: string): Generator<TextBlock> {
  const lines = text.split('\n')
  for (let at = skipBlank(lines, 0); at < lines.length; ) {
    const { block, next } =
      matchAnswerTable(lines, at) ??
      matchHeading(lines, at) ??
      matchRule(lines, at) ??
      matchQuote(lines, at) ??
      matchList(lines, at) ??
      matchParagraph(lines, at)
    yield block
    at = skipBlank(lines, next)
  }
}
