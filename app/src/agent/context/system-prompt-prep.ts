// Prepares the prompt of a turn: recalls every context block at once and places what came back in one fixed order.

import { SLOW_RPC_LOG_MS } from '../../foundation/core-client/core-rpc-timeouts.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import type { PermissionSnapshot, SandboxFacts } from '../catalog/capabilities.ts'
import { fetchAgentsMdBlock } from './agents-md-block.ts'
import {
  type ChangeRow,
  fetchCodebaseBlock,
  fetchGitDiffBlock,
  fetchGraphRepoMapBlock,
  fetchOpenFilesBlock,
  formatRecentChanges,
  kickGraphLspEnrich,
} from './code-blocks.ts'
import {
  type CodeContextSnapshot,
  extractCodebasePathsFromBlock,
  shouldAutoCodebaseSearch,
  shouldInjectCodeContext,
  textHasCodebaseMention,
} from './context-signals.ts'
import {
  fetchCompactionBlock,
  fetchGlobalMemoryBlock,
  fetchProjectMemoryBlock,
  fetchSessionHandoffBlock,
  fetchSharedMemoryBlock,
  fetchWorkMemoryBlock,
  type MemoryInjectionAudit,
  type SharedMemoryRecall,
} from './memory-blocks.ts'
import {
  fetchMcpBlock,
  fetchSessionGoalBlock,
  fetchSettledJobsBlock,
  fetchSkillsBlock,
  type McpServerEntry,
  type SkillSource,
} from './service-blocks.ts'
import { type AgentHomePaths, assembleSystemPrompt, readPromptLimits, type WorkspaceFacts } from './system-prompt.ts'
import type { SystemPromptPack } from './system-prompt-pack.ts'
import { type AgentTaskTierResult, skipAutoCodebaseForTaskTier } from './task-tier.ts'

/** The turn as its caller sees it. */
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
  hasContinueCheckpoint?: boolean
  hasActiveRun?: boolean
  /** The session whose handoff the user chose to go on from. */
  continueFromSessionId?: string | null
  stableDataChunks?: readonly string[] | null
  turnDataChunks?: readonly string[] | null
  now?: unknown
}

export interface PrepSystemPromptDeps {
  invokeRpc: InvokeRpc
  userDataPath?: string | null
  // These three are called after the recalls.
  getPermissions?(): PermissionSnapshot
  getAgentHome?(): AgentHomePaths | null
  getSandboxState?(): Promise<SandboxFacts | null>
  // Services that may be off: their blocks are left out.
  listMcpServers?(): readonly McpServerEntry[] | Promise<readonly McpServerEntry[]>
  sharedMemory?: SharedMemoryRecall | null
  skills?: SkillSource | null
}

/** Which parts of the code index reached the prompt. */
export interface IndexInjectionAudit {
  allow: boolean
  code: 'explicit' | 'auto' | null
  repoMap: boolean
}

export interface PreparedSystemPrompt extends SystemPromptPack {
  memoryAudit?: MemoryInjectionAudit
  indexAudit: IndexInjectionAudit
}

export type PrepLimits = ReturnType<typeof prepLimitsOf>

const prepLimitsOf = (limits: AgentLimits) => ({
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

/** Whatever can't be read is left out of the prompt. */
async function readOrNull<T>(read: () => T | Promise<T>): Promise<T | null> {
  try {
    return await read()
  } catch {
    return null
  }
}

async function timed<T>(work: Promise<T>): Promise<{ result: T; ms: number }> {
  const startedAt = performance.now()
  const result = await work
  return { result, ms: performance.now() - startedAt }
}

function withCodeFlags(snapshot: SystemPromptPrepSnapshot, taskTierEnabled: boolean) {
  const { userQuery, workspaceInfo, editor, taskTier } = snapshot
  const injectCode = snapshot.injectCode ?? shouldInjectCodeContext(userQuery, snapshot)
  const allowCodebase =
    snapshot.allowCodebase ??
    (injectCode || shouldAutoCodebaseSearch(userQuery, workspaceInfo, editor) || textHasCodebaseMention(userQuery))
  const skipAuto = skipAutoCodebaseForTaskTier(taskTier, taskTierEnabled)
  return { ...snapshot, injectCode, allowCodebase, skipAuto, skipFastIndex: !!snapshot.skipFastIndex || skipAuto }
}

type TurnSnapshot = ReturnType<typeof withCodeFlags>

async function recallCode(snapshot: TurnSnapshot, invokeRpc: InvokeRpc, lim: PrepLimits) {
  const { injectCode, allowCodebase } = snapshot
  const [codebase, gitDiff] = await Promise.all([
    allowCodebase ? fetchCodebaseBlock(snapshot, invokeRpc, lim) : '',
    injectCode ? fetchGitDiffBlock(snapshot, invokeRpc) : '',
  ])
  if (!injectCode) return { codebase, gitDiff, changes: '', openFiles: '' }
  const shownFiles = extractCodebasePathsFromBlock(codebase)
  return {
    codebase,
    gitDiff,
    changes: formatRecentChanges(snapshot.changeRows, lim.RECENT_CHANGE_MAX),
    openFiles: await fetchOpenFilesBlock(snapshot, invokeRpc, lim, shownFiles),
  }
}

export async function prepSystemPrompt(
  given: SystemPromptPrepSnapshot,
  deps: PrepSystemPromptDeps,
): Promise<PreparedSystemPrompt> {
  const startedAt = performance.now()
  const { invokeRpc, userDataPath } = deps
  const limits = readPromptLimits(userDataPath) // of the default tier: the preparation knows no other
  const lim = prepLimitsOf(limits)
  const snapshot = withCodeFlags(given, limits.taskTierEnabled)
  const hasQuery = !!snapshot.userQuery?.trim()
  const memoryAudit: MemoryInjectionAudit = {}

  kickGraphLspEnrich(snapshot, invokeRpc)
  const [settledJobs, code, agentsMd, mcp, memory] = await Promise.all([
    fetchSettledJobsBlock(snapshot, invokeRpc),
    timed(recallCode(snapshot, invokeRpc, lim)),
    fetchAgentsMdBlock(snapshot, deps, lim),
    fetchMcpBlock(snapshot, deps),
    timed(
      Promise.all([
        fetchSessionGoalBlock(snapshot, invokeRpc, limits),
        fetchSessionHandoffBlock(snapshot, invokeRpc, memoryAudit),
        fetchGraphRepoMapBlock(snapshot, invokeRpc, lim),
        hasQuery ? fetchProjectMemoryBlock(snapshot, invokeRpc, lim, memoryAudit) : '',
        fetchGlobalMemoryBlock(snapshot, invokeRpc, lim, memoryAudit),
        fetchSharedMemoryBlock(snapshot, deps, lim, memoryAudit),
        fetchCompactionBlock(snapshot, invokeRpc),
        fetchWorkMemoryBlock(snapshot, invokeRpc, memoryAudit),
        fetchSkillsBlock(snapshot, deps, lim),
      ]),
    ),
  ])
  const { codebase, gitDiff, changes, openFiles } = code.result
  const [goal, handoff, repoMap, ...memories] = memory.result

  const permissions = await readOrNull(() => deps.getPermissions?.())
  const agentHome = await readOrNull(() => deps.getAgentHome?.())
  const sandbox = await readOrNull(() => deps.getSandboxState?.())
  const pack = assembleSystemPrompt({
    languagePrompt: snapshot.languagePrompt,
    userSystem: snapshot.userSystem,
    taskTier: snapshot.taskTier,
    agentHome,
    workspaceInfo: snapshot.workspaceInfo,
    permissions,
    sandbox,
    stableDataChunks: [...(snapshot.stableDataChunks ?? []), mcp],
    turnDataChunks: [
      ...(snapshot.turnDataChunks ?? []),
      ...[settledJobs, codebase, gitDiff, changes, openFiles, agentsMd],
      ...[goal, handoff, repoMap, ...memories],
    ],
    now: snapshot.now,
    limits,
  })

  const total = performance.now() - startedAt
  if (total >= SLOW_RPC_LOG_MS) {
    const longest = Math.max(code.ms, memory.ms)
    const [all, codeMs, memoryMs, longestMs, rest] = [total, code.ms, memory.ms, longest, total - longest].map((ms) =>
      Math.max(0, Math.round(ms)),
    )
    console.warn(
      `[zolvar:prep] 装配 ${all}ms（代码链 ${codeMs}ms / 记忆技能 ${memoryMs}ms，并行取最长 ${longestMs}ms / 其余 ${rest}ms）`,
    )
  }
  return {
    ...pack,
    ...(Object.keys(memoryAudit).length > 0 && { memoryAudit }),
    indexAudit: {
      allow: snapshot.allowCodebase,
      code: codebase ? (textHasCodebaseMention(snapshot.userQuery) ? 'explicit' : 'auto') : null,
      repoMap: !!repoMap,
    },
  }
}
