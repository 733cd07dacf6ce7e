// The tools that the main process runs itself, because they act on services that no gateway method reaches.

import type { LocalGateway } from '../../gateway/local-gateway.ts'
import type { SshActions } from '../../gateway/ssh/ssh-actions.ts'
import type { WorktreeActions } from '../../gateway/worktree/worktree-actions.ts'
import type { PhoneLine } from '../../services/cameras/phone-camera.ts'
import type { McpManager } from '../../services/mcp/manage.ts'
import type { McpRuntime } from '../../services/mcp/runtime.ts'
import type { PetBridge } from '../../services/pet/pet-bridge.ts'
import type { SkillChange } from '../../services/skills/user-skills.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { createAgentsMdHandlers } from '../knowledge/map/propose-tool.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import { createDesktopCameraHandlers } from './desktop-camera-tools.ts'
import { createAgentModeHandlers } from './fan-out.ts'
import { createGoalHandlers } from './goal-tools.ts'
import { createMcpHandlers } from './mcp-tools.ts'
import { createMemoryHandlers } from './memory-tools.ts'
import type { ToolPeers } from './peer-tools.ts'
import { createPeerHandlers } from './peer-tools.ts'
import { createPetHandlers } from './pet-tools.ts'
import { createPhoneCameraHandlers } from './phone-camera-tool.ts'
import type { PlansCreateFromText, ToolPlans } from './plan-tools.ts'
import { createPlansHandlers } from './plan-tools.ts'
import type { CapabilityRequestMessage } from './self-tools.ts'
import { createSelfHandlers } from './self-tools.ts'
import { createSkillsHandlers } from './skill-tools.ts'
import { createSshToolHandlers } from './ssh-tool.ts'
import { createWorktreeToolHandlers } from './worktree-tool.ts'

/** Expected failures are answers, with `error` and mostly an `errorCode`; the harness shapes them for the model. */
export type MainToolHandler = (args: ToolArgs, ctx: ToolCallContext) => Promise<unknown>
export type MainToolHandlers = Record<string, MainToolHandler>

/** Of the local gateway, what tools use. */
export type ToolGateway = Pick<LocalGateway, 'invokeRpc' | 'getPermissions' | 'getSandboxMode' | 'sandboxGuard'>

/** The services behind the tools, a line each. The optional ones run only in one of the programs, or only when switched on; their tools say so. */
export interface ToolServices {
  mcpRuntime: Pick<McpRuntime, 'listAgentTools' | 'lookupToolSchema' | 'callAgentTool'>
  mcpManager: McpManager
  loadWorktreeActions(): Promise<WorktreeActions>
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

/** By exact name and without a prototype: a name that is not here belongs to somebody else. */
export function createMainToolHandlers(shared: MainToolDeps): Partial<MainToolHandlers> {
  return Object.assign(
    Object.create(null),
    createAgentModeHandlers(),
    createDesktopCameraHandlers(shared),
    createGoalHandlers(shared),
    createPlansHandlers(shared),
    createMcpHandlers(shared),
    createMemoryHandlers(shared),
    createPeerHandlers(shared),
    createPetHandlers(shared),
    createPhoneCameraHandlers(shared),
    createSelfHandlers(shared),
    createSshToolHandlers(shared),
    createWorktreeToolHandlers(shared),
    createAgentsMdHandlers(shared),
    createSkillsHandlers(shared),
  )
}
