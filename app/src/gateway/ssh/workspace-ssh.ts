// Which SSH session serves a workspace: that of the pool for its host, or the one that follows the window.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import {
  isSameSshTarget,
  type SshEndpoint,
  type SshTarget,
  type WorkspaceTarget,
} from '../../foundation/workspace/target.ts'
import type { SshSession, SshStatus } from '../../services/ssh/ssh-session-manager.ts'

/** The session manager that follows the workspace in effect. */
export interface GatewaySsh extends SshSession {
  disconnect(): Promise<unknown>
}

/** What the gateway uses of the pool that keeps one SSH session for each endpoint. */
export interface GatewaySshPool {
  isConnected(target: WorkspaceTarget): boolean
  findConnectedEndpoint(hint?: Partial<SshEndpoint>): SshEndpoint | null
  getLastConnectedManager(): SshSession | null
  getConnectedManager(target: WorkspaceTarget): SshSession | null
  getManagerForTarget(target: WorkspaceTarget): SshSession | null
}

export type WorkspaceSsh = ReturnType<typeof createWorkspaceSsh>

export function createWorkspaceSsh(log: (line: string) => void) {
  let followsWindow: GatewaySsh | null = null
  let pool: GatewaySshPool | null = null
  let mayStayConnected: ((kind: string) => boolean) | null = null

  function getManager(target: WorkspaceTarget | null | undefined): SshSession | null {
    if (target?.kind !== 'ssh' || !pool) return null
    return pool.getConnectedManager(target) ?? pool.getManagerForTarget(target)
  }

  function isConnected(target: WorkspaceTarget | null): boolean {
    if (target?.kind !== 'ssh') return false
    if (pool) return pool.isConnected(target) || isSameSshTarget(pool.findConnectedEndpoint(target), target)
    const status = followsWindow?.status()
    return status?.connected === true && isSameSshTarget(status, target)
  }

  /** That of `current`, if it is connected; else the one that was used last. */
  function findEndpoint(current: WorkspaceTarget | null): Partial<SshStatus> | null {
    if (current?.kind === 'ssh' && isConnected(current)) return current
    const status = pool ? pool.getLastConnectedManager()?.status() : followsWindow?.status()
    if (status?.connected) return status
    return pool?.findConnectedEndpoint() ?? null
  }

  /** The host as its connection writes it. */
  function asConnected(target: SshTarget): SshTarget {
    const status = followsWindow?.status()
    if (!status?.connected || !isSameSshTarget(status, target)) return target
    const { host, port = target.port, username } = status
    return { ...target, host: host ?? target.host, port, username: username ?? target.username }
  }

  /** When a local workspace is chosen. */
  function leaveHost() {
    if (!followsWindow || mayStayConnected?.('ssh')) return
    followsWindow.disconnect().catch((error) => log(`ssh disconnect: ${messageOf(error)}`))
  }

  return {
    setPool(next: GatewaySshPool) {
      pool = next
    },
    setFollowing(next: GatewaySsh) {
      followsWindow = next
    },
    setDisconnectGuard(guard: typeof mayStayConnected) {
      mayStayConnected = guard
    },
    getFollowing: () => followsWindow,
    getManager,
    isConnected,
    findEndpoint,
    asConnected,
    leaveHost,
  }
}
