// Sessions, messages, handoffs and memories of the session ledger, which the core keeps: parameters are checked and
// bounded here, workspaces brought into their one stored form.

import { codedError } from '../../foundation/base/coded-error.ts'
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { CoreMethod, CoreParams, HandoffRow, TitleSource } from '../../foundation/core-client/core-protocol.ts'
import { normalizeWorkspacePath, projectWorkspacePath } from '../../foundation/workspace/target.ts'
import { readGitRemoteUrl } from '../../services/git/remote-url.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/** Callers at the borders may leave out any field. */
type Params<M extends CoreMethod> = Partial<CoreParams<M>>
/**
 * The folder that project handlers accept beside the core's own parameters. They turn it into a
 * scope with resolveProjectScope and do not send the raw path to the memory calls.
 */
type InProject = { workspacePath?: string | null }

const SEARCH_MS = 120_000
const EMBEDDING_MS = 120_000
/** One batch of vectors in the background, outside any turn. */
const EMBEDDING_BATCH_MS = 300_000
const REINDEX_MS = 600_000
/** Most projects have no memories: a slow answer must not hold up the core's other requests. */
const PROJECT_RECALL_MS = 12_000

/**
 * Typed as unknown so that includes accepts whatever a caller sent as role.
 */
const MESSAGE_ROLES: unknown[] = ['user', 'assistant', 'system']

type SearchPlace = { query?: unknown; workspacePath?: unknown; sessionId?: unknown }

/**
 * Empty text becomes undefined, so the field counts as not given. Compare textOrNull, which keeps
 * an empty string and turns just undefined and null into null.
 */
const textOrLeftOut = (value: unknown) => textOf(value) || undefined
const textOrNull = (value: unknown) => (value === undefined || value === null ? null : String(value))
/**
 * Shared by the searches over messages and over folded compactions. It picks three fields by name,
 * so extra fields in the caller's parameters do not reach the core through the spread.
 */
const searchIn = ({ query, workspacePath, sessionId }: SearchPlace) => ({
  query: textOf(query),
  workspacePath: textOrLeftOut(workspacePath),
  sessionId: textOrLeftOut(sessionId),
})

/**
 * Zero, NaN and missing values take the default before the limits apply. With the limits 1 to 100
 * and the default 40, 0 and 'abc' give 40, -5 gives 1, 500 gives 100 and '7' gives 7. Where the
 * low limit is 0, as for opening, the default is 0 too, so a given zero survives. Fractions are
 * not rounded.
 */
const bounded = (value: unknown, low: number, high: number, byDefault: number) =>
  Math.min(high, Math.max(low, Number(value) || byDefault))

/**
 * Accepts a non-empty string and returns it unchanged, blanks included. It runs while the
 * parameters are being built, so bad content throws before the core is asked to store anything.
 */
function requireContent(value: unknown): string {
  if (typeof value === 'string' && value) return value
  throw codedError('INVALID_CONTENT', 'content 必填')
}

/** Points at the repository, never at the worktree of the session that wrote the handoff. */
function handoffWithProjectWorkspace(answer: HandoffRow | null): HandoffRow | null {
  if (!answer) return null
  const workspacePath = trimmed(answer.workspacePath)
  // Works on a copy of the row. If no project path can be derived, the trimmed stored path is
  // kept; a blank one becomes null, so readers have one form for "no workspace".
  return { ...answer, workspacePath: projectWorkspacePath(workspacePath) || workspacePath || null }
}

export function createMemoryHandlers({ requireCore, ctx }: Pick<RpcHandlerDeps, 'requireCore' | 'ctx'>) {
  // Turns a folder into the scope under which the memories of its project are kept. An empty scope
  // means that no project was found; project_recall and project_add both test for it before they
  // go on.
  async function resolveProjectScope(workspacePath: unknown) {
    const given = trimmed(workspacePath)
    // A blank path is answered at once, without reading git or asking the core.
    if (!given) return { scope: '', projectId: 0, rootPath: '', aliased: false }
    // A worktree is traced back to its repository first, so sessions in different worktrees of one
    // project reach the same memories. A folder for which no project path is found stands for
    // itself.
    const root = projectWorkspacePath(given) || given
    // The remote goes along with the path as a second mark of the project. A folder without one
    // sends null, and the path alone has to do.
    const gitOrigin = readGitRemoteUrl(root) || null
    const found = await requireCore('memory.project_resolve', { path: root, gitOrigin })
    // The core may answer with nothing. Then scope is empty, projectId is 0 and rootPath falls
    // back to the folder that was looked up, so callers can read the fields without checks of
    // their own.
    return {
      scope: textOf(found?.scope),
      projectId: Number(found?.projectId) || 0,
      rootPath: textOf(found?.rootPath) || root,
      aliased: !!found?.aliased,
    }
  }

  return {
    // ---- Sessions ----

    'memory.session_create': async ({ title, workspacePath }: Params<'memory.session_create'>) =>
      requireCore('memory.session_create', {
        title: textOrLeftOut(title),
        workspacePath: normalizeWorkspacePath(workspacePath),
      }),

    'memory.session_get': async ({ sessionId }: Params<'memory.session_get'>) =>
      (await requireCore('memory.session_get', { sessionId: textOf(sessionId) })) ?? null,

    /** The project path groups sessions: each may work in a worktree of its own. */
    'memory.sessions_list': async ({ limit, archived }: Params<'memory.sessions_list'>) => {
      // Without a usable limit 40 sessions are asked for, and at most 100.
      const rows = await requireCore('memory.sessions_list', {
        limit: bounded(limit, 1, 100, 40),
        archived: !!archived,
      })
      // An answer that is not a list goes back untouched, because there are no rows to add a path
      // to.
      if (!Array.isArray(rows)) return rows
      return rows.map((row) => ({ ...row, workspaceProjectPath: projectWorkspacePath(row.workspacePath) }))
    },

    'memory.touch_session': async ({ sessionId, title }: Params<'memory.touch_session'>) => {
      const answer = await requireCore('memory.touch_session', { sessionId: textOf(sessionId), title })
      // The ok comes after the spread, so it wins over a field of that name in the core's answer.
      // A failed call rejects before this line.
      return { ...answer, ok: true }
    },

    'memory.session_set_title': async (params: Params<'memory.session_set_title'>) => {
      // The three fields are trimmed together, so a title of blanks fails the check below like a
      // missing one. Whether source is a known value is not checked here: the cast further down is
      // for the compiler alone.
      const [sessionId, title, source] = [params.sessionId, params.title, params.source].map(trimmed)
      if (!sessionId) throw codedError('INVALID_PARAMS', 'sessionId 必填')
      if (!title) throw codedError('INVALID_CONTENT', 'title 必填')
      if (!source) throw codedError('INVALID_PARAMS', 'source 必填（ai / user）')
      return requireCore('memory.session_set_title', { sessionId, title, source: source as TitleSource })
    },

    /** The stored row and the gateway's own binding change together. */
    'memory.session_workspace_set': async (params: Params<'memory.session_workspace_set'>) => {
      // The path is brought into its stored form once, and that same value goes to the core and to
      // the gateway's binding, so the two cannot differ in spelling.
      const sessionId = textOf(params.sessionId)
      const workspacePath = normalizeWorkspacePath(params.workspacePath)
      // The core goes first. If it rejects, the binding below is not touched and still agrees with
      // the stored row.
      const answer = await requireCore('memory.session_workspace_set', { sessionId, workspacePath })
      // A session without a workspace is bound to an empty string here, while session_delete
      // passes null.
      ctx.setSessionWorkspaceContext(sessionId, workspacePath ?? '')
      return answer
    },

    'memory.session_archive': async ({ sessionId, archived }: Params<'memory.session_archive'>) =>
      requireCore('memory.session_archive', { sessionId: textOf(sessionId), archived: archived !== false }),

    'memory.session_delete': async (params: Params<'memory.session_delete'>) => {
      const sessionId = trimmed(params.sessionId)
      // The row is deleted before anything else is released: if the core refuses, the session
      // keeps its folder binding and its browser.
      const answer = await requireCore('memory.session_delete', { sessionId })
      ctx.setSessionWorkspaceContext(sessionId, null) // else its folder would stay writable
      // Without an id it would be the partition that all sessions share. The user does not wait for a browser's end.
      if (sessionId) void ctx.getBrowser()?.removeSession(sessionId)
      return answer
    },

    'memory.session_goal_get': async ({ sessionId }: Params<'memory.session_goal_get'>) =>
      requireCore('memory.session_goal_get', { sessionId: textOf(sessionId) }),

    'memory.session_goal_put': async ({ sessionId, goalJson }: Params<'memory.session_goal_put'>) =>
      requireCore('memory.session_goal_put', { sessionId: textOf(sessionId), goalJson: textOrNull(goalJson) }),

    // ---- Handoffs ----

    'memory.handoff_save': async ({ sessionId, title, payload }: Params<'memory.handoff_save'>) => {
      // A payload of blanks is refused, but an accepted one is sent on untrimmed, exactly as
      // given.
      if (typeof payload !== 'string' || !payload.trim()) throw codedError('INVALID_CONTENT', 'payload 必填')
      return requireCore('memory.handoff_save', { sessionId: textOf(sessionId), title: textOf(title), payload })
    },

    'memory.handoff_get': async ({ sessionId }: Params<'memory.handoff_get'>) =>
      handoffWithProjectWorkspace(await requireCore('memory.handoff_get', { sessionId: textOf(sessionId) })),

    'memory.handoff_latest': async ({ excludeSessionId }: Params<'memory.handoff_latest'>) =>
      handoffWithProjectWorkspace(
        await requireCore('memory.handoff_latest', { excludeSessionId: textOrNull(excludeSessionId) }),
      ),

    'memory.handoff_take': async (params: Params<'memory.handoff_take'>) => {
      const sessionId = trimmed(params.sessionId)
      // An empty id is refused here, unlike in handoff_get, which hands it to the core.
      if (!sessionId) throw codedError('INVALID_PARAMS', 'sessionId 必填')
      return handoffWithProjectWorkspace(await requireCore('memory.handoff_take', { sessionId }))
    },

    // ---- Messages ----

    'memory.message_append': async ({ sessionId, role, content, reasoning }: Params<'memory.message_append'>) => {
      // The role is checked before the content, so a message with both wrong reports INVALID_ROLE.
      if (!MESSAGE_ROLES.includes(role)) throw codedError('INVALID_ROLE', '非法 role')
      // Reasoning that is blank or not a string is left out, so it does not make the whole message
      // fail as missing content does.
      const answer = await requireCore('memory.message_append', {
        sessionId: textOf(sessionId),
        role,
        content: requireContent(content),
        reasoning: typeof reasoning === 'string' && reasoning.trim() ? reasoning : undefined,
      })
      // Of the core's answer the caller gets the new message's id and nothing else.
      return { ok: true, localMsgId: answer.localMsgId }
    },

    'memory.messages_recent': async ({ sessionId, limit, opening }: Params<'memory.messages_recent'>) =>
      requireCore('memory.messages_recent', {
        sessionId: textOf(sessionId),
        limit: bounded(limit, 1, 500, 50),
        opening: bounded(opening, 0, 100, 0),
      }),

    'memory.messages_older': async ({ sessionId, beforeId, limit, opening }: Params<'memory.messages_older'>) => {
      // Number.isFinite does not convert, so the string '42' is refused as well as a missing
      // value, NaN or Infinity. Without a real id there is no point to page back from.
      if (!Number.isFinite(beforeId)) throw codedError('INVALID_PARAMS', 'beforeId 必填')
      // A page of older messages defaults to 100, twice the default of messages_recent; the upper
      // limit of 500 is the same.
      return requireCore('memory.messages_older', {
        sessionId: textOf(sessionId),
        beforeId,
        limit: bounded(limit, 1, 500, 100),
        opening: bounded(opening, 0, 100, 0),
      })
    },

    'memory.messages_delete_turn': async ({
      sessionId,
      messageId,
      removeCount,
    }: Params<'memory.messages_delete_turn'>) => {
      // Entries that are not finite numbers are dropped without an error, and anything but an
      // array counts as no ids: [12, 'x', 14] becomes [12, 14].
      const ids = Array.isArray(messageId) ? messageId.filter(Number.isFinite) : []
      // Ids win over the count. With [12, 14] and removeCount 2 the core gets the two ids and no
      // count; with an empty list it gets the count. The core is thus not given two different
      // descriptions of what to delete.
      return requireCore('memory.messages_delete_turn', {
        sessionId: textOf(sessionId),
        messageId: ids,
        removeCount: ids.length ? undefined : removeCount,
      })
    },

    'memory.messages_search': async ({ limit, snippetChars, ...search }: Params<'memory.messages_search'>) =>
      requireCore(
        'memory.messages_search',
        {
          ...searchIn(search),
          limit: bounded(limit, 1, 100, 20),
          snippetChars: bounded(snippetChars, 60, 2000, 240),
        },
        SEARCH_MS,
      ),

    'memory.sessions_with_messages': async () => requireCore('memory.sessions_with_messages', {}),

    'memory.messages_after': async ({ afterId, limit }: Params<'memory.messages_after'>) =>
      requireCore('memory.messages_after', { afterId, limit }),

    // ---- Long memories ----

    'memory.long_add': async (params: Params<'memory.long_add'>) => {
      // Fields are picked by name, so extra ones from the caller stay behind. These five go to the
      // core as they came, while content, source and sessionId are checked or converted below.
      const { kind, scope, importance, expiresAt, metadata } = params
      return requireCore(
        'memory.long_add',
        {
          content: requireContent(params.content),
          source: textOf(params.source) || 'user',
          kind,
          scope,
          importance,
          expiresAt,
          metadata,
          sessionId: textOrLeftOut(params.sessionId),
        },
        EMBEDDING_MS,
      )
    },

    'memory.long_add_many': async ({ items, source, scope, sessionId }: Params<'memory.long_add_many'>) => {
      // A missing or empty batch counts as done and does not reach the core.
      if (!Array.isArray(items) || !items.length) return { ok: true, results: [] }
      // Content is not required per item here, unlike in long_add: one bad entry does not throw
      // away the rest of the batch. Source and scope apply to the batch as a whole. The longer
      // time limit leaves room for the vectors of many items.
      return requireCore(
        'memory.long_add_many',
        {
          items: items.map((item) => ({
            content: textOf(item?.content),
            kind: item?.kind,
            importance: item?.importance,
            metadata: item?.metadata,
          })),
          source: textOf(source) || 'user',
          scope: textOrLeftOut(scope),
          sessionId: textOrLeftOut(sessionId),
        },
        EMBEDDING_BATCH_MS,
      )
    },

    'memory.long_recent': async ({ limit, scope }: Params<'memory.long_recent'>) =>
      requireCore('memory.long_recent', { limit: bounded(limit, 1, 100, 20), scope: textOrLeftOut(scope) }),

    'memory.long_recall': async ({ query, limit, scope }: Params<'memory.long_recall'>) =>
      requireCore(
        'memory.long_recall',
        { query: trimmed(query), limit: bounded(limit, 1, 50, 12), scope },
        EMBEDDING_MS,
      ),

    'memory.session_memories': async ({ sessionId, limit }: Params<'memory.long_by_session'>) =>
      requireCore('memory.long_by_session', { sessionId: textOf(sessionId), limit: bounded(limit, 1, 200, 50) }),

    'memory.session_memories_forget': async ({ sessionId }: Params<'memory.long_forget_session'>) =>
      requireCore('memory.long_forget_session', { sessionId: textOf(sessionId) }),

    'memory.long_keyword_search': async ({ query, limit }: Params<'memory.long_keyword_search'>) =>
      requireCore('memory.long_keyword_search', { query: textOf(query), limit }),

    'memory.long_reindex': async ({ limit }: Params<'memory.long_reindex'>) =>
      requireCore('memory.long_reindex', { limit }, REINDEX_MS),

    'memory.long_vector_status': async () => requireCore('memory.long_vector_status', {}),

    'memory.long_forgotten': async ({ scope }: Params<'memory.long_forgotten'>) =>
      requireCore('memory.long_forgotten', { scope: textOrLeftOut(scope) }),

    'memory.long_status_set': async ({ memoryId, status }: Params<'memory.long_status_set'>) =>
      requireCore('memory.long_status_set', { memoryId, status }),

    'memory.long_decay': async ({ staleDays, archiveDays }: Params<'memory.long_decay'>) =>
      requireCore('memory.long_decay', { staleDays, archiveDays }),

    'memory.long_memories_after': async ({ afterId, limit }: Params<'memory.long_memories_after'>) =>
      requireCore('memory.long_memories_after', { afterId, limit }),

    'memory.consolidation_job_create': async ({ scope, reason }: Params<'memory.consolidation_job_create'>) =>
      requireCore('memory.consolidation_job_create', { scope, reason }),

    'memory.consolidation_job_finish': async ({ jobId, status, error }: Params<'memory.consolidation_job_finish'>) =>
      requireCore('memory.consolidation_job_finish', { jobId, status, error }),

    // ---- Projects ----

    'memory.project_scope': async ({ workspacePath }: InProject) => resolveProjectScope(workspacePath),

    'memory.project_recall': async ({ workspacePath, query, limit }: InProject & Params<'memory.long_recall'>) => {
      // The scope comes from the folder; a scope sent by the caller is not read.
      const { scope } = await resolveProjectScope(workspacePath)
      // Without a scope the recall would not be tied to a project, so the answer is an empty
      // success. A turn outside any project can go on without handling an error.
      if (!scope) return { ok: true, mode: 'recent', results: [] }
      // Uses the short project limit instead of the one for long_recall, though both call the same
      // method of the core.
      return requireCore('memory.long_recall', { query: textOf(query), limit, scope }, PROJECT_RECALL_MS)
    },

    'memory.project_add': async (params: InProject & Params<'memory.long_add'>) => {
      const { scope } = await resolveProjectScope(params.workspacePath)
      // Adding is stricter than recalling: an empty result would hide that nothing was stored. The
      // same error is raised when a path was given but the core knows no scope for it.
      if (!scope) throw codedError('INVALID_WORKSPACE', 'workspacePath 必填')
      const { kind, importance, metadata } = params
      // Stores through the same core method as long_add, but under the resolved scope and with
      // 'project' as the default source, where long_add uses 'user'. Content is checked after the
      // scope, so a call that lacks both reports INVALID_WORKSPACE.
      const added = await requireCore(
        'memory.long_add',
        {
          content: requireContent(params.content),
          source: textOf(params.source) || 'project',
          kind,
          importance,
          metadata,
          sessionId: textOrLeftOut(params.sessionId),
          scope,
        },
        EMBEDDING_MS,
      )
      // If the core says nothing about a vector, the memory is reported as stored but not indexed.
      // The scope goes back too, so the caller learns where the memory was filed.
      return { ok: true, localMemoryId: added.localMemoryId, scope, vector: added.vector ?? { indexed: false } }
    },

    'memory.project_list': async ({ limit }: Params<'memory.project_list'>) =>
      requireCore('memory.project_list', { limit }),

    'memory.project_alias_add': async ({ projectId, path }: Params<'memory.project_alias_add'>) =>
      requireCore('memory.project_alias_add', { projectId, path }),

    // ---- Compaction archives and request snapshots ----

    'memory.compaction_archive': async (params: Params<'memory.compaction_archive'>) =>
      requireCore('memory.compaction_archive', params),

    'memory.compaction_recent': async ({ sessionId, limit }: Params<'memory.compaction_recent'>) =>
      requireCore('memory.compaction_recent', { sessionId: textOf(sessionId), limit }),

    'memory.compaction_folded': async ({ limit, snippetChars, ...search }: Params<'memory.compaction_folded'>) =>
      requireCore(
        'memory.compaction_folded',
        {
          ...searchIn(search),
          limit: bounded(limit, 1, 50, 10),
          snippetChars: bounded(snippetChars, 60, 4000, 600),
        },
        SEARCH_MS,
      ),

    'memory.request_snapshot_recent': async ({ sessionId, limit }: Params<'memory.request_snapshot_recent'>) =>
      requireCore('memory.request_snapshot_recent', { sessionId: textOf(sessionId), limit }),

    'memory.request_snapshot_get': async ({ id }: Params<'memory.request_snapshot_get'>) =>
      requireCore('memory.request_snapshot_get', { id: Number(id) }),
  } satisfies RpcHandlers
}
