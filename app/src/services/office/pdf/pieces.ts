// Puts the characters of a page together: pieces of text, and the rows in which they stand.
import { CHINESE, type Glyph } from './pdfium.ts'

/** In heights of a letter, as are all sizes below. */
const CELL_GAP = 1
const SPACED_OUT = 0.35
export const WORD_GAP = 0.15
const SAME_LINE = 0.4
/** A value may stand a little higher than its label. */
export const SAME_HEIGHT = 0.65
const BLANK = 0.3
/** A sign that may not begin a line takes the last character along. */
const CHINESE_WORD = 2.1
/** So the library hands out one at the end of a line. */
const HYPHEN = '\x02'

/** Characters that follow each other on one line, without a gap. */
export interface Piece {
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
export type Row = Piece[]

export const isVisible = ({ text }: Glyph) => Boolean(text.trim())
const gapBetween = (left: Glyph, right: Glyph) => right.left - left.right
export const isNear = (a: Glyph | Piece, b: Glyph | Piece, share: number) =>
  Math.abs(a.baseline - b.baseline) < share * Math.max(a.size, b.size)
export const isAboveOrBelow = (a: Piece, b: Piece) => a.left < b.right && b.left < a.right

/** Characters that the file wrote one after the other, and that also stand so. */
function runsOf(glyphs: Glyph[]): Glyph[][] {
  const runs: Glyph[][] = []
  for (const glyph of glyphs) {
    const run = runs.at(-1)
    const last = run?.findLast(isVisible)
    const isNext = last && isNear(last, glyph, SAME_LINE) && Math.abs(gapBetween(last, glyph)) < CELL_GAP * glyph.size
    if (run && (isNext || !isVisible(glyph))) run.push(glyph)
    else if (isVisible(glyph)) runs.push([glyph])
  }
  return runs
}

/**
 * A sum may be printed with room between its digits: such a gap is as wide as those beside it, that between words is not.
 * Chinese characters are spread to fill their line.
 */
function textOf(run: Glyph[]): string {
  const gaps = run.map((glyph, at) => (at ? gapBetween(run[at - 1]!, glyph) / glyph.size : Infinity))
  const withBlanks = run.map(({ text }, at) => {
    const gap = gaps[at]!
    const isSpread = CHINESE.test(text) && CHINESE.test(run[at - 1]?.text ?? '')
    const isWiderThanNext = Math.min(gaps[at - 1]!, gaps[at + 1] ?? Infinity) < gap * 0.6
    const isBetweenWords = gap > SPACED_OUT || (gap > WORD_GAP && isWiderThanNext && !isSpread)
    return isBetweenWords ? ` ${text}` : text
  })
  return withBlanks.join('').replaceAll(HYPHEN, '-').replace(/ +/g, ' ').trim()
}

export const piecesOf = (glyphs: Glyph[]): Piece[] =>
  runsOf(glyphs).map((run, order) => {
    const { left, baseline, size } = run[0]!
    const { right } = run.findLast(isVisible)!
    const wordEnd = run.find((glyph) => !isVisible(glyph) || CHINESE.test(glyph.text))?.left ?? right
    const firstWord = Math.max(wordEnd - left + BLANK * size, CHINESE.test(run[0]!.text) ? CHINESE_WORD * size : 0)
    return { text: textOf(run), left, right, baseline, size, firstWord, order }
  })

/** From the top down. */
export function rowsOf(pieces: Piece[]): Row[] {
  const rows: Row[] = []
  for (const piece of pieces.toSorted((a, b) => b.baseline - a.baseline)) {
    const row = rows.at(-1) ?? []
    const isInLine = row[0] && isNear(row[0], piece, SAME_LINE)
    const isBeside = row.some((other) => isNear(other, piece, SAME_HEIGHT))
    if (isInLine || (isBeside && !row.some((other) => isAboveOrBelow(other, piece)))) row.push(piece)
    else rows.push([piece])
  }
  return rows.map((row) => row.toSorted((a, b) => a.left - b.left))
}
