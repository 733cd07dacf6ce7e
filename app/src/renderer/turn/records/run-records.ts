// The page's one writer of a turn's rows in the ledger: its messages, its run record and its trace.

import { stripTraceUiOnlyFields } from '../../../agent/turn/turn-delivery.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import type { PlanSaveParams, RunRecordInput, TraceSaveParams } from '../../../foundation/core-client/core-protocol.ts'
import type { Plan, PlannerWorkerResult } from '../../../foundation/core-client/planner-protocol.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import type { ViewMessage } from '../../sessions/chat-state.ts'
import { canMutateViewMessages, isSessionSending, messages } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import type { PlanRun } from '../turn-state.ts'
import { invalidateAgentTraceRead } from './trace-read-cache.ts'

/** Gives the message its id. */
async function appendToLedger(sessionId: string, message: ViewMessage): Promise<number> {
  const { role, content, reasoning } = message
  const { localMsgId } = await gatewayCall('memory.message_append', { sessionId, role, content, reasoning })
  Object.assign(message, { id: localMsgId, localMsgId, isUnsaved: false })
  return localMsgId
}

/** Those that the ledger refused earlier: without them the next one would follow on a gap. */
async function storeUnsavedMessages(sessionId: string): Promise<void> {
  const unsaved = canMutateViewMessages(sessionId) ? messages.filter(({ isUnsaved }) => isUnsaved) : []
  try {
    for (const message of unsaved) await appendToLedger(sessionId, message)
  } catch (error) {
    console.warn('an earlier message is still not stored', error)
  }
}

/** Null when it was not stored, which the user is told: it will be gone after a restart, unless the chat goes on. */
export async function storeViewMessage(sessionId: string, message: ViewMessage): Promise<number | null> {
  const { role } = message
  try {
    await storeUnsavedMessages(sessionId)
    return await appendToLedger(sessionId, message)
  } catch (error) {
    message.isUnsaved = !codeOf(error).endsWith('RPC_TIMEOUT') // it may yet be stored
    console.warn(`${role} message persist failed`, error)
    showAgentToast(t(role === 'user' ? 'turn_question_not_stored' : 'turn_answer_not_stored'), messageOf(error), {
      variant: 'error',
    })
    return null
  }
}

export async function saveAgentRunState(record: RunRecordInput): Promise<void> {
  if (!gwState.authed) return
  try {
    await gatewayCall('agent.run_upsert', record)
  } catch (error) {
    console.warn('agent run persist failed', error)
  }
}

function stepsFromAgentPlan({ subtasks }: Plan, results: readonly PlannerWorkerResult[]) {
  return subtasks.map((subtask, at) => {
    const result = results.findLast(({ id }) => id === subtask.id) ?? null
    return {
      ...subtask,
      stepNumber: at + 1,
      status: !result ? 'pending' : result.error ? 'failed' : 'completed',
      result,
    }
  })
}

export async function saveAgentPlanState({ plan, results }: PlanRun, record: PlanSaveParams): Promise<void> {
  if (!gwState.authed || !plan) return
  try {
    await gatewayCall('agent.plan_save', { ...record, version: 1, plan, steps: stepsFromAgentPlan(plan, results) })
  } catch (error) {
    console.warn('agent plan persist failed', error)
  }
}

/** False when the ledger did not take it, also because its stored rows do not reach up to `traceFrom`. */
export async function saveAssistantTraceRecord(record: TraceSaveParams): Promise<boolean> {
  if (!gwState.authed || !record.trace.length) return false
  try {
    const trace = stripTraceUiOnlyFields(record.trace)
    const { stale } = await gatewayCall('agent.trace_save', { traceFrom: 0, ...record, trace, phase: 'assistant' })
    invalidateAgentTraceRead(record.runId)
    return !stale
  } catch (error) {
    console.warn('agent trace persist failed', error)
    return false
  }
}

/** A new message ends the run that the ledger still lists as running while nothing runs here. */
export async function closeStaleAgentRunForSession(sessionId: string): Promise<void> {
  if (!gwState.authed || isSessionSending(sessionId)) return
  try {
    const run = await gatewayCall('agent.state_get', { sessionId })
    if (run?.status !== 'running') return
    const summary = run.summary || '任务被新消息中断'
    await saveAgentRunState({
      id: run.runId,
      sessionId,
      status: 'interrupted',
      summary,
      stateSnapshot: run.stateSnapshot,
    })
  } catch (error) {
    console.warn('closing the stale run failed', error)
  }
}
