// Connects the preparation of prompts to the main process's services, the same for every way into the agent.

import { describeAgentHome } from '../../foundation/home/agent-home.ts'
import { getEmbeddingConfig } from '../../foundation/settings/model-request-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { SANDBOX_MODE_META } from '../../gateway/sandbox/sandbox-policy.ts'
import { projectSandboxState } from '../catalog/capabilities.ts'
import type { SharedMemoryRecall } from './memory-blocks.ts'
import { callScopeOf, workspaceRootOf } from './recall.ts'
import type {
  McpServerEntry,
  RenderSessionGoal,
  SkillEnabledMap,
  SkillEntry,
  SkillRecall,
  SkillSource,
} from './service-blocks.ts'
import type { AgentHome } from './system-prompt.ts'
import { type PrepSystemPromptDeps, prepSystemPrompt, type SystemPromptPrepSnapshot } from './system-prompt-prep.ts'

const SKILL_RECALL_LIMIT = 8

interface SkillQuery {
  userData: string
  workspacePath: string | null
}

/** The skill service of this process. */
export interface SkillServices {
  scanSkills(query: SkillQuery): { skills: SkillEntry[] } | Promise<{ skills: SkillEntry[] }>
  readEnabledMap(userData: string): SkillEnabledMap | Promise<SkillEnabledMap>
  recallSkills(
    query: SkillQuery & {
      embeddingConfig: ReturnType<typeof getEmbeddingConfig>
      enabledIds: string[]
      query: string
      limit: number
    },
  ): Promise<SkillRecall>
}

export interface BuildPrepOptions {
  gateway: Pick<LocalGateway, 'invokeRpc' | 'getPermissions'> | null | undefined
  userData: string
  /** The one that goes to `prepSystemPrompt` too. */
  snapshot: SystemPromptPrepSnapshot
  listMcpServers?(userData: string): readonly McpServerEntry[] | Promise<readonly McpServerEntry[]>
  sharedMemory?: SharedMemoryRecall | null
  skills?: SkillServices | null
  renderSessionGoal?: RenderSessionGoal | null
}

/** Also makes sure that the home's folders exist. */
export const resolveAgentHome = (userDataPath: string, workspacePath?: string | null): AgentHome =>
  describeAgentHome(userDataPath, workspacePath)

/** Builds only: each member reads its source when it is called. */
export function buildPrepSystemPromptDeps(options: BuildPrepOptions) {
  const { gateway, userData, snapshot, listMcpServers, sharedMemory, renderSessionGoal } = options
  if (typeof gateway?.invokeRpc !== 'function') throw new Error('Gateway 未就绪')
  const workspacePath = workspaceRootOf(snapshot) || null

  function bindSkills({ scanSkills, readEnabledMap, recallSkills }: SkillServices): SkillSource {
    return {
      scan: () => scanSkills({ userData, workspacePath }),
      enabledMap: () => readEnabledMap(userData),
      recall: ({ query, enabledIds, limit }) =>
        recallSkills({
          userData,
          workspacePath,
          embeddingConfig: getEmbeddingConfig(loadModelSettings(userData)),
          enabledIds,
          query,
          limit: limit || SKILL_RECALL_LIMIT,
        }),
    }
  }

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
    listMcpServers: () => listMcpServers?.(userData) ?? [],
    sharedMemory,
    skills: options.skills && bindSkills(options.skills),
    renderSessionGoal,
  }
  return { prepSystemPrompt, deps }
}
