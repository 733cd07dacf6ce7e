// Functions that the engine calculates otherwise than Excel does: it takes the first cell of a whole range, the numbers and
// dates of a criterion for words, and a dash between the numbers for a mistake.
// @ts-expect-error: the package has no such entrance; the build opens it.
import { lookupFunction } from '@cj-tech-master/excelts/functions'
import { isDayFormat, showNumber } from './cell-text.ts'

type Plain = string | number | boolean | null

/** As the engine has them. */
export interface Value {
  kind: number
  value?: Plain
  code?: string
  inputs?: () => string
  rows?: Value[][]
  height?: number
  width?: number
  originRow?: number
  originCol?: number
  /** Of a cell that somebody asks about: what it shows, and who is to hear that it, or a criterion for it, is no number. */
  text?: string
  format?: string
  passOver?: (criterion?: string) => void
}

type Invoke = (args: Value[]) => Value

const [BLANK, NUMBER, TEXT, BOOLEAN, ERROR] = [0, 1, 2, 3, 4]
const KINDS: Record<string, number> = { number: NUMBER, string: TEXT, boolean: BOOLEAN }
export const wrapped = (value: Plain): Value => ({ kind: KINDS[typeof value] ?? BLANK, value })
export const failure = (code: string): Value => ({ kind: ERROR, code })

const isNumber = ({ kind }: Value) => kind === NUMBER

export function reportText({ kind, passOver }: Value) {
  if (kind === TEXT) passOver?.()
}

/** Whether `<` and `>` say anything of them. To Excel, any text is more than any number: who asks about one hears of it. */
export function haveOrder(...values: Value[]): boolean {
  const isCalculated = ({ kind, passOver }: Value) => kind === TEXT && !passOver // TEXT(A2,"yyyy-mm")>="2026-03"
  if (values.some(isCalculated)) return true
  values.forEach(reportText)
  return values.every(({ kind }) => kind !== TEXT)
}

const rowsIn = (value: Value): Value[][] => value.rows ?? [[value]]
export const cellsIn = (value: Value): Value[] =>
  value.width === 1 ? value.rows!.map(([cell]) => cell!) : rowsIn(value).flat() // many times faster, and most are columns

/** Once, or for each cell of the ranges among the arguments. A single row or column goes with all of the others. */
export function forEachCell(args: Value[], calculate: (args: Value[]) => Value): Value {
  const tables = args.map(rowsIn)
  const height = Math.max(...tables.map((rows) => rows.length))
  const width = Math.max(...tables.map(([row]) => row!.length))
  const cellAt = (rows: Value[][], row: number, column: number) =>
    rows[rows.length > 1 ? row : 0]?.[rows[0]!.length > 1 ? column : 0] ?? failure('#N/A')
  const rowAt = (row: number) =>
    Array.from({ length: width }, (_, column) => calculate(tables.map((rows) => cellAt(rows, row, column))))
  if (height * width === 1) return rowAt(0)[0]!
  // Each row when it is asked for: of =VLOOKUP(A:A,…), as many write it, only one is.
  const rows = new Proxy(Array<Value[] | null>(height).fill(null), {
    get(known, key) {
      if (Reflect.get(known, key) === null) known[Number(key)] = rowAt(Number(key))
      return Reflect.get(known, key)
    },
  })
  return { ...args.find((arg) => arg.rows)!, rows: rows as Value[][], height, width }
}

/** Of 15 digits: Excel has no more. */
function numberIn(value: Plain | undefined): number {
  const number = String(value ?? 0).trim() ? Number(value ?? 0) : Number.NaN
  return Math.abs(number) < 1e15 ? number : Number(number.toPrecision(15))
}

/** Also of a text that means one. */
const numberMeant = (value: Plain) => numberIn(ownFunction('VALUE')([wrapped(value)]).value ?? Number.NaN)

const ALPHABET = new Intl.Collator('zh', { sensitivity: 'accent' })

const COMPARISONS: Record<string, (one: number, other: number) => boolean> = {
  '<': (one, other) => one < other,
  '>': (one, other) => one > other,
  '<=': (one, other) => one <= other,
  '>=': (one, other) => one >= other,
}

/** Of a text with `*` and `?`, as criteria and searches have them. */
const patternOf = (text: string) =>
  text.replace(/~([*?~])|([*?])|[.+^${}()|[\]\\]/g, (sign, literal, wildcard) =>
    wildcard ? `.${wildcard === '*' ? '*' : ''}` : `\\${literal ?? sign}`,
  )

/** Such as `>=2026-02-01`, `*公司`, `007` or `<>`. */
export function testOf({ value }: Value, cells: Value[]): (cell: Value) => boolean {
  const criterion = String(value ?? 0)
  const [, operator = '', operand = ''] = /^(<=|>=|<>|<|>|=)?(.*)$/s.exec(criterion)!
  const number = numberMeant(operand)
  const compare = COMPARISONS[operator]
  if (compare && Number.isNaN(number))
    return ({ kind, value, passOver }) => {
      passOver?.(criterion) // who asks about a table means a number or a date
      return kind === TEXT && !passOver && compare(ALPHABET.compare(String(value), operand), 0)
    }
  if (compare)
    return (cell) => {
      reportText(cell)
      return isNumber(cell) && compare(cell.value as number, number)
    }
  // Where a cell that somebody asks about is called `8*5` or `007`, the one is no pattern, and the other is not 7.
  const isName = cells.some(({ kind, text }) => text === operand && kind === TEXT)
  const words = new RegExp(`^${isName ? RegExp.escape(operand) : patternOf(operand)}$`, 'is')
  const isEqual = ({ kind, value, code, text }: Value) => {
    if (text !== undefined) return words.test(text) || (!isName && value === number)
    if (kind === BLANK) return !operand
    if (kind === NUMBER) return numberIn(value) === number
    if (kind !== TEXT) return String(value ?? code).toUpperCase() === operand.toUpperCase()
    if ((operand || !operator) && words.test(String(value))) return true // `=` means empty cells
    return !Number.isNaN(number) && numberIn(value) === number
  }
  return operator === '<>' ? (cell) => !isEqual(cell) : isEqual
}

const sumOf = (numbers: number[]) => numbers.reduce((sum, number) => sum + number, 0)

const SUMMARIES: Record<string, (numbers: number[]) => number> = {
  SUM: sumOf,
  AVERAGE: (numbers) => sumOf(numbers) / numbers.length,
  MAX: (numbers) => numbers.reduce((most, number) => Math.max(most, number), numbers[0] ?? 0),
  MIN: (numbers) => numbers.reduce((least, number) => Math.min(least, number), numbers[0] ?? 0),
  PRODUCT: (numbers) => (numbers.length ? numbers.reduce((product, number) => product * number) : 0),
}

/** Among the amounts that somebody adds up, a date is the heading of a month. Days have a latest one, but no sum. */
const isHeading = ({ passOver, format = '' }: Value) => !!passOver && isDayFormat(format)

function summaryOf(name: string, cells: Value[]): Value {
  cells.forEach(reportText)
  const numbers = cells.filter(isNumber)
  const amounts = name === 'MAX' || name === 'MIN' ? [] : numbers.filter((cell) => !isHeading(cell))
  const counted = amounts.length ? amounts : numbers
  if (amounts.length) for (const { passOver } of numbers.filter(isHeading)) passOver!()
  const result = SUMMARIES[name]!(counted.map(({ value }) => value as number))
  const model = counted.find(({ value }) => value === result) ?? counted[0]
  return (
    cells.find(({ kind }) => kind === ERROR) ??
    (Number.isNaN(result) ? failure('#DIV/0!') : { ...wrapped(result), format: model?.format })
  )
}

/** `name` is such as `SUMIFS`. `conditions` are ranges, each followed by its criterion. Cells belong together by their place. */
function summarize(name: string, target: Value, conditions: Value[]): Value {
  const tables = conditions.filter((_, at) => at % 2 === 0)
  if (tables.some(({ height, width }) => height !== target.height || width !== target.width)) return failure('#VALUE!')
  const cells = cellsIn(target)
  const ranges = tables.map(cellsIn)
  return forEachCell(
    conditions.filter((_, at) => at % 2),
    (criteria) => {
      const error = criteria.find(({ kind }) => kind === ERROR)
      if (error) return error
      const tests = criteria.map((criterion, at) => testOf(criterion, ranges[at]!))
      const found = cells.filter((_, at) => tests.every((test, index) => test(ranges[index]![at]!)))
      return name.startsWith('COUNT') ? wrapped(found.length) : summaryOf(name.replace(/IFS?$/, ''), found)
    },
  )
}

/** Of these the engine calculates only the first cell. */
const OF_ONE_CELL = `ISNUMBER ISTEXT ISNONTEXT ISLOGICAL ISBLANK ISERROR ISERR ISNA ISEVEN ISODD NOT N T
  LEFT RIGHT MID FIND SEARCH TRIM CLEAN SUBSTITUTE REPLACE UPPER LOWER PROPER EXACT LEN REPT CODE CHAR VALUE
  NUMBERVALUE TEXTBEFORE TEXTAFTER REGEXTEST REGEXEXTRACT REGEXREPLACE
  YEAR MONTH DAY HOUR MINUTE SECOND WEEKDAY WEEKNUM ISOWEEKNUM DATE TIME TIMEVALUE DATEDIF DAYS
  DAYS360 EDATE EOMONTH YEARFRAC QUOTIENT MROUND
  INT ABS SIGN MOD POWER SQRT EXP LN LOG LOG10 TRUNC ROUND ROUNDUP ROUNDDOWN CEILING FLOOR EVEN ODD`.split(/\s+/)
/** They look up each cell of their first argument in the others. */
const LOOKUPS = ['MATCH', 'VLOOKUP', 'HLOOKUP', 'LOOKUP', 'RANK', 'RANK.EQ']

export const ownFunction = (name: string): Invoke => lookupFunction(name).invoke

/** Whether the workbook that is calculated counts its days from 1904, and how many it leaves out. */
export const firstDay = () => 36_526 - Number(ownFunction('DATE')([2000, 1, 1].map(wrapped)).value)

const ofPlain =
  (calculate: (...values: Plain[]) => Plain): Invoke =>
  (args) =>
    forEachCell(args, (cells) => {
      const error = cells.find(({ kind }) => kind === ERROR)
      const result = error ?? wrapped(calculate(...cells.map(({ value }) => value ?? null)))
      return Number.isNaN(result.value) ? failure('#VALUE!') : result
    })

export const invokesOf = (names: string[], invokeOf: (name: string) => Invoke): Record<string, Invoke> =>
  Object.fromEntries(names.map((name) => [name, invokeOf(name)]))

export const described = (invokes: Record<string, Invoke>) =>
  new Map(
    Object.entries(invokes).map(([name, invoke]) => [
      name,
      { minArity: 1, maxArity: 255, invoke: (args: unknown[]) => invoke(args as Value[]) },
    ]),
  )

/** They come before the engine's own. */
export const FUNCTIONS = described({
  // The engine's own knows dates in English, and ours 2026年1月5日.
  DATEVALUE: ofPlain((text) => ownFunction('DATEVALUE')([wrapped(text!)]).value ?? Math.floor(numberMeant(text!))),
  TEXT: ofPlain((value, format) => {
    const number = numberMeant(value!)
    return Number.isNaN(number) ? value! : showNumber(number, String(format), firstDay())
  }),
  ...invokesOf(OF_ONE_CELL, (name) => (args) => forEachCell(args, ownFunction(name))),
  ...invokesOf(LOOKUPS, (name) => ([wanted, ...args]) => {
    const given = args.map((arg) => (arg.kind === BLANK ? wrapped(0) : arg)) // =VLOOKUP(A2,D:E,2,) is exact
    return forEachCell([wanted!], ([cell]) => ownFunction(name)([cell!, ...given]))
  }),
  ROWNUMBERS([range]) {
    return { ...range!, rows: range!.rows!.map((_, at) => [wrapped(range!.originRow! + at)]), width: 1 }
  },
  COLUMNNUMBERS([range]) {
    return { ...range!, rows: [range!.rows![0]!.map((_, at) => wrapped(range!.originCol! + at))], height: 1 }
  },
  /** In a single row, the only number is that of the column. */
  INDEX: (args) => ownFunction('INDEX')(args[0]!.height === 1 && !args[2] ? args.toSpliced(1, 0, wrapped(1)) : args),
  /** A text in a single cell is passed over like one in a range, but a condition counts. */
  COUNT: (args) => wrapped(args.flatMap(cellsIn).filter(isNumber).length),
  ...invokesOf(Object.keys(SUMMARIES), (name) => (args) => {
    const given = args.map((arg) => (arg.kind === BOOLEAN ? wrapped(Number(arg.value)) : arg))
    return summaryOf(name, given.flatMap(cellsIn))
  }),
  ...invokesOf(['SUMIF', 'AVERAGEIF'], (name) => (args) => summarize(name, args[2] ?? args[0]!, args.slice(0, 2))),
  ...invokesOf(
    ['SUMIFS', 'AVERAGEIFS', 'MAXIFS', 'MINIFS'],
    (name) => (args) => summarize(name, args[0]!, args.slice(1)),
  ),
  ...invokesOf(['COUNTIF', 'COUNTIFS'], (name) => (args) => summarize(name, args[0]!, args)),
})
