// The main process's entry for every tool call of an agent: stops, checks and the harness around it, then the way to whoever
// runs the tool. Each run builds a bridge of its own.
import { resolve } from 'node:path'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { ensureRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import type { RequestingPage } from '../../foundation/llm/llm-ipc.ts'
import { createAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimit, getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { isMcpServerToolName } from '../../services/mcp/tool-name.ts'
import { isMutatingAgentTool, type ToolArgs } from '../catalog/tool-names.ts'
import { createMainToolHandlers, type ToolGateway } from '../main-tools/registry.ts'
import { sanitizeToolResultForApi } from '../tool-results/tool-result-sanitize.ts'
import { collectWriteSmellHints, filterDirNames, relDirGlobPattern, relDirOf } from '../tool-results/write-smell.ts'
import { delegateAgentToolViaGateway } from './delegate-tool-gateway.ts'
import { runExclusive } from './mutate-queue.ts'
import { isRendererOnlyTool, requestToolFromRenderer } from './renderer-tool-delegate.ts'
import { createToolCall, type ToolCallContext, type ToolGateHook } from './tool-call.ts'
import { clearToolHarnessSession, getToolHarnessSession } from './tool-harness.ts'
import { confirmWorkspaceBinding } from './workspace-consent.ts'

const PAGE_TOOL_TIMEOUT_MS = 300_000

/** Read when the bridge is built: what is null then stays null for it. */
export interface MainToolBridgeDeps {
  gateway?: ToolGateway | null
  /** Runs the tools that only a page can run. Turns without a window have none. */
  windowPage?: RequestingPage | null
  mcpRuntime?: { callAgentTool(name: string, args: ToolArgs): Promise<unknown> } | null
  userDataPath?: string
}

export type MainToolBridge = ReturnType<typeof createMainToolBridge>

export function createMainToolBridge({
  gateway = null,
  windowPage = null,
  mcpRuntime = null,
  userDataPath = '',
}: MainToolBridgeDeps = {}) {
  const mainTools = createMainToolHandlers({ gateway, userDataPath })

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
      workspacePath: ctx.workspacePath || ctx.worktreePath,
      userDataPath,
    })
    const toolCtx = executorContext(ctx)
    const call = createToolCall({
      name,
      args,
      harness,
      permissions: gateway?.getPermissions?.() ?? null,
      extraAfterHooks: [sanitizeResult, writeSmellHints(toolCtx)],
    })
    return harness.execute(call, (toolName, toolArgs) =>
      inTurn(toolName, toolCtx, () => {
        throwIfStopped() // a retry, or a call that waited for its turn, must not act for a run that was stopped meanwhile
        return route(toolName, toolArgs, toolCtx)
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
  function inTurn(name: string, ctx: ToolCallContext, run: () => Promise<unknown>): Promise<unknown> {
    if (!isMutatingAgentTool(name)) return run()
    const key = ctx.worktreePath || ctx.workspacePath || ctx.sessionId
    const stallMs = getAgentLimit('toolStallMs', userDataPath)
    return runExclusive(run, key, null, { tool: name, sessionId: ctx.sessionId, stallMs })
  }

  async function route(name: string, args: ToolArgs, ctx: ToolCallContext): Promise<unknown> {
    if (isRendererOnlyTool(name)) return executePageTool(name, args, ctx)
    const result = await executeMainOnlyTool(name, args, ctx)
    return result ?? delegateAgentToolViaGateway(gateway, name, args, ctx)
  }

  async function executePageTool(name: string, args: ToolArgs, { sessionId, signal }: ToolCallContext) {
    const refusal = windowPage && gateway && (await confirmWorkspaceBinding(gateway, name, args, sessionId))
    signal?.throwIfAborted() // the user may have stopped the run instead of answering
    return refusal ?? requestToolFromRenderer(windowPage, name, args, PAGE_TOOL_TIMEOUT_MS, { sessionId })
  }

  /** No answer means that the tool is somebody else's. */
  async function executeMainOnlyTool(name: string, args: ToolArgs, ctx: ToolCallContext): Promise<unknown> {
    const handler = mainTools[name]
    if (handler) return handler(args, ctx)
    if (!isMcpServerToolName(name)) return null
    if (mcpRuntime) return mcpRuntime.callAgentTool(name, args)
    return { error: 'MCP 运行时未就绪', errorCode: 'MCP_UNAVAILABLE', retryable: true }
  }

  /** Adds to what a file write answers; whatever fails here, the write has succeeded. */
  function writeSmellHints(ctx: ToolCallContext): ToolGateHook {
    return {
      id: 'write-smell-hints',
      stage: 'after',
      async run(call) {
        const { result } = call
        if (typeof result !== 'object' || result === null) return
        try {
          const hints = await collectWriteSmellHints({
            toolName: call.name,
            args: call.args,
            result,
            runKey: `${ctx.sessionId ?? ''}:${ctx.runId ?? ''}`,
            limits: () => getAgentLimits(userDataPath, ctx.contextTierId),
            readDirNames: (filePath: string) => readSiblingNames(filePath, ctx),
          })
          if (!hints.length) return
          const { warnings } = result as { warnings?: unknown }
          call.result = { ...result, warnings: [...(Array.isArray(warnings) ? warnings : []), ...hints] }
        } catch {
          // no hints this time
        }
      },
    }
  }

  /** The names beside a written file; null when they can't be had in time. */
  async function readSiblingNames(filePath: string, ctx: ToolCallContext): Promise<string[] | null> {
    const root = ctx.workspacePath || ctx.worktreePath || ''
    const dir = relDirOf(filePath, root)
    const pattern = relDirGlobPattern(filePath, root)
    if (!gateway || dir === null || pattern === null) return null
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

/** Pixels never reach the model inside a result. */
const sanitizeResult: ToolGateHook = {
  id: 'sanitize-result',
  stage: 'after',
  run(call) {
    call.result = sanitizeToolResultForApi(call.name, call.result)
  },
}
