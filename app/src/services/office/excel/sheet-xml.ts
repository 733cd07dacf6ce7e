// The cells in the XML of a sheet. It is read as text: a tree of half a million cells would take a gigabyte.
import { xmlDecode, xmlEncode } from '@cj-tech-master/excelts'
import { utils } from '@e965/xlsx'
import type { Cell } from './entry.ts'
import { moveFormula } from './references.ts'

const ROW = /<((?:\w+:)?)row\b([^>]*?)(?:\/>|>([\s\S]*?)<\/\1row>)/g
const CELL = /<((?:\w+:)?)c\b([^>]*?)(?:\/>|>([\s\S]*?)<\/\1c>)/g

const attributeIn = (tag: string, name: string) => new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(tag)?.[1]

export interface XmlCell {
  address: string
  style: string
  attributes: string
  /** The elements within. */
  content: string
}

const readCellXml = (attributes: string, content = ''): XmlCell => ({
  address: attributeIn(attributes, 'r') ?? '',
  style: attributeIn(attributes, 's') ?? '0',
  attributes,
  content,
})

export const cellsIn = (xml: string): XmlCell[] =>
  Array.from(xml.matchAll(CELL), ([, , attributes, content]) => readCellXml(attributes!, content))

/** `replace` answers with the whole new cell, or with nothing. */
export const replaceCells = (xml: string, replace: (cell: XmlCell, prefix: string) => string | undefined) =>
  xml.replace(
    CELL,
    (whole, prefix: string, attributes: string, content?: string) =>
      replace(readCellXml(attributes, content), prefix) ?? whole,
  )

const FORMULA = /<(?:\w+:)?f\b[^>]*?(?:\/>|>[^<]*<\/(?:\w+:)?f>)/
/** The element, with what it says of the cells that share it. */
export const formulaIn = ({ content }: XmlCell) => FORMULA.exec(content)?.[0]

/**
 * Of the cells that share a formula, only the first has its text. Written out in each, a change of one leaves the others
 * as they are, and no library has to guess what in it is a cell.
 */
export function writeOutShared(xml: string): string {
  if (!xml.includes(' t="shared"')) return xml
  const firsts = new Map<string | undefined, { formula: string; row: number; column: number }>()
  return replaceCells(xml, (cell, prefix) => {
    const [, tag = '', text] = /^<([^>]*)>(?:([^<]+)<)?/.exec(formulaIn(cell) ?? '') ?? []
    if (!cell.address || !/\st="shared"/.test(tag)) return undefined
    const { r: row, c: column } = utils.decode_cell(cell.address)
    const number = attributeIn(tag, 'si')
    if (text) firsts.set(number, { formula: xmlDecode(text), row, column })
    const first = firsts.get(number)
    if (!first) return undefined
    const formula = moveFormula(first.formula, row - first.row, column - first.column)
    const written = `<${prefix}f>${xmlEncode(formula)}</${prefix}f>`
    return `<${prefix}c${cell.attributes}>${cell.content.replace(formulaIn(cell)!, () => written)}</${prefix}c>`
  })
}

const typeOf = (value: string | boolean) =>
  typeof value === 'boolean' ? 'b' : /^#(NULL!|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|N\/A)$/.test(value) ? 'e' : 'str'

/** With the attributes of the cell that it replaces, and a formula as its element. */
export function cellXml(prefix: string, attributes: string, value: Cell, formula = ''): string {
  const start = `<${prefix}c${attributes.replace(/\st="[^"]*"/, '')}`
  const end = `</${prefix}c>`
  if (value === null) return formula ? `${start}>${formula}${end}` : `${start}/>`
  if (typeof value === 'string' && !formula) {
    const text = `<${prefix}t xml:space="preserve">${xmlEncode(value)}</${prefix}t>`
    return `${start} t="inlineStr"><${prefix}is>${text}</${prefix}is>${end}`
  }
  const type = typeof value === 'number' ? '' : ` t="${typeOf(value)}"`
  const shown = String(typeof value === 'boolean' ? Number(value) : value)
  return `${start}${type}>${formula}<${prefix}v>${xmlEncode(shown)}</${prefix}v>${end}`
}

const columnOf = (cell: string) => utils.decode_cell(attributeIn(cell, 'r') ?? 'A1').c

/** Puts cells into their rows, in the place of those that were there. */
export function putCells(xml: string, cells: Map<string, string>): string {
  const byRow = Map.groupBy(cells, ([address]) => utils.decode_cell(address).r + 1)
  const waiting = [...byRow.keys()].sort((one, other) => one - other)
  const [, prefix = ''] = /<((?:\w+:)?)sheetData\b/.exec(xml) ?? []

  /** The first row that waits, with what it holds already. */
  function takeRow(attributes: string, content = ''): string {
    const merged = new Map([...content.matchAll(CELL)].map(([cell]) => [columnOf(cell), cell]))
    for (const [, cell] of byRow.get(waiting.shift()!)!) merged.set(columnOf(cell), cell)
    const sorted = [...merged].sort(([one], [other]) => one - other).map(([, cell]) => cell)
    return `<${prefix}row${attributes}>${sorted.join('')}</${prefix}row>`
  }

  let height = ''
  function rowsBefore(number: number): string {
    let rows = ''
    while (waiting.length && waiting[0]! < number) rows += takeRow(` r="${waiting[0]}"${height}`)
    return rows
  }

  return xml
    .replace(`<${prefix}sheetData/>`, `<${prefix}sheetData></${prefix}sheetData>`)
    .replace(ROW, (whole, _prefix, tag: string, content = '') => {
      const number = Number(attributeIn(tag, 'r'))
      const added = rowsBefore(number)
      height = tag.match(/\s(ht|customHeight)="[^"]*"/g)?.join('') ?? ''
      return added + (waiting[0] === number ? takeRow(tag.replace(/\sspans="[^"]*"/, ''), content) : whole)
    })
    .replace(`</${prefix}sheetData>`, (end) => rowsBefore(Infinity) + end)
}
