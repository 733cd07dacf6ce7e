// Reads from a database with a connection that lasts for one call: in a transaction that can't write, within limits.
import pg from 'pg'
import { messageOf } from '../foundation/base/unknown-value.ts'
import type { ReadingStatement } from './reading-statement.ts'

export const ROWS_MAX = 500
const ANSWER_MAX_CHARS = 400_000
const CONNECT_TIMEOUT_MS = 15_000
export const STATEMENT_TIMEOUT_S = 30

/** `standard_conforming_strings`: where a text ends must be the same for the parser and the database. */
const BEGIN = [
  'BEGIN TRANSACTION READ ONLY',
  `SET LOCAL statement_timeout = '${STATEMENT_TIMEOUT_S}s'`,
  "SET LOCAL lock_timeout = '5s'",
  "SET LOCAL idle_in_transaction_session_timeout = '60s'",
  'SET LOCAL standard_conforming_strings = on',
].join('; ')

/**
 * What PostgreSQL itself declares to have side effects: such a function may end connections, write files or reach other
 * databases, which no read-only transaction prevents. The harmless ones among its own are let through.
 */
const FUNCTIONS_WITH_EFFECTS = `
  SELECT DISTINCT f.proname AS name
  FROM pg_catalog.pg_proc f
  JOIN pg_catalog.pg_namespace n ON n.oid = f.pronamespace
  LEFT JOIN unnest($1::text[], $2::text[]) AS called(schema, name)
    ON f.proname = called.name AND (n.nspname = called.schema OR called.schema = '' AND pg_catalog.pg_function_is_visible(f.oid))
  LEFT JOIN pg_catalog.pg_type t ON t.oid = f.proargtypes[0]
  WHERE (called.name IS NOT NULL
      OR f.proname = ANY ($3::text[]) AND f.pronargs = 1 AND t.typtype IN ('c', 'p') AND t.typname <> 'internal' AND pg_catalog.pg_function_is_visible(f.oid))
    AND (f.provolatile = 'v' OR f.proname ~ '^(crosstab|connectby|xpath_table)')
    AND NOT (n.nspname = 'pg_catalog' AND f.proname ~ '^(${[
      'random(_normal)?|setseed|clock_timestamp|timeofday|gen_random_uuid|uuidv[47]|current_query|currval|lastval',
      'pg_(table|indexes|relation|total_relation|database|tablespace)_size|pg_partition_(tree|ancestors)',
      'pg_is_in_recovery|pg_current_wal_lsn|pg_last_(wal_receive_lsn|wal_replay_lsn|xact_replay_timestamp)',
      'pg_sequence_last_value|pg_(safe_snapshot_)?blocking_pids|pg_stat_get_\\w+',
    ].join('|')})$')`

interface ReadOptions {
  statement?: ReadingStatement
  values?: unknown[]
}

export interface Table {
  columns: string[]
  /** Each a list in JSON. */
  rows: string[]
  /** There were more than the limits allow. */
  isCut: boolean
}

const { BOOL, JSON: JSON_TEXT, JSONB, INT2, INT4, INT8, FLOAT4, FLOAT8, NUMERIC } = pg.types.builtins
const NUMBERS: readonly number[] = [INT2, INT4, INT8, FLOAT4, FLOAT8, NUMERIC]

/** As the database writes it, digit for digit. */
function toJson(text: string | null, type: number): string {
  if (text === null) return 'null'
  if (type === JSON_TEXT || type === JSONB) return text
  if (type === BOOL) return String(text === 't')
  return NUMBERS.includes(type) && /^-?\d+(\.\d+)?$/.test(text) ? text : JSON.stringify(text)
}

/** Rows past the limits are dropped as they come, so that a wide table costs no memory. */
function fetchTable(client: pg.Client, text: string, values: unknown[] = []): Promise<Table> {
  const table: Table = { columns: [], rows: [], isCut: false }
  const { promise, resolve, reject } = Promise.withResolvers<Table>()
  const raw = { getTypeParser: () => (value: string) => value }
  // The extended protocol takes a single statement.
  const config = { text, values, rowMode: 'array', queryMode: 'extended', types: raw }
  const query = client.query(new pg.Query<(string | null)[]>(config))
  let size = 0
  query.on('row', (row, result) => {
    const { fields } = result!
    const line = `[${fields.map(({ dataTypeID }, at) => toJson(row[at] ?? null, dataTypeID)).join(',')}]`
    size += line.length
    table.isCut ||= table.rows.length === ROWS_MAX || size > ANSWER_MAX_CHARS
    if (!table.isCut) table.rows.push(line)
  })
  query.on('end', (result) => resolve({ ...table, columns: result.fields.map(({ name }) => name) }))
  query.on('error', reject)
  return promise
}

async function refuseEffects(client: pg.Client, { functions, attributes }: ReadingStatement) {
  const called = [functions.map(({ schema }) => schema), functions.map(({ name }) => name), attributes]
  const { rows } = await client.query<{ name: string }>(FUNCTIONS_WITH_EFFECTS, called)
  const names = rows.map(({ name }) => name).join('、')
  if (names)
    throw new Error(
      `只读服务不调用可能有副作用的函数：${names}。自己写的函数若只读数据，请在库里声明为 STABLE（ALTER FUNCTION … STABLE）。`,
    )
}

async function connect(url: string): Promise<pg.Client> {
  const client = new pg.Client({ connectionString: url, connectionTimeoutMillis: CONNECT_TIMEOUT_MS })
  client.on('error', () => {}) // the query under way fails with it
  try {
    await client.connect()
    return client
  } catch (error) {
    const plain = url.replace('sslmode=prefer', 'sslmode=disable')
    if (plain === url || !/does not support SSL/.test(messageOf(error))) throw error
    return connect(plain)
  }
}

/** `statement` is what the model wrote, where it wrote one; `text` is what runs. */
export async function readTable(url: string, text: string, { statement, values }: ReadOptions = {}): Promise<Table> {
  const client = await connect(url)
  try {
    await client.query(BEGIN)
    if (statement) await refuseEffects(client, statement)
    return await fetchTable(client, text, values)
  } finally {
    // With its connection everything ends that a call has begun, the transaction too.
    await client.end().catch(() => {})
  }
}
