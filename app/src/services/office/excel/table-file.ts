// Opens whatever people call a table: .xlsx, .xls, and text in any of the encodings that such files come in.
import { basename, extname } from 'node:path'
import { type CellObject, read, SSF, type WorkBook } from '@e965/xlsx'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { decodeText, type Input, isOldFormat, openParts, type Parts, refuseDamaged, refuseLocked } from '../format.ts'
import { CHINESE_FORMAT, DAYS_TO_1904, FORMATS, showNumber } from './cell-text.ts'

export interface TableFile {
  book: WorkBook
  /** Its cells are texts, whatever they mean. */
  isText: boolean
  pictures: Parts
}

/** How the library shows a date whose format is built into the program: each country has its own. */
const AMERICAN_DATE = /^\d+\/\d+\/\d\d\b/

/** As most files have it: counted from 1900, and with its format. */
function mendDate(cell: CellObject, isFrom1904: boolean | undefined) {
  const isAmerican = AMERICAN_DATE.test(cell.w ?? '')
  if (cell.t !== 'n' || !(isAmerican || SSF.is_date(textOf(cell.z)))) return
  let days = Number(cell.v)
  if (isFrom1904 && days > 366) days += DAYS_TO_1904 // no time of day, and no length of time
  cell.v = days
  if (!isAmerican) return
  cell.z = FORMATS[days % 1 ? 'datetime' : 'date']!
  cell.w = showNumber(days, cell.z)
}

/** Where the library leaves it out, or mistakes the format. */
function mendText(cell: CellObject) {
  const format = textOf(cell.z) || 'General'
  if (cell.t !== 'n' || (cell.w !== undefined && format.search(CHINESE_FORMAT) < 0)) return
  try {
    cell.w = showNumber(Number(cell.v), format)
  } catch {
    cell.w = String(cell.v) // a format that no program should have written
  }
}

export function openTables(input: Input): TableFile {
  const { path, bytes } = input
  const ending = extname(path).toLowerCase()
  const isOld = isOldFormat(input)
  const isText = ending !== '.xlsx' && !isOld && !bytes.subarray(0, 2).equals(Buffer.from('PK'))
  const parts: Parts = isText || isOld ? new Map() : openParts(input)
  try {
    const book = isText
      ? read(decodeText(bytes), { type: 'string', raw: true, dense: true })
      : read(bytes, { cellNF: true, dense: true, sheetStubs: true }) // formulas without a result are such stubs
    if (isText && book.SheetNames.length === 1) {
      const name = basename(path, extname(path))
      book.Sheets = { [name]: book.Sheets[book.SheetNames[0]!]! }
      book.SheetNames = [name]
    }
    const { date1904 } = book.Workbook?.WBProps ?? {}
    for (const name of book.SheetNames)
      for (const row of book.Sheets[name]!['!data'] ?? [])
        row?.forEach((cell) => {
          mendDate(cell, date1904)
          mendText(cell)
        })
    return {
      book,
      isText,
      pictures: new Map([...parts].filter(([name]) => /\/media\/.+\.(png|jpe?g|gif)$/i.test(name))),
    }
  } catch (error) {
    return /password-protected/.test(messageOf(error)) ? refuseLocked(path) : refuseDamaged(path)
  }
}
