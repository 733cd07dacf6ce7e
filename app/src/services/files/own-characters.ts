// Models write plain quotes, dashes and blanks for those of a printed text. An edit is found by what both have in common,
// and where it only repeats the file, the file keeps its own characters.
import { findCommonLines } from './common-lines.ts'

const foldCharacters = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[\u2018-\u201B]/g, "'")
    .replace(/[\u201C-\u201F]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, ' ')

export const foldLine = (line: string) => foldCharacters(line.trimEnd()).trimEnd()

/** A text as the search for it sees it, and from which place of it each folded character comes. */
function foldWithPlaces(text: string) {
  const places: number[] = []
  let folded = ''
  let at = 0
  for (const line of text.split('\n')) {
    if (at) {
      folded += '\n'
      places.push(at - 1)
    }
    let here = at
    // With their accents, which a text may hold apart from the letter and a model writes as one with it.
    for (const character of line.trimEnd().match(/\P{M}\p{M}*|\p{M}+/gu) ?? []) {
      const plain = foldCharacters(character)
      folded += plain
      for (let i = 0; i < plain.length; i++) places.push(here)
      here += character.length
    }
    at += line.length + 1
  }
  return { folded, places }
}

/** Words, and each Chinese character, blank and mark by itself: a word may have been put between two of them. */
const piecesOf = (text: string): string[] =>
  text.match(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+|[^\p{L}\p{M}\p{N}]/gu) ?? []

const WORD_RE = /[\p{L}\p{N}]/u

/** `newText` with the characters of `own`, the place that was found for `oldText`, wherever it says the same. */
export function keepOwnCharacters(own: string, oldText: string, newText: string): string {
  const [inOwn, inOld] = [foldWithPlaces(own), foldWithPlaces(oldText)]
  if (inOwn.folded !== inOld.folded) return newText
  const [before, after] = [piecesOf(oldText), piecesOf(newText)]
  let start = 0
  let folded = 0
  const placeInOwn = (piece: string) => {
    while (inOld.places[folded]! < start) folded++
    start += piece.length
    return inOwn.places[folded] ?? own.length
  }
  const ownPlaces = [...before.map(placeInOwn), own.length]
  // A quote alone says not whether it opens or closes: it must stand where it stood among the others that are repeated.
  const common = findCommonLines(before, after)
  const edges = [[-1, -1], ...common, [before.length, after.length]] as const
  const repeated = common.filter(([from, to], i) =>
    [edges[i]!, edges[i + 2]!].some((other) => WORD_RE.test(after[to]!) || from - to === other[0] - other[1]),
  )
  const text = [...after]
  for (const [from, to] of repeated) text[to] = own.slice(ownPlaces[from], ownPlaces[from + 1])
  return text.join('')
}
