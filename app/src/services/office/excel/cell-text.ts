// What a text means that stands in a table: a number, a date, or only itself.
import { SSF } from '@e965/xlsx'
import { refuse } from '../format.ts'

export interface CellValue {
  /** Dates are numbers too, as in every workbook. */
  value: number | string
  /** The number format that shows it as it was written. */
  format?: string
}

/** The names that a source may use in place of a number format. */
export const FORMATS: Record<string, string> = {
  date: 'yyyy-mm-dd',
  datetime: 'yyyy-mm-dd hh:mm',
  integer: '#,##0',
  number: '#,##0.00',
  money: '"¥"#,##0.00',
  percent: '0.0%',
  text: '@',
}

const DOLLARS = '"$"#,##0.00'

const DATE = /^(\d{4})[-/.年](\d{1,2})[-/.月](\d{1,2})日?(?:[ T](\d{1,2}):(\d{2})(?::(\d{2}))?)?$/
const TIME = /^([01]?\d|2[0-3]):([0-5]\d)(?::([0-5]\d))?$/
const NUMBER = /^([-+]?)([¥￥$]?)(\d{1,3}(?:[,，]\d{3})+|\d+)(\.\d+)?(%?)$/
/** A longer number shows as 1.2E+11. */
const MAX_PLAIN_DIGITS = 11

/** In files that began on an old Mac, day 0 is that much later. */
export const DAYS_TO_1904 = 1462

const DAY_MS = 86_400_000
const DAYS_TO_1970 = 25_569

const partOfDay = ([hours = 0, minutes = 0, seconds = 0]: number[]) => (hours * 3600 + minutes * 60 + seconds) / 86_400

function dateOf(text: string, firstDay: number): CellValue | null {
  const [year = 0, month = 0, day = 0, ...time] = (DATE.exec(text) ?? []).slice(1).map((part) => Number(part ?? 0))
  const midnight = new Date(Date.UTC(year, month - 1, day))
  if (year < 1901 || midnight.getUTCMonth() !== month - 1 || midnight.getUTCDate() !== day) return null
  return {
    value: midnight.getTime() / DAY_MS + DAYS_TO_1970 - firstDay + partOfDay(time),
    format: FORMATS[/:/.test(text) ? 'datetime' : 'date'],
  }
}

function timeOf(text: string): CellValue | null {
  const time = TIME.exec(text)?.slice(1)
  if (!time) return null
  const [hours = '', , seconds] = time
  return {
    value: partOfDay(time.map((part) => Number(part ?? 0))),
    format: `${hours.replace(/\d/g, 'h')}:mm${seconds ? ':ss' : ''}`,
  }
}

/** Of what can be added up, and no date. */
export const isNumberFormat = (format: string) => /[0#]/.test(format) && !SSF.is_date(format)

/** Of a day, a month or a year, and not only of hours. */
export const isDayFormat = (format: string) => SSF.is_date(format) && !/^[^dy]*[hs][^dy]*$/i.test(format)

/** The number of an invoice, an account or a person: nothing to calculate with, and every digit counts. */
export const isIdentifier = (text: string) =>
  /^'\d+$|^0\d+$/.test(text) || (/^\d+$/.test(text) && text.length > MAX_PLAIN_DIGITS)

export function readCellText(written: string, firstDay = 0): CellValue {
  // What is below zero may have its sign behind that of the currency, or stand in brackets: $(89.50), ($89.50).
  const text = written
    .trim()
    .replace(/^([¥￥$])([-(])/, '$2$1')
    .replace(/^\(([¥￥$].+)\)$/, '-$1')
  const date = dateOf(text, firstDay) ?? timeOf(text)
  if (date) return date
  const [, sign, currency, whole = '', fraction = '', percent] = NUMBER.exec(text) ?? []
  if (!whole || isIdentifier(text)) return { value: written }
  const number = Number(`${sign}${whole.replace(/[,，]/g, '')}${fraction}`)
  if (percent) return { value: number / 100, format: fraction ? '0.00%' : '0%' }
  if (currency) return { value: number, format: currency === '$' ? DOLLARS : FORMATS.money }
  if (/\D/.test(whole)) return { value: number, format: fraction ? FORMATS.number : FORMATS.integer }
  return { value: number }
}

/** With quotes around the signs that others write without them, such as the dots of `dd.mm.yyyy`. */
const quoted = (format: string) =>
  format.replace(/"[^"]*"|\[[^\]]*\]|\\.|([^\p{ASCII}]+|(?<=[0#])-(?=[0#])|(?<=[dmyhs])\.(?!0))/giu, (whole, signs) =>
    signs ? `"${signs}"` : whole,
  )

/** Weekdays, the General format and digits as Chinese programs write them, the country that a format is of, and below. */
export const CHINESE_FORMAT = /\ba{3,4}\b|G\/通用格式|\[(\$-|DBNum)\w+\]|[\\!]\.0/gi
/** `0\.0,` shows 46000 as 4.6: the point is a mere sign between the digits of 46. */
const IN_TEN_THOUSANDS = /[\\!]\.(0+)(,*)/

const CHINESE_DIGITS: Record<string, [digits: string, units: string]> = {
  1: ['〇一二三四五六七八九', '千百十'],
  2: ['零壹贰叁肆伍陆柒捌玖', '仟佰拾'],
  3: ['０１２３４５６７８９', '千百十'],
}

/** 10500 becomes 1万05佰. */
function withUnits(whole: string, units: string): string {
  const groups = whole.padStart(Math.ceil(whole.length / 4) * 4, '0').match(/.{4}/g)!
  const parts = groups.map((group, at) => {
    const part = group.replace(/[1-9]/g, (digit, place) => digit + (units[place] ?? '')).replace(/0+$/, '')
    return part && part + ['', '万', '亿', '兆'][groups.length - 1 - at]
  })
  return (
    parts
      .map((part) => part || '0')
      .join('')
      .replace(/0+/g, '0')
      .replace(/^0|0$/g, '') || '0'
  )
}

/** Throws for what is no number format. `firstDay` is how many days the workbook leaves out before it begins to count. */
export function showNumber(value: number, format: string, firstDay = 0): string {
  const [sign, decimals = '', thousands = ''] = IN_TEN_THOUSANDS.exec(format) ?? []
  if (sign)
    return showNumber(value / 10 ** (decimals.length + 3 * thousands.length), format.replace(sign, `.${decimals}`))
  const weekday = '日一二三四五六'[(Math.floor(value) + firstDay + 6) % 7]
  const known = format.replace(CHINESE_FORMAT, (sign) =>
    /^a/i.test(sign) ? `"${sign.length > 3 ? '星期' : ''}${weekday}"` : sign.startsWith('G') ? 'General' : '',
  )
  // The library forgets what stands beside General.
  const general = () => `"${SSF.format('General', known.includes(';') ? Math.abs(value) : value)}"`
  const written = quoted(known || 'General').replace(/General/gi, general)
  const text: string = SSF.format(written, value, { date1904: firstDay > 0 })
  const [digits, units] = CHINESE_DIGITS[/\[DBNum(\d)\]/i.exec(format)?.[1] ?? ''] ?? []
  if (!digits) return text
  // 壹仟贰佰叁拾肆, or digit by digit where the format names them, as in 伍角陆分. Dates are both: 二〇二六年十二月五日.
  const isDate = SSF.is_date(known)
  const words = isDate
    ? text.replace(/(?<!\d)\d\d?(?!\d)/g, (whole) => withUnits(whole, units!).replace('1十', '十'))
    : known.includes('0')
      ? text
      : text.replace(/\d+/, (whole) => withUnits(whole, units!))
  return words.replace(/\d/g, (digit) => digits[Number(digit)]!)
}

/** Plain where the format is one that no program should have written. */
export function displayNumber(value: number, format: string): string {
  try {
    return showNumber(value, format)
  } catch {
    return String(value)
  }
}

/** Of one of our names, or of a format as workbooks know them. */
export function formatOf(name: string): string {
  const format = FORMATS[name] ?? quoted(name)
  try {
    showNumber(1, format)
    return format
  } catch {
    refuse(`format 不对：${name}。可用：${Object.keys(FORMATS).join(' ')}，或 Excel 的数字格式`)
  }
}
