// Connects the preparation of prompts to the main process's services, the same for every way into the agent.

import { describeAgentHome } from '../../foundation/home/agent-home.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { SANDBOX_MODE_META } from '../../gateway/sandbox/sandbox-policy.ts'
import { readEnabledMap } from '../../services/skills/enabled-store.ts'
import type { ScannedSkill, SkillPlace } from '../../services/skills/scanner.ts'
import { scanSkillFiles } from '../../services/skills/scanner.ts'
import { recallSkills } from '../../services/skills/skill-recall.ts'
import { projectSandboxState } from '../catalog/capabilities.ts'
import type { SharedMemoryRecall } from './memory-blocks.ts'
import type { SystemPromptPrepSnapshot } from './prep-snapshot.ts'
import { callScopeOf, workspaceRootOf } from './recall.ts'
import type { McpServerEntry, SkillSource } from './service-blocks.ts'
import type { AgentHome } from './system-prompt.ts'
import { type PrepSystemPromptDeps, prepSystemPrompt } from './system-prompt-prep.ts'

export interface BuildPrepOptions {
  gateway: Pick<LocalGateway, 'invokeRpc' | 'getPermissions'>
  userData: string
  /** The one that goes to `prepSystemPrompt` too. */
  snapshot: SystemPromptPrepSnapshot
  listMcpServers(): readonly McpServerEntry[]
  sharedMemory: SharedMemoryRecall
}

/** Also makes sure that the home's folders exist. */
const resolveAgentHome = (userDataPath: string, workspacePath?: string | null): AgentHome =>
  describeAgentHome(userDataPath, workspacePath)

/** Builds only: each member reads its source when it is called. */
export function buildPrepSystemPromptDeps(options: BuildPrepOptions) {
  const { gateway, userData, snapshot, listMcpServers, sharedMemory } = options
  const workspacePath = workspaceRootOf(snapshot) || null

  const deps: PrepSystemPromptDeps = {
    invokeRpc: gateway.invokeRpc,
    userDataPath: userData,
    getPermissions: () => gateway.getPermissions(),
    getAgentHome: () => resolveAgentHome(userData, workspacePath),
    async getSandboxState() {
      // In the scope of the turn: another session may have other grants, or its workspace on another machine.
      const state = await gateway.invokeRpc('permissions.sandbox_state', callScopeOf(snapshot)).catch(() => null)
      return projectSandboxState(state, SANDBOX_MODE_META)
    },
    listMcpServers,
    sharedMemory,
    skills: createSkillSource({ userData, workspacePath }),
  }
  return { prepSystemPrompt, deps }
}

/** The recall works on what the scan of the same turn has read. */
function createSkillSource(place: SkillPlace): SkillSource {
  let scanned: ScannedSkill[] = []
  return {
    async scan() {
      scanned = await scanSkillFiles(place)
      return { skills: scanned.map(({ entry }) => entry) }
    },
    enabledMap: () => readEnabledMap(place.userData),
    recall: (request) => recallSkills(place.userData, scanned, request),
  }
}
