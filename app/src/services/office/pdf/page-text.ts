// Puts the characters of a page together as a reader sees them: lines, words, and the columns of tables.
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
/** A sign that may not begin a line takes the last character along. */
const ROOM_AT_END = 2.1
const MOST = 0.6
/** A side with fewer sentences that go on in its next line is a list. */
const FEWEST_BREAKS = 3

/** Characters that follow each other on one line, without a gap. */
interface Piece {
  text: string
  left: number
  right: number
  baseline: number
  size: number
  /** How wide its first word is. */
  firstWord: number
  /** Its place among those that the file wrote. */
  order: number
}

/** What stands at one height, from left to right. */
type Row = Piece[]

export interface Line {
  text: string
  /** A sentence may go on in the next one. */
  isFull: boolean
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
    const wordEnd = run.findIndex(({ text }, at) => at && (!text.trim() || CHINESE.test(text)))
    const firstWord = (run[wordEnd - 1]?.right ?? right) - left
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

/** Upright strips that no piece crosses, with the rows beside them: the longest first, by the lines on both sides. */
function gapsIn(rows: Row[]) {
  const places = new Set(rows.flatMap((row) => row.map(({ right }) => right)))
  const gaps = [...places].flatMap((place) => {
    const crossed = rows.flatMap((row, at) => (row.some(({ left, right }) => left < place && place < right) ? at : []))
    return [...crossed, rows.length].map((to, at) => {
      const from = at ? crossed[at - 1]! + 1 : 0
      const beside = rows.slice(from, to)
      const onLeft = beside.filter(([first]) => first!.left < place).length
      const onRight = beside.filter((row) => row.at(-1)!.left >= place).length
      return { place, from, to, length: onLeft * onRight }
    })
  })
  return gaps.filter(({ length }) => length > FEWEST_BREAKS ** 2).toSorted((a, b) => b.length - a.length)
}

/** Lines of running text, each with the one that the file wrote next: its first word had no room, and begins no sentence. */
function breaksIn(side: Piece[]): [Piece, Piece][] {
  const end = Math.max(...side.map(({ right }) => right))
  const lines = side.flatMap((piece, at): [Piece, Piece][] => {
    const next = side[at + 1]
    return next && !isNear(piece, next, SAME_HEIGHT) ? [[piece, next]] : []
  })
  const breaks = lines.filter(
    ([{ left, right, order }, next]) =>
      next.order === order + 1 &&
      !/^[\p{Lu}\d]/u.test(next.text) &&
      right - left > NARROWEST_COLUMN * next.size &&
      end - right < next.firstWord + next.size / 2,
  )
  return breaks.length >= FEWEST_BREAKS && breaks.length > lines.length / 4 ? breaks : []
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

function read(pieces: Piece[], letter: number): Line[] {
  const edge = Math.min(...pieces.map(({ left }) => left))
  const end = Math.max(...pieces.map(({ right }) => right))
  const asLine = (row: Row): Line => {
    const { left, right, size } = row[0]!
    const isText = row.length === 1 && right - left > SHORTEST_LINE * size
    return { text: lineOf(row, edge, letter), isFull: isText && right > end - ROOM_AT_END * size }
  }
  const readRows = (rows: Row[]): Line[] => {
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
  return readRows(rowsOf(pieces))
}

/** What runs another way, such as a stamp across the page, is read by itself: no sentence goes on in it. */
export const linesOf = ({ glyphs }: Page): Line[] =>
  [...Map.groupBy(glyphs, ({ angle }) => angle).values()].flatMap((along, at, { length }) => {
    const pieces = piecesOf(along)
    const sizes = pieces.map(({ size }) => size).toSorted((a, b) => a - b)
    const lines = read(pieces, sizes[sizes.length >> 1]! / 2)
    const last = lines.at(-1)
    if (last && at < length - 1) last.isFull = false
    return lines
  })

/** What begins a paragraph of its own, however full the line before it is. */
const BEGINNING = /^(第[\d一二三四五六七八九十百零]+[条章节款]|[（(]?[\d一二三四五六七八九十]{1,3}[)）.．、]|[•·●▪-]\s)/

const CELLS = /\S {2,}\S/

/** The page's width breaks sentences, and two versions of a text break at other words. */
export function textOfLines(lines: Line[]): string {
  return lines.reduce((text, line, at) => {
    const before = lines[at - 1]
    if (!before) return line.text
    const next = line.text.trimStart()
    if (!before.isFull || BEGINNING.test(next) || CELLS.test(next)) return `${text}\n${line.text}`
    const isBetweenWords = /[\w,.;:!?)]$/.test(text) && /^[\w(]/.test(next)
    return text + (isBetweenWords ? ' ' : '') + next
  }, '')
}

const PAGE_NUMBER = /^[\d\s/第页共—-]+$/

/** Without what stands at the top or the foot of several pages. */
export function withoutMargins(pages: Line[][]): Line[] {
  const sampleOf = (line?: Line) => line?.text.replace(/\d+/g, '0')
  const isMargin = (line: Line, place: 0 | -1) =>
    PAGE_NUMBER.test(line.text) || pages.filter((page) => sampleOf(page.at(place)) === sampleOf(line)).length > 1
  return pages.flatMap((page) =>
    page.filter((line, at) => !(at === 0 && isMargin(line, 0)) && !(at === page.length - 1 && isMargin(line, -1))),
  )
}
