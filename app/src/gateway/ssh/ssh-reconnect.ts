// Brings the connections back that the window and the running sessions need, and with them the way to the agent daemon.
import { setTimeout as sleep } from 'node:timers/promises'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { codeOf, fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { isSameSshTarget, type SshTarget, sshGatewayKey, sshTargetKey } from '../../foundation/workspace/target.ts'
import {
  invalidateRemoteAgentClient,
  type RemoteAgentHealResult,
  type RemoteAgentWireInfo,
} from '../../services/remote/remote-agent-client.ts'
import { wireInfo } from '../../services/remote/remote-gateway-manager.ts'
import { type AutoReconnectDeps, type ReconnectResult, tryAutoReconnectSsh } from '../../services/ssh/auto-reconnect.ts'
import type { SshConnectionPool } from '../../services/ssh/ssh-connection-pool.ts'
import type { LocalGateway } from '../local-gateway.ts'
import type { WorkspaceView } from '../workspaces.ts'
import { mayComeBack } from './host-wait.ts'
import type { RemoteGatewayRuntime } from './remote-gateway-runtime.ts'
import type { SessionRemoteTransport } from './session-remote-transport.ts'

export interface SshReconnected {
  workspace: WorkspaceView
  remoteGateway: RemoteAgentWireInfo | null
}

export interface SshReconnectDeps extends Pick<AutoReconnectDeps, 'credentialsStore'> {
  sshPool: Pick<SshConnectionPool, 'probe' | 'isConnected' | 'connect'>
  gateway: Pick<LocalGateway, 'activeSessionId' | 'getWorkspace' | 'syncRemoteIndexCoreConfig'>
  transport: Pick<SessionRemoteTransport, 'getLeasedTargets' | 'ensureRemoteGatewayForTarget'>
  runtime: RemoteGatewayRuntime
  onReconnected(event: SshReconnected): void
  log: Pick<Log, 'info' | 'warn'>
}

/** The session tells which worktree the daemon is started for. */
export interface SshReconnectEntry {
  target: SshTarget
  sessionId: string | null
}

export interface RemoteAgentHealRequest {
  reason?: string
  /** That of the window, if none is named. */
  workspace?: SshReconnectEntry | null
}

export type SshReconnect = ReturnType<typeof createSshReconnect>

const RECONNECT_DELAY_MS = 2500
const SETTLE_MS = 350
const BATCH_SIZE = 2
/** A host that restarts is away for longer than the first pause. The last one is repeated until the host is back. */
const RETRY_DELAYS_MS = [2500, 5000, 10_000, 15_000, 30_000]
/** By now the connection may stand again for a call that was waiting, but not what else hangs on it. */
const CLOSED = 'connection_closed'

export function createSshReconnect({ gateway, transport, runtime, onReconnected, log, ...ssh }: SshReconnectDeps) {
  let timer: NodeJS.Timeout | undefined
  let retryTimer: NodeJS.Timeout | undefined
  let disposed = false
  /** Endpoints that the user has closed, or that refuse the login: they stay away until somebody connects them. */
  const givenUp = new Set<string>()
  /** They are tried again. */
  const away = new Set<string>()

  async function tryReconnectSshTarget({ target, sessionId }: SshReconnectEntry, reason: string) {
    const result = await tryAutoReconnectSsh(target, { ...ssh, log: log.info })
    if (isBack(result, reason)) {
      log.info(`SSH auto reconnect OK (${reason}): ${target.username}@${target.host}`)
      await transport
        .ensureRemoteGatewayForTarget(target, sessionId)
        .catch((error) => log.warn(`SSH leased reconnect gateway: ${messageOf(error)}`))
    }
    return result
  }

  /** The pages are told whatever becomes of the daemon. */
  async function afterSshReconnectSuccess() {
    await sleep(SETTLE_MS)
    try {
      await runtime.ensureRemoteGatewayForCurrentWorkspace()
      await gateway.syncRemoteIndexCoreConfig()
    } catch (error) {
      const { detail, code } = fieldsOf(error)
      log.warn(`Remote Gateway 启动失败: ${messageOf(error)}`)
      if (detail) log.warn(`Remote Gateway 详情: ${textOf(detail)}`)
      if (code) log.warn(`Remote Gateway 错误码: ${textOf(code)}`)
    }
    onReconnected({ workspace: gateway.getWorkspace(), remoteGateway: runtime.getActiveRemoteGatewayWireInfo() })
  }

  function getShownEntry(): SshReconnectEntry | null {
    const target = runtime.getShownSshTarget()
    return target && { target, sessionId: gateway.activeSessionId }
  }

  async function tryReconnect(entry: SshReconnectEntry, reason: string): Promise<ReconnectResult> {
    const result = await tryReconnectSshTarget(entry, reason)
    if (hasReconnected(result) && isSameSshTarget(entry.target, runtime.getShownSshTarget()))
      await afterSshReconnectSuccess()
    return result
  }

  async function tryReconnectCurrentSshWorkspace(reason: string): Promise<ReconnectResult> {
    const shown = getShownEntry()
    return shown ? tryReconnect(shown, reason) : { ok: false, reason: 'not_ssh_workspace' }
  }

  /** The window's first; one entry for each folder. */
  function collectSshReconnectEntries(endpoints?: Set<string>): SshReconnectEntry[] {
    const wanted = [getShownEntry() ?? [], transport.getLeasedTargets()].flat().filter((entry) => {
      const key = sshTargetKey(entry.target)
      return !givenUp.has(key) && (!endpoints || endpoints.has(key))
    })
    const byFolder = Map.groupBy(wanted, (entry) => sshGatewayKey(entry.target))
    return [...byFolder.values()].flatMap((entries) => entries.slice(0, 1))
  }

  /** What becomes of one host changes nothing for the others. */
  async function reconnectActiveAndLeasedSsh(reason: string, endpoints?: Set<string>) {
    const entries = collectSshReconnectEntries(endpoints)
    for (const { target } of entries) away.delete(sshTargetKey(target))
    function noteFailure(target: SshTarget, error: unknown) {
      log.warn(`SSH 自动重连失败: ${messageOf(error)}`)
      const kind = mayComeBack(error) ? away : givenUp
      kind.add(sshTargetKey(target))
    }
    const results = await mapWithConcurrency(entries, BATCH_SIZE, (entry) =>
      tryReconnectSshTarget(entry, reason).catch((error) => noteFailure(entry.target, error)),
    )
    if (results.some((result) => isBack(result ?? undefined, reason)) && runtime.getShownSshTarget())
      await afterSshReconnectSuccess()
  }

  async function runPass(reason: string, endpoints?: Set<string>, [nextDelay, ...laterDelays] = RETRY_DELAYS_MS) {
    await reconnectActiveAndLeasedSsh(reason, endpoints)
    if (!away.size || disposed) return
    clearTimeout(retryTimer)
    const again = () => runPass(reason, new Set(away), laterDelays.length ? laterDelays : [nextDelay!])
    retryTimer = setTimeout(again, nextDelay)
  }

  /** Closes in quick succession make one pass, with the first one's reason. */
  function schedule(reason: string) {
    if (disposed || timer) return
    clearTimeout(retryTimer)
    timer = setTimeout(() => {
      timer = undefined
      void runPass(reason)
    }, RECONNECT_DELAY_MS)
  }

  /**
   * Only a failure of the SSH connection itself is thrown. A turn names its own workspace: that of the window may be at
   * work on another host, and its calls would be cut off.
   */
  async function healRemoteAgentTransport({
    reason = 'manual',
    workspace = getShownEntry(),
  }: RemoteAgentHealRequest): Promise<RemoteAgentHealResult> {
    const steps: string[] = []
    if (!workspace) return { ok: false, reason: 'not_remote_workspace', steps }
    const { target, sessionId } = workspace

    async function healed(info: RemoteAgentWireInfo, more?: { reconnectedSsh: boolean }) {
      await gateway.syncRemoteIndexCoreConfig()
      return { ok: true as const, steps: [...steps, 'sync_configure'], info, ...more }
    }

    const before = runtime.getActiveRemoteGatewayWireInfo(target)
    if (before) {
      invalidateRemoteAgentClient(before)
      steps.push('invalidate_stale_client')
    }

    if (!ssh.sshPool.isConnected(target)) {
      steps.push('ssh_reconnect')
      const result = await tryReconnect(workspace, `heal_${reason}`)
      if (!result.ok) return { ok: false, reason: 'ssh_reconnect_failed', error: result.reason, steps }
      if (result.reconnected) steps.push('ssh_reconnected')
      const info = runtime.getActiveRemoteGatewayWireInfo(target)
      if (info) return healed(info, { reconnectedSsh: !!result.reconnected })
    }

    steps.push('ensure_gateway')
    try {
      const info = await transport.ensureRemoteGatewayForTarget(target, sessionId)
      if (!info)
        return { ok: false, reason: 'ensure_skipped', error: '远程工作空间未连接或无法注入 Remote Agent', steps }
      if (before && before.key !== info.key) {
        invalidateRemoteAgentClient(before)
        steps.push('invalidate_rotated_client')
      }
      return await healed(wireInfo(info))
    } catch (error) {
      return { ok: false, reason: 'ensure_failed', error: messageOf(error), code: codeOf(error), steps }
    }
  }

  return {
    tryReconnectCurrentSshWorkspace,
    healRemoteAgentTransport,

    scheduleAtStart: () => schedule('startup'),

    /** A connection has ended by itself. */
    scheduleAfterClose(endpointKey: string) {
      givenUp.delete(endpointKey)
      schedule(CLOSED)
    },

    /** The user has disconnected it. */
    giveUp: (target: SshTarget) => void givenUp.add(sshTargetKey(target)),

    disposeSshReconnectTimer() {
      disposed = true
      clearTimeout(timer)
      clearTimeout(retryTimer)
    },
  }
}

const isBack = (result: ReconnectResult | undefined, reason: string) =>
  hasReconnected(result) || (reason === CLOSED && result?.ok === true)
const hasReconnected = (result: ReconnectResult | undefined) => !!result?.ok && !!result.reconnected
