// The snippets that hold the words of a query, the best first.
import type { SearchHit } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { queryTerms } from '../../store/terms.ts'
import { fileWeight } from './file-weight.ts'

const MAX_TERMS = 24
/** So many matches of one question are weighed; weighing all matches of a word such as "const" would take long. */
const WEIGHED = 2000
const CANDIDATES = 60
/** What a word counts among a snippet's defined names, in its path and in its text. */
const COLUMN_WEIGHTS = '4, 2, 1'
const BONUS = { allWords: 0.25, literal: 0.35, definedName: 1, fileName: 0.35 }
/** A further snippet of a file tells less than the first of another. */
const SAME_FILE = 0.8

const FILLER_WORDS = new Set(
  `a an and are as at be by code defined do does for from how i in implemented is it of on or that the this to what
   when where which who why with 什么 怎么 如何 哪里 在哪`.split(/\s+/),
)

export const SELECT_SNIPPETS = `
  SELECT s.id, f.path, s.startLine, s.endLine, s.text AS snippet, s.names FROM snippets s JOIN files f ON f.id = s.fileId`

export type SnippetRow = Omit<SearchHit, 'score'> & { id: number; names: string }

/** The terms that say something, or all of a query that has none. */
function meaningfulTerms(query: string): string[] {
  const all = queryTerms(query)
  const telling = all.filter((term) => !FILLER_WORDS.has(term))
  return (telling.length ? telling : all).slice(0, MAX_TERMS)
}

/** Enough to tell that "retries" is about `retry`. */
const stemOf = (word: string) => word.replace(/(?<=\w{3})(ie[sd]|ing|ion|e[drs]|[sye])$/, '').slice(0, 6)

/** 1 for a name that is made of exactly the words. */
function overlap(wanted: ReadonlySet<string>, name: string): number {
  const terms = queryTerms(name)
  const parts = new Set((terms.length > 2 ? terms.slice(1) : terms).map(stemOf)) // the first is the whole name
  const shared = parts.intersection(wanted).size
  return shared && (shared / wanted.size) * (0.5 + (0.5 * shared) / parts.size)
}

export function searchWords({ prepare }: Database, query: string): (SnippetRow & { score: number })[] {
  const counted = prepare<{ count: number }>(`
    SELECT count(*) AS count FROM (SELECT 1 FROM snippetTerms WHERE snippetTerms MATCH ? LIMIT ${10 * WEIGHED})`)
  const weighed = prepare<{ id: number; weight: number }>(`
    SELECT * FROM (
      SELECT rowid AS id, -bm25(snippetTerms, ${COLUMN_WEIGHTS}) AS weight FROM snippetTerms
      WHERE snippetTerms MATCH ? LIMIT ${WEIGHED}
    ) ORDER BY weight DESC LIMIT ${CANDIDATES}`)
  const countOf = (phrase: string) => counted.get(phrase)!.count

  const terms = meaningfulTerms(query)
  // A word that stands nowhere may be the beginning of one.
  const phrases = terms
    .map((term) => ({ phrase: `"${term}"`, count: countOf(`"${term}"`) }))
    .map((whole) => (whole.count ? whole : { phrase: `${whole.phrase}*`, count: countOf(`${whole.phrase}*`) }))
    .filter(({ count }) => count > 0)
    .sort((a, b) => a.count - b.count)
  if (!phrases.length) return []

  const joined = (some: typeof phrases, by: string) => some.map(({ phrase }) => phrase).join(` ${by} `)
  const weights = new Map<number, number>()
  const collect = (match: string, factor: number) => {
    const rows = weighed.all(match)
    for (const { id, weight } of rows) weights.getOrInsert(id, weight * factor)
    return rows.length
  }
  const withAll = collect(joined(phrases, 'AND'), 1 + BONUS.allWords)
  if (phrases[0]!.count > WEIGHED) collect(`{names path}: (${joined(phrases, 'AND')})`, 1 + BONUS.allWords)
  if (withAll < CANDIDATES)
    // Each snippet once, under the rarest word that it holds: so a common word does not crowd out the others.
    for (let budget = 2 * WEIGHED, i = 0; i < phrases.length && budget > 0; budget -= phrases[i++]!.count) {
      const [rarer, rest] = [phrases.slice(0, i), phrases.slice(i + 1)]
      const without = rarer.map(({ phrase }) => ` NOT ${phrase}`).join('')
      if (rest.length) collect(`(${phrases[i]!.phrase} AND (${joined(rest, 'OR')}))${without}`, 1)
      if (weights.size < CANDIDATES) collect(phrases[i]!.phrase + without, 1)
    }

  const byId = prepare<SnippetRow>(`${SELECT_SNIPPETS} WHERE s.id = ?`)
  const stems = new Set(terms.map(stemOf))
  const literal = query.toLowerCase()
  const rescore = ([id, weight]: [number, number]) => {
    const row = byId.get(id)!
    const fileName = row.path.slice(row.path.lastIndexOf('/') + 1).replace(/\..*/, '')
    const bonus =
      BONUS.literal * Number(row.snippet.toLowerCase().includes(literal)) +
      BONUS.definedName * Math.max(...row.names.split('\n').map((name) => overlap(stems, name))) +
      BONUS.fileName * overlap(stems, fileName)
    return { ...row, score: weight * (1 + bonus) * fileWeight(row.path) }
  }
  const best = [...weights]
    .sort(([, a], [, b]) => b - a)
    .slice(0, 2 * CANDIDATES)
    .map(rescore)
    .sort(byScore)
  for (const ofOneFile of Map.groupBy(best, ({ path }) => path).values())
    for (const [place, row] of ofOneFile.entries()) row.score *= SAME_FILE ** place
  return best.sort(byScore)
}

const byScore = (a: { score: number }, b: { score: number }) => b.score - a.score
