// The text of a table: every sheet as it shows, with the addresses that a change needs.
import { extname } from 'node:path'
import { type CellObject, utils, type WorkBook } from '@e965/xlsx'
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { markdownTable } from '../chart-text.ts'
import { type Input, type Options, type Parts, picturesLeft, refuse, savePicture } from '../format.ts'
import { moveFormula } from './references.ts'
import { openTables, type Place } from './table-file.ts'

/** Shared by the sheets of a file. */
const MAX_CHARS = 40_000
const MIN_SHEET_CHARS = 2000
const MAX_NOTES = 40

const NO_RESULT = '（未算出）'

export function shown({ t: type, v: value, w: text, f: formula }: CellObject): string {
  if (type === 'z') return formula ? NO_RESULT : ''
  if (type !== 'n') return text ?? textOf(value)
  return /\dE\+/.test(text!) ? String(value) : text!.trim()
}

const TOTAL = /[合总小共]\s*计|累计|汇总|平均|total|average/i

/** Formulas that were filled down or across are one. */
function formulaNotes(places: Place[]): string[] {
  const filled = places.filter(({ cell }) => cell.f)
  const groups = Map.groupBy(filled, ({ cell, row, column }) => moveFormula(cell.f!, -row, -column))
  return [...groups.values()].map((group) => {
    const [first, last] = [group[0]!, group.at(-1)!].map(({ row, column }) => utils.encode_cell({ r: row, c: column }))
    return `${first}${group.length > 1 ? `…${last}（${group.length} 格，逐格类推）` : ''} =${group[0]!.cell.f}`
  })
}

export function noteLine(label: string, notes: string[]): string[] {
  const rest = notes.length - MAX_NOTES
  return notes.length ? [`${label}：${notes.slice(0, MAX_NOTES).join('；')}${rest > 0 ? `；还有 ${rest} 处` : ''}`] : []
}

/**
 * With the letters of the columns and the numbers of the rows that hold anything, up to the first row that is too much.
 * Without a limit it is to be compared: one new row changes the numbers of all below it.
 */
function tableOf(rows: Place[][], maxChars: number): { table: string; next?: number } {
  const columns = [...new Set(rows.flatMap((row) => row.map(({ column }) => column)))].sort((one, other) => one - other)
  const lines = [['', ...columns.map(utils.encode_col)]]
  let length = 0
  for (const row of rows) {
    const number = row[0]!.row + 1
    const texts = new Map(row.map(({ cell, column }) => [column, shown(cell)]))
    const line = [maxChars === Infinity ? '' : String(number), ...columns.map((column) => texts.get(column) ?? '')]
    length += line.join(' | ').length
    if (length > maxChars && lines.length > 1) return { table: markdownTable(lines), next: number }
    lines.push(line)
  }
  return { table: markdownTable(lines) }
}

/** Of the rows that are not listed: those that call themselves totals, and the last one. */
function endsOf(unseen: Place[][]): string[] {
  const totals = unseen.filter((row) => row.some(({ cell }) => cell.t === 's' && TOTAL.test(textOf(cell.v))))
  const rows = new Set([...totals.slice(0, MAX_NOTES), unseen.at(-1)!])
  const some = totals.length > MAX_NOTES ? `里的前 ${MAX_NOTES} 行` : ''
  return [`其中叫合计的 ${totals.length} 行${some}，和末行：`, '', tableOf([...rows], MAX_CHARS).table]
}

function sheetText(
  book: WorkBook,
  name: string,
  isListed: (row: number) => boolean,
  maxChars: number,
  isText: boolean,
) {
  const sheet = book.Sheets[name]!
  const rows: Place[][] = []
  // Both lists have holes where nothing is written.
  sheet['!data']?.forEach((cells, row) => {
    const places: Place[] = []
    cells?.forEach((cell, column) => {
      if (cell && (shown(cell) || cell.c)) places.push({ cell, row, column })
    })
    if (places.length) rows.push(places)
  })
  const hidden = book.Workbook?.Sheets?.[book.SheetNames.indexOf(name)]?.Hidden ? '（隐藏的工作表）' : ''
  if (!rows.length) return `## ${name}${hidden}\n（空）`

  const wanted = rows.filter(([place]) => isListed(place!.row + 1))
  const { table, next } = tableOf(wanted, maxChars)
  const last = rows.at(-1)![0]!.row + 1
  const places = rows.flat()
  return [
    isText && maxChars === Infinity ? '' : `## ${name}${hidden}`, // a text has only the name of its file
    '',
    table,
    next ? `（还有第 ${next} 到 ${last} 行没有列出。续读：--sheet "${name}!${next}:${last}"）` : '',
    ...(next ? endsOf(rows.filter(([place]) => place!.row + 1 >= next)) : []),
    ...(table.includes(NO_RESULT) ? [`${NO_RESULT}的公式，Excel 和 WPS 打开文件时会算。现在就要结果，就写脚本算`] : []),
    ...noteLine('公式', formulaNotes(places)),
    ...noteLine('合并的单元格', (sheet['!merges'] ?? []).map(utils.encode_range)),
    ...noteLine(
      '批注',
      places.flatMap(({ cell, row, column }) =>
        (cell.c ?? []).map(({ t: text }) => `${utils.encode_cell({ r: row, c: column })} ${oneLine(text)}`),
      ),
    ),
  ].join('\n')
}

/** Receipts and photos that stand beside the cells or in them. */
function pictureNotes(input: Input, pictures: Parts, folder: string | undefined): string[] {
  if (!folder) return picturesLeft(pictures.size)
  return [...pictures].map(([name, bytes], at) => savePicture(input, folder, `${at + 1}${extname(name)}`, bytes))
}

export async function readWorkbook(input: Input, options: Options): Promise<string> {
  const { book, isText, pictures } = await openTables(input)
  const [, name, first = 1, last = Infinity] = /^(.*?)(?:!(\d+):(\d+))?$/s.exec(options.sheet ?? '')!
  if (name && !book.SheetNames.includes(name)) refuse(`没有工作表「${name}」。有：${book.SheetNames.join('、')}`)
  const names = name ? [name] : book.SheetNames
  const maxChars = options.compare ? Infinity : Math.max(MIN_SHEET_CHARS, MAX_CHARS / names.length)
  const isListed = (row: number) => row >= Number(first) && row <= Number(last)
  const texts = names.map((sheet) => sheetText(book, sheet, isListed, maxChars, isText))
  return [...texts, ...pictureNotes(input, pictures, options.images)].join('\n\n')
}
