// Closes, when its session is opened, a turn that a crash, a reload or a lost connection left running in the ledger.

import { recoveryReply } from '../../../agent/turn/stored-answer.ts'
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { renderChatFromMessages } from '../../chat/render-chat.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import type { ViewMessage, ViewMessageMeta } from '../../sessions/chat-state.ts'
import { canMutateViewMessages, isSessionSending, messages, withdrawingSessions } from '../../sessions/chat-state.ts'
import { refreshSessionAfterBackgroundTurn } from '../../sessions/load-session.ts'
import { hasRealThinking } from '../prepare/checklist.ts'
import { awaitOtherTurns, releaseTurn, takeIdleSession } from '../reserve-turn.ts'
import { normalizeStoppedTrace, persistInterruptedAssistant, replyBeingStored } from './ended-turn.ts'
import { openUndoTurnId } from './turn-undo.ts'

const RESUMABLE_REPLY =
  '上一轮没有跑完（撞轮次/工具上限或被中断），已在断点处保存；点「继续」或直接回车可接着跑。以下为已保存的思考过程。'

/** `canResume` tells whether a planner run can go on from its checkpoint. Never fails. */
export async function recoverInterruptedAssistantTurn(sessionId: string, canResume: Promise<boolean>): Promise<void> {
  const last = lastMessageBeforeCut(sessionId)
  if (!last) return
  // It takes the session like a turn: one that another window or the main process runs there was not cut off.
  const turnId = await takeIdleSession(sessionId, 'recovery')
  if (!turnId) return void showAnswerFromElsewhere(sessionId)
  try {
    await closeCutOffTurn(sessionId, last, canResume)
  } finally {
    releaseTurn(turnId)
  }
}

/** Sessions with a turn of another window or program, which stores its answer. */
const awaited = new Set<string>()

async function showAnswerFromElsewhere(sessionId: string) {
  if (awaited.has(sessionId)) return
  awaited.add(sessionId)
  const hasEnded = await awaitOtherTurns(sessionId)
  awaited.delete(sessionId)
  if (hasEnded) await refreshSessionAfterBackgroundTurn(sessionId)
}

/** Before a new message, which ends a turn that another window has paused. */
export async function closeTurnOfOtherWindow(sessionId: string): Promise<void> {
  const last = lastMessageBeforeCut(sessionId)
  if (!last) return
  await closeCutOffTurn(sessionId, last, false)
  if (last !== messages.at(-1)) renderChatFromMessages()
}

async function closeCutOffTurn(sessionId: string, last: ViewMessage, canResume: Promise<boolean> | false) {
  const run = await readCutOffRun(sessionId, last).catch(() => null)
  if (!run) return
  const undoTurnId = await openUndoTurnId(sessionId) // the run's facts may have been stored before they named it
  const { stateSnapshot, ...ended } = run
  const { turnMeta } = fieldsOf(stateSnapshot) as { turnMeta?: ViewMessageMeta }
  const reply = recoveryReply(stateSnapshot, (await canResume) ? RESUMABLE_REPLY : undefined)
  // Asked again: meanwhile the user may have sent or switched, or another load may have recovered it.
  if (lastMessageBeforeCut(sessionId) !== last) return
  const question = last.role === 'user' ? last : undefined // the turn of a goal has none, and follows a reply
  const meta = { undoTurnId, ...turnMeta, ...question?.meta }
  await persistInterruptedAssistant({ sessionId, ...ended, reply, status: 'stopped' }, meta, question?.id ?? null)
}

function lastMessageBeforeCut(sessionId: string): ViewMessage | undefined {
  if (!gwState.authed || isSessionSending(sessionId) || !canMutateViewMessages(sessionId)) return undefined
  if (withdrawingSessions.has(sessionId) || replyBeingStored(sessionId) !== undefined) return undefined
  const last = messages.at(-1)
  // The main process closes the turn of a plan, which may still be running.
  return last?.meta?.trigger?.planId || last?.meta?.planId ? undefined : last
}

async function readCutOffRun(sessionId: string, last: ViewMessage) {
  const run = await gatewayCall('agent.state_get', { sessionId })
  if (run?.status !== 'running') return null
  const { runId, updatedAt } = run
  const isOfEarlierTurn = updatedAt > 0 && (last.created_at ?? 0) > updatedAt
  const lastReply = messages.findLast(({ role }) => role === 'assistant')
  if (isOfEarlierTurn || unpackMessageMeta(lastReply?.content).meta?.traceRunId === runId) return null

  // In full, not in the form for display: it is written back.
  const record = await gatewayCall('agent.trace_get', { runId, sessionId })
  const trace = record?.trace as TraceEntry[] | undefined
  if (!trace?.length) return null
  const { stateSnapshot } = record!
  return { runId, stateSnapshot, trace: hasRealThinking(trace) ? normalizeStoppedTrace(trace) : [] }
}
