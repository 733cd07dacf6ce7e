// What somebody enters into a cell: a value, a text that means one, or a formula.
import { refuse } from '../format.ts'
import { FORMATS, readCellText } from './cell-text.ts'
import { storedFormula } from './formula.ts'
import { ownFunction, wrapped } from './functions.ts'

/** A text that begins with `=` is a formula, and one that begins with `'` is the text behind it, as in every workbook. */
export type Cell = string | number | boolean | null

const MAX_CHARS = 32_767
/** Workbooks show 0 for the digits behind them. */
const MAX_DIGITS = 15

/** Of JSON, where digits in quotes are meant as text: a number of an invoice or an account. */
export function readCell(value: unknown, place: string): Cell {
  if (value === undefined || value === null) return null
  if (Number.isInteger(value) && Math.abs(value as number) >= 10 ** MAX_DIGITS)
    refuse(`${place}的 ${value} 超过 ${MAX_DIGITS} 位，Excel 记不住末尾的数字：把它写成带引号的文本`)
  if (typeof value === 'string' && value.length > MAX_CHARS)
    refuse(`${place}的文字超过 ${MAX_CHARS} 个字符，Excel 放不下`)
  if (typeof value === 'string' && /^\d+$/.test(value)) return `'${value}`
  return ['string', 'number', 'boolean'].includes(typeof value)
    ? (value as Cell)
    : refuse(`${place}里有不是文本、数字的内容：${JSON.stringify(value)}`)
}

export const isFormula = (cell: Cell): cell is string => typeof cell === 'string' && cell.startsWith('=')

/** Digits in quotes, where numbers belong: an amount, unless a number would lose some of them. */
export const amountIn = (cell: Cell): Cell =>
  typeof cell === 'string' && /^'?(0|[1-9]\d{0,14})$/.test(cell) ? Number(cell.replace("'", '')) : cell

export interface Entry {
  value: Cell
  formula?: string
  /** The number format that it asks for. */
  format?: string
}

const DATE_FORMULA = /^=(DATE|TODAY|EDATE|EOMONTH|WORKDAY|WORKDAY\.INTL)\(/i

/** Such as `04/10/24`, `2026年5月` or `Apr-24`, which say no day for sure. */
const isDateMeant = (text: string) =>
  /^\d+([-/.年月]\d+){0,2}[月日]?( [\d:]+)?$/.test(text) ||
  [text, `1-${text}`].some((date) => ownFunction('DATEVALUE')([wrapped(date)]).value)

export function readEntry(cell: Cell, isText: boolean, place: string, isDate = false): Entry {
  if (cell === '') return { value: null } // a text in the way of sums
  if (typeof cell !== 'string') return { value: isText && cell !== null ? String(cell) : cell }
  if (cell.startsWith("'")) return { value: cell.slice(1) }
  if (isFormula(cell))
    return {
      value: null,
      formula: storedFormula(cell, place),
      format: DATE_FORMULA.test(cell) ? FORMATS.date : undefined,
    }
  const entry = isText ? { value: cell } : readCellText(cell)
  if (isDate && typeof entry.value === 'string' && isDateMeant(entry.value.trim()))
    refuse(`${place} 是日期，「${entry.value}」写进去只是文字：日期写成 "2026-05-01"；要文字就在前面加一个 '`)
  return entry
}
