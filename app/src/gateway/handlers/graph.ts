// The structure graph of the call's workspace: its state, its builds, and questions about symbols, imports and calls.

import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { CodeSymbol, CoreParams, GraphStatus } from '../../foundation/core-client/core-protocol.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { type EnrichOptions, REPO_MAP_TIMEOUT_MS } from '../index/caller-enrichment.ts'
import type { CodebaseContext } from '../index/index-context.ts'
import { waitForIndexIdle } from '../index/wait-for-idle.ts'
import { type IndexParams, type IndexStartParams, noteOnMissingFiles, requireQuery } from './codebase.ts'

const REPO_MAP_LIMIT = 32
const FORCED_ENRICH_WALL_MS = 60_000
const RESOLVE_CANDIDATES = 50

export interface GraphQueryParams extends IndexParams {
  /** False: the graph answers as it is, built or not, and nothing is started. */
  autoIndex?: boolean
}

export interface SymbolParams {
  path?: string
  name?: string
  symbolId?: number
}

/** What must have been built for each question. */
const NEEDS = {
  'graph.symbol_search': 'symbols',
  'graph.impact': 'symbols',
  'graph.module_deps': 'edges',
  'graph.callers': 'calls',
  'graph.callees': 'calls',
} as const
type GraphQuery = keyof typeof NEEDS
type Need = (typeof NEEDS)[GraphQuery]

export function createGraphHandlers(deps: RpcHandlerDeps) {
  const { resolveCodebaseContext, invokeIndexCore, fetchIndexStatus, startIndexForContext, scheduleGraphLspEnrich } =
    deps

  async function requireBuilt(context: CodebaseContext, status: GraphStatus, need: Need) {
    if (need === 'calls' && status.indexed && !hasCalls(status)) {
      await startIndexForContext('graph', context, { force: false, skipIfReady: false, calls: true })
      throw codedError('GRAPH_INDEXING_IN_PROGRESS', '调用图正在按需构建（第一次查调用关系要建一次），请稍后再试')
    }
    assertGraphIndexReady(status, need)
  }

  /** Who asks right after an edit would be told the lines from before it. */
  async function freshStatus(context: CodebaseContext): Promise<GraphStatus> {
    const read = () => fetchIndexStatus(context, 'graph')
    return (await deps.ctx.graphIncremental?.beginPending(context.rootKey)) ? waitForIndexIdle(read) : read()
  }

  async function query<M extends GraphQuery>(
    method: M,
    { workspaceRoot, autoIndex }: GraphQueryParams,
    params: Omit<CoreParams<M>, 'workspaceRoot'>,
  ) {
    const context = resolveCodebaseContext(workspaceRoot)
    const status = await freshStatus(context)
    if (autoIndex !== false) await requireBuilt(context, status, NEEDS[method])
    return { ...(await invokeIndexCore(context, method, params)), ...caveatOf(status) }
  }

  const aboutSymbol = ({ path, name, symbolId }: SymbolParams) => ({ path, name, symbolId })

  return {
    'graph.status': async ({ workspaceRoot }: IndexParams) =>
      fetchIndexStatus(resolveCodebaseContext(workspaceRoot), 'graph'),

    async 'graph.index.start'({
      workspaceRoot,
      force = true,
      skipIfReady = true,
      calls,
    }: IndexStartParams & { calls?: boolean }) {
      const context = resolveCodebaseContext(workspaceRoot)
      const { job: _job, ...answer } = await startIndexForContext('graph', context, { force, skipIfReady, calls })
      if (answer.indexed && !answer.indexing) scheduleGraphLspEnrich(context)
      return { ok: true, ...answer }
    },

    async 'graph.index'({
      workspaceRoot,
      force = true,
      calls = false,
    }: IndexParams & { force?: boolean; calls?: boolean }) {
      const context = resolveCodebaseContext(workspaceRoot)
      const status = await invokeIndexCore(context, 'graph.index', { force, calls })
      if (status.indexed) scheduleGraphLspEnrich(context)
      return status
    },

    async 'graph.repo_map'({ workspaceRoot, limit = REPO_MAP_LIMIT }: IndexParams & { limit?: number }) {
      const context = resolveCodebaseContext(workspaceRoot)
      if ((await fetchIndexStatus(context, 'graph')).indexed)
        return invokeIndexCore(context, 'graph.repo_map', { limit }, REPO_MAP_TIMEOUT_MS)
      return { ok: true, indexed: false, hubFiles: [], hubSymbols: [], edges: [], circular: [], markdown: '' }
    },

    'graph.symbol_search': async (params: GraphQueryParams & { query?: string; kind?: string; limit?: number }) =>
      query('graph.symbol_search', params, {
        query: requireQuery(params.query),
        kind: params.kind,
        limit: params.limit,
      }),

    'graph.module_deps': (params: GraphQueryParams & { path?: string; depth?: number }) =>
      query('graph.module_deps', params, { path: params.path, depth: params.depth }),

    'graph.callers': (params: GraphQueryParams & SymbolParams) => query('graph.callers', params, aboutSymbol(params)),

    'graph.callees': (params: GraphQueryParams & SymbolParams) => query('graph.callees', params, aboutSymbol(params)),

    async 'graph.impact'(params: GraphQueryParams & { path?: string; depth?: number }) {
      const path = trimmed(params.path)
      if (!path) throw codedError('INVALID_PARAMS', 'path 必填')
      return query('graph.impact', params, { path, depth: params.depth })
    },

    async 'graph.lsp_enrich'({
      workspaceRoot,
      limit,
      timeoutMs,
      force,
    }: IndexParams & EnrichOptions & { force?: boolean }) {
      const context = resolveCodebaseContext(workspaceRoot)
      if (force) return deps.runGraphLspEnrich(context, { limit, timeoutMs, wallMs: FORCED_ENRICH_WALL_MS })
      return scheduleGraphLspEnrich(context, { limit, timeoutMs }).promise
    },

    async 'graph.lsp_resolve'(params: IndexParams & SymbolParams & { persist?: boolean; timeoutMs?: number }) {
      const name = trimmed(params.name)
      if (!name && !params.symbolId) throw codedError('INVALID_PARAMS', 'name 或 symbolId 必填')
      const context = resolveCodebaseContext(params.workspaceRoot)
      await requireBuilt(context, await freshStatus(context), 'calls')
      const search = { query: name || 'symbol', limit: RESOLVE_CANDIDATES }
      const { results } = await invokeIndexCore(context, 'graph.symbol_search', search)
      const symbol = pickSymbol(results, { ...params, name })
      if (!symbol) return { ok: false as const, error: 'symbol_not_found', query: name, sites: [] }
      return deps.resolveGraphSymbolCallersAndIngest(context, symbol, params)
    },
  } satisfies RpcHandlers
}

/** `callsBuilt` holds also for a project without a single call. */
const hasCalls = ({ callsBuilt, callCount }: GraphStatus) => callsBuilt || callCount > 0

function assertGraphIndexReady(status: GraphStatus, need: Need) {
  const { indexing, indexed, symbolCount, edgeCount } = status
  if (indexing) throw codedError('GRAPH_INDEXING_IN_PROGRESS', '结构索引创建中，请稍后再试')
  if (!indexed || !(edgeCount || (symbolCount && need !== 'edges')))
    throw codedError('GRAPH_INDEX_REQUIRED', '结构索引尚未就绪，请稍后再试或使用 grep/读文件')
}

/** An empty answer of a graph that is not there would pass for "no such thing". */
function caveatOf(status: GraphStatus): { note?: string } {
  if (status.indexing) return { note: '结构索引正在构建，结果可能不全；空结果不代表不存在，可稍后再试或改用 grep' }
  if (status.indexed) return noteOnMissingFiles(status)
  return { note: '本工作区还没有结构索引，空结果不代表不存在；请改用 grep' }
}

function pickSymbol(symbols: CodeSymbol[], { symbolId, name, path }: SymbolParams) {
  const named = symbols.filter((symbol) => symbol.name === name)
  return (
    symbols.find(({ id }) => id === Number(symbolId)) ??
    named.find((symbol) => symbol.path === trimmed(path).replaceAll('\\', '/')) ??
    named[0]
  )
}
