// Runs one whole agent turn without a window: stores the message, builds the prompt, drives the loop, stores the answer.

import { messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { ChatContentPart, CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import { clearRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import { isAbortError, raceAbortable } from '../../foundation/llm/llm-reconnect-retry.ts'
import { type AttachmentReference, packMessageMeta } from '../../foundation/messages/message-meta.ts'
import { createTraceRunId, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { resolveContextTierIdFromSettings, resolveModelFacts } from '../../foundation/settings/context-tier.ts'
import { getEffectiveInputBudget } from '../../foundation/settings/input-budget.ts'
import type { ApiConfig } from '../../foundation/settings/model-api-config.ts'
import { lacksApiKey } from '../../foundation/settings/model-api-config.ts'
import { resolveTextApiConfig } from '../../foundation/settings/model-request-config.ts'
import { applyTierRuntime } from '../../foundation/settings/model-runtime-by-tier.ts'
import { loadModelSettings, type ModelSettings } from '../../foundation/settings/model-settings.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import type { TurnHosts } from '../../gateway/ssh/session-remote-transport.ts'
import { aliveWakeToolNames } from '../catalog/alive-tool-tiers.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { buildMainAgentTools, type McpToolLister } from '../catalog/tool-sets.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { INDEX_STATUS_TIMEOUT_MS, isIndexPrepReady } from '../context/index-readiness.ts'
import type { SharedMemoryRecall } from '../context/memory-blocks.ts'
import type { SystemPromptPrepSnapshot } from '../context/prep-snapshot.ts'
import type { McpServerEntry } from '../context/service-blocks.ts'
import {
  buildCompletionMessagesFromHistory,
  completionHistoryHelpers,
  loadRecentTurnMessages,
} from '../context/session-transcript.ts'
import { buildPrepSystemPromptDeps } from '../context/system-prompt-prep-main.ts'
import type { FinishedRun } from '../knowledge/upkeep/signals.ts'
import { type CoreBridgeLike, type LoopPhaseListener, type LoopResult, runRustAgentLoop } from '../run/loop-runner.ts'
import type { ToolExecutor } from '../run/tool-batch.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import type { ToolCallContext, WakeBudget, WakeSenses } from '../tool-calls/tool-call.ts'
import { clearToolHarnessSessionsForSession } from '../tool-calls/tool-harness.ts'
import { buildTurnLoopOptions } from './loop-options.ts'
import {
  countTraceTools,
  emptyTurnFailureMessage,
  persistableTurnText,
  reasoningTextFromTrace,
  stripTraceUiOnlyFields,
} from './turn-delivery.ts'

const ABORTED_NOTE = '（任务已中止）'
const OVERFLOW_WITHOUT_REPLY =
  '上下文超出了模型的长度上限，模型没有给出正文。请新开一个会话、缩短输入，或换用上下文更长的模型'
export const CORE_BUILD_COMMAND = 'node app/scripts/bootstrap.mjs setup'

export type TurnGateway = Pick<LocalGateway, 'invokeRpc' | 'getPermissions' | 'getWorkspace'>

/** What a wake turn of the heartbeat may do. */
export interface WakeToolScope {
  readOnly?: boolean
  wakePower?: string
  wakeRoot?: string
  wakeBudget?: WakeBudget | null
  senses?: WakeSenses | null
  caps?: { browserAutomation?: boolean; osControl?: boolean } | null
}

export interface MainTurnContext {
  userData: string
  gateway: TurnGateway
  coreBridge: (CoreBridgeLike & { isReady(): boolean }) | null
  /** Built without a page. */
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  compactionAgent: CompactionAgent
  mcpRuntime: McpToolLister
  listMcpServers(): readonly McpServerEntry[]
  sharedMemory: SharedMemoryRecall
  /** In a program that keeps up knowledge. */
  afterAgentRun?(run: FinishedRun): unknown
  /** In a program that reaches SSH hosts. */
  holdHostsForTurn?(sessionId: string): TurnHosts

  /** An existing session. */
  sessionId: string
  /** At the start of the turn. */
  workspacePath?: string
  /** Read at every tool call, for a tool may switch the workspace. */
  getWorkspacePath?(): string
  /** As the user typed it. */
  userText?: string
  /** What is stored of it, with notes about attachments for instance. */
  ledgerText?: string
  ledgerAttachments?: readonly AttachmentReference[]
  imageParts?: readonly ChatContentPart[]
  /** Who started the turn, when it was no person at this machine. */
  triggerMeta?: { kind: string; [field: string]: unknown } | null
  /** Stays as it is when empty. */
  sessionTitle?: string

  route?: string
  model?: string
  extraTools?: readonly CoreToolSchema[]
  /** A result ends the call before the tool bridge sees it. */
  preTool?(name: string, args: ToolArgs): Promise<unknown>
  /** A result replaces that of the tool bridge. */
  postTool?(name: string, args: ToolArgs, result: unknown): Promise<unknown>
  runSource?: string
  signal?: AbortSignal | null
  /** Gets the whole text of the present round each time, not the new piece. */
  sink?: { push(text: string): void } | null
  onPhase?: LoopPhaseListener
  abortedNote?: string
  /** A wake turn: it may end without text, and knowledge learns nothing from it. */
  internal?: boolean
  toolScope?: WakeToolScope | null
}

export interface MainTurnResult {
  sessionId: string
  content: string
  trace: TraceEntry[]
  runId: string | null
  readiness: object | null
  aborted: boolean
  stopReason?: 'context_overflow' | null
}

/** An error whose message may be shown to anyone as it stands. */
export function userError(message: string, code?: string) {
  return Object.assign(new Error(message), { userSafe: true as const, ...(code && { code }) })
}

export function assertCoreReady(core: MainTurnContext['coreBridge']): asserts core is NonNullable<typeof core> {
  if (!core?.isReady()) throw userError(`zolvar-core 未就绪（请运行 ${CORE_BUILD_COMMAND} 并重启）`, 'CORE_UNAVAILABLE')
}

// ---- The model -----------------------------------------------------------------------------------------------------

export interface TurnModelRequest {
  userData: string
  route?: string
  model?: string
  /** False: a route that no longer exists falls back to the default supplier. */
  strict?: boolean
  tierHint?: string
}

export interface TurnModelResolution {
  settings: ModelSettings
  /** With the values of the tier. */
  runSettings: ModelSettings
  llm: ApiConfig
  llmModel: string
  contextTierId: string
  tokenBudget: number
  apiCfg: ApiConfig
}

export function resolveTurnModel({ userData, route, model, strict, tierHint }: TurnModelRequest): TurnModelResolution {
  const settings = loadModelSettings(userData)
  const llm = resolveTextApiConfig(settings, route || model ? { route, model, strict: strict !== false } : {})
  if (lacksApiKey(llm) || !llm.baseUrl) throw userError('未配置 API Key，请在「模型设置」里填写', 'NO_API_KEY')
  const llmModel = llm.model || settings.textModel
  if (!llmModel) throw userError('没有可用的默认模型，请在「模型设置」里启用一个供应商模型', 'NO_MODEL')
  const contextTierId = resolveContextTierIdFromSettings(settings, tierHint?.trim() || llm.model)
  const runSettings = applyTierRuntime(settings, userData, { tierId: contextTierId, model: llmModel })
  const tokenBudget = getEffectiveInputBudget(runSettings, llmModel)
  return { settings, runSettings, llm, llmModel, contextTierId, tokenBudget, apiCfg: { ...llm } }
}

// ---- The prompt ----------------------------------------------------------------------------------------------------

/** False also when the answer takes too long: the turn then goes on without the index. */
async function codebaseIndexReady(gateway: GatewayCaller, workspacePath?: string | null): Promise<boolean> {
  if (!workspacePath) return false
  try {
    const scope = { runWorkspaceRoot: workspacePath } // a window may show another one
    const status = await gateway.invokeRpc('codebase.status', scope, { timeoutMs: INDEX_STATUS_TIMEOUT_MS })
    return isIndexPrepReady(status)
  } catch {
    return false
  }
}

export interface TurnSnapshotRequest {
  gateway: Pick<LocalGateway, 'invokeRpc' | 'getWorkspace'>
  sessionId: string
  workspacePath?: string | null
  userQuery: string
}

/** As a chat turn with no file open and nothing selected. */
export async function buildTurnSnapshot(request: TurnSnapshotRequest): Promise<SystemPromptPrepSnapshot> {
  const { gateway, sessionId, userQuery } = request
  const workspacePath = request.workspacePath || null
  const kind = isRemoteWorkspacePath(workspacePath) ? 'ssh' : 'local'
  const { sshConnected } = gateway.getWorkspace(sessionId)
  return {
    userQuery,
    sessionId,
    workspaceInfo: workspacePath ? { workspacePath, kind, sshConnected } : null,
    runWorkspaceRoot: workspacePath,
    indexOk: await codebaseIndexReady(gateway, workspacePath),
    graphIndexOk: false,
    skipAuto: false,
    injectCode: false,
    allowCodebase: workspacePath !== null,
    openFilePaths: [],
    changeRows: [],
    editor: { hasActiveFile: false, hasSelection: false, hasArtifact: false },
    includeEditor: false,
    stableDataChunks: [],
    turnDataChunks: [],
    now: new Date().toISOString(),
  }
}

// ---- Wake turns ----------------------------------------------------------------------------------------------------

/** The part of a tool call's context that limits it, and the complete list of tools when the scope has one. */
function readWakeScope(scope: WakeToolScope | null | undefined) {
  const limits: Partial<ToolCallContext> = {}
  if (scope?.readOnly === true) limits.readOnly = true
  if (scope?.senses) limits.senses = scope.senses
  if (scope?.wakePower) {
    limits.wakePower = scope.wakePower
    limits.wakeRoot = textOf(scope.wakeRoot)
    limits.wakeBudget = scope.wakeBudget ?? null
  }
  const isScoped = limits.readOnly || limits.wakePower
  const toolNames = isScoped
    ? aliveWakeToolNames(limits.wakePower ?? 'read', { ...scope?.senses, ...scope?.caps })
    : null
  return { limits, toolNames }
}

// ---- The turn ------------------------------------------------------------------------------------------------------

/** The history ends with the message that was just stored: it is the current task. */
async function buildTurnMessages(ctx: MainTurnContext, storedText: string, messageId: number | undefined) {
  const { userData, gateway, sessionId, workspacePath, imageParts = [] } = ctx
  const userQuery = ctx.userText?.trim() || storedText
  const snapshot = await buildTurnSnapshot({ gateway, sessionId, workspacePath, userQuery })
  const { prepSystemPrompt, deps } = buildPrepSystemPromptDeps({
    gateway,
    userData,
    snapshot,
    sharedMemory: ctx.sharedMemory,
    listMcpServers: ctx.listMcpServers,
  })
  const [{ stable, turnRide }, history] = await Promise.all([
    prepSystemPrompt(snapshot, deps),
    loadRecentTurnMessages(gateway, sessionId, undefined, messageId),
  ])
  const hasImages = imageParts.length > 0
  const prepared = hasImages
    ? {
        content: [{ type: 'text', text: storedText }, ...imageParts],
        multimodalPlainText: storedText,
        textForStorage: storedText,
      }
    : null
  const helpers = completionHistoryHelpers()
  return buildCompletionMessagesFromHistory(history, stable, prepared, hasImages, helpers, turnRide)
}

function createPhaseRelay({ onPhase, sink }: MainTurnContext, callContext: ToolCallContext): LoopPhaseListener {
  return (...event) => {
    onPhase?.(...event)
    const [phase, data] = event
    if (phase === 'start') callContext.runId = data.runId
    if ((phase === 'llm_delta' || phase === 'synthesis_delta') && data.content) sink?.push(data.content)
  }
}

function createToolRelay(ctx: MainTurnContext, callContext: ToolCallContext, hosts?: TurnHosts): ToolExecutor {
  return async (name, args) => {
    const taken = await ctx.preTool?.(name, args)
    if (taken) return taken
    const workspacePath = ctx.getWorkspacePath ? ctx.getWorkspacePath() : ctx.workspacePath
    await raceAbortable(hosts?.reach(workspacePath), ctx.signal)
    const where = workspacePath ? { workspacePath } : {}
    const result = await ctx.toolBridge.executeAgentTool(name, args, { ...where, ...callContext })
    try {
      return (await ctx.postTool?.(name, args, result)) || result
    } catch {
      return result // it only observes
    }
  }
}

export async function runMainTurn(ctx: MainTurnContext): Promise<MainTurnResult> {
  const { userData, gateway, coreBridge, sessionId, workspacePath = '' } = ctx
  if (!sessionId) throw new Error('会话未就绪：调用方须先建会话再跑一轮')
  assertCoreReady(coreBridge)
  const storedText = ctx.ledgerText?.trim() || ctx.userText?.trim()
  if (!storedText) throw userError('消息内容为空', 'EMPTY_TEXT')
  const wake = readWakeScope(ctx.toolScope)
  const turnModel = resolveTurnModel({ userData, route: ctx.route, model: ctx.model })
  const { apiCfg, settings, llmModel: model, contextTierId } = turnModel

  async function storeMessage(role: 'user' | 'assistant', text: string, meta: object, reasoning = '') {
    const content = packMessageMeta(text, { trigger: ctx.triggerMeta, ...meta }, { role })
    const message = { sessionId, role, content, ...(reasoning && { reasoning }) }
    return (await gateway.invokeRpc('memory.message_append', message))?.localMsgId
  }

  async function endStopped(): Promise<MainTurnResult> {
    const note = ctx.abortedNote || ABORTED_NOTE
    try {
      await storeMessage('assistant', note, {})
    } catch (error) {
      // When the whole program ends, the core is gone before its turns are.
      console.warn(`[turn] 中止留痕落库失败（这一轮仍按中止收尾）：${messageOf(error)}`)
    }
    return { sessionId, content: note, trace: [], runId: null, readiness: null, aborted: true }
  }

  const userMessageId = await storeMessage('user', storedText, { attachments: ctx.ledgerAttachments })
  using hosts = ctx.holdHostsForTurn?.(sessionId)
  await raceAbortable(hosts?.reach(workspacePath), ctx.signal).catch(() => {}) // the loop meets the stop
  const messages = await buildTurnMessages(ctx, storedText, userMessageId)
  // A stop does not wait for MCP servers to start; the run then ends before its first request.
  const tools = await raceAbortable(buildMainAgentTools(ctx.mcpRuntime, wake.toolNames), ctx.signal).catch(() => [])
  const { loopOptions, toolContext } = buildTurnLoopOptions({
    userData,
    gateway,
    coreBridge,
    compactionAgent: ctx.compactionAgent,
    settings,
    apiConfig: { ...apiCfg, model },
    modelRoute: ctx.route,
    browserVision: resolveModelFacts(settings, ctx.route || model).modality === 'vision',
    contextTierId,
    sessionId,
    workspacePath,
    startParams: { messages, tools: [...tools, ...(ctx.extraTools ?? [])] },
    signal: ctx.signal,
  })
  const callContext = { ...toolContext, ...wake.limits }
  let done: LoopResult
  try {
    done = await runRustAgentLoop({
      ...loopOptions,
      runSource: ctx.runSource || 'main',
      onPhase: createPhaseRelay(ctx, callContext),
      turnEndSynthesis: true,
      delegateTool: createToolRelay(ctx, callContext, hosts),
    })
  } catch (error) {
    if (isAbortError(error)) return endStopped()
    throw error
  } finally {
    clearRunAbortController(callContext.runId)
    clearToolHarnessSessionsForSession(sessionId)
  }

  const { stopReason = null, trace = [], runId = null } = done
  if (stopReason === 'context_overflow')
    console.warn('[agent.run] 上下文溢出停机：本轮正文可能不完整（已交付到最后一轮）')
  const reply = textOf(done.content).trim()
  if (!reply && !ctx.internal)
    throw userError(
      stopReason ? OVERFLOW_WITHOUT_REPLY : emptyTurnFailureMessage(countTraceTools(trace)),
      'EMPTY_REPLY',
    )

  const traceRunId = trace.length ? createTraceRunId() : null
  const answerMeta = traceRunId ? { traceRunId } : {}
  const reasoning = reasoningTextFromTrace(trace)
  const messageId = await storeMessage('assistant', persistableTurnText(reply), answerMeta, reasoning)
  if (traceRunId) {
    const rows = { trace: stripTraceUiOnlyFields(trace), traceFrom: 0 }
    const place = { sessionId, messageId, userMessageId, phase: 'assistant', status: 'completed' as const }
    try {
      await gateway.invokeRpc('agent.trace_save', { runId: traceRunId, ...place, ...rows })
    } catch (error) {
      console.warn(`[turn] trace 落库失败（思考区会缺一段）：${messageOf(error)}`)
    }
  }
  const title = ctx.sessionTitle?.trim()
  await gateway.invokeRpc('memory.touch_session', { sessionId, ...(title && { title }) })

  const { readiness = null } = done as Pick<FinishedRun['result'], 'readiness'>
  const finished: FinishedRun = {
    result: { content: reply, trace, runId, readiness },
    opts: { sessionId, workspacePath, model, apiConfig: apiCfg, userText: storedText },
  }
  // The answer is stored; what knowledge makes of it is its own affair.
  if (!ctx.internal) Promise.try(() => ctx.afterAgentRun?.(finished)).catch(() => {})
  return { sessionId, content: reply, trace, runId, readiness, aborted: false, stopReason }
}
