// What somebody enters into a cell: a value, a text that means one, or a formula.
import { SSF } from '@e965/xlsx'
import { refuse } from '../format.ts'
import { displayNumber, FORMATS, isDayFormat, readCellText } from './cell-text.ts'
import { storedFormula } from './formula.ts'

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

const DATE_PARTS =
  /(?<!\d)(\d\d?|[12]\d{3})(?!\d)|(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec|[a-z]+day)[a-z]*|[ap]m/gi
/** `000` for `04/10/24` and `2 Mar 2026`, and `00` for `2026年5月` and `May-26`. */
const formOf = (text: string) => text.replace(DATE_PARTS, '0').replace(/[-/.,:\s年月]|日$/g, '')

const A_DAY = 46_023

/** In a cell that shows days, it would be another one than is meant, or a text that no filter by date finds. */
function isMistaken({ value, format = '' }: Entry, dayFormat: string): boolean {
  if (typeof value === 'string')
    return /\d/.test(value) && formOf(displayNumber(A_DAY, dayFormat)).startsWith(formOf(value))
  // The days of our times have five digits: 2026 is one in 1905.
  return typeof value === 'number' && !SSF.is_date(format) && !(value >= 10_000 && value < 100_000)
}

/** `format` is that of the cell. */
export function readEntry(cell: Cell, place: string, format = ''): Entry {
  if (cell === '') return { value: null } // a text in the way of sums
  if (typeof cell === 'string' && cell.startsWith("'")) return { value: cell.slice(1) }
  if (isFormula(cell))
    return {
      value: null,
      formula: storedFormula(cell, place),
      format: DATE_FORMULA.test(cell) ? FORMATS.date : undefined,
    }
  if (format === FORMATS.text && cell !== null) return { value: String(cell) }
  const entry: Entry = typeof cell === 'string' ? readCellText(cell) : { value: cell }
  if (isDayFormat(format) && isMistaken(entry, format))
    refuse(
      `${place} 是日期格，「${cell}」写进去不是日期：日期写成 "2026-05-01"，文字在前面加一个 '，数字换列的 format 或用 "like" 随别的格子`,
    )
  return entry
}
