// One search of the snippet index: the definitions that the query names, then what words and vectors find.
import { join } from 'node:path'
import type { CodeSymbol, SearchHit } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { sliceText } from '../../store/terms.ts'
import { createSnippetTexts, type SnippetText } from '../snippet-texts.ts'
import { readSourceText } from '../source-text.ts'
import { symbolsNamed } from './symbols.ts'
import { nearestSnippets, type StoredVectors } from './vector-search.ts'
import { type RankedSnippet, searchWords } from './word-search.ts'

const DEFINITION_LINES = 48
const DEFINITION_CHARS = 4800
const BY_VECTOR = 60
/** Merging by rank: the larger, the less a first place counts against being on both lists. */
const RANK_OFFSET = 20
/** A word that can only be a name: camelCase, snake_case, Type.member. */
const SURE_NAME = /[\w$]*(?:[a-z\d][A-Z]|\w_\w|\w(?:\.|::)\w)[\w$.:]*/g
const MAX_NAMES = 6

export interface Search {
  root: string
  query: string
  vector: number[] | null
  limit: number
}

export function searchSnippets(db: Database, { root, query, vector, limit }: Search, getVectors: () => StoredVectors) {
  const texts = createSnippetTexts(db, root)
  const byWords = searchWords(db, texts, query)
  // Nearest ids whose stored text no longer stands in its file give null and drop out here.
  const found = vector
    ? mergeByRank(
        byWords,
        nearestSnippets(getVectors(), vector, BY_VECTOR).flatMap((id) => texts.same(id) ?? []),
      )
    : byWords

  // Definitions get at most half the places, rounded up: 3 of 5. The rest stay open for what words
  // and vectors find.
  const definitions = namedSymbols(db, query)
    .slice(0, Math.ceil(limit / 2))
    .flatMap((symbol) => definitionHit(db, root, symbol))
  const results = [...definitions]
  for (const { path, startLine, endLine, text, score } of found) {
    if (results.length === limit) break
    // The best found snippet gets 0.99, just below the 1 of a definition, and one with half its
    // score gets 0.495.
    const hit = { path, startLine, endLine, snippet: text, score: Math.round((990 * score) / found[0]!.score) / 1000 }
    if (!results.some((shown) => beginsIn(shown, hit))) results.push(hit)
  }
  return { results, totalCandidates: Math.max(found.length, results.length) }
}

const beginsIn = ({ path, startLine }: SearchHit, other: SearchHit) =>
  path === other.path && startLine >= other.startLine && startLine <= other.endLine

function mergeByRank(...lists: SnippetText[][]): RankedSnippet[] {
  const merged = new Map<string, RankedSnippet>()
  // The lists' own scores cannot be compared, so only places count, from 0. First on one list
  // gives 1/20 = 0.05; eleventh on both gives 2/30 = 0.067 and wins.
  for (const list of lists)
    for (const [rank, snippet] of list.entries())
      merged.getOrInsert(`${snippet.path}:${snippet.startLine}`, { ...snippet, score: 0 }).score +=
        1 / (RANK_OFFSET + rank)
  return [...merged.values()].sort((a, b) => b.score - a.score)
}

function namedSymbols(db: Database, query: string): CodeSymbol[] {
  // The query may be just a name, as in "function parseQuery()", which is looked up as parseQuery.
  // Only if that finds nothing are names picked out of a sentence.
  const whole = symbolsNamed(db, query.replace(/^(?:class|function|def|fn|func|struct|interface) +|\(\)$/g, ''))
  if (whole.length) return whole
  const words = query.match(/[\w$.:]{3,80}/g) ?? []
  // In "where is readState used" only readState passes, so plain words do not bring up symbols
  // that happen to share their name.
  const names = new Set(words.flatMap((word) => word.match(SURE_NAME) ?? []))
  return [...names].slice(0, MAX_NAMES).flatMap((name) => symbolsNamed(db, name.replace(/[.:]+$/, '')).slice(0, 2))
}

/** From the file itself: the snippets may be older than the graph. None if the graph is older than the file. */
function definitionHit(db: Database, root: string, { path, startLine, endLine: lastLine }: CodeSymbol): SearchHit[] {
  const source = readSourceText(join(root, path))
  const stored = db.prepare<{ hash: string }>(`SELECT hash FROM files WHERE kind = 'graph' AND path = ?`).get(path)
  // The line numbers come from the graph and hold only for the text it was built from. In a
  // changed file they could point at other code.
  if ('skipped' in source || source.hash !== stored?.hash) return []
  const endLine = Math.min(lastLine, startLine + DEFINITION_LINES - 1)
  const snippet = source.text
    .split(/\r?\n/, endLine)
    .slice(startLine - 1)
    .join('\n')
  return [{ path, startLine, endLine, snippet: sliceText(snippet, 0, DEFINITION_CHARS), score: 1 }]
}
