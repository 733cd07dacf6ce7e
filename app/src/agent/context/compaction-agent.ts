// Folding on request: asks the core to shorten a list of messages now, and keeps the record of every fold.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type { ChatMessage, CompactionFoldResult, FoldFact } from '../../foundation/core-client/core-protocol.ts'
import { requireReady } from '../../foundation/core-client/ready-core.ts'
import {
  type AbortSignalLike,
  isAbortError,
  raceAbortable,
  throwIfAborted,
} from '../../foundation/llm/llm-reconnect-retry.ts'
import { resolveFoldSpec } from '../../foundation/settings/input-budget.ts'
import { compactionTelemetryRow, recordCompactionTelemetry } from './compaction-telemetry.ts'

const ESTIMATE_TIMEOUT_MS = 10_000

/** What came of a fold on request. A field that the core did not give is absent. */
export interface CompactionOutcome extends Partial<Omit<CompactionFoldResult, 'messages'>> {
  /** The shortened list, or the given one. */
  messages: ChatMessage[]
  compacted: boolean
  triggered: boolean
  tokenBudget: number
  triggerRatio: number
  compactionArchiveId?: number
}

export interface CompactMessagesOptions {
  /** 0: the budget of the tier and model. */
  tokenBudget?: number
  contextTierId?: string | null
  model?: string | null
  sessionId?: string | null
  toolsChars?: number
  /** Folds below the trigger line too. */
  force?: boolean
  /** What the server counted for the previous request. */
  observedPromptTokens?: number | null
  signal?: AbortSignalLike | null
}

export interface FoldTelemetryOptions {
  force?: boolean
  sessionId?: string | null
  startedAt?: number
}

export type CompactionAgent = ReturnType<typeof createMainCompactionAgent>

export function createMainCompactionAgent(
  userData: string,
  coreBridge: Pick<CoreBridge, 'invoke' | 'isReady'> | null | undefined,
) {
  async function estimateMessagesTokens(messages: ChatMessage[]): Promise<number> {
    const answer = await requireReady(coreBridge).invoke('compaction.estimate', { messages }, ESTIMATE_TIMEOUT_MS)
    return Number(answer?.tokens) || 0
  }

  async function maybeCompactMessages(
    messages: ChatMessage[],
    options: CompactMessagesOptions = {},
  ): Promise<CompactionOutcome> {
    const startedAt = Date.now()
    const core = requireReady(coreBridge)
    const { sessionId, signal } = options
    const force = !!options.force
    const spec = resolveFoldSpec({ userData, ...options }, options.tokenBudget)
    throwIfAborted(signal)

    const observed = options.observedPromptTokens
    const request = {
      messages,
      ...spec,
      observedPromptTokens: typeof observed === 'number' && Number.isFinite(observed) && observed > 0 ? observed : null,
      force,
    }
    let answer: Partial<CompactionFoldResult> | null
    try {
      // An abort ends only the waiting: the core is done in milliseconds anyway.
      answer = await raceAbortable(core.invoke('compaction.fold', request), signal)
    } catch (error) {
      if (isAbortError(error)) throw error
      const foldError = messageOf(error)
      console.warn('[compaction] fold 失败（已记 failed）', foldError)
      answer = { triggered: true, foldSkipped: 'rpc_error', foldError }
    }
    throwIfAborted(signal)

    const outcome: CompactionOutcome = {
      ...answer,
      messages: Array.isArray(answer?.messages) ? answer.messages : messages,
      compacted: !!answer?.compacted,
      triggered: !!answer?.triggered,
      ...spec,
    }
    recordCompactionTelemetry(userData, compactionTelemetryRow({ payload: outcome, force, sessionId, startedAt }))
    return outcome
  }

  return { estimateTokens: estimateMessagesTokens, estimateMessagesTokens, maybeCompactMessages }
}

/** Records a fold that the core made by itself, inside a run. */
export function recordFoldTelemetry(
  userData: string | null | undefined,
  fact: FoldFact | null | undefined,
  { force, sessionId, startedAt = Date.now() }: FoldTelemetryOptions = {},
): void {
  if (!fact?.level) return
  const payload = { ...fact, compacted: true, triggered: true }
  recordCompactionTelemetry(userData, compactionTelemetryRow({ payload, force, sessionId, startedAt }))
}
