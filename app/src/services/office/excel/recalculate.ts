// The results in a workbook whose cells have changed.
import { dateToExcel, Workbook } from '@cj-tech-master/excelts'
import { installFormulaEngine } from '@cj-tech-master/excelts/formula'
import { fieldsOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, openParts, type Parts, packParts, partText, setPartText } from '../format.ts'
import { childAt, childrenOf, mainPartOf, openPart, relationsOf, removePart, savePart } from '../xml.ts'
import type { Cell } from './entry.ts'
import { calculate } from './formula.ts'
import { cellXml, formulaIn, replaceCells, writeOutShared } from './sheet-xml.ts'

/** Where a file keeps its sheets, by their names. Those that are a single chart have no cells. */
export function sheetParts(parts: Parts, book: string): Map<string, string> {
  const relations = relationsOf(parts, book)
  return new Map(
    [...openPart(parts, book)!.getElementsByTagNameNS('*', 'sheet')].flatMap((sheet) => {
      const id = [...sheet.attributes].find(({ localName }) => localName === 'id')?.value
      const relation = relations.find((relation) => relation.id === id && relation.type === 'worksheet')
      return relation ? [[sheet.getAttribute('name')!, relation.target]] : []
    }),
  )
}

/** What the engine says of a formula that it doesn't understand. */
const UNKNOWN = /^#(NAME\?|REF!|CALC!|SPILL!)$/

/** Of the formulas in a file, by `Sheet!A1`. Null where the engine can't tell. */
async function resultsOf(bytes: Uint8Array): Promise<Map<string, Cell> | null> {
  installFormulaEngine() // or it takes no name for a formula
  const book = new Workbook()
  try {
    await book.xlsx.load(bytes)
  } catch {
    return null // the program itself reads more kinds of files, and calculates when it opens one
  }
  if (!calculate(book)) return null
  const results = new Map<string, Cell>()
  for (const sheet of book.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (!cell.formula) return
        const { result } = cell
        const { error } = fieldsOf(result)
        if (UNKNOWN.test(textOf(error))) return
        const value = result instanceof Date ? dateToExcel(result) : (error ?? result ?? 0) // 0 is what an empty cell comes to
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

const UNNEEDED = /(drawings|charts|media|comments\d*|threadedComments)\b/
/** A heading of a table may look like one: `表1[2024]`. */
const OTHER_FILE = /(?<![\p{L}\p{N}_.])\[\d+\][^[\]]*!/u
const DEFINED_NAME = /<(?:\w+:)?definedName\b[^>]* name="([^"]+)"[^>]*>([^<]*)<\/(?:\w+:)?definedName>/g

/**
 * What formulas need. Pictures and charts may be of a kind that the engine can't open, and what comes from other files is
 * known only as the program stored it.
 */
function calculable(parts: Parts, sheets: Map<string, string>): Parts {
  const needed = new Map([...parts].filter(([name]) => !UNNEEDED.test(name)))
  // The engine knows a table by its name, and formulas by the one that is shown. Some programs write only this.
  for (const name of needed.keys())
    if (name.includes('/tables/')) {
      const xml = partText(parts, name).replace(/(<(?:\w+:)?table\b[^>]*?) name="[^"]*"/, '$1')
      setPartText(needed, name, xml.replace(' displayName=', ' name='))
    }
  const book = mainPartOf(parts)
  const names = new Set<string>()
  const ownNames = partText(parts, book).replace(DEFINED_NAME, (whole, name: string, formula: string) => {
    if (!OTHER_FILE.test(formula)) return whole
    names.add(name)
    return ''
  })
  setPartText(needed, book, ownNames)
  const isFromOthers = (formula: string) =>
    OTHER_FILE.test(formula) || (names.size > 0 && formula.match(/[\p{L}\p{N}_.]+/gu)!.some((word) => names.has(word)))
  for (const part of sheets.values()) {
    const xml = replaceCells(writeOutShared(partText(parts, part)), (cell, prefix) => {
      const formula = formulaIn(cell)
      const value = formula && isFromOthers(formula) && cell.content.replace(formula, '')
      return value ? `<${prefix}c${cell.attributes}>${value}</${prefix}c>` : undefined
    })
      .replace(/<(\w+:)?(legacyD|d)rawing(HF)?\b[^>]*\/>/g, '')
      .replace(/<(\w+:)?mergeCells\b[\s\S]*<\/(\w+:)?mergeCells>/, '') // formulas see what lies below merged cells
      .replace(/( t="array"[^>]* ref=")([A-Z]+\d+)"/g, '$1$2:$2"') // the engine passes over those of one cell
    // Excel never adds up what a filter hides, and the engine only if 109 asks for it in place of 9.
    const isFiltered = /<(\w+:)?filterColumn\b/.test(xml)
    setPartText(needed, part, isFiltered ? xml.replace(/\bSUBTOTAL\((?=\d,)/g, 'SUBTOTAL(10') : xml)
  }
  return needed
}

/** Of a file that was written by a program that calculates nothing. */
export const resultsIn = (parts: Parts) => resultsOf(packParts(calculable(parts, sheetParts(parts, mainPartOf(parts)))))

/**
 * For previews, and for whoever reads the file next. Results that the engine finds as it found them in the original stay
 * as the program stored them.
 */
export async function updateResults(parts: Parts, sheets: Map<string, string>, original?: Input) {
  if (![...sheets.values()].some((part) => /<(\w+:)?f[\s>]/.test(partText(parts, part)))) return
  const results = (files: Parts) => resultsOf(packParts(calculable(files, sheets)))
  const after = await results(parts)
  const before = after && original && (await results(openParts(original)))
  for (const [sheet, part] of sheets) {
    const xml = partText(parts, part)
    const updated = replaceCells(xml, (cell, prefix) => {
      const formula = formulaIn(cell)
      const key = `${sheet}!${cell.address}`
      const isSame = before && before.get(key) === after.get(key) && /<(\w+:)?v\b[^>]*>[^<]/.test(cell.content)
      return formula && !isSame ? cellXml(prefix, cell.attributes, after?.get(key) ?? null, formula) : undefined
    })
    if (updated !== xml) setPartText(parts, part, updated)
  }
}
