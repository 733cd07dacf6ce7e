// The methods of the code index and the structure graph. Here they are only checked and handed to threads.

import { relative, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { CoreParams, CoreResult, IndexMethod } from '../../foundation/core-client/core-protocol.ts'
import { QUERY_VECTOR_MS } from '../embedding-plan.ts'
import { invalidParams, requireList } from '../params.ts'
import { createThread } from '../threads/thread.ts'
import type { IndexKind } from './database.ts'
import { createIndexes, type IndexDeps } from './indexes.ts'
import { BUILD_POLL_MS } from './lock.ts'
import { codebaseStatus, graphStatus } from './status.ts'

/**
 * A method added to IndexMethod fails to compile here until the table in createIndexMethods has a
 * handler with matching params and result.
 */
type IndexHandlers = { [M in IndexMethod]: (params: CoreParams<M>) => CoreResult<M> | Promise<CoreResult<M>> }

/**
 * Only `start` reads skipIfReady, vectors and changedPaths; buildToTheEnd takes just the root and
 * force, so `build` falls back to its defaults for the rest.
 */
interface BuildParams {
  workspaceRoot: string
  force?: boolean
  skipIfReady?: boolean
  vectors?: boolean
  changedPaths?: string[]
}

/**
 * The running builds and stored failures live in the closure of this one createIndexes call. A
 * second set of methods would not see or join the builds of the first.
 */
export function createIndexMethods(deps: IndexDeps) {
  const { plan, stateOf, build, ask, builder } = createIndexes(deps)
  const queries = createThread('queries')
  const statusOfCodebase = (root: string) => codebaseStatus(stateOf(root, 'codebase'), plan())
  const statusOfGraph = (root: string) => graphStatus(stateOf(root, 'graph'))

  function start(kind: IndexKind, { workspaceRoot, force, skipIfReady, vectors, changedPaths }: BuildParams) {
    const { indexing, builtAt } = stateOf(workspaceRoot, kind)
    // A running build blocks even a forced start. Otherwise force outranks skipIfReady, which
    // holds back only where builtAt is set: with skipIfReady and no builtAt a build starts, with
    // builtAt it does not.
    const started = !indexing && (!!force || !skipIfReady || !builtAt)
    // Not awaited, since `build` puts its failure into the status instead of rejecting. It enters
    // the build in its map before it returns, so a status read right after this already says
    // indexing.
    if (started) void build(workspaceRoot, kind, { force: !!force, vectors: !!vectors, changedPaths })
    // Both are false when skipIfReady found an index that is already built.
    return { started, alreadyRunning: indexing }
  }

  // A failed build resolves here too, so the handlers read the status afterwards to tell how it
  // went.
  async function buildToTheEnd(kind: IndexKind, { workspaceRoot, force }: BuildParams) {
    await build(workspaceRoot, kind, { force: !!force })
    while (stateOf(workspaceRoot, kind).indexing) await pause(BUILD_POLL_MS) // an unusable index is being replaced
  }

  /** Null where the search goes by words alone. */
  async function queryVector(root: string, query: string): Promise<number[] | null> {
    // Vectors made under other settings can't be compared with that of the query, so the stored
    // signature must equal the planned one. Both checks come before the embedding, which is then
    // not asked for in vain.
    const wanted = plan()?.signature
    if (!wanted) return null
    const { count, signature } = stateOf(root, 'codebase').vectors
    if (!count || signature !== wanted) return null
    try {
      // The vector only improves the search. When it fails, the error is logged and the words
      // still answer.
      return (await withTimeout(deps.embed([query]), QUERY_VECTOR_MS))[0] ?? null
    } catch (error) {
      deps.log(`检索向量未生成，只按词检索：${messageOf(error)}`)
      return null
    }
  }

  // The start handlers spread `start` before the status, and that order lets the answer show the
  // new build. `ask` may run its question a second time with NO_INDEX, so each callback must use
  // the file it is handed.
  const handlers: IndexHandlers = {
    'codebase.status': ({ workspaceRoot }) => statusOfCodebase(workspaceRoot),
    'codebase.index.start': (params) => ({ ...start('codebase', params), ...statusOfCodebase(params.workspaceRoot) }),
    'codebase.index': (params) => buildToTheEnd('codebase', params).then(() => statusOfCodebase(params.workspaceRoot)),
    // The vector is made before `ask`, so a repeated question uses it again. A missing limit
    // becomes 8, and 100 becomes 48.
    async 'codebase.search'({ workspaceRoot: root, query: written, limit }) {
      const query = required(written, 'query')
      const vector = await queryVector(root, query)
      return ask(root, (file) => queries.call('search', file, { root, query, vector, limit: bounded(limit, 8, 48) }))
    },

    'graph.status': ({ workspaceRoot }) => statusOfGraph(workspaceRoot),
    'graph.index.start': (params) => ({ ...start('graph', params), ...statusOfGraph(params.workspaceRoot) }),
    'graph.index': (params) => buildToTheEnd('graph', params).then(() => statusOfGraph(params.workspaceRoot)),
    'graph.symbol_search': ({ workspaceRoot, query, kind, limit }) =>
      ask(workspaceRoot, (file) =>
        queries.call('symbols', file, required(query, 'query'), trimmed(kind), bounded(limit, 20, 400)),
      ),
    'graph.callers': (params) =>
      ask(params.workspaceRoot, (file) => queries.call('callers', file, symbolQuery(params))),
    'graph.callees': (params) =>
      ask(params.workspaceRoot, (file) => queries.call('callees', file, symbolQuery(params))),
    'graph.module_deps': ({ workspaceRoot, path, depth }) =>
      ask(workspaceRoot, (file) =>
        queries.call('moduleDeps', file, inRoot(workspaceRoot, path), bounded(depth, 1, 10)),
      ),
    'graph.impact': ({ workspaceRoot, path, depth }) =>
      ask(workspaceRoot, (file) =>
        queries.call('impact', file, inRoot(workspaceRoot, required(path, 'path')), bounded(depth, 1, 10)),
      ),
    'graph.repo_map': ({ workspaceRoot, limit }) =>
      ask(workspaceRoot, (file) => queries.call('repoMap', file, bounded(limit, 20, 200))),
    async 'graph.ingest_lsp_callers'(params) {
      requireList(params.sites, 'sites')
      // An index that can't be opened counts as not built too, because storedState then answers
      // from NEVER_BUILT.
      if (!stateOf(params.workspaceRoot, 'graph').builtAt) return { ingested: 0 }
      return ask(params.workspaceRoot, (file) => builder.call('ingestCallers', file, params))
    },
  }

  return function call(method: string, params: { workspaceRoot?: unknown }): unknown {
    // Own keys only, or an inherited name such as `toString` would pass for a method.
    if (!Object.hasOwn(handlers, method)) throw codedError('UNKNOWN_METHOD', `unknown method: ${method}`)
    // Checked once for all handlers, which use the root without a check of their own. Other fields
    // arrive unchecked, hence `required`, `bounded` and `trimmed` in the handlers.
    required(params.workspaceRoot, 'workspaceRoot')
    return handlers[method as IndexMethod](params as never)
  }
}

function required(value: unknown, name: string): string {
  const text = trimmed(value)
  if (!text) throw invalidParams(`缺少参数 ${name}`)
  return text
}

/**
 * What is no number gives NaN, fails the comparison and takes the fallback, as 0 and negatives do.
 * With a most of 10, "3.7" gives 3 and 50 gives 10.
 */
const bounded = (value: unknown, fallback: number, most: number) =>
  Number(value) >= 1 ? Math.min(Math.floor(Number(value)), most) : fallback

/** A model may give a path whole, or with a leading "./". */
function inRoot(root: string, path: string | undefined): string {
  // Under a root /w, both "./src/a.ts" and "/w/src/a.ts" become "src/a.ts", the form the graph is
  // asked with. Backslashes are turned before resolving and again after, since `relative` writes
  // them on Windows. An empty path stays empty.
  return trimmed(path) && relative(root, resolve(root, trimmed(path).replaceAll('\\', '/'))).replaceAll('\\', '/')
}

/**
 * An id that is zero or no number turns into 0, and then the name is required. With an id the name
 * may be empty.
 */
function symbolQuery({ workspaceRoot, path, name, symbolId }: CoreParams<'graph.callers'>) {
  const id = Number(symbolId) || 0
  return { id, name: id ? trimmed(name) : required(name, 'name'), path: inRoot(workspaceRoot, path) }
}
