// The two kinds of consolidation: of one finished run, and of everything recent. Each reads, asks the model once and
// applies its answer.
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import type { MemoryRow } from '../../../foundation/core-client/core-protocol.ts'
import { watchForgotten, withoutForgotten } from '../forgotten.ts'
import { AGENTS_MD_PATH } from '../map/agents-md.ts'
import { PROJECT_MEMORY_REL_PATH, parseProjectMemoryEntries } from '../project-memory.ts'
import type { KnowledgeAnswer } from './answer.ts'
import { applyAgentsUpdates, applyMemoryItems, archiveMemories, materializeProjectMemoryFile } from './apply.ts'
import type { KnowledgeContext } from './context.ts'
import { gatherPeriodicCorpus, isAgentsMdEnabled, projectFilesOf, readAgentsContext } from './corpus.ts'
import { callLlm, resolveLlmCall } from './llm.ts'
import { buildKnowledgeSystemPrompt, buildPeriodicMessage, buildTaskMessage, type TaskSource } from './prompt.ts'
import type { KnowledgeSettings } from './settings.ts'
import type { FinishedRun, KnowledgeSignals } from './signals.ts'
import { withoutTakenOut } from './written-entries.ts'

const TEMPERATURE = 0.12
/** Among so many of the newest messages stands the question of a run that has just ended. */
const RUN_MESSAGES = 20
const NOTHING_TO_LEARN = { ok: true, skipped: true, reason: 'empty' } as const
const NO_ANSWER: KnowledgeAnswer = { memories: [], isCut: false, agents_updates: [], archive_memory_ids: [] }

/** All that is kept of a run while it waits. */
export interface KnowledgeRunFacts extends Omit<FinishedRun['opts'], 'userText'> {
  source: TaskSource
  runId?: string | null
  signals: KnowledgeSignals
  /** The message that it has answered, once that is known. */
  questionId: Promise<number | undefined>
  hasForgottenSince(): Promise<boolean>
}

export interface KnowledgeCounts {
  memorySaved: number
  memoryMerged: number
  memorySkipped: number
  agentsApplied: number
  archived?: number
}

export type KnowledgeRunResult =
  | ({ ok: true } & KnowledgeCounts)
  | { ok: true; skipped: true; reason: 'empty' }
  | { ok: false; reason: 'no_model' | 'llm_failed' }
  | { ok: false; error: string }

/** For a run that has just ended. Undefined when nothing of it is stored. */
export async function findQuestion({ gateway }: Pick<KnowledgeContext, 'gateway'>, sessionId: string) {
  const messages = await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: RUN_MESSAGES }).catch(() => [])
  return messages.findLast(({ role }) => role === 'user')?.id
}

/**
 * The user may have pasted what nobody should know, and has taken it back or deleted the whole conversation; or has had
 * a memory forgotten, or put right, that this run still went by.
 */
async function isTakenBack({ gateway, sessionId }: KnowledgeContext, facts: KnowledgeRunFacts) {
  const { questionId, hasForgottenSince } = facts
  if (await hasForgottenSince()) return true
  const id = await questionId
  if (id === undefined) return false
  const [message] = await gateway.invokeRpc('memory.messages_older', { sessionId, beforeId: id + 1, limit: 1 })
  return message?.id !== id
}

export async function runTaskMaintenance(ctx: KnowledgeContext, facts: KnowledgeRunFacts): Promise<KnowledgeRunResult> {
  if (await isTakenBack(ctx, facts)) return NOTHING_TO_LEARN
  const llm = resolveLlmCall(ctx, facts)
  if (!llm) return { ok: false, reason: 'no_model' }
  const request = {
    system: buildKnowledgeSystemPrompt({ agentsEnabled: isAgentsMdEnabled(ctx) }),
    user: buildTaskMessage(facts.source, await readAgentsContext(ctx), facts.signals),
    temperature: TEMPERATURE,
    maxTokens: ctx.limits.knowledgeMaxTokens,
    timeoutMs: ctx.limits.knowledgeTimeoutMs,
  }
  const metadata = { sourceRunId: facts.runId ?? undefined, questionId: await facts.questionId }
  const origin = { source: 'auto_consolidation', metadata }
  return inJob(ctx, {
    scope: ctx.workspacePath ? 'unified' : 'global',
    reason: 'task_completed',
    ask: () => callLlm(llm, request),
    apply: async (answer) => {
      const { memories, agents_updates } = (await isTakenBack(ctx, facts)) ? NO_ANSWER : answer
      return {
        ...(await applyMemoryItems(ctx, memories, origin)),
        agentsApplied: await applyAgentsUpdates(ctx, agents_updates),
      }
    },
  })
}

export async function runPeriodicMaintenance(
  ctx: KnowledgeContext,
  settings: KnowledgeSettings,
  reason: string,
  /** What the last run has gone through. While nobody is there it stays as it is, and would be paid for again. */
  known: { corpus: string },
): Promise<KnowledgeRunResult> {
  const { gateway, limits } = ctx
  const hasForgottenSince = watchForgotten(gateway.invokeRpc, ctx.workspacePath)
  await materializeProjectMemoryFile(ctx).catch(() => {}) // the next run tries again
  const corpus = await gatherPeriodicCorpus(ctx, settings)
  if (corpus.isEmpty || corpus.userContent === known.corpus) return NOTHING_TO_LEARN
  const llm = resolveLlmCall(ctx)
  if (!llm) return { ok: false, reason: 'no_model' }

  const ages = { staleDays: limits.knowledgeDecayStaleDays, archiveDays: limits.knowledgeDecayArchiveDays }
  await gateway.invokeRpc('memory.long_decay', ages).catch(() => {}) // as above
  await gateway.invokeRpc('memory.long_reindex', { limit: limits.knowledgeReindexLimit }).catch(() => {})
  const request = {
    system: buildKnowledgeSystemPrompt({ fullPeriodic: true, agentsEnabled: isAgentsMdEnabled(ctx) }),
    user: buildPeriodicMessage(ctx.workspacePath, llm.model, corpus.userContent),
    temperature: TEMPERATURE,
    maxTokens: limits.knowledgePeriodicMaxTokens,
    timeoutMs: limits.knowledgePeriodicTimeoutMs,
  }
  return inJob(ctx, {
    scope: ctx.workspacePath ? 'workspace' : 'global',
    reason,
    ask: () => callLlm(llm, request),
    apply: async (given, consolidationJobId) => {
      const answer = (await hasForgottenSince()) ? NO_ANSWER : given
      const { memories, agents_updates } = await withoutRejected(ctx, answer, corpus.shownMemories)
      const merged = corpus.shownMemories.filter(({ id }) => answer.archive_memory_ids.includes(String(id)))
      const mergedFrom = merged.map(({ id }) => id) // so that whatever the user takes back goes from the merged text too
      const origin = { source: 'periodic_consolidation', metadata: { consolidationJobId, mergedFrom } }
      const counts = await applyMemoryItems(ctx, memories, origin)
      // Nobody can tell which memories went into a text that was not stored, so then all stay.
      const areAllStored = !answer.isCut && counts.memorySaved + counts.memoryMerged === memories.length
      const isDone = areAllStored || !(answer.isCut || answer.archive_memory_ids.length)
      if (isDone) known.corpus = corpus.userContent
      return {
        ...counts,
        archived: areAllStored ? await archiveMemories(ctx, answer, corpus.shownMemories) : 0,
        agentsApplied: await applyAgentsUpdates(ctx, agents_updates),
      }
    },
  })
}

/** Without what the user has had forgotten, has taken out of the project's files or has not let in there. */
async function withoutRejected(ctx: KnowledgeContext, answer: KnowledgeAnswer, standing: readonly MemoryRow[]) {
  const remembered = await withoutForgotten(ctx.gateway.invokeRpc, answer.memories, standing)
  if (!ctx.workspacePath) return { memories: remembered, agents_updates: [] }
  const files = projectFilesOf(ctx)
  const [memory, map] = await Promise.all([files.readStart(PROJECT_MEMORY_REL_PATH), files.readStart(AGENTS_MD_PATH)])
  const { project = [], global = [] } = Object.groupBy(remembered, ({ scope }) => scope)
  return {
    memories: [...global, ...withoutTakenOut(ctx, 'memory', project, parseProjectMemoryEntries(memory))],
    agents_updates: withoutTakenOut(ctx, 'map', answer.agents_updates.map(fieldsOf), parseProjectMemoryEntries(map)),
  }
}

/** For the settings page. */
export function summaryOf(result: KnowledgeRunResult): string {
  if ('error' in result) return result.error
  if ('reason' in result)
    return { empty: '无可整理内容', no_model: '无可用对话模型', llm_failed: '模型调用失败' }[result.reason]
  const { memorySaved, memoryMerged, memorySkipped, archived, agentsApplied } = result
  return `记忆+${memorySaved} 合并${memoryMerged} 弃${memorySkipped} 归档${archived} AGENTS${agentsApplied}`
}

interface Job {
  scope: string
  reason: string
  ask(): Promise<KnowledgeAnswer>
  apply(answer: KnowledgeAnswer, jobId?: number): Promise<KnowledgeCounts>
}

/** The ledger's record of the run is a trail, not a gate: the run goes on without one. */
async function inJob({ gateway }: KnowledgeContext, { ask, apply, ...job }: Job): Promise<KnowledgeRunResult> {
  const jobId = (await gateway.invokeRpc('memory.consolidation_job_create', job).catch(() => null))?.jobId

  async function finishJob(status: 'completed' | 'failed', error?: string) {
    if (jobId) await gateway.invokeRpc('memory.consolidation_job_finish', { jobId, status, error }).catch(() => {})
  }

  let answer: KnowledgeAnswer | undefined
  try {
    answer = await ask()
    const counts = await apply(answer, jobId)
    await finishJob('completed')
    return { ok: true, ...counts }
  } catch (error) {
    await finishJob('failed', messageOf(error))
    return answer ? { ok: false, error: messageOf(error) } : { ok: false, reason: 'llm_failed' }
  }
}
