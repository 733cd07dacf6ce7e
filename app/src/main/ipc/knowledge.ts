// Answers the page's channels about the project map, the upkeep of knowledge and the shared memory.
import { formatAgentsMdSystemBlock } from '../../agent/context/agents-md-block.ts'
import { readAgentsMdPrefs, writeAgentsMdPrefs } from '../../agent/knowledge/map/prefs.ts'
import { applySectionUpdates, parseMaintainerJson } from '../../agent/knowledge/map/section-updates.ts'
import { loadBundledTemplate } from '../../agent/knowledge/map/template.ts'
import { createSharedMemoryActions } from '../../agent/knowledge/shared-memory-actions.ts'
import { createKnowledgeMaintainer } from '../../agent/knowledge/upkeep/maintainer.ts'
import { KNOWLEDGE_INTERVAL_CHOICES, KNOWLEDGE_MODES } from '../../agent/knowledge/upkeep/settings.ts'
import type { Handlers } from '../../bridge/channel.ts'
import type { KNOWLEDGE_CHANNELS } from '../../bridge/channels/knowledge.ts'
import type { Services } from '../../entrances/services.ts'
import { hasActiveRuns } from '../../foundation/core-client/run-cancel.ts'
import type { DesktopFrame } from '../desktop.ts'
import type { MainServices } from '../main-services.ts'

export function startKnowledgeMaintainer(
  { gateway, userData, sharedMemory, log }: Services,
  { windowTray }: DesktopFrame,
) {
  const maintainer = createKnowledgeMaintainer({
    ...{ gateway, userData, sharedMemory, log },
    getAgentBusy: hasActiveRuns,
    getWorkspacePath: () => gateway.getWorkspace().workspacePath ?? '',
    onSettings: (settings) => windowTray.sendRendererEvent('agent:knowledge-maintenance-status', settings),
    onDone: (result) => windowTray.sendRendererEvent('agent:knowledge-maintenance-done', result),
  })
  maintainer.startSchedule()
  return maintainer
}

export function createKnowledgeHandlers(services: MainServices) {
  const { userData, knowledge } = services
  const sharedMemory = createSharedMemoryActions(services)
  const choices = { modes: KNOWLEDGE_MODES, intervals: KNOWLEDGE_INTERVAL_CHOICES }

  return {
    'agents-md:get-template': () => loadBundledTemplate(),
    'agents-md:get-prefs': () => readAgentsMdPrefs(userData),
    'agents-md:set-prefs': (_page, prefs) => writeAgentsMdPrefs(userData, prefs),
    'agents-md:apply-updates': (_page, { content, updates, source }) => applySectionUpdates(content, updates, source),
    'agents-md:format-block': (_page, options) => formatAgentsMdSystemBlock(options),
    'agents-md:parse-maintainer': (_page, { text }) => parseMaintainerJson(text),

    'agent:knowledge-settings-get': () => ({ ...knowledge.getSettings(), choices }),
    'agent:knowledge-settings-set': (_page, patch) => knowledge.updateSettings(patch),
    'agent:knowledge-plan-outcome': (_page, { sessionId, outcome, appliedPaths }) =>
      knowledge.resolveKnowledgePlanOutcome(sessionId, outcome, appliedPaths),
    'agent:knowledge-forget-learned': (_page, { sessionId, messageIds }) =>
      knowledge.forgetLearned(sessionId, messageIds),

    'shared-memory:status': () => sharedMemory.status(),
    'shared-memory:save': (_page, patch) => sharedMemory.save(patch),
    'shared-memory:test': (_page, patch) => sharedMemory.test(patch),
    'shared-memory:probe': () => sharedMemory.probe(),
    'shared-memory:consolidate': () => sharedMemory.consolidate(),
  } satisfies Handlers<typeof KNOWLEDGE_CHANNELS>
}
