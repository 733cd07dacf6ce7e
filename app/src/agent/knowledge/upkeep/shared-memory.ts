// Folds what repeats itself in the shared memory. Whoever gets the database's lock does it; everyone else returns at once.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Candidate } from '../../../services/memory-shared/consolidation.ts'
import { compactPlainText } from '../../context/recall.ts'
import { withoutForgotten } from '../forgotten.ts'
import type { KnowledgeContext } from './context.ts'
import { callLlm, resolveLlmCall } from './llm.ts'
import { SHARED_CONSOLIDATE_SYSTEM } from './prompt.ts'

const MIN_CANDIDATES = 3
/** Of a longer entry the model sees the beginning only, and the rest would be lost with it. */
const CANDIDATE_MAX_CHARS = 400

export type SharedConsolidationResult =
  | { ok: true; scanned: number; merged: number; created: number }
  | { ok: false; reason?: 'inactive' | 'locked_or_cooldown'; error?: string }

/** Never fails. */
export async function runSharedMemoryConsolidation(
  ctx: KnowledgeContext,
  trigger: string,
): Promise<SharedConsolidationResult> {
  const { sharedMemory, limits } = ctx
  if (!sharedMemory.active()) return { ok: false, reason: 'inactive' }
  const forgotten = await ctx.gateway.invokeRpc('memory.long_forgotten', {}).catch(() => [])
  await sharedMemory.retire(forgotten)
  const claim = await sharedMemory.claimConsolidation(trigger, limits.sharedMemoryConsolidateIntervalMs)
  if (!claim) return { ok: false, reason: 'locked_or_cooldown' }

  const run = { scanned: 0, merged: 0, created: 0, model: '', error: '' }
  try {
    // In other words, what the user has had forgotten would not be recognised any more.
    const candidates = await withoutForgotten(ctx.gateway.invokeRpc, await claim.listConsolidationCandidates())
    run.scanned = candidates.length
    if (candidates.length >= MIN_CANDIDATES) {
      const llm = resolveLlmCall(ctx)
      if (!llm) throw new Error('未配置可用的文本模型')
      run.model = llm.model
      const { memories, isCut, archive_memory_ids } = await callLlm(llm, {
        system: SHARED_CONSOLIDATE_SYSTEM,
        user: describeCandidates(candidates),
        temperature: 0.2,
        maxTokens: limits.knowledgeMaxTokens,
        timeoutMs: limits.knowledgeTimeoutMs,
      })
      // Nobody can tell which entries went into a merged text that was cut off, so then all stay.
      const merged = candidates.filter(
        ({ id, content }) => !isCut && content.length <= CANDIDATE_MAX_CHARS && archive_memory_ids.includes(`${id}`),
      )
      run.merged = await claim.applyConsolidation(
        merged.map(({ id }) => id),
        memories,
      )
      run.created = memories.length
    }
    return { ok: true, scanned: run.scanned, merged: run.merged, created: run.created }
  } catch (error) {
    run.error = messageOf(error) || 'unknown'
    ctx.log.warn(`[zolvar:memory] shared memory consolidation failed: ${run.error}`)
    return { ok: false, error: run.error }
  } finally {
    await claim.releaseConsolidation(run)
  }
}

function describeCandidates(candidates: Candidate[]): string {
  const lines = candidates.map(
    ({ id, importance, accessCount, content }) =>
      `- id=${id} · 重要度${importance.toFixed(2)} · 被召回${accessCount}次 · ${compactPlainText(content, CANDIDATE_MAX_CHARS)}`,
  )
  return `以下是共享记忆库里的 ${candidates.length} 条条目（来自局域网多台机器）：\n\n${lines.join('\n')}`
}
