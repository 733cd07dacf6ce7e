// What formulas come to over the tables of a file, which stays as it is. What is no number counts as nothing, and is named.
import { Workbook } from '@cj-tech-master/excelts'
import { calculateFormulas } from '@cj-tech-master/excelts/formula'
import { type CellObject, SSF, utils, type WorkBook, type WorkSheet } from '@e965/xlsx'
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, type Options, refuse } from '../format.ts'
import { displayNumber, readCellText } from './cell-text.ts'
import {
  cellsIn,
  described,
  FUNCTIONS,
  failure,
  forEachCell,
  invokesOf,
  ownFunction,
  reportText,
  testOf,
  type Value,
  wrapped,
} from './functions.ts'
import { noteLine, shown } from './read-workbook.ts'
import { REFERENCES } from './references.ts'
import { openTables } from './table-file.ts'

interface Cell extends CellObject {
  isRepeated?: boolean
}

/** To whoever reads the table, a merged cell belongs to all of its rows. */
function repeatMerged({ '!data': data = [], '!merges': merges = [] }: WorkSheet) {
  for (const { s: start, e: end } of merges) {
    const repeated: Cell = { ...(data[start.r]?.[start.c] ?? { t: 'z' }), isRepeated: true }
    for (const row of data.slice(start.r, end.r + 1))
      for (let column = start.c; row && column <= end.c; column++)
        if (!shown(row[column] ?? { t: 'z' })) row[column] = repeated
  }
}

/** As the table shows them: texts that mean numbers are numbers, and errors are texts. */
function openCells({ Sheets, SheetNames }: WorkBook, passedOver: Set<string>) {
  function read(cell: Cell | undefined, place: string): Value {
    const text = cell ? shown(cell).trim() : ''
    if (!cell || !text) return wrapped(null)
    const { value, format = '' } =
      cell.t === 'n' ? { value: Number(cell.v), format: textOf(cell.z) } : readCellText(text)
    const isCounted = !cell.isRepeated || SSF.is_date(format) // a merged amount counts once, and its text for all rows
    return {
      ...wrapped(isCounted ? value : null),
      text,
      format,
      passOver: (criterion) => passedOver.add(criterion ?? `${place} ${oneLine(text)}`),
    }
  }

  return (name: string, range: string): Value => {
    if (!Sheets[name]) refuse(`没有工作表「${name}」。有：${SheetNames.join('、')}`)
    const { '!data': data = [], '!ref': used = 'A1' } = Sheets[name]
    const { s: one, e: other } = utils.decode_range(range.replaceAll('$', '').toUpperCase())
    // Of whole columns, the numbers of the rows are below zero, and of whole rows those of the columns.
    const [top, left] = [Math.max(0, Math.min(one.r, other.r)), Math.max(0, Math.min(one.c, other.c))]
    const [bottom, right] = [Math.max(one.r, other.r), Math.max(one.c, other.c)]
    const width = (right < 0 ? utils.decode_range(used).e.c : right) - left + 1
    const rows = Array.from(data.slice(top, bottom < 0 ? undefined : bottom + 1), (row, down) =>
      Array.from({ length: width }, (_, across) => {
        const place = utils.encode_cell({ r: top + down, c: left + across })
        return read(row?.[left + across], SheetNames.length > 1 ? `${name}!${place}` : place)
      }),
    )
    return rows.length * width > 1 ? { kind: 5, rows, height: rows.length, width } : (rows[0]?.[0] ?? wrapped(null))
  }
}

/** Shells leave single quotes alone. Only before `!` they hold the name of a sheet. */
const withDoubleQuotes = (formula: string) =>
  formula.replace(/"[^"]*"|'(?:[^']|'')*'!|'((?:[^']|'')*)'/g, (whole, text?: string) =>
    text === undefined ? whole : `"${(text.trim() || text).replaceAll("''", "'").replaceAll('"', '""')}"`,
  )

/** Counts as in criteria. Elsewhere a text is more than any number, also `2026-02-01` than a date. */
const COMPARISON = /(?<=[(,]\s*)(CELLSOF\(\d+\))\s*([<>=]+)\s*("[^"]*"|-?[\d.]+)(?=\s*[),])/g

/** The last digits are what the computer has rounded off on the way, but cents always count. */
const DIGITS = { maximumSignificantDigits: 12, maximumFractionDigits: 2, roundingPriority: 'morePrecision' } as const

function show({ value, code, text, format = '' }: Value): string {
  if (text !== undefined || typeof value !== 'number') return text ?? textOf(value ?? code)
  return SSF.is_date(format)
    ? displayNumber(value, format.replace(/^h+/, '[h]'))
    : (Number(value.toFixed(6)) + 0).toLocaleString('en-US', DIGITS)
}

/** What names no sheet is a range of `ownSheet`. */
function answer(formula: string, book: WorkBook, ownSheet: string): string {
  const passedOver = new Set<string>()
  const cellsOf = openCells(book, passedOver)
  const ranges: Value[] = []
  const asked = withDoubleQuotes(formula)
    .replace(REFERENCES, (whole, sheet?: string, range?: string) => {
      if (!range) return whole
      ranges.push(cellsOf(sheet?.replace(/^'|'?!$/g, '').replaceAll("''", "'") ?? ownSheet, range))
      return `CELLSOF(${ranges.length - 1})`
    })
    .replace(COMPARISON, 'COMPARED($1,"$2"&$3)')

  let result = failure('#NAME?')
  const functions = described({
    CELLSOF: ([at]) => ranges[Number(at!.value)]!,
    COMPARED([range, criterion]) {
      const test = testOf(criterion!, cellsIn(range!))
      return forEachCell([range!], ([cell]) => wrapped(test(cell!)))
    },
    // The engine passes over texts without a word.
    ...invokesOf(['SUMPRODUCT', 'MEDIAN', 'LARGE', 'SMALL', 'PERCENTILE', 'QUARTILE', 'STDEV'], (name) => (args) => {
      args.flatMap(cellsIn).forEach(reportText)
      return ownFunction(name)(args)
    }),
    RESULT: ([value]) => (result = value!),
  })
  const formulas = new Workbook()
  formulas.addWorksheet('=').getCell('A1').value = { formula: `RESULT(${asked})` }
  calculateFormulas(Object.assign(formulas, { userFunctions: new Map([...FUNCTIONS, ...functions]) }))
  if (result.code)
    return `=${formula} 算不出：${result.code}。文字要加单引号，标点用半角；不是数的格子，SUM 和 SUMIFS 会跳过并列出来`
  return [
    `=${formula} → ${cellsIn(result).map(show).join('、') || '（空）'}`,
    ...noteLine('不是数，没有算', [...passedOver]),
  ].join('\n  ')
}

export async function answerFormulas(input: Input, { calc = [], sheet }: Options): Promise<string> {
  const { book } = await openTables(input)
  Object.values(book.Sheets).forEach(repeatMerged)
  const filled = book.SheetNames.filter((name) => book.Sheets[name]!['!data']?.length)
  const sheets = sheet ? [sheet.replace(/!\d+:\d+$/, '')] : filled
  const answers = calc.flatMap((written) => {
    const formula = written.trim().replace(/^=/, '')
    const isOfEach = [...withDoubleQuotes(formula).matchAll(REFERENCES)].some(([, sheet, range]) => range && !sheet)
    return isOfEach && sheets.length > 1
      ? sheets.map((own) => `${own}：${answer(formula, book, own)}`)
      : answer(formula, book, sheets[0] ?? book.SheetNames[0]!)
  })
  return answers.join('\n')
}
