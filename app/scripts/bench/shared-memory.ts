// A recall from the shared memory, in a real PostgreSQL server.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import pg from 'pg'
import { buildRecallQuery } from '../../src/services/memory-shared/statements.ts'
import { startPostgres } from '../../test/fixtures/servers/postgres.ts'
import { createMachine } from '../../test/fixtures/servers/shared-memory.ts'
import type { BenchRow } from '../bench.ts'
import { medianTime } from '../measure.ts'

/**
 * Times a recall through the shared memory service beside a statement from buildRecallQuery sent
 * by a plain client, both over 100,000 rows in a PostgreSQL server started for this run. Service
 * and client log in to the same server, and the service's status, read after its probe, goes into
 * the bare statement.
 */
const QUESTION = 'why does the build of service 42 need a newer compiler?'

async function measureRecall() {
  await using postgres = await startPostgres()
  const folder = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  const { sharedMemory } = createMachine(folder)
  const client = new pg.Client(postgres.login)
  try {
    sharedMemory.saveSettings(postgres.login)
    await Promise.all([sharedMemory.probe(), client.connect()])
    // Service is n modulo 997, so 101 rows name service 42: n = 42, 1039, 2036 and so on. ANALYZE
    // gives the planner statistics for the rows just added.
    await client.query(`INSERT INTO shared_memory (content, content_hash)
      SELECT 'The build of service ' || n % 997 || ' needs compiler ' || n % 13 || ', see note ' || md5(n::text), n
      FROM generate_series(1, 100000) n; ANALYZE`)
    const statement = buildRecallQuery(QUESTION, undefined, 5, sharedMemory.getStatus())
    const floor = await medianTime(3, () => client.query(statement))
    return { value: await medianTime(3, () => sharedMemory.recall(QUESTION)), floor }
  } finally {
    // `await using` stops the server only after this block, so the client still has a connection
    // to end.
    sharedMemory.dispose()
    await client.end()
    rmSync(folder, { recursive: true })
  }
}

export const rows: BenchRow[] = [
  { name: 'a recall among 100,000 shared memories', unit: 'ms', floor: 'the bare statement', measure: measureRecall },
]
