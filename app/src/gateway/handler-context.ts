// What the gateway hands to its methods.

import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { WorkspaceTarget } from '../foundation/workspace/target.ts'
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
import type { IndexMemory } from './index/index-access.ts'
import type { GatewaySandbox } from './sandbox/gateway-roots.ts'
import type { HostPermissions } from './sandbox/host-permissions.ts'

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
