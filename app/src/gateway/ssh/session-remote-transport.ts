// Who needs which SSH host: a session holds a lease on its workspace while it runs a turn, and the window holds the host
// of the session that it shows. For each the host is connected, the session's worktree made and the daemon started.

import { codedError } from '../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import {
  buildSshUri,
  isSameSshTarget,
  parseWorkspaceInput,
  type SshTarget,
  sshGatewayKey,
  type WorkspaceTarget,
} from '../../foundation/workspace/target.ts'
import type { PackContext } from '../../services/remote/deploy/deploy-pack.ts'
import type { RemoteAgentInfo } from '../../services/remote/remote-agent-client.ts'
import type { RemoteGatewayPool } from '../../services/remote/remote-gateway-pool.ts'
import { tryAutoReconnectSsh } from '../../services/ssh/auto-reconnect.ts'
import type { SshConnectionPool } from '../../services/ssh/ssh-connection-pool.ts'
import type { SshCredentialsStore } from '../../services/ssh/ssh-logins.ts'
import { repoRemotePathOf } from '../../services/worktree/remote/host-repo.ts'
import { catchUpWithProject, keepSessionInProject } from '../../services/worktree/remote/remote-worktree.ts'
import type { LocalGateway } from '../local-gateway.ts'
import { ensureSessionWorktree, isWorktreeOf } from '../worktree/session-worktree.ts'
import type { HostWait } from './host-wait.ts'

export interface SessionRemoteTransportDeps {
  gateway: LocalGateway
  sshPool: SshConnectionPool
  remoteGatewayPool: RemoteGatewayPool
  credentialsStore: SshCredentialsStore
  buildRemoteGatewayPackContext(): Promise<PackContext>
  awaitHost: HostWait
  log(line: string): void
}

interface Hold {
  target: SshTarget
  /** It counts among the holders of the host's connection. False: the host could not be connected then. */
  acquired: boolean
}

interface Lease extends Hold {
  /** The folder is the session's own, or none can be made for it. */
  isOwnFolder: boolean
}

/** What a turn without a window holds, until it is disposed. */
export interface TurnHosts extends Disposable {
  /** Connects the workspace's host, if it has one; each is tried once. Never fails: the turn's tools will say why. */
  reach(workspacePath: string | undefined): Promise<void>
}

export type SessionRemoteTransport = ReturnType<typeof createSessionRemoteTransport>

/** Quick switching must not pile up the same checks. */
const VIEW_ENSURE_DEDUPE_MS = 60_000
const DAEMON_WAIT_MS = 5000

export function createSessionRemoteTransport(deps: SessionRemoteTransportDeps) {
  const { gateway, sshPool, remoteGatewayPool, log } = deps
  const sessionLeases = new Map<string, Lease>()
  /** Of turns without a window, with their sessions. */
  const turnHolds = new Map<Hold, string>()
  /** A release must not overtake the lease that is still connecting. */
  const inSessionOrder = createKeyedQueue()
  const viewEnsureInFlight = new Map<string, { startedAt: number }>()
  let view: Hold | null = null

  const getLeasedSessionIds = () => [...sessionLeases.keys()]

  /** The session's own worktree on the host, or the target as it is where none can be made. Null: nobody knows. */
  async function findOwnFolder(sessionId: string, target: SshTarget): Promise<SshTarget | null> {
    const ssh = sshPool.getConnectedManager(target)
    if (!ssh) return isWorktreeOf(sessionId, target) ? target : null
    const own = await ensureSessionWorktree({
      gateway,
      ssh,
      sessionId,
      target,
      log,
      listLeasedSessionIds: getLeasedSessionIds,
    })
    if (own && own.remotePath !== target.remotePath) gateway.broadcastEvent('session.workspace_changed', { sessionId })
    return own
  }

  const withSessionWorktree = async (sessionId: string, target: SshTarget) =>
    (await findOwnFolder(sessionId, target)) ?? target

  /** What a turn writes there would be missing from a copy that is made later. */
  async function keepInProject(sessionId: string, target: SshTarget) {
    const ssh = sshPool.getConnectedManager(target)
    if (!ssh) return
    await keepSessionInProject(ssh, repoRemotePathOf(target.remotePath), sessionId).catch((error) =>
      log(`session worktree: ${messageOf(error)}`),
    )
  }

  /**
   * Unless somebody works there: a plan may do so in the copy of another session. In the window, the undo record of a turn
   * begins with this.
   */
  async function catchUp(target: SshTarget, asker?: string) {
    const ssh = sshPool.getConnectedManager(target)
    const holders = [...sessionLeases, ...[...turnHolds].map(([hold, sessionId]) => [sessionId, hold] as const)]
    const isWorkedIn = holders.some(
      ([id, hold]) => id !== asker && sshGatewayKey(hold.target) === sshGatewayKey(target),
    )
    if (!ssh || isWorkedIn) return
    await catchUpWithProject(ssh, target.remotePath).catch((error) => log(`session worktree: ${messageOf(error)}`))
  }

  /** False when the user has to connect by hand. */
  async function connect(target: SshTarget): Promise<boolean> {
    deps.buildRemoteGatewayPackContext().catch(() => {}) // made meanwhile; whoever needs it hears of a failure
    const result = await tryAutoReconnectSsh(target, deps)
    if (result.ok && result.reconnected) gateway.broadcastEvent('ssh.connection_changed')
    return result.ok
  }

  async function acquire(hold: Hold) {
    if (hold.acquired || !sshPool.isConnected(hold.target)) return
    hold.acquired = true
    await sshPool.acquire(hold.target).catch(() => (hold.acquired = false))
  }

  /** Stops nothing: the connection and the daemon stay for whoever comes next. */
  function release(hold: Hold | null | undefined) {
    if (hold?.acquired) sshPool.release(hold.target)
  }

  async function ensureDaemon(target: SshTarget): Promise<RemoteAgentInfo | null> {
    if (!sshPool.isConnected(target)) return null
    const pack = await deps.buildRemoteGatewayPackContext()
    const ssh = sshPool.getConnectedManager(target) // the user may have disconnected meanwhile
    return ssh && remoteGatewayPool.ensureForTarget(target, ssh, pack)
  }

  /** Null without a connection. Without a session there is no worktree: a repository alone names none. */
  async function ensureRemoteGatewayForTarget(target: SshTarget, sessionId: string | null) {
    return ensureDaemon(sessionId ? await withSessionWorktree(sessionId, target) : target)
  }

  // ---- Leases --------------------------------------------------------------------------------------------------

  function releaseLease(sessionId: string) {
    release(sessionLeases.get(sessionId))
    sessionLeases.delete(sessionId)
  }

  /** Without a daemon the session's tools go over SFTP. Its first deployment may take minutes. */
  async function takeLease(sessionId: string, target: SshTarget): Promise<string> {
    if (!isSameSshTarget(sessionLeases.get(sessionId)?.target, target)) releaseLease(sessionId)
    const lease = sessionLeases.getOrInsert(sessionId, { target, acquired: false, isOwnFolder: false })
    await deps.awaitHost(target)
    await connect(target)
    await acquire(lease)
    const own = await findOwnFolder(sessionId, target)
    Object.assign(lease, { target: own ?? target, isOwnFolder: own !== null })
    if (own && !isWorktreeOf(sessionId, own)) await keepInProject(sessionId, own)
    const started = ensureDaemon(lease.target)
    started.catch((error) => log(`session remote lease gateway: ${messageOf(error)}`))
    await withTimeout(started, DAEMON_WAIT_MS, { mode: 'null' })
    return buildSshUri(lease.target)
  }

  /**
   * For each call on a host. A turn that began while its host was away still names the project itself. What it wrote
   * there would bypass the user's review, and be missing from the worktree in which the next turn works.
   */
  async function awaitHostOfCall(target: SshTarget, sessionId: string | null) {
    await deps.awaitHost(target)
    const lease = sessionLeases.get(sessionId ?? '')
    if (!lease || lease.isOwnFolder || sshGatewayKey(lease.target) !== sshGatewayKey(target)) return
    const own = await findOwnFolder(sessionId!, target)
    if (own && sshGatewayKey(own) !== sshGatewayKey(target))
      throw codedError('SSH_NOT_CONNECTED', '这一轮开始时主机不在线，会话刚刚才有了自己的副本：请重新发送消息', {
        retryable: false,
      })
    lease.isOwnFolder = own !== null
  }

  /** Answers the workspace that the session works in from now on, which may be its worktree; empty after a release. */
  function setSessionRemoteLease(sessionId: string, active: boolean, target: WorkspaceTarget | null): Promise<string> {
    return inSessionOrder(sessionId, async () => {
      if (sessionId && active && target?.kind === 'ssh') return takeLease(sessionId, target)
      releaseLease(sessionId)
      return ''
    })
  }

  /** The session is named only where it works in its worktree. */
  const getLeasedTargets = () => [
    ...[...sessionLeases].map(([sessionId, { target }]) => ({ sessionId, target })),
    ...[...turnHolds.keys()].map(({ target }) => ({ sessionId: null, target })),
  ]

  /** Of the same login, whatever their folders. */
  function listLeaseSessionIdsForTarget(target: SshTarget): string[] {
    const holders = [...sessionLeases, ...[...turnHolds].map(([hold, sessionId]) => [sessionId, hold] as const)]
    return [...new Set(holders.filter(([, hold]) => isSameSshTarget(hold.target, target)).map(([id]) => id))]
  }

  function dropLeasesForTarget(target: SshTarget) {
    for (const [sessionId, lease] of sessionLeases) if (isSameSshTarget(lease.target, target)) releaseLease(sessionId)
    for (const hold of turnHolds.keys()) if (isSameSshTarget(hold.target, target)) releaseTurnHold(hold)
  }

  // ---- Turns without a window ----------------------------------------------------------------------------------

  function releaseTurnHold(hold: Hold) {
    if (turnHolds.delete(hold)) release(hold)
  }

  /**
   * Such a turn works in the folder that it was given, for nobody is there to apply a worktree, and the session stays
   * there. Where that is the session's own, it is made sure of: the clean-up of another computer may have removed it.
   */
  function holdHostsForTurn(sessionId: string): TurnHosts {
    const own = new Map<string, { hold: Hold; taken: Promise<void> }>()
    let hasEnded = false

    async function take(hold: Hold) {
      turnHolds.set(hold, sessionId)
      if (!(await connect(hold.target)) || !turnHolds.has(hold)) return
      if (isWorktreeOf(sessionId, hold.target)) await withSessionWorktree(sessionId, hold.target)
      else await keepInProject(sessionId, hold.target)
      await catchUp(hold.target, sessionId)
      // Until the daemon answers, the tools go over SFTP.
      ensureDaemon(hold.target).catch((error) => log(`session remote lease gateway: ${messageOf(error)}`))
      await acquire(hold)
    }

    return {
      async reach(workspacePath) {
        const target = parseWorkspaceInput(workspacePath)
        if (hasEnded || target?.kind !== 'ssh') return
        const { taken } = own.getOrInsertComputed(sshGatewayKey(target), () => {
          const hold = { target, acquired: false }
          return { hold, taken: take(hold).catch((error) => log(`SSH 自动重连失败: ${messageOf(error)}`)) }
        })
        await taken
      },
      [Symbol.dispose]() {
        hasEnded = true
        for (const { hold } of own.values()) releaseTurnHold(hold)
      },
    }
  }

  // ---- The window ----------------------------------------------------------------------------------------------

  /** Waits for the connection at most: the first deployment of the agent may take minutes. */
  async function applySessionRemoteTransport(sessionId: string) {
    const shown = gateway.getWorkspaceTarget(sessionId)
    const target = shown?.kind === 'ssh' ? shown : null
    if (!isSameSshTarget(view?.target, target)) {
      release(view)
      view = target && { target, acquired: false }
    }
    const own = view
    if (!target || !own || !(await connect(target)) || view !== own) return
    await acquire(own)
    ensureInBackground(target, sessionId)
  }

  /** Its files and its terminal show the project as it is now. */
  async function ensureShown(target: SshTarget, sessionId: string) {
    const folder = await withSessionWorktree(sessionId, target)
    await catchUp(folder)
    await ensureDaemon(folder)
  }

  function ensureInBackground(target: SshTarget, sessionId: string) {
    const key = `${sessionId}|${sshGatewayKey(target)}`
    if (Date.now() - (viewEnsureInFlight.get(key)?.startedAt ?? 0) < VIEW_ENSURE_DEDUPE_MS) return
    const own = { startedAt: Date.now() }
    viewEnsureInFlight.set(key, own)
    void ensureShown(target, sessionId)
      .catch((error) => log(`session ssh remote gateway: ${messageOf(error)}`))
      .finally(() => viewEnsureInFlight.get(key) === own && viewEnsureInFlight.delete(key))
  }

  /** The connection declares the root of the call; the session's binding counts only for a call that has none. */
  function getRemoteAgentInfoForScope(scope: { target: WorkspaceTarget | null; sessionId: string | null }) {
    if (scope.target) return scope.target.kind === 'ssh' ? remoteGatewayPool.getInfoForWorkspace(scope.target) : null
    const bound = gateway.getSessionWorkspaceTarget(scope.sessionId || gateway.activeSessionId)
    return bound?.kind === 'ssh' ? remoteGatewayPool.getInfoForTarget(bound) : null
  }

  return {
    awaitHostOfCall,
    getRemoteAgentInfoForScope,
    applySessionRemoteTransport,
    setSessionRemoteLease,
    ensureRemoteGatewayForTarget,
    getLeasedTargets,
    listLeaseSessionIdsForTarget,
    getLeasedSessionIds,
    anyRemoteLeaseHeld: () => sessionLeases.size + turnHolds.size > 0,
    dropLeasesForTarget,
    holdHostsForTurn,
  }
}
