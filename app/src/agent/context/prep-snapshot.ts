// What the blocks of a prompt are made from: the turn as its caller sees it, and the limits of the settings.

import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { CodeContextSnapshot } from './context-signals.ts'
import type { WorkspaceFacts } from './system-prompt.ts'
import type { AgentTaskTierResult } from './task-tier.ts'

export interface ChangeRow {
  path: string
  diff?: { added?: number; removed?: number } | null
}

export interface SystemPromptPrepSnapshot extends CodeContextSnapshot {
  /** The query of every recall; without one, knowledge is not recalled. */
  userQuery?: string | null
  sessionId?: string | null
  /** The turn's own run, which the ledger may list already. */
  runId?: string
  workspaceInfo?: WorkspaceFacts | null
  /** Counts when `workspaceInfo` has no path. */
  runWorkspaceRoot?: string | null
  languagePrompt?: string | null
  userSystem?: string | null
  taskTier?: AgentTaskTierResult | null
  /** The user pointed at code; derived when absent. */
  injectCode?: boolean
  /** The turn may touch the code index; derived when absent. */
  allowCodebase?: boolean
  indexOk?: boolean
  graphIndexOk?: boolean
  skipFastIndex?: boolean
  /** Always derived. */
  skipAuto?: boolean
  /** The turn's tool list holds tools of MCP servers. */
  compactMcpTools?: boolean
  /** Most relevant first. */
  openFilePaths?: readonly string[] | null
  changeRows?: readonly ChangeRow[] | null
  maxPreviews?: number
  lacksPlanTools?: boolean
  hasContinueCheckpoint?: boolean
  hasActiveRun?: boolean
  /** The session whose handoff the user chose to go on from. */
  continueFromSessionId?: string | null
  stableDataChunks?: readonly string[] | null
  turnDataChunks?: readonly string[] | null
  now?: unknown
}

export type PrepLimits = ReturnType<typeof prepLimitsOf>

export const prepLimitsOf = (limits: AgentLimits) => ({
  CODEBASE_SNIPPET_MAX: limits.codebaseSnippetMax,
  CODEBASE_AUTO_LIMIT: limits.codebaseAutoLimit,
  CODEBASE_MENTION_LIMIT: limits.codebaseMentionLimit,
  OPEN_FILES_MAX: limits.openFilesMax,
  FILE_PREVIEW_MAX_CHARS: limits.filePreviewMaxChars,
  FILE_PREVIEW_MAX_BYTES: limits.filePreviewMaxBytes,
  RECENT_CHANGE_MAX: limits.recentChangeMax,
  GRAPH_REPO_MAP_LIMIT: limits.graphRepoMapLimit,
  GRAPH_REPO_MAP_MAX_CHARS: limits.graphRepoMapMaxChars,
  AGENTS_MD_MAX: limits.agentsMdMaxChars,
  AGENTS_MD_REPO_MAX: limits.agentsMdRepoMaxChars,
  PROJECT_MEMORY_FILE_MAX_CHARS: limits.projectMemoryFileMaxChars,
  GLOBAL_MEMORY_LIMIT: limits.globalMemoryLimit,
  MEMORY_INJECT_MIN_SCORE: limits.memoryInjectMinScore,
  SHARED_MEMORY_LIMIT: limits.sharedMemoryRecallLimit,
  SHARED_MEMORY_MIN_SEMANTIC: limits.sharedMemoryMinScoreSemantic,
  SHARED_MEMORY_MIN_KEYWORD: limits.sharedMemoryMinScoreKeyword,
  SHARED_MEMORY_BLOCK_MAX_CHARS: limits.sharedMemoryBlockMaxChars,
  SKILL_TOTAL_COUNT: limits.skillTotalCount,
})
