// Puts the characters of a page together as a reader sees them: lines, words, and the columns of tables.
import { withSigns } from './check-boxes.ts'
import { CHINESE, type Glyph, type Page } from './pdfium.ts'

/** In heights of a letter, as are all sizes below. */
const CELL_GAP = 1
const SPACED_OUT = 0.35
const WORD_GAP = 0.15
const SAME_LINE = 0.4
/** A value may stand a little higher than its label. */
const SAME_HEIGHT = 0.65
/** Of running text: what is narrower is a heading, say, or a label in a picture. */
const SHORTEST_LINE = 15
const NARROWEST_COLUMN = 7
const WIDEST_STEP = 3
/** A sign that may not begin a line takes the last character along. */
const CHINESE_WORD = 2.1
const BLANK = 0.3
/** In usual steps from line to line. */
const PARAGRAPH_STEP = 1.2
const MOST = 0.6
/** A side with fewer sentences that go on in its next line is a list. */
const FEWEST_BREAKS = 4

/** So the library hands out one at the end of a line. */
const HYPHEN = '\x02'
/** They lead to the number of a page, as in a table of contents. */
const DOTS = /([.·…] ?){4}/

const PAGE_NUMBER = /^[\d\s/第页共—-]+$/

/** Characters that follow each other on one line, without a gap. */
interface Piece {
  text: string
  left: number
  right: number
  baseline: number
  size: number
  /** The room that its first word takes in the line before. */
  firstWord: number
  /** Its place among those that the file wrote. */
  order: number
}

/** What stands at one height, from left to right. */
type Row = Piece[]

export interface Line {
  text: string
  /** What is left of its column: a sentence goes on in the next line if that one's first word had no room here. */
  room: number
  firstWord: number
}

const gapBetween = (left?: Glyph, right?: Glyph) => (left && right ? right.left - left.right : 0)
const isNear = (a: Glyph | Piece, b: Glyph | Piece, share: number) =>
  Math.abs(a.baseline - b.baseline) < share * Math.max(a.size, b.size)

/**
 * A sum may be printed with room between its digits: such a gap is as wide as those beside it, that between words is not.
 * Chinese characters are spread to fill their line.
 */
function textOf(run: Glyph[]): string {
  const gaps = run.map((glyph, at) => (at ? gapBetween(run[at - 1], glyph) / glyph.size : Infinity))
  return run
    .map(({ text }, at) => {
      const gap = gaps[at]!
      const isSpread = CHINESE.test(text) && CHINESE.test(run[at - 1]?.text ?? '')
      const isWordGap = gap > WORD_GAP && !isSpread && Math.min(gaps[at - 1]!, gaps[at + 1] ?? Infinity) < gap * 0.6
      return gap > SPACED_OUT || isWordGap ? ` ${text}` : text
    })
    .join('')
    .replaceAll(HYPHEN, '-')
    .replace(/ +/g, ' ')
    .trim()
}

function piecesOf(glyphs: Glyph[]): Piece[] {
  const runs: Glyph[][] = []
  for (const glyph of glyphs) {
    const run = runs.at(-1)
    const last = run?.findLast(({ text }) => text.trim())
    const follows = last && isNear(last, glyph, SAME_LINE) && Math.abs(gapBetween(last, glyph)) < CELL_GAP * glyph.size
    if (follows || (run && !glyph.text.trim())) run!.push(glyph)
    else if (glyph.text.trim()) runs.push([glyph])
  }
  return runs.map((run, order) => {
    const { left, baseline, size } = run[0]!
    const { right } = run.findLast(({ text }) => text.trim())!
    const wordEnd = run.find(({ text }) => !text.trim() || CHINESE.test(text))?.left ?? right
    const firstWord = Math.max(wordEnd - left + BLANK * size, CHINESE.test(run[0]!.text) ? CHINESE_WORD * size : 0)
    return { text: textOf(run), left, right, baseline, size, firstWord, order }
  })
}

const isAboveOrBelow = (a: Piece, b: Piece) => a.left < b.right && b.left < a.right

function rowsOf(pieces: Piece[]): Row[] {
  const rows: Row[] = []
  for (const piece of pieces.toSorted((a, b) => b.baseline - a.baseline)) {
    const row = rows.at(-1) ?? []
    const isBeside = row.some((other) => isNear(other, piece, SAME_HEIGHT))
    if (
      (isBeside && !row.some((other) => isAboveOrBelow(other, piece))) ||
      (row[0] && isNear(row[0], piece, SAME_LINE))
    )
      row.push(piece)
    else rows.push([piece])
  }
  return rows.map((row) => row.toSorted((a, b) => a.left - b.left))
}

/** Lines of text, each with the one below it that the file wrote next. */
const textIn = (written: Piece[]) =>
  written.slice(1).flatMap((next, at): [Piece, Piece][] => {
    const line = written[at]!
    const step = (line.baseline - next.baseline) / line.size
    const isText = line.right - line.left > NARROWEST_COLUMN * line.size && isAboveOrBelow(line, next)
    return isText && next.order === line.order + 1 && step > SAME_HEIGHT && step < WIDEST_STEP ? [[line, next]] : []
  })

/** Upright strips beside text that no piece crosses, with their rows: the longest first, by the lines on both sides. */
function gapsIn(rows: Row[]) {
  const lines = textIn(rows.flat().toSorted((a, b) => a.order - b.order))
  const places = new Set(lines.flatMap(([line, next]) => [Math.ceil(line.right), Math.floor(next.left)]))
  const foot = rows.at(-1)?.every(({ text }) => PAGE_NUMBER.test(text)) ? 1 : 0 // it stands beside neither side
  const gaps = [...places].flatMap((place) => {
    const isLeft = ({ left }: Piece) => left < place
    const crossed = rows.flatMap((row, at) => (row.some((piece) => isLeft(piece) && place < piece.right) ? at : []))
    // Above or below columns, a table may have a gap at the same place: its rows were written from one side to the other.
    const isOfTable = (row: Row) =>
      row.some((piece, at) => at && isLeft(row[at - 1]!) && !isLeft(piece) && piece.order === row[at - 1]!.order + 1)
    return [...crossed, rows.length - foot].map((end, at) => {
      const start = at ? crossed[at - 1]! + 1 : 0
      const between = rows.slice(start, end)
      const from =
        start +
        Math.max(
          0,
          between.findIndex((row) => !isOfTable(row)),
        )
      const to = start + between.findLastIndex((row) => !isOfTable(row)) + 1
      const beside = rows.slice(from, to)
      const length = beside.filter((row) => row.some(isLeft)).length * beside.filter((row) => !row.every(isLeft)).length
      return { place, from, to, length }
    })
  })
  return gaps.filter(({ length }) => length > FEWEST_BREAKS ** 2).toSorted((a, b) => b.length - a.length)
}

/** Running text: the next line's first word had no room, and begins no sentence. */
function breaksIn(side: Piece[]): [Piece, Piece][] {
  const end = Math.max(...side.map(({ right }) => right))
  const breaks = textIn(side).filter(
    ([{ right }, next]) => !/^[\p{Lu}\d]/u.test(next.text) && end - right < next.firstWord,
  )
  return breaks.length >= FEWEST_BREAKS && breaks.length > rowsOf(side).length / 4 ? breaks : []
}

/** Texts beside each other, each as it was written, or nothing if these are the cells of a table or form. */
function columnsAt(place: number, pieces: Piece[]): Piece[][] | undefined {
  const written = pieces.toSorted((a, b) => a.order - b.order)
  const isLeft = ({ left }: Piece) => left < place
  const sides = [written.filter(isLeft), written.filter((piece) => !isLeft(piece))] as const
  const breaks = sides.map(breaksIn)
  const goes: Piece[][] = []
  for (const piece of written)
    if (goes.length && isLeft(goes.at(-1)![0]!) === isLeft(piece)) goes.at(-1)!.push(piece)
    else goes.push([piece])
  if (breaks.every(({ length }) => length)) return goes
  const isWhole = sides.every((side) => goes.some((go) => side.includes(go[0]!) && go.length > side.length * MOST))
  // Read across, its sentences would be torn. An answer of several lines has its question beside the first.
  const isTorn = breaks.some((lines, at) => {
    const beside = lines.map(
      (both) => both.filter((line) => sides[1 - at]!.some((other) => isNear(line, other, SAME_HEIGHT))).length,
    )
    return beside.filter((count) => count === 2).length > beside.filter((count) => count === 1).length
  })
  return isWhole && isTorn ? goes : undefined
}

/** In a line, a Chinese character is as wide as two letters. */
const placesOf = (text: string) => [...text].reduce((places, sign) => places + (CHINESE.test(sign) ? 2 : 1), 0)

/** As it looks: each piece begins at its own place. */
function lineOf(row: Row, edge: number, letter: number): string {
  return row.reduce((line, { text, left }) => {
    const room = Math.round((left - edge) / letter) - placesOf(line)
    return line + ' '.repeat(Math.max(line ? 2 : 0, room)) + text
  }, '')
}

const median = (numbers: number[]) => numbers.toSorted((a, b) => a - b)[numbers.length >> 1] ?? 0

function read(pieces: Piece[], letter: number): Line[] {
  const edge = Math.min(...pieces.map(({ left }) => left))
  const end = Math.max(...pieces.map(({ right }) => right))
  const page = rowsOf(pieces)
  const stepTo = (row?: Row, before?: Row) => (row && before ? before[0]!.baseline - row[0]!.baseline : 0)
  const usualStep = median(page.slice(1).map((row, at) => stepTo(row, page[at])))

  function asLine(row: Row, at: number, rows: Row[]): Line {
    const [{ left, right, size, firstWord, text }, isTable] = [row[0]!, row.length > 1]
    const step = stepTo(rows[at + 1], row) / usualStep
    // The page's foot stands apart, and a sentence may go on behind it.
    const isLast = rows[at + 2] && step > PARAGRAPH_STEP && step < WIDEST_STEP
    const isText = !isTable && !isLast && page.length > 1 && right - left > SHORTEST_LINE * size && !DOTS.test(text)
    return {
      text: lineOf(row, edge, letter),
      room: isText ? end - right : Infinity,
      firstWord: isTable ? 0 : firstWord,
    }
  }

  function readRows(rows: Row[]): Line[] {
    for (const { place, from, to } of gapsIn(rows)) {
      const columns = columnsAt(place, rows.slice(from, to).flat())
      if (columns)
        return [
          ...readRows(rows.slice(0, from)),
          ...columns.flatMap((column) => read(column, letter)),
          ...readRows(rows.slice(to)),
        ]
    }
    return rows.map(asLine)
  }

  return readRows(page)
}

/** What runs another way, such as a stamp across the page, is read by itself: no sentence goes on in it. */
export const linesOf = ({ glyphs, boxes }: Page): Line[] =>
  [...Map.groupBy(withSigns(glyphs, boxes), ({ angle }) => angle).values()].flatMap((along, at, { length }) => {
    const pieces = piecesOf(along)
    const lines = read(pieces, median(pieces.map(({ size }) => size)) / 2)
    const last = lines.at(-1)
    if (last && at < length - 1) last.room = Infinity
    return lines
  })

/** What begins a paragraph of its own, however full the line before it is. */
const BEGINNING =
  /^(第[\d一二三四五六七八九十百零]+[条章节款]|[（(]?[\d一二三四五六七八九十]{1,3}[)）.．、]|[•·●▪-]\s|[☐☑])/

/** Across the end of a line: no blank stands beside a Chinese character, behind a hyphen or within an address. */
const ONE_WORD = new RegExp(`${CHINESE.source}\n|\n${CHINESE.source}|\\S[-‐/@]\n`, 'u')

const WIDEST_INDENT = 8
const indentOf = ({ text }: Line) => text.search(/\S/)

/** The page's width breaks sentences, and two versions of a text break at other words. */
export function textOfLines(lines: Line[]): string {
  return lines.reduce((text, line, at) => {
    const before = lines[at - 1]
    if (!before) return line.text
    const next = line.text.trimStart()
    const shift = indentOf(line) - indentOf(before)
    const isBelow = Math.abs(shift) < WIDEST_INDENT && (shift < 2 || BEGINNING.test(before.text.trimStart()))
    if (before.room >= line.firstWord || !isBelow || BEGINNING.test(next)) return `${text}\n${line.text}`
    const isOneWord = ONE_WORD.test(`${text.slice(-2)}\n${next}`)
    return text + (isOneWord ? '' : ' ') + next
  }, '')
}

/** Without what stands at the top or the foot of several pages. */
export function withoutMargins(pages: Line[][]): Line[] {
  const sampleOf = (line?: Line) => line?.text.replace(/\d+/g, '0')
  const isMargin = (line: Line, place: 0 | -1) =>
    PAGE_NUMBER.test(line.text) || pages.filter((page) => sampleOf(page.at(place)) === sampleOf(line)).length > 1
  return pages.flatMap((page) =>
    page.filter((line, at) => !(at === 0 && isMargin(line, 0)) && !(at === page.length - 1 && isMargin(line, -1))),
  )
}
