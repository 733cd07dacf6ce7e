// What a turn that no page drives leaves in its session: its answer, with the thinking that led to it.

import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { type MessageMeta, packMessageMeta } from '../../foundation/messages/message-meta.ts'
import { createTraceRunId, type TraceEntry } from '../../foundation/messages/run-events.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import type { LoopPhaseListener } from '../run/loop-runner.ts'
import { describeToolSteps, textsBefore } from './turn-account.ts'
import {
  countTraceTools,
  persistableTurnText,
  reasoningTextFromTrace,
  stripTraceUiOnlyFields,
} from './turn-delivery.ts'

const RECOVERY_REPLY = '上一轮没有收尾（程序重启 / 连接断开 / 运行被中断），以下为已保存的思考过程。'

/** What is stored with a run whose turn has paused, beside its state: the text that the user has read. */
export interface PausedAnswer {
  partialReply: string
}

/** For a turn that nobody ended, from what the ledger has of it. */
export function recoveryReply(stateSnapshot?: unknown, note = RECOVERY_REPLY): string {
  const { partialReply = '' } = fieldsOf(stateSnapshot) as Partial<PausedAnswer>
  return [partialReply.trim(), note].filter(Boolean).join('\n\n')
}

export interface TurnAnswer {
  sessionId: string
  userMessageId?: number
  text: string
  meta?: MessageMeta
  trace?: readonly TraceEntry[]
  /** The name under which the trace is kept, where others know the run by it. */
  traceRunId?: string
  /** Of a turn that was cut short: its text then goes with what the tools have done. */
  status?: 'stopped' | 'failed' | 'interrupted'
}

export async function storeAnswer(gateway: GatewayCaller, answer: TurnAnswer): Promise<void> {
  const { sessionId, userMessageId, meta, trace = [], status = 'completed' } = answer
  const account = status === 'completed' ? [] : [describeToolSteps(trace), textsBefore(answer.text, trace)]
  const parts = status === 'stopped' ? [...account, answer.text] : [answer.text, ...account] // a note stands last, a failure first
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

/** Listens to a running turn, so that a crash leaves what it has done. */
export function keepTurnProgress(
  gateway: GatewayCaller,
  run: { runId: string; sessionId: string; userMessageId?: number },
  traceSoFar: () => readonly TraceEntry[],
): LoopPhaseListener {
  let savedRows = 0
  return (...[phase]) => {
    const trace = phase === 'delegate_start' || phase === 'llm_request' ? traceSoFar() : []
    if (!countTraceTools(trace)) return
    const traceFrom = Math.max(0, savedRows - 1) // the last one was unfinished
    const rows = { trace: trace.slice(traceFrom), traceFrom }
    gateway.invokeRpc('agent.trace_save', { ...run, ...rows, status: 'running' }).catch(() => {}) // the turn matters more
    savedRows = trace.length
  }
}

/** For whoever has the session: a turn that is still listed as running there has ended with its process. */
export async function closeCutOffTurn(gateway: GatewayCaller, sessionId: string): Promise<void> {
  const run = await gateway.invokeRpc('agent.state_get', { sessionId })
  if (run?.status !== 'running') return
  const [last] = await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: 1 })
  const { runId, userMessageId } = run
  if (last?.id !== userMessageId) return
  const record = await gateway.invokeRpc('agent.trace_get', { runId })
  const trace = record?.trace as TraceEntry[] | undefined
  const text = recoveryReply(record?.stateSnapshot)
  const answer = { sessionId, userMessageId, text, trace, traceRunId: runId }
  if (trace?.length) await storeAnswer(gateway, { ...answer, status: 'interrupted' })
}
