// Puts the text of a page together as a reader sees it: the lines of texts and tables, and whole sentences.
import { withSigns } from './check-boxes.ts'
import { columnsIn, PAGE_NUMBER } from './columns.ts'
import { CHINESE, type Page } from './pdfium.ts'
import { type Piece, piecesOf, type Row, rowsOf } from './pieces.ts'

/** Of running text, in heights of a letter: what is shorter is a heading, say, or a label in a picture. */
const SHORTEST_LINE = 15
/** In usual steps from line to line. */
const PARAGRAPH_STEP = 1.2
/** Dots lead to the number of a page, as in a table of contents, and a box to the next label. */
const NOT_RUNNING = /([.·…] ?){4}|[☐☑]$/

export interface Line {
  text: string
  /** What is left of its column: a sentence goes on in the next line if that one's first word had no room here. */
  room: number
  firstWord: number
}

const median = (numbers: number[]) => numbers.toSorted((a, b) => a - b)[numbers.length >> 1] ?? 0

/** What runs another way, such as a stamp across the page, is read by itself. */
export const linesOf = ({ glyphs, boxes }: Page): Line[] =>
  [...Map.groupBy(withSigns(glyphs, boxes), ({ angle }) => angle).values()].flatMap((along) => {
    const pieces = piecesOf(along)
    return readText(pieces, median(pieces.map(({ size }) => size)) / 2)
  })

/** A page, or one of its columns. `letter` is the usual width of one. */
function readText(pieces: Piece[], letter: number): Line[] {
  const edge = Math.min(...pieces.map(({ left }) => left))
  const end = Math.max(...pieces.map(({ right }) => right))
  const allRows = rowsOf(pieces)
  const stepTo = (row?: Row, before?: Row) => (row && before ? before[0]!.baseline - row[0]!.baseline : 0)
  const usualStep = median(allRows.slice(1).map((row, at) => stepTo(row, allRows[at])))

  function readRow(row: Row, at: number, rows: Row[]): Line {
    const { left, right, size, firstWord, text } = row[0]!
    const isText = row.length === 1 && allRows.length > 1 // else it is a row of cells, or a stamp, say
    const step = stepTo(rows[at + 1], row) / usualStep
    // The page's foot stands apart, and a sentence may go on behind it.
    const endsParagraph = rows[at + 2] && step > PARAGRAPH_STEP
    const isLong = right - left > SHORTEST_LINE * size && !NOT_RUNNING.test(text)
    const room = isText && isLong && !endsParagraph ? end - right : Infinity
    return { text: asItLooks(row, edge, letter), room, firstWord: isText ? firstWord : 0 }
  }

  function readRows(rows: Row[]): Line[] {
    const columns = columnsIn(rows)
    if (!columns) return rows.map(readRow)
    const { above, texts, below } = columns
    return [...readRows(above), ...texts.flatMap((text) => readText(text, letter)), ...readRows(below)]
  }

  return readRows(allRows)
}

/** Each piece begins at its own place. In a line, a Chinese character is as wide as two letters. */
function asItLooks(row: Row, edge: number, letter: number): string {
  const widthOf = (text: string) => [...text].reduce((width, sign) => width + (CHINESE.test(sign) ? 2 : 1), 0)
  return row.reduce((line, { text, left }) => {
    const room = Math.round((left - edge) / letter) - widthOf(line)
    return line + ' '.repeat(Math.max(line ? 2 : 0, room)) + text
  }, '')
}

/** What begins a paragraph of its own, however full the line before it is. */
const BEGINNING =
  /^(第[\d一二三四五六七八九十百零]+[条章节款]|[（(]?[\d一二三四五六七八九十]{1,3}[)）.．、]|[•·●▪-]\s|[☐☑])/
const WIDEST_INDENT = 8
/** Across the end of a line: no blank stands beside a Chinese character, within Thai, behind a hyphen or in an address. */
const ONE_WORD = new RegExp(`${CHINESE.source}\n|\n${CHINESE.source}|[ก-๛]\n[ก-๛]|\\S[-‐/@]\n|:\n//`, 'u')

/** The page's width breaks sentences, and two versions of a text break at other words. */
export function textOfLines(lines: Line[]): string {
  const indentOf = ({ text }: Line) => text.search(/\S/)
  return lines.reduce((text, line, at) => {
    const before = lines[at - 1]
    if (!before) return line.text
    const next = line.text.trimStart()
    const shift = indentOf(line) - indentOf(before)
    const isBelow = Math.abs(shift) < WIDEST_INDENT && (shift < 2 || BEGINNING.test(before.text.trimStart()))
    const goesOn = before.room < line.firstWord && isBelow && !BEGINNING.test(next)
    if (!goesOn) return `${text}\n${line.text}`
    return text + (ONE_WORD.test(`${text.slice(-2)}\n${next}`) ? '' : ' ') + next
  }, '')
}

/** Without what stands at the top or the foot of several pages. */
export function withoutMargins(pages: Line[][]): Line[] {
  const sampleAt = (place: 0 | -1, page: Line[]) => page.at(place)?.text.replace(/\d+/g, '0') ?? ''
  const isMargin = (place: 0 | -1, page: Line[]) =>
    PAGE_NUMBER.test(sampleAt(place, page)) ||
    pages.filter((other) => sampleAt(place, other) === sampleAt(place, page)).length > 1
  return pages.flatMap((page) => page.slice(isMargin(0, page) ? 1 : 0, isMargin(-1, page) ? -1 : undefined))
}
