/*
 * Checks the two questions the main process sends to a page: run a tool, or ask the user for
 * consent. A fake page records what is sent, and the handlers registered for the answers are kept
 * in a map so that the tests can call them as a page would. Question and answer find each other
 * only by requestId. A tool call that gets no answer rejects, while an unanswered consent resolves
 * to a refusal.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  completeSandboxApproval,
  registerRendererToolDelegateIpc,
  requestSandboxApproval,
  requestToolFromRenderer,
  setLateSandboxApprovalHandler,
} from '../../../src/agent/tool-calls/renderer-tool-delegate.ts'
import type { RequestingPage } from '../../../src/foundation/llm/llm-ipc.ts'

interface Sent {
  requestId: string
  [field: string]: unknown
}
const sent: { channel: string; event: Sent }[] = []
const page: RequestingPage = {
  send: (channel, event) => void sent.push({ channel, event: event as Sent }),
  isDestroyed: () => false,
}
const closedPage: RequestingPage = { ...page, isDestroyed: () => true }
/**
 * It reports that it is alive and fails only when something is sent, which a check of isDestroyed
 * before sending cannot catch.
 */
const brokenPage: RequestingPage = {
  ...page,
  send() {
    throw new Error('frame gone')
  },
}
const channels = new Map<string, (payload: unknown) => unknown>()
// Registration happens once for all tests, so the handlers share their state, and ids must not
// repeat between tests.
registerRendererToolDelegateIpc({
  handle: (channel, handler) => void channels.set(channel, (payload) => handler(page, payload)),
})
const answerTool = (payload: unknown) => channels.get('agent:main-tool-delegate-result')!(payload)
const answerApproval = (payload: unknown) => channels.get('agent:sandbox-approval-result')!(payload)

// The late handler is set for the whole module, so one left over from another test would change
// what a late answer returns.
beforeEach(() => {
  sent.length = 0
  setLateSandboxApprovalHandler(null)
})

test('a page runs its own tools and answers with a result or an error', async () => {
  const asked = requestToolFromRenderer(page, 'agent_clarify', { question: '?' }, 1000, { sessionId: 's1' })
  const { channel, event } = sent[0]!
  expect([channel, event]).toEqual([
    'agent:main-tool-delegate',
    {
      requestId: expect.stringMatching(/^td-\d+-[0-9a-z]+$/),
      name: 'agent_clarify',
      args: { question: '?' },
      sessionId: 's1',
    },
  ])
  expect(answerTool({ requestId: event.requestId, result: { ok: true } })).toEqual({ ok: true })
  expect(await asked).toEqual({ ok: true })

  const failing = requestToolFromRenderer(page, 'session_new', null, 1000)
  answerTool({ requestId: sent[1]!.event.requestId, error: 'x' })
  // The error text of the page arrives as it is, with nothing put around it.
  await expect(failing).rejects.toThrow(/^x$/)

  const silent = requestToolFromRenderer(page, 'session_new', {}, 1)
  await expect(silent).rejects.toThrow('工具 session_new 等待 Renderer 超时')
  // The request timed out after one millisecond and has already rejected. Its late answer is still
  // accepted without an error and has no effect.
  expect(answerTool({ requestId: sent[2]!.event.requestId, result: 1 })).toEqual({ ok: true })

  // With no page, or a closed one, the call fails at once with a code the caller can test for, and
  // does not wait for a timeout.
  for (const none of [null, closedPage])
    await expect(requestToolFromRenderer(none, 'session_new', {})).rejects.toMatchObject({
      code: 'RENDERER_UNAVAILABLE',
    })
  await expect(requestToolFromRenderer(brokenPage, 'session_new', {})).rejects.toThrow('frame gone')
})

test('the user answers questions of the sandbox, each by its id; silence refuses', async () => {
  const first = requestSandboxApproval(page, { requestId: 'sbx-1', reason: '写' })
  const second = requestSandboxApproval(page, { requestId: 'sbx-2' })
  expect(sent[0]).toEqual({ channel: 'agent:sandbox-approval', event: { requestId: 'sbx-1', reason: '写' } })
  // The second question is answered first, which shows that the id decides and not the order. An
  // answer without a decision counts as a refusal.
  expect(answerApproval({ requestId: 'sbx-2' })).toEqual({ ok: true, delivered: 'live', granted: false })
  expect(answerApproval({ requestId: 'sbx-1', decision: { granted: true } })).toMatchObject({ granted: true })
  expect(await first).toEqual({ granted: true })
  expect(await second).toEqual({ granted: false, reason: '空回包' })

  const silent = await requestSandboxApproval(page, { requestId: 'sbx-3' }, 1)
  expect(silent).toEqual({ granted: false, expired: true, reason: '等待确认超时，默认拒绝' })
  // The question has expired and no late handler is set, so even a granted decision reaches
  // nobody, and the return value says so.
  expect(completeSandboxApproval('sbx-3', { granted: true })).toMatchObject({
    ok: false,
    delivered: 'none',
    expired: true,
  })
  const late = vi.fn(() => ({ ok: true, granted: true, reason: '已记住' }))
  setLateSandboxApprovalHandler(late)
  // With a late handler the same id is delivered after all, and what the handler returns decides
  // the fields granted and reason. The caller that asked has long had its refusal.
  expect(answerApproval({ requestId: 'sbx-3', decision: { granted: true } })).toEqual({
    ok: true,
    delivered: 'late',
    granted: true,
    expired: false,
    reason: '已记住',
  })
  expect(late).toHaveBeenCalledWith('sbx-3', { granted: true })

  // Without a window, or when sending fails, the answer is a refusal with its reason. The promise
  // does not reject, so a caller need not catch anything to stay on the refusing side.
  expect(await requestSandboxApproval(null, {})).toEqual({ granted: false, reason: '没有可用的窗口，默认拒绝' })
  expect(await requestSandboxApproval(brokenPage, {})).toEqual({ granted: false, reason: '弹窗失败：frame gone' })
})
