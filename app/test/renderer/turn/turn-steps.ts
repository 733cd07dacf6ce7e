// What the tests of a turn read in the window and in the ledger.
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { unpackMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import type { TraceEntry } from '../../../src/foundation/messages/run-events.ts'
import type { GatewayMethod, GatewayParams, GatewayResult } from '../../../src/gateway/methods.ts'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { viewedSession } from '../sessions/session-steps.ts'

/**
 * Never settles, so a scripted answer held by it stays open until the app hangs up or the test
 * ends.
 */
export const NEVER = new Promise(() => {})

export const writes = (filePath: string): ScriptedAnswer => ({
  reasoning: `I write ${filePath}`,
  toolCalls: [{ name: 'fs_write_file', args: { filePath, content: 'hello\n' } }],
})

export const replies = (page: Page) => page.locator('#chat-list > .msg.assistant')
export const answers = (page: Page) => replies(page).locator('> .msg-answer').allInnerTexts()
export const toasts = (page: Page) => page.locator('.agent-toast-title').allTextContents()

export async function call<M extends GatewayMethod>(page: Page, method: M, params: GatewayParams<M>) {
  // The request goes into the script as JSON, so `params` must survive `JSON.stringify`: a key
  // whose value is undefined is dropped.
  const reply = await page.evaluate(`zolvia.gatewayRpc(${JSON.stringify({ method, params })})`)
  // A refused call ends the test here, so callers get the data alone.
  expect(reply).toMatchObject({ ok: true })
  return (reply as { data: GatewayResult<M> }).data
}

/** What the ledger holds of the viewed session and its last run. */
export async function stored(page: Page) {
  // These reads follow one another and are no snapshot. While a turn runs, rows and run can be
  // from different moments, so tests poll this with `until`.
  const sessionId = await viewedSession(page)
  const rows = await call(page, 'memory.messages_recent', { sessionId, limit: 200 })
  const run = await call(page, 'agent.state_get', { sessionId })
  // Without a run no trace is asked for, and `trace` and `tools` are empty.
  const traceRow = run && (await call(page, 'agent.trace_get', { runId: run.runId }))
  const trace = (traceRow?.trace ?? []) as TraceEntry[]
  const texts = rows.map(({ content }) => unpackMessageMeta(content).content)
  return { rows, texts, run, status: run?.status, trace, tools: trace.flatMap(({ tools }) => tools) }
}
