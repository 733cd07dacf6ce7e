// Whether a model honours thinking levels: asking the gateway, and the words for its answer.
import { normalizeThinkingSupport, type ThinkingSupport } from '../../../foundation/settings/thinking-effort.ts'
import type { ProbeTarget } from '../../../gateway/handlers/model.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { shownReport, t } from '../../ui/i18n.ts'

/**
 * Asks the gateway about one model and splits the answer in two: a support value for the model's
 * declaration and a sentence for the user. The verdicts include `unknown`, while a declaration has
 * the empty value in its place, so each table has the keys of its own set.
 */
const VERDICTS = {
  supported: 'thinking_is_supported',
  unsupported: 'thinking_is_unsupported',
  unknown: 'thinking_is_unknown',
} as const

export const THINKING_LABELS = {
  supported: { short: 'thinking_short_supported', tip: 'thinking_tip_supported' },
  unsupported: { short: 'thinking_short_unsupported', tip: 'thinking_tip_unsupported' },
  '': { short: 'thinking_detect', tip: 'thinking_tip_untested' },
} as const satisfies Record<ThinkingSupport, object>

/** An answer that can't tell declares nothing. */
export async function detectThinkingFor(target: ProbeTarget) {
  // The words come from the verdict as it arrived, not from the normalized value, so an `unknown`
  // is still told to the user with its reason.
  const { support, reason } = await gatewayCall('model.detect_thinking', { ...target, sessionId: currentSessionId })
  return {
    support: normalizeThinkingSupport(support),
    description: t('thinking_with_detail', t(VERDICTS[support]), shownReport(reason)),
  }
}
