// What the upkeep has written into the memory files and maps of projects, or proposed for them. What is gone from there was
// taken out or rejected by somebody, and old conversations must not bring it back.
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { projectKey } from '../../../foundation/workspace/project-key.ts'
import { withoutFacts } from '../forgotten.ts'
import type { KnowledgeContext } from './context.ts'

const KEPT_PER_PROJECT = 300
const KEPT_LEARNED = 500

type Book = 'memory' | 'map'
type Project = Pick<KnowledgeContext, 'userData' | 'workspacePath'>

const pathOf = ({ userData }: Project, book: Book) => join(userData, `project-${book}-written.json`)

function readBook(project: Project, book: Book) {
  const all = fieldsOf(readJsonFile(pathOf(project, book)))
  return { all, written: listOf(all[projectKey(project.workspacePath)]).map(textOf) }
}

export const hasWritten = (project: Project, book: Book) => readBook(project, book).written.length > 0

/** `present` is what stands there now. With one text alone, the project begins anew. */
export function noteWritten(project: Project, book: Book, added: readonly string[], present: readonly string[]) {
  if (!added.length) return
  const { all, written } = readBook(project, book)
  const texts = [...new Set([...(present.length > 1 ? written : []), ...added])].slice(-KEPT_PER_PROJECT)
  const books = { ...all, [projectKey(project.workspacePath)]: texts }
  atomicWriteFileSync(pathOf(project, book), JSON.stringify(books, null, 2)) // cut off, it loses those of every project
}

export function withoutTakenOut<Item extends { content?: unknown }>(
  project: Project,
  book: Book,
  items: Item[],
  present: readonly string[],
): Item[] {
  if (!present.length) return items
  const written = readBook(project, book).written.map((content) => ({ content }))
  const takenOut = withoutFacts(written, present)
  return withoutFacts(
    items,
    takenOut.map(({ content }) => content),
  )
}

// ---- What a single question has taught -----------------------------------------------------------------------------

interface LearnedEntry {
  sessionId: string
  questionId: number
  workspacePath: string
  content: string
}

const learnedPath = (userData: string) => join(userData, 'project-memory-learned.json')
const readLearned = (userData: string) => listOf(readJsonFile(learnedPath(userData))) as LearnedEntry[]
const writeLearned = (userData: string, entries: readonly LearnedEntry[]) =>
  atomicWriteFileSync(learnedPath(userData), JSON.stringify(entries.slice(-KEPT_LEARNED), null, 2))

export const noteLearned = (userData: string, entry: LearnedEntry) =>
  writeLearned(userData, [...readLearned(userData), entry])

/** The entries that the project memories owe to these messages, which are noted no longer. */
export function takeLearned(userData: string, sessionId: string, messageIds: readonly number[]): LearnedEntry[] {
  const isTaken = (entry: LearnedEntry) => entry.sessionId === sessionId && messageIds.includes(entry.questionId)
  const { taken = [], left = [] } = Object.groupBy(readLearned(userData), (entry) =>
    isTaken(entry) ? 'taken' : 'left',
  )
  if (taken.length) writeLearned(userData, left)
  return taken
}
