// The methods that report the permission flags and the sandbox in force, as the settings page and the model see them.
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

export function createPermissionsHandlers({ ctx, sandbox, getActiveCallSessionId, getRemoteFs }: RpcHandlerDeps) {
  return {
    'permissions.get': async () => ctx.getPermissions(),

    /** The roots that really take effect, for the session of the call. */
    'permissions.sandbox_state': async () => {
      const { mode, workspaceRoots = [], internalRoots = [] } = sandbox.context()
      const sessionId = getActiveCallSessionId()
      return {
        mode,
        writableRoots: sandbox.writableRoots(),
        grantedPaths: mode === 'danger-full-access' ? [] : sandbox.grantedWriteRoots(sessionId),
        sessionId,
        // The roots above are of this machine and don't bound the writes of a workspace on an SSH host.
        remoteGoverned: getRemoteFs() !== null,
        workspaceRoots,
        internalRoots,
        grants: sandbox.approvals.snapshot().filter((grant) => !sessionId || grant.sessionId === sessionId),
      }
    },
  } satisfies RpcHandlers
}
