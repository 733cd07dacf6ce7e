// The project map, the upkeep of knowledge, and the shared memory.
import type { AgentsMdBlockOptions } from '../../agent/context/agents-md-block.ts'
import type { AgentsMdPrefs } from '../../agent/knowledge/map/project-map.ts'
import type { AgentsMdApplyResult, AgentsMdSectionUpdate } from '../../agent/knowledge/map/section-updates.ts'
import type { SharedMemoryActions } from '../../agent/knowledge/shared-memory-actions.ts'
import type { HandOff, PlanOutcome } from '../../agent/knowledge/upkeep/maintainer.ts'
import type { KnowledgeRunResult } from '../../agent/knowledge/upkeep/run.ts'
import type { KnowledgeSettings } from '../../agent/knowledge/upkeep/settings.ts'
import type { SharedMemoryPatch } from '../../services/memory-shared/shared-memory-store.ts'
import { DESKTOP_ONLY, push, request } from '../channel.ts'

export interface KnowledgeChoices {
  modes: readonly string[]
  intervals: readonly number[]
}

export interface PlanOutcomeReport {
  sessionId: string
  outcome: PlanOutcome
  appliedPaths: string[]
}

export type KnowledgePatch = { mode?: string; intervalHours?: number; scopes?: Record<string, boolean> }
type SharedMemoryReply<Action extends keyof SharedMemoryActions> = Awaited<ReturnType<SharedMemoryActions[Action]>>

export const KNOWLEDGE_CHANNELS = {
  getAgentsMdTemplate: request<void, string>()('agents-md:get-template', DESKTOP_ONLY),
  getAgentsMdPrefs: request<void, AgentsMdPrefs>()('agents-md:get-prefs', DESKTOP_ONLY),
  setAgentsMdPrefs: request<AgentsMdPrefs, AgentsMdPrefs>()('agents-md:set-prefs', DESKTOP_ONLY),
  applyAgentsMdUpdates: request<{ content: string; updates: unknown; source: string }, AgentsMdApplyResult>()(
    'agents-md:apply-updates',
    DESKTOP_ONLY,
  ),
  formatAgentsMdBlock: request<Omit<AgentsMdBlockOptions, 'maxChars' | 'stats'>, string>()(
    'agents-md:format-block',
    DESKTOP_ONLY,
  ),
  parseAgentsMdMaintainer: request<{ text: string }, { updates: AgentsMdSectionUpdate[] }>()(
    'agents-md:parse-maintainer',
    DESKTOP_ONLY,
  ),

  agentKnowledgeSettingsGet: request<void, KnowledgeSettings & { choices: KnowledgeChoices }>()(
    'agent:knowledge-settings-get',
    DESKTOP_ONLY,
  ),
  agentKnowledgeSettingsSet: request<KnowledgePatch, KnowledgeSettings>()('agent:knowledge-settings-set', DESKTOP_ONLY),
  agentKnowledgePlanOutcome: request<PlanOutcomeReport, HandOff>()('agent:knowledge-plan-outcome', DESKTOP_ONLY),
  agentKnowledgeForgetLearned: request<{ sessionId: string; messageIds: number[] }, void>()(
    'agent:knowledge-forget-learned',
    DESKTOP_ONLY,
  ),
  onKnowledgeStatus: push<KnowledgeSettings>()('agent:knowledge-maintenance-status', DESKTOP_ONLY),
  onKnowledgeDone: push<KnowledgeRunResult & { sessionId?: string }>()(
    'agent:knowledge-maintenance-done',
    DESKTOP_ONLY,
  ),

  sharedMemoryStatus: request<void, SharedMemoryReply<'status'>>()('shared-memory:status', {
    web: { call: 'desktop.shm_status' },
  }),
  sharedMemorySave: request<SharedMemoryPatch, SharedMemoryReply<'save'>>()('shared-memory:save', {
    web: { call: 'desktop.shm_save', as: 'patch' },
  }),
  sharedMemoryTest: request<SharedMemoryPatch, SharedMemoryReply<'test'>>()('shared-memory:test', {
    web: { call: 'desktop.shm_test', as: 'patch' },
  }),
  sharedMemoryProbe: request<void, SharedMemoryReply<'probe'>>()('shared-memory:probe', {
    web: { call: 'desktop.shm_probe' },
  }),
  sharedMemoryConsolidate: request<void, SharedMemoryReply<'consolidate'>>()('shared-memory:consolidate', {
    web: { call: 'desktop.shm_consolidate' },
  }),
}
