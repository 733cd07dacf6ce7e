// How full the model's context would be if the session in view sent its next request now.

import {
  estimateMessagesTokens,
  estimateMessageTokens,
  estimateTextTokens,
} from '../../../foundation/llm/token-estimate.ts'
import {
  chatInput,
  currentSessionId,
  isCurrentSessionSending,
  messages,
  sessionActiveRuns,
} from '../../sessions/chat-state.ts'
import { getPendingAttachments } from '../../sessions/composer-drafts.ts'
import { estimateMessagesTokensViaMain } from '../../turn/prepare/compaction-preflight.ts'
import { scheduleCompactionStatsRefresh } from './compaction-stats.ts'
import { paintContextProgressRing } from './context-ring.ts'
import { contextMessageOf, estimateHistoryTokens, estimateInflightRunTokens } from './token-counts.ts'

const CONTEXT_ESTIMATE_IPC_DEBOUNCE_MS = 900
const REFRESH_COALESCING_MS = 280

/** What a run sends besides the history. */
interface RunEstimate {
  system: number
  tools: number
  /** The history's size after a compaction during this run. */
  workingTokens?: number
}

const runEstimates = new Map<string, RunEstimate>()

/** The history's size after each session's latest compaction; it outlasts the run. */
const compactedTokens = new Map<string, number>()

/** Moves on with every refresh, so that a count that arrives late is dropped. */
let contextProgressSeq = 0
let refreshTimer = 0
let coreCountTimer = 0
let coreCountInFlight = false

const runEstimateOf = (sessionId: string): RunEstimate => runEstimates.get(sessionId) ?? { system: 0, tools: 0 }

const draftMessage = () => (chatInput.value.trim() ? { role: 'user' as const, content: chatInput.value } : undefined)

function unsentMessages() {
  const lines = getPendingAttachments().map((file) => `附件：${file.originalName || file.path}`)
  const attached = lines.length ? { role: 'user' as const, content: lines.join('\n') } : undefined
  return [draftMessage(), attached].filter((message) => message !== undefined)
}

/** A history that has become shorter than its compacted size, after a withdrawn turn, counts as it is. */
function resolveWorkingMessageTokens(raw: number) {
  const duringRun = isCurrentSessionSending() ? runEstimateOf(currentSessionId).workingTokens : undefined
  return duringRun ?? Math.min(raw, compactedTokens.get(currentSessionId) ?? raw)
}

function paint(rawMessages: number, inflight: number) {
  const { system, tools } = runEstimateOf(currentSessionId)
  paintContextProgressRing({ system, tools, messages: resolveWorkingMessageTokens(rawMessages), rawMessages, inflight })
}

const isCoreLikelyBusy = () => sessionActiveRuns.values().some((live) => !live.finished)

async function countInCore() {
  if (coreCountInFlight || isCoreLikelyBusy()) return
  const seq = contextProgressSeq
  coreCountInFlight = true
  try {
    const tokens = await estimateMessagesTokensViaMain([...messages.map(contextMessageOf), ...unsentMessages()])
    if (seq === contextProgressSeq && !isCoreLikelyBusy()) paint(tokens, 0)
  } catch {
    // the page's own count stays
  } finally {
    coreCountInFlight = false
  }
}

function dropCoreCount() {
  contextProgressSeq++
  clearTimeout(coreCountTimer)
}

export function refreshContextProgress() {
  const draft = draftMessage()
  // The draft is also counted apart from the messages, where a compacted history's cap would swallow it.
  const inflight =
    estimateInflightRunTokens(sessionActiveRuns.get(currentSessionId)) + (draft ? estimateMessageTokens(draft) : 0)
  paint(estimateHistoryTokens(messages) + estimateMessagesTokens(unsentMessages()), inflight)
  dropCoreCount()
  if (!isCoreLikelyBusy()) coreCountTimer = window.setTimeout(countInCore, CONTEXT_ESTIMATE_IPC_DEBOUNCE_MS)
}

/** For the events of a live run, which come in bursts. */
export function scheduleContextProgressRefresh() {
  refreshTimer ||= window.setTimeout(() => {
    refreshTimer = 0
    refreshContextProgress()
  }, REFRESH_COALESCING_MS)
}

export function setSessionContextEstimate(sessionId: string, prepared: { system: string; toolsTokenEst: number }) {
  const system = estimateTextTokens(prepared.system)
  runEstimates.set(sessionId, { ...runEstimateOf(sessionId), system, tools: prepared.toolsTokenEst })
}

export function noteContextCompaction(result: { tokensBefore?: number; tokensAfter?: number }, sessionId: string) {
  const { tokensBefore, tokensAfter } = result
  if (Number.isFinite(tokensAfter)) {
    runEstimates.set(sessionId, { ...runEstimateOf(sessionId), workingTokens: tokensAfter })
    if (Number.isFinite(tokensBefore)) compactedTokens.set(sessionId, tokensAfter!)
  }
  refreshContextProgress()
  scheduleCompactionStatsRefresh()
}

export function clearSessionCompactionSnapshot(sessionId: string) {
  compactedTokens.delete(sessionId)
}

/** At the start and at the end of a run. */
export function resetActiveRunContextUiState(sessionId: string) {
  runEstimates.delete(sessionId)
  if (sessionId !== currentSessionId) return
  dropCoreCount()
  clearTimeout(refreshTimer)
  refreshTimer = 0
}
