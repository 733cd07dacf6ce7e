// What the formula engine asks us while it calculates a workbook. The build puts these calls into it.
import { hash } from 'node:crypto'
import { cellsIn, failure, type Value } from './functions.ts'

export { readCellText } from './cell-text.ts'
export { haveOrder } from './functions.ts'

/** It takes the number of the first row for all of a range. Under a name of our own, it asks us. */
const NUMBERS_OF_RANGE = /(?<![\w.])(ROW|COLUMN)(?=\([^()]*:)/gi

/** It also takes the plus of =+A1 for a sum, even before a text. */
export const knownFormula = (formula: string) => formula.replace(/^\+/, '').replace(NUMBERS_OF_RANGE, '$1NUMBERS')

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

/** Of a formula that the engine doesn't understand. While all that it looks at is the same, so is what the program found. */
export function unknownResult(
  { cells, areas }: Record<'cells' | 'areas', object[]>,
  rangeAt: (place: object) => Value,
) {
  const seen = [...cells, ...areas].map(rangeAt).flatMap(cellsIn)
  const inputs = JSON.stringify(seen.map(({ value, code, inputs }) => value ?? [code, inputs]))
  const result = { ...failure('#NAME?'), inputs: hash('md5', inputs) }
  return { scalar: result, raw: result }
}
