// The connections to one database. Every failure reaches the caller as it is; nothing is tried again.
import { readFile } from 'node:fs/promises'
import type { Pool, QueryResultRow } from 'pg'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { SharedMemoryConnection } from './shared-memory-store.ts'
import type { Statement } from './statements.ts'

const CONNECT_TIMEOUT_MS = 6000
/** A server that has stopped answering would otherwise keep every connection, and cost each later turn its wait. */
const STATEMENT_TIMEOUT_MS = 20_000
/** The driver's words for the server's own "no". Any other failure of TLS may be somebody in between. */
const NO_TLS = 'The server does not support SSL connections'

export interface ServerFacts {
  serverVersion: string
  hasVector: boolean
  hasTrgm: boolean
}

export type PgAccess = ReturnType<typeof createPgAccess>

export function createPgAccess(connection: SharedMemoryConnection, log: (line: string) => void = () => {}) {
  let opening: Promise<Pool> | undefined

  async function openPool(withTls: boolean): Promise<Pool> {
    const { host, port, database, user, password } = connection
    const { default: pg } = await import('pg')
    const pool = new pg.Pool({
      ...{ host, port, database, user, password },
      ssl: withTls && { rejectUnauthorized: false }, // servers of a local network sign their own certificates
      max: 3,
      idleTimeoutMillis: 30_000,
      connectionTimeoutMillis: CONNECT_TIMEOUT_MS,
      query_timeout: STATEMENT_TIMEOUT_MS,
      allowExitOnIdle: true,
    })
    // A lost connection fails its next statement; unheard, it would end the process.
    pool.on('error', () => {}).on('connect', (client) => client.on('error', () => {}))
    try {
      await pool.query('SELECT 1')
      return pool
    } catch (error) {
      await pool.end()
      if (!withTls || messageOf(error) !== NO_TLS) throw error
      log('[zolvar:shared-memory] 服务器未启用 SSL，改用明文连接')
      return openPool(false)
    }
  }

  const getPool = () => (opening ??= openPool(connection.ssl))

  const query = async <Row extends QueryResultRow>(statement: Statement) => (await getPool()).query<Row>(statement)

  /** Makes the tables that are missing, and tells what the server can do. */
  async function ensureSchema(): Promise<ServerFacts> {
    await query({ text: await readFile(new URL('schema.sql', import.meta.url), 'utf8') })
    const { rows } = await query<ServerFacts>({
      text: `SELECT version() AS "serverVersion",
        EXISTS (SELECT FROM pg_extension WHERE extname = 'vector') AS "hasVector",
        EXISTS (SELECT FROM pg_extension WHERE extname = 'pg_trgm') AS "hasTrgm"`,
    })
    return rows[0]!
  }

  return {
    query,
    ensureSchema,
    /** For one caller alone, who gives it back. */
    acquireClient: async () => (await getPool()).connect(),
    /** Nobody waits for it: the pool ends when its last connection has come back. */
    dispose: () => void opening?.then((pool) => pool.end()).catch(() => {}),
  }
}
