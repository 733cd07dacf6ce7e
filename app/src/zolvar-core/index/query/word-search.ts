// The snippets that hold the words of a query, the best first. The full-text table knows only which words a snippet
// holds and defines. That picks the candidates; they are ranked by their texts.
import type { Database } from '../../store/database.ts'
import { queryTerms, terms } from '../../store/terms.ts'
import { DEFINED, definedNames } from '../build/snippets.ts'
import type { SnippetText, SnippetTexts } from '../snippet-texts.ts'
import { fileWeight } from './file-weight.ts'

const MAX_TERMS = 24
/** So many matches of one word are looked at; a word such as "const" has far more. */
const MATCHES = 5000
const CANDIDATES = 80
/** What it adds that a snippet defines the word. */
const DEFINED_VOTE = 0.8
/** What a word counts among a snippet's defined names and in its path, beside 1 in its text. */
const WEIGHTS = { name: 4, path: 2 }
/** The usual constants of BM25: how soon a repeated word counts no more, and how much a long text loses. */
const [REPEATED, LENGTH] = [1.2, 0.75]
const BONUS = { allWords: 0.25, literal: 0.35, definedName: 1, fileName: 0.35 }
/** A further snippet of a file tells less than the first of another. */
const SAME_FILE = 0.8

const FILLER_WORDS = new Set(
  `a an and are as at be by code defined do does for from how i in implemented is it of on or that the this to what
   when where which who why with 什么 怎么 如何 哪里 在哪`.split(/\s+/),
)

export type RankedSnippet = SnippetText & { score: number }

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

interface Wanted {
  stem: string
  isIn: (word: string) => boolean
  /** In the full-text table's language. */
  phrase: string
  /** Which snippets hold it: the first `MATCHES`. */
  ids: number[]
  /** How much it tells: rare words more. */
  weight: number
}

export function searchWords({ prepare }: Database, { present }: SnippetTexts, query: string): RankedSnippet[] {
  const matching = prepare<{ ids: string }>(`
    SELECT json_group_array(id) AS ids
    FROM (SELECT rowid AS id FROM snippetTerms WHERE snippetTerms MATCH ? LIMIT ${MATCHES})`)
  const idsOf = (match: string): number[] => JSON.parse(matching.get(match)!.ids)
  const counted = prepare<{ count: number }>(`
    SELECT count(*) AS count FROM (SELECT 1 FROM snippetTerms WHERE snippetTerms MATCH ? LIMIT ${4 * MATCHES})`)
  const total = prepare<{ last: number }>('SELECT max(id) AS last FROM snippets').get()!.last

  // A word that stands nowhere may be the beginning of one.
  const wanted = meaningfulTerms(query)
    .map((term): Wanted => {
      const stem = stemOf(term)
      const whole = idsOf(`"${term}"`)
      const phrase = whole.length ? `"${term}"` : `"${term}"*`
      const ids = whole.length ? whole : idsOf(phrase)
      const count = ids.length < MATCHES ? ids.length : counted.get(phrase)!.count
      const isIn = whole.length
        ? (word: string) => word.startsWith(stem) && stemOf(word) === stem
        : (word: string) => word.startsWith(term)
      return { stem, isIn, phrase, ids, weight: Math.log(1 + total / count) }
    })
    .filter(({ ids }) => ids.length > 0)
    .sort((a, b) => b.weight - a.weight)
  if (!wanted.length) return []

  const votes = new Map<number, number>()
  const vote = (ids: number[], weight: number) => {
    for (const id of ids) votes.set(id, (votes.get(id) ?? 0) + weight)
  }
  for (const [i, { phrase, ids, weight }] of wanted.entries()) {
    const rarer = wanted.slice(0, i)
    // Of a common word those are looked at that hold a rarer one too.
    const isCut = ids.length === MATCHES && rarer.length > 0
    vote(isCut ? idsOf(`${phrase} AND (${rarer.map((one) => one.phrase).join(' OR ')})`) : ids, weight)
    vote(idsOf(phrase.replace('"', `"${DEFINED}`)), weight * DEFINED_VOTE)
  }
  const candidates = [...votes]
    .sort(([, a], [, b]) => b - a)
    .slice(0, CANDIDATES)
    .map(([id]) => id)
    .sort((a, b) => a - b)
  return rank(present(candidates), wanted, query)
}

function rank(snippets: SnippetText[], wanted: Wanted[], query: string): RankedSnippet[] {
  const wordsIn = (text: string) => terms(text).split(' ')
  const countIn = (words: readonly string[], { isIn }: Wanted) =>
    words.reduce((count, word) => count + Number(isIn(word)), 0)
  const texts = snippets.map((snippet) => ({ snippet, words: wordsIn(snippet.text) }))
  const usualLength = texts.reduce((sum, { words }) => sum + words.length, 0) / texts.length
  const stems = new Set(wanted.map(({ stem }) => stem))
  const literal = query.toLowerCase()

  const best = texts
    .map(({ snippet, words }) => {
      const { path, text } = snippet
      const names = definedNames(text)
      const [nameWords, pathWords] = [wordsIn(names.join('\n')), wordsIn(path)]
      const shortened = REPEATED * (1 - LENGTH + (LENGTH * words.length) / usualLength)
      let weight = 0
      let held = 0
      for (const one of wanted) {
        const count =
          WEIGHTS.name * countIn(nameWords, one) + WEIGHTS.path * countIn(pathWords, one) + countIn(words, one)
        weight += (one.weight * count * (1 + REPEATED)) / (count + shortened)
        if (count) held++
      }
      const fileName = path.slice(path.lastIndexOf('/') + 1).replace(/\..*/, '')
      const bonus =
        BONUS.literal * Number(text.toLowerCase().includes(literal)) +
        BONUS.definedName * Math.max(0, ...names.map((name) => overlap(stems, name))) +
        BONUS.fileName * overlap(stems, fileName)
      const whole = held === wanted.length ? 1 + BONUS.allWords : 1
      return { ...snippet, score: weight * whole * (1 + bonus) * fileWeight(path) }
    })
    .filter(({ score }) => score > 0)
    .sort(byScore)
  for (const ofOneFile of Map.groupBy(best, ({ path }) => path).values())
    for (const [place, row] of ofOneFile.entries()) row.score *= SAME_FILE ** place
  return best.sort(byScore)
}

const byScore = (a: RankedSnippet, b: RankedSnippet) => b.score - a.score
