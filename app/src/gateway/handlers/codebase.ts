// The state of the code index and the symbol graph of the call's workspace.

import { codedError } from '../../foundation/base/coded-error.ts'
import { normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../rpc.ts'

const STATUS_TIMEOUT_MS = 45_000

export interface StatusParams {
  workspaceRoot?: string
}

export function createCodebaseHandlers({
  requireRustCore,
  resolveCallWorkspaceTarget,
  isSshConnectedForCall,
  cwdForCall,
  readRootsForCall,
}: RpcHandlerDeps) {
  /** The core of this machine indexes only folders of this machine. */
  function resolveLocalIndexRoot(workspaceRoot: string | undefined): string {
    if (resolveCallWorkspaceTarget()?.kind === 'ssh') {
      if (!isSshConnectedForCall()) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接，无法索引或检索远程 Codebase')
      throw codedError('REMOTE_AGENT_UNAVAILABLE', 'Remote Agent 未就绪，请连接 SSH 并等待远程 Agent 启动')
    }
    const cwd = cwdForCall()
    const root = workspaceRoot || cwd
    if (!root) throw codedError('WORKSPACE_REQUIRED', '未选择工作空间')
    if (isRemoteWorkspacePath(root))
      throw codedError(
        'REMOTE_TARGET_UNRESOLVED',
        `远端工作区缺少可用的 SSH 作用域，无法索引/检索：${root.slice(0, 160)}`,
        {
          retryable: false,
          suggestedFix: '不要重试；调用方需带上会话作用域（sessionId + runWorkspaceRoot），或先连接远端 Agent。',
        },
      )
    return assertAllowedPath(normalizeFilePathInput(root, cwd), readRootsForCall())
  }

  const status =
    <M extends 'codebase.status' | 'graph.status'>(method: M) =>
    async ({ workspaceRoot }: StatusParams) =>
      requireRustCore(method, { workspaceRoot: resolveLocalIndexRoot(workspaceRoot) }, STATUS_TIMEOUT_MS)

  return {
    'codebase.status': status('codebase.status'),
    'graph.status': status('graph.status'),
  } satisfies RpcHandlers
}
