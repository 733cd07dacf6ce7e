// What the user and the agent can do with SSH: connect, look around, forward ports, and make a remote folder the workspace.

import { fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { SshTarget } from '../../foundation/workspace/target.ts'
import { buildSshUri, normalizeRemotePath, sshGatewayKey, sshTargetKey } from '../../foundation/workspace/target.ts'
import { invalidateRemoteAgentsForEndpoint } from '../../services/remote/remote-agent-client.ts'
import type { RemoteGatewayPool } from '../../services/remote/remote-gateway-pool.ts'
import {
  resolveConnectPayload,
  type SshConnectIntent,
  type SshConnectPayload,
} from '../../services/ssh/connect-payload.ts'
import type { ForwardSpec, PortForwardManager } from '../../services/ssh/port-forwards.ts'
import { getSshConfigBlocks, resolveHostConfig } from '../../services/ssh/ssh-config.ts'
import type { SshConnectionPool, SshFacade } from '../../services/ssh/ssh-connection-pool.ts'
import type { SshCredentialsStore } from '../../services/ssh/ssh-logins.ts'
import type { SshStatus } from '../../services/ssh/ssh-session-manager.ts'
import type { LocalGateway } from '../local-gateway.ts'
import { bindSessionWorkspace } from '../session-workspace-bind.ts'
import type { SessionRemoteTransport } from './session-remote-transport.ts'
import type { SshReconnect } from './ssh-reconnect.ts'

export interface SshActionsDeps {
  gateway: LocalGateway
  sshPool: SshConnectionPool
  remoteGatewayPool: Pick<RemoteGatewayPool, 'stopForEndpoint'>
  transport: Pick<SessionRemoteTransport, 'listLeaseSessionIdsForTarget' | 'dropLeasesForTarget'>
  sshReconnect: Pick<SshReconnect, 'suppressSshReconnect'>
  sshSessionManager: SshFacade
  credentialsStore: SshCredentialsStore
  portForwardManager: PortForwardManager
  log: Pick<Log, 'info' | 'warn'>
}

/** Not a failure: the user is asked, and connects again with `acceptNewHostKey`. */
export interface HostKeyQuestion {
  ok: false
  connected: false
  needHostKeyTrust: true
  hostKeyMismatch: boolean
  fingerprint: string
  savedFingerprint?: string
  /** Of the machine that presented the key, which may be a jump host. */
  host: string
  port: number
  username: string
}

export type SshActions = ReturnType<typeof createSshActions>

export function createSshActions(deps: SshActionsDeps) {
  const { gateway, transport, credentialsStore, log } = deps
  const { sshPool: pool, sshSessionManager: ssh, portForwardManager: forwards } = deps

  /** The host that was just connected by hand, and what the window showed then. */
  let chosen: { target: SshTarget; shownKey: string } | null = null
  const shownKey = () => sshGatewayKey(gateway.getEffectiveWorkspaceTarget())

  /** A folder is picked on the host that was just connected, also while the workspace still lies on another one. */
  function chosenTarget(): SshTarget | null {
    return chosen?.shownKey === shownKey() && pool.isConnected(chosen.target) ? chosen.target : null
  }

  const browsedHost = () => pool.getConnectedManager(chosenTarget()) ?? ssh.assertConnected()

  async function connect(intent: SshConnectIntent) {
    const sshConfigBlocks = getSshConfigBlocks()
    const payload = resolveConnectPayload(intent, { credentialsStore, sshConfigBlocks, log: log.info })
    const { host, hostname, port, username, authType, jumps, config, warnings } = payload
    const target: SshTarget = { kind: 'ssh', host, port, username, remotePath: '/' }
    const isNewLogin = Boolean(intent.password || intent.passphrase || intent.privateKeyPath)
    let session: SshStatus
    try {
      // A host that is connected already would not look at the login, and a slip would replace the saved one.
      if (payload.remember && isNewLogin && pool.isConnected(target)) await pool.checkLogin(target, payload)
      session = await ssh.connect(payload)
    } catch (error) {
      const question = hostKeyQuestion(error, payload.username)
      if (question) return question
      throw error
    }
    chosen = { target, shownKey: shownKey() }
    gateway.broadcastEvent('ssh.connection_changed')
    const viaJump = jumps.map((hop) => hop.hostname)
    return {
      ...session,
      session,
      credentialsWarning: rememberOrForget(payload),
      resolved: { host, hostname, port, username, authType, viaJump, fromSshConfig: config.matched, warnings },
    }
  }

  /** Answers a warning, if any: the connection stands whatever happens to the saved login. */
  function rememberOrForget(login: SshConnectPayload): string {
    try {
      if (!login.remember) credentialsStore.clearProfile(login.host, login.port, login.username)
      else if (login.password || login.authType === 'key') credentialsStore.saveProfile(login)
      return ''
    } catch (error) {
      log.warn(`[ssh] 保存登录信息失败（连接本身已成功）: ${messageOf(error)}`)
      return messageOf(error)
    }
  }

  /** The workspace stays on its host, and shows as not connected. */
  async function disconnect({ force }: { force?: boolean } = {}) {
    deps.sshReconnect.suppressSshReconnect()
    const shown = gateway.getEffectiveWorkspaceTarget()
    const newest = pool.findConnectedEndpoint()
    const target = shown?.kind === 'ssh' ? shown : newest && { kind: 'ssh' as const, ...newest, remotePath: '/' }
    if (target) {
      const leasedSessions = transport.listLeaseSessionIdsForTarget(target)
      const leaseCount = leasedSessions.length
      if (leaseCount && force !== true)
        return { ok: true as const, kept: true, reason: 'background_lease', leasedSessions, leaseCount }
      transport.dropLeasesForTarget(target)
      await forwards.removeAll()
      // A reconnect that is under way must not find the connection, or it starts the host's agent again.
      const lastWork = () => deps.remoteGatewayPool.stopForEndpoint(target)
      await pool.disconnectEndpoint(target, { force: true, lastWork })
      invalidateRemoteAgentsForEndpoint(sshTargetKey(target))
    }
    gateway.broadcastEvent('ssh.connection_changed')
    return { ok: true as const, forced: force === true }
  }

  /** Connected while any endpoint is, even when the workspace's own is not. */
  function status(): SshStatus {
    const own = ssh.status()
    if (own.connected) return own
    const other = pool.findConnectedEndpoint()
    return other ? { ...other, connected: true } : { connected: false }
  }

  async function portForwardAdd({ localPort, remoteHost, remotePort }: ForwardSpec) {
    try {
      return { ok: true as const, forward: await forwards.addForward(ssh, { localPort, remoteHost, remotePort }) }
    } catch (error) {
      const errorCode = textOf(fieldsOf(error).code) || 'SSH_PORT_FORWARD_FAILED'
      return { ok: false as const, error: messageOf(error), errorCode }
    }
  }

  function folderOnBrowsedHost(remotePath: string): SshTarget {
    const { host, port, username } = browsedHost().status()
    return {
      kind: 'ssh',
      host: host ?? '',
      port: port ?? 22,
      username: username ?? '',
      remotePath: normalizeRemotePath(remotePath),
    }
  }

  function useWorkspace(remotePath = '/') {
    const view = chosenTarget()
      ? gateway.setWorkspace(folderOnBrowsedHost(remotePath))
      : gateway.setSshWorkspace(remotePath)
    chosen = null
    return view
  }

  /** For the agent, whose session need not be the shown one, and has no page that would store the binding. */
  async function useWorkspaceInSession(remotePath: string, sessionId: string | undefined) {
    if (!sessionId) return useWorkspace(remotePath)
    const workspacePath = buildSshUri(folderOnBrowsedHost(remotePath))
    if (sessionId === gateway.activeSessionId) gateway.setWorkspace(workspacePath)
    await bindSessionWorkspace(gateway, sessionId, workspacePath)
    gateway.broadcastEvent('session.workspace_changed', { sessionId })
    return gateway.getWorkspace(sessionId)
  }

  /** The names of the user's SSH configuration that one can connect to. It holds no secret. */
  function listTargets() {
    const blocks = getSshConfigBlocks()
    const names = new Set(blocks.flatMap(({ patterns }) => patterns.map(({ text }) => text.trim())))
    const configAliases = [...names]
      .filter((name) => name && !/[*?]/.test(name))
      .map((alias) => {
        const { hostName, user, port, proxyJump } = resolveHostConfig(blocks, alias)
        return { alias, hostName: hostName || alias, user, port: port || 22, viaJump: proxyJump }
      })
    const { connected, host, hostname, username } = status()
    const { kind: workspaceKind, workspacePath } = gateway.getWorkspace()
    const note = configAliases.length
      ? '连接用 action=connect + profile=<别名>（走 ~/.ssh/config 里的 IdentityFile / ProxyJump）'
      : '~/.ssh/config 里没有可用别名：用 action=connect + host/username，并确保该主机密码或私钥已在本机保存'
    const login = { connected, host: host || hostname || '', username: username ?? '' }
    return { ...login, workspaceKind, workspacePath, configAliases, note }
  }

  return {
    listTargets,
    connect,
    disconnect,
    status,
    browse: async (remotePath?: string) => browsedHost().browse(remotePath || '/'),
    home: async () => ({ ok: true as const, home: await browsedHost().resolveHomeDir() }),
    portForwardAdd,
    portForwardRemove: ({ id }: { id: string }) => forwards.removeForward(id),
    portForwardList: () => ({ ok: true as const, forwards: forwards.listForwards() }),
    useWorkspace,
    useWorkspaceInSession,
  }
}

function hostKeyQuestion(error: unknown, username: string): HostKeyQuestion | null {
  const { code, fingerprint, savedFingerprint, host, port } = fieldsOf(error)
  const hostKeyMismatch = code === 'SSH_HOST_KEY_MISMATCH'
  if (!hostKeyMismatch && code !== 'SSH_HOST_KEY_UNKNOWN') return null
  return {
    ok: false,
    connected: false,
    needHostKeyTrust: true,
    hostKeyMismatch,
    fingerprint: textOf(fingerprint),
    ...(hostKeyMismatch && { savedFingerprint: textOf(savedFingerprint) }),
    host: textOf(host),
    port: Number(port) || 22,
    username,
  }
}
