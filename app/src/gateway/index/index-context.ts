// Which core serves an index call: this machine's for a local workspace, the host's for one over SSH. Never the other.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { CoreParams, CoreResult, IndexMethod } from '../../foundation/core-client/core-protocol.ts'
import { normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { buildSshUri, isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { resolveIndexRoot } from '../../services/remote/index-root.ts'
import type { CallDeps } from '../call-deps.ts'

/** Longer than a host needs to time out a read and try it again, so that its own failure arrives. */
const STATUS_TIMEOUT_MS = 45_000

export type IndexKind = 'codebase' | 'graph'

export interface RemoteCodebaseContext {
  kind: 'remote'
  /** The root's ssh URI. */
  rootKey: string
  remotePath: string
}
/**
 * `rootKey` names the root in the maps of jobs, so it must stay the same for the same root. For a
 * local context it is also the path sent to the core.
 */
export type CodebaseContext = { kind: 'local'; rootKey: string } | RemoteCodebaseContext

export type IndexContexts = ReturnType<typeof createIndexContexts>

export function createIndexContexts(
  { resolveCallWorkspaceTarget, isSshConnectedForCall, cwdForCall, readRootsForCall, requireCore }: CallDeps,
  invokeRemote: (
    context: RemoteCodebaseContext,
    method: IndexMethod,
    params: object,
    timeoutMs?: number,
  ) => Promise<unknown>,
) {
  function resolveCodebaseContext(workspaceRoot?: string | null): CodebaseContext {
    const target = resolveCallWorkspaceTarget()
    // An SSH target settles the matter: this branch returns a remote context or throws, and does
    // not fall through to the local one.
    if (target?.kind === 'ssh') {
      if (!isSshConnectedForCall()) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接，无法索引或检索远程 Codebase')
      const { root: remotePath } = resolveIndexRoot({
        explicitRoot: workspaceRoot,
        scopeRoot: target.remotePath,
        label: 'Codebase',
        scopeLabel: '本次调用的会话作用域根',
      })
      // The resolved index root replaces the target's own path, so the key stands for the root
      // that is indexed, not for the session's.
      return { kind: 'remote', rootKey: buildSshUri({ ...target, remotePath }), remotePath }
    }
    const cwd = cwdForCall()
    // Null, undefined and an empty string all fall back to the call's working folder.
    const root = workspaceRoot || cwd
    if (!root) throw codedError('WORKSPACE_REQUIRED', '未选择工作空间')
    // Without an SSH target, a remote path must stop here; further down it would be treated as a
    // path on this machine.
    if (isRemoteWorkspacePath(root))
      throw codedError(
        'REMOTE_TARGET_UNRESOLVED',
        `远端工作区缺少可用的 SSH 作用域，无法索引/检索：${root.slice(0, 160)}`,
        {
          retryable: false,
          suggestedFix: '不要重试；调用方需带上会话作用域（sessionId + runWorkspaceRoot），或先连接远端 Agent。',
        },
      )
    // A relative root is resolved against the working folder first, so the check against the
    // readable roots sees the final path.
    return { kind: 'local', rootKey: assertAllowedPath(normalizeFilePathInput(root, cwd), readRootsForCall()) }
  }

  function invokeIndexCore<M extends IndexMethod>(
    context: CodebaseContext,
    method: M,
    params: Omit<CoreParams<M>, 'workspaceRoot'>,
    timeoutMs?: number,
  ): Promise<CoreResult<M>> {
    // A host's answer is cast to the expected type, not checked. The root is not added here, since
    // `invokeRemote` works it out itself.
    if (context.kind === 'remote') return invokeRemote(context, method, params, timeoutMs) as Promise<CoreResult<M>>
    return requireCore(method, { ...params, workspaceRoot: context.rootKey } as CoreParams<M>, timeoutMs)
  }

  // For a host, `invokeRemote` recognises these methods by their `.status` ending and then waits
  // less for the core to be ready.
  const fetchIndexStatus = <Kind extends IndexKind>(context: CodebaseContext, kind: Kind) =>
    invokeIndexCore(context, STATUS_METHODS[kind], {} as never, STATUS_TIMEOUT_MS)

  return { resolveCodebaseContext, invokeIndexCore, fetchIndexStatus }
}

const STATUS_METHODS = { codebase: 'codebase.status', graph: 'graph.status' } as const
