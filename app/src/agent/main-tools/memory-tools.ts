// The tools that read earlier conversations and distilled memory during a turn, and archive memories that were wrong.

import { oneLine, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { plainPathOf, projectWorkspacePath } from '../../foundation/workspace/target.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { tokenize } from '../../services/index/vector-index.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { HISTORY_MESSAGES_MAX, NEWEST_QUESTION } from '../context/session-transcript.ts'
import { PROJECT_MEMORY_REL_PATH, parseProjectMemoryEntries, readProjectMemory } from '../knowledge/project-memory.ts'
import { planTimeText } from '../plans/plan-record.ts'
import { type ToolCallContext, workspaceOf } from '../tool-calls/tool-call.ts'
import type { MainToolHandlers } from './main-tool.ts'

/**
 * These ceilings bind the default from the settings as well as the number that the model asks for,
 * because `countOf` clamps both.
 */
const SESSION_RECALL_MAX = 20
const MEMORY_RECALL_MAX = 12
const CONTENT_MAX_CHARS = 400
/**
 * Two project entries that agree in their first 80 characters count as one.
 */
const SAME_ENTRY_CHARS = 80
const FORGET_REASON_MAX_CHARS = 200
const MIN_TOKEN_CHARS = 2
/** Folded text has lost its context, so its excerpts are longer. */
const FOLDED_SNIPPET_FACTOR = 3

const queryRequired = { error: 'query 必填' }
/** Models get a date wrong that they work out from milliseconds. */
const timeOf = (createdAt?: number) => createdAt && { time: planTimeText(new Date(createdAt)) }
/**
 * An empty search is still `ok: true`: the note tells the model what to try next, and nothing has
 * failed.
 */
const nothingFound = (note: string) => ({ ok: true, total: 0, results: [], note })

function countOf(args: ToolArgs, fallback: number, max: number): number {
  // A blank has to be caught first, because `Number('')` is 0 and would be raised to 1 instead of
  // giving the fallback.
  const given = trimmed(args.limit) === '' ? Number.NaN : Number(args.limit)
  // With a fallback of 8 and a maximum of 20, "7.9" gives 7, "0" gives 1, "abc" gives 8 and "99"
  // gives 20.
  return Math.min(max, Math.max(1, Math.floor(Number.isFinite(given) ? given : fallback)))
}

function firstOfEach<T>(items: readonly T[], keyOf: (item: T) => unknown): T[] {
  const seen = new Set<unknown>()
  // The size is read before and after the key is added, and it grows only for a new key. For the
  // keys a, b, a it goes 0 to 1, 1 to 2, then stays at 2, so the third item is dropped. Order is
  // kept.
  return items.filter((item) => seen.size !== seen.add(keyOf(item)).size)
}

/** Chinese has no blanks between its words, so neighbouring characters count as one too. */
function termsOf(query: string): string[] {
  const words = query.toLowerCase().split(/[\s,，、;；/\\]+/)
  // The length limit also removes the empty strings that `split` leaves at the ends of a query. An
  // empty term would be found in every entry.
  return [...new Set([...words, ...tokenize(query)])].filter((term) => term.length >= MIN_TOKEN_CHARS)
}

/** Those that hold a word of the query. One that few of them hold says the most: nearly every entry holds "the". */
function entriesAbout(query: string, entries: string[]): string[] {
  const terms = termsOf(query)
  // A query without a usable term filters nothing: all entries come back, in the order of the
  // file.
  if (!terms.length) return entries
  const scores = new Map<string, number>()
  for (const term of terms) {
    const holding = entries.filter((entry) => entry.toLowerCase().includes(term))
    // Each term shares out one point among its holders. A word found in a single entry gives it 1,
    // a word found in four gives each 0.25, so one rare word outweighs three such common ones. A
    // term that nobody holds skips the loop and divides nothing.
    for (const entry of holding) scores.set(entry, (scores.get(entry) ?? 0) + 1 / holding.length)
  }
  // `filter` makes a new array, so sorting leaves `entries` in file order, which `projectEntries`
  // needs for its positions. Entries with equal scores stay in that order too.
  return entries.filter((entry) => scores.has(entry)).sort((a, b) => scores.get(b)! - scores.get(a)!)
}

/** As the agent names it in its edits; in a copy of the project, the same path would be another file. */
function memoryFileOf(root: string): string {
  const project = projectWorkspacePath(root)
  return project === root ? PROJECT_MEMORY_REL_PATH : `${plainPathOf(project)}/${PROJECT_MEMORY_REL_PATH}`
}

export function createMemoryHandlers({ gateway, userDataPath }: { gateway: GatewayCaller; userDataPath: string }) {
  /** Whole, and only from the conversation itself: the user has seen it here. */
  async function readMessage(id: number, { sessionId }: ToolCallContext) {
    // There is no call for a single message, so one is asked for as the last before `id + 1`: for
    // 42, the last before 43. Without a session the list is empty and the answer is the error
    // below.
    const rows = !sessionId
      ? []
      : id === NEWEST_QUESTION
        ? await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: HISTORY_MESSAGES_MAX })
        : await gateway.invokeRpc('memory.messages_older', { sessionId, beforeId: id + 1, limit: 1 })
    // If 42 is not in this conversation, the call above may bring an earlier message, say 40.
    // Comparing the ids keeps that from passing as the one asked for.
    const row = rows.findLast((message) => (id === NEWEST_QUESTION ? message.role === 'user' : message.id === id))
    if (!row) return { error: '当前对话里没有这条消息' }
    return { ok: true, messageId: row.id, role: row.role, data: unpackMessageMeta(row.content).content }
  }

  async function recallSessions(args: ToolArgs, ctx: ToolCallContext) {
    const query = trimmed(args.query)
    // A positive id wins over a query. With a query present, "0" or a word in this field is
    // ignored and the search goes on.
    const messageId = trimmed(args.messageId)
    // Some models fill in a 0 for what they leave out.
    if (Number(messageId) > 0 || (messageId && !query)) return readMessage(Number(messageId), ctx)
    if (!query) return queryRequired
    const limits = getAgentLimits(userDataPath, ctx.contextTierId)
    const limit = countOf(args, limits.sessionRecallLimit, SESSION_RECALL_MAX)
    // Only the exact word narrows the search; any other scope, or none, covers the workspace.
    const isSessionOnly = args.scope === 'session'
    const place = isSessionOnly ? { sessionId: ctx.sessionId } : { workspacePath: workspaceOf(ctx) }
    if (!isSessionOnly && !place.workspacePath)
      return nothingFound('当前会话没有绑定工作空间，无法跨会话检索；可改用 scope=session 只看本会话')
    // Without either the search would go through the conversations of every workspace.
    const isNowhere = isSessionOnly && !place.sessionId
    const snippetChars = limits.sessionRecallSnippetChars
    // When there is nowhere to search, both names are undefined, and the optional chains below
    // turn that into an empty result. Otherwise the two searches run side by side, and a failure
    // of either fails the whole call.
    const [found, folded] = isNowhere
      ? []
      : await Promise.all([
          gateway.invokeRpc('memory.messages_search', { query, ...place, limit, snippetChars }),
          args.folded === true
            ? gateway.invokeRpc('memory.compaction_folded', {
                query,
                ...place,
                limit: Math.min(limit, limits.sessionRecallFoldedLimit),
                snippetChars: snippetChars * FOLDED_SNIPPET_FACTOR,
              })
            : null,
        ])
    // Messages come first, then folded text, without a common ranking. Each search has its own
    // limit, so the total can exceed `limit`: 10 messages and 4 folded pieces make 14. A
    // `messageId` is given only for this conversation, since `readMessage` reads no other.
    const results = [
      ...(found?.results ?? []).map(({ id, sessionId, title, role, createdAt, snippet }) => ({
        kind: 'message',
        ...(sessionId === ctx.sessionId && { messageId: id }),
        sessionId: sessionId ?? null,
        title: title ?? null,
        role: role ?? '',
        createdAt: createdAt ?? 0,
        ...timeOf(createdAt),
        snippet,
      })),
      ...(folded?.results ?? []).map(({ kind, sessionId, createdAt, chars, snippet }) => ({
        kind: kind === 'turn_delete' ? 'retracted' : 'folded',
        sessionId: sessionId ?? null,
        createdAt: createdAt ?? 0,
        ...timeOf(createdAt),
        chars: chars ?? 0,
        snippet,
      })),
    ]
    if (!results.length) return nothingFound('没找到匹配的既往对话（也可能那段对话在别的工作空间里，或关键词太具体）')
    return {
      ok: true,
      mode: found?.mode ?? 'none',
      total: results.length,
      results,
      note:
        'kind=message 是账本里的原话摘录；kind=folded 是被压缩摘要吞掉的原文片段；' +
        'kind=retracted 是用户当时撤回/删除的那一轮原文（不是压缩产物，别当成有效上下文引用）。' +
        '三者都只是摘录，需要完整上下文就带上 sessionId 问用户是否要继续那次会话',
    }
  }

  /** With their places in the file, the best match first. A project without it has no memory of its own. */
  async function projectEntries(query: string, root: string) {
    try {
      const entries = parseProjectMemoryEntries(await readProjectMemory(gateway.invokeRpc, root))
      // Ranking comes before the removal of near duplicates, so the better match of two is the one
      // that stays.
      const found = firstOfEach(entriesAbout(query, entries), (content) => content.slice(0, SAME_ENTRY_CHARS))
      // The place is looked up in the full list, not in the ranked one, so `recallMemories` can
      // restore the file's order.
      return found.map((content) => ({ content, position: entries.indexOf(content) }))
    } catch {
      // Caught here because `recallMemories` awaits this together with the global recall, and a
      // rejection would lose those results too.
      return []
    }
  }

  async function recallMemories(args: ToolArgs, ctx: ToolCallContext) {
    const query = trimmed(args.query)
    if (!query) return queryRequired
    const limits = getAgentLimits(userDataPath, ctx.contextTierId)
    const limit = countOf(args, limits.memoryToolRecallLimit, MEMORY_RECALL_MAX)
    const root = workspaceOf(ctx)
    const source = memoryFileOf(root)
    // Only the exact words "global" and "project" leave one side out. Without a workspace the
    // project side is skipped as well.
    const [entries, recalled] = await Promise.all([
      args.scope !== 'global' && root ? projectEntries(query, root) : [],
      args.scope !== 'project' ? gateway.invokeRpc('memory.long_recall', { query, scope: 'global', limit }) : null,
    ])
    // A row without a numeric id could not be handed to `memory_forget`, as the note in the answer
    // promises.
    const longRows = (recalled?.results ?? []).filter(({ id }) => typeof id === 'number')
    const ofUser = firstOfEach(longRows, ({ id }) => id)
      .sort((a, b) => (b.score ?? 0) - (a.score ?? 0))
      .map(({ id, kind, importance, score, createdAt, content }) => ({
        id,
        scope: 'global',
        kind: kind || 'normal',
        importance,
        score: score ?? 0,
        ...timeOf(createdAt),
        content: textOf(content).slice(0, CONTENT_MAX_CHARS),
      }))
    // Among hundreds of entries many hold some word of any question; what the user has said must not be hidden by them.
    const placesOfUser = Math.min(ofUser.length, Math.floor(limit / 2))
    // With a limit of 10 and 8 memories of the user, 5 places are held for those and the project
    // gets at most 5; with 2 of them it gets up to 8. The cut must come before the sort: it picks
    // by match, and only then are the picked entries put in file order.
    const ofProject = entries
      .slice(0, limit - placesOfUser)
      .sort((a, b) => a.position - b.position)
      .map(({ content }) => ({ scope: 'project', source, content: content.slice(0, CONTENT_MAX_CHARS) }))
    // Places that the project leaves free go to the user's memories: 1 project entry and 8 of the
    // user give 9 results under a limit of 10.
    const results = [...ofProject, ...ofUser].slice(0, limit)
    if (!results.length) return nothingFound('没找到相关记忆（可能确实没记过，或换个更具体的说法再试）')
    return {
      ok: true,
      total: results.length,
      results,
      note:
        `source=${source} 的条目没有 id：它们就是文件里的一行，改/删请直接编辑文件；` +
        '新的在前；' +
        '其余带 id 的条目可在用户说记错时交给 memory_forget 归档',
    }
  }

  async function forgetMemories(args: ToolArgs, ctx: ToolCallContext) {
    const limits = getAgentLimits(userDataPath, ctx.contextTierId)
    // Takes a list or a single id. The cap comes after the filter, so unusable values do not use
    // up places; a missing id becomes NaN and is filtered out.
    const ids = (Array.isArray(args.memoryIds) ? args.memoryIds : [args.memoryId])
      .map(Number)
      .filter((id) => Number.isFinite(id) && id > 0)
      .slice(0, limits.memoryToolForgetMaxIds)
    if (!ids.length) return { error: 'memoryIds 必填（来自 memory_recall 的结果）' }
    const archived: number[] = []
    // One at a time, each with its own `try`, so an id that fails does not stop those after it.
    for (const memoryId of ids) {
      try {
        await gateway.invokeRpc('memory.long_status_set', { memoryId, status: 'forgotten' })
        archived.push(memoryId)
      } catch {
        // left out of the answer's list
      }
    }
    // The reason goes only into the log; it is not sent along with the change of status.
    const reason = oneLine(args.reason)
    if (reason)
      console.warn(`[zolvar:memory] forget ${archived.join(',')} · ${reason.slice(0, FORGET_REASON_MAX_CHARS)}`)
    // One success is enough for `ok`. If 2 of 3 ids went through, the model sees it by comparing
    // `archived` with `requested`, which counts the ids left after filter and cap.
    return {
      ok: archived.length > 0,
      archived,
      requested: ids.length,
      note: archived.length ? '已归档，不能恢复：不再参与注入与召回' : '没有可归档的条目（id 可能不存在或已归档）',
    }
  }

  // `satisfies` checks the handlers yet keeps their exact type, so callers see three functions
  // that are surely there. `MainToolHandlers` as the type would make each optional.
  return {
    session_recall: recallSessions,
    memory_recall: recallMemories,
    memory_forget: forgetMemories,
  } satisfies MainToolHandlers
}
