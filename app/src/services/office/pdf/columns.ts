// Tells texts that stand beside each other on a page from the cells of a table or form.
import { isAboveOrBelow, isNear, type Piece, type Row, rowsOf, SAME_HEIGHT } from './pieces.ts'

/** In heights of a letter. What is narrower is a heading, say, or a label in a picture. */
const NARROWEST_COLUMN = 7
const WIDEST_STEP = 3
/** A side with fewer sentences that go on in its next line is a list. */
const FEWEST_BREAKS = 4
const MOST = 0.6
export const PAGE_NUMBER = /^[\d\s/第页共—-]+$/

/** A line of text, and the one below it. */
type TwoLines = [line: Piece, next: Piece]

const asWritten = (pieces: Piece[]) => pieces.toSorted((a, b) => a.order - b.order)
const count = <Item>(items: Item[], isCounted: (item: Item) => boolean) => items.filter(isCounted).length

/** The file wrote both one after the other. */
const linesOfText = (written: Piece[]) =>
  written.slice(1).flatMap((next, at): TwoLines[] => {
    const line = written[at]!
    const step = (line.baseline - next.baseline) / line.size
    const isBelow = isAboveOrBelow(line, next) && step > SAME_HEIGHT && step < WIDEST_STEP
    const isWide = line.right - line.left > NARROWEST_COLUMN * line.size
    return isBelow && isWide && next.order === line.order + 1 ? [[line, next]] : []
  })

/** Upright strips that no piece crosses at this place, from one row to another. */
function gapsAt(place: number, rows: Row[]) {
  const isLeft = ({ left }: Piece) => left < place
  const isCrossed = (row: Row) => row.some((piece) => isLeft(piece) && place < piece.right)
  // Above or below columns, a table may have a gap at the same place: its rows were written from one side to the other.
  const isOfTable = (row: Row) =>
    row.some((piece, at) => at && isLeft(row[at - 1]!) && !isLeft(piece) && piece.order === row[at - 1]!.order + 1)
  const crossed = [...rows.keys()].filter((at) => isCrossed(rows[at]!))
  return [0, ...crossed.map((at) => at + 1)].map((start, part) => {
    const end = crossed[part] ?? rows.length
    const from = rows.findIndex((row, at) => at >= start && !isOfTable(row))
    const to = rows.findLastIndex((row, at) => at < end && !isOfTable(row)) + 1
    const beside = rows.slice(from, to)
    const weight = count(beside, (row) => row.some(isLeft)) * count(beside, (row) => !row.every(isLeft))
    return { place, from, to, weight }
  })
}

/** Running text: the next line's first word had no room, and begins no sentence. */
function breaksIn(side: Piece[]): TwoLines[] {
  const end = Math.max(...side.map(({ right }) => right))
  const goesOn = ([{ right }, next]: TwoLines) => !/^[\p{Lu}\d☐☑]/u.test(next.text) && end - right < next.firstWord
  const breaks = linesOfText(side).filter(goesOn)
  return breaks.length >= FEWEST_BREAKS && breaks.length > rowsOf(side).length / 4 ? breaks : []
}

/** Whether sentences would be torn if one read across. An answer of several lines has its question beside the first. */
function isTorn(breaks: TwoLines[], otherSide: Piece[]): boolean {
  const hasNeighbour = (line: Piece) => otherSide.some((other) => isNear(line, other, SAME_HEIGHT))
  const neighbours = breaks.map((lines) => count(lines, hasNeighbour))
  return count(neighbours, (lines) => lines === 2) > count(neighbours, (lines) => lines === 1)
}

/** What was written without a change of sides, or nothing if these are cells. */
function textsBeside(place: number, pieces: Piece[]): Piece[][] | undefined {
  const isLeft = ({ left }: Piece) => left < place
  const written = asWritten(pieces)
  const [left, right] = [written.filter(isLeft), written.filter((piece) => !isLeft(piece))]
  const texts: Piece[][] = []
  for (const piece of written) {
    const text = texts.at(-1)
    if (text && isLeft(text[0]!) === isLeft(piece)) text.push(piece)
    else texts.push([piece])
  }
  const [leftBreaks, rightBreaks] = [breaksIn(left), breaksIn(right)]
  if (leftBreaks.length && rightBreaks.length) return texts
  const isWhole = (side: Piece[]) => texts.some((text) => side.includes(text[0]!) && text.length > side.length * MOST)
  if (isWhole(left) && isWhole(right) && (isTorn(leftBreaks, right) || isTorn(rightBreaks, left))) return texts
}

/** With the rows above and below them. Of the gaps between texts, that with most rows on both sides parts them. */
export function columnsIn(rows: Row[]) {
  const lines = linesOfText(asWritten(rows.flat()))
  const edges = new Set(lines.flatMap(([line, next]) => [Math.ceil(line.right), Math.floor(next.left)]))
  const isNumbered = rows.at(-1)?.every(({ text }) => PAGE_NUMBER.test(text)) // the number stands beside neither side
  const gaps = [...edges].flatMap((place) => gapsAt(place, isNumbered ? rows.slice(0, -1) : rows))
  const longGaps = gaps.filter(({ weight }) => weight > FEWEST_BREAKS ** 2)
  for (const { place, from, to } of longGaps.toSorted((a, b) => b.weight - a.weight)) {
    const texts = textsBeside(place, rows.slice(from, to).flat())
    if (texts) return { above: rows.slice(0, from), texts, below: rows.slice(to) }
  }
}
