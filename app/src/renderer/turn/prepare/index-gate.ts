// Whether an index may feed this turn's prompt. It starts a workspace's first build and never waits for one.

import { INDEX_STATUS_TIMEOUT_MS, isIndexPrepReady } from '../../../agent/context/index-readiness.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { IndexStatus } from '../../../foundation/core-client/core-protocol.ts'
import { isRemoteWorkspacePath, stripWorktreeSuffix } from '../../../foundation/workspace/target.ts'
import type { IndexKind } from '../../../gateway/index/index-context.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { refreshIndexStatus } from '../../panes/index/index-pane.ts'

const ERROR_MAX_CHARS = 120
const PREP_FRESH_WAIT_MS = 2000
const PREP_FRESH_POLL_MS = 250
const REMOTE_STATUS_TIMEOUT_MS = 45_000
const PREP_BUILD_KICK_TIMEOUT_MS = 30_000
const PREP_BUILD_KICK_RETRY_TIMEOUT_MS = 120_000

/** Later builds of these come from saves and from the index pane. */
const kickedIndexRoots = new Set<string>()

export interface PrepIndexGateResult {
  ok: boolean
  /** Why not, for the checklist. */
  error: string
}

interface RootScope {
  workspaceRoot: string
  runWorkspaceRoot: string
  sessionId: string
}

export async function ensurePrepIndexReady(
  kind: IndexKind,
  sessionId: string,
  root: string,
): Promise<PrepIndexGateResult> {
  const scope = { workspaceRoot: root, runWorkspaceRoot: root, sessionId }
  const status = await readPrepIndexStatus(kind, scope).catch(messageOf)
  // A status that can't be read is no proof that there is no index: nothing is started.
  if (typeof status === 'string') return { ok: false, error: `索引状态暂不可用：${status}` }
  if (isIndexPrepReady(status)) return { ok: true, error: '' }

  const key = `${kind}:${root}`
  if (kickedIndexRoots.has(key)) return { ok: false, error: formatPrepIndexProgress(status, root, false) }
  kickedIndexRoots.add(key) // before the wait, for turns that prepare at the same time
  return {
    ok: false,
    error: formatPrepIndexProgress({ ...status, ...(await kickIndexBuild(kind, scope)) }, root, true),
  }
}

async function readPrepIndexStatus(kind: IndexKind, scope: RootScope) {
  const options = {
    timeoutMs: isRemoteWorkspacePath(scope.workspaceRoot) ? REMOTE_STATUS_TIMEOUT_MS : INDEX_STATUS_TIMEOUT_MS,
  }
  if (kind === 'graph') return gatewayCall('graph.status', scope, options)
  let status = await gatewayCall('codebase.status', scope, options)
  // A save has just made the snippets stale; their refresh is worth a short wait.
  const deadline = status.refreshPending ? Date.now() + PREP_FRESH_WAIT_MS : 0
  while ((status.refreshPending || status.indexing) && Date.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, PREP_FRESH_POLL_MS))
    const next = await gatewayCall('codebase.status', scope, options).catch(() => null)
    if (!next) break
    status = next
  }
  return status
}

/** Also an index that is built but empty is refreshed. */
async function kickIndexBuild(kind: IndexKind, scope: RootScope): Promise<Partial<IndexStatus>> {
  const method = kind === 'graph' ? 'graph.index.start' : 'codebase.index.start'
  const start = (timeoutMs: number) =>
    gatewayCall(method, { ...scope, force: false, skipIfReady: false }, { timeoutMs }).finally(() =>
      refreshIndexStatus(kind),
    )
  return start(PREP_BUILD_KICK_TIMEOUT_MS).catch(() => {
    start(PREP_BUILD_KICK_RETRY_TIMEOUT_MS).catch(() => {}) // the index pane shows what became of it
    return {}
  })
}

/** The view puts the text in round brackets, so it has none of its own. */
export function formatPrepIndexProgress(status: IndexStatus, root: string, wasStarted: boolean): string {
  const { indexed, indexing, filesDone, filesTotal } = status
  const lastError = status.lastError.trim().slice(0, ERROR_MAX_CHARS)
  if (lastError) return `索引失败：${lastError}，本轮用 grep`
  if (!indexing && !wasStarted) return '未就绪且未在跑，本轮用 grep，可在侧栏「索引」面板重建'
  const doing = !indexing ? '已发起后台首建' : indexed ? '后台刷新' : '后台首建'
  const files = filesTotal > 0 ? `${filesDone}/${filesTotal} 文件` : filesDone > 0 && `${filesDone} 文件`
  return `${[doing, shortIndexRoot(root), indexing && files].filter(Boolean).join(' · ')}，本轮用 grep`
}

/** Names the project, not a session's copy of it. */
function shortIndexRoot(root: string) {
  return stripWorktreeSuffix(root.trim().replaceAll('\\', '/')).split('/').findLast(Boolean)
}
