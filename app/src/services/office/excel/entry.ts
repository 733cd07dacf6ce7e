// What somebody enters into a cell: a value, a text that means one, or a formula.
import { SSF } from '@e965/xlsx'
import { refuse } from '../format.ts'
import { displayNumber, FORMATS, readCellText } from './cell-text.ts'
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
  /^\d{1,4}([-/.年月]\d{1,4}){0,2}[月日]?( [\d:]+)?$/.test(text) ||
  [text, `1-${text}`].some((date) => ownFunction('DATEVALUE')([wrapped(date)]).value)

/** The days of our times are numbers of five digits: 2026 is one in 1905. */
const isDayNumber = (value: number) => value >= 10_000 && value < 100_000

const NEW_YEAR = 46_023
const formOf = (text: string) => text.replace(/\d+/g, '0')

/** Whether the cell itself shows days like that: `2026E`, or `Dec-25A`. */
const isShownLike = (text: string, format: string) =>
  /\d/.test(text) &&
  Array.from({ length: 365 }, (_, day) => formOf(displayNumber(NEW_YEAR + day, format))).includes(formOf(text))

/** In a cell for days, it would show another one, or be a text that no sum or filter by date finds. */
function isNoDay({ value, format = '' }: Entry, dayFormat: string): boolean {
  if (typeof value === 'number') return !isDayNumber(value) && !SSF.is_date(format)
  return typeof value === 'string' && (isDateMeant(value.trim()) || isShownLike(value.trim(), dayFormat))
}

export function readEntry(cell: Cell, isText: boolean, place: string, dayFormat?: string): Entry {
  if (cell === '') return { value: null } // a text in the way of sums
  if (typeof cell === 'string' && cell.startsWith("'")) return { value: cell.slice(1) }
  if (isFormula(cell))
    return {
      value: null,
      formula: storedFormula(cell, place),
      format: DATE_FORMULA.test(cell) ? FORMATS.date : undefined,
    }
  const entry: Entry =
    typeof cell === 'string' && !isText ? readCellText(cell) : { value: isText && cell !== null ? String(cell) : cell }
  if (dayFormat !== undefined && isNoDay(entry, dayFormat))
    refuse(
      `${place} 是日期格，「${cell}」写进去不是日期：日期写成 "2026-05-01"，文字在前面加一个 '，数字换列的 format 或用 "like" 随别的格子`,
    )
  return entry
}
