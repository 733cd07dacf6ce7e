// Changes cells in the XML of a workbook. Whatever isn't named stays as it is: formats, charts, notes, other cells.
import { xmlEncode } from '@cj-tech-master/excelts'
import { read, utils } from '@e965/xlsx'
import { strFromU8, strToU8 } from 'fflate'
import { isRecord, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import {
  type Input,
  openParts,
  type Parts,
  packParts,
  partText,
  refuse,
  refuseDamaged,
  setPartText,
} from '../format.ts'
import { childAt, childrenOf, openPart, relationsOf, removePart, savePart } from '../xml.ts'
import { type CellStyles, openStyles } from './cell-styles.ts'
import { type Cell, readCell, readEntry } from './entry.ts'
import { resultsOf } from './formula.ts'
import { cellsIn, cellXml, formulaIn, putCells, replaceCells } from './sheet-xml.ts'

interface Change {
  sheet: string
  address: string
  value: Cell
  /** The address of the cell whose look it takes. */
  like?: string
}

const ADDRESS = /^(?:'?(.+?)'?!)?\$?([A-Z]{1,3})\$?(\d+)$/i

function readChanges({ path, bytes }: Input, sheets: string[]): Change[] {
  const written = parseJsonOrUndefined(bytes.toString('utf8').replace(/^\ufeff/, ''))
  if (!isRecord(written)) refuse(`修改要写成 JSON：{"${sheets[0]}!B3": 新值}。${path} 不是`)
  return Object.entries(written).flatMap(([key, given]) => {
    const [, sheet = sheets[0]!, column = '', row = ''] = ADDRESS.exec(key) ?? []
    if (!column) refuse(`「${key}」不是单元格：写成 "${sheets[0]}!B3"`)
    if (!sheets.includes(sheet)) refuse(`没有工作表「${sheet}」。有：${sheets.join('、')}`)
    const { value, like } = isRecord(given) ? given : { value: given, like: undefined }
    const start = utils.decode_cell(column.toUpperCase() + row)
    const rows = (Array.isArray(value) ? value : [[value]]) as unknown[][]
    return rows.flatMap((cells, down) =>
      cells.map((cell, across) => {
        const address = utils.encode_cell({ r: start.r + down, c: start.c + across })
        return { sheet, address, value: readCell(cell, `${sheet}!${address}`), like: textOf(like) || undefined }
      }),
    )
  })
}

/** Where a file keeps its sheets, by their names. */
function sheetParts(parts: Parts, book: string): Map<string, string> {
  const relations = relationsOf(parts, book)
  return new Map(
    [...openPart(parts, book)!.getElementsByTagNameNS('*', 'sheet')].map((sheet) => {
      const id = [...sheet.attributes].find(({ localName }) => localName === 'id')?.value
      return [sheet.getAttribute('name')!, relations.find((relation) => relation.id === id)!.target]
    }),
  )
}

/** Other cells of a group may hold its formula only as a number. */
function writeOutShared(xml: string, sheet: string, { bytes }: Input): string {
  const cells = read(bytes, { xlfn: true, sheets: sheet }).Sheets[sheet]!
  return replaceCells(xml, (cell, prefix) => {
    if (!/\st="shared"/.test(formulaIn(cell) ?? '')) return undefined
    const formula = `<${prefix}f>${xmlEncode(cells[cell.address].f)}</${prefix}f>`
    const start = `<${prefix}c${cell.attributes}>`
    return `${start}${cell.content.replace(formulaIn(cell)!, () => formula)}</${prefix}c>`
  })
}

function checkMerged(xml: string, sheet: string, changes: Change[]) {
  for (const [, range = ''] of xml.matchAll(/<(?:\w+:)?mergeCell\b[^>]*\bref="([^"]+)"/g)) {
    const { s: start, e: end } = utils.decode_range(range)
    const first = utils.encode_cell(start)
    const hidden = changes.find(({ address }) => {
      const { r: row, c: column } = utils.decode_cell(address)
      return address !== first && row >= start.r && row <= end.r && column >= start.c && column <= end.c
    })
    if (hidden?.value) refuse(`${sheet}!${hidden.address} 在合并的单元格 ${range} 里，写了也看不见：写到 ${first}`)
  }
}

function changeSheet(before: string, sheet: string, changes: Change[], styles: CellStyles, file: Input): string {
  checkMerged(before, sheet, changes)
  const cells = new Map(cellsIn(before).map((cell) => [cell.address, cell]))
  if (cells.has('')) refuse(`这个文件的单元格没有地址，改不了：${file.path}。请用户用 Excel 或 WPS 打开后另存一份`)
  const isShared = changes.some(({ address }) => / t="shared"/.test(cells.get(address)?.content ?? ''))
  const xml = isShared ? writeOutShared(before, sheet, file) : before
  const looks = new Map([...cells].map(([address, { style }]) => [address, style]))
  const [, prefix = ''] = /<((?:\w+:)?)sheetData\b/.exec(xml) ?? []
  const written = changes.map(({ address, value, like }) => {
    const { r: row, c: column } = utils.decode_cell(address)
    const above = utils.encode_cell({ r: Math.max(0, row - 1), c: column })
    const look = (like ? cells.get(like.toUpperCase())?.style : looks.get(address)) ?? looks.get(above) ?? '0'
    const entry = readEntry(value, styles.isText(look), `${sheet}!${address}`)
    const style = styles.withFormat(look, entry.format)
    looks.set(address, style)
    const formula = entry.formula && `<${prefix}f>${xmlEncode(entry.formula)}</${prefix}f>`
    return [address, cellXml(prefix, ` r="${address}" s="${style}"`, entry.value, formula)] as const
  })
  return putCells(xml, new Map(written))
}

/** The program calculates everything anew when it opens the file, and in its own order. */
function askForCalculation(parts: Parts, bookPart: string) {
  const book = openPart(parts, bookPart)!
  const children = childrenOf(book)
  const last = children.findLast(({ localName }) => /^(sheets|externalReferences|definedNames)$/.test(localName!))!
  const name = last.nodeName.replace(last.localName!, 'calcPr')
  const known = childAt(book, name)
  const calculation = known ?? book.ownerDocument!.createElementNS(book.namespaceURI, name)
  if (!known) book.insertBefore(calculation, last.nextSibling)
  calculation.setAttribute('fullCalcOnLoad', '1')
  savePart(parts, bookPart, book)
  removePart(
    parts,
    bookPart,
    relationsOf(parts, bookPart).find(({ type }) => type === 'calcChain'),
  )
}

/** What formulas need. Pictures and charts may be of a kind that the engine can't open. */
const calculable = (parts: Parts, sheets: Map<string, string>): Parts =>
  new Map(
    [...parts]
      .filter(([name]) => !/(drawings|charts|media|comments\d*|threadedComments)\b/.test(name))
      .map(([name, bytes]) => [
        name,
        [...sheets.values()].includes(name)
          ? strToU8(strFromU8(bytes).replace(/<(\w+:)?(legacyD|d)rawing(HF)?\b[^>]*\/>/g, ''))
          : bytes,
      ]),
  )

/** For previews, and for whoever reads the file next. */
async function updateResults(parts: Parts, sheets: Map<string, string>, file: Input) {
  if (![...sheets.values()].some((part) => /<(\w+:)?f[\s>]/.test(partText(parts, part)))) return
  const results = (files: Parts) => resultsOf(packParts(calculable(files, sheets)))
  const [before, after] = [await results(openParts(file)), await results(parts)]
  for (const [sheet, part] of sheets) {
    const xml = partText(parts, part)
    const updated = replaceCells(xml, (cell, prefix) => {
      const formula = formulaIn(cell)
      const key = `${sheet}!${cell.address}`
      if (!formula || (before.get(key) === after.get(key) && /<(\w+:)?v\b/.test(cell.content))) return undefined
      return cellXml(prefix, cell.attributes, after.get(key) ?? null, formula)
    })
    if (updated !== xml) setPartText(parts, part, updated)
  }
}

export async function changeWorkbook(file: Input, sources: Input[]): Promise<Uint8Array> {
  const parts = openParts(file)
  const book = relationsOf(parts, '').find(({ type }) => type === 'officeDocument')?.target
  if (!book || !parts.has(book)) refuseDamaged(file.path)
  const sheets = sheetParts(parts, book)
  const styles = openStyles(parts, relationsOf(parts, book).find(({ type }) => type === 'styles')?.target)
  const changes = sources.flatMap((source) => readChanges(source, [...sheets.keys()]))
  if (!changes.length) refuse('没有要改的单元格：在第二个 --input 里写 JSON，如 {"Sheet1!B3": 5}')
  for (const [sheet, group] of Map.groupBy(changes, (change) => change.sheet)) {
    const part = sheets.get(sheet)!
    setPartText(parts, part, changeSheet(partText(parts, part), sheet, group, styles, file))
  }
  styles.save()
  askForCalculation(parts, book)
  await updateResults(parts, sheets, file)
  return packParts(parts)
}
