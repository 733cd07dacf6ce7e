// Writes a new workbook: its cells with the results of their formulas, its look, and its charts.
import { type Cell as BookCell, encodeCol, Workbook, type Worksheet } from '@cj-tech-master/excelts'
import { installChartSupport } from '@cj-tech-master/excelts/chart'
import { SSF } from '@e965/xlsx'
import { fieldsOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { CHART_COLORS, COLORS, FONT } from '../design.ts'
import { type Options, refuse } from '../format.ts'
import { isChineseText, textWidth } from '../text-width.ts'
import { displayNumber, FORMATS, formatOf, isIdentifier, isNumberFormat } from './cell-text.ts'
import { checkSheets } from './changes.ts'
import { amountIn, isFormula, readEntry } from './entry.ts'
import { calculate, LEFT_TO_PROGRAM } from './formula.ts'
import { summedBy } from './references.ts'
import { type Column, type Sheet, TOTALS } from './sheet-sources.ts'

/**
 * Excel takes no longer names for sheets; a number added for uniqueness has to fit in it too.
 */
const MAX_SHEET_NAME_CHARS = 31
const MIN_COLUMN_CHARS = 8
/**
 * Counted in digits, before the padding. What is longer wraps, and its row grows.
 */
const MAX_COLUMN_CHARS = 50
/** A sum has room for one more digit, or it would show as `###`. */
const COLUMN_PADDING = 5
/**
 * A cell of n lines needs n * 17 + 4 points, so that one line comes to just the 21 of a plain row,
 * and two lines, at 38, outgrow the header's 26.
 */
const LINE_POINTS = 17
const ROW_POINTS = 21
const HEADER_POINTS = 26
/** Below a longer table nobody would find the charts. */
const MAX_ROWS_ABOVE_CHARTS = 20
/** An A4 page takes about this many characters upright. */
const UPRIGHT_PAGE_CHARS = 90

/**
 * Puts full opacity in front of the six digits that the design has.
 */
const argb = (color: string) => ({ argb: `FF${color}` })
const fill = (color: string) => ({ type: 'pattern', pattern: 'solid', fgColor: argb(color) }) as const
const edge = { style: 'thin', color: argb(COLORS.line) } as const
const border = { top: edge, bottom: edge, left: edge, right: edge }

const HIGHLIGHTS: Record<string, [text: string, background: string]> = {
  red: ['9C0006', 'FFC7CE'],
  yellow: ['7F6000', 'FFEB9C'],
  green: ['006100', 'C6EFCE'],
}
/**
 * The longer operators stand first, or `<=5` would be read as `<` with the operand `=5`.
 */
const CONDITION = /^(<=|>=|<>|<|>|=)\s*(.+)$/

/** Workbooks count in digits. */
const widthOf = (text: string) => Math.ceil(textWidth(text) * 2)

/**
 * Replaces the characters that Excel refuses in sheet names, and falls back to `Sheet` when
 * nothing is left. A name that is taken gets a number: a second `Sales` becomes `Sales (2)`. This
 * sees just the sheets already in the book, so each must be added before the next one is named.
 */
function sheetNameOf(wanted: string, book: Workbook): string {
  const name =
    wanted
      .replace(/[[\]:*?/\\\r\n]/g, ' ')
      .replace(/^'+|'+$/g, '')
      .trim() || 'Sheet'
  for (let number = 1; ; number++) {
    const ending = number > 1 ? ` (${number})` : ''
    // Cuts the name and not the ending: with ` (2)`, 27 characters of a long name remain.
    const unique = name.slice(0, MAX_SHEET_NAME_CHARS - ending.length) + ending
    if (!book.getWorksheet(unique)) return unique
  }
}

/** For a column without a format: long numbers show all digits, and those with decimals line up unless that hides some. */
function plainFormat(cells: BookCell[]): string | undefined {
  const numbers = cells.filter(isNumber)
  // Whole numbers need `0` just where the general format would turn one into an exponent. A column
  // without numbers also ends here, without a format.
  if (numbers.every((cell) => Number.isInteger(valueIn(cell))))
    return numbers.some((cell) => /E/.test(shownText(valueIn(cell)))) ? '0' : undefined
  // One written 0.125 leaves the whole column without the common format, while 1.5 and 20 get it.
  return numbers.some(({ value }) => /^-?\d+\.\d{3}/.test(String(value))) ? undefined : FORMATS.number
}

/**
 * Each condition becomes a formula about the first cell, and its relative address moves along over
 * the range. For B2, `<0` gives `AND(B2<>"",B2<0)`; without the first part empty cells would count
 * as 0, and `<1` would color them.
 */
function addHighlights(sheet: Worksheet, { header, highlight = {} }: Column, first: string, range: string) {
  const rules = Object.entries(highlight).map(([condition, color], at) => {
    const [, operator, operand = ''] = CONDITION.exec(condition.trim()) ?? []
    const [text, background] = HIGHLIGHTS[color] ?? []
    if (!operator || !text || !background)
      refuse(`「${header}」列的 highlight 要像 {"<0": "red"}。颜色：${Object.keys(HIGHLIGHTS).join(' ')}`)
    // Numbers and percentages stay bare. Other operands are texts, which formulas want in quotes,
    // with those inside doubled.
    const compared = /^-?[\d.]+%?$/.test(operand) ? operand : `"${operand.replaceAll('"', '""')}"`
    return {
      type: 'expression' as const,
      priority: sheet.conditionalFormattings.length * 100 + at + 1, // each has its own
      formulae: [`AND(${first}<>"",${first}${operator}${compared})`],
      style: { font: { color: argb(text) }, fill: { ...fill(background), bgColor: argb(background) } },
    }
  })
  if (rules.length) sheet.addConditionalFormatting({ ref: range, rules })
}

/** In such a column clause 1.10 comes after 1.9. */
const NUMBERED = /[编序型款项条]号$|条款$|章节$|版本$|^(no|wbs|version)\b/i

function fillSheet(sheet: Worksheet, { columns, rows, formats }: Sheet) {
  // All sheets exist before the first is filled, so a formula may name one that comes later.
  const names = sheet.workbook.worksheets.map(({ name }) => name)
  if (columns.length) sheet.addRow(columns.map(({ header }) => header))
  // 2 below a header, and 1 in a sheet without columns.
  const first = sheet.rowCount + 1
  // A row may be longer than the list of columns; what sticks out is treated as a column with an
  // empty header.
  const width = rows.reduce((most, row) => Math.max(most, row.length), columns.length)
  const isSummedUp = summedBy(rows.flat().filter(isFormula))
  for (let at = 0; at < width; at++) {
    const column = columns[at] ?? { header: '' }
    const letter = encodeCol(at)
    const format = column.format && formatOf(column.format)
    // The column's formula fills the cells that a row leaves out or has as null.
    const cells = rows.map((row) => row[at] ?? column.formula ?? null)
    // A count takes texts as well, so it does not ask for numbers.
    const hasTotal = column.total && column.total !== 'count'
    const summed = cells.map((_, index) => hasTotal || isSummedUp(letter, first + index))
    const written = cells.map((cell, index) => (summed[index] || isNumberFormat(format ?? '') ? amountIn(cell) : cell))
    const isNumbered = !format && NUMBERED.test(column.header)
    // One identifier makes the whole column text, unless something adds up a cell of it. Under a
    // numbered header the string `1.10` does the same, since as a number it would turn into 1.1.
    const isText =
      !summed.includes(true) &&
      (format === FORMATS.text ||
        written.some(
          (value) => typeof value === 'string' && (isIdentifier(value) || (isNumbered && /^\d+\.\d+$/.test(value))),
        ))
    for (const [index, given] of written.entries()) {
      const number = first + index
      // With a header, `=B{row}*C{row}` in the second row of data becomes `=B3*C3`.
      const filled = typeof given === 'string' ? given.replaceAll('{row}', String(number)) : given
      const own = formats?.[index]?.[at]
      // Where cells bring formats of their own, numbers stay numbers even in a column of text.
      const isTextCell = formats ? typeof given === 'string' && (own === FORMATS.text || isText) : isText
      const place = `${sheet.name}!${letter}${number}`
      const entry = readEntry(filled, place, isTextCell ? FORMATS.text : format)
      if (entry.formula) checkSheets(String(filled), names)
      // A sum would skip such a text without a word. One without digits, such as a dash, may stay.
      if (typeof entry.value === 'string' && /\d/.test(entry.value) && summed[index])
        refuse(`${place} 的「${entry.value}」是文字，合计时不算：写成数字，单位写进表头或 format`)
      const cell = sheet.getCell(number, at + 1)
      cell.value = entry.formula ? { formula: entry.formula } : entry.value
      // Text wins, then the column's format, then the one read from the entry, and last the cell's
      // own.
      const shown = isTextCell ? FORMATS.text : (format ?? entry.format ?? own)
      if (shown) cell.numFmt = shown
    }
    // Without rows the range would run backwards, from row 2 to row 1, and a total would have
    // nothing to add up.
    if (!rows.length) continue
    const range = `${letter}${first}:${letter}${first + rows.length - 1}`
    // Otherwise Excel puts a warning mark on each number that is kept as text.
    if (isText) sheet.ignoredErrors.push({ ref: range, numberStoredAsText: true })
    addHighlights(sheet, column, `${letter}${first}`, range)
    if (!column.total) continue
    const total = sheet.getCell(first + rows.length, at + 1)
    // SUBTOTAL leaves out the rows that a filter hides, so the total follows the filter set in
    // setUpPage.
    total.value = { formula: `SUBTOTAL(${TOTALS[column.total]},${range})` }
    const look = format ?? textOf(sheet.getCell(first, at + 1).numFmt)
    // Without a column format, the first cell's look is taken over just for dates and times. With
    // `[h]`, 25 hours show as 25 and not as 1.
    if (hasTotal && (format || SSF.is_date(look))) total.numFmt = look.replace(/^h+/, '[h]') // beyond a day
  }
}

/** Below the rows, where a column has no total of its own. */
function labelTotals(sheet: Worksheet, { columns, rows }: Sheet) {
  const at = columns.findIndex(({ total }) => !total)
  // Nothing to label without rows, without totals, or when the label would have no free column.
  if (!rows.length || at < 0 || columns.every(({ total }) => !total)) return
  const headers = columns.map(({ header }) => header).join('')
  // One row for the header and one past the data: with three rows, row 5, where fillSheet puts the
  // totals.
  sheet.getCell(rows.length + 2, at + 1).value = isChineseText(headers) ? '合计' : 'Total'
}

/**
 * A formula has its result after `calculate`, so whatever depends on numbers being numbers must
 * run later.
 */
const valueIn = (cell: BookCell) => (cell.formula ? cell.result : cell.value)
const isNumber = (cell: BookCell) => typeof valueIn(cell) === 'number'
const shownText = (value: unknown, format = 'General') =>
  typeof value === 'number' ? displayNumber(value, format) : textOf(value)

/** Once the results are known. Answers with the text of each cell as it shows. */
function formatColumn(cells: BookCell[]): string[] {
  const common = plainFormat(cells)
  return cells.map((cell) => {
    const value = valueIn(cell)
    const { error } = fieldsOf(value)
    // One failed formula stops the whole workbook, before anything is written.
    if (error)
      refuse(
        `${cell.worksheet.name}!${cell.address} 的公式 =${cell.formula} 算出 ${error}：改正它，或用 IFERROR 包起来`,
      )
    if (typeof value === 'number' && !cell.numFmt && common) cell.numFmt = common
    // An empty format must become undefined for the default `General` to apply.
    return shownText(value, textOf(cell.numFmt) || undefined)
  })
}

function styleCell(cell: BookCell, place: 'header' | 'body' | 'total' | 'alone', wrapText: boolean) {
  const isHeader = place === 'header'
  const horizontal = isHeader ? 'center' : isNumber(cell) ? 'right' : 'left'
  const color = argb(isHeader ? 'FFFFFF' : COLORS.text)
  // The old style goes first, to keep the number format that formatColumn has set.
  cell.style = {
    ...cell.style,
    font: { name: FONT, size: 11, bold: isHeader || place === 'total', color },
    alignment: { vertical: 'middle', wrapText, horizontal, indent: horizontal === 'left' ? 1 : 0 },
    ...(place !== 'alone' && { border }),
    ...(isHeader && { fill: fill(COLORS.accent) }),
    ...(place === 'total' && { fill: fill(COLORS.tint) }),
  }
}

/** With the columns as wide, and the rows as high, as what they hold. */
function styleCells(sheet: Worksheet, { columns, rows }: Sheet) {
  // Counts from 0: with three rows of data, 0 is the header, 1 to 3 the body and 4 the total.
  const placeOf = (at: number) =>
    !columns.length ? 'alone' : at === 0 ? 'header' : at > rows.length ? 'total' : 'body'
  const heights: number[] = Array.from({ length: sheet.rowCount }, (_, at) =>
    placeOf(at) === 'header' ? HEADER_POINTS : ROW_POINTS,
  )
  for (const column of sheet.columns) {
    const cells = heights.map((_, at) => sheet.getCell(at + 1, column.number))
    const lines = formatColumn(cells).map((text) => text.split('\n').map(widthOf))
    const widest = lines.flat().reduce((most, length) => Math.max(most, length), MIN_COLUMN_CHARS)
    // A widest text of 20 gives 25, and one of 80 gives 55.
    column.width = Math.min(MAX_COLUMN_CHARS, widest) + COLUMN_PADDING
    for (const [at, cell] of cells.entries()) {
      // A line of 120 takes three lines of 50, and an empty one still takes one. Three lines make
      // the row 55 points high.
      const count = lines[at]!.reduce((sum, length) => sum + Math.max(1, Math.ceil(length / MAX_COLUMN_CHARS)), 0)
      heights[at] = Math.max(heights[at]!, count * LINE_POINTS + 4)
      styleCell(cell, placeOf(at), count > 1)
    }
  }
  // Set at the end, since the tallest cell among all columns decides.
  for (const [at, height] of heights.entries()) sheet.getRow(at + 1).height = height
}

function setUpPage(sheet: Worksheet, { columns, rows, charts }: Sheet) {
  // Needs the widths from styleCells; before it the sum would not tell whether the page must lie
  // on its side.
  const width = sheet.columns.reduce((sum, column) => sum + (column.width ?? 0), 0)
  Object.assign(sheet.pageSetup, {
    paperSize: 9, // A4
    orientation: width > UPRIGHT_PAGE_CHARS ? 'landscape' : 'portrait',
    fitToPage: true,
    fitToWidth: 1,
    fitToHeight: charts.length && rows.length <= MAX_ROWS_ABOVE_CHARTS ? 1 : 0, // no page break cuts a chart
  })
  sheet.headerFooter.oddFooter = '&P / &N'
  if (!columns.length) return
  sheet.pageSetup.printTitlesRow = '1:1'
  sheet.views = [{ state: 'frozen', ySplit: 1 }]
  // Ends above the total, so that filtering and sorting leave that row in place.
  if (rows.length) sheet.autoFilter = `A1:${encodeCol(columns.length - 1)}${rows.length + 1}`
}

/**
 * Starts over after the last color, for a ninth series or slice.
 */
const colorAt = (index: number) => CHART_COLORS[index % CHART_COLORS.length]!
const axis = { minorTickMark: 'none', lineColor: COLORS.line } as const
/** What is not denied is shown. */
const NO_LABELS = {
  showLegendKey: false,
  showCatName: false,
  showSerName: false,
  showVal: false,
  showBubbleSize: false,
}
const EMU_PER_CM = 360_000
const CHART_SIZE = { cx: 16 * EMU_PER_CM, cy: 8 * EMU_PER_CM }
/**
 * The distance from one chart to the next. A chart of 8 cm is about 227 points high, and 17 rows
 * of even 15 points make 255, so they don't overlap.
 */
const CHART_ROWS = 17

function addCharts(sheet: Worksheet, { columns, rows, charts }: Sheet) {
  const quoted = `'${sheet.name.replaceAll("'", "''")}'`
  const letterOf = (header: string) => encodeCol(columns.findIndex((column) => column.header === header))
  // Leaves out the header and the total: three rows in column B of `Q1` give `'Q1'!$B$2:$B$4`.
  const rangeOf = (header: string) => `${quoted}!$${letterOf(header)}$2:$${letterOf(header)}$${rows.length + 1}`
  /** That of the first column without its decimals. */
  const axisFormat = ([header]: string[]) => {
    const format = columns.find((column) => column.header === header)?.format
    return format && formatOf(format).replace(/\.0+/, '')
  }
  for (const [at, { type, title, categories, values }] of charts.entries()) {
    // The same limit lets setUpPage fit table and charts on one page. Beside a longer table the
    // charts start at the top.
    const isBelow = rows.length <= MAX_ROWS_ABOVE_CHARTS
    const col = isBelow ? 0 : columns.length + 1
    const row = (isBelow ? sheet.rowCount + 1 : 1) + at * CHART_ROWS
    // Columns and bars are one type here, told apart by `barDir`. A pie keeps its legend even with
    // one series, because the legend names its slices.
    sheet.addChart(
      {
        ...(type === 'column' || type === 'bar' ? { type: 'bar', barDir: type === 'bar' ? 'bar' : 'col' } : { type }),
        title: title || null,
        showLegend: type === 'pie' || values.length > 1,
        varyColors: type === 'pie',
        ...(type === 'pie'
          ? { dataLabels: { ...NO_LABELS, showPercent: true } }
          : {
              valueAxis: { ...axis, numFmt: axisFormat(values), majorGridlinesStyle: { border: COLORS.line } },
              categoryAxis: { ...axis, tickLblPos: 'low' }, // not under the bars of what is below zero
            }),
        series: values.map((header, index) => ({
          name: { formula: `${quoted}!$${letterOf(header)}$1` },
          categories: rangeOf(categories),
          values: rangeOf(header),
          ...(type === 'pie'
            ? { dataPoints: rows.map((_, point) => ({ index: point, fill: colorAt(point) })) }
            : { [type === 'line' ? 'line' : 'fill']: colorAt(index) }),
        })),
      },
      { tl: { col, row }, ext: CHART_SIZE },
    )
  }
}

/**
 * The order matters: add all sheets, fill them, calculate, and then style, since alignment, widths
 * and formats come from the results.
 */
export async function buildWorkbook(sources: Sheet[], { remarks }: Options): Promise<Uint8Array> {
  installChartSupport()
  const book = new Workbook()
  // The program that opens the file works out the formulas again, whatever results are stored.
  book.calcProperties = { fullCalcOnLoad: true }
  book.defaultFont = { name: FONT, size: 11 }
  const sheets = sources.map((source) => ({ source, sheet: book.addWorksheet(sheetNameOf(source.name, book)) }))
  for (const { source, sheet } of sheets) {
    fillSheet(sheet, source)
    labelTotals(sheet, source)
  }
  // What could not be worked out here is no failure: the caller gets a remark, if it passed a list
  // for them.
  if (!calculate(book)) remarks?.push(LEFT_TO_PROGRAM)
  for (const { source, sheet } of sheets) {
    styleCells(sheet, source)
    setUpPage(sheet, source)
    addCharts(sheet, source)
  }
  return book.xlsx.writeBuffer()
}
