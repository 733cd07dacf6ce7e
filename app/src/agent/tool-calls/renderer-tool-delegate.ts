// Asks the window's page to run the tools that only it can run, and to show the sandbox's questions to the user.

import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import type { RequestChannelRegistry, RequestingPage } from '../../foundation/llm/llm-ipc.ts'
import type { SandboxApprovalRequest } from '../../gateway/sandbox/sandbox-approvals.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { TurnAsker } from '../turn/session-turns.ts'

const ANSWER_TIMEOUT_MS = 120_000

// ---- Tools of the page ----------------------------------------------------------------------------------------------

export const isRendererOnlyTool = (name: string) => factsOf(name).runsIn === 'page'

export interface ToolDelegateRequest {
  requestId: string
  name: string
  args: ToolArgs
  sessionId?: string
}

export interface ToolDelegateResult {
  requestId?: string
  result?: unknown
  error?: unknown
}

interface PendingTool {
  resolve(result: unknown): void
  reject(error: Error): void
}
const pendingTools = new Map<string, PendingTool>()

/** The answer of the page's tool; rejects with its error. */
export async function requestToolFromRenderer(
  windowPage: RequestingPage | null | undefined,
  name: string,
  args: ToolArgs | null | undefined,
  timeoutMs = ANSWER_TIMEOUT_MS,
  { sessionId }: { sessionId?: string } = {},
): Promise<unknown> {
  if (!windowPage || windowPage.isDestroyed())
    throw codedError('RENDERER_UNAVAILABLE', 'Renderer 不可用，无法执行 UI 工具')
  const requestId = `td-${Date.now()}-${randomSuffix()}`
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  pendingTools.set(requestId, { resolve, reject })
  try {
    windowPage.send('agent:main-tool-delegate', { requestId, name, args: args ?? {}, ...(sessionId && { sessionId }) })
    return await withTimeout(promise, timeoutMs, { message: `工具 ${name} 等待 Renderer 超时` })
  } finally {
    pendingTools.delete(requestId)
  }
}

/** An answer that nobody waits for any more is ignored. */
function completeTool({ requestId, result, error }: ToolDelegateResult) {
  const pending = pendingTools.get(textOf(requestId))
  if (error === undefined || error === null) pending?.resolve(result)
  else pending?.reject(error instanceof Error ? error : new Error(textOf(error) || 'delegate failed'))
  return { ok: true }
}

// ---- Questions of the sandbox ---------------------------------------------------------------------------------------

export interface SandboxQuestion extends SandboxApprovalRequest {
  /** Absent when no turn asks. */
  asker?: TurnAsker
}

export interface SandboxDecisionAnswer {
  granted?: unknown
  reason?: string
  /** Nobody answered in time. */
  expired?: boolean
}

export interface SandboxApprovalResult {
  requestId: string
  decision?: SandboxDecisionAnswer | null
}

/** What the page learns about the user's click. */
export interface ApprovalDelivery {
  ok: boolean
  delivered: 'live' | 'late' | 'none'
  granted?: boolean
  expired?: boolean
  reason?: string
}

/** Records a decision that came after its call had ended. */
export type LateSandboxApprovalHandler = (
  requestId: string,
  decision: SandboxDecisionAnswer,
) => { ok?: boolean; granted?: boolean; expired?: boolean; reason?: string } | null | undefined

const pendingApprovals = new Map<string, (answer: SandboxDecisionAnswer) => void>()
let lateApprovalHandler: LateSandboxApprovalHandler | null = null

export function setLateSandboxApprovalHandler(handler: LateSandboxApprovalHandler | null) {
  lateApprovalHandler = handler
}

/**
 * Never rejects: whatever goes wrong is a refusal. After the time-out the card stays, and its answer comes late. With the
 * turn that is stopped it goes.
 */
export async function requestSandboxApproval(
  windowPage: RequestingPage | null | undefined,
  payload: Partial<SandboxQuestion>,
  timeoutMs = ANSWER_TIMEOUT_MS,
): Promise<SandboxDecisionAnswer> {
  if (!windowPage || windowPage.isDestroyed()) return { granted: false, reason: '没有可用的窗口，默认拒绝' }
  const requestId = payload?.requestId || `sbx-${Date.now()}`
  const { promise, resolve } = Promise.withResolvers<SandboxDecisionAnswer>()
  const timer = setTimeout(
    () => resolve({ granted: false, expired: true, reason: '等待确认超时，默认拒绝' }),
    timeoutMs,
  )
  const stop = getStopOfCall()
  function withdraw() {
    windowPage?.send('agent:sandbox-approval-withdrawn', { requestId })
    resolve({ granted: false })
  }
  pendingApprovals.set(requestId, resolve)
  stop?.addEventListener('abort', withdraw)
  try {
    windowPage.send('agent:sandbox-approval', { ...payload, requestId })
    return await promise
  } catch (error) {
    return { granted: false, reason: `弹窗失败：${messageOf(error)}` }
  } finally {
    clearTimeout(timer)
    stop?.removeEventListener('abort', withdraw)
    pendingApprovals.delete(requestId)
  }
}

export function completeSandboxApproval(requestId: string, decision?: SandboxDecisionAnswer | null): ApprovalDelivery {
  const resolve = pendingApprovals.get(requestId)
  if (resolve) {
    pendingApprovals.delete(requestId) // a second click is late
    resolve(decision ?? { granted: false, reason: '空回包' })
    return { ok: true, delivered: 'live', granted: decision?.granted === true }
  }
  if (!lateApprovalHandler)
    return {
      ok: false,
      delivered: 'none',
      expired: true,
      reason: '该确认已过期，且当前没有可记录的审批通道，请重新让 Agent 执行',
    }
  const late = lateApprovalHandler(requestId, decision ?? {})
  return {
    ok: late?.ok !== false,
    delivered: 'late',
    expired: late?.expired === true,
    granted: late?.granted === true,
    reason: late?.reason || '',
  }
}

type Answer<T> = T | null | undefined

export function registerRendererToolDelegateIpc(channels: RequestChannelRegistry) {
  channels.handle('agent:main-tool-delegate-result', (_page, payload) =>
    completeTool((payload as Answer<ToolDelegateResult>) ?? {}),
  )
  channels.handle('agent:sandbox-approval-result', (_page, payload) => {
    const answer = payload as Answer<SandboxApprovalResult>
    return completeSandboxApproval(textOf(answer?.requestId), answer?.decision)
  })
}
