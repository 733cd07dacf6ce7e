// The page's one writer of a turn's rows in the ledger: its messages, its run record and its trace.

import { stripTraceUiOnlyFields } from '../../../agent/turn/turn-delivery.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { PlanSaveParams, RunRecordInput, TraceSaveParams } from '../../../foundation/core-client/core-protocol.ts'
import type { Plan, PlannerWorkerResult } from '../../../foundation/core-client/planner-protocol.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import type { ViewMessage } from '../../sessions/chat-state.ts'
import { isSessionSending } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import type { PlanRun } from '../turn-state.ts'
import { invalidateAgentTraceRead } from './trace-read-cache.ts'

/** Gives the message its id. Null when it was not stored, which the user is told: it will be gone after a restart. */
export async function storeViewMessage(sessionId: string, message: ViewMessage): Promise<number | null> {
  const { role, content, reasoning } = message
  try {
    const { localMsgId } = await gatewayCall('memory.message_append', { sessionId, role, content, reasoning })
    message.id = message.localMsgId = localMsgId
    return localMsgId
  } catch (error) {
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
