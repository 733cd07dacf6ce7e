// A tool that the main process runs itself, and what it is built from.

import type { LocalGateway } from '../../gateway/local-gateway.ts'
import type { SshActions } from '../../gateway/ssh/ssh-actions.ts'
import type { WorktreeGateway } from '../../gateway/worktree/worktree-actions.ts'
import type { PhoneLine } from '../../services/cameras/phone-camera.ts'
import type { McpCredentialRequest, McpManager } from '../../services/mcp/manage.ts'
import type { McpRuntime } from '../../services/mcp/runtime.ts'
import type { PeerStatus } from '../../services/peer/events.ts'
import type { PeerLeases } from '../../services/peer/leases.ts'
import type { PeerOutbound } from '../../services/peer/outbound.ts'
import type { PeerRooms } from '../../services/peer/rooms.ts'
import type { PetBridge } from '../../services/pet/pet-bridge.ts'
import type { SkillChange } from '../../services/skills/user-skills.ts'
import type { ToolName } from '../catalog/tool-catalog.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { CreatePlanRequest } from '../plans/plan-from-words.ts'
import type { PlanRecord, PlanRunResult } from '../plans/plan-record.ts'
import type { PlansStore } from '../plans/plans-store.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'

/** Expected failures are answers, with `error` and mostly an `errorCode`; the harness shapes them for the model. */
export type MainToolHandler = (args: ToolArgs, ctx: ToolCallContext) => Promise<unknown>
export type MainToolHandlers = Partial<Record<ToolName, MainToolHandler>>

/** Of the local gateway, what tools use. */
export type ToolGateway = Pick<
  LocalGateway,
  'invokeRpc' | 'getPermissions' | 'getSandboxMode' | 'sandboxGuard' | 'runAsCommandOfTurn'
> &
  WorktreeGateway

/** Of the coordinator, what the tools use. */
export interface ToolPeers
  extends Pick<PeerOutbound, 'sendToPeer'>,
    Pick<PeerRooms, 'sendToRoom'>,
    Pick<PeerLeases, 'claim'> {
  status(): PeerStatus
  refresh(): void
  hopsInSession(sessionId: string): number
}

/** Of the running plans, what tools use. */
export interface ToolPlans {
  plansStore: PlansStore
  /** After every change of a plan. */
  reload(): void
  runNow(id: string): Promise<PlanRunResult>
  cancelPlanRun(id: string): { ok: boolean; error?: string }
}

export type PlansCreateFromText = (request: CreatePlanRequest) => Promise<PlanRecord>

/** Tells the window which settings page to open, and which switch to mark there. */
export interface SwitchRequest {
  kind: string
  label: string
  reason: string
  page: string
  anchor: string
  howToEnable: string
}

export type CapabilityRequestMessage = SwitchRequest | ({ kind: 'mcpCredential' } & McpCredentialRequest)

/** The services behind the tools, a line each. The optional ones run only in one of the programs, or only when switched on; their tools say so. */
export interface ToolServices {
  mcpRuntime: Pick<McpRuntime, 'listAgentTools' | 'lookupToolSchema' | 'callAgentTool'>
  mcpManager: McpManager
  sshActions?: SshActions
  getMobileBridge?: () => PhoneLine
  getPetBridge?: () => PetBridge
  peerCoordinator?: ToolPeers
  plans?: ToolPlans
  plansCreateFromText?: PlansCreateFromText
}

/** What every family is built from. */
export interface MainToolDeps extends ToolServices {
  gateway: ToolGateway
  userDataPath: string
  /** Only in turns that a window shows. */
  notifyCapabilityRequest?: ((request: CapabilityRequestMessage) => void) | null
  onSkillsChanged?: ((change: SkillChange) => void) | null
}
