// The messages of a request, built by the shared rules with the page's way of reading stored texts.

import { type ContextAudit, completionCapsOf } from '../../../agent/context/completion-fold.ts'
import {
  buildCompletionMessagesFromHistory,
  buildSessionChatHistoryFromMessages,
  type HistoryHelpers,
  type PreparedTask,
  reprojectContinueLoopMessages,
} from '../../../agent/context/session-transcript.ts'
import {
  formatCompactionArchiveBlock,
  mergeCompactionBlockIntoTurnRide,
  type SystemPromptPack,
} from '../../../agent/context/system-prompt-pack.ts'
import type { ChatMessage } from '../../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { buildToolTraceFallbackReply } from '../../chat/bubbles/tool-summary-reply.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { getActiveRuntimeSettings, getEffectiveInputBudget } from '../../models/runtime-settings.ts'
import { splitPersistedAssistantTrace } from '../../trace/stored-reply.ts'
import { compactPlainText } from '../records/state-snapshot.ts'
import type { AgentRunFrame, ChatBody } from '../turn-state.ts'

/**
 * An upper bound in characters, whatever the size of the model's budget.
 */
const PLANNER_HISTORY_MAX_CHARS = 32_000

/**
 * The shared rules get the page's functions handed in, so they need not import anything from the
 * renderer.
 */
export function getSessionContextHelpers(): HistoryHelpers {
  return {
    unpackAssistantMeta: unpackMessageMeta,
    // Only the text of a user message counts here; the metadata stored with it is left behind.
    unpackUserContent: (raw) => unpackMessageMeta(raw).content.trim(),
    splitPersistedAssistantTrace,
    toolFallback: (trace) => buildToolTraceFallbackReply(trace as TraceEntry[]),
    compactPlainText,
  }
}

/** `audit` is filled in: only here is it known what was folded or cut. */
export function buildCompletionMessages(
  sessionId: string,
  { stable, turnRide }: SystemPromptPack,
  task: PreparedTask,
  history: readonly object[],
  audit: ContextAudit,
): ChatMessage[] {
  // Writes into the caller's own object. The sizes are those before any cut, so they can be
  // compared with what the builder adds.
  Object.assign(audit, {
    sysStableChars: stable.length,
    turnRideChars: turnRide.length,
    historyMessages: history.length,
  })
  // The same object goes along with the limits, which lets the builder record its folds and cuts
  // in it.
  const caps = { ...completionCapsOf(getAgentLimits({ sessionId })), audit }
  const helpers = getSessionContextHelpers()
  return buildCompletionMessagesFromHistory(history, stable, task, task.hasImages, helpers, turnRide, caps)
}

/** Shorter than a request's own history when that is long: a plan is one request, and nothing compacts it. */
export function buildPlannerHistory(sessionId: string, history: readonly object[]): string {
  const budget = getEffectiveInputBudget(getActiveRuntimeSettings({ sessionId }))
  // Takes half the budget figure, up to the fixed bound. A budget of 40,000 gives 20,000
  // characters, and from 64,000 upwards it stays at 32,000.
  const historyMaxChars = Math.min(PLANNER_HISTORY_MAX_CHARS, budget / 2)
  const limits = completionCapsOf(getAgentLimits({ sessionId }))
  // Only the total and the folded part are replaced; the other limits remain those of the session.
  // With a total of 20,000 the folded part gets about 6,667, so it shrinks together with the
  // total.
  const caps = { ...limits, historyMaxChars, foldedMaxChars: historyMaxChars / 3 }
  const helpers = getSessionContextHelpers()
  // The empty strings and the null leave out system text, turn ride and task, so that only the
  // history is flattened into the one string the planner takes.
  return buildSessionChatHistoryFromMessages(
    buildCompletionMessagesFromHistory(history, '', null, false, helpers, '', caps),
  )
}

/** The turn's first messages and the paused segment's own rounds; a compaction in between comes with the ride. */
export async function reprojectContinueFromBody(
  sessionId: string,
  frame: AgentRunFrame,
  body: ChatBody,
): Promise<ChatBody> {
  // The ride kept in the frame dates from before the pause, so the archive is asked again before
  // the messages are put together.
  const turnRide = await refreshTurnRideFromArchive(frame.turnRide, sessionId)
  // The prefix comes from the frame and the rounds from the body. Both are needed, since the
  // body's list alone does not say where the turn's opening messages end.
  const parts = { prefixMessages: frame.bookPrefixMessages, liveLoopMessages: body.messages, turnRide }
  // A new body with all other fields carried over; the one passed in keeps its messages.
  return { ...body, messages: reprojectContinueLoopMessages(parts) }
}

/**
 * Only the latest archived compaction is asked for. The formatting and merging are inside the
 * `try` as well, so any failure there also leaves the old ride in use and does not stop the turn
 * from going on.
 */
async function refreshTurnRideFromArchive(turnRide: string, sessionId: string): Promise<string> {
  try {
    const rows = await gatewayCall('memory.compaction_recent', { sessionId, limit: 1 })
    return mergeCompactionBlockIntoTurnRide(turnRide, formatCompactionArchiveBlock(rows))
  } catch {
    return turnRide
  }
}
