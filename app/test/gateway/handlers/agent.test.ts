/*
 * Checks how the gateway passes agent traces between a caller and the core, which a fake replaces
 * here. Reading gives the core's row or, for display, a shortened one; saving forwards a reduced
 * set of fields.
 */
import { expect, test } from 'vitest'
import type { RpcHandlerContext } from '../../../src/gateway/handler-context.ts'
import { createAgentHandlers } from '../../../src/gateway/handlers/agent.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a trace comes back whole, or in its short form when it is only shown', async () => {
  const thought = '想'.repeat(5000)
  const row = { runId: 'r', trace: [{ round: 1, fullThought: thought, tools: [{ name: 'grep', result: 'long' }] }] }
  const sent: [string, object][] = []
  const handlers = createAgentHandlers({
    ctx: { userDataPath: tempDir() } as RpcHandlerContext,
    // Records each call and answers with the same row, wrapped by run id when several traces are
    // asked for.
    async requireCore(method, params) {
      sent.push([method, params])
      return (method === 'agent.traces_get' ? { rows: { r: row } } : row) as never
    },
  })
  // toBe demands the very object of the core, so the full form is passed on without a copy.
  expect(await handlers['agent.trace_get']({ runId: 'r' })).toBe(row)
  const shown = {
    trace: [{ fullThoughtChars: 5000, tools: [{ name: 'grep' }] }],
    displayShape: { truncatedThoughts: 1 },
  }
  expect(await handlers['agent.trace_get']({ runId: 'r', shape: 'display' })).toMatchObject(shown)
  expect(await handlers['agent.traces_get']({ runIds: ['r'], shape: 'display' })).toMatchObject({ rows: { r: shown } })

  const save = { runId: 'r', sessionId: 's', trace: [], traceText: 'old' }
  await handlers['agent.trace_save'](save)
  // The old traceText field is dropped before the core sees the call.
  expect(sent.at(-1)).toEqual(['agent.trace_save', { runId: 'r', sessionId: 's', trace: [] }])
})
