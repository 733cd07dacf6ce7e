// What each model request carried, for inspection afterwards. Its session need not exist: a snapshot must never fail a request.
import { codedError } from '../../foundation/base/coded-error.ts'
import type {
  CoreParams,
  CoreResult,
  RequestSnapshotHead,
  RequestSnapshotRow,
} from '../../foundation/core-client/core-protocol.ts'
import type { Database } from './database.ts'

// The long texts stand last: reading the other columns then touches none of their pages.
const HEAD_COLUMNS = {
  sessionId: 'TEXT NOT NULL',
  runId: 'TEXT',
  round: 'REAL',
  source: 'TEXT',
  model: 'TEXT',
  stream: 'INTEGER',
  messagesChars: 'INTEGER',
  messageCount: 'INTEGER',
  messagesHash: 'TEXT',
  truncated: 'INTEGER',
  systemHash: 'TEXT',
  systemChars: 'INTEGER',
  toolsHash: 'TEXT',
  estTokens: 'REAL',
  compacted: 'INTEGER',
  tokensBefore: 'REAL',
  tokensAfter: 'REAL',
  compactionArchiveId: 'REAL',
  tokenBudget: 'REAL',
  triggerRatio: 'REAL',
  compactionRoundCount: 'REAL',
  reason: 'TEXT',
  contextAuditJson: 'TEXT',
  toolsNames: 'TEXT',
}
/**
 * These names and types make up the table, and the head columns also feed the insert and the list
 * query. A column added here reaches the CREATE TABLE text, but a table that already exists
 * doesn't gain it from that.
 */
const COLUMNS = { ...HEAD_COLUMNS, systemText: 'TEXT', toolsJson: 'TEXT', messagesJson: 'TEXT NOT NULL' }

/**
 * id and createdAt are added for reading only, as the insert gets them in other ways.
 */
const HEAD_NAMES = ['id', 'createdAt', ...Object.keys(HEAD_COLUMNS)].join(', ')
const NAMES = Object.keys(HEAD_COLUMNS)

type Texts = Pick<RequestSnapshotRow, 'systemText' | 'toolsJson' | 'messagesJson'>

/**
 * AUTOINCREMENT matters here: the texts of a deleted snapshot can outlive it while its chain
 * lasts, and a reused id would run into their primary key.
 */
export const SNAPSHOTS_SCHEMA = `
  CREATE TABLE snapshots (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    createdAt INTEGER NOT NULL,
    ${Object.entries(COLUMNS)
      .map(([name, type]) => `${name} ${type}`)
      .join(',\n    ')}
  ) STRICT;
  CREATE INDEX snapshotsBySession ON snapshots (sessionId, id);
`

// Snapshots that continue each other form a chain and share their texts: each adds its own, under its own id, and they
// all stay while one of the chain does. A row from before this table has no chain, and its texts in its own columns.
export const SNAPSHOT_TEXTS_SCHEMA = `
  CREATE TABLE snapshotTexts (
    id INTEGER PRIMARY KEY,
    chain INTEGER NOT NULL,
    systemText TEXT,
    toolsJson TEXT,
    messagesJson TEXT NOT NULL
  ) STRICT;
  CREATE INDEX snapshotTextsByChain ON snapshotTexts (chain);
  CREATE TRIGGER snapshotChainEnds AFTER DELETE ON snapshots BEGIN
    DELETE FROM snapshotTexts WHERE chain = (
      SELECT chain FROM snapshotTexts own WHERE id = old.id AND (
        SELECT id FROM snapshotTexts other CROSS JOIN snapshots USING (id)
        WHERE other.chain = own.chain ORDER BY other.id DESC LIMIT 1
      ) IS NULL
    );
  END;
`

/**
 * Strips the outer brackets of each list and joins the rest: [a,b], [] and [c] become [a,b,c].
 * Empty lists are filtered out, or they would leave a stray comma. This needs every text to be a
 * JSON array with nothing around its brackets. The system text and the tools come from the first
 * link. No links at all give undefined, which get relies on.
 */
function joinChain([first, ...added]: Texts[]): Texts | undefined {
  if (!first || !added.length) return first
  const lists = [first, ...added].map(({ messagesJson }) => messagesJson.slice(1, -1))
  return { ...first, messagesJson: `[${lists.filter(Boolean).join(',')}]` }
}

export function createSnapshots({ prepare, prepareWrite, transaction, snapshot }: Database) {
  // The empty messagesJson only satisfies NOT NULL; the real texts go to snapshotTexts under the
  // same id.
  const insert = prepareWrite(`
    INSERT INTO snapshots (createdAt, messagesJson, ${NAMES.join(', ')}) VALUES (:createdAt, '', :${NAMES.join(', :')})`)
  const insertTexts = prepareWrite(`
    INSERT INTO snapshotTexts (id, chain, systemText, toolsJson, messagesJson) VALUES (?, ?, ?, ?, ?)`)
  // Finds a chain only through its last link, so a chain can't branch. Once 11 continues 10, a
  // second attempt to continue 10 finds nothing.
  const chainEndingAt = prepare<{ chain: number }>(`
    SELECT chain FROM snapshotTexts own
    WHERE id = ? AND NOT EXISTS (SELECT 1 FROM snapshotTexts WHERE chain = own.chain AND id > own.id)`)
  // Later links are left out, so an older snapshot shows what it carried itself and not what was
  // added after it.
  const chainUpTo = prepare<Texts>(`
    SELECT systemText, toolsJson, messagesJson FROM snapshotTexts
    WHERE chain = (SELECT chain FROM snapshotTexts WHERE id = :id) AND id <= :id ORDER BY id`)
  const recent = prepare<RequestSnapshotHead>(`
    SELECT ${HEAD_NAMES} FROM snapshots WHERE sessionId = ? ORDER BY id DESC LIMIT ?`)
  const byId = prepare<RequestSnapshotRow>('SELECT * FROM snapshots WHERE id = ?')

  // The newest rows of the session stay, and beyond them the newest compacted ones.
  const pruneSession = prepareWrite(`
    WITH older AS (
      SELECT id, compacted FROM snapshots WHERE sessionId = :sessionId ORDER BY id DESC LIMIT -1 OFFSET :keepPerSession
    )
    DELETE FROM snapshots WHERE id IN (SELECT id FROM older) AND id NOT IN (
      SELECT id FROM older WHERE compacted ORDER BY id DESC LIMIT :keepCompacted
    )`)
  // The row at the offset is the first one too many. With ids 1 to 5 and 3 to keep, that is 2, so
  // 1 and 2 go. With no more rows than the limit the inner query gives null and nothing is
  // deleted. Compacted rows get no exception here.
  const pruneAll = prepareWrite(`
    DELETE FROM snapshots WHERE id <= (SELECT id FROM snapshots ORDER BY id DESC LIMIT 1 OFFSET ?)`)

  // Text that isn't valid JSON counts towards total but not towards rounds, and can't make the
  // query fail. A since of 0 is answered with the time of the oldest row, or with 0 if there are
  // no rows.
  const audit = prepare<Omit<CoreResult<'memory.request_snapshot_index_audit'>, 'until'>>(`
    WITH audits AS (
      SELECT createdAt, CASE WHEN json_valid(contextAuditJson) THEN contextAuditJson -> '$.index' END AS audit
      FROM snapshots WHERE createdAt >= :since
    )
    SELECT count(audit) AS rounds, count(*) AS total, coalesce(nullif(:since, 0), min(createdAt), 0) AS since,
      coalesce(sum(audit ->> '$.repoMap' = 1), 0) AS repoMap,
      coalesce(sum(audit ->> '$.code' = 'auto'), 0) AS codeAuto,
      coalesce(sum(audit ->> '$.code' = 'explicit'), 0) AS codeExplicit
    FROM audits`)

  // Throws when the snapshot's texts are gone or another one already continues it.
  function chainToContinue(id: number): number {
    const found = chainEndingAt.get(id)
    if (!found) throw codedError('SNAPSHOT_NOT_CONTINUABLE', '要接续的请求快照已不存在')
    return found.chain
  }

  return {
    /** Stores a row and removes what exceeds the given numbers; a number below 1 removes nothing. */
    append({ keepPerSession = 0, keepCompacted = 0, keepTotalRows = 0, continues, ...row }: AppendParams) {
      return transaction(() => {
        const id = insert.run({ ...row, createdAt: Date.now() }).lastInsertRowid
        // A snapshot that continues nothing opens a chain named after its own id. If 11 continues
        // 10, and 12 continues 11, all three belong to chain 10.
        insertTexts.run(
          id,
          continues ? chainToContinue(continues) : id,
          row.systemText,
          row.toolsJson,
          row.messagesJson,
        )
        // The row just written has the highest id, and both limits keep at least one row, so it
        // outlasts the pruning below.
        let pruned = 0
        if (keepPerSession >= 1)
          pruned += pruneSession.run({ sessionId: row.sessionId, keepPerSession, keepCompacted }).changes
        if (keepTotalRows >= 1) pruned += pruneAll.run(keepTotalRows).changes
        // A truncated snapshot is reported as not continuable, since later additions would build
        // on an incomplete list.
        return { id, pruned, continuable: !row.truncated }
      })
    },

    /** Without the long texts, newest first. */
    recent: (sessionId: string, limit: number): RequestSnapshotHead[] => recent.all(sessionId, limit),
    get: (id: number): RequestSnapshotRow | null =>
      snapshot(() => {
        const row = byId.get(id)
        // The joined texts replace the row's own columns. For a row without a chain joinChain
        // gives undefined, spreading that adds nothing, and the row's own texts stay.
        return row ? { ...row, ...joinChain(chainUpTo.all({ id })) } : null
      }),
    indexAudit: (since: number): CoreResult<'memory.request_snapshot_index_audit'> => ({
      ...audit.get({ since })!,
      until: Date.now(),
    }),
  }
}

type AppendParams = CoreParams<'memory.request_snapshot_append'>
