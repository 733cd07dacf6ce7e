// The results in a workbook whose cells have changed.
import { dateToExcel, Workbook } from '@cj-tech-master/excelts'
import { strFromU8, strToU8 } from 'fflate'
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, openParts, type Parts, packParts, partText, setPartText } from '../format.ts'
import { childAt, childrenOf, openPart, relationsOf, removePart, savePart } from '../xml.ts'
import type { Cell } from './entry.ts'
import { calculate } from './formula.ts'
import { cellXml, formulaIn, replaceCells } from './sheet-xml.ts'

/** Of every formula in a file, by `Sheet!A1`. */
async function resultsOf(bytes: Uint8Array): Promise<Map<string, Cell>> {
  const book = new Workbook()
  await book.xlsx.load(bytes)
  calculate(book)
  const results = new Map<string, Cell>()
  for (const sheet of book.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (!cell.formula) return
        const { result } = cell
        const { error } = fieldsOf(result)
        const value = result instanceof Date ? dateToExcel(result) : (error ?? result ?? null)
        results.set(`${sheet.name}!${cell.address}`, value as Cell)
      }),
    )
  return results
}

/** The program calculates everything anew when it opens the file, and in its own order. */
export function askForCalculation(parts: Parts, bookPart: string) {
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

/**
 * For previews, and for whoever reads the file next. Results that the engine finds as it found them in the original stay
 * as the program stored them.
 */
export async function updateResults(parts: Parts, sheets: Map<string, string>, original?: Input) {
  if (![...sheets.values()].some((part) => /<(\w+:)?f[\s>]/.test(partText(parts, part)))) return
  const results = (files: Parts) => resultsOf(packParts(calculable(files, sheets)))
  const before = original ? await results(openParts(original)) : new Map()
  const after = await results(parts)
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
