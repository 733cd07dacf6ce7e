// Finds the words that a change names, and what of them really changes.
import { refuse } from './format.ts'

/** A space that holds two words together looks like any other. */
const plain = (text: string) => text.replaceAll('\u00a0', ' ')

export function startsOf(text: string, words: string): number[] {
  const [searched, wanted] = [plain(text), plain(words)]
  if (!wanted.trim()) refuse('原文是空的：写几个那里已有的字')
  const starts: number[] = []
  for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, at + wanted.length)) starts.push(at)
  return starts
}

export function checkCount(words: string, count: number, all: unknown) {
  if (count > 1 && !all) refuse(`“${words}”出现了 ${count} 次。多写几个字，或加 "all": true 全部替换`)
}

/** How many characters two texts share at their start, and then at their end. */
export function sameEnds(old: string, text: string): [start: number, end: number] {
  const shortest = Math.min(old.length, text.length)
  let start = 0
  while (start < shortest && old[start] === text[start]) start++
  let end = 0
  while (end < shortest - start && old.at(-1 - end) === text.at(-1 - end)) end++
  return [start, end]
}
