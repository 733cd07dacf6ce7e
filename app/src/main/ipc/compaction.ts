// Folds and measures the page's message lists in the core.
import type { Handlers } from '../../bridge/channel.ts'
import type { COMPACTION_CHANNELS } from '../../bridge/channels/compaction.ts'
import type { Services } from '../../entrances/services.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'

export function createCompactionHandlers({ userData, coreBridge, compactionAgent }: Services) {
  return {
    'compaction:maybe-compact': (_page, { messages, model, ...options }) =>
      compactionAgent.maybeCompactMessages(messages, {
        ...options,
        model: model || loadModelSettings(userData).textModel,
      }),

    async 'compaction:estimate-tokens'(_page, { messages }) {
      if (!coreBridge?.isReady()) return { tokens: null, error: 'rust_core_unavailable' }
      try {
        return { tokens: await compactionAgent.estimateMessagesTokens(messages) }
      } catch (error) {
        return { tokens: null, error: messageOf(error) }
      }
    },
  } satisfies Handlers<typeof COMPACTION_CHANNELS>
}
