// What a turn that no page drives leaves in its session: its answer, with the thinking that led to it.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { type MessageMeta, packMessageMeta } from '../../foundation/messages/message-meta.ts'
import { createTraceRunId, type TraceEntry } from '../../foundation/messages/run-events.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { describeToolSteps } from './turn-account.ts'
import { persistableTurnText, reasoningTextFromTrace, stripTraceUiOnlyFields } from './turn-delivery.ts'

export interface TurnAnswer {
  sessionId: string
  userMessageId?: number
  text: string
  meta?: MessageMeta
  trace?: readonly TraceEntry[]
  /** The name under which the trace is kept, where others know the run by it. */
  traceRunId?: string
  /** Of a turn that was cut short: its text then goes with what the tools have done. */
  status?: 'stopped' | 'failed'
}

export async function storeAnswer(gateway: GatewayCaller, answer: TurnAnswer): Promise<void> {
  const { sessionId, userMessageId, meta, trace = [], status = 'completed' } = answer
  const steps = status === 'completed' ? '' : describeToolSteps(trace)
  const parts = status === 'stopped' ? [steps, answer.text] : [answer.text, steps] // a note stands last, a failure first
  const text = parts.filter(Boolean).join('\n\n')
  const runId = trace.length ? (answer.traceRunId ?? createTraceRunId()) : null
  const facts = { ...meta, ...(runId && { traceRunId: runId }) }
  const content = packMessageMeta(persistableTurnText(text), facts, { role: 'assistant' })
  const reasoning = reasoningTextFromTrace(trace)
  const message = { sessionId, role: 'assistant' as const, content, ...(reasoning && { reasoning }) }
  const stored = await gateway.invokeRpc('memory.message_append', message)
  if (!runId) return
  const place = { sessionId, messageId: stored?.localMsgId, userMessageId }
  const rows = { trace: stripTraceUiOnlyFields(trace), traceFrom: 0 }
  try {
    await gateway.invokeRpc('agent.trace_save', { runId, ...place, ...rows, phase: 'assistant', status })
  } catch (error) {
    console.warn(`[turn] trace 落库失败（思考区会缺一段）：${messageOf(error)}`)
  }
}
