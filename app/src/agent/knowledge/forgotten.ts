// What the user has had forgotten comes back by no other way: old conversations still say it, and so do other machines.
import { listOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import { keywordScore, tokenize } from '../../services/index/vector-index.ts'
import { hasLostEntries, readWholeProjectMemory } from './project-memory.ts'

/** How alike the words of two sentences are that say the same. */
const SAME_FACT_MIN = 0.8

/** Names, numbers and identifiers. Among Chinese characters, whatever is written in letters is one. */
function valuesIn(text: string): Set<string> {
  const words = text.match(/[a-z\d](?:[\w./:-]*\w)?/gi) ?? []
  const isAmongHan = /\p{Script=Han}/u.test(text)
  const values = words.filter((word, at) => isAmongHan || /[\d./:_-]/.test(word) || (at > 0 && /[A-Z]/.test(word)))
  return new Set(values.map((value) => value.toLowerCase()))
}

const factOf = (text: string) => ({ words: tokenize(text), values: valuesIn(text) })

/** A sentence with another value in the place of the old one is what the user has put right. */
function saysTheSame(fact: ReturnType<typeof factOf>, known: ReturnType<typeof factOf>): boolean {
  const isCorrection = !fact.values.isSubsetOf(known.values) && !known.values.isSubsetOf(fact.values)
  return !isCorrection && keywordScore(fact.words, known.words) >= SAME_FACT_MIN
}

/** Without those that say the same as one of the texts. */
export function withoutFacts<Memory extends { content?: unknown }>(memories: Memory[], texts: readonly string[]) {
  const known = texts.map(factOf)
  return memories.filter(({ content }) => {
    const fact = factOf(textOf(content))
    return !known.some((other) => saysTheSame(fact, other))
  })
}

const forgottenTexts = async (invokeRpc: InvokeRpc) => listOf(await invokeRpc('memory.long_forgotten', {})).map(textOf)

/**
 * Tells later whether the user has had anything forgotten since this call, or put right in the project's memory. What was
 * read before may still say it, and in other words it would not be recognised.
 */
export function watchForgotten(invokeRpc: InvokeRpc, workspacePath: string): () => Promise<boolean> {
  const projectMemory = async () => (workspacePath ? readWholeProjectMemory(invokeRpc, workspacePath) : '')
  const before = Promise.all([forgottenTexts(invokeRpc).catch(() => []), projectMemory().catch(() => '')])
  return async () => {
    const [texts, memory] = await before
    const known = new Set(texts)
    if ((await forgottenTexts(invokeRpc)).some((text) => !known.has(text))) return true
    return hasLostEntries(memory, await projectMemory().catch(() => memory))
  }
}

/** What one of the `standing` memories says has been said again since, maybe in other words. */
export async function withoutForgotten<Memory extends { content?: unknown }>(
  invokeRpc: InvokeRpc,
  memories: Memory[],
  standing: readonly { content: string }[] = [],
): Promise<Memory[]> {
  if (!memories.length) return memories
  const textsOf = (facts: readonly { content: string }[]) => facts.map(({ content }) => content)
  const forgotten = (await forgottenTexts(invokeRpc)).map((content) => ({ content }))
  return withoutFacts(memories, textsOf(withoutFacts(forgotten, textsOf(standing))))
}
