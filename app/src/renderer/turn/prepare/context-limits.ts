// The size limits of what a turn carries into a model request, under the names that the page knows them by.

import {
  AGENT_LIMITS_DEFAULTS,
  type AgentLimitsReadOptions,
  getAgentLimits,
} from '../../../foundation/settings/agent-limits.ts'

/** Sessions run side by side, so a turn names its own. */
export function ctxLimitsFor(opts?: AgentLimitsReadOptions) {
  const limits = getAgentLimits(opts)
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
