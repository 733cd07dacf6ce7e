// What formulas come to over the tables of a file, which stays as it is. Whatever they pass over is named.
import { Workbook } from '@cj-tech-master/excelts'
import { calculateFormulas } from '@cj-tech-master/excelts/formula'
import { SSF, utils, type WorkBook } from '@e965/xlsx'
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, type Options, refuse } from '../format.ts'
import { displayNumber, readCellText } from './cell-text.ts'
import { described, FUNCTIONS, failure, type Invoke, ownFunction, testOf, type Value, wrapped } from './functions.ts'
import { NO_RESULT, noteLine, shown, totalLabelIn } from './read-workbook.ts'
import { REFERENCES } from './references.ts'
import { openTables } from './table-file.ts'

interface Cell extends Value {
  /** As the table shows it. */
  text: string
  format: string
  place: string
  formula: string
  /** The text by which its row calls itself a total. */
  total: string
  /** It has the text of the first cell that it is merged with. */
  isRepeated?: boolean
}

const EMPTY = wrapped(null)
/** Others would take a date for an amount. */
const OF_DATES = /^(MAX|MIN|LARGE|SMALL|MEDIAN|COUNT)$/

/** Answers with the cells of a range, and remembers which of them a calculation takes for numbers, and which not. */
function openCells({ Sheets, SheetNames }: WorkBook) {
  const counted = new Set<Cell>()
  const passedOver = new Set<Cell>()
  const known = new Map(SheetNames.map((name) => [name, [] as Value[][]]))

  function readCell(sheet: string, r: number, c: number): Value {
    const { '!data': data = [], '!merges': merges = [] } = Sheets[sheet]!
    const text = data[r]?.[c] ? oneLine(shown(data[r][c])) : ''
    const range = !text && merges.find(({ s, e }) => r >= s.r && r <= e.r && c >= s.c && c <= e.c)
    if (range && (range.s.r !== r || range.s.c !== c)) return repeat(cellAt(sheet, range.s.r, range.s.c) as Cell)
    if (!data[r]) return EMPTY
    const written = data[r][c]
    const { value, format = '' } =
      written && written.t !== 's' ? { value: written.v as number, format: textOf(written.z) } : readCellText(text)
    const isDate = Number(value) >= 366 && SSF.is_date(format) // and no length of time
    const cell: Cell = {
      ...(written?.t === 'e' || text === NO_RESULT ? failure(text) : wrapped(text ? value : null)),
      text,
      format,
      formula: written?.f ?? '',
      get place() {
        return (SheetNames.length > 1 ? `${sheet}!` : '') + utils.encode_cell({ r, c })
      },
      get total() {
        return totalLabelIn(data[r]!)
      },
      counts(name) {
        const isCompared = !name || name === 'DATE'
        const isMeant = name === 'DATE' ? isDate : !isDate || !name || OF_DATES.test(name)
        const isNumber = isMeant && typeof cell.value === 'number'
        if (isNumber && !isCompared) counted.add(cell)
        if (!isNumber && (text || isCompared)) passedOver.add(cell)
        return isNumber
      },
    }
    return cell
  }

  const cellAt = (sheet: string, r: number, c: number) => ((known.get(sheet)![r] ??= [])[c] ??= readCell(sheet, r, c))

  /** A label or a date belongs to all cells that are merged, and an amount to the first. */
  function repeat(cell: Cell): Value {
    const isAmount = typeof cell.value === 'number' && !SSF.is_date(cell.format)
    const counts = (name?: string) => !isAmount && (name === 'DATE' || !name) && typeof cell.value === 'number'
    return cell.text ? ({ ...cell, ...(isAmount && EMPTY), counts, isRepeated: true } as Cell) : EMPTY
  }

  function cellsOf(sheet: string, range: string): Value {
    if (!SheetNames.includes(sheet)) refuse(`没有工作表「${sheet}」。有：${SheetNames.join('、')}`)
    const { s: start, e: end } = utils.decode_range(range.replaceAll('$', '').toUpperCase())
    if (/(?<!\d)0/.test(range) || start.r > end.r || start.c > end.c) refuse(`没有 ${range} 这样的地址`)
    const { e: last } = utils.decode_range(Sheets[sheet]!['!ref'] ?? 'A1')
    const numbers = (first: number, end: number, last: number) => {
      const from = Math.max(0, first) // below it for whole columns and rows, as the end is
      const length = Math.max(from, end < 0 ? last : Math.min(end, last)) - from + 1
      return Array.from({ length }, (_, at) => from + at)
    }
    const columns = numbers(start.c, end.c, last.c)
    const rows = numbers(start.r, end.r, last.r).map((r) => columns.map((c) => cellAt(sheet, r, c)))
    const [height, width] = [rows.length, columns.length]
    return height * width === 1 ? rows[0]![0]! : { kind: 5, rows, height, width, originRow: Math.max(0, start.r) + 1 }
  }

  return { cellsOf, counted, passedOver }
}

type Cells = ReturnType<typeof openCells>

const cellsIn = (value: Value) => (value.rows?.flat() ?? [value]) as Cell[]

const mapCells = (value: Value, change: (cell: Value) => Value): Value =>
  value.rows ? { ...value, rows: value.rows.map((row) => row.map(change)) } : change(value)

const sizeOf = ({ originRow, height, width }: Value) => (originRow ? `${height} ${width}` : [])

/** These functions get other values in place of the cells, and those with conditions only ranges of one size. */
const given = (names: string, change: (cell: Value, name: string) => Value) =>
  names.split(' ').map((name): [string, Invoke] => {
    const invoke = (FUNCTIONS.get(name)?.invoke as Invoke) ?? ownFunction(name)
    const isUneven = (args: Value[]) => /IFS?$/.test(name) && new Set(args.flatMap(sizeOf)).size > 1
    const changed = (args: Value[]) => args.map((arg) => mapCells(arg, (cell) => change(cell, name)))
    return [name, (args) => (isUneven(args) ? failure('几个区域不一样大') : invoke(changed(args)))]
  })

const OWN_FUNCTIONS: [string, Invoke][] = [
  ...given('SUMIF SUMIFS COUNTIFS AVERAGEIFS MAXIFS MINIFS', (cell) => cell),
  // The engine passes over texts in silence, or takes them for 0.
  ...given('COUNT SUMPRODUCT SUBTOTAL AGGREGATE MEDIAN LARGE SMALL STDEV', (cell, name) =>
    cell.counts && !cell.counts(name) ? EMPTY : cell,
  ),
  ...given('LEFT RIGHT MID FIND SEARCH SUBSTITUTE LEN', (cell) =>
    cell.text === undefined ? cell : wrapped(cell.text),
  ),
  ...given('COUNTA', (cell) => ((cell as Cell).isRepeated ? EMPTY : cell)),
  [
    'COMPARED',
    ([cells, criterion]) => {
      const test = testOf(criterion!)
      return mapCells(cells!, (cell) => wrapped(test(cell)))
    },
  ],
]

/** Shells leave single quotes alone. Only before `!` they hold the name of a sheet. */
const SINGLE_QUOTED = /"[^"]*"|'(?:[^']|'')*'!|'((?:[^']|'')*)'/g
const withDoubleQuotes = (formula: string) =>
  formula.replace(SINGLE_QUOTED, (whole, text?: string) =>
    text === undefined ? whole : `"${text.replaceAll("''", "'").replaceAll('"', '""')}"`,
  )

/** Counts as in criteria, which pass over a text. Elsewhere it is more than any number. */
const COMPARISON =
  /(?<=^|[(,]\s*)(CELLSOF\(\d+\))\s*(<=|>=|<>|=|<|>)\s*("[^"]*"|-?[\d.]+|DATE\([^()]*\))(?=\s*(?:[),]|$))/gi

/** Alike texts are one. */
const namesOf = (cells: Cell[]) =>
  [...Map.groupBy(cells, ({ text }) => text)].map(
    ([text, all]) => `${all[0]!.place} ${text}`.trim() + (all.length > 1 ? `（等 ${all.length} 格）` : ''),
  )

/** Those that add up others, by a name that not all of them have, or by their formula. */
function totalsAmong(cells: Cell[]): Cell[] {
  const places = new Set(cells.map(({ place }) => place))
  const isNamed = !cells.every(({ total }) => total)
  const addsUp = ({ formula, place }: Cell) =>
    !/[*/]/.test(formula) &&
    formula.match(/[A-Z]+\d+/g)?.some((other) => places.has(place.replace(/[A-Z]+\d+$/, other)))
  return cells.flatMap((cell) => {
    const text = (isNamed && cell.total) || (addsUp(cell) && `=${cell.formula}`)
    return text ? { ...cell, text } : []
  })
}

/** To a computer, 0.1 and 0.2 make 0.30000000000000004. */
const exact = (number: number) =>
  Number(number.toPrecision(15)).toLocaleString('en-US', { maximumFractionDigits: 6, signDisplay: 'negative' })

/** `text` is the formula with its texts in double quotes. What names no sheet is a range of `ownSheet`. */
function answer(formula: string, text: string, { cellsOf, counted, passedOver }: Cells, ownSheet: string): string {
  counted.clear()
  passedOver.clear()
  const ranges: Value[] = []
  const asked = text
    .replace(REFERENCES, (whole, sheet?: string, range?: string) => {
      if (!range) return whole
      ranges.push(cellsOf(sheet?.replace(/^'|'?!$/g, '').replaceAll("''", "'") ?? ownSheet, range))
      return `CELLSOF(${ranges.length - 1})`
    })
    .replace(COMPARISON, 'COMPARED($1,"$2"&$3)')

  let result = failure('#NAME?')
  const functions = described([
    ...OWN_FUNCTIONS,
    ['CELLSOF', ([at]) => ranges[Number(at!.value)]!],
    ['RESULT', ([value]) => (result = value!)],
  ])
  const formulas = new Workbook()
  formulas.addWorksheet('=').getCell('A1').value = { formula: `RESULT(${asked})` }
  calculateFormulas(Object.assign(formulas, { userFunctions: new Map([...FUNCTIONS, ...functions]) }))
  if (result.code)
    return `=${formula} 算不出：${result.code}。文字要加单引号，标点用半角；不是数的格子，SUM 和 SUMIFS 会跳过并列出来`

  const results = cellsIn(result)
  const [numbers, others] = [[...counted], [...passedOver]]
  // A sum of times, and the last of some dates, show as these do.
  const isLikeThem = /^(SUM|AVERAGE|MAX|MIN)\w*\([^()]*\)$/i.test(formula)
  const format = isLikeThem && numbers.every(({ format }) => SSF.is_date(format)) ? numbers[0]?.format : undefined
  const texts = results.map(({ value, text }) => {
    if (text !== undefined || typeof value !== 'number') return text ?? textOf(value)
    return format ? displayNumber(value, format.replace(/^h+/, '[h]')) : exact(value)
  })
  const ends = numbers.length > 1 ? `：${namesOf(numbers.slice(0, 1))} … ${namesOf(numbers.slice(-1))}` : ''
  const count = numbers.length || (ranges.length && texts[0] === '0') ? `（${numbers.length} 个数${ends}）` : ''
  const notes: [string, Cell[]][] = [
    ['不是数，没有算', others.filter(({ text }) => text)],
    ['条件格空着，那几行没有算', others.filter(({ text }) => !text)],
    ['算进去的有合计', totalsAmong(numbers)],
    ['合并的单元格，数只算在第一格', ranges.flatMap(cellsIn).filter((cell) => cell.isRepeated && cell.value === null)],
  ]
  return [
    `=${formula} → ${texts.join('、') || '（空）'}${count}`,
    ...notes.flatMap(([label, cells]) => noteLine(label, namesOf(cells))),
  ].join('\n  ')
}

export async function calculate(input: Input, { calc = [], sheet }: Options): Promise<string> {
  const { book } = await openTables(input)
  const cells = openCells(book)
  const sheets = sheet ? [sheet.replace(/!\d+:\d+$/, '')] : book.SheetNames
  const answers = calc.flatMap((written) => {
    const formula = written.trim().replace(/^=/, '')
    const text = withDoubleQuotes(formula)
    const isOfEach = [...text.matchAll(REFERENCES)].some(([, sheet, range]) => range && !sheet)
    return isOfEach && sheets.length > 1
      ? sheets.map((own) => `${own}：${answer(formula, text, cells, own)}`)
      : answer(formula, text, cells, sheets[0]!)
  })
  return answers.join('\n')
}
