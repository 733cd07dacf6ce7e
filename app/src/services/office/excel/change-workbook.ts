// Changes cells in the XML of a workbook. Whatever isn't named stays as it is: formats, charts, notes, other cells.
import { xmlEncode } from '@cj-tech-master/excelts'
import { SSF, utils } from '@e965/xlsx'
import {
  type Input,
  type Options,
  openParts,
  type Parts,
  packParts,
  partText,
  refuse,
  refuseDamaged,
  setPartText,
} from '../format.ts'
import { mainPartOf, openPart, relationsOf } from '../xml.ts'
import { type CellStyles, openStyles } from './cell-styles.ts'
import { DAYS_TO_1904, isNumberFormat } from './cell-text.ts'
import { type Change, cellsFrom, type Insertion, readChanges } from './changes.ts'
import { amountIn, isFormula, readEntry } from './entry.ts'
import { LEFT_TO_PROGRAM } from './formula.ts'
import { insertRows } from './insert-rows.ts'
import { askForCalculation, sheetParts, updateResults } from './recalculate.ts'
import { summedBy } from './references.ts'
import { cellsIn, cellXml, formulaIn, putCells, writeOutShared } from './sheet-xml.ts'

/**
 * Refuses a value for a cell that a merged range covers, since only its top left cell shows: in
 * B2:D3, a text for C2 is refused and B2 is named instead. The empty cells that fillRows adds for
 * their look have no value to lose, so they don't cause a refusal.
 */
function checkMerged(xml: string, sheet: string, changes: Change[]) {
  for (const [, range = ''] of xml.matchAll(/<(?:\w+:)?mergeCell\b[^>]*\bref="([^"]+)"/g)) {
    const { s: start, e: end } = utils.decode_range(range)
    const first = utils.encode_cell(start)
    const hidden = changes.find(({ address }) => {
      const { r: row, c: column } = utils.decode_cell(address)
      return address !== first && row >= start.r && row <= end.r && column >= start.c && column <= end.c
    })
    if (hidden?.value) refuse(`${sheet}!${hidden.address} 在合并的单元格 ${range} 里，写了也看不见：写到 ${first}`)
  }
}

/** Other formulas know the columns of a table by their headings, and a file in which the two differ counts as damaged. */
function checkHeadings(parts: Parts, part: string, sheet: string, changes: Change[]) {
  // Only the heading row is closed to changes. The rows below it, and cells beside the table,
  // pass.
  for (const { target } of relationsOf(parts, part).filter(({ type }) => type === 'table')) {
    const table = openPart(parts, target)!
    if (table.getAttribute('headerRowCount') === '0') continue // Google Sheets makes one of coloured rows
    const { s: start, e: end } = utils.decode_range(table.getAttribute('ref')!)
    const heading = changes.find(({ address }) => {
      const { r: row, c: column } = utils.decode_cell(address)
      return row === start.r && column >= start.c && column <= end.c
    })
    if (heading) refuse(`${sheet}!${heading.address} 是表格的列名，这里改不了。请用户在 Excel 或 WPS 里改`)
  }
}

function changeSheet(xml: string, sheet: string, changes: Change[], styles: CellStyles, firstDay: number): string {
  checkMerged(xml, sheet, changes)
  // Keyed by address, so that looking up a model costs nothing per change.
  const cells = new Map(cellsIn(xml).map((cell) => [cell.address, cell]))
  if (cells.has('')) refuse('这个文件的单元格没有地址，改不了。请用户用 Excel 或 WPS 打开后另存一份')
  // New cells take the namespace prefix of the sheet, such as `x:`. Without it they would not
  // belong to the same vocabulary as their neighbours.
  const [, prefix = ''] = /<((?:\w+:)?)sheetData\b/.exec(xml) ?? []
  // Formulas that come with this batch count too, so a cell may be summed by a total that is
  // written along with it.
  const isSummed = summedBy([
    ...[...cells.values()].map((cell) => formulaIn(cell) ?? ''),
    ...changes.map(({ value }) => value).filter(isFormula),
  ])
  const written = changes.map(({ address, value: given, like }) => {
    const { r: row, c: column } = utils.decode_cell(address)
    const above = utils.encode_cell({ r: Math.max(0, row - 1), c: column })
    // In order of preference: the named model, the cell itself, the one above. Those that don't
    // exist drop out, and in row 1 the one above is the cell itself.
    const models = [like?.toUpperCase(), address, above].flatMap((model) => cells.get(model ?? '') ?? [])
    const look = models[0]?.style ?? '0'
    const known = models.find(({ style, content }) => content && isNumberFormat(styles.formatOf(style)))
    // The look alone doesn't decide: a column formatted as numbers may hold its entries as text,
    // and then the new entry is left as given.
    const isNumber = isNumberFormat(styles.formatOf(look)) && !/\st="(s|inlineStr)"/.test(known?.attributes ?? '') // a phone may be a text there
    const entered = isNumber || isSummed(utils.encode_col(column), row + 1) ? amountIn(given) : given
    const place = `${sheet}!${address}`
    const { value, formula, format = '' } = readEntry(entered, place, styles.formatOf(look))
    const style = styles.withFormat(look, format)
    // Dates are counted from 1900 up to here. With a `firstDay` of 1462, 46027 is stored as 44565.
    // A mere time such as 0.5 has no day to shift.
    const stored = typeof value === 'number' && value >= 1 && SSF.is_date(format) ? value - firstDay : value
    const content = formula && `<${prefix}f>${xmlEncode(formula)}</${prefix}f>`
    const cell = cellXml(prefix, ` r="${address}" s="${style}"`, stored, content)
    // Later changes see this one: with B7, B8 and B9 new below B6, the look of B6 is handed down
    // from cell to cell.
    cells.set(address, cellsIn(cell)[0]!)
    return [address, cell] as const
  })
  // An address that was given twice keeps its last value.
  return putCells(xml, new Map(written))
}

/** With an empty cell wherever the row beside them has one, for its look. */
function fillRows(xml: string, { sheet, row, rows }: Insertion): Change[] {
  // Rows are already inserted here, so two new rows before row 2 take their look from row 4, the
  // former row 2. New rows at 9 take theirs from row 8.
  const model = row === 2 ? row + rows.length : row - 1 // below the headings stands the row that looks right
  const beside = cellsIn(xml)
    .map(({ address }) => utils.decode_cell(address))
    .filter(({ r }) => r === model - 1)
  const width = Math.max(...beside.map(({ c }) => c + 1), ...rows.map((cells) => cells.length))
  const filled = rows.map((cells) => Array.from({ length: width }, (_, at) => cells[at] ?? null))
  // This also fills in `{row}`, which readChanges leaves standing in inserted rows. Each new row
  // names the same model row, not the new row above it.
  return cellsFrom(sheet, { r: row - 1, c: 0 }, filled).map((change) => ({
    ...change,
    like: change.address.replace(/\d+/, String(model)),
  }))
}

/**
 * Works on the unpacked parts and packs them last, so a refusal on the way yields no half-changed
 * workbook.
 */
export async function changeWorkbook(file: Input, sources: Input[], { remarks }: Options): Promise<Uint8Array> {
  const parts = openParts(file)
  const book = mainPartOf(parts)
  if (!parts.has(book)) refuseDamaged(file.path)
  const sheets = sheetParts(parts, book)
  const styles = openStyles(parts, relationsOf(parts, book).find(({ type }) => type === 'styles')?.target)
  const firstDay = /<(?:\w+:)?workbookPr\b[^>]*\bdate1904="(1|true)"/.test(partText(parts, book)) ? DAYS_TO_1904 : 0
  const edit = (sheet: string, change: (xml: string) => string) =>
    setPartText(parts, sheets.get(sheet)!, change(partText(parts, sheets.get(sheet)!)))

  const all = sources.flatMap((source) => readChanges(source, [...sheets.keys()]))
  if (!all.length) refuse('没有要改的单元格：在第二个 --input 里写 JSON，如 {"Sheet1!B3": 5}')
  const insertions = all.filter((change): change is Insertion => 'rows' in change)
  const changes = all.filter((change): change is Change => !('rows' in change))
  // Inserted rows can shift what formulas on other sheets refer to, so then every sheet is
  // prepared. Shared formulas are written out first because the other cells of a group depend on
  // the one that holds the text.
  const touched = insertions.length ? sheets.keys() : new Set(changes.map(({ sheet }) => sheet))
  for (const sheet of touched) edit(sheet, writeOutShared)

  // Single cells come before insertions, while their addresses still mean the rows as they were at
  // first.
  for (const [sheet, group] of Map.groupBy(changes, (change) => change.sheet)) {
    checkHeadings(parts, sheets.get(sheet)!, sheet, group)
    edit(sheet, (xml) => changeSheet(xml, sheet, group, styles, firstDay))
  }
  // From the bottom up: two rows put in at 5 first would move the place meant by 9 to 11.
  for (const insertion of insertions.sort((one, other) => other.row - one.row)) {
    const { sheet } = insertion
    insertRows(parts, sheets.get(sheet)!, insertion)
    edit(sheet, (xml) => changeSheet(xml, sheet, fillRows(xml, insertion), styles, firstDay))
  }
  // Only now are all the styles known that changeSheet has asked for.
  styles.save()
  askForCalculation(parts, book)
  const leftCount = await updateResults(parts, sheets, file, insertions)
  if (leftCount) remarks?.push(`${leftCount} 个${LEFT_TO_PROGRAM}`)
  return packParts(parts)
}
