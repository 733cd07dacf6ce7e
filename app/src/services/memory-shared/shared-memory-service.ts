// The memory that the machines of a local network share in a PostgreSQL database. It fails open: whoever asks goes on
// without it.
import { hostname } from 'node:os'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { clampCount, clampNumber } from '../../foundation/base/clamp.ts'
import { codeOf, messageOf, oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import type { SecretEncryptor } from '../../foundation/home/secret-store.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { isShareableKind } from '../../foundation/messages/memory-kind.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { EmbeddingClient } from '../index/embedding-client.ts'
import { claimOn, type MergedEntry } from './consolidation.ts'
import { createPgAccess, type PgAccess, type ServerFacts } from './pg-access.ts'
import {
  clampPort,
  createSharedMemoryStore,
  isComplete,
  normalizeHost,
  type SharedMemoryPatch,
} from './shared-memory-store.ts'
import { buildRecallQuery, buildUpsertQuery, contentHash, type RecallRow, type SharedRow } from './statements.ts'

const MIN_ENTRY_CHARS = 8
const MAX_RECALLED = 50
/** A server that had been working is looked for again, when somebody asks, no more often than this. */
const RETURN_CHECK_MS = 30_000

export interface SharedMemoryDeps {
  userData: string
  secretStorage: SecretEncryptor
  log: Pick<Log, 'warn'>
  embedding(): Pick<EmbeddingClient, 'enabled' | 'embed' | 'model'>
  nodeId?: string
}

export type SharedMemoryReason = 'disabled' | 'no-password' | 'unconfigured' | 'unreachable' | 'unprobed'
/**
 * 'no-password' and 'unprobed' come from getStatus alone. A probe reports 'disabled',
 * 'unconfigured' or 'unreachable', and a connection test that fails at the server gives an error
 * without a reason.
 */
export type ProbeResult = ({ ok: true } & ServerFacts) | { ok: false; reason?: SharedMemoryReason; error?: string }
export type SharedMemoryService = ReturnType<typeof createSharedMemoryService>
export type SharedMemoryStatus = ReturnType<SharedMemoryService['getStatus']>

interface Link extends ServerFacts {
  db: PgAccess
}

export function createSharedMemoryService(deps: SharedMemoryDeps) {
  // The node id is written with each uploaded text and is what retire matches on, so under a
  // changed id the texts uploaded before can no longer be withdrawn from here.
  const { userData, secretStorage, log, embedding, nodeId = hostname() } = deps
  const store = createSharedMemoryStore(userData, secretStorage, log.warn)
  const limits = () => getAgentLimits(userData)
  const warn = (what: string, error: unknown) => log.warn(`[zolvar:shared-memory] ${what}：${messageOf(error)}`)
  /** While the server is available. */
  let link: Link | null = null
  // The probe whose outcome still counts. Setting it to null disowns one in flight, because settle
  // compares itself with this variable.
  let probing: Promise<ProbeResult> | null = null
  let wasLost = false
  // A lastProbeAt of 0 means that no probe has ended since the start or the last reset; firstProbe
  // relies on that. lastSyncAt survives a reset.
  const history = { lastError: '', lastProbeAt: 0, lastSyncAt: 0 }

  // ---- Whether it is there ----

  function setLink(next: Link | null) {
    link?.db.dispose()
    link = next
  }

  function lose(lost: Link, what: string, error: unknown) {
    warn(what, error)
    // Several calls can fail on one link, and a newer link may be in place by then. Only the first
    // failure of the current link drops it; a late one is logged and changes nothing.
    if (link !== lost) return
    setLink(null)
    wasLost = true
    history.lastError = messageOf(error)
  }

  /** Also what a probe in flight will find is forgotten. */
  function reset() {
    setLink(null)
    probing = null
    wasLost = false
    Object.assign(history, { lastError: '', lastProbeAt: 0 })
  }

  // A string means that the settings rule out an attempt, so no pool was made. A server that can't
  // be used makes it throw instead, and probe turns both into a result.
  async function connect(): Promise<Link | 'disabled' | 'unconfigured'> {
    const connection = store.getConnection()
    if (!connection.enabled) return 'disabled'
    if (!isComplete(connection)) return 'unconfigured'
    const db = createPgAccess(connection, log.warn)
    try {
      const server = await db.ensureSchema()
      if (!server.hasVector) warn('库里没有 vector 扩展', '向量通道关闭，召回只走文本排名')
      await heartbeat(db).catch(() => {}) // the table only shows who takes part
      return { db, ...server }
    } catch (error) {
      // No link refers to this pool yet, so nobody else could close it.
      db.dispose()
      throw error
    }
  }

  const heartbeat = (db: PgAccess) =>
    db.query({
      text: `INSERT INTO memory_nodes (node_id, hostname, client_version, last_seen_at) VALUES ($1, $2, $3, now())
        ON CONFLICT (node_id) DO UPDATE SET hostname = $2, client_version = $3, last_seen_at = now()`,
      values: [nodeId, hostname(), APP_VERSION],
    })

  /** Never fails. Those who ask at the same time share one. */
  function probe(): Promise<ProbeResult> {
    if (probing) return probing
    // Runs only after connect has settled, when `own` and `probing` are both set. If a reset came
    // in between, the connection just found is closed and the state stays untouched, though
    // whoever awaited the probe still gets its result.
    const settle = (found: Link | null, result: ProbeResult) => {
      if (probing !== own) found?.db.dispose()
      else {
        probing = null
        setLink(found)
        // A failed probe leaves the flag up, so active() tries again later. It doesn't raise the
        // flag: a server that was never reached is not looked for again until somebody calls
        // probe.
        wasLost &&= !found
        Object.assign(history, { lastProbeAt: Date.now(), lastError: (!result.ok && result.error) || '' })
      }
      return result
    }
    const own: Promise<ProbeResult> = connect().then(
      (found) => {
        if (typeof found === 'string') return settle(null, { ok: false, reason: found })
        const { db: _db, ...server } = found
        return settle(found, { ok: true, ...server })
      },
      (error) => {
        warn('不可用（本轮及以后按关闭处理）', error)
        return settle(null, { ok: false, reason: 'unreachable', error: reasonOf(error) })
      },
    )
    probing = own
    return own
  }

  /** A turn right after the start would otherwise go without, and a one-shot run has no other. */
  const firstProbe = () => (history.lastProbeAt ? null : probing)

  /** Never waits. Until the first probe has ended, the server is taken to be there. */
  function active(): boolean {
    // The wait counts from the end of the last probe, not from the loss. A link that worked for an
    // hour and then broke is looked for at the very next call, and after a failed try 30 seconds
    // pass before another.
    if (wasLost && Date.now() - history.lastProbeAt >= RETURN_CHECK_MS) void probe()
    return link !== null || firstProbe() !== null
  }

  function getStatus() {
    const settings = store.getSettings()
    const { serverVersion = '', hasVector = false, hasTrgm = false } = link ?? {}
    const { sharedMemoryRecallLimit, sharedMemoryMinScoreSemantic, sharedMemoryMinScoreKeyword } = limits()
    // The first reason that applies wins, so the order goes from what the user must change to what
    // the server did. Without a link, an empty lastError tells "not tried yet" from "failed".
    const reasons: [SharedMemoryReason, applies: boolean][] = [
      ['disabled', !settings.enabled],
      ['no-password', !settings.hasPassword],
      ['unconfigured', !settings.configured],
      [history.lastError ? 'unreachable' : 'unprobed', !link],
    ]
    const reason = reasons.find(([, applies]) => applies)?.[0] ?? ('' as const)
    return {
      ...settings,
      ...history,
      ...{ available: link !== null, active: !reason, reason, serverVersion, hasVector, hasTrgm, nodeId },
      limits: {
        recallLimit: sharedMemoryRecallLimit,
        minScoreSemantic: sharedMemoryMinScoreSemantic,
        minScoreKeyword: sharedMemoryMinScoreKeyword,
      },
    }
  }

  function saveSettings(patch: SharedMemoryPatch) {
    store.saveSettings(patch)
    // The old link belongs to the old settings. No new probe starts here, so the memory stays off
    // until the caller runs one. If storing throws, the old link stays in use.
    reset()
  }

  /** Tries settings without storing them, on connections of its own. */
  async function testConnection(patch: SharedMemoryPatch): Promise<ProbeResult> {
    const stored = store.getConnection()
    const { host, port, database, user, ...rest } = { ...stored, ...patch }
    // A blank host falls back to the stored one and an unusable port to the default, but a blank
    // database or user makes the candidate incomplete.
    const server = { host: normalizeHost(host) || stored.host, port: clampPort(port) }
    const candidate = { ...rest, ...server, database: trimmed(database), user: trimmed(user) }
    if (!isComplete(candidate))
      return { ok: false, reason: 'unconfigured', error: '主机 / 库名 / 账号 / 口令都需要填写' }
    const db = createPgAccess(candidate)
    try {
      // Trying a connection is not read-only: ensureSchema creates the missing tables in that
      // database. The current link and the history are left alone.
      return { ok: true, ...(await db.ensureSchema()) }
    } catch (error) {
      return { ok: false, error: reasonOf(error) }
    } finally {
      db.dispose()
    }
  }

  // ---- Writing and finding ----

  /** None without the extension or a working embedding service: the text then serves. */
  async function embeddingsOf(texts: string[], { hasVector }: Link, what: string) {
    try {
      const client = hasVector ? embedding() : null
      // The result is either empty or in the order of the texts, so callers may index it by
      // position and take undefined as "no vector".
      return client?.enabled() ? (await client.embed(texts)).map((vector) => ({ vector, model: client.model })) : []
    } catch (error) {
      warn(what, error)
      return []
    }
  }

  async function rowsOf(entries: readonly MergedEntry[], source: string, to: Link): Promise<SharedRow[]> {
    // The cut comes before embedding and hashing, so vector and hash both belong to the shortened
    // text. It can split a surrogate pair, which is why the stored content goes through
    // toWellFormed. An importance of 4 becomes 0.8, and 0 becomes 0.5.
    const contents = entries.map(({ content }) => asStored(content).slice(0, limits().sharedMemoryEntryMaxChars))
    const embeddings = await embeddingsOf(contents, to, '取向量失败（按无向量入库）')
    return entries.map(({ importance }, at) => ({
      content: contents[at]!.toWellFormed(),
      source,
      importance: clampNumber(importance / 5 || 0.5, 0, 1, 0.5),
      embedding: embeddings[at],
    }))
  }

  /** Uploads those that may leave the machine, and tells how many. */
  async function mirrorItems(items: readonly (MergedEntry & { kind?: string })[], source: string): Promise<number> {
    // During the first probe active() is already true while link is still null. Nothing is
    // uploaded then, since this method doesn't wait as recall does.
    const to = active() && link
    const allowed = items.filter(
      ({ kind, content }) => isShareableKind(kind) && asStored(content).length >= MIN_ENTRY_CHARS,
    )
    if (!to || !allowed.length) return 0
    let uploaded = 0
    try {
      // Each row is a statement of its own, without a transaction. If the third of five fails, two
      // stay stored, the result is 2 and the link is dropped.
      for (const row of await rowsOf(allowed, source, to)) {
        await to.db.query(buildUpsertQuery(row, nodeId))
        uploaded++
      }
      history.lastSyncAt = Date.now()
    } catch (error) {
      lose(to, '上传失败', error)
    }
    return uploaded
  }

  /** Texts that the user has had forgotten here. What other machines have contributed stays. */
  async function retire(texts: readonly string[]) {
    const from = link
    if (!from || !texts.length) return
    const { sharedMemoryEntryMaxChars } = limits()
    // Must clean and cut the text exactly as rowsOf does, or the hash finds no row. A split
    // surrogate pair does no harm, as UTF-8 encoding turns the lone half into the same replacement
    // character as toWellFormed.
    const hashes = texts.map((text) => contentHash(asStored(text).slice(0, sharedMemoryEntryMaxChars)))
    const text = `UPDATE shared_memory SET status = 'forgotten', updated_at = now()
      WHERE content_hash = ANY($1) AND node_id = $2 AND status = 'active'`
    await from.db.query({ text, values: [hashes, nodeId] }).catch((error) => lose(from, '撤下失败', error))
  }

  async function recall(text: string, options: { limit?: number } = {}) {
    await firstProbe()
    // Held in a constant because link may change during the awaits below; lose needs the very link
    // that failed.
    const from = link
    const query = asStored(text)
    if (!from || !query) return { mode: 'none', results: [] }
    const limit = clampCount(options.limit, 1, MAX_RECALLED, limits().sharedMemoryRecallLimit)
    // Undefined when there is no vector, and buildRecallQuery then ranks by text alone. Results
    // are not filtered by score here; getStatus reports the minimum scores.
    const [embedded] = await embeddingsOf([query], from, '查询向量失败（改走文本排名）')
    try {
      const { rows } = await from.db.query<RecallRow>(buildRecallQuery(query, embedded?.vector, limit, from))
      const results = rows.map(hitOf)
      if (!results.length) return { mode: 'none', results }
      const counting = from.db.query({
        text: 'UPDATE shared_memory SET access_count = access_count + 1, last_used_at = now() WHERE id = ANY($1)',
        values: [results.map(({ id }) => id)],
      })
      await counting.catch(() => {}) // only the order of consolidation depends on it
      return { mode: results.some(({ mode }) => mode === 'semantic') ? 'semantic' : 'keyword', results }
    } catch (error) {
      lose(from, '召回失败', error)
      return { mode: 'none', results: [] }
    }
  }

  /** Null when this machine may not consolidate now. Never fails. */
  async function claimConsolidation(trigger: string, minIntervalMs: number) {
    await firstProbe()
    const on = link
    if (!on) return null
    try {
      // claimOn takes the client over and closes it itself when it grants no claim. With a claim,
      // the connection and the lock are held until the caller runs releaseConsolidation. A failure
      // here is noted but keeps the link.
      return await claimOn(await on.db.acquireClient(), {
        ...{ nodeId, trigger, minIntervalMs, batchSize: limits().sharedMemoryConsolidateBatch },
        rowsOf: (entries) => rowsOf(entries, 'shared_consolidation', on),
      })
    } catch (error) {
      warn('抢提炼锁失败', error)
      history.lastError = messageOf(error)
      return null
    }
  }

  return {
    ...{ probe, active, getStatus, saveSettings, testConnection },
    ...{ mirrorItems, retire, recall, claimConsolidation },
    dispose: reset,
  }
}

/** The server refuses a text with a NUL in it. */
const asStored = (text: string) => oneLine(text.replaceAll('\0', ' '))

/** A host with several addresses fails with an error that has no message. */
const reasonOf = (error: unknown) => trimmed(Object(error).message) || codeOf(error) || messageOf(error)

/** The two likenesses have different ranges, so each mode has a threshold of its own. */
function hitOf({ id, distance, similarity, updatedAt, ...row }: RecallRow) {
  // A null distance means that the row had no embedding of the query's length. A cosine distance
  // of 0.2 gives 0.8; one of 1.3 gives a score of -0.3 and an injectScore of 0.
  const likeness = distance === null ? similarity : 1 - distance
  const score = Number.isFinite(likeness) ? likeness : 0
  const mode = distance === null ? 'keyword' : 'semantic'
  const injectScore = clampNumber(score, 0, 1, 0)
  return { ...row, id: Number(id), createdAt: updatedAt.getTime(), score, injectScore, mode }
}
