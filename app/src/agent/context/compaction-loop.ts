// What every loop that the main process drives does about a folded history: fold on request, and archive each fold.

import type { ChatMessage, FoldFact } from '../../foundation/core-client/core-protocol.ts'
import type { AbortSignalLike } from '../../foundation/llm/llm-reconnect-retry.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import type { CompactionAgent, CompactionOutcome } from './compaction-agent.ts'

/** Short, since the request after a fold waits for its archive. */
const ARCHIVE_TIMEOUT_MS = 2000

export interface LoopCompactionOptions {
  compactionAgent: Pick<CompactionAgent, 'maybeCompactMessages'>
  gateway: GatewayCaller
  sessionId?: string | null
  workspacePath?: string | null
  /** 0: each fold computes the budget of the run's tier. */
  tokenBudget?: number
  contextTierId?: string | null
  model?: string | null
}

export interface LoopCompactionContext {
  toolsChars?: number
  observedPromptTokens?: number | null
  force?: boolean
  signal?: AbortSignalLike | null
}

export interface LoopCompactionHandler {
  (messages: ChatMessage[], compactCtx?: LoopCompactionContext): Promise<CompactionOutcome>
  /** The id of the archive row of a fold inside a run, or null. */
  archiveFold(fact: FoldFact | null | undefined): Promise<number | null>
}

export type FoldCounts = Partial<Pick<FoldFact, 'level' | 'tokensBefore' | 'tokensAfter'>>

export function compactionArchiveRow(sessionId: string, workspacePath: string | null | undefined, counts: FoldCounts) {
  const tokensBefore = Number(counts.tokensBefore) || 0
  const tokensAfter = Number(counts.tokensAfter) || 0
  return {
    sessionId,
    workspacePath: workspacePath || null,
    tokensBefore,
    tokensAfter,
    summary: counts.level ? `折叠：${tokensBefore} → ${tokensAfter} token（L${counts.level}）` : null,
    foldedTranscript: null, // the content stays in the messages
  }
}

export function buildLoopCompactionHandler(options: LoopCompactionOptions): LoopCompactionHandler {
  const { compactionAgent, gateway, sessionId, workspacePath, tokenBudget, contextTierId, model } = options

  /** Null on any failure: a request snapshot without an archive id is better than one with a false id. */
  async function writeArchive(counts: FoldCounts): Promise<number | null> {
    const row = compactionArchiveRow(sessionId ?? '', workspacePath, counts)
    try {
      const answer = await gateway.invokeRpc('memory.compaction_archive', row, { timeoutMs: ARCHIVE_TIMEOUT_MS })
      return answer?.id ?? null
    } catch {
      return null
    }
  }

  async function compact(messages: ChatMessage[], compactCtx: LoopCompactionContext = {}): Promise<CompactionOutcome> {
    const outcome = await compactionAgent.maybeCompactMessages(messages, {
      ...compactCtx,
      force: !!compactCtx.force,
      tokenBudget,
      contextTierId,
      model,
      sessionId,
    })
    if (!outcome.compacted) return outcome
    const compactionArchiveId = await writeArchive(outcome)
    return compactionArchiveId === null ? outcome : { ...outcome, compactionArchiveId }
  }

  return Object.assign(compact, {
    archiveFold: async (fact: FoldFact | null | undefined) => (fact?.level ? writeArchive(fact) : null),
  })
}
