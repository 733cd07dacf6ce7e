// The tools that the main process runs itself, because they act on services that no gateway method reaches.

import { createAgentsMdHandlers } from '../knowledge/map/propose-tool.ts'
import { createDesktopCameraHandlers } from './desktop-camera-tools.ts'
import { createAgentModeHandlers } from './fan-out.ts'
import { createGoalHandlers } from './goal-tools.ts'
import type { MainToolDeps, MainToolHandler } from './main-tool.ts'
import { createMcpHandlers } from './mcp-tools.ts'
import { createMemoryHandlers } from './memory-tools.ts'
import { createPeerHandlers } from './peer-tools.ts'
import { createPetHandlers } from './pet-tools.ts'
import { createPhoneCameraHandlers } from './phone-camera-tool.ts'
import { createPlansHandlers } from './plan-tools.ts'
import { createSelfHandlers } from './self-tools.ts'
import { createSkillsHandlers } from './skill-tools.ts'
import { createSshToolHandlers } from './ssh-tool.ts'
import { createWorktreeToolHandlers } from './worktree-tool.ts'

/** By exact name and without a prototype: a name that is not here belongs to somebody else. */
export function createMainToolHandlers(shared: MainToolDeps): Partial<Record<string, MainToolHandler>> {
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
