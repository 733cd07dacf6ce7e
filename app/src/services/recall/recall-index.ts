// An index of short documents that follows what it is shown, and ranks them for a request by words and by meaning.
import { join } from 'node:path'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { createEmbeddingClient, type EmbeddingClient } from '../index/embedding-client.ts'
import {
  embeddingSignature,
  hashText,
  type RankedRow,
  rankByKeyword,
  rankBySemantic,
  readIndexFile,
  tokenize,
  type VectorIndexEntry,
  vectorToBase64,
  writeIndexFile,
} from '../index/vector-index.ts'

const TOKENS_MAX = 2000
const QUERY_EMBED_TEXT_MAX = 1200
const KEYWORD_ROWS_MIN = 12
/** A turn waits for a recall. Vectors that take longer are made meanwhile, and serve a later turn. */
const VECTOR_PATIENCE_MS = 2000

export interface RecallIndexOptions {
  /** In the data directory. */
  fileName: string
  batchSize: number
  embedMaxChars: number
  /** Entries of earlier calls stay in the file as long as it has fewer than so many. */
  keepOthersUpTo: number
}

export interface RecallDocument<Fields> {
  /** Stored with the entry. Of two with the same id the first counts. */
  fields: Fields
  text: string
}

interface RecallRequest<Fields> {
  userData: string
  documents: readonly RecallDocument<Fields>[]
  query: string
  limit: number
  minSemantic: number
  minKeyword: number
  /** The ids that may be recalled; all when absent. */
  allowedSet?: ReadonlySet<string>
}

interface Recalled<Entry> {
  /** Those of the documents, in their order. */
  entries: Entry[]
  embeddingModel: string
  indexedAt: number
  /** Every document has had its vector asked for. */
  hasVectors: boolean
  keywordRows: RankedRow<Entry>[]
  /** Null when there was no ranking by meaning. */
  semanticRows: RankedRow<Entry>[] | null
}

/** Null when the patience is over; the work goes on. */
function patiently<T>(work: Promise<T>): Promise<T | null> {
  const late = Promise.withResolvers<null>()
  const timer = setTimeout(late.resolve, VECTOR_PATIENCE_MS, null)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

/** The file is read once and written only when an entry has changed. A recall fails when it can't be refreshed. */
export function createRecallIndex<Fields extends { id: string }>(options: RecallIndexOptions) {
  type Entry = Fields & VectorIndexEntry
  interface Held {
    path: string
    entries: Map<string, Entry>
    isChanged: boolean
    /** Vectors are made and the file is written for one call at a time. */
    work: Promise<unknown>
  }
  const heldByPath = new Map<string, Promise<Held>>()
  /** The documents that entries were last made from: comparing texts is cheaper than hashing them. */
  const texts = new WeakMap<Entry, string>()

  async function read(path: string): Promise<Held> {
    const { entries } = await readIndexFile<Entry>(path, { version: 1, embeddingModel: '', indexedAt: 0, entries: [] })
    const sound = entries.filter((entry) => isRecord(entry) && Array.isArray(entry.tokens))
    return {
      path,
      entries: new Map(sound.map((entry) => [entry.id, entry])),
      isChanged: false,
      work: Promise.resolve(),
    }
  }

  function entryOf(held: Held, { fields, text }: RecallDocument<Fields>, embeddingModel: string): Entry {
    let entry = held.entries.get(fields.id)
    if (entry?.embeddingModel !== embeddingModel || (texts.get(entry) !== text && entry.textHash !== hashText(text))) {
      const tokens = [...tokenize(text)].slice(0, TOKENS_MAX)
      entry = { ...fields, textHash: hashText(text), tokens, embeddingModel, dims: 0, vector: '' }
      held.isChanged = true
    }
    texts.set(entry, text)
    return Object.assign(entry, fields)
  }

  function follow(held: Held, documents: readonly RecallDocument<Fields>[], embeddingModel: string): Entry[] {
    const next = new Map<string, Entry>()
    for (const document of documents) {
      const { id } = document.fields
      if (id && !next.has(id)) next.set(id, entryOf(held, document, embeddingModel))
    }
    const shown = [...next.values()]
    for (const [id, entry] of held.entries) if (next.size < options.keepOthersUpTo && !next.has(id)) next.set(id, entry)
    if (next.size !== held.entries.size) held.isChanged = true
    held.entries = next
    return shown
  }

  async function embedMissing(held: Held, entries: Entry[], client: EmbeddingClient) {
    const missing = entries.filter(({ vector }) => !vector)
    while (missing.length) {
      const batch = missing.splice(0, options.batchSize)
      const vectors = await client.embed(batch.map((entry) => texts.get(entry)!.slice(0, options.embedMaxChars)))
      for (const [at, vector] of vectors.entries())
        if (vector?.length) Object.assign(batch[at]!, { dims: vector.length, vector: vectorToBase64(vector) })
      held.isChanged = true
    }
  }

  async function save(held: Held, embeddingModel: string) {
    if (!held.isChanged) return
    held.isChanged = false
    const entries = [...held.entries.values()]
    await writeIndexFile(held.path, { version: 1, embeddingModel, indexedAt: Date.now(), entries })
  }

  return async function recall(request: RecallRequest<Fields>): Promise<Recalled<Entry>> {
    const { query, limit, minSemantic, minKeyword, allowedSet } = request
    const path = join(request.userData, options.fileName)
    const held = await heldByPath.getOrInsertComputed(path, read)
    const client = createEmbeddingClient()
    const embeddingModel = embeddingSignature(client)
    const entries = follow(held, request.documents, embeddingModel)

    const complete = async () => {
      if (embeddingModel) await embedMissing(held, entries, client)
      await save(held, embeddingModel)
    }
    held.work = held.work.then(complete, complete)
    const hasVectors = (await patiently(held.work)) !== null && embeddingModel !== ''

    const keywordRows = rankByKeyword(entries, query, allowedSet, Math.max(limit, KEYWORD_ROWS_MIN))
    const embedQuery = () => patiently(client.embed(query.slice(0, QUERY_EMBED_TEXT_MAX))).catch(() => null)
    const queryVec = hasVectors && query ? (await embedQuery())?.[0] : undefined
    const ranking = { entries, keywordRows, max: limit, minSemantic, minKeyword, allowedSet }
    const semanticRows = queryVec ? rankBySemantic({ ...ranking, queryVec }) : null
    const indexedAt = Date.now()
    return { entries, embeddingModel, indexedAt, hasVectors, keywordRows: keywordRows.slice(0, limit), semanticRows }
  }
}
