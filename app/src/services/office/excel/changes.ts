// What is to be changed in a workbook: cells by their addresses, and rows that come in between.
import { utils } from '@e965/xlsx'
import { isRecord, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, readJson, refuse } from '../format.ts'
import { type Cell, isFormula, readCell } from './entry.ts'
import type { Gap } from './insert-rows.ts'
import { checkKeys } from './sheet-sources.ts'

export interface Change {
  sheet: string
  address: string
  value: Cell
  /** The address of the cell whose look it takes. */
  like?: string
}

/** The rows come before the one that is named, as it was at first. */
export interface Insertion extends Gap {
  rows: Cell[][]
}

/** Of a cell, of several in one column, or of a row. */
const ADDRESS = /^(?:'?(.+?)'?!)?\$?([A-Z]*)\$?(\d+)(?::\$?\2\$?(\d+))?$/i

const SHEET_NAME = /"[^"]*"|'((?:[^']|'')+)'!|([\p{L}\p{N}_.]+)!/gu

/** The program would ask for a file of that name. */
export function checkSheets(formula: string, sheets: string[]) {
  for (const [, quoted, plain] of formula.matchAll(SHEET_NAME)) {
    const name = quoted?.replaceAll("''", "'") ?? plain
    if (name && !/[[:]/.test(name) && !sheets.some((sheet) => sheet.toLowerCase() === name.toLowerCase()))
      refuse(`公式 ${formula} 用到工作表「${name}」，但没有它。有：${sheets.join('、')}`)
  }
}

export function readChanges(source: Input, sheets: string[]): (Change | Insertion)[] {
  const written = readJson(source)
  if (!isRecord(written)) refuse(`修改要写成 JSON：{"${sheets[0]}!B3": 新值}。${source.path} 不是`)
  return Object.entries(written).flatMap(([key, given]): (Change | Insertion)[] => {
    const [, sheet = sheets[0]!, column = '', row = '', last] = ADDRESS.exec(key) ?? []
    const count = last ? Number(last) - Number(row) + 1 : 1
    if (isRecord(given)) checkKeys(given, ['value', 'like'], `「${key}」`)
    const { value, like } = isRecord(given) ? given : { value: given, like: undefined }
    const isRows = Array.isArray(value) && value.every(Array.isArray)
    if (!Number(row) || count < 1 || (last && (isRows || !column)))
      refuse(
        `「${key}」写不了：一格写 "${sheets[0]}!B3"，一列里的几格填同样的写 "${sheets[0]}!B3:B9"，几行几列写左上角的一格和 [[…], […]]，插入新行写 "${sheets[0]}!9"`,
      )
    if (!sheets.includes(sheet)) refuse(`没有工作表「${sheet}」。有：${sheets.join('、')}`)
    if (value === undefined) refuse(`「${key}」要写成新值，或 {"value": 新值, "like": "B3"}`)
    if (!isRows && (Array.isArray(value) || !column)) refuse(`「${key}」要给出几行：[["…", 5], ["…", 6]]`)
    const written = isRows ? (value as unknown[][]) : Array.from({ length: count }, () => [value])
    const rows = written.map((cells) => cells.map((cell) => readCell(cell, `「${key}」`)))
    for (const cell of rows.flat()) if (isFormula(cell)) checkSheets(cell, sheets)
    if (!column) return [{ sheet, row: Number(row), count: rows.length, rows }]
    return cellsFrom(sheet, utils.decode_cell(column.toUpperCase() + row), rows, textOf(like) || undefined)
  })
}

export const cellsFrom = (sheet: string, start: { r: number; c: number }, rows: Cell[][], like?: string): Change[] =>
  rows.flatMap((cells, down) =>
    cells.map((value, across) => ({
      sheet,
      address: utils.encode_cell({ r: start.r + down, c: start.c + across }),
      value: typeof value === 'string' ? value.replaceAll('{row}', String(start.r + down + 1)) : value,
      like,
    })),
  )
