// Plays a turn that no page drives, on whatever host it works: from the model's first request to its answer. What it is
// asked, and where the answer is kept, is the caller's.

import { textOf } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage, CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import { abortRun, clearRunAbortController, ensureRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import { isAbortError, raceAbortable } from '../../foundation/llm/llm-reconnect-retry.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { resolveModelFacts } from '../../foundation/settings/context-tier.ts'
import { requireWorkspaceFolder } from '../../foundation/workspace/workspace-folder.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import type { TurnHosts } from '../../gateway/ssh/session-remote-transport.ts'
import { killActiveShellChildren } from '../../services/commands/process-handles.ts'
import { aliveWakeToolNames } from '../catalog/alive-tool-tiers.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { buildMainAgentTools, type McpToolLister } from '../catalog/tool-sets.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { settleToldJobs } from '../context/service-blocks.ts'
import type { FinishedRun } from '../knowledge/upkeep/signals.ts'
import { type LoopPhaseListener, type LoopResult, runAgentLoop } from '../run/loop-runner.ts'
import type { ToolExecutor } from '../run/tool-batch.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import type { ToolCallContext, WakeBudget, WakeSenses } from '../tool-calls/tool-call.ts'
import { clearToolHarnessSessionsForSession } from '../tool-calls/tool-harness.ts'
import { buildTurnLoopOptions } from './loop-options.ts'
import { countTraceTools, emptyTurnFailureMessage, isShortAnswer } from './turn-delivery.ts'
import { assertCoreReady, type TurnCore, type TurnModel, userError } from './turn-model.ts'

const OVERFLOW_WITHOUT_REPLY =
  '上下文超出了模型的长度上限，模型没有给出正文。请新开一个会话、缩短输入，或换用上下文更长的模型'

/** Under an answer that was cut off: its last words may read like those of a finished task. */
const ROUND_LIMIT_NOTE = '本轮的轮次或工具次数已用完，任务可能还没有做完。发送「继续」可以接着做'
export type TurnStopReason = 'round_limit' | 'context_overflow'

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

export interface TurnContext {
  userData: string
  gateway: TurnGateway
  coreBridge: TurnCore | null
  /** Built without a page. */
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  compactionAgent: CompactionAgent
  mcpRuntime: McpToolLister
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
  route?: string
  extraTools?: readonly CoreToolSchema[]
  /** The goal plan that the turn works on. */
  planId?: string
  /** A result ends the call before the tool bridge sees it. */
  preTool?(name: string, args: ToolArgs): Promise<unknown>
  /** A result replaces that of the tool bridge. */
  postTool?(name: string, args: ToolArgs, result: unknown): Promise<unknown>
  runSource?: string
  signal?: AbortSignal | null
  /** Gets the whole text of the present round each time, not the new piece. */
  sink?: { push(text: string): void } | null
  onPhase?: LoopPhaseListener
  /** A wake turn: it may end without text, and knowledge learns nothing from it. */
  internal?: boolean
  toolScope?: WakeToolScope | null
}

export interface TurnTask {
  turnModel: TurnModel
  /** As it is stored. */
  userText: string
  /** Called once the turn's host can be reached. */
  buildMessages(): Promise<ChatMessage[]>
}

export interface PlayedTurn {
  reply: string
  trace: TraceEntry[]
  runId: string | null
  /** It ended before the model had finished. */
  stopReason: TurnStopReason | null
  /** Its answer ends with a word on what is missing. */
  isShort?: boolean
}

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

function createPhaseRelay({ onPhase, sink, sessionId }: TurnContext, call: ToolCallContext): LoopPhaseListener {
  return (...event) => {
    const [phase, data] = event
    if (phase === 'start') {
      call.runId = data.runId
      ensureRunAbortController(data.runId, sessionId) // from here on the process counts as busy with it
    }
    if (phase === 'llm_response') settleToldJobs(sessionId)
    onPhase?.(...event)
    if ((phase === 'llm_delta' || phase === 'synthesis_delta') && data.content) sink?.push(data.content)
  }
}

function createToolRelay(ctx: TurnContext, call: ToolCallContext, hosts?: TurnHosts): ToolExecutor {
  return async (name, args) => {
    const taken = await ctx.preTool?.(name, args)
    if (taken) return taken
    const workspacePath = ctx.getWorkspacePath ? ctx.getWorkspacePath() : ctx.workspacePath
    await raceAbortable(hosts?.reach(workspacePath), ctx.signal)
    const where = workspacePath ? { workspacePath } : {}
    const result = await ctx.toolBridge.executeAgentTool(name, args, { ...where, ...call })
    try {
      return (await ctx.postTool?.(name, args, result)) || result
    } catch {
      return result // it only observes
    }
  }
}

/** Null when the turn was stopped. One that ends without an answer has failed. */
export async function playTurn(ctx: TurnContext, task: TurnTask): Promise<PlayedTurn | null> {
  const { coreBridge, sessionId, workspacePath = '', signal, route } = ctx
  const { settings, apiCfg: apiConfig, llmModel: model, contextTierId } = task.turnModel
  assertCoreReady(coreBridge)
  await requireWorkspaceFolder(workspacePath)
  const wake = readWakeScope(ctx.toolScope)

  using hosts = ctx.holdHostsForTurn?.(sessionId)
  await raceAbortable(hosts?.reach(workspacePath), signal).catch(() => {}) // the loop meets the stop
  // A stop does not wait for MCP servers to start; the run then ends before its first request.
  const tools = await raceAbortable(buildMainAgentTools(ctx.mcpRuntime, wake.toolNames), signal).catch(() => [])
  const messages = await task.buildMessages() // they name the servers whose tools are missing
  const { loopOptions, toolContext } = buildTurnLoopOptions({
    ...ctx,
    coreBridge,
    workspacePath,
    settings,
    apiConfig,
    contextTierId,
    modelRoute: route,
    browserVision: resolveModelFacts(settings, route || model).modality === 'vision',
    startParams: { messages, tools: [...tools, ...(ctx.extraTools ?? [])] },
  })
  const call: ToolCallContext = { ...toolContext, ...wake.limits, planId: ctx.planId, isWindowless: true }
  const endCommands = () => abortRun(call.runId)
  signal?.addEventListener('abort', endCommands)

  let done: LoopResult
  try {
    done = await runAgentLoop({
      ...loopOptions,
      runSource: ctx.runSource || 'main',
      onPhase: createPhaseRelay(ctx, call),
      turnEndSynthesis: true,
      delegateTool: createToolRelay(ctx, call, hosts),
    })
  } catch (error) {
    if (!isAbortError(error)) throw error
    await killActiveShellChildren({ sessionId }) // also those that the model had put into the background
    return null
  } finally {
    signal?.removeEventListener('abort', endCommands)
    clearRunAbortController(call.runId)
    clearToolHarnessSessionsForSession(sessionId)
  }

  const { trace = [], runId = null } = done
  const stopReason = done.stopReason ?? (done.hitRoundLimit ? 'round_limit' : null)
  if (stopReason === 'context_overflow')
    console.warn('[agent.run] 上下文溢出停机：本轮正文可能不完整（已交付到最后一轮）')
  const text = textOf(done.content).trim()
  if (!text && !ctx.internal && stopReason !== 'round_limit')
    throw userError(
      stopReason ? OVERFLOW_WITHOUT_REPLY : emptyTurnFailureMessage(countTraceTools(trace)),
      'EMPTY_REPLY',
    )

  const note = stopReason && !ctx.internal && `——（${done.stopNote ?? ROUND_LIMIT_NOTE}）`
  const reply = [text, note].filter(Boolean).join('\n\n')
  const finished: FinishedRun = {
    result: { content: reply, trace, runId },
    opts: { sessionId, workspacePath, model, apiConfig, userText: task.userText },
  }
  // What knowledge makes of the turn is its own affair.
  if (!ctx.internal) Promise.try(() => ctx.afterAgentRun?.(finished)).catch(() => {})
  return { reply, trace, runId, stopReason, ...(isShortAnswer(done) && { isShort: true }) }
}
