// The gateway's handler table: what every namespace of methods is built from, and the scope in which a call runs.
import type { CoreBridge } from '../core-bridge.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import type { TurnUndo } from '../undo/turn-undo.ts'
import type { WorkspaceTarget } from '../workspace/target.ts'
import type { GatewaySandbox } from './gateway-roots.ts'
import type { HostPermissions } from './host-permissions.ts'
import type { RemoteFs } from './remote-fs.ts'
import type { SandboxContext } from './sandbox-policy.ts'

/** A map from full dotted method names to handlers. Each handler states the parameters that it reads. */
export type RpcHandlers = Record<string, (params: never) => Promise<unknown>>

export interface CallScope {
  /** The workspace of the call, given explicitly: an absolute local path or an SSH workspace URI. */
  runWorkspaceRoot: string | null
  sessionId: string | null
}

/** One connection to the agent daemon of an SSH host. */
export interface RemoteAgentInfo {
  key: string
  [detail: string]: unknown
}

/** What the gateway hands over each time it builds the table. Absent services are null. */
export interface RpcHandlerContext {
  allowedReadRoots: string[]
  writableRoots: string[]
  permissions: HostPermissions
  sandbox: GatewaySandbox | null
  defaultCwd: string | null
  userDataPath: string
  rustCore: CoreBridge | null
  ssh: SshSession | null
  turnUndo: TurnUndo | null
  setSessionWorkspaceContext(sessionId: string, workspacePath: string | null): void
  getWorkspaceTarget(): WorkspaceTarget | null
  getSessionWorkspaceTarget(sessionId: string): WorkspaceTarget | null
  getSshManagerForTarget(target: WorkspaceTarget): SshSession | null
  isSshTargetConnected?(target: WorkspaceTarget): boolean
  getRemoteAgentInfo?(scope: { target: WorkspaceTarget | null; sessionId: string | null }): RemoteAgentInfo | null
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

/** Where an SSH call may write, for sandbox decisions. */
export interface RemoteSandboxScope {
  workspaceRoot: string
  allowedRoots: string[]
  homeDir: string
}

export interface ReadWindow {
  offset?: number
  maxBytes?: number
}

/**
 * The one record that every namespace factory receives. It holds what depends on the call or on the table; pure
 * functions are imported from their own modules.
 */
export interface RpcHandlerDeps {
  ctx: RpcHandlerContext
  perms: HostPermissions
  sandbox: GatewaySandbox | null
  turnUndo: TurnUndo | null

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

  // Permissions, roots and the sandbox.
  assertHostEnabled(ctx: RpcHandlerContext): void
  readRootsForCall(): string[]
  writeRootsForCall(): string[]
  remoteSandboxScope(): RemoteSandboxScope | null
  /** Resolves when the write may go ahead; otherwise throws the sandbox's refusal. */
  assertSandboxWritable(
    absPath: string,
    options?: { tool?: string; remote?: RemoteFs | null; context?: SandboxContext },
  ): Promise<void>

  // The core: one form rejects on any failure, the other answers null.
  requireRustCore(method: string, params: object, timeoutMs?: number): Promise<unknown>
  invokeRustCore(method: string, params: object, timeoutMs?: number): Promise<unknown>

  // Files that this machine keeps for the agent whatever the workspace is.
  sidecarReadOpts(): { workspacePath: string; userDataPath: string }
  readSidecarFileAt(absPath: string, encoding: string | undefined, window: ReadWindow): Promise<SidecarFileRead>
  listSidecarDirAt(absPath: string): Promise<DirEntry[]>
}

export interface SidecarFileRead {
  data: string
  encoding: string
  path: string
  size: number
  offset: number
  truncated: boolean
  sidecar: true
}

export interface DirEntry {
  name: string
  isDirectory: boolean
  size: number
  mtimeMs: number
}
