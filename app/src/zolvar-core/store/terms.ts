// The words by which texts are found: what goes into a full-text table, and how a query asks for it.
// Chinese has no blanks between words, so neighbouring characters are kept in pairs, which finds every word of two.

const PAIRED = '[\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}\\p{sc=Hangul}]'
const PIECE = new RegExp(`${PAIRED}+|[[\\p{L}\\p{N}\\p{M}_]--${PAIRED}]+`, 'gv')
const STARTS_PAIRED = new RegExp(`^${PAIRED}`, 'v')
const HAS_PARTS = /_|[a-z\d][A-Z]|[A-Z]{2}[a-z]/
const BETWEEN_PARTS = /_+|(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/
/** Longer runs are hashes or encoded data; their start is enough to find them. */
const WORD_MAX = 64

const isPaired = (piece: string) => piece.charCodeAt(0) >= 0x1100 && STARTS_PAIRED.test(piece)
const fold = (word: string) => word.slice(0, WORD_MAX).replaceAll('_', '').toLowerCase()

function pairsOf(characters: string[]): string[] {
  return characters.slice(1).map((character, i) => characters[i]! + character)
}

/** The parts of camelCase and snake_case names. */
function partsOf(word: string): string[] {
  if (word.length > WORD_MAX || !HAS_PARTS.test(word)) return []
  return word
    .split(BETWEEN_PARTS)
    .filter(Boolean)
    .map((part) => part.toLowerCase())
}

function termsOfPiece(piece: string): string {
  if (!isPaired(piece)) return [fold(piece), ...partsOf(piece)].join(' ')
  const characters = [...piece]
  // The last character stands alone too: thus a search for one character, as the start of a term, finds every place.
  return [...pairsOf(characters), characters.at(-1)].join(' ')
}

/** The text for a full-text table whose tokenizer is "ascii". */
export const terms = (text: string): string => (text.match(PIECE) ?? []).map(termsOfPiece).join(' ')

/** Most words of a project come again and again. */
const KNOWN_MAX = 50_000
const known = new Map<string, string>()

/** The same for a table that keeps only whether a row holds a term: each word of the text counts once. */
export function distinctTerms(text: string): string {
  if (known.size > KNOWN_MAX) known.clear()
  return Array.from(new Set(text.match(PIECE)), (piece) => known.getOrInsertComputed(piece, termsOfPiece)).join(' ')
}

/** The distinct terms that a query is made of. */
export function queryTerms(query: string): string[] {
  const found = new Set<string>()
  for (const piece of query.match(PIECE) ?? []) {
    const several = isPaired(piece) ? pairsOf([...piece]) : [fold(piece), ...partsOf(piece)]
    for (const term of several.length ? several : [piece]) if (term) found.add(term)
  }
  return [...found]
}

/** A full-text query for rows that have at least one of the terms; null when there is none. */
export function anyTermQuery(wanted: readonly string[]): string | null {
  return wanted.length ? wanted.map((term) => `"${term}"`).join(' OR ') : null
}

/**
 * So many rows that `literalQuery` gives are looked at, the newest first. Nearly every one holds the words, except for
 * queries like "a.b"; those must not keep the core busy with the whole ledger.
 */
export const LITERAL_CANDIDATES_MAX = 20_000

/** A full-text query for every row that may hold the words literally; `literalExcerpt` decides. Null: nothing to ask. */
export function literalQuery(query: string): string | null {
  const conditions = (query.match(PIECE) ?? []).flatMap((piece) => {
    if (isPaired(piece)) {
      const pairs = pairsOf([...piece])
      return pairs.length ? pairs.map((pair) => `"${pair}"`) : [`"${piece}"*`]
    }
    const whole = fold(piece)
    if (!whole) return []
    const parts = partsOf(piece)
    return parts.length ? [`("${whole}"* OR (${parts.map((part) => `"${part}"*`).join(' AND ')}))`] : [`"${whole}"*`]
  })
  return conditions.length ? [...new Set(conditions)].join(' AND ') : null
}

/** Cuts without leaving half a character at either end. */
export function sliceText(text: string, start: number, end: number): string {
  const isLow = (at: number) => (text.charCodeAt(at) & 0xfc00) === 0xdc00
  return text.slice(isLow(start) ? start + 1 : start, end < text.length && isLow(end) ? end - 1 : end)
}

/** Without regard to case and to whether quotes are printed or plain. */
const comparable = (text: string) => text.toLowerCase().replace(/[‘’]/g, "'").replace(/[“”„]/g, '"')

/** The text around the first place of the query, or null unless the text holds each of its words. */
export function literalExcerpt(text: string, query: string, chars: number): string | null {
  const lower = comparable(text)
  const places = comparable(query)
    .split(/\s+/)
    .map((word) => word.replace(/^["']+|["']+$/g, '')) // around a phrase they are not part of it
    .filter(Boolean)
    .map((word) => lower.indexOf(word))
  if (places.includes(-1)) return null
  const start = Math.max(0, Math.min(Math.min(...places) - Math.floor(chars / 4), text.length - chars))
  return sliceText(text, start, start + chars).trim()
}
