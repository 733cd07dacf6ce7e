// What the graph holds of a file: packed rows of its symbols, calls and imports, a fifth of what table rows would take.
// Full-text tables tell in which files a name stands.
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import type { CodeSymbol } from '../../foundation/core-client/core-protocol.ts'
import type { Database } from '../store/database.ts'

/** Also of a packed row. */
export type OutlineSymbol = Pick<CodeSymbol, 'name' | 'qualifiedName' | 'kind' | 'startLine' | 'endLine'>

/** The receiver is '' for a plain call, "this" for the caller's own object, "?" for an expression, else its last name. */
export interface OutlineCall {
  name: string
  line: number
  receiver: string
}

function rowsIn(packed: Uint8Array): string[] {
  const text = inflateRawSync(packed).toString()
  return text ? text.split('\n') : []
}

type Cell = string | number
const plain = (cell: Cell) => (typeof cell === 'string' && /\s/.test(cell) ? cell.replace(/\s+/g, ' ') : cell)

export const packRows = (rows: readonly (readonly Cell[])[]): Uint8Array =>
  deflateRawSync(rows.map((row) => row.map(plain).join('\t')).join('\n'))

export const unpackRows = (packed: Uint8Array) => rowsIn(packed).map((row) => row.split('\t'))

/** The calls must be in the order of their lines. */
export function packCalls(calls: readonly OutlineCall[]): Uint8Array {
  return packRows(calls.map(({ name, line, receiver }, i) => [line - (calls[i - 1]?.line ?? 0), receiver, name]))
}

/** Only those of one name, if it is given. */
export function unpackCalls(packed: Uint8Array, ofName?: string): OutlineCall[] {
  let line = 0
  return rowsIn(packed).flatMap((row) => {
    line += Number.parseInt(row, 10)
    if (ofName !== undefined && !row.endsWith(`\t${ofName}`)) return []
    const [, receiver, name] = row.split('\t') as [string, string, string]
    return { name, line, receiver }
  })
}

export const packSymbols = (symbols: readonly OutlineSymbol[]): Uint8Array =>
  packRows(
    symbols.map(({ name, qualifiedName, kind, startLine, endLine }) => [
      name,
      kind,
      startLine,
      endLine - startLine,
      qualifiedName.slice(0, -name.length),
    ]),
  )

/** Names are looked up by this, so that `parse_url` answers for `parseURL` too. */
export const keyOfName = (name: string) => name.toLowerCase().replace(/[\s_#-]/g, '') || name

/** One term for a full-text table, whose tokenizer folds case and parts a name at its odd characters. */
const termOfName = (name: string) =>
  name.replace(/[^a-z\d\u0080-\uffff]/g, (character) => `·${character.charCodeAt(0).toString(16)}`)
const nameOfTerm = (term: string) =>
  term.replace(/·(..)/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

export const termsOfNames = (names: Iterable<string>) => Array.from(new Set(names), termOfName).join(' ')

interface OutlineRow {
  path: string
  firstItemId: number
  symbols: Uint8Array
}

export type SymbolReader = ReturnType<typeof createSymbolReader>

/** Keeps what it has read: make one for each question. */
export function createSymbolReader({ prepare }: Database) {
  const stored = prepare<OutlineRow>(`
    SELECT path, lastItemId - itemCount + 1 AS firstItemId, symbols FROM files JOIN outlines ON fileId = id WHERE id = ?`)
  const holding = prepare<{ id: number }>(
    `SELECT id FROM files WHERE kind = 'graph' AND lastItemId >= ? ORDER BY lastItemId LIMIT 1`,
  )
  const defining = prepare<{ id: number }>('SELECT rowid AS id FROM definedNames WHERE definedNames MATCH ?')
  const termsFrom = prepare<{ term: string }>(
    'SELECT term FROM definedKeys WHERE term > :start AND term < :start || char(1114111)',
  )
  const termsAround = prepare<{ term: string }>('SELECT term FROM definedKeys WHERE instr(term, ?) > 1')
  const files = new Map<number, { path: string; firstItemId: number; rows: string[] } | null>()

  function read(fileId: number) {
    const file = stored.get(fileId)
    return file ? { ...file, rows: rowsIn(file.symbols) } : null
  }

  function inFile(fileId: number, fits = (_name: string) => true): CodeSymbol[] {
    const file = files.getOrInsertComputed(fileId, read)
    if (!file) return []
    const { path, firstItemId, rows } = file
    return rows.flatMap((row, i) => {
      if (!fits(row.slice(0, row.indexOf('\t')))) return []
      const [name, kind, startLine, lines, owner] = row.split('\t') as [string, string, string, string, string]
      const [id, qualifiedName] = [firstItemId + i, owner + name]
      return { id, name, qualifiedName, kind, path, startLine: +startLine, endLine: +startLine + +lines }
    })
  }

  const withTerm = (term: string, fits: (name: string) => boolean) =>
    defining.iterate(`"${term}"`).flatMap(({ id }) => inFile(id, fits))
  const withKey = (key: string) => withTerm(termOfName(key), (name) => keyOfName(name) === key)

  return {
    inFile: (fileId: number) => inFile(fileId),
    withId(id: number): CodeSymbol | undefined {
      const file = holding.get(id)
      return file && inFile(file.id).find((symbol) => symbol.id === id)
    },
    withName: (name: string) => withTerm(termOfName(keyOfName(name)), (one) => one === name),
    withKey,
    /** Those whose keys begin with the text and go on. */
    withKeyFrom: (start: string) =>
      termsFrom.iterate({ start: termOfName(start) }).flatMap(({ term }) => withKey(nameOfTerm(term))),
    /** Those whose keys hold the text behind their beginning. */
    withKeyAround: (part: string) =>
      termsAround.iterate(termOfName(part)).flatMap(({ term }) => withKey(nameOfTerm(term))),
  }
}

/** A query for the files that call exactly this name. */
export const calledNameQuery = (name: string) => `"${termOfName(name)}"`
