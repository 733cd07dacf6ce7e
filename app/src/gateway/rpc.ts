// The gateway's handler table: what every namespace of methods is built from, and how the namespaces are joined.

import { resolve } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { DirEntry } from '../foundation/core-client/core-protocol.ts'
import type { CallScope, WorkspaceTarget } from '../foundation/workspace/target.ts'
import type { BrowserService } from '../services/browser/browser-service.ts'
import type { ComputerService } from '../services/computer/computer-service.ts'
import type { FileReadResult, RemoteFs } from '../services/files/remote-fs.ts'
import type { GlobOptions, GlobResult, GrepOptions, GrepResult } from '../services/files/search.ts'
import type { IncrementalScheduler } from '../services/index/incremental-scheduler.ts'
import type { LspDiagnosticsService } from '../services/lsp/diagnostics/diagnostics-service.ts'
import type {
  GetRemoteAgentClient,
  RemoteAgentHealResult,
  RemoteAgentInfo,
} from '../services/remote/remote-agent-client.ts'
import type { PortForwardManager } from '../services/ssh/port-forwards.ts'
import type { SshSession } from '../services/ssh/ssh-session-manager.ts'
import type { TurnUndo } from '../services/undo/turn-undo.ts'
import { createUndoCapture, type UndoCapture } from '../services/undo/undo-capture.ts'
import { createAllowedFileRead } from './allowed-file-read.ts'
import { createCallScope } from './call-scope.ts'
import { type CoreCalls, createCoreCalls } from './core-calls.ts'
import { createAgentHandlers } from './handlers/agent.ts'
import { createArtifactHandlers } from './handlers/artifact.ts'
import { createBrowserHandlers } from './handlers/browser/browser.ts'
import { createCodebaseHandlers } from './handlers/codebase.ts'
import { createComputerHandlers } from './handlers/computer.ts'
import { createDiagnosticsHandlers } from './handlers/diagnostics.ts'
import { createFsHandlers } from './handlers/fs.ts'
import { createGraphHandlers } from './handlers/graph.ts'
import { createHostHandlers } from './handlers/host.ts'
import { createIndexRemoteHandlers } from './handlers/index-remote.ts'
import { createLspQueryHandlers } from './handlers/lsp-query.ts'
import { createLspWorkspaceHandlers } from './handlers/lsp-workspace.ts'
import { createMemoryHandlers } from './handlers/memory.ts'
import { createModelHandlers } from './handlers/model.ts'
import { createPermissionsHandlers } from './handlers/permissions.ts'
import { createScmHandlers } from './handlers/scm.ts'
import { createSearchHandlers } from './handlers/search.ts'
import { createSpeechHandlers } from './handlers/speech.ts'
import { createSymbolReadHandlers } from './handlers/symbol-read.ts'
import { createUndoHandlers } from './handlers/undo.ts'
import { createWebHandlers } from './handlers/web.ts'
import { createWorkspaceHandlers } from './handlers/workspace.ts'
import { createIndexAccess, type IndexAccess, type IndexMemory } from './index/index-access.ts'
import { createCallWriteCheck, createSessionSandbox, type RemoteSandboxScope } from './sandbox/call-write-check.ts'
import type { GatewaySandbox } from './sandbox/gateway-roots.ts'
import type { HostPermissions } from './sandbox/host-permissions.ts'
import { listSidecarDirAt, readSidecarFileAt, type SidecarFileRead } from './sidecar-files.ts'

/** A map from full dotted method names to handlers. Each handler states the parameters that it reads. */
export type RpcHandlers = Record<string, (params: never) => Promise<unknown>>

/** What the gateway hands over each time it builds the table. A service that this program does not run is null. */
export interface RpcHandlerContext {
  allowedReadRoots: string[]
  writableRoots: string[]
  permissions: HostPermissions
  sandbox: GatewaySandbox
  /** A folder of this machine. */
  defaultCwd: string | null
  /** Where a session without a workspace works: never in the folder of another session. */
  unboundSessionCwd?: string | null
  userDataPath: string
  rustCore: CoreBridge | null
  ssh: SshSession | null
  browser?: BrowserService | null
  portForwardManager?: PortForwardManager | null
  computer?: ComputerService | null
  turnUndo: TurnUndo
  setSessionWorkspaceContext(sessionId: string, workspacePath: string | null): void
  getWorkspaceTarget(): WorkspaceTarget | null
  getSessionWorkspaceTarget(sessionId: string): WorkspaceTarget | null
  getSshManagerForTarget(target: WorkspaceTarget): SshSession | null
  isSshTargetConnected?(target: WorkspaceTarget): boolean
  getRemoteAgentInfo?(scope: { target: WorkspaceTarget | null; sessionId: string | null }): RemoteAgentInfo | null
  getRemoteAgentClient: GetRemoteAgentClient
  healRemoteAgentTransport?: ((options: { reason?: string }) => Promise<RemoteAgentHealResult>) | null
  /** Of this machine. */
  lspDiagnostics?: LspDiagnosticsService | null
  /** Of the machine that a workspace lies on. */
  lspDiagnosticsOf?(target: WorkspaceTarget | null): LspDiagnosticsService | null
  /** On every machine. */
  forgetDiagnostics?(): void
  indexMemory: IndexMemory
  graphIncremental?: IncrementalScheduler | null
  codebaseIncremental?: IncrementalScheduler | null
}

/** Where a file path of a call goes. */
export interface FsTarget {
  remote: RemoteFs | null
  path: string
  /** What a relative local path resolves against. */
  base: string | null
  /** The path named this machine with the `local:` marker. */
  explicitLocal: boolean
}

export interface ReadWindow {
  offset?: number
  maxBytes?: number
}

/**
 * The one record that every namespace factory receives. It holds what depends on the call or on the table; pure
 * functions are imported from their own modules.
 */
export interface RpcHandlerDeps extends CallDeps, IndexAccess {}

/** What the access to the index is built from in its turn. */
export interface CallDeps extends UndoCapture {
  ctx: RpcHandlerContext
  perms: HostPermissions
  /** As the session of the call may use it. */
  sandbox: GatewaySandbox
  turnUndo: TurnUndo

  // The scope of the call and what follows from it.
  runWithCallContext<T>(scope: Partial<CallScope>, fn: () => Promise<T>): Promise<T>
  getActiveCallSessionId(): string | null
  getActiveRunWorkspaceRoot(): string | null
  resolveCallWorkspaceTarget(): WorkspaceTarget | null
  cwdForCall(): string | null
  defaultCwd: string | null
  resolveSshManager(): SshSession | null
  isSshConnectedForCall(): boolean
  /** Throws SSH_NOT_CONNECTED. */
  requireSshForCall(): SshSession
  currentSshWorkspaceRoot(): string | null
  getRemoteAgentInfo(): RemoteAgentInfo | null
  resolveFsTarget(rawPath: unknown): FsTarget
  /** The call's file transport on its SSH host; null for a local call; throws SSH_NOT_CONNECTED. */
  getRemoteFs(): RemoteFs | null
  /** Null without a connection. Without `regex` the pattern is a basic regular expression. */
  grepViaRemoteExec(cwd: string | null, options: GrepOptions): Promise<GrepResult | null>
  globViaRemoteExec(cwd: string | null, options: GlobOptions): Promise<GlobResult | null>
  workspaceRootForUndo(): string | null

  // Permissions, roots and the sandbox.
  assertHostEnabled(ctx: RpcHandlerContext): void
  assertFsReadEnabled(): void
  assertFsWriteEnabled(): void
  assertWebFetchEnabled(): void
  assertBrowserEnabled(): BrowserService
  assertOsControlEnabled(): ComputerService
  readRootsForCall(): string[]
  writeRootsForCall(): string[]
  remoteSandboxScope(): RemoteSandboxScope | null
  /** Resolves when the write may go ahead, links followed; otherwise throws the sandbox's refusal. */
  assertSandboxWritable(absPath: string, tool: string, options?: { remote?: boolean }): Promise<void>

  // The core: one form rejects on any failure, the other answers null.
  requireRustCore: CoreCalls['requireRustCore']
  invokeRustCore: CoreCalls['invokeRustCore']

  /** The bounded read of a file on this machine inside the call's read roots. */
  readAllowedTextFile(filePath: string, encoding?: string, window?: ReadWindow): Promise<FileReadResult>

  // Files that this machine keeps for the agent whatever the workspace is.
  sidecarReadOpts(): { workspacePath: string; userDataPath: string }
  readSidecarFileAt(absPath: string, encoding: string | undefined, window: ReadWindow): Promise<SidecarFileRead>
  listSidecarDirAt(absPath: string): Promise<DirEntry[]>
}

/**
 * Builds a table. The gateway does so whenever something changes that the table has captured, so this makes closures
 * and touches no file. A call sees a scope only if it was entered through the runner of the same table.
 */
export function createRpcHandlers(context: RpcHandlerContext) {
  const scope = createCallScope(context)
  const sandbox = createSessionSandbox(context.sandbox, context, scope)
  const ctx = { ...context, sandbox }
  const writeCheck = createCallWriteCheck({
    roots: context.allowedReadRoots.map((root) => resolve(root)),
    writable: context.writableRoots.map((root) => resolve(root)),
    sandbox,
    scope,
  })
  const deps: CallDeps = {
    ctx,
    perms: context.permissions,
    sandbox,
    turnUndo: context.turnUndo,
    defaultCwd: context.defaultCwd,
    ...scope,
    ...writeCheck,
    ...createCoreCalls(context.rustCore),
    ...createPermissionGates(ctx),
    readAllowedTextFile: createAllowedFileRead({ ...scope, ...writeCheck }),
    readSidecarFileAt,
    listSidecarDirAt,
    ...createUndoCapture({
      ...scope,
      ...writeCheck,
      turnUndo: context.turnUndo,
      defaultCwd: context.defaultCwd,
    }),
  }
  return {
    handlers: createExtractedHandlers({ ...deps, ...createIndexAccess(deps) }),
    runWithCallContext: scope.runWithCallContext,
  }
}

/** The union of all namespaces; a later one would win. It has no prototype: only methods can be found in it. */
export function createExtractedHandlers(deps: RpcHandlerDeps) {
  const handlers = {
    ...createPermissionsHandlers(deps),
    ...createFsHandlers(deps),
    ...createSearchHandlers(deps),
    ...createArtifactHandlers(deps),
    ...createWorkspaceHandlers(deps),
    ...createHostHandlers(deps),
    ...createMemoryHandlers(deps),
    ...createAgentHandlers(deps),
    ...createIndexRemoteHandlers(deps),
    ...createCodebaseHandlers(deps),
    ...createGraphHandlers(deps),
    ...createSymbolReadHandlers(deps),
    ...createScmHandlers(deps),
    ...createLspWorkspaceHandlers(deps),
    ...createLspQueryHandlers(deps),
    ...createDiagnosticsHandlers(deps),
    ...createUndoHandlers(deps),
    ...createBrowserHandlers(deps),
    ...createComputerHandlers(deps),
    ...createWebHandlers(deps),
    ...createModelHandlers(),
    ...createSpeechHandlers(),
  }
  Object.setPrototypeOf(handlers, null)
  return handlers
}

export function createPermissionGates(ctx: RpcHandlerContext) {
  const { permissions } = ctx

  function assertHostEnabled({ permissions }: RpcHandlerContext) {
    if (!permissions.hostControl) throw codedError('HOST_DISABLED', '本机控制未启用')
  }

  function assertFsReadEnabled() {
    if (!permissions.hostControl || !permissions.fsRead) throw codedError('FS_READ_DISABLED', '文件读取未授权')
  }

  function assertFsWriteEnabled() {
    assertHostEnabled(ctx)
    if (!permissions.fsWrite) throw codedError('FS_WRITE_DISABLED', '文件写入未授权')
  }

  /** The web does not depend on the control of this machine. */
  function assertWebFetchEnabled() {
    if (permissions.webFetch === false) throw codedError('WEB_FETCH_DISABLED', '联网抓取未授权')
  }

  function assertBrowserEnabled() {
    assertHostEnabled(ctx)
    if (permissions.browserAutomation === false) throw codedError('BROWSER_DISABLED', '浏览器自动化未授权')
    if (!ctx.browser) throw codedError('BROWSER_UNAVAILABLE', '浏览器服务未初始化')
    return ctx.browser
  }

  function assertOsControlEnabled() {
    assertHostEnabled(ctx)
    if (!permissions.osControl)
      throw codedError('OS_CONTROL_DISABLED', '电脑控制未启用：请在 设置 → 权限 打开「启用电脑控制」', {
        retryable: false,
        suggestedFix: '不要重试；告知用户到设置页开启电脑控制后再继续。',
      })
    if (!ctx.computer) throw codedError('COMPUTER_UNAVAILABLE', '电脑控制服务未初始化')
    return ctx.computer
  }

  return {
    assertHostEnabled,
    assertFsReadEnabled,
    assertFsWriteEnabled,
    assertWebFetchEnabled,
    assertBrowserEnabled,
    assertOsControlEnabled,
  }
}
