// Finds symbols by their names.
import type { CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import { isGraphSourcePath } from '../../../foundation/workspace/source-files.ts'
import type { Database } from '../../store/database.ts'
import { createSymbolReader, keyOfName } from '../outlines.ts'
import { fileWeight } from './file-weight.ts'

/** So many of one step are ranked. */
const CANDIDATES = 400

/** A model knows only two kinds to ask for. */
const KINDS_LIKE: Record<string, string[]> = {
  function: ['function', 'method'],
  class: ['class', 'struct', 'interface'],
}

/** `Type.name` and `Type::name` ask for a member. */
export function splitOwner(written: string): { name: string; owner: string } {
  const [, owner = '', name = written] = /([\w$]+)(?:\.|::)([\w$#~]+)$/.exec(written) ?? []
  return { name, owner }
}

export const isMemberOf = ({ qualifiedName, name }: CodeSymbol, owner: string) =>
  `.${qualifiedName}`.endsWith(`.${owner}.${name}`)

/** The likeliest meaning of the name first. */
function ranked(symbols: CodeSymbol[], written: string): CodeSymbol[] {
  const worth = ({ name, qualifiedName, kind, path }: CodeSymbol) =>
    fileWeight(path) * (name === written ? 2 : 1) * (kind === 'variable' ? 0.8 : name === qualifiedName ? 1 : 0.9)
  const size = (symbol: CodeSymbol) => symbol.endLine - symbol.startLine
  return symbols
    .map((symbol) => ({ symbol, worth: worth(symbol) }))
    .sort((a, b) => b.worth - a.worth || a.symbol.name.length - b.symbol.name.length || size(b.symbol) - size(a.symbol))
    .map(({ symbol }) => symbol)
}

/** Those of exactly this name, whatever its letter case and underscores. */
export function symbolsNamed(db: Database, written: string): CodeSymbol[] {
  const { withKey } = createSymbolReader(db)
  const named = (name: string) =>
    withKey(keyOfName(name))
      .take(5 * CANDIDATES)
      .toArray()
  const { name, owner } = splitOwner(written)
  const members = owner ? named(name).filter((symbol) => isMemberOf(symbol, owner)) : []
  return members.length ? ranked(members, name) : ranked(named(written), written)
}

/** The whole name, then its beginning, then any part. The name of a file asks for the symbols in it. */
export function searchSymbols(db: Database, query: string, kind: string, limit: number): CodeSymbol[] {
  const { inFile, withKeyFrom, withKeyAround } = createSymbolReader(db)
  const filesNamed = db.prepare<{ id: number }>(`
    SELECT id FROM files WHERE kind = 'graph' AND substr('/' || path, -length(:query) - 1) = '/' || :query`)
  const key = keyOfName(query)
  const kinds = Object.hasOwn(KINDS_LIKE, kind) ? KINDS_LIKE[kind]! : [kind]
  const candidates = (symbols: IteratorObject<CodeSymbol>) =>
    symbols
      .filter((symbol) => !kind || kinds.includes(symbol.kind))
      .take(CANDIDATES)
      .toArray()
  const steps = [
    () => (isGraphSourcePath(query) ? candidates(filesNamed.iterate({ query }).flatMap(({ id }) => inFile(id))) : []),
    () => candidates(symbolsNamed(db, query).values()),
    () => ranked(candidates(withKeyFrom(key)), query),
    () => ranked(candidates(withKeyAround(key)), query),
  ]
  const found = new Map<number, CodeSymbol>()
  for (const step of steps) if (found.size < limit) for (const symbol of step()) found.set(symbol.id, symbol)
  return [...found.values()].slice(0, limit)
}
