// The one road on which the agent touches a machine: workspaces, permissions and the table of methods that act there.

import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { messageOf, trimmed } from '../foundation/base/unknown-value.ts'
import { withTimeout } from '../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import { zolvarDefaultWorkspaceDir } from '../foundation/home/agent-home.ts'
import { getAgentLimit } from '../foundation/settings/agent-limits.ts'
import { type CallScope, workspacePathForSession } from '../foundation/workspace/target.ts'
import type { BrowserService } from '../services/browser/browser-service.ts'
import type { ComputerService } from '../services/computer/computer-service.ts'
import { getRemoteAgentClient } from '../services/remote/remote-agent-client.ts'
import type { PortForwardManager } from '../services/ssh/port-forwards.ts'
import { createTurnUndoService } from '../services/undo/turn-undo.ts'
import { createCoreConfigSync } from './core-config.ts'
import { resolveLocalGatewayEndpoint } from './endpoint.ts'
import type { RpcHandlerContext } from './handler-context.ts'
import {
  type GatewayMethod,
  type GatewayParams,
  type GatewayResult,
  type InvokeOptions,
  invokeByName,
} from './methods.ts'
import { createRpcHandlers } from './rpc.ts'
import { createGatewayRoots, type GatewayRootsOptions } from './sandbox/gateway-roots.ts'
import { createSandboxApprovals, type SandboxApprovalChannel } from './sandbox/sandbox-approvals.ts'
import { createSocketServer } from './socket-server.ts'
import { createWorkspaceSsh } from './ssh/workspace-ssh.ts'
import { createWorkspaceWatches, type WorkspaceServices } from './workspace-watches.ts'
import { createWorkspaces } from './workspaces.ts'

type RemoteAgentInfoProvider = NonNullable<RpcHandlerContext['getRemoteAgentInfo']>
type RemoteAgentHealer = RpcHandlerContext['healRemoteAgentTransport']

/** The methods that work on the host of an SSH workspace. The records of undo are on this machine. */
const USES_HOST =
  /^(?:artifact|computer|fs|host|lsp|scm|undo)\.(?!open_turn|can_rollback|rollback_commit|session_clear)/

export interface GatewayOptions extends GatewayRootsOptions, WorkspaceServices {
  /** For frequent lines of little interest. */
  logDebug?: (line: string) => void
  requestSandboxApproval?: SandboxApprovalChannel | null
  /** Names the stranger's turn in which a session is. Empty while it works for the user. */
  getSessionAsker?: (sessionId: string) => string
  coreBridge?: CoreBridge | null
}

export interface GatewayEvent {
  event: string
  data: object
}

export type LocalGateway = ReturnType<typeof createLocalGateway>

export function createLocalGateway(options: GatewayOptions) {
  const { userDataPath, readableDir, log = () => {}, logDebug = () => {} } = options
  const endpoint = resolveLocalGatewayEndpoint({ userDataPath })
  const eventSinks = new Set<(payload: GatewayEvent) => void>()
  let isStopped = false
  let core = options.coreBridge ?? null

  // What only the desktop has.
  let browser: BrowserService | null = null
  let computer: ComputerService | null = null
  let portForwards: PortForwardManager | null = null
  let getRemoteAgentInfo: RemoteAgentInfoProvider = () => null
  let healRemoteAgentTransport: RemoteAgentHealer = () => null
  let awaitHost: RpcHandlerContext['awaitHost'] = async () => {}
  let getLeasedSessionIds = (): string[] => []

  const turnUndo = createTurnUndoService({
    userDataPath,
    maxStack: () => getAgentLimit('maxUndoSteps', userDataPath), // asked at every trim
  })
  const approvals = createSandboxApprovals({
    request: options.requestSandboxApproval,
    getAsker: options.getSessionAsker,
    log,
  })
  const ssh = createWorkspaceSsh(log)
  const watches = createWorkspaceWatches(options, {
    userDataPath,
    log,
    logDebug,
    getWorkspaceRoot: () => workspaces.getShownFolder() ?? workspaces.getGlobalFolder(),
    getWatchedTargets: () => [
      workspaces.getEffectiveTarget(),
      ...getLeasedSessionIds().map((sessionId) => workspaces.getSessionTarget(sessionId)),
    ],
    mayRunPrograms() {
      const { hostControl, shellExec } = roots.getPermissions()
      return hostControl && shellExec
    },
    isSshConnected: ssh.isConnected,
    getSshManager: (target) => ssh.getManager(target) ?? ssh.getFollowing(),
    getCore: () => core,
    publish: broadcastEvent,
  })
  const workspaces = createWorkspaces({
    userDataPath,
    log,
    ssh,
    watches,
    approvals,
    getPortForwards: () => portForwards,
    onChange: onReachChanged,
  })
  const roots = createGatewayRoots(options, { workspaces, approvals, onChange: onReachChanged })
  const { handlers, runWithCallContext, awaitHostOfCall, runAsCommandOfTurn, expectCommand } = createRpcHandlers({
    userDataPath,
    sandbox: roots.sandbox,
    turnUndo,
    ...watches.services,
    getPermissions: roots.getPermissions,
    getReadRoots: roots.getReadRoots,
    getWritableRoots: roots.getWritableRoots,
    getDefaultCwd: () => (!workspaces.getShownSession() && workspaces.getGlobalFolder()) || zolvarDefaultWorkspaceDir(),
    getCore: () => core,
    getSsh: ssh.getFollowing,
    getBrowser: () => browser,
    getComputer: () => computer,
    getPortForwards: () => portForwards,
    setSessionWorkspaceContext: workspaces.bind,
    getWorkspaceTarget: workspaces.getEffectiveTarget,
    getSessionWorkspaceTarget: workspaces.getSessionTarget,
    getSshManagerForTarget: ssh.getManager,
    isSshTargetConnected: ssh.isConnected,
    publish: broadcastEvent,
    awaitHost: (...call) => awaitHost(...call),
    getRemoteAgentInfo: (scope) => getRemoteAgentInfo(scope),
    getRemoteAgentClient,
    healRemoteAgentTransport: (request) => healRemoteAgentTransport(request),
  })
  /** Gives the index core of a connected SSH host the same embedding settings. */
  const syncRemoteIndexCoreConfig = () => handlers['index.remote_sync_configure']()
  const syncCoreConfig = createCoreConfigSync({
    userDataPath,
    log,
    getCore: () => core,
    getReadRoots: roots.getReadRoots,
    onConfigured: () => void syncRemoteIndexCoreConfig(),
  })
  const listener = createSocketServer({
    endpoint,
    userDataPath,
    log,
    getHandlers: () => (isStopped ? null : handlers),
    invokeRpc: (method, params) => invokeByName({ invokeRpc }, method, params),
  })

  function onReachChanged() {
    roots.forgetRoots()
    void syncCoreConfig()
  }

  function broadcastEvent(event: string, data: object | null = {}) {
    const payload = { event, data: data ?? {} }
    for (const sink of [listener.publish, ...eventSinks]) {
      try {
        sink(payload)
      } catch (error) {
        log(`gateway event sink failed: ${messageOf(error)}`)
      }
    }
  }

  /** Loads the binding of a session that this process has not met. */
  async function hydrateSessionWorkspaceContext(sessionId: string | null | undefined): Promise<void> {
    const id = trimmed(sessionId)
    if (!id || workspaces.isBound(id)) return
    try {
      const row = await handlers['memory.session_get']({ sessionId: id })
      // The session may have been bound while its row was read.
      if (row?.workspacePath && !workspaces.isBound(id)) workspaces.bind(id, row.workspacePath)
    } catch {
      // without a core or a row the session has no workspace
    }
  }

  /** The handler's own result or failure. With a time-out the handler runs on and its late result is dropped. */
  async function invokeRpc<M extends GatewayMethod>(
    method: M,
    params: GatewayParams<M>,
    { timeoutMs, byUser = false }: InvokeOptions = {},
  ): Promise<GatewayResult<M>> {
    const handler = handlers[method] as ((params: object) => Promise<GatewayResult<M>>) | undefined
    if (!handler) throw codedError('UNKNOWN_METHOD', `未知 RPC: ${method}`)
    const given = params && typeof params === 'object' ? params : {}
    const { sessionId, runWorkspaceRoot } = given as Partial<CallScope>
    const id = trimmed(sessionId)
    if (id && !workspaces.isBound(id)) await hydrateSessionWorkspaceContext(id)
    const run = async () => {
      if (USES_HOST.test(method)) await awaitHostOfCall(given)
      return handler(given)
    }
    const result = runWithCallContext({ sessionId, runWorkspaceRoot }, run, byUser)
    return withTimeout(result, timeoutMs, {
      message: `RPC 超时: ${method} (>${timeoutMs}ms)`,
      code: 'RPC_TIMEOUT',
      unref: true,
    })
  }

  function getInfo() {
    const isTcp = endpoint.transport === 'tcp'
    return {
      transport: endpoint.transport,
      path: isTcp ? null : endpoint.path,
      host: isTcp ? endpoint.host : null,
      port: isTcp ? endpoint.port : null,
      url: isTcp ? `ws://${endpoint.host}:${endpoint.port}` : null,
      /** Calls in this process don't depend on the listener. */
      rpcReady: !isStopped,
      listening: listener.isListening(),
      token: listener.getToken(),
      permissions: roots.getPermissions(),
      workspace: workspaces.getView(),
    }
  }

  function start() {
    if (listener.isOpen()) return
    isStopped = false
    mkdirSync(resolve(readableDir), { recursive: true })
    workspaces.load()
    onReachChanged()
    watches.sync()
    listener.start()
  }

  /** Has stopped when it returns, while running calls finish. The promise waits until finished turns can be undone later. */
  async function stop(): Promise<void> {
    isStopped = true
    listener.stop()
    eventSinks.clear()
    watches.stop()
    await turnUndo.flush()
  }

  return {
    userDataPath,
    endpoint,
    turnUndo,
    invokeRpc,
    /** For a tool that is none of the gateway's and may change any file: taking the turn back then looks for its work. */
    runAsCommandOfTurn: <T>(sessionId: string | undefined, run: () => Promise<T>): Promise<T> =>
      runWithCallContext({ sessionId }, () => runAsCommandOfTurn(sessionId ?? null, null, run)),
    /** The session's turn has begun to work. What its first command has to wait for can be done meanwhile. */
    expectCommand: (sessionId: string) => runWithCallContext({ sessionId }, () => expectCommand(sessionId)),
    getInfo,
    start,
    stop,

    broadcastEvent,
    /** Returns the function that ends the subscription. */
    onEvent(sink: (payload: GatewayEvent) => void): () => void {
      eventSinks.add(sink)
      return () => void eventSinks.delete(sink)
    },

    // ---- Workspaces ----

    /** The session that the window shows. */
    get activeSessionId() {
      return workspaces.getShownSession()
    },
    setActiveSession: workspaces.show,
    getEffectiveWorkspaceTarget: workspaces.getEffectiveTarget,
    getSessionWorkspaceTarget: workspaces.getSessionTarget,
    getSessionWorkspacePath: (sessionId: string | null | undefined) =>
      workspacePathForSession(workspaces.getSessionTarget(sessionId)),
    getWorkspaceTarget: workspaces.getTarget,
    getWorkspace: workspaces.getView,
    setWorkspace: workspaces.set,
    setLocalWorkspace: workspaces.setLocal,
    setSshWorkspace: workspaces.setRemote,
    hydrateSessionWorkspaceContext,
    setSessionWorkspaceContext: workspaces.bind,
    /** After a lease on a remote workspace has changed. */
    syncWorkspaceDiagnosticsWatch: watches.syncDiagnostics,

    // ---- Permissions and the sandbox ----

    sandbox: roots.sandbox,
    getPermissions: roots.getPermissions,
    setPermissions: roots.setPermissions,
    getSandboxMode: roots.getSandboxMode,
    getSandboxState: roots.getSandboxState,
    sandboxGuard: roots.sandbox.guard,
    /** Without a channel every question is refused. */
    setSandboxApprovalChannel: approvals.setRequest,
    /** For an answer that comes after the question has run out: it counts for the agent's next attempt. */
    applyLateSandboxApproval: (requestId: string, decision: { granted?: unknown } | null | undefined) =>
      approvals.resolveLater(requestId, decision?.granted === true),

    // ---- Services that start later, or run only in the desktop ----

    /** Resolves when the core has the current settings. */
    syncCoreConfig,
    syncRemoteIndexCoreConfig,
    setCore(bridge: CoreBridge | null) {
      core = bridge
      void syncCoreConfig()
    },
    getSshManagerForTarget: ssh.getManager,
    setSshManager: ssh.setFollowing,
    setSshConnectionPool: ssh.setPool,
    /** May veto that the SSH connection is dropped when a local workspace is chosen. */
    setRemoteDisconnectGuard: ssh.setDisconnectGuard,
    setPortForwardManager(manager: PortForwardManager) {
      portForwards = manager
    },
    setRemoteAgentInfoProvider(provider: RemoteAgentInfoProvider) {
      getRemoteAgentInfo = provider
    },
    setHostWait(wait: RpcHandlerContext['awaitHost']) {
      awaitHost = wait
    },
    setHealRemoteAgentTransport(heal: RemoteAgentHealer) {
      healRemoteAgentTransport = heal
    },
    setLeasedSessionIdsProvider(provider: () => string[]) {
      getLeasedSessionIds = provider
    },
    setBrowser(service: BrowserService) {
      browser = service
    },
    setComputer(service: ComputerService) {
      computer = service
    },
  }
}
