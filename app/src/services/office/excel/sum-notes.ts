// What the columns of a sheet come to: a model adds up no long one without a slip.
import { SSF, utils } from '@e965/xlsx'
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { readCellText } from './cell-text.ts'
import { type SumRow, sumColumns } from './column-sums.ts'
import type { Place } from './table-file.ts'

/**
 * Tested on what labelIn leaves. 累计 counts only at the end, before anything but letters: 本年累计 is a
 * total, 累计折旧 is not. Likewise max and min must be the whole label.
 */
const TOTAL =
  /^(合计|总计|小计|共计|平均|最[高低大小]|average|((sub|grand)-?)?total)|^(max|min)(imum)?$|(合计|总计|小计|共计|累计|汇总|total)[^\p{L}]*$/iu
const PART = /^(其中|ofwhich)/i
/**
 * Spaces go, and all from a bracket or colon that isn't the first character: 其中：食品 becomes 其中, and
 * "of which" becomes the "ofwhich" that PART expects.
 */
const labelIn = ({ cell }: Place) => textOf(cell.v).replace(/\s|(?<=.)[（(:：].*/gs, '')

/** Many totals have no name, but each is calculated from its own column. */
function isCalculatedTotal({ cell, column }: Place): boolean {
  const [, ranges = ''] =
    /^(?:SUM(?:IFS?|PRODUCT)?|SUBTOTAL|AVERAGE|MAX|MIN|COUNTA?)\((.+)\)$/is.exec(cell.f ?? '') ?? []
  const name = utils.encode_col(column)
  // In column B, SUM($B$2:$B$9) matches. SUM(C2:F2) adds along a row and doesn't; the lookbehind
  // turns down AB2:AB9 and ranges of another sheet, as in Data!B2:B9. Without a matching formula,
  // ranges is empty and nothing matches.
  return new RegExp(`(?<![!\\w])${name}\\d+:${name}\\d`).test(ranges.replaceAll('$', ''))
}

/**
 * Two years in sequence are enough for countUp, as in 2023, 2024; other numbers need three, as in
 * 1, 2, 3.
 */
const isYear = (number: number) => Number.isInteger(number) && number >= 1950 && number <= 2100
/** As years do above their columns, and the days of a month. */
const countUp = (numbers: number[]) =>
  numbers.length > (isYear(numbers[0]!) ? 1 : 2) && numbers.every((number, at) => number === numbers[0]! + at)

function numberIn({ cell }: Place, isText: boolean): number | undefined {
  const { value, format = '' } = isText ? readCellText(textOf(cell.v)) : { value: cell.v, format: textOf(cell.z) }
  // Percentages and dates are numbers to the library too, but adding them up means nothing.
  const isNumber = typeof value === 'number' && cell.t !== 'z' && !format.includes('%') && !SSF.is_date(format)
  return isNumber ? value : undefined
}

const MAX_ROWS_NAMED = 10
function rowNames(rows: number[]): string {
  // A row can be a total in several columns, but is named once.
  const all = [...new Set(rows)].sort((one, other) => one - other)
  return `第 ${all.slice(0, MAX_ROWS_NAMED).join('、')}${all.length > MAX_ROWS_NAMED ? `…等 ${all.length}` : ''} 行`
}

/**
 * Fourteen digits drop the noise of binary fractions: 0.1 + 0.2 shows as 0.3.
 */
const shownSum = (sum: number) => Number(sum.toPrecision(14)).toLocaleString('en-US', { maximumFractionDigits: 10 })

/** The rows of a sheet with their numbers, the names of its columns, and the rows that are calculated from those above. */
function readRows(rows: Place[][], isText: boolean) {
  const summed: SumRow[] = []
  const headings = new Map<number, string>()
  const calculated: number[] = []
  let [lastRow, isFirst] = [0, true]
  let titled = new Set<number>()
  for (const places of rows) {
    const row = places[0]!.row + 1
    // A skipped row begins a new table, which may have its own heading. The names in headings
    // stay, as the first one found for a column is kept.
    if (row > lastRow + 1) [isFirst, titled] = [true, new Set()]
    lastRow = row
    const cells = places.map((place) => ({ place, number: numberIn(place, isText) }))
    const numbered = cells.flatMap(({ place, number }) => (number === undefined ? [] : [{ place, number }]))
    // Looks at the rows before this one, since titled grows further down. Two of three numbered
    // columns are enough (4 > 3).
    const isTitled = numbered.filter(({ place }) => titled.has(place.column)).length * 2 > numbered.length
    const numbers = isFirst ? numbered.map(({ number }) => number) : []
    // Below text headings, 1, 2, 3 are amounts, but 2023, 2024 still head their columns.
    const isHeading = countUp(numbers) && (!isTitled || isYear(numbers[0]!))
    // Years that don't count up, such as 2020 and 2024, or a single one: the row gives names and
    // is also summed, marked like a total.
    const mayBeHeading = !isTitled && numbers.length > 0 && numbers.every(isYear) // or the first amount of a list without one
    for (const { place, number } of cells) {
      if (!isHeading && !mayBeHeading && (number !== undefined || place.cell.t !== 's')) continue
      titled.add(place.column)
      if (!headings.has(place.column)) headings.set(place.column, oneLine(place.cell.v))
    }
    const items = isHeading ? [] : numbered.filter(({ place }) => !isCalculatedTotal(place))
    if (items.length) {
      // Text to the right of the last number is a remark, not a label.
      const lastColumn = items.at(-1)!.place.column
      const labels = cells
        .filter(({ place, number }) => number === undefined && place.column < lastColumn)
        .map(({ place }) => labelIn(place))
      summed.push({
        row,
        numbers: new Map(items.map(({ place, number }) => [place.column, number])),
        isFirst,
        isCalledTotal: mayBeHeading || items.length < numbered.length || labels.some((label) => TOTAL.test(label)),
        isCalledPart: labels.some((label) => PART.test(label)),
      })
    }
    if (!isHeading && items.length < numbered.length) calculated.push(row)
    // Titles and headings leave this true, so the first row with amounts is still to come; so does
    // a row with nothing but calculated totals.
    isFirst = !items.length
  }
  return { summed, headings, calculated }
}

/** The sum of each column, and the rows that are in none. */
export function sumNotes(rows: Place[][], isText: boolean): { left: string; notes: string[] } {
  const { summed, headings, calculated } = readRows(rows, isText)
  // A column with a single number needs no sum.
  const sums = [...sumColumns(summed)]
    .filter(([, { count, doubtful }]) => count + doubtful.length > 1)
    .sort(([one], [other]) => one - other)
  const totals = [...calculated, ...sums.flatMap(([, { totals }]) => totals)]
  const notes = sums.map(([column, { sum, count, doubtful }]) => {
    // Kept out of the sum, but told with both results: 250 without a doubtful 100, and 350 with
    // it.
    const more = doubtful.reduce((sum, { number }) => sum + number, 0)
    const doubt = doubtful.length
      ? `，没有算${rowNames(doubtful.map(({ row }) => row))}的 ${shownSum(more)}，它像是合计或表头；算上是 ${shownSum(sum + more)}`
      : ''
    return `${utils.encode_col(column)} ${headings.get(column) ?? ''} = ${shownSum(sum)}（${count} 个数${doubt}）`
  })
  return { left: totals.length ? `，不含${rowNames(totals)}的合计` : '', notes }
}
