// Opens whatever people call a table: .xlsx, .xls, and text in any of the encodings that such files come in.
import { basename, extname } from 'node:path'
import { type CellObject, read, SSF, utils, type WorkBook } from '@e965/xlsx'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import {
  decodeText,
  type Input,
  isOldFormat,
  openParts,
  type Parts,
  packParts,
  partText,
  refuseDamaged,
  refuseLocked,
  setPartText,
} from '../format.ts'
import { CHINESE_FORMAT, DAYS_TO_1904, displayNumber, FORMATS, showNumber } from './cell-text.ts'
import { resultsIn } from './recalculate.ts'
import { writeOutShared } from './sheet-xml.ts'

export interface Place {
  cell: CellObject
  row: number
  column: number
}

export interface TableFile {
  book: WorkBook
  /** Its cells are texts, whatever they mean. */
  isText: boolean
  pictures: Parts
}

/** What the library takes for the date formats that are built into the program: each country has its own. */
const AMERICAN_DATE = /^m\/d\/yy\b/
/** The first cell of a Chinese one has only its text. */
const AMERICAN_DAY = /^\d+\/\d+\/\d+$/

/** As most files have it: counted from 1900, and with its format. */
function mendDate(cell: CellObject, isFrom1904: boolean | undefined) {
  const isAmerican = cell.z ? AMERICAN_DATE.test(textOf(cell.z)) : AMERICAN_DAY.test(textOf(cell.w))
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
  cell.w = displayNumber(Number(cell.v), format)
}

/** Some programs that calculate nothing leave the result out, and others write 0 for each. */
async function fillInResults({ SheetNames, Sheets }: WorkBook, parts: Parts) {
  const formulas = SheetNames.flatMap((name) =>
    (Sheets[name]!['!data'] ?? []).flatMap((cells, row) =>
      (cells ?? []).flatMap((cell, column) =>
        cell?.f ? { cell, place: `${name}!${utils.encode_cell({ r: row, c: column })}` } : [],
      ),
    ),
  )
  const isEmpty = ({ cell }: { cell: CellObject }) => cell.t === 'z' || cell.v === 0
  const missing = formulas.every(isEmpty) ? formulas : formulas.filter(({ cell }) => cell.t === 'z')
  const results = missing.length ? await resultsIn(parts) : null
  for (const { cell, place } of missing) {
    const result = results?.get(place) ?? null
    if (typeof result === 'number')
      Object.assign(cell, { t: 'n', v: result, w: displayNumber(result, textOf(cell.z) || 'General') })
    // A single one was left out because the engine can't tell, and its error would be false.
    else if (result !== null && (missing === formulas || !String(result).startsWith('#')))
      Object.assign(cell, { t: 's', v: String(result), w: String(result) })
  }
}

export async function openTables(input: Input): Promise<TableFile> {
  const { path, bytes } = input
  const ending = extname(path).toLowerCase()
  const isOld = isOldFormat(input)
  const isText = ending !== '.xlsx' && !isOld && !bytes.subarray(0, 2).equals(Buffer.from('PK'))
  const parts: Parts = isText || isOld ? new Map() : openParts(input)
  const shared = [...parts.keys()].filter(
    (name) => name.includes('/worksheets/') && partText(parts, name).includes(' t="shared"'),
  )
  for (const name of shared) setPartText(parts, name, writeOutShared(partText(parts, name)))
  try {
    const book = isText
      ? read(decodeText(bytes), { type: 'string', raw: true, dense: true })
      : read(shared.length ? packParts(parts) : bytes, { cellNF: true, dense: true, sheetStubs: true }) // formulas without a result are such stubs
    if (isText && book.SheetNames.length === 1) {
      const name = basename(path, extname(path))
      book.Sheets = { [name]: book.Sheets[book.SheetNames[0]!]! }
      book.SheetNames = [name]
    }
    if (parts.size) await fillInResults(book, parts)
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
