// What the user has had forgotten comes back by no other way: old conversations still say it, and so do other machines.
import { listOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import { keywordScore, tokenize } from '../../services/index/vector-index.ts'

/** How alike the words of two sentences are that say the same. */
const SAME_FACT_MIN = 0.8

export async function withoutForgotten<Memory extends { content?: unknown }>(
  invokeRpc: InvokeRpc,
  memories: Memory[],
): Promise<Memory[]> {
  if (!memories.length) return memories
  const forgotten = listOf(await invokeRpc('memory.long_forgotten', {})).map((text) => tokenize(textOf(text)))
  const isForgotten = (tokens: ReadonlySet<string>) =>
    forgotten.some((known) => keywordScore(tokens, known) >= SAME_FACT_MIN)
  return memories.filter(({ content }) => !isForgotten(tokenize(textOf(content))))
}
