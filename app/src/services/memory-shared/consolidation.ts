// The database's side of a consolidation. No machine leads: an advisory lock lets one through, and the ledger keeps runs apart.
import type { PoolClient } from 'pg'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { buildUpsertQuery, contentHash, type SharedRow } from './statements.ts'

/** The letters "zolv". */
const LOCK_KEY = 0x7a6f6c76

export interface Candidate {
  id: number
  content: string
  importance: number
  accessCount: number
}

export interface MergedEntry {
  content: string
  /** 1 to 5. */
  importance: number
}

export interface RunRecord {
  scanned: number
  merged: number
  created: number
  model: string
  /** A run with an error starts no cool-down. */
  error: string
}

export interface ClaimRequest {
  nodeId: string
  trigger: string
  minIntervalMs: number
  batchSize: number
  rowsOf(entries: readonly MergedEntry[]): Promise<SharedRow[]>
}

export type ConsolidationClaim = ReturnType<typeof createClaim>

/**
 * Null when another machine is at work or was a short while ago. Takes the connection over. The lock ends with it, so
 * closing it is the one way of unlocking that can't fail.
 */
export async function claimOn(client: PoolClient, request: ClaimRequest): Promise<ConsolidationClaim | null> {
  let claim: ConsolidationClaim | null = null
  try {
    const lock = await client.query('SELECT pg_try_advisory_lock($1) AS granted', [LOCK_KEY])
    if (!lock.rows[0].granted) return null
    // Under the lock, or two machines could both find that it is time.
    const { rows } = await client.query(
      `INSERT INTO memory_consolidations (node_id, trigger) SELECT $1, $2
       WHERE NOT EXISTS (SELECT FROM memory_consolidations
         WHERE COALESCE(error, '') = '' AND finished_at > now() - $3::float8 * interval '1 millisecond')
       RETURNING id`,
      [request.nodeId, request.trigger, request.minIntervalMs],
    )
    claim = rows[0] ? createClaim(client, rows[0].id, request) : null
    return claim
  } finally {
    if (!claim) await unlockAndClose(client)
  }
}

/** Unlocking first frees the lock before the caller goes on. */
async function unlockAndClose(client: PoolClient) {
  await client.query('SELECT pg_advisory_unlock_all()').catch(() => {})
  client.release(true)
}

function createClaim(client: PoolClient, runId: string, { nodeId, batchSize, rowsOf }: ClaimRequest) {
  /** The least used first. */
  async function listConsolidationCandidates(): Promise<Candidate[]> {
    const { rows } = await client.query(
      `SELECT id, content, importance, access_count AS "accessCount" FROM shared_memory WHERE status = 'active'
       ORDER BY access_count > 0, last_used_at NULLS FIRST, importance, id LIMIT $1`,
      [Math.max(2, batchSize)],
    )
    return rows.map((row) => ({ ...row, id: Number(row.id) }))
  }

  /** How many entries were folded; their rows stay. All or nothing: none may go without the text that replaces it. */
  async function applyConsolidation(mergedIds: number[], created: readonly MergedEntry[]): Promise<number> {
    const rows = await rowsOf(created)
    const hashes = rows.map(({ content }) => contentHash(content))
    try {
      await client.query('BEGIN')
      // A merged text is no newer than what it was made of: it must not win over a later correction.
      const { rows: known } = await client.query(
        'SELECT max(updated_at) AS newest FROM shared_memory WHERE id = ANY($1) OR content_hash = ANY($2)',
        [mergedIds, hashes],
      )
      const { rowCount } = await client.query(
        `UPDATE shared_memory SET status = 'merged', updated_at = now()
         WHERE id = ANY($1) AND status = 'active' AND content_hash <> ALL($2)`,
        [mergedIds, hashes],
      )
      for (const row of rows) await client.query(buildUpsertQuery(row, nodeId))
      // The merged text may be one that was folded before.
      await client.query(
        `UPDATE shared_memory SET status = 'active', updated_at = COALESCE($2, updated_at) WHERE content_hash = ANY($1)`,
        [hashes, known[0].newest],
      )
      await client.query('COMMIT')
      return rowCount ?? 0
    } catch (cause) {
      await client.query('ROLLBACK').catch(() => {}) // a lost connection has rolled back by itself
      throw new Error(`提炼落库失败：${messageOf(cause)}`, { cause })
    }
  }

  /** Never fails. */
  async function releaseConsolidation({ scanned, merged, created, model, error }: RunRecord) {
    const finishing = client.query(
      `UPDATE memory_consolidations
       SET finished_at = now(), scanned = $2, merged = $3, created = $4, model = $5, error = $6 WHERE id = $1`,
      [runId, scanned, merged, created, model, error],
    )
    await finishing.catch(() => {}) // a run without an end counts for nothing
    await unlockAndClose(client)
  }

  return { listConsolidationCandidates, applyConsolidation, releaseConsolidation }
}
