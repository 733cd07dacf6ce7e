// Run records, plans and traces of the session ledger.
import { getAgentLimit } from '../../agent/agent-limits.ts'
import { shapeTraceForDisplay } from '../../agent/trace-display.ts'
import type { CoreParams, TraceRow } from '../../core-protocol.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../rpc.ts'

interface TraceShape {
  /** "display": the short form for a replay; anything else is the row as it is stored. */
  shape?: string
}

export function createAgentHandlers({ requireRustCore, ctx }: Pick<RpcHandlerDeps, 'requireRustCore' | 'ctx'>) {
  function shaped<T>(row: T): T {
    return shapeTraceForDisplay(row, {
      thoughtHeadChars: getAgentLimit('traceDisplayThoughtHeadChars', ctx.userDataPath),
    })
  }

  return {
    'agent.run_upsert': async ({
      id,
      sessionId,
      userMessageId,
      assistantMessageId,
      status,
      summary,
      stateSnapshot,
    }: CoreParams<'agent.run_upsert'>) =>
      requireRustCore('agent.run_upsert', {
        id,
        sessionId,
        userMessageId,
        assistantMessageId,
        status,
        summary,
        stateSnapshot,
      }),

    'agent.plan_save': async ({
      id,
      runId,
      sessionId,
      version,
      status,
      parentPlanId,
      summary,
      plan,
      steps,
      stateSnapshot,
    }: CoreParams<'agent.plan_save'>) =>
      requireRustCore('agent.plan_save', {
        id,
        runId,
        sessionId,
        version,
        status,
        parentPlanId,
        summary,
        plan,
        steps,
        stateSnapshot,
      }),

    'agent.steps_save': async ({ planId, runId, sessionId, steps, status }: CoreParams<'agent.steps_save'>) =>
      requireRustCore('agent.steps_save', { planId, runId, sessionId, steps, status }),

    'agent.state_get': async ({ sessionId }: { sessionId?: unknown }) =>
      requireRustCore('agent.state_get', { sessionId: String(sessionId ?? '') }),

    'agent.trace_save': async ({
      runId,
      sessionId,
      messageId,
      userMessageId,
      trace,
      traceFrom,
      phase,
      status,
      summary,
      stateSnapshot,
    }: CoreParams<'agent.trace_save'>) =>
      requireRustCore('agent.trace_save', {
        runId,
        sessionId,
        messageId,
        userMessageId,
        trace,
        traceFrom,
        phase,
        status,
        summary,
        stateSnapshot,
      }),

    'agent.trace_get': async ({ runId, messageId, shape }: CoreParams<'agent.trace_get'> & TraceShape) => {
      const row = await requireRustCore('agent.trace_get', { runId, messageId })
      return shape === 'display' ? shaped(row) : row
    },

    'agent.traces_get': async ({ runIds, shape }: CoreParams<'agent.traces_get'> & TraceShape) => {
      const answer = (await requireRustCore('agent.traces_get', { runIds })) as { rows?: Record<string, TraceRow> }
      if (shape !== 'display') return answer
      const rows = Object.entries(answer?.rows ?? {}).map(([runId, row]) => [runId, shaped(row)])
      return { ...answer, rows: Object.fromEntries(rows) }
    },
  } satisfies RpcHandlers
}
