// The main process's entry for every tool call of an agent: stops, checks and the harness around it, then the way to whoever
// runs the tool. Each run builds a bridge of its own.

import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import { isRecord, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { type CallAtWork, ensureRunAbortController, runForCall } from '../../foundation/core-client/run-cancel.ts'
import type { RequestingPage } from '../../foundation/llm/llm-ipc.ts'
import { createAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimit, getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { isMcpServerToolName } from '../../services/mcp/tool-name.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { isMutatingAgentTool, type ToolArgs } from '../catalog/tool-names.ts'
import { noteFileWrite } from '../goals/late-writes.ts'
import type { ToolGateway, ToolServices } from '../main-tools/main-tool.ts'
import { refusal } from '../main-tools/refusal.ts'
import { createMainToolHandlers } from '../main-tools/registry.ts'
import type { ScopeGateway } from '../tool-results/deliverable-media.ts'
import { pinToolResultMedia } from '../tool-results/deliverable-media.ts'
import { sanitizeToolResultForApi } from '../tool-results/tool-result-sanitize.ts'
import { collectWriteSmellHints, filterDirNames, relDirGlobPattern, relDirOf } from '../tool-results/write-smell.ts'
import { askerOf } from '../turn/session-turns.ts'
import {
  absorbMcpVision,
  absorbScreenshot,
  callVisionOf,
  invokeUnseenImageRead,
  invokeVisionImageRead,
  isVisionImageReadRequest,
} from '../vision/tool-vision.ts'
import { delegateAgentToolViaGateway } from './delegate-tool-gateway.ts'
import { createIndexOnDemand } from './index-on-demand.ts'
import { runExclusive } from './mutate-queue.ts'
import { isRendererOnlyTool, requestToolFromRenderer } from './renderer-tool-delegate.ts'
import { ASK_IN_ANSWER, createStrangerCalls } from './stranger-calls.ts'
import type { ToolCall } from './tool-call.ts'
import { createToolCall, type ToolCallContext, type ToolGateHook, workspaceOf } from './tool-call.ts'
import { clearToolHarnessSession, getToolHarnessSession } from './tool-harness.ts'
import { confirmWorkspaceBinding } from './workspace-consent.ts'

/** A command that only lets time pass. */
const PAUSE_RE = /^\s*sleep\s+[\d.]+[smh]?\s*$/
const PAGE_TOOL_TIMEOUT_MS = 300_000

export interface MainToolBridgeDeps extends ToolServices {
  gateway: ToolGateway & ScopeGateway
  /** Runs the tools that only a page can run. Turns without a window have none. */
  windowPage?: RequestingPage | null
  userDataPath: string
}

export type MainToolBridge = ReturnType<typeof createMainToolBridge>

export function createMainToolBridge({ gateway, windowPage = null, userDataPath, ...services }: MainToolBridgeDeps) {
  const mainTools = createMainToolHandlers({
    ...services,
    gateway,
    userDataPath,
    onSkillsChanged: windowPage && ((change) => windowPage.send('zolvar:skills-changed', change)),
    notifyCapabilityRequest: windowPage && ((request) => windowPage.send('agent:capability-request', request)),
  })

  const callFor = createStrangerCalls({
    ...services,
    gateway,
    isPeersOwn: (sessionId) => services.peerCoordinator?.status().chatSessions.includes(sessionId) === true,
  })
  const prepareIndexesFor = windowPage ? null : createIndexOnDemand(gateway)

  /** The result for the model, failures included. Only a stopped run makes this reject. */
  async function executeAgentTool(name: string, args?: unknown, ctx: ToolCallContext = {}): Promise<unknown> {
    const signals = [ctx.signal]
    const throwIfStopped = () => {
      if (signals.some((signal) => signal?.aborted)) throw Object.assign(createAbortError(), { code: 'ABORT_ERR' })
    }
    throwIfStopped() // first, for a run that has ended must not be registered again
    signals.push(ensureRunAbortController(ctx.runId, ctx.sessionId)?.signal)
    throwIfStopped()

    const harness = getToolHarnessSession({
      ...ctx,
      workspacePath: workspaceOf(ctx),
      userDataPath,
    })
    const toolCtx = executorContext(ctx)
    const vision = callVisionOf(toolCtx)
    const call = createToolCall({
      name,
      args,
      harness,
      permissions: gateway.getPermissions(),
      extraAfterHooks: [
        rewriting('note-file-write', ({ name, args, result }) => {
          const { writes } = factsOf(name)
          if (writes && isRecord(result) && result.ok !== false)
            noteFileWrite(ctx.sessionId ?? '', textOf(args[writes]))
          return result
        }),
        rewriting('absorb-mcp-vision', ({ result, name }) => absorbMcpVision(result, name, vision, toolCtx)),
        rewriting('record-browser-screenshot', ({ result, name }) => absorbScreenshot(result, name, vision)),
        rewriting('sanitize-result', ({ result, name }) => sanitizeToolResultForApi(name, result)),
        rewriting('pin-deliverable-media', ({ result }) => pinMedia(result, toolCtx)),
        rewriting('write-smell-hints', (done) => withWriteSmellHints(done, toolCtx)),
      ],
    })
    const atWork = { id: randomUUID(), stop: AbortSignal.any(signals.filter((signal) => !!signal)) }
    return harness.execute(call, (toolName, toolArgs) =>
      inTurn(call, toolCtx, (leaveQueue) => {
        throwIfStopped() // a retry, or a call that waited for its turn, must not act for a run that was stopped meanwhile
        const invoke = (given: ToolArgs) =>
          runForCall({ ...atWork, leaveQueue }, () =>
            callFor(toolName, given, toolCtx, () => route(toolName, given, toolCtx)),
          )
        if (!isVisionImageReadRequest(toolName, toolArgs)) return invoke(toolArgs)
        if (vision) return invokeVisionImageRead(toolArgs, vision, invoke)
        return toolCtx.browserVision ? invoke(toolArgs) : invokeUnseenImageRead(toolArgs, invoke)
      }),
    )
  }

  /**
   * A turn of the heartbeat belongs to no workspace: it may only act in its own root. So that is where its relative paths
   * lead, as the checks assume.
   */
  function executorContext(ctx: ToolCallContext): ToolCallContext {
    const wakeRoot = ctx.wakePower ? trimmed(ctx.wakeRoot) : ''
    return { ...ctx, userDataPath, ...(wakeRoot && { workspacePath: resolve(wakeRoot) }) }
  }

  /** Parallel workers share a workspace but not a copy, so the copy comes first. */
  function inTurn(
    call: ToolCall,
    ctx: ToolCallContext,
    run: (leaveQueue?: CallAtWork['leaveQueue']) => Promise<unknown>,
  ): Promise<unknown> {
    // A plan's run waits for its backup in this way for hours, and nobody else in the folder could write meanwhile.
    const isPause = ctx.isWindowless && PAUSE_RE.test(textOf(call.args.command))
    if (isPause || !isMutatingAgentTool(call.name)) return run()
    const key = ctx.worktreePath || ctx.workspacePath || ctx.sessionId
    const stallMs = getAgentLimit('toolStallMs', userDataPath)
    const begin = (leave: () => () => Promise<void>) => {
      call.begunAt = Date.now()
      return run(() => {
        const comeBack = leave()
        call.begunAt = null
        return async () => {
          await comeBack()
          call.begunAt = Date.now()
        }
      })
    }
    call.begunAt = null
    return runExclusive(begin, key, { tool: call.name, sessionId: ctx.sessionId, stallMs })
  }

  async function route(name: string, args: ToolArgs, ctx: ToolCallContext): Promise<unknown> {
    if (factsOf(name).offered === 'questions' && askerOf(ctx.sessionId ?? '')?.kind === 'phone')
      return refusal('USER_ON_PHONE', ASK_IN_ANSWER)
    if (isRendererOnlyTool(name)) return executePageTool(name, args, ctx)
    await prepareIndexesFor?.(name, ctx)
    const handler = mainTools[name]
    if (handler) return handler(args, ctx)
    if (isMcpServerToolName(name)) {
      const folder = ctx.worktreePath || ctx.workspacePath || ''
      return gateway.runAsCommandOfTurn(ctx.sessionId, () =>
        services.mcpRuntime.callAgentTool(name, args, ctx.signal, folder),
      )
    }
    return delegateAgentToolViaGateway(gateway, name, args, ctx)
  }

  async function executePageTool(name: string, args: ToolArgs, { sessionId, signal }: ToolCallContext) {
    const refusal = windowPage && (await confirmWorkspaceBinding(gateway, name, args, sessionId))
    signal?.throwIfAborted() // the user may have stopped the run instead of answering
    return refusal ?? requestToolFromRenderer(windowPage, name, args, PAGE_TOOL_TIMEOUT_MS, { sessionId })
  }

  function pinMedia(result: unknown, { sessionId, worktreePath, workspacePath }: ToolCallContext) {
    const workspaceRoots = [worktreePath, workspacePath]
    return pinToolResultMedia(result, { gateway, sessionId, userDataPath, workspaceRoots })
  }

  async function withWriteSmellHints({ name, args, result }: ToolCall, ctx: ToolCallContext) {
    if (!isRecord(result)) return result
    const hints = await collectWriteSmellHints({
      toolName: name,
      args,
      result,
      runKey: `${ctx.sessionId ?? ''}:${ctx.runId ?? ''}`,
      limits: () => getAgentLimits(userDataPath, ctx.contextTierId),
      readDirNames: (filePath: string) => readSiblingNames(filePath, ctx),
    })
    return hints.length ? { ...result, warnings: [...listOf(result.warnings), ...hints] } : result
  }

  /** The names beside a written file; null when they can't be had in time. */
  async function readSiblingNames(filePath: string, ctx: ToolCallContext): Promise<string[] | null> {
    const root = workspaceOf(ctx)
    const dir = relDirOf(filePath, root)
    const pattern = relDirGlobPattern(filePath, root)
    if (dir === null || pattern === null) return null
    const { writeSmellScanTimeoutMs } = getAgentLimits(userDataPath, ctx.contextTierId)
    const listing = delegateAgentToolViaGateway(gateway, 'glob', { pattern }, ctx)
    const answer = (await withTimeout(listing, writeSmellScanTimeoutMs, { mode: 'null' })) as {
      ok?: unknown
      files?: unknown
    } | null
    return answer && answer.ok !== false && Array.isArray(answer.files) ? filterDirNames(answer.files, dir, root) : null
  }

  return {
    executeAgentTool,
    isMutatingAgentTool,
    sanitizeToolResultForApi,
    clearHarnessSession: clearToolHarnessSession,
  }
}

/** A step after the tool has run. Whatever fails in it, the tool's work is done: the result then stays as it is. */
function rewriting(id: string, rewrite: (call: ToolCall) => unknown): ToolGateHook {
  return {
    id,
    stage: 'after',
    async run(call) {
      call.result = await Promise.try(rewrite, call).catch(() => call.result)
    },
  }
}
