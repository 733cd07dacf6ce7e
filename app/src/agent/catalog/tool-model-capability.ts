// Which models are too small to be trusted with the full tool list, judged by the size marks in their id alone.
import { textOf } from '../../foundation/base/unknown-value.ts'

const WEAK_SIZE_MAX_B = 8
// A number after "x" or "*" belongs to a count of experts, so neither it nor its fraction is a size.
const SIZE_MARK_RE = /(?<![x*\d]|[x*]\d+[._])(\d+(?:[._]\d+)?)\s*b(?![\p{L}\p{N}])/gu
const SMALL_SUFFIX_RE = /(?:^|[-_/.: ])(?:tiny|small|nano|micro|mini)$/
const KNOWN_SMALL_RE = /(?:^|[-_/.: ])(?:tinyllama|phi-?2|gemma-?1?2b)(?=$|[-_/.: ])/

export function isWeakToolCallerModel(modelId: unknown): boolean {
  const id = textOf(modelId).toLowerCase()
  for (const [, size] of id.matchAll(SIZE_MARK_RE)) {
    const billions = Number(size!.replace('_', '.'))
    if (billions > 0 && billions <= WEAK_SIZE_MAX_B) return true
  }
  return SMALL_SUFFIX_RE.test(id) || KNOWN_SMALL_RE.test(id)
}
