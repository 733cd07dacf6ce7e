// The agent daemon of the workspace that the window shows.
import type { RemoteGatewayPool } from '../../services/remote/remote-gateway-pool.ts'
import type { LocalGateway } from '../local-gateway.ts'
import type { SessionRemoteTransport } from './session-remote-transport.ts'

export interface RemoteGatewayRuntimeDeps {
  gateway: Pick<LocalGateway, 'getEffectiveWorkspaceTarget' | 'activeSessionId'>
  remoteGatewayPool: RemoteGatewayPool
  transport: Pick<SessionRemoteTransport, 'ensureRemoteGatewayForTarget'>
}

export type RemoteGatewayRuntime = ReturnType<typeof createRemoteGatewayRuntime>

export function createRemoteGatewayRuntime({ gateway, remoteGatewayPool, transport }: RemoteGatewayRuntimeDeps) {
  function getShownSshTarget() {
    const target = gateway.getEffectiveWorkspaceTarget()
    return target?.kind === 'ssh' ? target : null
  }

  /** Null unless its daemon is live. */
  function getActiveRemoteGatewayStatus(target = getShownSshTarget()) {
    return target && remoteGatewayPool.getStatusForTarget(target)
  }

  return {
    getShownSshTarget,
    getActiveRemoteGatewayStatus,
    getActiveRemoteGatewayWireInfo: (target = getShownSshTarget()) =>
      getActiveRemoteGatewayStatus(target)?.info ?? null,

    /** In the shown session's worktree, where there is one. Null: the workspace is local, or not connected. */
    async ensureRemoteGatewayForCurrentWorkspace() {
      const target = getShownSshTarget()
      return target && transport.ensureRemoteGatewayForTarget(target, gateway.activeSessionId)
    },
  }
}
