// Whether a history must be folded before a turn, and how many tokens a list of messages takes.
import type { CompactionOutcome, CompactMessagesOptions } from '../../agent/context/compaction-agent.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { request } from '../channel.ts'

export interface CompactionRequest extends Omit<CompactMessagesOptions, 'signal'> {
  messages: ChatMessage[]
}

type TokenEstimate = { tokens: number } | { tokens: null; error: string }

export const COMPACTION_CHANNELS = {
  compactionMaybeCompact: request<CompactionRequest, CompactionOutcome>()('compaction:maybe-compact'),
  compactionEstimateTokens: request<{ messages: ChatMessage[] }, TokenEstimate>()('compaction:estimate-tokens'),
}
