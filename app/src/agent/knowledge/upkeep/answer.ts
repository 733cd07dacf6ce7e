// What is taken from the knowledge model's answer. A malformed answer gives less, never a failure.
import { clampNumber } from '../../../foundation/base/clamp.ts'
import { isRecord, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { MemoryKind } from '../../../foundation/core-client/core-protocol.ts'
import { MEMORY_KINDS } from '../../../foundation/messages/memory-kind.ts'
import { compactPlainText } from '../../context/recall.ts'
import { objectInAnswer } from '../answer-json.ts'

const MAX_MEMORIES = 8
/**
 * Counted after blank ids are dropped, so with 30 usable ids the last six are ignored.
 */
const MAX_ARCHIVE_IDS = 24
const MIN_CONTENT_CHARS = 8
const MAX_CONTENT_CHARS = 420

export interface KnowledgeMemoryItem {
  content: string
  kind?: MemoryKind
  /** 1 to 5. */
  importance: number
  /** A doubtful one is global: the project's file is committed, the user's store is not. */
  scope: 'global' | 'project'
}

export interface KnowledgeAnswer {
  memories: KnowledgeMemoryItem[]
  /** The model wrote more memories than were taken. */
  isCut: boolean
  agents_updates: readonly unknown[]
  archive_memory_ids: string[]
}

/**
 * The first value that is an array wins, even an empty one: { memories: [], items: [x] } gives no
 * memories, because items is looked at only when memories is no array.
 */
const firstList = (...values: unknown[]) => listOf(values.find(Array.isArray))

export function parseKnowledgeJson(text: string): KnowledgeAnswer {
  const answer = objectInAnswer(text)
  const written = firstList(answer.memories, answer.items)
  // Too short memories go before the cut to MAX_MEMORIES, so that they take none of its eight
  // places.
  const memories = written
    .filter(isRecord)
    .map(memoryItemOf)
    .filter(({ content }) => content.length >= MIN_CONTENT_CHARS)
    .slice(0, MAX_MEMORIES)
  // isCut is true for whatever cause an item was lost: of three written, one with five characters
  // is dropped, and 2 < 3.
  return {
    memories,
    isCut: memories.length < written.length,
    agents_updates: firstList(answer.agents_updates, answer.updates),
    archive_memory_ids: listOf(answer.archive_memory_ids)
      .flatMap((id) => trimmed(id || '') || [])
      .slice(0, MAX_ARCHIVE_IDS),
  }
}

/**
 * Bad fields fall back instead of costing the item. An importance that is missing, 0 or "high"
 * counts as 3, an unknown kind is left undefined, and only "project", in any letter case, gives
 * the project scope.
 */
function memoryItemOf(item: Record<string, unknown>): KnowledgeMemoryItem {
  return {
    content: compactPlainText(textOf(item.content || item.memory || item.text), MAX_CONTENT_CHARS).toWellFormed(),
    kind: MEMORY_KINDS.find((kind) => kind === trimmed(item.kind).toLowerCase()),
    importance: clampNumber(Number(item.importance) || 3, 1, 5, 3),
    scope: trimmed(item.scope).toLowerCase() === 'project' ? 'project' : 'global',
  }
}
