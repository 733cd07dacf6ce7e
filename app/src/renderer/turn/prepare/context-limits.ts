// The size limits of what a turn carries into a model request, under the names that the page knows them by.

import {
  AGENT_LIMITS_DEFAULTS,
  type AgentLimits,
  type AgentLimitsReadOptions,
  getAgentLimits,
} from '../../../foundation/settings/agent-limits.ts'
import { onPageEvent } from '../../core/page-events.ts'

function contextLimitsOf(limits: AgentLimits) {
  return {
    // The same in every tier.
    AGENTS_MD_MAX: AGENT_LIMITS_DEFAULTS.agentsMdMaxChars,
    ZOLVAR_MD_MAX: AGENT_LIMITS_DEFAULTS.zolvarMdMaxChars,
    TOOL_RECALL_LIMIT: AGENT_LIMITS_DEFAULTS.toolRecallLimit,
    FILE_PREVIEW_MAX_BYTES: AGENT_LIMITS_DEFAULTS.filePreviewMaxBytes,
    RECENT_CHANGE_MAX: AGENT_LIMITS_DEFAULTS.recentChangeMax,

    TOOL_RESULT_MAX_JSON: limits.toolResultMaxJson,
    OPEN_FILES_MAX: limits.openFilesMax,
    FILE_PREVIEW_MAX_CHARS: limits.filePreviewMaxChars,
    COMPLETION_HISTORY_MAX_CHARS: limits.completionHistoryMaxChars,
    COMPLETION_MESSAGE_MAX_CHARS: limits.completionMessageMaxChars,
    COMPLETION_LAST_USER_MAX_CHARS: limits.completionLastUserMaxChars,
    COMPLETION_TURN_RIDE_MAX_CHARS: limits.completionTurnRideMaxChars,
    COMPLETION_RECENT_TURNS: limits.completionRecentTurns,
    COMPLETION_FOLDED_MAX_CHARS: limits.completionFoldedMaxChars,
    LLM_REQUEST_MAX_CHARS: limits.llmRequestMaxChars,
    LSP_DIAG_MAX_CHARS: limits.lspDiagMaxChars,
  }
}

/** Follows the viewed session. Sessions run side by side, so a turn takes its own with `ctxLimitsFor`. */
export const CTX_LIMITS = contextLimitsOf(AGENT_LIMITS_DEFAULTS)

export const ctxLimitsFor = (opts?: AgentLimitsReadOptions) => contextLimitsOf(getAgentLimits(opts))

export const applyAgentLimitsToRuntime = (opts?: AgentLimitsReadOptions) =>
  Object.assign(CTX_LIMITS, ctxLimitsFor(opts))

export function bootAgentLimitsRuntime() {
  const refresh = () => void applyAgentLimitsToRuntime()
  refresh()
  onPageEvent('zolvar:agent-limits-change', refresh)
  onPageEvent('zolvar:context-tier-change', refresh)
}
