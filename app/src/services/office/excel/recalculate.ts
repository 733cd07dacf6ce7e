// The results in a workbook whose cells have changed.
import { dateToExcel, Workbook } from '@cj-tech-master/excelts'
import { installFormulaEngine } from '@cj-tech-master/excelts/formula'
// @ts-expect-error: the package has no such entrance; the build opens it.
import { getPersistentSpillMap } from '@cj-tech-master/excelts/spills'
import { utils } from '@e965/xlsx'
import { fieldsOf, isRecord, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, openParts, type Parts, packParts, partText, setPartText } from '../format.ts'
import { childAt, childrenOf, mainPartOf, openPart, relationsOf, removePart, savePart } from '../xml.ts'
import type { Cell } from './entry.ts'
import { calculate } from './formula.ts'
import { type Gap, moveReferences } from './insert-rows.ts'
import { MAX_ROWS, moveFormula } from './references.ts'
import { cellsIn, cellXml, formulaIn, putCells, replaceCells, writeOutShared } from './sheet-xml.ts'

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

const addressesIn = (range: string): string[] => {
  const { s: first, e: last } = utils.decode_range(range)
  const width = last.c - first.c + 1
  return Array.from({ length: width * (last.r - first.r + 1) }, (_, at) =>
    utils.encode_cell({ r: first.r + Math.floor(at / width), c: first.c + (at % width) }),
  )
}

/** Of a formula that fills several cells. */
const ARRAY = /(<(?:\w+:)?f\b[^>]* t="(?:array|dataTable)"[^>]* ref=")([A-Z]+\d+)(:[A-Z]+\d+)?(?=")/g
/** It tries the values that stand beside it. */
const DATA_TABLE = /<((?:\w+:)?)f\b[^>]* t="dataTable"[^>]* ref="(\w+):(\w+)"[^>]*?(?:\/>|><\/\1f>)/g
/** The engine opens no file that has some kinds of them, such as those by colour. */
const FILTERS = /<((?:\w+:)?)filterColumn\b(?:[^>]*\/>|[\s\S]*?<\/\1filterColumn>)/g
/** Nor what is drawn. And formulas see what lies below merged cells. */
const UNREADABLE = /<(\w+:)?(legacyD|d)rawing(HF)?\b[^>]*\/>|<((?:\w+:)?(?:mergeCells|hyperlinks))\b[\s\S]*?<\/\4>/g
const UNNEEDED = /(drawings|charts|media|comments\d*|threadedComments)\b/
/** A heading of a table may look like one: `表1[2024]`. */
const OTHER_FILE = /(?<![\p{L}\p{N}_.])\[\d+\][^[\]]*!/u
/** Of a formula. What stands before `!` is a sheet, and no name. */
const WORDS = /"[^"]*"|'[^']*'!?|[\p{L}\p{N}_.]+!?/gu
const DEFINED_NAME = /<(?:\w+:)?definedName\b[^>]* name="([^"]+)"[^>]*>([^<]*)<\/(?:\w+:)?definedName>/g

/** The engine fills the cells of an array anew, and what is marked as one but fills a single cell is none to it. */
function withoutFilled(xml: string): string {
  const filled = new Set([...xml.matchAll(ARRAY)].flatMap(([, , first, end = '']) => addressesIn(first + end).slice(1)))
  const arrays = xml.replace(/ t="array"(?=[^>]* ref="[A-Z]+\d+")/g, '')
  if (!filled.size) return arrays
  return replaceCells(arrays, ({ address, attributes }, prefix) =>
    filled.has(address) ? cellXml(prefix, attributes, null) : undefined,
  )
}

/** Of whole columns the engine would fill every row. For it, such a table ends with what its `sheet` holds. */
function endTable(table: string, sheet: string): string {
  const [ref = '', start, first, last = 0] = / ref="([A-Z]+(\d+):[A-Z]+)(\d+)"/.exec(table) ?? []
  if (Number(last) < MAX_ROWS / 2) return table
  const rows = cellsIn(sheet).flatMap(({ address, content }) => (content ? utils.decode_cell(address).r + 1 : []))
  const end = rows.findLast((row) => row <= Number(last) - Number(table.includes(' totalsRowCount="1"')))
  return table
    .replace(' totalsRowCount="1"', '')
    .replace(ref, ` ref="${start}${Math.max(Number(first) + 1, end ?? 0)}"`)
}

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
      setPartText(needed, name, xml.replace(' displayName=', ' name=').replace(FILTERS, ''))
    }

  const book = mainPartOf(parts)
  const namesOfOthers = new Set<string>()
  const ownNames = partText(parts, book).replace(DEFINED_NAME, (whole, name: string, formula: string) => {
    if (!OTHER_FILE.test(formula)) return whole
    namesOfOthers.add(name)
    return ''
  })
  setPartText(needed, book, ownNames)
  const isFromOthers = (formula: string) =>
    OTHER_FILE.test(formula) ||
    (namesOfOthers.size > 0 && formula.match(WORDS)!.some((word) => namesOfOthers.has(word)))

  for (const part of sheets.values()) {
    const written = writeOutShared(partText(parts, part)).replace(
      DATA_TABLE,
      (_, prefix, first, last) =>
        `<${prefix}f t="array" ref="${first}:${last}">TABLE(${moveFormula(first, -1, -1)}:${last})</${prefix}f>`,
    )
    const calculated = replaceCells(withoutFilled(written), (cell, prefix) => {
      const formula = formulaIn(cell)
      const value = formula && isFromOthers(formula) && cell.content.replace(formula, '')
      return value ? `<${prefix}c${cell.attributes}>${value}</${prefix}c>` : undefined
    })
    const readable = calculated
      .replace(UNREADABLE, '')
      .replace(FILTERS, '')
      .replace(/\bIF(ERROR|NA)\((?=GETPIVOTDATA\()/g, 'GETPIVOTDATA(') // the engine lacks it, and that is no error to pass over
    const related = relationsOf(parts, part)
    for (const { type, target } of related)
      if (type === 'table') setPartText(needed, target, endTable(partText(needed, target), calculated))
    // Excel never adds up what a filter hides, and the engine only if 109 asks for it in place of 9.
    const isFiltered = [part, ...related.map(({ target }) => target)].some((name) =>
      partText(parts, name).includes('filterColumn'),
    )
    setPartText(needed, part, isFiltered ? readable.replace(/\bSUBTOTAL\((?=\d,)/g, 'SUBTOTAL(10') : readable)
  }
  return needed
}

/** What the engine says of a formula that it doesn't understand. */
const UNKNOWN = /^#(NAME\?|REF!|CALC!|SPILL!)/

/**
 * Of each cell, by `Sheet!A1`, and by `Sheet!A1:` which cells the formula there fills, if several, such as `A1:A9`. By
 * `Sheet!A1?` a mark of what it names, if only the program can calculate it. `gaps` are rows that have come in since. Null
 * where the engine can't tell.
 */
async function resultsOf(parts: Parts, sheets: Map<string, string>, gaps: Gap[] = []) {
  installFormulaEngine() // or it takes no name for a formula
  const book = new Workbook()
  try {
    await book.xlsx.load(packParts(calculable(parts, sheets)))
  } catch {
    return null // the program itself reads more kinds of files, and calculates when it opens one
  }
  if (!calculate(book)) return null
  const results = new Map<string, Cell>()
  for (const sheet of book.worksheets) {
    const ownGaps = gaps.filter((gap) => gap.sheet === sheet.name)
    const moved = (place: string) => ownGaps.reduce((place, gap) => moveReferences(place, gap, true, false), place)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        const result = cell.result ?? (cell.formula ? 0 : cell.value) // 0 is what an empty cell comes to
        const { error, inputs } = fieldsOf(result)
        const value = result instanceof Date ? dateToExcel(result) : (error ?? result)
        if (isRecord(value)) return // a text in several colours, or no formula that the engine knows
        const { ref } = fieldsOf(cell.model)
        for (const address of ref && UNKNOWN.test(textOf(value)) ? addressesIn(textOf(ref)) : [cell.address]) {
          const place = `${sheet.name}!${moved(address)}`
          results.set(place, value as Cell)
          if (inputs) results.set(`${place}?`, textOf(inputs))
        }
      }),
    )
    for (const { worksheetId, sourceRow, sourceCol, rows, cols } of getPersistentSpillMap(book).values()) {
      const first = { r: sourceRow - 1, c: sourceCol - 1 }
      const range = utils.encode_range(first, { r: first.r + rows - 1, c: first.c + cols - 1 })
      if (worksheetId === sheet.id) results.set(`${sheet.name}!${moved(utils.encode_cell(first))}:`, moved(range))
    }
  }
  return results
}

/** Of a file that was written by a program that calculates nothing. */
export async function resultsIn(parts: Parts): Promise<Map<string, Cell>> {
  const results = await resultsOf(parts, sheetParts(parts, mainPartOf(parts)))
  return new Map([...(results ?? [])].filter(([, result]) => !UNKNOWN.test(String(result))))
}

/**
 * For previews, and for whoever reads the file next. Results that the engine finds as it found them in the original stay
 * as the program stored them. Tells how many are left to the program.
 */
export async function updateResults(parts: Parts, sheets: Map<string, string>, original: Input, gaps: Gap[]) {
  if (![...sheets.values()].some((part) => /<(\w+:)?f[\s>]/.test(partText(parts, part)))) return 0
  const after = await resultsOf(parts, sheets)
  const before = after && (await resultsOf(openParts(original), sheets, gaps))
  // Where others have a result, one was left out because the engine can't tell, and finds the same error again.
  const isCalculated = [...sheets.values()].some((part) => /\bf\b[^>]*><(\w+:)?v>[^<]/.test(partText(parts, part)))
  let leftCount = 0
  for (const [sheet, part] of sheets) {
    const xml = partText(parts, part)
    const [, prefix = ''] = /<((?:\w+:)?)sheetData\b/.exec(xml) ?? []
    const resultsAt = (place: string) => [before, after].map((results) => results?.get(`${sheet}!${place}`) ?? null)

    // A list that one formula fills may have grown or shrunk.
    const filled = new Set<string>()
    const withRanges = xml.replace(ARRAY, (whole, start: string, first: string, end = '') => {
      const [old, range] = resultsAt(`${first}:`).map((range) => String(range ?? first))
      for (const address of [first + end, range!].flatMap(addressesIn)) filled.add(address)
      return old === range ? whole : start + range
    })

    const update = (address: string, attributes: string, content: string, formula?: string) => {
      const [old, result] = resultsAt(address)
      const [seen, inputs] = resultsAt(`${address}?`)
      const isSame = before && old === result && seen === inputs && result !== '#CALC!' // of a circle nothing is known
      if (isSame && / t="str"|<(\w+:)?v\b[^>]*>[^<]/.test(attributes + content)) return undefined
      const unknown = isSame && isCalculated ? /^#/ : UNKNOWN
      const known = unknown.test(String(result)) || (inputs && seen) ? null : result!
      if (formula && known === null) leftCount++
      return cellXml(prefix, attributes, known, formula)
    }
    const updated = replaceCells(withRanges, (cell) => {
      const formula = formulaIn(cell)
      const isFilled = filled.delete(cell.address)
      return formula || isFilled ? update(cell.address, cell.attributes, cell.content, formula) : undefined
    })
    const added = new Map(Array.from(filled, (address) => [address, update(address, ` r="${address}"`, '')!]))
    const whole = added.size ? putCells(updated, added) : updated
    if (whole !== xml) setPartText(parts, part, whole)
  }
  return leftCount
}
