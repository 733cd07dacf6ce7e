// Finds symbols by their names.
import type { CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import { isGraphSourcePath } from '../../../foundation/workspace/source-files.ts'
import type { Database } from '../../store/database.ts'
import { keyOfName } from '../database.ts'
import { fileWeight } from './file-weight.ts'

/** So many of one step are ranked. */
const CANDIDATES = 400

export const SELECT_SYMBOLS = `
  SELECT s.id, s.name, s.qualifiedName, s.kind, f.path, s.startLine, s.endLine
  FROM symbols s CROSS JOIN files f ON f.id = s.fileId`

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
export function symbolsNamed({ prepare }: Database, written: string): CodeSymbol[] {
  const named = prepare<CodeSymbol>(`${SELECT_SYMBOLS} WHERE s.key = ? LIMIT ${5 * CANDIDATES}`)
  const { name, owner } = splitOwner(written)
  const members = owner ? named.all(keyOfName(name)).filter((symbol) => isMemberOf(symbol, owner)) : []
  return members.length ? ranked(members, name) : ranked(named.all(keyOfName(written)), written)
}

/** The whole name, then its beginning, then any part. The name of a file asks for the symbols in it. */
export function searchSymbols(db: Database, query: string, kind: string, limit: number): CodeSymbol[] {
  const kinds = Object.hasOwn(KINDS_LIKE, kind) ? KINDS_LIKE[kind]! : [kind]
  const values = { key: keyOfName(query), query, kinds: kind ? JSON.stringify(kinds) : null }
  const select = (ids: string) =>
    db
      .prepare<CodeSymbol>(`${SELECT_SYMBOLS} WHERE s.id IN (
        SELECT id FROM symbols WHERE ${ids} AND (:kinds IS NULL OR kind IN (SELECT value FROM json_each(:kinds)))
        LIMIT ${CANDIDATES})`)
      .all(values)
  const steps = [
    () =>
      isGraphSourcePath(query)
        ? select(`fileId IN (SELECT id FROM files WHERE substr('/' || path, -length(:query) - 1) = '/' || :query)`)
        : [],
    () => symbolsNamed(db, query).filter((symbol) => !kind || kinds.includes(symbol.kind)),
    () => ranked(select(`key > :key AND key < :key || char(1114111)`), query),
    () => ranked(select(`id IN (SELECT id FROM symbols INDEXED BY symbolsByKey WHERE instr(key, :key) > 1)`), query),
  ]
  const found = new Map<number, CodeSymbol>()
  for (const step of steps) if (found.size < limit) for (const symbol of step()) found.set(symbol.id, symbol)
  return [...found.values()].slice(0, limit)
}
