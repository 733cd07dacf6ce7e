// Prepares the prompt of a turn: recalls every context block at once and places what came back in one fixed order.

import { closeFence } from '../../foundation/base/fenced-text.ts'
import { SLOW_RPC_LOG_MS } from '../../foundation/core-client/core-rpc-timeouts.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import type { PermissionSnapshot, SandboxFacts } from '../catalog/capabilities.ts'
import { fetchAgentsMdBlock } from './agents-md-block.ts'
import {
  fetchCodebaseBlock,
  fetchGitDiffBlock,
  fetchGraphRepoMapBlock,
  fetchOpenFilesBlock,
  formatRecentChanges,
  kickGraphLspEnrich,
} from './code-blocks.ts'
import { truncateText } from './completion-fold.ts'
import {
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
import { type PrepLimits, prepLimitsOf, type SystemPromptPrepSnapshot } from './prep-snapshot.ts'
import {
  fetchChatBlock,
  fetchMcpBlock,
  fetchSessionGoalBlock,
  fetchSettledJobsBlock,
  fetchSkillsBlock,
  type McpServerEntry,
  type SkillSource,
} from './service-blocks.ts'
import { type AgentHomePaths, assembleSystemPrompt, formatSystemTimeChunk, readPromptLimits } from './system-prompt.ts'
import { joinPromptChunks, type SystemPromptPack } from './system-prompt-pack.ts'
import { skipAutoCodebaseForTaskTier } from './task-tier.ts'

/** Of a ride, for what its turn adds on the way. */
const RIDE_RESERVE_CHARS = 4000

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
  /** The part of the ride that a plan's workers need as well: the date, conventions, memories and skills. */
  guidance: string
  memoryAudit?: MemoryInjectionAudit
  indexAudit: IndexInjectionAudit
}

/** Whatever can't be read is left out of the prompt. */
async function readOrNull<T>(read: () => T | Promise<T>): Promise<T | null> {
  try {
    return await read()
  } catch {
    return null
  }
}

/** Waits for blocks that are recalled side by side, and answers each under its name. */
async function allOf<Name extends string>(blocks: Record<Name, string | Promise<string>>) {
  const named = Object.entries<string | Promise<string>>(blocks).map(async ([name, block]) => [name, await block])
  return Object.fromEntries(await Promise.all(named)) as Record<Name, string>
}

/** By the common clock: the exact one is a module to load before the first request. */
async function timed<T>(work: Promise<T>): Promise<{ result: T; ms: number }> {
  const startedAt = Date.now()
  const result = await work
  return { result, ms: Date.now() - startedAt }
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

const recallCode = (snapshot: TurnSnapshot, invokeRpc: InvokeRpc, lim: PrepLimits) =>
  allOf({
    codebase: snapshot.allowCodebase ? fetchCodebaseBlock(snapshot, invokeRpc, lim) : '',
    gitDiff: snapshot.injectCode ? fetchGitDiffBlock(snapshot, invokeRpc) : '',
  })

export async function prepSystemPrompt(
  given: SystemPromptPrepSnapshot,
  deps: PrepSystemPromptDeps,
): Promise<PreparedSystemPrompt> {
  const startedAt = Date.now()
  const { invokeRpc, userDataPath } = deps
  const limits = readPromptLimits(userDataPath) // of the default tier: the preparation knows no other
  const lim = prepLimitsOf(limits)
  const snapshot = withCodeFlags(given, limits.taskTierEnabled)
  const hasQuery = !!snapshot.userQuery?.trim()
  const memoryAudit: MemoryInjectionAudit = {}

  kickGraphLspEnrich(snapshot, invokeRpc)
  const [chat, settledJobs, code, agentsMd, mcp, memory] = await Promise.all([
    fetchChatBlock(snapshot, invokeRpc),
    fetchSettledJobsBlock(snapshot, invokeRpc),
    timed(recallCode(snapshot, invokeRpc, lim)),
    fetchAgentsMdBlock(snapshot, deps, lim),
    fetchMcpBlock(snapshot, deps),
    timed(
      // In the order in which the model reads them.
      allOf({
        goal: fetchSessionGoalBlock(snapshot, invokeRpc, limits),
        handoff: fetchSessionHandoffBlock(snapshot, invokeRpc, memoryAudit),
        repoMap: fetchGraphRepoMapBlock(snapshot, invokeRpc, lim),
        projectMemory: hasQuery ? fetchProjectMemoryBlock(snapshot, invokeRpc, lim, memoryAudit) : '',
        globalMemory: fetchGlobalMemoryBlock(snapshot, invokeRpc, lim, memoryAudit),
        sharedMemory: fetchSharedMemoryBlock(snapshot, deps, lim, memoryAudit),
        compaction: fetchCompactionBlock(snapshot, invokeRpc),
        workMemory: fetchWorkMemoryBlock(snapshot, invokeRpc, memoryAudit),
        skills: fetchSkillsBlock(snapshot, deps, lim),
      }),
    ),
  ])
  const { handoff, repoMap, projectMemory, globalMemory, sharedMemory, compaction, skills } = memory.result
  const recalled = Object.values(memory.result)
  const changes = snapshot.injectCode ? formatRecentChanges(snapshot.changeRows, lim.RECENT_CHANGE_MAX) : ''

  // Of a ride that is too long the end is cut, where memories and skills stand. Code, which a tool brings again, makes room.
  const lasting = [...(snapshot.turnDataChunks ?? []), chat, settledJobs, changes, agentsMd, ...recalled]
  let room = limits.completionTurnRideMaxChars - RIDE_RESERVE_CHARS - joinPromptChunks(lasting).length
  const [codebase = '', gitDiff] = [code.result.codebase, code.result.gitDiff].map((block) => {
    const shown = closeFence(truncateText(block, room))
    room -= shown.length
    return shown
  })
  const openFiles = snapshot.injectCode
    ? await fetchOpenFilesBlock(snapshot, invokeRpc, lim, extractCodebasePathsFromBlock(codebase), room)
    : ''

  const forWorkers = [
    ...[formatSystemTimeChunk(snapshot.now), agentsMd, handoff],
    ...[projectMemory, globalMemory, sharedMemory, compaction, skills],
  ]

  const permissions = await readOrNull(() => deps.getPermissions?.())
  const agentHome = await readOrNull(() => deps.getAgentHome?.())
  const sandbox = await readOrNull(() => deps.getSandboxState?.())
  const pack = assembleSystemPrompt({
    languagePrompt: snapshot.languagePrompt,
    userSystem: snapshot.userSystem,
    taskTier: snapshot.taskTier,
    lacksPlanTools: snapshot.lacksPlanTools,
    agentHome,
    workspaceInfo: snapshot.workspaceInfo,
    permissions,
    sandbox,
    stableDataChunks: [...(snapshot.stableDataChunks ?? []), mcp],
    turnDataChunks: [
      ...(snapshot.turnDataChunks ?? []),
      ...[chat, settledJobs, codebase, gitDiff, changes, openFiles, agentsMd, ...recalled],
    ],
    now: snapshot.now,
    limits,
  })

  const total = Date.now() - startedAt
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
    guidance: joinPromptChunks(forWorkers).toWellFormed(),
    ...(Object.keys(memoryAudit).length > 0 && { memoryAudit }),
    indexAudit: {
      allow: snapshot.allowCodebase,
      code: codebase ? (textHasCodebaseMention(snapshot.userQuery) ? 'explicit' : 'auto') : null,
      repoMap: !!repoMap,
    },
  }
}
