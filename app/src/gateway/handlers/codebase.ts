// The snippet index of the call's workspace: its state, its builds and the search in it.

import { join } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { CodebaseStatus, IndexStatus } from '../../foundation/core-client/core-protocol.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import type { CodebaseContext } from '../index/index-context.ts'
import { waitForIndexIdle } from '../index/wait-for-idle.ts'
import { createCredentialTest, realPathOf } from '../sandbox/credential-files.ts'

const NO_VECTORS_HINT =
  '本工作区索引未建向量：中文自然语言查询在子串通道上基本不会命中。改用 grep / host_exec；' +
  '要长期用语义检索，到 设置 →「代码索引语义检索（向量）」打开，或在侧栏「索引」面板点「建向量」补一次。'

export interface IndexParams {
  workspaceRoot?: string
}

export interface IndexStartParams extends IndexParams {
  force?: boolean
  skipIfReady?: boolean
}

export interface RefreshedStatus extends CodebaseStatus {
  /** A save has made the index stale, and the refresh has not begun. */
  refreshPending?: boolean
  savedAgeMs?: number
}

export function requireQuery(query: unknown): string {
  if (!trimmed(query)) throw codedError('INVALID_QUERY', 'query 必填')
  return trimmed(query)
}

/** Without it an empty answer would pass for "no such thing". */
export const noteOnMissingFiles = ({ skipped }: IndexStatus): { note?: string } =>
  skipped?.beyondLimit
    ? { note: '工作区文件太多，索引只收录了一部分：没有列出的不代表不存在，下结论前用 grep 核实' }
    : {}

export function createCodebaseHandlers(deps: RpcHandlerDeps) {
  const { ctx, resolveCodebaseContext, invokeIndexCore, fetchIndexStatus, startIndexForContext } = deps

  /** The core puts definitions first, which it takes from the graph: the next search gains by it. */
  async function ensureSymbolIndex(context: CodebaseContext) {
    const { indexed, indexing } = await fetchIndexStatus(context, 'graph')
    if (!indexed && !indexing) await startIndexForContext('graph', context, { force: false, skipIfReady: false })
  }

  /** The core leaves out the data directory, but a file of keys may be linked from there into a workspace. */
  function withoutCredentials<Hit extends { path: string }>({ kind, rootKey }: CodebaseContext, hits: Hit[]) {
    if (kind === 'remote') return hits
    const isCredential = createCredentialTest(ctx.userDataPath)
    return hits.filter(({ path }) => !isCredential(realPathOf(join(rootKey, path))))
  }

  return {
    async 'codebase.status'({ workspaceRoot }: IndexParams): Promise<RefreshedStatus> {
      const context = resolveCodebaseContext(workspaceRoot)
      const status = await fetchIndexStatus(context, 'codebase')
      const refresh = ctx.codebaseIncremental?.getRefreshState(context.rootKey)
      if (!refresh) return status
      const savedAgeMs = refresh.lastSavedAt && Date.now() - refresh.lastSavedAt
      return { ...status, refreshPending: refresh.pending, ...(savedAgeMs > 0 && { savedAgeMs }) }
    },

    async 'codebase.index.start'(params: IndexStartParams & { vectors?: boolean }) {
      const { workspaceRoot, force = true, skipIfReady = true, vectors } = params
      const context = resolveCodebaseContext(workspaceRoot)
      const { job: _job, ...answer } = await startIndexForContext('codebase', context, { force, skipIfReady, vectors })
      return { ok: true, ...answer }
    },

    /** Answers when the build has ended; the core goes on answering others meanwhile. */
    async 'codebase.index'({
      workspaceRoot,
      force = true,
      vectors,
    }: IndexParams & { force?: boolean; vectors?: boolean }) {
      const context = resolveCodebaseContext(workspaceRoot)
      const { job, started } = await startIndexForContext('codebase', context, { force, skipIfReady: false, vectors })
      await job?.promise.catch(() => {}) // the status names the failure
      const status = await fetchIndexStatus(context, 'codebase').catch(() => null)
      if (!status) return { ok: false, error: '索引状态读取失败', started }
      return { ...status, ok: status.indexed && !status.lastError, alreadyRunning: false }
    },

    /** It never builds the snippets: that may cost embeddings, so the panel and the start of a turn decide it. */
    async 'codebase.search'({
      workspaceRoot,
      query: written,
      limit,
    }: IndexParams & { query?: string; limit?: number }) {
      deps.assertFsReadEnabled()
      const query = requireQuery(written)
      const context = resolveCodebaseContext(workspaceRoot)
      const status = await waitForIndexIdle(() => fetchIndexStatus(context, 'codebase'))
      if (status.indexing)
        throw codedError(
          'INDEXING_IN_PROGRESS',
          '代码库索引正在后台首建，本轮改用 grep / host_exec 直接查（建好后自动可用）',
          {
            retryable: false,
          },
        )
      if (!status.indexed || !status.chunkCount)
        throw codedError('INDEX_REQUIRED', '本工作区还没有可检索的代码索引，改用 grep / host_exec 直接查', {
          retryable: false,
        })
      const answer = await invokeIndexCore(context, 'codebase.search', { query, limit })
      ensureSymbolIndex(context).catch(() => {}) // the search works without it
      const results = withoutCredentials(context, answer.results)
      const hint = !results.length && !status.vectorCount && { hint: NO_VECTORS_HINT }
      return { ...answer, results, ...hint, ...noteOnMissingFiles(status) }
    },
  } satisfies RpcHandlers
}
