// Opens whatever people call a table: .xlsx, .xls, and text in any of the encodings that such files come in.
import { basename, extname } from 'node:path'
import { read, type WorkBook } from '@e965/xlsx'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { decodeText, type Input, isOldFormat, openParts, type Parts, refuseDamaged, refuseLocked } from '../format.ts'

export interface TableFile {
  book: WorkBook
  /** Its cells are texts, whatever they mean. */
  isText: boolean
  pictures: Parts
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
    return {
      book,
      isText,
      pictures: new Map([...parts].filter(([name]) => /\/media\/.+\.(png|jpe?g|gif)$/i.test(name))),
    }
  } catch (error) {
    return /password-protected/.test(messageOf(error)) ? refuseLocked(path) : refuseDamaged(path)
  }
}
