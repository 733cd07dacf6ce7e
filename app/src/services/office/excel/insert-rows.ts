// Makes room for new rows in a sheet. All that names a place below them, anywhere in the file, moves along.
import { xmlDecode, xmlEncode } from '@cj-tech-master/excelts'
import { type Parts, partText, setPartText } from '../format.ts'
import { relationsOf } from '../xml.ts'
import { MAX_ROWS, REFERENCES } from './references.ts'

/** Rows count from 1. */
export interface Gap {
  sheet: string
  row: number
  count: number
}

const FORMULAS = /(<(?:\w+:)?(?:f|formula\d?|totalsRowFormula|definedName|sqref)\b[^>]*>)([^<]+)(?=<)/g
const PLACES = /\s(r|ref|sqref)="([^"]*)"/g
/** In the places of charts, pictures and notes. An anchor has them as the third and the seventh of its numbers. */
const ROWS_FROM_0 = /(?<=<(?:xdr:row|x:Row)>\s*|<x:Anchor>(?:[^,<]*,){2}(?:(?:[^,<]*,){4})?\s*)\d+/g
/** Merged cells, and those that one formula fills together. */
const FIXED = /^<(\w+:)?(mergeCell|f)\b/

/** What ends right above the new rows takes them in, as a sum or a chart should, but not a heading. */
export function moveReferences(text: string, gap: Gap, isSheet: boolean, grows = true): string {
  const { sheet, row: first, count } = gap
  const moved = (row: string) => (Number(row) >= first ? Math.min(Number(row) + count, MAX_ROWS) : row)
  return text.replace(REFERENCES, (whole, prefix = '', place = '') => {
    const [, column, row, lastColumn, lastRow] = /^(\D*)(\d+)(?::(\D*)(\d+))?$/.exec(place) ?? []
    const named = prefix.slice(0, -1).replace(/^'|'$/g, '').replaceAll("''", "'")
    if (!row || !(prefix ? named === sheet : isSheet)) return whole
    if (!lastRow) return `${prefix}${column}${moved(row)}`
    const isHeading = row === lastRow && column!.replaceAll('$', '') !== lastColumn!.replaceAll('$', '')
    const isAbove = grows && /[A-Z]/i.test(column!) && !isHeading && Number(lastRow) === first - 1
    return `${prefix}${column}${moved(row)}:${lastColumn}${isAbove ? first - 1 + count : moved(lastRow)}`
  })
}

/** Rows that were merged cell by cell, as in a form, are followed by such rows. */
function repeatMerges(xml: string, { row, count }: Gap): string {
  const above = new RegExp(`<[^<]*"[A-Z]+${row - 1}:[A-Z]+${row - 1}"[^<]*`, 'g')
  return xml.replace(
    /<((?:\w+:)?)mergeCells\b[^>]*>([\s\S]*?)<\/\1mergeCells>/,
    (_, prefix: string, merges: string) => {
      const added = (merges.match(above) ?? []).flatMap((merge) =>
        Array.from({ length: count }, (_, at) => merge.replaceAll(String(row - 1), String(row + at))),
      )
      const all = merges + added.join('')
      return `<${prefix}mergeCells count="${all.split('mergeCell ').length - 1}">${all}</${prefix}mergeCells>`
    },
  )
}

export function insertRows(parts: Parts, part: string, gap: Gap) {
  const moveRow = (row: number) => (row >= gap.row ? row + gap.count : row)
  const edit = (name: string, change: (xml: string) => string) => {
    const xml = partText(parts, name)
    const changed = change(xml)
    if (changed !== xml) setPartText(parts, name, changed)
  }
  const moveFormulas = (xml: string, isSheet: boolean) =>
    xml.replace(
      FORMULAS,
      (_, start: string, text: string) => start + xmlEncode(moveReferences(xmlDecode(text), gap, isSheet)),
    )
  const movePlaces = (xml: string) =>
    xml.replace(PLACES, (whole, name: string, places: string, at: number) => {
      if (/^\d+$/.test(places)) return ` ${name}="${moveRow(Number(places))}"`
      const isFixed = FIXED.test(xml.slice(xml.lastIndexOf('<', at), at))
      return whole.replace(places, () => moveReferences(places, gap, true, !isFixed))
    })

  const ownParts = [part, ...relationsOf(parts, part).map(({ target }) => target)]
  for (const name of parts.keys())
    if (/\/(worksheets|charts|tables)\/[^/]+\.xml$|workbook\.xml$/.test(name))
      edit(name, (xml) => moveFormulas(xml, ownParts.includes(name)))
  for (const name of parts.keys())
    if (name.includes('pivotCacheDefinition'))
      edit(name, (xml) =>
        xml.replace(/<worksheetSource\b[^>]*>/g, (source) =>
          source.includes(` sheet="${xmlEncode(gap.sheet)}"`) ? movePlaces(source) : source,
        ),
      )
  edit(part, (xml) => repeatMerges(movePlaces(xml), gap))
  for (const { type, target } of relationsOf(parts, part)) {
    if (type === 'table' || type === 'comments' || type === 'threadedComment') edit(target, movePlaces)
    if (type === 'drawing' || type === 'vmlDrawing')
      edit(target, (xml) => xml.replace(ROWS_FROM_0, (row) => String(moveRow(Number(row) + 1) - 1)))
  }
}
