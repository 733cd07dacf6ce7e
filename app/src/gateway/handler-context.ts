// What the gateway hands to its methods.

import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { SshTarget, WorkspaceTarget } from '../foundation/workspace/target.ts'
import type { BrowserService } from '../services/browser/browser-service.ts'
import type { ComputerService } from '../services/computer/computer-service.ts'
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
import type { GatewaySandbox } from './sandbox/gateway-roots.ts'
import type { HostPermissions } from './sandbox/host-permissions.ts'
import type { RemoteAgentHealRequest } from './ssh/ssh-reconnect.ts'

/**
 * Handed over once. Whatever may change while the program runs is a function: what a method keeps of its answer is old
 * with the next session, binding or permission. A service that this program does not run is null.
 */
export interface RpcHandlerContext {
  userDataPath: string
  sandbox: GatewaySandbox
  turnUndo: TurnUndo
  getPermissions(): HostPermissions
  /** With the folders of all sessions. */
  getReadRoots(): string[]
  getWritableRoots(): string[]
  /** A folder of this machine for calls that have none: never that of another session. */
  getDefaultCwd(): string | null
  getCore(): CoreBridge | null
  /** The session that follows the workspace in effect. */
  getSsh(): SshSession | null
  getBrowser(): BrowserService | null
  getComputer(): ComputerService | null
  getPortForwards(): PortForwardManager | null
  setSessionWorkspaceContext(sessionId: string, workspacePath: string | null): void
  getWorkspaceTarget(): WorkspaceTarget | null
  getSessionWorkspaceTarget(sessionId: string): WorkspaceTarget | null
  getSshManagerForTarget(target: WorkspaceTarget): SshSession | null
  isSshTargetConnected?(target: WorkspaceTarget): boolean
  /** To all windows. */
  publish(event: string, data: object): void
  /** Waits for a host whose line has just dropped. */
  awaitHost(target: SshTarget, sessionId: string | null): Promise<void>
  getRemoteAgentInfo?(scope: { target: WorkspaceTarget | null; sessionId: string | null }): RemoteAgentInfo | null
  getRemoteAgentClient: GetRemoteAgentClient
  /** Null where nobody can. */
  healRemoteAgentTransport(request: RemoteAgentHealRequest): Promise<RemoteAgentHealResult> | null
  /** Of this machine. */
  lspDiagnostics?: LspDiagnosticsService | null
  /** Of the machine that a workspace lies on. */
  lspDiagnosticsOf?(target: WorkspaceTarget | null): LspDiagnosticsService | null
  /** On every machine. */
  forgetDiagnostics?(): void
  graphIncremental?: IncrementalScheduler | null
  codebaseIncremental?: IncrementalScheduler | null
}
