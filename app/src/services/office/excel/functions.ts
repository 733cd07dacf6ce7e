// Functions that the engine calculates otherwise than Excel does: it takes the first cell of a whole range, the numbers and
// dates of a criterion for words, and a dash between the numbers for a mistake.
import { readCellText, showNumber } from './cell-text.ts'

type Plain = string | number | boolean | null

/** As the engine has them. */
interface Value {
  kind: number
  value?: Plain
  rows?: Value[][]
}

const [BLANK, NUMBER, TEXT, BOOLEAN, ERROR] = [0, 1, 2, 3, 4]
const KINDS: Record<string, number> = { number: NUMBER, string: TEXT, boolean: BOOLEAN }
const wrapped = (value: Plain): Value => ({ kind: KINDS[typeof value] ?? BLANK, value })
const failure = (code: string) => ({ kind: ERROR, code })

const cellsIn = (value: Value): Value[] => value.rows?.flat() ?? [value]

/** Once, or for each cell of the range among the arguments. */
function forEachCell(args: Value[], calculate: (args: Value[]) => Value): Value {
  const range = args.find((arg) => cellsIn(arg).length > 1)
  const at = (row: number, column: number) =>
    calculate(args.map((arg) => (arg.rows ? (arg.rows[row]?.[column] ?? arg.rows[0]![0]!) : arg)))
  return range
    ? { ...range, rows: range.rows!.map((cells, row) => cells.map((_, column) => at(row, column))) }
    : at(0, 0)
}

/** Of 15 digits: Excel has no more. */
function numberIn(value: Plain | undefined): number {
  const number = String(value ?? 0).trim() ? Number(value ?? 0) : Number.NaN
  return Math.abs(number) < 1e15 ? number : Number(number.toPrecision(15))
}

function numberMeant(value: Plain | undefined): number {
  const number = numberIn(value)
  const { value: read } = Number.isNaN(number) ? readCellText(String(value)) : { value: number }
  return typeof read === 'number' ? read : Number.NaN
}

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
function testOf({ value }: Value): (cell: Value) => boolean {
  const [, operator = '', operand = ''] = /^(<=|>=|<>|<|>|=)?(.*)$/s.exec(String(value ?? 0))!
  const number = numberMeant(operand)
  const compare = COMPARISONS[operator]
  if (compare) return (cell) => cell.kind === NUMBER && compare(cell.value as number, number)
  const words = new RegExp(`^${patternOf(operand)}$`, 'is')
  const isEqual = (cell: Value) =>
    Number.isNaN(number)
      ? cell.kind !== NUMBER && words.test(String(cell.value ?? ''))
      : (cell.kind === NUMBER || cell.kind === TEXT) && numberIn(cell.value) === number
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

function summaryOf(name: string, cells: Value[]): Value {
  const result = SUMMARIES[name]!(cells.flatMap(({ kind, value }) => (kind === NUMBER ? (value as number) : [])))
  return cells.find(({ kind }) => kind === ERROR) ?? (Number.isNaN(result) ? failure('#DIV/0!') : wrapped(result))
}

/** `conditions` are ranges, each followed by its criterion. */
function summarize(name: string, target: Value, conditions: Value[]): Value {
  const cells = cellsIn(target)
  const ranges = conditions.filter((_, at) => at % 2 === 0).map(cellsIn)
  return forEachCell(
    conditions.filter((_, at) => at % 2),
    (criteria) => {
      const tests = criteria.map(testOf)
      const found = cells.filter((_, at) => tests.every((test, index) => test(ranges[index]![at] ?? wrapped(null))))
      return name === 'COUNT' ? wrapped(found.length) : summaryOf(name, found)
    },
  )
}

const dayOf = (date: Plain) => new Date(Math.floor(numberMeant(date) - 25_569) * 86_400_000)

const FOR_EACH_CELL: Record<string, (...args: Plain[]) => Plain> = {
  YEAR: (date) => dayOf(date!).getUTCFullYear(),
  MONTH: (date) => dayOf(date!).getUTCMonth() + 1,
  DAY: (date) => dayOf(date!).getUTCDate(),
  TEXT(value, format) {
    const number = numberMeant(value!)
    return Number.isNaN(number) ? value! : showNumber(number, String(format))
  },
  LEFT: (text, count = 1) => String(text ?? '').slice(0, Number(count)),
  INT: (value) => Math.floor(numberMeant(value!)), // also of a text such as 1,234.00
  RIGHT(text, count = 1) {
    const whole = String(text ?? '')
    return whole.slice(Math.max(0, whole.length - Number(count)))
  },
  MID: (text, start, count) => String(text ?? '').slice(Number(start) - 1, Number(start) - 1 + Number(count)),
  FIND(words, text, start = 1) {
    const at = String(text ?? '').indexOf(String(words ?? ''), Number(start) - 1)
    return at < 0 ? Number.NaN : at + 1
  },
  SEARCH(words, text, start = 1) {
    const found = new RegExp(patternOf(String(words ?? '')), 'is').exec(String(text ?? '').slice(Number(start) - 1))
    return found ? found.index + Number(start) : Number.NaN
  },
  TRIM: (text) =>
    String(text ?? '')
      .replace(/ +/g, ' ')
      .replace(/^ | $/g, ''),
  SUBSTITUTE(text, old, words, which) {
    const sign = String(old ?? '')
    const parts = sign ? String(text ?? '').split(sign) : [String(text ?? '')]
    const at = Number(which ?? 0)
    if (!at || parts.length <= at) return parts.join(at ? sign : String(words ?? ''))
    return parts.slice(0, at).join(sign) + String(words ?? '') + parts.slice(at).join(sign)
  },
  UPPER: (text) => String(text ?? '').toUpperCase(),
  LOWER: (text) => String(text ?? '').toLowerCase(),
  VALUE: (text) => numberMeant(text!),
  NOT: (value) => (typeof value === 'string' ? Number.NaN : !value),
  EXACT: (one, other) => String(one ?? '') === String(other ?? ''),
  ABS: (value) => Math.abs(numberMeant(value!)),
  MOD(value, divisor) {
    const [number, by] = [numberMeant(value!), numberMeant(divisor!)]
    return number - by * Math.floor(number / by)
  },
  LEN: (text) => String(text ?? '').length,
  ROUND(value, digits) {
    const [number, scale] = [numberMeant(value!), 10 ** Number(digits)]
    return (Math.sign(number) * Math.round(Number((Math.abs(number) * scale).toPrecision(15)))) / scale
  },
}

/** What each cell holds, also a mistake. */
const CHECKS: Record<string, number[]> = {
  ISNUMBER: [NUMBER],
  ISTEXT: [TEXT],
  ISBLANK: [BLANK],
  ISERROR: [ERROR],
}

type Invoke = (args: Value[]) => Value

const INVOKES: [string, Invoke][] = [
  ...Object.entries(FOR_EACH_CELL).map(([name, calculate]): [string, Invoke] => [
    name,
    (args) =>
      forEachCell(args, (values) => {
        const error = values.find(({ kind }) => kind === ERROR)
        const result = error ?? wrapped(calculate(...values.map(({ value }) => value ?? null)))
        return Number.isNaN(result.value) ? failure('#VALUE!') : result
      }),
  ]),
  ...Object.entries(CHECKS).map(([name, kinds]): [string, Invoke] => [
    name,
    (args) => forEachCell(args, ([cell]) => wrapped(kinds.includes(cell!.kind))),
  ]),
  // A text in a single cell is passed over like one in a range, but a condition counts.
  ...Object.keys(SUMMARIES).map((name): [string, Invoke] => [
    name,
    (args) => {
      const given = args.map((arg) => (arg.kind === BOOLEAN ? wrapped(Number(arg.value)) : arg))
      return summaryOf(name, given.flatMap(cellsIn))
    },
  ]),
  ...['SUM', 'AVERAGE'].map((name): [string, Invoke] => [
    `${name}IF`,
    ([range, criterion, target]) => summarize(name, target ?? range!, [range!, criterion!]),
  ]),
  ...['SUM', 'AVERAGE', 'MAX', 'MIN'].map((name): [string, Invoke] => [
    `${name}IFS`,
    ([target, ...conditions]) => summarize(name, target!, conditions),
  ]),
  ...['COUNTIF', 'COUNTIFS'].map((name): [string, Invoke] => [name, (args) => summarize('COUNT', args[0]!, args)]),
]

/** They come before the engine's own. */
export const FUNCTIONS = new Map(
  INVOKES.map(([name, invoke]) => [
    name,
    { minArity: 1, maxArity: 255, invoke: (args: unknown[]) => invoke(args as Value[]) },
  ]),
)
