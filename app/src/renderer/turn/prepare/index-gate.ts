// Whether an index may feed this turn's prompt. It reads one state and never waits for a build.

import {
  INDEX_STATUS_TIMEOUT_MS,
  isCodebasePrepReady,
  isGraphPrepReady,
} from '../../../agent/context/index-readiness.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { IndexStatus } from '../../../foundation/core-client/core-protocol.ts'
import { stripWorktreeSuffix } from '../../../foundation/workspace/target.ts'
import { gatewayCall } from '../../core/gateway.ts'

const ERROR_MAX_CHARS = 120

export type IndexKind = 'codebase' | 'graph'

export interface PrepIndexGateResult {
  ok: boolean
  /** Why not, for the checklist; empty for a workspace that simply has no index. */
  error: string
}

export async function ensurePrepIndexReady(
  kind: IndexKind,
  sessionId: string,
  root: string,
): Promise<PrepIndexGateResult> {
  const scope = { workspaceRoot: root, runWorkspaceRoot: root, sessionId }
  const verdict = (status: IndexStatus, ok: boolean) => ({ ok, error: ok ? '' : formatPrepIndexProgress(status, root) })
  try {
    if (kind === 'codebase') {
      const status = await gatewayCall('codebase.status', scope, { timeoutMs: INDEX_STATUS_TIMEOUT_MS })
      return verdict(status, isCodebasePrepReady(status))
    }
    const status = await gatewayCall('graph.status', scope, { timeoutMs: INDEX_STATUS_TIMEOUT_MS })
    return verdict(status, isGraphPrepReady(status))
  } catch (error) {
    return { ok: false, error: `索引状态暂不可用：${messageOf(error)}` }
  }
}

/** The view puts the text in round brackets, so it has none of its own. */
export function formatPrepIndexProgress(status: IndexStatus, root: string): string {
  const { indexed, indexing, filesDone, filesTotal } = status
  const lastError = status.lastError.trim().slice(0, ERROR_MAX_CHARS)
  if (lastError) return `索引失败：${lastError}，本轮用 grep`
  if (!indexing) return ''
  const files = filesTotal > 0 ? `${filesDone}/${filesTotal} 文件` : filesDone > 0 && `${filesDone} 文件`
  return `${[indexed ? '后台刷新' : '后台首建', shortIndexRoot(root), files].filter(Boolean).join(' · ')}，本轮用 grep`
}

/** Names the project, not a session's copy of it. */
function shortIndexRoot(root: string) {
  return stripWorktreeSuffix(root.trim().replaceAll('\\', '/')).split('/').findLast(Boolean)
}
