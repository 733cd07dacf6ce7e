// The one road on which the agent touches a machine: workspaces, permissions and the table of methods that act there.

import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { writeJsonFile } from '../foundation/base/json-file.ts'
import { messageOf, trimmed } from '../foundation/base/unknown-value.ts'
import { withTimeout } from '../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { CoreConfig } from '../foundation/core-client/core-protocol.ts'
import { zolvarDefaultWorkspaceDir } from '../foundation/home/agent-home.ts'
import { buildLlmHeadersFromConfig } from '../foundation/llm/llm-request.ts'
import { getAgentLimit } from '../foundation/settings/agent-limits.ts'
import { buildEmbeddingCoreConfig } from '../foundation/settings/embedding-core-config.ts'
import { loadModelSettings } from '../foundation/settings/model-settings.ts'
import type { CallScope } from '../foundation/workspace/target.ts'
import {
  formatWorkspaceDisplay,
  isSameSshTarget,
  normalizeRemotePath,
  parseWorkspaceInput,
  projectWorkspacePath,
  type SshEndpoint,
  type SshTarget,
  stripWorktreeSuffix,
  targetFromDisk,
  targetToDisk,
  type WorkspaceTarget,
  workspacePathForSession,
} from '../foundation/workspace/target.ts'
import type { BrowserService } from '../services/browser/browser-service.ts'
import type { ComputerService } from '../services/computer/computer-service.ts'
import { getRemoteAgentClient } from '../services/remote/remote-agent-client.ts'
import type { PortForwardManager } from '../services/ssh/port-forwards.ts'
import type { SshSession, SshStatus } from '../services/ssh/ssh-session-manager.ts'
import { createTurnUndoService, type TurnUndo } from '../services/undo/turn-undo.ts'
import { type GatewayEndpoint, resolveLocalGatewayEndpoint } from './endpoint.ts'
import type { RpcHandlerContext } from './handler-context.ts'
import type { RpcHandlers } from './handler-deps.ts'
import {
  type GatewayMethod,
  type GatewayParams,
  type GatewayResult,
  type InvokeOptions,
  invokeByName,
} from './methods.ts'
import { createRpcHandlers } from './rpc.ts'
import { GatewayRoots, type GatewayRootsOptions } from './sandbox/gateway-roots.ts'
import { createSocketServer, type GatewaySocketServer } from './socket-server.ts'
import { createWorkspaceWatches, type WorkspaceServices, type WorkspaceWatches } from './workspace-watches.ts'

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

type RemoteAgentInfoProvider = NonNullable<RpcHandlerContext['getRemoteAgentInfo']>
type RemoteAgentHealer = NonNullable<RpcHandlerContext['healRemoteAgentTransport']>

export interface GatewayOptions extends GatewayRootsOptions, WorkspaceServices {
  /** For frequent lines of little interest. */
  logDebug?: (line: string) => void
  ssh?: GatewaySsh | null
  rustCore?: CoreBridge | null
}

export interface GatewayEvent {
  event: string
  data: object
}

export interface WorkspaceView {
  kind: 'local' | 'ssh'
  workspacePath: string | null
  /** The project that the workspace belongs to; routing keeps the worktree. */
  displayPath: string
  sshConnected: boolean
  activeSessionId: string | null
  ssh?: Omit<SshTarget, 'kind'>
}

type Workspace = string | WorkspaceTarget | null | undefined

export class LocalGateway extends GatewayRoots {
  readonly endpoint: GatewayEndpoint
  readonly turnUndo: TurnUndo
  workspaceTarget: WorkspaceTarget | null = null
  browser: BrowserService | null = null
  computer: ComputerService | null = null
  ssh: GatewaySsh | null
  rustCore: CoreBridge | null
  sshPool: GatewaySshPool | null = null
  portForwardManager: PortForwardManager | null = null
  healRemoteAgentTransport: RemoteAgentHealer | null = null

  private readonly workspacePath: string
  private readonly listener: GatewaySocketServer
  private readonly watches: WorkspaceWatches
  private readonly eventSinks = new Set<(payload: GatewayEvent) => void>()
  private readonly table: ReturnType<typeof createRpcHandlers>
  private isStopped = false
  /** Kept between changes, because some calls ask once for each of many files. */
  private roots: { readable: string[]; writable: string[] } | null = null
  private getRemoteAgentInfo: RemoteAgentInfoProvider = () => null
  private getLeasedSessionIds: () => string[] = () => []
  private remoteDisconnectGuard: ((kind: string) => boolean) | null = null
  private configuring: Promise<void> | null = null
  private configurationChanged = false

  constructor(options: GatewayOptions) {
    super(options)
    this.workspacePath = join(this.userDataPath, 'workspace.json')
    this.ssh = options.ssh ?? null
    this.rustCore = options.rustCore ?? null
    this.endpoint = resolveLocalGatewayEndpoint({ userDataPath: this.userDataPath })
    this.turnUndo = createTurnUndoService({
      userDataPath: this.userDataPath,
      maxStack: () => getAgentLimit('maxUndoSteps', this.userDataPath), // asked at every trim
    })
    this.watches = createWorkspaceWatches(options, {
      userDataPath: this.userDataPath,
      log: this.log,
      logDebug: options.logDebug ?? (() => {}),
      getWorkspaceRoot: () => this._currentLocalRoot() ?? this.workspaceRoot,
      getWatchedTargets: () => [
        this.getEffectiveWorkspaceTarget(),
        ...this.getLeasedSessionIds().map((sessionId) => this.getSessionWorkspaceTarget(sessionId)),
      ],
      mayRunPrograms: () => this.permissions.hostControl && this.permissions.shellExec,
      isSshConnected: (target) => this._sshConnectedForTarget(target),
      getSshManager: (target) => this.getSshManagerForTarget(target) ?? this.ssh,
      getRustCore: () => this.rustCore,
      publish: (event, data) => this.broadcastEvent(event, data),
    })
    this.table = createRpcHandlers(this._handlerContext())
    this.invokeRpc = this.invokeRpc.bind(this) // it is handed around as a plain function
    this.listener = createSocketServer({
      endpoint: this.endpoint,
      userDataPath: this.userDataPath,
      log: this.log,
      getHandlers: () => this.handlers,
      invokeRpc: (method, params) => invokeByName(this, method, params),
    })
  }

  // ---- Services that only the desktop has ----------------------------------------------------------------------

  setSshConnectionPool(pool: GatewaySshPool) {
    this.sshPool = pool
  }

  setPortForwardManager(manager: PortForwardManager) {
    this.portForwardManager = manager
  }

  setRemoteAgentInfoProvider(provider: RemoteAgentInfoProvider) {
    this.getRemoteAgentInfo = provider
  }

  setHealRemoteAgentTransport(heal: RemoteAgentHealer) {
    this.healRemoteAgentTransport = heal
  }

  setLeasedSessionIdsProvider(provider: () => string[]) {
    this.getLeasedSessionIds = provider
  }

  /** May veto that the SSH connection is dropped when a local workspace is chosen. */
  setRemoteDisconnectGuard(guard: ((kind: string) => boolean) | null) {
    this.remoteDisconnectGuard = guard
  }

  setSshManager(ssh: GatewaySsh) {
    this.ssh = ssh
  }

  setBrowser(browser: BrowserService) {
    this.browser = browser
  }

  setComputer(computer: ComputerService) {
    this.computer = computer
  }

  setRustCore(rustCore: CoreBridge | null) {
    this.rustCore = rustCore
    this._refreshHandlers()
  }

  getSshManagerForTarget(target: WorkspaceTarget | null | undefined): SshSession | null {
    if (target?.kind !== 'ssh' || !this.sshPool) return null
    return this.sshPool.getConnectedManager(target) ?? this.sshPool.getManagerForTarget(target)
  }

  _sshConnectedForTarget(target = this.getEffectiveWorkspaceTarget()): boolean {
    if (target?.kind !== 'ssh') return false
    if (this.sshPool)
      return this.sshPool.isConnected(target) || isSameSshTarget(this.sshPool.findConnectedEndpoint(target), target)
    const status = this.ssh?.status()
    return status?.connected === true && isSameSshTarget(status, target)
  }

  // ---- Events --------------------------------------------------------------------------------------------------

  /** Returns the function that ends the subscription. */
  onEvent(sink: (payload: GatewayEvent) => void): () => void {
    this.eventSinks.add(sink)
    return () => void this.eventSinks.delete(sink)
  }

  broadcastEvent(event: string, data: object | null = {}) {
    const payload = { event, data: data ?? {} }
    for (const sink of [this.listener.publish, ...this.eventSinks]) {
      try {
        sink(payload)
      } catch (error) {
        this.log(`gateway event sink failed: ${messageOf(error)}`)
      }
    }
  }

  // ---- Workspaces ----------------------------------------------------------------------------------------------

  /** What the window shows. The global workspace never stands in for a session that has none. */
  getEffectiveWorkspaceTarget(): WorkspaceTarget | null {
    return this.activeSessionId ? this.getSessionWorkspaceTarget(this.activeSessionId) : this.workspaceTarget
  }

  getSessionWorkspaceTarget(sessionId: string | null | undefined): WorkspaceTarget | null {
    return this.sessionWorkspaceTargets.get(trimmed(sessionId)) ?? null
  }

  getSessionWorkspacePath(sessionId: string | null | undefined): string | null {
    return workspacePathForSession(this.getSessionWorkspaceTarget(sessionId))
  }

  getWorkspaceTarget(sessionId?: string | null): WorkspaceTarget | null {
    return this.getSessionWorkspaceTarget(sessionId) ?? this.getEffectiveWorkspaceTarget()
  }

  getWorkspace(sessionId?: string | null): WorkspaceView {
    const target = this.getWorkspaceTarget(sessionId)
    const { activeSessionId } = this
    if (!target) return { kind: 'local', workspacePath: null, displayPath: '', sshConnected: false, activeSessionId }
    const workspacePath = workspacePathForSession(target)
    if (target.kind === 'local') {
      const displayPath = projectWorkspacePath(target.path) || target.path
      return { kind: 'local', workspacePath, displayPath, sshConnected: false, activeSessionId }
    }
    const { host, port, username, remotePath } = target
    const sshConnected = this._sshConnectedForTarget(target)
    const project = { ...target, remotePath: projectWorkspacePath(normalizeRemotePath(remotePath)) }
    return {
      kind: 'ssh',
      workspacePath,
      displayPath: formatWorkspaceDisplay(project, { connected: sshConnected }),
      sshConnected,
      activeSessionId,
      ssh: { host, port, username, remotePath },
    }
  }

  /** Loads the binding of a session that this process has not met. */
  async hydrateSessionWorkspaceContext(sessionId: string | null | undefined): Promise<void> {
    const id = trimmed(sessionId)
    if (!id || this.sessionWorkspaceTargets.has(id)) return
    try {
      const read = this.table.handlers['memory.session_get']
      const row = (await read?.({ sessionId: id })) as { workspacePath?: string | null } | null | undefined
      // The session may have been bound while its row was read.
      if (row?.workspacePath && !this.sessionWorkspaceTargets.has(id))
        this.setSessionWorkspaceContext(id, row.workspacePath)
    } catch {
      // without a core or a row the session has no workspace
    }
  }

  /** Binds a session to a workspace, or to none. */
  setSessionWorkspaceContext(sessionId: string | null | undefined, workspacePath?: Workspace) {
    const id = trimmed(sessionId)
    if (!id) return
    this._storeSessionWorkspaceTarget(id, workspacePath ? parseWorkspaceInput(workspacePath) : null)
    this._refreshHandlers()
    if (id === this.activeSessionId) this.watches.sync()
  }

  /** The only writer of the bindings. */
  _storeSessionWorkspaceTarget(sessionId: string, target: WorkspaceTarget | null) {
    if (!target) this.sessionWorkspaceTargets.delete(sessionId)
    else if (!isRepositoryOfWorktree(target, this.getSessionWorkspaceTarget(sessionId)))
      this.sessionWorkspaceTargets.set(sessionId, { ...target })
  }

  /** The caller has loaded the session's binding. */
  setActiveSession(sessionId: string | null | undefined): WorkspaceView {
    const previous = this.activeSessionId
    this.activeSessionId = trimmed(sessionId) || null
    if (previous && previous !== this.activeSessionId) this.sandboxApprovals.clearSession(previous) // another task
    this._refreshHandlers()
    this.watches.sync()
    const target = this.getEffectiveWorkspaceTarget()
    if (target?.kind === 'local') this.watches.notifyWorkspaceOpened(target.path)
    return this.getWorkspace()
  }

  /** Sets the global workspace, and with it that of the session that the window shows. */
  setWorkspace(input?: Workspace): WorkspaceView {
    const target = input ? parseWorkspaceInput(input) : null
    if (target?.kind === 'local') this._disconnectOtherRemoteKinds('local')
    this._setGlobalWorkspace(target?.kind === 'ssh' ? this._withConnectedEndpoint(target) : target, {
      mirror: !!input, // without an input the session keeps its workspace
    })
    if (target?.kind === 'local') this.watches.notifyWorkspaceOpened(target.path)
    return this.getWorkspace()
  }

  setLocalWorkspace(path?: string | null): WorkspaceView {
    if (!path) this._disconnectOtherRemoteKinds('local')
    return this.setWorkspace(path)
  }

  /** Moves to another folder of the SSH host that is connected. */
  setSshWorkspace(remotePath = '/'): WorkspaceView {
    const endpoint = this._connectedSshEndpoint()
    if (!endpoint?.host || !endpoint.username) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接')
    const { host, port, username } = endpoint
    const target = { kind: 'ssh' as const, host, port: Number(port) || 22, username }
    this._setGlobalWorkspace({ ...target, remotePath: normalizeRemotePath(remotePath) }, { mirror: true })
    return this.getWorkspace()
  }

  _setGlobalWorkspace(target: WorkspaceTarget | null, { mirror }: { mirror: boolean }) {
    this._dropPortForwardsForWorkspaceChange(target)
    this.workspaceTarget = target
    this.workspaceRoot = target?.kind === 'local' ? target.path : null
    this._persistWorkspaceTarget()
    if (mirror && this.activeSessionId) this._storeSessionWorkspaceTarget(this.activeSessionId, target)
    this._refreshHandlers()
    this.watches.sync()
  }

  _connectedSshEndpoint(): Partial<SshStatus> | null {
    if (this.workspaceTarget?.kind === 'ssh' && this._sshConnectedForTarget(this.workspaceTarget))
      return this.workspaceTarget
    const status = this.sshPool ? this.sshPool.getLastConnectedManager()?.status() : this.ssh?.status()
    if (status?.connected) return status
    return this.sshPool?.findConnectedEndpoint() ?? null
  }

  _withConnectedEndpoint(target: SshTarget): SshTarget {
    const status = this.ssh?.status()
    if (!status?.connected || !isSameSshTarget(status, target)) return target
    const { host, port = target.port, username } = status
    return { ...target, host: host ?? target.host, port, username: username ?? target.username }
  }

  /** Forwards serve previews of the current remote workspace; another folder of the host keeps them. */
  _dropPortForwardsForWorkspaceChange(next: WorkspaceTarget | null) {
    const manager = this.portForwardManager
    if (!manager || this.workspaceTarget?.kind !== 'ssh') return
    if (next?.kind === 'ssh' && isSameSshTarget(next, this.workspaceTarget)) return
    queueMicrotask(async () => {
      try {
        await manager.removeAll()
      } catch (error) {
        this.log(`port forward cleanup: ${messageOf(error)}`)
      }
    })
  }

  _disconnectOtherRemoteKinds(kind: WorkspaceTarget['kind']) {
    if (kind === 'ssh' || !this.ssh || this.remoteDisconnectGuard?.('ssh')) return
    this.ssh.disconnect().catch((error) => this.log(`ssh disconnect: ${messageOf(error)}`))
  }

  _persistWorkspaceTarget() {
    if (!this.workspaceTarget) return this._deleteWorkspaceFile()
    writeJsonFile(this.workspacePath, targetToDisk(this.workspaceTarget))
  }

  _deleteWorkspaceFile() {
    try {
      rmSync(this.workspacePath, { force: true })
    } catch {
      // a file that stays is read again at the next start
    }
  }

  _loadWorkspaceFromDisk() {
    let target: WorkspaceTarget | null
    try {
      target = targetFromDisk(JSON.parse(readFileSync(this.workspacePath, 'utf8')))
    } catch {
      return // no global workspace yet, or an unreadable file
    }
    if (target?.kind === 'local' && !existsSync(target.path)) {
      this.log(`全局工作空间目录已不存在，重置为默认: ${target.path}`)
      this._deleteWorkspaceFile()
      target = null
    }
    this.workspaceTarget = target
    this.workspaceRoot = target?.kind === 'local' ? target.path : null
  }

  /** After a lease on a remote workspace has changed. */
  syncWorkspaceDiagnosticsWatch() {
    this.watches.syncDiagnostics()
  }

  // ---- The core's configuration --------------------------------------------------------------------------------

  /** One configuration is under way at a time. Whoever asks meanwhile waits for the state that is current then. */
  _syncRustCoreConfig(): Promise<void> {
    if (!this.rustCore) return Promise.resolve()
    this.configurationChanged = true
    this.configuring ??= this._configureCore().finally(() => {
      this.configuring = null
      if (this.configurationChanged) void this._syncRustCoreConfig()
      else void this.syncRemoteIndexCoreConfig()
    })
    return this.configuring
  }

  async _configureCore() {
    let sentTo: CoreBridge | null = null
    let sent = ''
    while (this.configurationChanged && this.rustCore) {
      this.configurationChanged = false
      try {
        const config = this._buildCoreConfig()
        const text = JSON.stringify(config)
        if (sentTo === this.rustCore && sent === text) return
        sentTo = this.rustCore
        sent = text
        await sentTo.configure(config)
      } catch (error) {
        this.log(`zolvar-core configure: ${messageOf(error)}`)
      }
    }
  }

  _buildCoreConfig(): CoreConfig {
    const settings = loadModelSettings(this.userDataPath)
    return {
      data_dir: this.userDataPath,
      workspace_roots: this._currentRoots().readable,
      embedding: buildEmbeddingCoreConfig(settings, { userData: this.userDataPath }),
      llm: {
        baseUrl: settings.baseUrl ?? '',
        apiKey: settings.apiKey ?? '',
        textModel: settings.textModel ?? '',
        headers: buildLlmHeadersFromConfig(settings),
        authMode: String(settings.authMode ?? '').trim(),
      },
    }
  }

  /** Gives the index core of a connected SSH host the same embedding settings. */
  async syncRemoteIndexCoreConfig(): Promise<unknown> {
    return this.table.handlers['index.remote_sync_configure']()
  }

  // ---- Calls ---------------------------------------------------------------------------------------------------

  /** Null after `stop`. */
  get handlers(): RpcHandlers | null {
    return this.isStopped ? null : this.table.handlers
  }

  /** After each change of what a call may reach. */
  _refreshHandlers() {
    this.roots = null
    void this._syncRustCoreConfig()
  }

  _currentRoots() {
    this.roots ??= { readable: this._collectReadRoots(), writable: this._collectWritableRoots() }
    return this.roots
  }

  _handlerContext(): RpcHandlerContext {
    return {
      userDataPath: this.userDataPath,
      sandbox: this.sandbox,
      turnUndo: this.turnUndo,
      ...this.watches.services,
      getPermissions: () => this.getPermissions(),
      getReadRoots: () => this._currentRoots().readable,
      getWritableRoots: () => this._currentRoots().writable,
      getDefaultCwd: () => (!this.activeSessionId && this.workspaceRoot) || zolvarDefaultWorkspaceDir(),
      getCore: () => this.rustCore,
      getSsh: () => this.ssh,
      getBrowser: () => this.browser,
      getComputer: () => this.computer,
      getPortForwards: () => this.portForwardManager,
      setSessionWorkspaceContext: (sessionId, path) => this.setSessionWorkspaceContext(sessionId, path),
      getWorkspaceTarget: () => this.getEffectiveWorkspaceTarget(),
      getSessionWorkspaceTarget: (sessionId) => this.getSessionWorkspaceTarget(sessionId),
      getSshManagerForTarget: (target) => this.getSshManagerForTarget(target),
      isSshTargetConnected: (target) => this._sshConnectedForTarget(target),
      getRemoteAgentInfo: (scope) => this.getRemoteAgentInfo(scope),
      getRemoteAgentClient,
      healRemoteAgentTransport: (options) => this.healRemoteAgentTransport?.(options) ?? null,
    }
  }

  /** The handler's own result or failure. With a time-out the handler runs on and its late result is dropped. */
  async invokeRpc<M extends GatewayMethod>(
    method: M,
    params: GatewayParams<M>,
    { timeoutMs }: InvokeOptions = {},
  ): Promise<GatewayResult<M>> {
    const { handlers, runWithCallContext } = this.table
    const handler = handlers[method] as ((params: object) => Promise<GatewayResult<M>>) | undefined
    if (!handler) throw codedError('UNKNOWN_METHOD', `未知 RPC: ${method}`)
    const given = params && typeof params === 'object' ? params : {}
    const { sessionId, runWorkspaceRoot } = given as Partial<CallScope>
    const id = trimmed(sessionId)
    if (id && !this.sessionWorkspaceTargets.has(id)) await this.hydrateSessionWorkspaceContext(id)
    const result = runWithCallContext({ sessionId, runWorkspaceRoot }, () => handler(given))
    return withTimeout(result, timeoutMs, {
      message: `RPC 超时: ${method} (>${timeoutMs}ms)`,
      code: 'RPC_TIMEOUT',
      unref: true,
    })
  }

  // ---- Start and stop ------------------------------------------------------------------------------------------

  getInfo() {
    const { endpoint } = this
    const isTcp = endpoint.transport === 'tcp'
    return {
      transport: endpoint.transport,
      path: isTcp ? null : endpoint.path,
      host: isTcp ? endpoint.host : null,
      port: isTcp ? endpoint.port : null,
      url: isTcp ? `ws://${endpoint.host}:${endpoint.port}` : null,
      /** Calls in this process don't depend on the listener. */
      rpcReady: !this.isStopped,
      listening: this.listener.isListening(),
      token: this.listener.getToken(),
      permissions: this.getPermissions(),
      workspace: this.getWorkspace(),
    }
  }

  start() {
    if (this.listener.isOpen()) return
    this.isStopped = false
    mkdirSync(resolve(this.readableDir), { recursive: true })
    this._loadWorkspaceFromDisk()
    this._refreshHandlers()
    this.watches.sync()
    this.listener.start()
  }

  /** Has stopped when it returns, while running calls finish. The promise waits until finished turns can be undone later. */
  async stop(): Promise<void> {
    this.listener.stop()
    this.eventSinks.clear()
    this.isStopped = true
    this.watches.stop()
    await this.turnUndo.flush()
  }
}

/** A session that works in its own worktree on a host keeps it when the repository of that worktree is written back. */
function isRepositoryOfWorktree(next: WorkspaceTarget, current: WorkspaceTarget | null): boolean {
  if (next.kind !== 'ssh' || current?.kind !== 'ssh' || !isSameSshTarget(next, current)) return false
  const repositoryOf = (path: string) => normalizeRemotePath(stripWorktreeSuffix(normalizeRemotePath(path)))
  const here = normalizeRemotePath(current.remotePath)
  const there = normalizeRemotePath(next.remotePath)
  return here !== there && repositoryOf(here) === there && repositoryOf(there) === there
}
