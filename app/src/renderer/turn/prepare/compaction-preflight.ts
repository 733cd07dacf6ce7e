// Lets the main process fold an overlong history before a segment starts, and count the tokens of a short one.

import type { CompactionOutcome } from '../../../agent/context/compaction-agent.ts'
import { compactionArchiveRow } from '../../../agent/context/compaction-loop.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../../foundation/core-client/core-protocol.ts'
import { estimateMessagesTokens } from '../../../foundation/llm/token-estimate.ts'
import { messageContentText } from '../../../foundation/messages/message-text.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { getActiveRuntimeSettings, getEffectiveInputBudget } from '../../models/runtime-settings.ts'
import { noteContextCompaction } from '../../panes/context/context-estimate.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { isUserAbortError } from '../loop/user-abort.ts'
import type { ChatBody } from '../turn-state.ts'

const ESTIMATE_TOKENS_MESSAGE_CHAR_CAP = 16_000
/** A longer list is not worth its trip across the bridge. */
const LOCAL_ESTIMATE_ABOVE_CHARS = 48_000

export interface CompactionPreflight {
  compacted: boolean
  /** Why a fold that may have been due did not run. */
  skipped?: string
  foldError?: string
}

/** Replaces the messages of `body` when they were folded. Only a stop fails the turn here. */
export async function applyContextCompaction(
  body: ChatBody,
  { sessionId }: { sessionId: string },
): Promise<CompactionPreflight> {
  try {
    const outcome = await bridge.compactionMaybeCompact?.({
      messages: body.messages,
      tokenBudget: getEffectiveInputBudget(getActiveRuntimeSettings({ sessionId })),
      force: false,
      toolsChars: body.tools ? JSON.stringify(body.tools).length : 0,
      sessionId,
      model: body.model,
    })
    if (outcome?.foldSkipped) return { compacted: false, skipped: outcome.foldSkipped, foldError: outcome.foldError }
    if (!outcome?.compacted) return { compacted: false }
    body.messages = outcome.messages
    announceCompaction(outcome, sessionId)
    return { compacted: true }
  } catch (error) {
    if (isUserAbortError(error)) throw error
    console.warn('context compaction skipped', error)
    return { compacted: false, skipped: 'error', foldError: messageOf(error) || 'compaction failed' }
  }
}

function announceCompaction(outcome: CompactionOutcome, sessionId: string) {
  const row = compactionArchiveRow(sessionId, resolveSessionWorkspacePathSync(sessionId), outcome)
  gatewayCall('memory.compaction_archive', row).catch((error) => console.warn('compaction archive failed', error))
  tellOfCompaction(outcome, sessionId, t('turn_outputs_folded'))
}

type TokenCounts = Pick<CompactionOutcome, 'tokensBefore' | 'tokensAfter'>

/** '' when a count is missing. */
export function describeTokenChange({ tokensBefore = Number.NaN, tokensAfter = Number.NaN }: TokenCounts): string {
  const counts = [tokensBefore, tokensAfter]
  if (!counts.every(Number.isFinite)) return ''
  return `${counts.map((count) => Math.round(count).toLocaleString()).join(' → ')} tokens`
}

/** To the context ring and the user, for a fold before the loop or inside it. */
export function tellOfCompaction(counts: TokenCounts, sessionId: string, textWithoutCounts: string) {
  noteContextCompaction(counts, sessionId)
  const change = describeTokenChange(counts)
  const text = change ? t('turn_compacted_by', change) : textWithoutCounts
  showAgentToast(t('turn_compacted'), text, { variant: 'info' })
}

/** Never fails: the page's own estimate stands in. */
export async function estimateMessagesTokensViaMain(
  list: readonly Pick<ChatMessage, 'role' | 'content'>[],
): Promise<number> {
  const texts = list.map(({ role, content }) => ({ role, content: messageContentText(content) }))
  const chars = texts.reduce((sum, { content }) => sum + content.length, 0)
  if (chars > LOCAL_ESTIMATE_ABOVE_CHARS) return estimateMessagesTokens(list)

  const shortened = texts.map(({ role, content }) => ({ role, content: shorten(content) }))
  const answer = await bridge.compactionEstimateTokens?.({ messages: shortened }).catch(() => null)
  return answer?.tokens ?? estimateMessagesTokens(shortened)
}

const shorten = (text: string) =>
  text.length > ESTIMATE_TOKENS_MESSAGE_CHAR_CAP
    ? `${text.slice(0, ESTIMATE_TOKENS_MESSAGE_CHAR_CAP).toWellFormed()}…`
    : text
