// The ledger's methods as the host calls them: parameters bounded, failures named, memories given their vectors.

import { codedError } from '../../foundation/base/coded-error.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type {
  CoreMethod,
  CoreParams,
  CoreResult,
  MemoryAdded,
  MemoryInput,
  MemoryKind,
} from '../../foundation/core-client/core-protocol.ts'
import { QUERY_VECTOR_MS } from '../embedding-plan.ts'
import type { RUN_RECORD_METHODS } from '../methods.ts'
import { invalidParams, requireList } from '../params.ts'
import { DEFAULT_SCOPE, hasVector, type VectorOf } from './memories.ts'
import type { Store } from './open.ts'

/**
 * A memory method added to the protocol belongs to this union at once, and the table of methods
 * below does not type-check until it has a handler.
 */
type StoreMethod = Extract<CoreMethod, `memory.${string}`> | (typeof RUN_RECORD_METHODS)[number]

/**
 * Handlers may answer directly or with a promise; the wrapper at the end makes every one
 * asynchronous.
 */
export type StoreMethods = {
  [M in StoreMethod]: (params: CoreParams<M>) => CoreResult<M> | Promise<CoreResult<M>>
}

export interface StoreMethodsDeps {
  /**
   * A function and not a store, because the open store can be replaced while a call waits.
   * Handlers ask for it at the moment they need it.
   */
  getStore: () => Store
  /** One vector per text; throws EMBEDDING_DISABLED without a channel. */
  embed: (texts: string[]) => Promise<number[][]>
  /** What tells the vectors of one model from another's. */
  embeddingModel: () => string
  log: (line: string) => void
}

const DEFAULT_LIMIT = 20

/**
 * SQLite's extended codes carry the primary code in their low byte: 787 is 3 * 256 + 19, so a
 * foreign key failure is also a constraint failure.
 */
const SQLITE_CONSTRAINT = 19
const SQLITE_MISMATCH = 20
const SQLITE_CONSTRAINT_FOREIGNKEY = 787

/** Whole and positive, or the default. */
function countOf(value: unknown, byDefault = DEFAULT_LIMIT): number {
  // '7.9' gives 7, while 0, -3, null, 'x' and Infinity give the default. There is no upper bound,
  // except that the number must be a safe integer. A limit of 0 therefore means 20, unless the
  // caller passes 0 as the default.
  const count = Math.floor(Number(value))
  return count > 0 && Number.isSafeInteger(count) ? count : byDefault
}

/** The tables refuse what does not belong into them; here their refusals get the names that callers know. */
function named(error: unknown, method: string): unknown {
  const { errcode = 0, code, message } = error as { errcode?: number; code?: string; message?: string }
  // Must come before the general test, which would match this code too and report invalid
  // parameters instead of a missing session.
  if (errcode === SQLITE_CONSTRAINT_FOREIGNKEY) return codedError('SESSION_NOT_FOUND', '会话不存在')
  const isRefusal = [SQLITE_CONSTRAINT, SQLITE_MISMATCH].includes(errcode & 0xff) || code === 'ERR_INVALID_ARG_TYPE'
  // Any other error passes unchanged, so those that already have a code, such as MEMORY_NOT_FOUND,
  // reach the caller as they were thrown.
  return isRefusal ? invalidParams(`${method} 参数无效：${message}`) : error
}

export function createStoreMethods({ getStore, embed, embeddingModel, log }: StoreMethodsDeps): StoreMethods {
  // The answer says that nothing was thrown, not that a row has changed.
  function done(write: () => void): { ok: true } {
    write()
    return { ok: true }
  }

  function logEmbeddingFailure(error: unknown): void {
    // Having no embedding channel is an ordinary state and is not logged; other failures are.
    const { code, message } = error as { code?: string; message?: string }
    if (code !== 'EMBEDDING_DISABLED') log(`记忆向量未生成：${message}`)
  }

  // Null means that the search goes by words alone. No failure of the vector service, nor its
  // slowness, makes a recall fail.
  async function queryVector(query: string, scope: string): Promise<VectorOf | null> {
    const model = embeddingModel()
    // Vectors of different models cannot be compared, so without a stored one of this model in the
    // scope the request would cost time and find nothing.
    if (!getStore().memories.hasVectors(model, scope)) return null
    try {
      // A timeout rejects like any other failure and ends in the catch below.
      const [vector] = await withTimeout(embed([query]), QUERY_VECTOR_MS)
      return vector ? { model, vector } : null
    } catch (error) {
      logEmbeddingFailure(error)
      return null
    }
  }

  /** Stores the texts first, so that a slow or failing vector service costs no memory. */
  async function addMemories(
    items: readonly (MemoryInput & { expiresAt?: number })[],
    { source, scope, sessionId }: { source?: string; scope?: string; sessionId?: string },
  ): Promise<MemoryAdded[]> {
    // Each item is stored by a transaction of its own: if one is refused, those before it stay
    // stored.
    const added = items.map(({ content, kind, importance, metadata, expiresAt }) => {
      // The null holds the item's place, so that the results still line up with the items.
      if (!content) return null
      // ' Private ' becomes 'private', which matters because hasVector compares the exact word; an
      // empty kind becomes 'normal'. An importance of 9 becomes 5, 2.7 becomes 2, and 0 or a
      // missing one becomes 3.
      const memory = {
        content,
        kind: (String(kind ?? '')
          .trim()
          .toLowerCase() || 'normal') as MemoryKind,
        importance: Math.min(5, countOf(importance, 3)),
        scope: scope || DEFAULT_SCOPE,
        source: source || 'user',
        sessionId: sessionId || null,
        expiresAt,
        metadata,
      }
      return { ...getStore().memories.add(memory), content, wantsVector: hasVector(memory.kind) }
    })
    // A duplicate whose stored memory still has no vector is included, so adding a text again also
    // retries its vector. Private and secret kinds are left out here, before any text goes to the
    // service.
    const fresh = added.filter((item) => item?.wantsVector && !item.indexed) as { id: number; content: string }[]
    // Kept by id and not by position: two equal texts in one call share an id, and both are then
    // reported as indexed.
    const indexed = new Set<number>()
    if (fresh.length) {
      try {
        for (const id of await giveVectors(fresh)) indexed.add(id)
      } catch (error) {
        // The memories are stored by now, so the call still succeeds and reports them as not
        // indexed. 'memory.long_reindex' can give them vectors later.
        logEmbeddingFailure(error)
      }
    }
    // One result per item, in the same order. An empty text gets id 0 and skipped, and the
    // duplicate key is present only when it is true.
    return added.map((item) =>
      item
        ? {
            localMemoryId: item.id,
            vector: { indexed: item.indexed || indexed.has(item.id) },
            ...(item.duplicate && { duplicate: true }),
          }
        : { localMemoryId: 0, vector: { indexed: false }, skipped: true },
    )
  }

  // Returns the ids that got a vector. A failure of the service is thrown to the caller:
  // addMemories logs it, while 'memory.long_reindex' lets it through.
  async function giveVectors(rows: readonly { id: number; content: string }[]): Promise<number[]> {
    const model = embeddingModel()
    // Held across the wait for the service, to be compared with the store that is open afterwards.
    const store = getStore()
    const vectors = await embed(rows.map(({ content }) => content))
    if (getStore() !== store) return [] // the data folder has changed meanwhile, and there the ids are other memories'
    // Vectors are matched to rows by position, so the service must answer in the order of the
    // texts. All of them are written in one transaction.
    store.memories.setVectors(
      model,
      rows.map(({ id }, i) => ({ id, vector: vectors[i]! })),
    )
    return rows.map(({ id }) => id)
  }

  const methods: StoreMethods = {
    'memory.session_create': (params) => getStore().sessions.create(params),
    'memory.session_get': ({ sessionId }) => getStore().sessions.get(sessionId),
    'memory.sessions_list': ({ limit, archived }) => getStore().sessions.list(!!archived, countOf(limit)),
    'memory.touch_session': (params) => ({ ok: getStore().sessions.touch(params) }),
    'memory.session_set_title': (params) => done(() => getStore().sessions.setTitle(params)),
    'memory.session_workspace_set': (params) => done(() => getStore().sessions.setWorkspace(params)),
    'memory.session_archive': (params) => done(() => getStore().sessions.setArchived(params)),
    'memory.session_delete': ({ sessionId }) => done(() => getStore().sessions.remove(sessionId)),
    'memory.session_goal_get': ({ sessionId }) => ({ goalJson: getStore().sessions.goal(sessionId) }),
    'memory.session_goal_put': (params) => done(() => getStore().sessions.putGoal(params)),

    'memory.message_append': (params) => ({ localMsgId: getStore().messages.append(params) }),
    'memory.messages_recent': ({ sessionId, limit, opening }) =>
      getStore().messages.recent(sessionId, countOf(limit), opening),
    'memory.messages_older': ({ sessionId, beforeId, limit, opening }) =>
      getStore().messages.older(sessionId, beforeId, countOf(limit), opening),
    'memory.messages_delete_turn': ({ sessionId, messageId = [], removeCount }) => ({
      deleted: getStore().messages.removeTurn(sessionId, requireList(messageId, 'messageId'), countOf(removeCount, 0)),
    }),
    // The rest of the parameters goes to the search as it came; only the two counts are bounded
    // here.
    async 'memory.messages_search'({ limit, snippetChars, ...search }) {
      const results = await getStore().messages.search({
        ...search,
        limit: countOf(limit),
        snippetChars: countOf(snippetChars, 240),
      })
      return { mode: results.length ? 'literal' : 'none', results }
    },
    'memory.sessions_with_messages': () => getStore().sessions.listWithMessages(),
    'memory.messages_after': ({ afterId = 0, limit }) => getStore().messages.after(afterId, countOf(limit)),
    'memory.handoff_save': (params) => done(() => getStore().sessions.saveHandoff(params)),
    'memory.handoff_get': ({ sessionId }) => getStore().sessions.handoff(sessionId),
    'memory.handoff_latest': ({ excludeSessionId }) => getStore().sessions.latestHandoff(excludeSessionId),
    'memory.handoff_take': ({ sessionId }) => getStore().sessions.takeHandoff(sessionId),

    async 'memory.long_add'(params) {
      // A single memory without text is an error, whereas 'memory.long_add_many' marks such an
      // item as skipped and stores the others.
      if (!params.content) throw invalidParams('缺少参数 content')
      // The same object serves as the item and as the source of scope, source and sessionId. One
      // item gives exactly one result.
      const [added] = await addMemories([params], params)
      return added!
    },
    'memory.long_add_many': async ({ items, ...common }) => ({
      results: await addMemories(requireList(items, 'items'), common),
    }),
    'memory.long_recent': ({ limit, scope }) => getStore().memories.recent(scope || DEFAULT_SCOPE, countOf(limit)),
    async 'memory.long_recall'({ query, limit, scope: wanted }) {
      const scope = wanted || DEFAULT_SCOPE
      const count = countOf(limit)
      // A blank query has no terms to look for, so the newest memories are returned. Unlike a
      // search, this does not mark them as used, so it does not keep them from ageing.
      if (!query?.trim()) return { mode: 'recent', results: getStore().memories.recent(scope, count) }
      const vector = await queryVector(query, scope)
      const results = await getStore().memories.find(query, scope, count, vector)
      // The mode tells whether the query had a vector, not how each memory was found: under
      // 'semantic' some results may have been found by their words alone.
      return { mode: results.length ? (vector ? 'semantic' : 'keyword') : 'none', results }
    },
    'memory.long_by_session': ({ sessionId, limit }) => ({
      results: getStore().memories.bySession(sessionId, countOf(limit)),
    }),
    'memory.long_forget_session': ({ sessionId }) => ({ archived: getStore().memories.forgetSession(sessionId) }),
    'memory.long_forgotten': ({ scope }) => getStore().memories.forgotten(scope || DEFAULT_SCOPE),
    'memory.long_status_set': (params) => done(() => getStore().memories.setStatus(params)),
    'memory.long_decay': (params) => getStore().memories.decay(params),
    async 'memory.long_reindex'({ limit }) {
      // The newest come first, and those given a vector drop out of the next call. With 120
      // waiting and a limit of 50, successive calls index 50, 50, 20 and then 0.
      const rows = getStore().memories.withoutVector(embeddingModel(), countOf(limit))
      return { indexed: rows.length ? (await giveVectors(rows)).length : 0 }
    },
    'memory.long_keyword_search': async ({ query, limit }) => ({
      results: await getStore().memories.find(query, DEFAULT_SCOPE, countOf(limit), null),
    }),
    'memory.long_vector_status': () => getStore().memories.vectorCounts(),
    'memory.long_memories_after': ({ afterId = 0, limit }) => getStore().memories.after(afterId, countOf(limit)),

    'memory.project_resolve': (params) => getStore().projects.resolve(params),
    'memory.project_list': ({ limit }) => getStore().projects.list(countOf(limit)),
    'memory.project_alias_add': (params) => done(() => getStore().projects.addAlias(params)),
    'memory.consolidation_job_create': (params) => ({ jobId: getStore().projects.startJob(params) }),
    'memory.consolidation_job_finish': (params) => ({ ok: getStore().projects.finishJob(params) }),

    'memory.compaction_archive': (params) => ({ id: getStore().archives.addCompaction(params) }),
    'memory.compaction_recent': ({ sessionId, limit }) =>
      getStore().archives.recentCompactions(sessionId, countOf(limit)),
    'memory.compaction_folded': async ({ limit, snippetChars, ...search }) => ({
      results: await getStore().archives.search({
        ...search,
        limit: countOf(limit),
        snippetChars: countOf(snippetChars, 600),
      }),
    }),
    'memory.request_snapshot_append': (params) => getStore().snapshots.append(params),
    'memory.request_snapshot_recent': ({ sessionId, limit }) => getStore().snapshots.recent(sessionId, countOf(limit)),
    'memory.request_snapshot_get': ({ id }) => getStore().snapshots.get(id),
    'memory.request_snapshot_index_audit': ({ since }) => getStore().snapshots.indexAudit(countOf(since, 0)),

    'agent.run_upsert': (params) => done(() => getStore().runs.saveRun(params)),
    'agent.trace_save'(params) {
      // Checked before anything is written; saveTrace then takes the parameters whole.
      requireList(params.trace, 'trace')
      return getStore().runs.saveTrace(params)
    },
    'agent.trace_get': (params) => getStore().runs.trace(params),
    'agent.traces_get': ({ runIds }) => ({ rows: getStore().runs.traces(requireList(runIds, 'runIds')) }),
    'agent.state_get': ({ sessionId }) => getStore().runs.state(sessionId),
    'agent.plans_in_review': ({ sessionId }) => ({ plans: getStore().runs.plansInReview(sessionId) }),
    'agent.plan_save': (params) => ({ id: getStore().runs.savePlan(params) }),
    'agent.steps_save': (params) => ({ ok: getStore().runs.saveSteps(params) }),
  }

  // Wraps each handler under its own name, so that the error names are given in one place.
  const guarded = Object.entries(methods).map(([method, handler]) => [
    method,
    async (params: never) => {
      try {
        // The await must stay inside the try: a promise returned without it would reject outside,
        // and its error would miss the renaming. Errors thrown directly by a handler also become
        // rejections this way.
        return await handler(params)
      } catch (error) {
        throw named(error, method)
      }
    },
  ])
  return Object.fromEntries(guarded)
}
