// What a turn leaves in the view and the ledger when it ends, so that no later visit takes it for one still running.

import { persistableAssistantText } from '../../../agent/context/session-transcript.ts'
import { stoppedToolRow } from '../../../agent/tool-results/tool-row.ts'
import type { PausedAnswer } from '../../../agent/turn/stored-answer.ts'
import { textsBefore } from '../../../agent/turn/turn-account.ts'
import { reasoningTextFromTrace, stripTraceUiOnlyFields } from '../../../agent/turn/turn-delivery.ts'
import { packMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { type CardRound, isIsolatedCardEntry, type TraceEntry } from '../../../foundation/messages/run-events.ts'
import { buildToolTraceFallbackReply } from '../../chat/bubbles/tool-summary-reply.ts'
import { renderChatFromMessages } from '../../chat/render-chat.ts'
import { scheduleHistoryListRefresh } from '../../chat/run-dispatch.ts'
import type { ViewMessage, ViewMessageMeta } from '../../sessions/chat-state.ts'
import { canMutateViewMessages, isSessionBusy, messages } from '../../sessions/chat-state.ts'
import { invalidateSessionMessageCache } from '../../sessions/message-cache.ts'
import { STOPPED_THOUGHT } from '../../trace/trace-view.ts'
import { t } from '../../ui/i18n.ts'
import { replyPreviewText, speakNotice } from '../../ui/toast.ts'
import { getSessionContextHelpers } from '../prepare/completion-messages.ts'
import type { LoopPartialResult, SendTurnState } from '../turn-state.ts'
import { saveAgentPlanState, saveAgentRunState, saveAssistantTraceRecord, storeViewMessage } from './run-records.ts'
import { buildAgentStateSnapshot, metaToRecover, type RunOutcome, wasCutShort } from './state-snapshot.ts'

export interface EndedRun extends RunOutcome {
  sessionId: string
  runId: string
  userMessageId: number | null
  /** For a turn that can go on, and whose reply is in no message yet: what a reply that is recovered is made of. */
  toRecover?: PausedAnswer & { turnMeta: ViewMessageMeta }
}

/** Nothing in it looks as if it were still going on. */
export function normalizeStoppedTrace(trace: readonly TraceEntry[]): TraceEntry[] {
  return stripTraceUiOnlyFields(trace).map((row) => {
    if (!isIsolatedCardEntry(row)) return stoppedRound(row)
    return row.runDone
      ? row
      : { ...stoppedRound(row), rounds: row.rounds.map(stoppedRound), runDone: true, cutShort: true }
  })
}

function stoppedRound<Row extends CardRound>(row: Row): Row {
  return {
    ...row,
    thought: (!row.placeholder && (row.fullThought?.trim() || row.thought?.trim())) || STOPPED_THOUGHT,
    tools: (row.tools ?? []).map(stoppedToolRow),
  }
}

/** With what the turn has done: the next one gets no more of it than its text, and would do the work again. */
export function withAccount(text: string, trace: readonly TraceEntry[]): string {
  const account = buildToolTraceFallbackReply(trace)
  const parts = [text, text.includes(account) ? '' : account, textsBefore(text, trace)]
  return parts.filter(Boolean).join('\n\n')
}

export function buildAssistantMessage(
  { runId, reply, trace, status }: Pick<EndedRun, 'runId' | 'reply' | 'trace' | 'status'>,
  turnMeta: ViewMessageMeta | undefined,
): ViewMessage {
  const text = persistableAssistantText(reply, trace, getSessionContextHelpers())
  const body = wasCutShort(status) ? withAccount(text, trace) : text
  const reasoning = reasoningTextFromTrace(trace)
  return {
    role: 'assistant',
    content: packMessageMeta(body, { ...turnMeta, traceRunId: trace.length ? runId : undefined }),
    transientTrace: trace,
    cutShort: wasCutShort(status),
    ...(reasoning && { reasoning }),
  }
}

type EndedReply = Pick<EndedRun, 'sessionId' | 'reply'>

/** False when the view shows another session; this one is then read from the ledger at the next visit. */
export function showAssistantMessage({ sessionId, reply }: EndedReply, message: ViewMessage): boolean {
  if (!canMutateViewMessages(sessionId)) {
    invalidateSessionMessageCache(sessionId)
    return false
  }
  // A switch back may have read it from the ledger already, and drawn it beside the run's own bubble.
  if (message.id && messages.at(-1)?.id === message.id) renderChatFromMessages({ forceScroll: false })
  else messages.push(message)
  speakNotice(t('chat_answered', replyPreviewText(reply)))
  return true
}

const factsOf = (run: EndedRun) => {
  const { sessionId, userMessageId, toRecover } = run
  const { summary, stateSnapshot } = buildAgentStateSnapshot(run)
  return { sessionId, userMessageId, summary, stateSnapshot: { ...stateSnapshot, ...toRecover } }
}

function saveThinking(run: EndedRun, messageId: number | null) {
  const { runId, trace, status: outcome } = run
  // These two tell of the answer and its changes: the thinking that led to them is complete.
  const status = outcome === 'blocked' || outcome === 'pending_apply' ? 'completed' : outcome
  return saveAssistantTraceRecord({ runId, messageId, trace, status, ...factsOf(run) })
}

export async function saveEndedRun(run: EndedRun, messageId: number | null): Promise<void> {
  const { runId, status } = run
  const facts = factsOf(run)
  await saveAgentRunState({ id: runId, assistantMessageId: messageId, status, ...facts })
  if (run.planRun) await saveAgentPlanState(run.planRun, { runId, status, ...facts })
  await saveThinking(run, messageId)
}

/** By session. Such a reply is in the view before the ledger has it. */
const interruptedRepliesInFlight = new Map<string, Promise<void>>()

/** Undefined when no reply of the session is on its way into the ledger. */
export const replyBeingStored = (sessionId: string) => interruptedRepliesInFlight.get(sessionId)

export async function persistInterruptedAssistant(...args: Parameters<typeof showAndStoreInterruptedReply>) {
  const [{ sessionId }] = args
  const storing = showAndStoreInterruptedReply(...args)
  interruptedRepliesInFlight.set(sessionId, storing)
  await storing.finally(() => replyBeingStored(sessionId) === storing && interruptedRepliesInFlight.delete(sessionId))
}

/** The run is closed also when its message could not be stored: left running, it would get a second, false reply. */
async function showAndStoreInterruptedReply(
  run: Omit<EndedRun, 'userMessageId'>,
  turnMeta: ViewMessageMeta | undefined,
  storedUserId: Promise<number | null> | number | null,
): Promise<void> {
  const { sessionId } = run
  const message = buildAssistantMessage(run, turnMeta)
  const wasShown = showAssistantMessage(run, message)
  const ended = { ...run, userMessageId: await storedUserId }
  // Both at once: a window that closes right after a stop would else leave a reply without its last thinking.
  const [messageId] = await Promise.all([storeViewMessage(sessionId, message), saveThinking(ended, null)])
  await saveEndedRun(ended, messageId)
  // The view may have moved on meanwhile, and cached the message without its id.
  if (!canMutateViewMessages(sessionId)) invalidateSessionMessageCache(sessionId)
  // Or it has come back, and read the ledger a moment too early.
  else if (!wasShown && messages.at(-1)?.role === 'user' && !isSessionBusy(sessionId)) {
    messages.push(message)
    renderChatFromMessages()
  }
  scheduleHistoryListRefresh()
}

export function persistEndedTurn(
  turn: SendTurnState,
  status: 'completed' | 'stopped' | 'failed',
  reply: string,
  trace: TraceEntry[],
) {
  const run = { sessionId: turn.runSessionId, runId: turn.agentRunId, status, reply, trace }
  return persistInterruptedAssistant(run, turn.turnMeta, turn.ensureUserLocalMsgId())
}

/** No message is stored and the run stays "running": it can go on. */
export async function persistNetworkPausedTurn(turn: SendTurnState, partial: LoopPartialResult): Promise<void> {
  if (!partial.trace.length) return
  const userMessageId = await turn.ensureUserLocalMsgId()
  const { runSessionId: sessionId, agentRunId: runId, turnMeta } = turn
  const facts = { reply: partial.content, trace: normalizeStoppedTrace(partial.trace), status: 'running' } as const
  const toRecover = { partialReply: partial.content, turnMeta: metaToRecover(turnMeta) }
  await saveEndedRun({ sessionId, runId, userMessageId, ...facts, toRecover }, null)
}
