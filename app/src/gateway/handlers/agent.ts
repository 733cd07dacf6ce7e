// Run records, plans and traces of the session ledger.

import type { CoreParams } from '../../foundation/core-client/core-protocol.ts'
import { shapeTraceForDisplay } from '../../foundation/messages/trace-display.ts'
import { getAgentLimit } from '../../foundation/settings/agent-limits.ts'
import { mergeEditDiffs, withChangedLines } from '../../services/files/changed-lines.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/**
 * Passes run, plan, step and trace calls to the core through `requireCore`, so that a failure of
 * the core reaches the caller as a coded error. Saves go through a fixed list of fields, and a
 * trace passes through `withChangedLines` before it is stored. Trace reads return the core's rows
 * as they are unless the caller asks for the display shape; then each row is shaped on its way
 * out.
 */
export interface TraceShape {
  /** "display": the short form for a replay; anything else is the row as it is stored. */
  shape?: string
}

/** The core gets these fields and none that a caller adds. */
function only<T extends object, K extends keyof T>(params: T, ...fields: K[]) {
  // A listed field that the caller left out is still a key, with the value undefined: `only({ id:
  // 'r1', extra: 1 }, 'id', 'status')` gives `{ id: 'r1', status: undefined }`. A new field of the
  // core's parameters has to be added to the list at the call, or it is dropped here without an
  // error.
  return Object.fromEntries(fields.map((field) => [field, params[field]])) as Pick<T, K>
}

export function createAgentHandlers({ requireCore, ctx }: Pick<RpcHandlerDeps, 'requireCore' | 'ctx'>) {
  function shaped<T>(row: T): T {
    // The limit is asked for at every row, not once when the handlers are built, so no old value
    // is held here.
    return shapeTraceForDisplay(row, {
      thoughtHeadChars: getAgentLimit('traceDisplayThoughtHeadChars', ctx.userDataPath),
      mergeEdits: mergeEditDiffs,
    })
  }

  return {
    'agent.run_upsert': async (params: CoreParams<'agent.run_upsert'>) =>
      requireCore(
        'agent.run_upsert',
        only(params, 'id', 'sessionId', 'userMessageId', 'assistantMessageId', 'status', 'summary', 'stateSnapshot'),
      ),

    'agent.plan_save': async (params: CoreParams<'agent.plan_save'>) =>
      requireCore(
        'agent.plan_save',
        only(
          params,
          'id',
          'runId',
          'sessionId',
          'version',
          'status',
          'parentPlanId',
          'summary',
          'plan',
          'steps',
          'stateSnapshot',
        ),
      ),

    'agent.steps_save': async (params: CoreParams<'agent.steps_save'>) =>
      requireCore('agent.steps_save', only(params, 'planId', 'runId', 'sessionId', 'steps', 'status')),

    'agent.state_get': async ({ sessionId }: { sessionId?: string }) =>
      requireCore('agent.state_get', { sessionId: String(sessionId ?? '') }),

    'agent.plans_in_review': async ({ sessionId }: { sessionId?: string }) =>
      requireCore('agent.plans_in_review', { sessionId }),

    'agent.trace_save': async (params: CoreParams<'agent.trace_save'>) =>
      requireCore(
        'agent.trace_save',
        only(
          { ...params, trace: withChangedLines(params.trace) },
          'runId',
          'sessionId',
          'messageId',
          'userMessageId',
          'trace',
          'traceFrom',
          'phase',
          'status',
          'summary',
          'stateSnapshot',
        ),
      ),

    'agent.trace_get': async ({ runId, messageId, shape }: CoreParams<'agent.trace_get'> & TraceShape) => {
      const row = await requireCore('agent.trace_get', { runId, messageId })
      return shape === 'display' ? shaped(row) : row
    },

    'agent.traces_get': async ({ runIds, shape }: CoreParams<'agent.traces_get'> & TraceShape) => {
      const answer = await requireCore('agent.traces_get', { runIds })
      if (shape !== 'display') return answer
      // Keeps each run id with its row: `{ r1: a, r2: b }` becomes `{ r1: shaped(a), r2: shaped(b)
      // }`. An answer without rows gives an empty record.
      const rows = Object.entries(answer?.rows ?? {}).map(([runId, row]) => [runId, shaped(row)] as const)
      return { ...answer, rows: Object.fromEntries(rows) }
    },
  } satisfies RpcHandlers
}
