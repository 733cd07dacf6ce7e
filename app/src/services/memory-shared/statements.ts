// The statements that write and find shared memories. What the server can do changes their expressions; every value is
// a bound parameter.
import { createHash } from 'node:crypto'
import type { ServerFacts } from './pg-access.ts'

export interface Statement {
  text: string
  values?: unknown[]
}

export interface SharedRow {
  /** On one line, so that a sentence has one hash on every machine. */
  content: string
  source: string
  /** 0 to 1. */
  importance: number
  embedding?: { vector: number[]; model: string }
}

export const contentHash = (content: string) => createHash('sha256').update(content).digest('hex')

const vectorLiteral = (vector: number[]) =>
  `[${vector.map((value) => (Number.isFinite(value) ? value : 0).toFixed(6)).join(',')}]`

/** A text that is known keeps its first writer and its status, unless that was `forgotten`. A row has an embedding only where the server takes one. */
export function buildUpsertQuery({ content, source, importance, embedding }: SharedRow, nodeId: string): Statement {
  const vectorValues = embedding ? [vectorLiteral(embedding.vector), embedding.model, embedding.vector.length] : []
  const [columns, values, updates] = embedding
    ? [
        ', embedding, embedding_model, embedding_dim',
        ', $6::vector, $7, $8',
        ', embedding = excluded.embedding, embedding_model = excluded.embedding_model, embedding_dim = excluded.embedding_dim',
      ]
    : ['', '', '']
  return {
    text: `INSERT INTO shared_memory (content, content_hash, kind, source, scope, node_id, importance${columns})
      VALUES ($1, $2, 'normal', $3, 'global', $4, $5${values})
      ON CONFLICT (content_hash) DO UPDATE
      SET importance = GREATEST(shared_memory.importance, excluded.importance), updated_at = now(),
        status = CASE shared_memory.status WHEN 'forgotten' THEN 'active' ELSE shared_memory.status END${updates}`,
    values: [content, contentHash(content), source, nodeId, importance, ...vectorValues],
  }
}

export interface RecallRow {
  id: string
  content: string
  kind: string
  importance: number
  scope: string
  updatedAt: Date
  distance: number | null
  similarity: number
}

/** Rows with an embedding like the query's and rows without compete on one scale. */
export function buildRecallQuery(query: string, vector: number[] | undefined, limit: number, server: ServerFacts) {
  const values: unknown[] = []
  const bound = (value: unknown) => `$${values.push(value)}`
  const distance = vector
    ? `CASE WHEN embedding_dim = ${bound(vector.length)} THEN embedding <=> ${bound(vectorLiteral(vector))}::vector END`
    : 'NULL::float8'
  const similarity = server.hasTrgm ? `similarity(content, ${bound(query)})` : '0'
  const text = `SELECT id, content, kind, importance, scope, updated_at AS "updatedAt", ${distance} AS distance, ${similarity} AS similarity
    FROM shared_memory
    WHERE status = 'active' AND scope = 'global'
    ORDER BY COALESCE(${distance}, 1 - ${similarity}), importance DESC, last_used_at DESC NULLS LAST, updated_at DESC
    LIMIT ${bound(limit)}`
  return { text, values }
}
