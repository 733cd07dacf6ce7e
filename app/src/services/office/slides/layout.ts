// Finds room for what is on a slide: smaller letters for more of it, and a further slide for what is left then.
import { refuse } from '../format.ts'
import { fitColumns, textWidth } from '../text-width.ts'
import { type Block, isEmpty, type Line, type Run, type Slide, type Visual } from './deck.ts'

/** In inches, like every length here. */
export interface Box {
  x: number
  y: number
  w: number
  h: number
}

export interface Placed {
  box: Box
  /** Of the letters, in points. */
  size: number
  lines?: Line[]
  visual?: Visual
  /** Of a table. */
  widths?: number[]
  heights?: number[]
}

/**
 * Several pages can come from one slide; they share its title and kind.
 */
export interface Page {
  slide: Slide
  placed: Placed[]
}

/**
 * Ends at 6.75, which leaves the footer at 6.98 free.
 */
export const BODY: Box = { x: 0.75, y: 1.5, w: 11.83, h: 5.25 }
/** Below the title of the first slide. */
const BYLINE: Box = { x: 1.2, y: 4.4, w: 10.9, h: 1.6 }
/**
 * From large to small, because `layOut` takes the first that fits.
 */
const SIZES = [24, 22, 20, 18, 16]
/** What goes on over a further slide needn't be as small as it could. */
const CONTINUED_SIZE = 18
const GAP = 0.35
const MIN_VISUAL_HEIGHT = 2.2
const MIN_WIDTH_BESIDE = 7

export const LINE_SPACING = 1.2
export const INDENT_EMS = 1.4
/** A line of this font is higher than its letters, and words don't fill it to the edge. */
const LINE_HEIGHT = 1.35 * LINE_SPACING
const FILLED = 0.94
export const CELL_MARGIN = 0.1

/**
 * Used for measuring here and for drawing in make.ts, so that both agree: 10.8 points after
 * letters of 24.
 */
export const spaceAfter = (size: number) => size * 0.45

const inches = (points: number) => points / 72
const textOfRuns = (runs: Run[]) => runs.map(({ text }) => text).join('')

function rowCount(text: string, width: number, size: number): number {
  // The width in units of `textWidth`. A box 11.83 wide holds about 33 of them at 24 points, so 40
  // Chinese characters take two rows. An empty line still counts as one.
  const available = (width * 72 * FILLED) / size
  return text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(textWidth(line) / available)), 0)
}

function lineHeight({ runs, level, mark }: Line, width: number, size: number): number {
  // A mark takes up one more step of indent than the level alone. One row at 24 points comes to
  // 38.88 + 10.8 points, or 0.69 inches, so seven such lines fit the body.
  const indent = inches(size * INDENT_EMS) * (level + (mark ? 1 : 0))
  return inches(rowCount(textOfRuns(runs), width - indent, size) * size * LINE_HEIGHT + spaceAfter(size))
}

/** How many of the heights fit. */
function countFitting(heights: number[], available: number): number {
  let used = 0
  // Stops at the first height that goes over, so nothing later is pulled forward. Heights of 2, 2
  // and 2 with 5 available give 2.
  const over = heights.findIndex((height) => (used += height) > available)
  return over < 0 ? heights.length : over
}

interface Fitted {
  placed: Placed[]
  /** Where the next thing may begin. */
  end: number
  /**
   * What found no room, in the shape of a block so that it can be placed again on the next page.
   */
  rest: Block
}

function placeTable(visual: Visual & { kind: 'table' }, box: Box, letters: number): Fitted {
  // Two points below the text around it, within 12 and 18: letters of 24 give 18, letters of 16
  // give 14.
  const size = Math.max(12, Math.min(18, letters - 2))
  const texts = visual.rows.map((row) => row.map(textOfRuns))
  const { widths } = fitColumns(texts, box.w, inches(size * 1.1), 3 * CELL_MARGIN)
  const heights = visual.rows.map((row) => {
    // Rows are counted with the final column widths, and the cell with the most of them sets the
    // height of its row.
    const lines = row.map((cell, at) => rowCount(textOfRuns(cell), widths[at]! - 2 * CELL_MARGIN, size))
    return inches(Math.max(...lines) * size * 1.35) + 2 * CELL_MARGIN
  })
  const count = countFitting(heights, box.h)
  const [head, ...rows] = visual.rows
  const rest = visual.rows.slice(count)
  // A header is never left without a row under it; the whole table waits for the next page
  // instead.
  if (count < 2 && rows.length) return { placed: [], end: box.y, rest: { lines: [], visuals: [visual] } }
  const height = heights.slice(0, count).reduce((sum, each) => sum + each, 0)
  return {
    placed: [
      {
        box: { ...box, h: height },
        size,
        widths,
        heights: heights.slice(0, count),
        visual: { ...visual, rows: visual.rows.slice(0, count) },
      },
    ],
    end: box.y + height + GAP,
    rest: { lines: [], visuals: rest.length ? [{ ...visual, rows: [head!, ...rest] }] : [] },
  }
}

function placeText(lines: Line[], box: Box, size: number): Fitted {
  const heights = lines.map((line) => lineHeight(line, box.w, size))
  const count = countFitting(heights, box.h)
  const height = heights.slice(0, count).reduce((sum, each) => sum + each, 0)
  return {
    placed: count ? [{ box: { ...box, h: height }, size, lines: lines.slice(0, count) }] : [],
    end: count ? box.y + height + GAP / 2 : box.y,
    rest: { lines: lines.slice(count), visuals: [] },
  }
}

/**
 * The lower edge stays where it is. The height can drop below zero when a gap passes that edge,
 * and then `countFitting` finds room for nothing.
 */
const below = (box: Box, y: number): Box => ({ ...box, y, h: box.y + box.h - y })
const halves = (box: Box, count: number): Box[] => {
  // Two parts of a body 11.83 wide get 5.74 each. With a count of zero the list is simply empty.
  const w = (box.w - GAP * (count - 1)) / count
  return Array.from({ length: count }, (_, at) => ({ ...box, x: box.x + at * (w + GAP), w }))
}

/** Beside them stands text only where there is the width for both. */
function isBeside({ lines, visuals }: Block, box: Box): boolean {
  const isUpright = (visual: Visual) =>
    visual.kind === 'chart' || (visual.kind === 'picture' && visual.picture.width < visual.picture.height * 2.2)
  // Parts of a split body are at most 5.74 wide and so never reach `MIN_WIDTH_BESIDE`: in columns
  // the visuals stand below the text.
  return lines.length > 0 && visuals.length > 0 && visuals.every(isUpright) && box.w >= MIN_WIDTH_BESIDE
}

function place(block: Block, box: Box, size: number): Fitted {
  if (isBeside(block, box)) {
    const [left, right] = halves(box, 2) as [Box, Box]
    // The visuals share the height of the right half evenly. All are placed at once, so only text
    // can be left for another page.
    const h = (right.h - GAP * (block.visuals.length - 1)) / block.visuals.length
    const text = placeText(block.lines, left, size)
    const visuals = block.visuals.map((visual, at) => ({
      visual,
      size,
      box: { ...right, y: right.y + at * (h + GAP), h },
    }))
    return { placed: [...text.placed, ...visuals], end: box.y + box.h, rest: text.rest }
  }
  const { placed, rest, ...text } = placeText(block.lines, box, size)
  let { end } = text
  const figures: Visual[] = []
  // Tables follow the text in their order. Once anything is left over, later tables join it rather
  // than overtake it, and charts and pictures wait until the tables are done.
  for (const visual of block.visuals) {
    if (visual.kind !== 'table') figures.push(visual)
    else if (!isEmpty(rest)) rest.visuals.push(visual)
    else {
      const table = placeTable(visual, below(box, end), size)
      placed.push(...table.placed)
      rest.visuals.push(...table.rest.visuals)
      end = table.end
    }
  }
  if (!figures.length) return { placed, end, rest }
  // Charts and pictures go side by side in what remains, or all move on together when that is
  // lower than `MIN_VISUAL_HEIGHT` or something before them is unfinished.
  if (!isEmpty(rest) || below(box, end).h < MIN_VISUAL_HEIGHT) rest.visuals.push(...figures)
  else
    placed.push(
      ...halves(below(box, end), figures.length).map((half, at) => ({ box: half, size, visual: figures[at]! })),
    )
  return { placed, end: box.y + box.h, rest }
}

function fill(slide: Slide, size: number, height = BODY.h): { placed: Placed[]; rest: Slide } {
  const body = { ...BODY, h: height }
  const lead = place(slide.lead, body, size)
  // Columns begin only when the lead is placed in full; until then they are handed on untouched.
  const area = below(body, lead.end)
  const columns = isEmpty(lead.rest)
    ? halves(area, slide.columns.length).map((box, at) => place(slide.columns[at]!, box, size))
    : slide.columns.map((rest): Fitted => ({ placed: [], end: area.y, rest }))
  // If one column has something left, the empty ones are kept too, so that each stays in its place
  // on the next page. The notes are emptied, which keeps them to the first page.
  const rests = columns.map(({ rest }) => rest)
  return {
    placed: [lead, ...columns].flatMap(({ placed }) => placed),
    rest: { ...slide, lead: lead.rest, columns: rests.every(isEmpty) ? [] : rests, notes: [] },
  }
}

const isDone = ({ lead, columns }: Slide) => isEmpty(lead) && !columns.length

/** Null when something doesn't fit on any. */
function pagesOf(slide: Slide, height: number): Page[] | null {
  const { placed, rest } = fill(slide, CONTINUED_SIZE, height)
  // With nothing placed, the next page would be given the same content again, so the recursion
  // ends here. The null then passes up through every page before it.
  if (!placed.length) return null
  const others = isDone(rest) ? [] : pagesOf(rest, height)
  return others && [{ slide, placed }, ...others]
}

export function layOut(slide: Slide): Page[] {
  const { lines } = slide.lead
  if (slide.kind !== 'content') return [{ slide, placed: lines.length ? [{ box: BYLINE, size: 20, lines }] : [] }]
  // The largest size that leaves nothing over wins, and the slide stays a single page.
  const whole = SIZES.map((size) => fill(slide, size)).find(({ rest }) => isDone(rest))
  if (whole) return [{ slide, placed: whole.placed }]
  const pages = pagesOf(slide, BODY.h)
  if (!pages) refuse(`幻灯片「${slide.title}」里有一段文字或一行表格太长，一页放不下：拆成几条要点`)
  // As many pages as it takes, evenly filled: none is left with a single line, nor with the total of a table that fits.
  const lower = [0.6, 0.7, 0.8, 0.9].map((share) => pagesOf(slide, BODY.h * share))
  // Lower pages count only if they need no more of them than full ones. Content of 5.5 inches may
  // go on two pages of up to 3.15 instead of a full one and a lone line.
  const asFew = [...lower.filter((each) => each?.length === pages.length), pages] as Page[][]
  // A table cut in two counts twice, so the smallest number means the fewest cuts. Among equals
  // the lowest share comes first.
  const visualsIn = (each: Page[]) => each.flatMap(({ placed }) => placed.filter(({ visual }) => visual)).length
  const fewest = Math.min(...asFew.map(visualsIn))
  return asFew.find((each) => visualsIn(each) === fewest)!
}
