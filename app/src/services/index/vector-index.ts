// What the recall indexes share: how an entry is cut into tokens, fingerprinted, stored and ranked.
import { createHash } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { blobToVector, cosineSimilarity, vectorToBlob } from '../../foundation/base/vectors.ts'
import type { EmbeddingClient } from './embedding-client.ts'

const CJK_RE = /[\u4e00-\u9fff\u3400-\u4dbf\uf900-\ufaff]/
/**
 * Has the `g` flag, so that `match` gives every character and not just the first.
 */
const EVERY_CJK = new RegExp(CJK_RE, 'g')
const ID_RE = /[a-z_][a-z0-9_-]*/g
const SEPARATORS = /[\s/\\._\-+:,;!?()[\]{}"'`<>，。；：、]+/
const WORD_MAX = 64
const KEYWORD_WEIGHT = 0.25

export interface VectorIndexEntry {
  id: string
  /**
   * Ranking caches a set for this very array: replace the array to change the tokens, since edits
   * in place would go unnoticed.
   */
  tokens: string[]
  /** With `embeddingModel` it tells whether the vector is still fresh. */
  textHash: string
  embeddingModel: string
  /** 0, with an empty `vector`, for an entry that has none. */
  dims: number
  vector: string
}

export interface VectorIndexFile<Entry extends VectorIndexEntry> {
  version: 1
  embeddingModel: string
  indexedAt: number
  entries: Entry[]
}

export interface RankedRow<Entry> {
  entry: Entry
  score: number
  semanticScore: number
  keywordScore: number
}

export const hashText = (text: string) => createHash('sha1').update(text).digest('hex')

/** Empty without a backend for vectors. */
export const embeddingSignature = (client?: Pick<EmbeddingClient, 'enabled' | 'model' | 'dimensions'> | null) =>
  client?.enabled() ? `${client.model}@${client.dimensions}` : ''

export const vectorToBase64 = (values: ArrayLike<number>) => Buffer.from(vectorToBlob(values)).toString('base64')

const base64ToVector = (value: string, dims: number) => blobToVector(Buffer.from(value, 'base64'), dims)

/**
 * Cuts queries and entries alike, so that their tokens can meet. "Foo-bar 中文档" gives 中, 文, 档, the
 * pairs 中文 and 文档, then foo-bar, foo, bar and the whole run 中文档.
 */
export function tokenize(text: string): Set<string> {
  const lower = text.toLowerCase()
  const characters = lower.match(EVERY_CJK) ?? []
  // `slice(1)` shifts the index by one, so `characters[i]` is the character before. Neighbours are
  // taken from the list of matches: characters with a space or Latin text between them form a pair
  // too.
  const pairs = characters.slice(1).map((character, i) => characters[i] + character)
  const names = (lower.match(ID_RE) ?? []).flatMap((name) => [name, ...name.split(/[-_]+/)])
  const words = lower.split(SEPARATORS).filter((word) => word.length <= WORD_MAX)
  // The minimum of two applies to names and words only, where it also drops the empty strings that
  // splitting leaves. Single CJK characters stay.
  return new Set([...characters, ...pairs, ...[...names, ...words].filter((token) => token.length >= 2)])
}

/**
 * Runs from 0 to 1, where 1 means equal sets. With 4 query tokens, 9 in the entry and 3 shared, it
 * is 3 / √36 = 0.5.
 */
export function keywordScore(queryTokens: ReadonlySet<string>, docTokens: ReadonlySet<string>): number {
  let shared = 0
  for (const token of queryTokens) if (docTokens.has(token)) shared++
  // Stopping at 0 also avoids 0 / 0, which would be NaN when a side has no tokens.
  return shared && shared / Math.sqrt(queryTokens.size * docTokens.size)
}

/**
 * Held weakly, so a set goes away together with the entry's array.
 */
const tokenSets = new WeakMap<string[], Set<string>>()
const tokenSetOf = ({ tokens }: { tokens: string[] }) => tokenSets.getOrInsertComputed(tokens, () => new Set(tokens))

/**
 * Sorts the given array in place, so pass one that nobody else uses. Without a limit all rows
 * stay.
 */
const bestFirst = <Entry>(rows: RankedRow<Entry>[], limit?: number) =>
  rows.sort((a, b) => b.score - a.score).slice(0, limit)

export function rankByKeyword<Entry extends Pick<VectorIndexEntry, 'id' | 'tokens'>>(
  entries: readonly Entry[],
  query: string,
  allowedSet?: ReadonlySet<string> | null,
  limit?: number,
): RankedRow<Entry>[] {
  const queryTokens = tokenize(query)
  const rows = entries.flatMap((entry) => {
    // Without an `allowedSet` the comparison is with undefined, and each entry may take part. An
    // empty set lets none through.
    const score = allowedSet?.has(entry.id) === false ? 0 : keywordScore(queryTokens, tokenSetOf(entry))
    return score ? { entry, score, semanticScore: 0, keywordScore: score } : []
  })
  return bestFirst(rows, limit)
}

export interface SemanticRanking<Entry> {
  entries: readonly Entry[]
  /** What `rankByKeyword` gave for the same query. */
  keywordRows: readonly RankedRow<Entry>[]
  /**
   * Has to come from the model that made the stored vectors, as nothing here compares the two.
   */
  queryVec: ArrayLike<number>
  max: number
  minSemantic: number
  minKeyword: number
  allowedSet?: ReadonlySet<string> | null
}

/** Entries without a vector take no part. */
export function rankBySemantic<Entry extends Pick<VectorIndexEntry, 'id' | 'vector' | 'dims'>>(
  ranking: SemanticRanking<Entry>,
): RankedRow<Entry>[] {
  const { entries, keywordRows, queryVec, max, minSemantic, minKeyword, allowedSet } = ranking
  // An entry missing from these rows counts as keyword score 0, so rows cut by a limit would cost
  // the others their share.
  const keywordScores = new Map(keywordRows.map((row) => [row.entry.id, row.keywordScore]))
  const rows = entries
    .filter(({ id, vector, dims }) => vector && dims && allowedSet?.has(id) !== false)
    .map((entry) => {
      const semanticScore = cosineSimilarity(queryVec, base64ToVector(entry.vector, entry.dims))
      const keywordScore = keywordScores.get(entry.id) ?? 0
      // A semantic score of 0.6 and a keyword score of 0.5 make 0.6 + 0.25 × 0.5 = 0.725.
      return { entry, score: semanticScore + KEYWORD_WEIGHT * keywordScore, semanticScore, keywordScore }
    })
  // Passing one threshold is enough, and equalling it is not. The filter comes before the cut, so
  // weak rows take no places.
  return bestFirst(
    rows.filter((row) => row.semanticScore > minSemantic || row.keywordScore > minKeyword),
    max,
  )
}

export async function readIndexFile<Entry extends VectorIndexEntry>(
  path: string,
  fallback: VectorIndexFile<Entry>,
): Promise<VectorIndexFile<Entry>> {
  try {
    const index = JSON.parse(await readFile(path, 'utf8'))
    // Checks the shape of `entries` only. Whether the version and model still fit is for the
    // caller to compare.
    return Array.isArray(index?.entries) ? index : fallback
  } catch {
    return fallback // missing or torn: its owner builds it again
  }
}

/**
 * Replaces the whole file. A write that breaks off can leave invalid JSON, which `readIndexFile`
 * answers with its fallback.
 */
export async function writeIndexFile(path: string, index: VectorIndexFile<VectorIndexEntry>): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, JSON.stringify(index, null, 2))
}
