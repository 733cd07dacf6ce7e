// What the formula engine asks us while it calculates a workbook. The build puts these calls into it.
import { hash } from 'node:crypto'
import { SSF } from '@e965/xlsx'
import { isRecord } from '../../../foundation/base/unknown-value.ts'
import { cellsIn, failure, firstDay, type Value, wrapped } from './functions.ts'

export { readCellText } from './cell-text.ts'
export { firstDay, haveOrder } from './functions.ts'

/** It takes the number of the first row for all of a range. Under a name of our own, it asks us. */
const NUMBERS_OF_RANGE = /(?<![\w.])(ROW|COLUMN)(?=\([^()]*:)/gi

/** It also takes the plus of =+A1 for a sum, even before a text. */
export const knownFormula = (formula: string) => formula.replace(/^\+/, '').replace(NUMBERS_OF_RANGE, '$1NUMBERS')

export const numberOfDay = (number: number) => (number < 61 && !firstDay() ? number - 1 : number)

/** Excel's 1900 begins with a 0 January and has a 29 February. */
export function dayOf(number: number, day: Date) {
  if (number < 0 || number >= 61 || firstDay()) return day
  const { m, d } = SSF.parse_date_code(number)
  return Object.assign(day, { getUTCFullYear: () => 1900, getUTCMonth: () => m - 1, getUTCDate: () => d })
}

/** What SUMIF adds up begins where it is told, and is as large as what the condition looks at. */
export function argumentsOf(name: string, args: { areas?: Record<string, number>[] }[]) {
  const [range, target] = [args[0]?.areas?.[0], args[2]?.areas?.[0]]
  if (!/^(SUM|AVERAGE)IF$/.test(name) || !range || !target) return args
  const [bottom, right] = [target.top! + range.bottom! - range.top!, target.left! + range.right! - range.left!]
  return args.with(2, { ...args[0], areas: [{ ...target, bottom, right }] })
}

/** One calculation. What the engine knows of names is forgotten wherever results change. */
interface Session {
  nameCache: Map<string, Value>
  rowsRead?: number
}

/** In ranges, counted for each formula that looks at them: half a minute's work, if much is done with each. */
const MAX_ROWS_READ = 200_000_000

export function checkWork({ rowsRead = 0 }: Session) {
  if (rowsRead > MAX_ROWS_READ) throw new Error('too much work')
}

/** Each range is a part of columns that are read once for all. `read` answers with as many of their rows. */
export function rangeOf(session: Session, columns: string, top: number, bottom: number, read: (rows: number) => Value) {
  let known = session.nameCache.get(columns)
  if (!known || known.height! < bottom) {
    known = read(Math.max(bottom, 2 * (known?.height ?? 0)))
    session.nameCache.set(columns, known)
  }
  const height = bottom - top + 1
  session.rowsRead = (session.rowsRead ?? 0) + height
  checkWork(session)
  const ofRows = (value: unknown) => (Array.isArray(value) ? value.slice(top - 1, bottom) : value)
  const part = Object.fromEntries(Object.entries(known).map(([name, value]) => [name, ofRows(value)]))
  return { ...part, height, originRow: top }
}

/** A cell that is calculated when somebody looks at it: a lookup in whole columns doesn't wait for the total below them. */
export function later(calculate: () => Value): Value {
  let known: Value | undefined
  return new Proxy({ kind: 0 }, { get: (_, name) => Reflect.get((known ??= calculate()), name) })
}

/** Whoever looks at what they fill finds it there. */
export function arraysFirst(order: string[], formulas: Map<string, { instance: { isDynamicArray: boolean } }>) {
  return [...order.filter((key) => formulas.get(key)!.instance.isDynamicArray), ...order]
}

/** Where only the program can tell: while all that the formula names is the same, so is the result that it `stored`. */
export function resultOf(
  { scalar, raw }: Record<'scalar' | 'raw', Value>,
  stored: unknown,
  places: object[],
  rangeAt: (place: object) => Value,
  known: Session['nameCache'],
) {
  const { code } = scalar
  if (!code || stored === null || isRecord(stored) || (raw.rows && code !== '#NAME?')) return { scalar, raw }
  const markOf = (place: object) => {
    const key = JSON.stringify(place)
    if (known.has(key)) return known.get(key)!.value
    known.set(key, wrapped('')) // this formula may stand there
    const seen = cellsIn(rangeAt(place)).map(({ value, code, inputs }) => value ?? [code, inputs?.()])
    return known.set(key, wrapped(hash('md5', JSON.stringify(seen)))).get(key)!.value
  }
  const result = { ...failure(code), inputs: () => places.map(markOf).join() } // once all is calculated
  return { scalar: result, raw: result }
}
