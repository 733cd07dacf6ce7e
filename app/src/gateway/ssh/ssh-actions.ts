// What the user and the agent can do with SSH: connect, look around, forward ports, and make a remote folder the workspace.

import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import {
  shellQuoteSingle as quote,
  resolveRemotePath,
  startsAtRemoteHome,
} from '../../foundation/workspace/remote-path.ts'
import type { SshTarget } from '../../foundation/workspace/target.ts'
import {
  buildSshUri,
  normalizeRemotePath,
  sshGatewayKey,
  sshTargetKey,
  workspacePathForSession,
} from '../../foundation/workspace/target.ts'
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
  sshReconnect: Pick<SshReconnect, 'giveUp'>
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

const SHELL_ANSWER_MS = 5000

/** Whose turn asks; none for the window. The session need not be the one that the window shows. */
type Asker = string | undefined

export type SshActions = ReturnType<typeof createSshActions>

export function createSshActions(deps: SshActionsDeps) {
  const { gateway, transport, credentialsStore, log } = deps
  const { sshPool: pool, sshSessionManager: ssh, portForwardManager: forwards } = deps

  const workspaceOf = (asker: Asker) =>
    asker ? gateway.getSessionWorkspaceTarget(asker) : gateway.getEffectiveWorkspaceTarget()
  const keyOf = (asker: Asker) => sshGatewayKey(workspaceOf(asker))
  const sshOf = (asker: Asker) => (asker ? pool.createFacade(() => workspaceOf(asker)) : ssh)

  /** The host that each asker has just connected, and where it worked then. */
  const chosen = new Map<Asker, { target: SshTarget; workspaceKey: string }>()

  /** A folder is picked on the host that was just connected, also while the workspace still lies on another one. */
  function chosenTarget(asker: Asker): SshTarget | null {
    const choice = chosen.get(asker)
    return choice?.workspaceKey === keyOf(asker) && pool.isConnected(choice.target) ? choice.target : null
  }

  const hostOf = (asker: Asker) => pool.getConnectedManager(chosenTarget(asker)) ?? sshOf(asker).assertConnected()

  async function connect(intent: SshConnectIntent, asker?: Asker) {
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
      if (!warnings.length) throw error
      throw codedError(codeOf(error), [messageOf(error), ...warnings].join('。'), { cause: error })
    }
    chosen.set(asker, { target, workspaceKey: keyOf(asker) })
    gateway.broadcastEvent('ssh.connection_changed')
    const viaJump = jumps.map((hop) => hop.hostname)
    return {
      ...session,
      session,
      credentialsWarning: rememberOrForget(payload, isNewLogin),
      resolved: { host, hostname, port, username, authType, viaJump, fromSshConfig: config.matched, warnings },
    }
  }

  /** Answers a warning, if any: the connection stands whatever happens to the saved login. */
  function rememberOrForget(login: SshConnectPayload, isNewLogin: boolean): string {
    try {
      if (!login.remember) credentialsStore.clearProfile(login.host, login.port, login.username)
      // Without one, a key that was merely tried first would take the place of the saved password.
      else if (isNewLogin && (login.password || login.authType === 'key')) credentialsStore.saveProfile(login)
      return ''
    } catch (error) {
      log.warn(`[ssh] 保存登录信息失败（连接本身已成功）: ${messageOf(error)}`)
      return messageOf(error)
    }
  }

  /** The workspace stays on its host, and shows as not connected. */
  async function disconnect({ force }: { force?: boolean } = {}, asker?: Asker) {
    const workspace = workspaceOf(asker)
    const newest = pool.findConnectedEndpoint()
    const target =
      workspace?.kind === 'ssh' ? workspace : newest && { kind: 'ssh' as const, ...newest, remotePath: '/' }
    if (target) {
      const leasedSessions = transport.listLeaseSessionIdsForTarget(target)
      const leaseCount = leasedSessions.length
      if (leaseCount && force !== true)
        return { ok: true as const, kept: true, reason: 'background_lease', leasedSessions, leaseCount }
      deps.sshReconnect.giveUp(target)
      transport.dropLeasesForTarget(target)
      // A reconnect that is under way must not find the connection, or it starts the host's agent again.
      const lastWork = () => deps.remoteGatewayPool.stopForEndpoint(target)
      await pool.disconnectEndpoint(target, { force: true, lastWork })
      invalidateRemoteAgentsForEndpoint(sshTargetKey(target))
    }
    gateway.broadcastEvent('ssh.connection_changed')
    return { ok: true as const, forced: force === true }
  }

  /** Connected while any endpoint is, even when the workspace's own is not. */
  function status(asker?: Asker): SshStatus {
    const own = sshOf(asker).status()
    if (own.connected) return own
    const other = pool.findConnectedEndpoint()
    return other ? { ...other, connected: true } : { connected: false }
  }

  /** On the host itself: a forward must not follow the window to the next one. */
  async function portForwardAdd({ localPort, remoteHost, remotePort }: ForwardSpec, asker?: Asker) {
    try {
      const hostKey = sshTargetKey(folderOnHost('/', asker))
      const forward = await forwards.addForward(hostOf(asker), { localPort, remoteHost, remotePort, hostKey })
      return { ok: true as const, forward }
    } catch (error) {
      const errorCode = textOf(fieldsOf(error).code) || 'SSH_PORT_FORWARD_FAILED'
      return { ok: false as const, error: messageOf(error), errorCode }
    }
  }

  function folderOnHost(remotePath: string, asker?: Asker): SshTarget {
    const { host, port, username } = hostOf(asker).status()
    return {
      kind: 'ssh',
      host: host ?? '',
      port: port ?? 22,
      username: username ?? '',
      remotePath: normalizeRemotePath(remotePath),
    }
  }

  /** A NAS may show its folders over SFTP under other paths than its shell. A host without a shell is served over SFTP. */
  async function assertShellHas(path: string, asker?: Asker) {
    const ask = async () =>
      hostOf(asker).exec(`[ -d ${quote(path)} ] || echo missing`, null, SHELL_ANSWER_MS, { loginFiles: false })
    const answer = await ask().catch(() => null)
    if (answer?.stdout.trim() !== 'missing') return
    const message =
      `命令行里没有文件夹 ${path}：这台主机的 SFTP 显示另一套路径，命令、搜索、git 和撤回在那里都不能用。` +
      '请选择命令行里也有的文件夹'
    throw codedError('REMOTE_FOLDER_NOT_IN_SHELL', message)
  }

  async function useWorkspace(remotePath = '/') {
    await assertShellHas(normalizeRemotePath(remotePath))
    const view = chosenTarget(undefined)
      ? gateway.setWorkspace(folderOnHost(remotePath))
      : gateway.setSshWorkspace(remotePath)
    chosen.delete(undefined)
    return view
  }

  async function browse(remotePath = '/', asker?: Asker) {
    const host = hostOf(asker)
    const homeDir = startsAtRemoteHome(remotePath.trim()) ? await host.resolveHomeDir() : ''
    return host.browse(resolveRemotePath(remotePath || '/', '/', '/', homeDir))
  }

  /** For the agent, whose session need not be the shown one, and has no page that would store the binding. */
  async function useWorkspaceInSession(remotePath: string, sessionId: Asker) {
    // A slip of the pen would leave the session in a folder that is not there.
    const { path } = await browse(remotePath, sessionId)
    if (!sessionId) return useWorkspace(path)
    await assertShellHas(path, sessionId)
    const workspacePath = buildSshUri(folderOnHost(path, sessionId))
    chosen.delete(sessionId)
    if (sessionId === gateway.activeSessionId) gateway.setWorkspace(workspacePath)
    await bindSessionWorkspace(gateway, sessionId, workspacePath)
    gateway.broadcastEvent('session.workspace_changed', { sessionId })
    return gateway.getWorkspace(sessionId)
  }

  /** The names of the user's SSH configuration that one can connect to. It holds no secret. */
  function listTargets(asker?: Asker) {
    const blocks = getSshConfigBlocks()
    const names = new Set(blocks.flatMap(({ patterns }) => patterns.map(({ text }) => text.trim())))
    const configAliases = [...names]
      .filter((name) => name && !/[*?]/.test(name))
      .map((alias) => {
        const { hostName, user, port, proxyJump } = resolveHostConfig(blocks, alias)
        return { alias, hostName: hostName || alias, user, port: port || 22, viaJump: proxyJump }
      })
    const { connected, host, hostname, username } = status(asker)
    const workspace = workspaceOf(asker)
    const [workspaceKind, workspacePath] = [workspace?.kind ?? 'local', workspacePathForSession(workspace)]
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
    browse,
    home: async (asker?: Asker) => ({ ok: true as const, home: await hostOf(asker).resolveHomeDir() }),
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
