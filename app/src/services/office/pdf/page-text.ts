// Puts the characters of a page together as a reader sees them: lines, words, and the columns of tables.
import { CHINESE, type Glyph, type Page } from './pdfium.ts'

/** Characters that follow each other on one line, without a gap. */
type Run = Glyph[]

/** In heights of a character. */
const CELL_GAP = 1
const SPACED_OUT = 0.35
const WORD_GAP = 0.15
const SAME_LINE = 0.4
/** A page with columns begins anew at its top once or twice. One that does so more often was written field by field. */
const MOST_COLUMNS = 3
const WIDEST_GAP_CHARS = 24
/** Of running text: what is narrower is a heading, say, or a label in a picture. */
const SHORTEST_LINE = 15
/** Of the page's: what is wider has nothing beside it. */
const WIDEST_COLUMN = 0.8
/** A sign that may not begin a line takes the last character along. */
const ROOM_AT_END = 2.1

const gapBetween = (left?: Glyph, right?: Glyph) => (left && right ? right.left - left.right : 0)
const endOf = (run: Run) => run.findLast(({ text }) => text.trim())!
const isOnLine = (a: Glyph, b: Glyph) => Math.abs(a.baseline - b.baseline) < SAME_LINE * Math.max(a.size, b.size)

function runsOf(glyphs: Glyph[]): Run[] {
  const runs: Run[] = []
  for (const glyph of glyphs) {
    if (!glyph.text.trim()) {
      runs.at(-1)?.push(glyph)
      continue
    }
    const last = runs.at(-1)?.findLast(({ text }) => text.trim())
    const gap = gapBetween(last, glyph)
    const follows = last && isOnLine(last, glyph) && Math.abs(gap) < CELL_GAP * glyph.size
    if (follows) runs.at(-1)!.push(glyph)
    else runs.push([glyph])
  }
  return runs
}

/**
 * A sum may be printed with room between its digits: such a gap is as wide as those beside it, that between words is not.
 * Chinese characters are spread to fill their line.
 */
function textOf(run: Run): string {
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

function lineOf(runs: Run[]): string {
  const ordered = runs.toSorted(([a], [b]) => a!.left - b!.left)
  return ordered.reduce((line, run, at) => {
    const gap = gapBetween(ordered[at - 1]?.at(-1), run[0]) / (run[0]!.size / 2)
    return line + ' '.repeat(at ? Math.min(WIDEST_GAP_CHARS, Math.max(2, Math.round(gap))) : 0) + textOf(run)
  }, '')
}

export interface Line {
  text: string
  /** A sentence may go on in the next one. */
  isFull: boolean
}

const isAboveOrBelow = (a: Run, b: Run) => a[0]!.left < endOf(b).right && b[0]!.left < endOf(a).right

/** Where a value stands a little higher than its label, something between the two may still join them to one line. */
function groupLines(runs: Run[]): Run[][] {
  const lines: Run[][] = []
  for (const run of runs) {
    const line = lines.at(-1) ?? []
    const isNextTo = (other: Run) => isOnLine(endOf(other), run[0]!)
    const isJoined = line.some(isNextTo) && !line.some((other) => isAboveOrBelow(other, run))
    if (isJoined || (line[0] && isOnLine(line[0][0]!, run[0]!))) line.push(run)
    else lines.push([run])
  }
  return lines
}

const isLong = (piece: Run[]) =>
  piece.reduce((width, run) => width + run.at(-1)!.right - run[0]!.left, 0) > SHORTEST_LINE * piece[0]![0]!.size

/** The values of a form are often written after all its labels, and belong beside them. Columns of text stay apart. */
function inReadingOrder(runs: Run[], isFilledIn: boolean): Run[][] {
  const written = groupLines(runs)
  const byHeight = groupLines(runs.toSorted(([a], [b]) => b!.baseline - a!.baseline))
  const pieceOf = new Map(written.flatMap((piece) => piece.map((run) => [run, piece])))
  const joined = byHeight
    .map((line) => [...new Set(line.map((run) => pieceOf.get(run)!))])
    .filter((pieces) => pieces.length > 1)
  const columns = joined.filter((pieces) => pieces.filter(isLong).length > 1)
  if (columns.length > joined.length * 0.3) return written
  const climbs = runs.filter(([glyph], at) => at && glyph!.baseline > runs[at - 1]![0]!.baseline + glyph!.size).length
  const width = Math.max(...runs.map((run) => endOf(run).right)) - Math.min(...runs.map(([glyph]) => glyph!.left))
  // A form has one line below the other. The lines of columns stand out of step, or alone in theirs.
  const ofColumns = byHeight.filter((line, at) => {
    const [{ left, baseline, size }] = line[0] as [Glyph]
    const above = byHeight[at - 1]?.[0]?.[0]
    const isAlone = line.length === 1 && isLong(line) && endOf(line[0]!).right - left < WIDEST_COLUMN * width
    return isAlone || (above && above.baseline - baseline < size)
  })
  // Of a few lines on their side the library hands out the last one first.
  const isScattered = climbs > MOST_COLUMNS || climbs >= written.length / 2
  return isFilledIn || isScattered || joined.length > ofColumns.length ? byHeight : written
}

function linesAlong(glyphs: Glyph[], isFilledIn: boolean): Line[] {
  const runs = runsOf(glyphs)
  const end = Math.max(...runs.map((run) => run.at(-1)!.right))
  return inReadingOrder(runs, isFilledIn).map((line) => {
    const [{ left }, { right, size }] = [line[0]![0]!, line[0]!.at(-1)!]
    const isText = line.length === 1 && right - left > SHORTEST_LINE * size
    return { text: lineOf(line), isFull: isText && right > end - ROOM_AT_END * size }
  })
}

/** What runs another way, such as a stamp across the page, is read by itself: no sentence goes on in it. */
export const linesOf = ({ glyphs, isFilledIn }: Page): Line[] =>
  [...Map.groupBy(glyphs, ({ angle }) => angle).values()].flatMap((along, at, { length }) => {
    const lines = linesAlong(along, isFilledIn)
    const last = lines.at(-1)
    if (last && at < length - 1) last.isFull = false
    return lines
  })

/** What begins a paragraph of its own, however full the line before it is. */
const BEGINNING = /^(第[\d一二三四五六七八九十百零]+[条章节款]|[（(]?[\d一二三四五六七八九十]{1,3}[)）.．、]|[•·●▪-]\s)/

/** The page's width breaks sentences, and two versions of a text break at other words. */
export function textOfLines(lines: Line[]): string {
  return lines.reduce((text, line, at) => {
    const before = lines[at - 1]
    if (!before) return line.text
    if (!before.isFull || BEGINNING.test(line.text)) return `${text}\n${line.text}`
    const isBetweenWords = /[\w,.;:!?)]$/.test(text) && /^[\w(]/.test(line.text)
    return text + (isBetweenWords ? ' ' : '') + line.text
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
