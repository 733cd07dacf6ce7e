// The agent's work in one run of a plan. The turns of the plan's session are written by the caller.
import { join } from 'node:path'
import { fieldsOf, isGiven } from '../../foundation/base/unknown-value.ts'
import { abortRun, clearRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import { isAbortError, raceAbortable } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getRotatingLog } from '../../foundation/logs/rotating-log.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { resolveModelFacts } from '../../foundation/settings/context-tier.ts'
import { isMutatingAgentTool } from '../catalog/tool-names.ts'
import { buildMainAgentTools } from '../catalog/tool-sets.ts'
import { GOAL_TOOLS } from '../catalog/tools/goal-tools.ts'
import {
  buildCompletionMessagesFromHistory,
  completionHistoryHelpers,
  loadRecentTurnMessages,
} from '../context/session-transcript.ts'
import { type LoopPhaseListener, type LoopResult, runRustAgentLoop } from '../run/loop-runner.ts'
import { mapLoopToolToUi } from '../subagents/isolated-card.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import { clearToolHarnessSessionsForSession } from '../tool-calls/tool-harness.ts'
import { buildTurnLoopOptions } from '../turn/loop-options.ts'
import { CORE_BUILD_COMMAND, type MainTurnContext, resolveTurnModel, type TurnGateway } from '../turn/main-turn.ts'
import { countTraceTools, emptyTurnFailureMessage } from '../turn/turn-delivery.ts'
import { buildPlanSystemMessage } from './plan-prompt.ts'
import { type PlanRecord, type PlanRunResult, planFileName, planTimeText } from './plan-record.ts'

const DIGEST_ROUNDS = 6
const DIGEST_THOUGHT_CHARS = 200

type TurnServices =
  'userData' | 'coreBridge' | 'toolBridge' | 'compactionAgent' | 'mcpRuntime' | 'afterAgentRun' | 'holdHostsForTurn'

export interface PlanRunContext extends Pick<MainTurnContext, TurnServices> {
  gateway: TurnGateway
  sessionId: string
  workspacePath: string
  /** The run's user turn, as it is stored. */
  userText: string
  userMessageId?: number
  signal: AbortSignal
  onPhase: LoopPhaseListener
}

/** A model that the plan is bound to is never replaced by another supplier's. */
function resolvePlanModel(userData: string, { modelRoute: route, model }: PlanRecord) {
  try {
    return resolveTurnModel({ userData, route, model, strict: true, tierHint: route })
  } catch (cause) {
    if (!route && !model) throw cause
    throw new Error(`计划绑定的模型不可用（${route || model}），请在「模型设置」检查该模型/供应商是否仍启用`, { cause })
  }
}

async function buildStartParams(ctx: PlanRunContext, plan: PlanRecord) {
  const system = await buildPlanSystemMessage(ctx, plan, ctx.userText)
  const history = await loadRecentTurnMessages(ctx.gateway, ctx.sessionId, undefined, ctx.userMessageId)
  const messages = buildCompletionMessagesFromHistory(history, system, null, false, completionHistoryHelpers())
  // A stop does not wait for MCP servers to start; the run then ends before its first request.
  const tools = await raceAbortable(buildMainAgentTools(ctx.mcpRuntime), ctx.signal).catch(() => [])
  return { messages, tools: plan.trigger === 'goal' ? [...tools, ...GOAL_TOOLS] : tools }
}

function summarizeTrace(trace: readonly TraceEntry[]): string {
  const lineOf = ({ fullThought, thought, tools }: TraceEntry) => {
    const thinking = (fullThought || thought).trim().slice(0, DIGEST_THOUGHT_CHARS)
    const calls = tools.map((tool) => `${tool.name}${mapLoopToolToUi(tool).failed ? '✗' : '✓'}`).join(', ')
    return [thinking && `思考: ${thinking}`, calls && `工具: ${calls}`].filter(Boolean).join(' · ')
  }
  return trace.slice(-DIGEST_ROUNDS).map(lineOf).filter(Boolean).join('\n')
}

function summaryOf(answer: string, trace: readonly TraceEntry[]) {
  const digest = summarizeTrace(trace)
  return digest ? `${answer.slice(0, 6000)}\n\n---\n${digest}` : answer.slice(0, 8000)
}

function appendPlanLog(userData: string, { id, name }: PlanRecord, text: string) {
  const log = getRotatingLog(join(userData, 'plans-logs', `${planFileName(id)}.md`))
  log?.write(`\n\n---\n## ${planTimeText(new Date())} · ${name}\n\n${text}`)
}

/** A stop is a result; every failure is an error whose message is for the user. */
export async function runPlanAgentLoop(ctx: PlanRunContext, plan: PlanRecord): Promise<PlanRunResult> {
  const { userData, coreBridge, sessionId, workspacePath, signal, userText } = ctx
  if (!plan.prompt) throw new Error('计划缺少 prompt')
  if (!coreBridge?.isReady()) throw new Error(`Agent 需要 zolvar-core 就绪（请运行 ${CORE_BUILD_COMMAND} 并重启）`)
  const { apiCfg, settings, llmModel: model, contextTierId } = resolvePlanModel(userData, plan)
  const apiConfig = { ...apiCfg, model }
  using hosts = ctx.holdHostsForTurn?.(sessionId)
  await raceAbortable(hosts?.reach(workspacePath), signal).catch(() => {}) // the loop meets the stop
  const { loopOptions, toolContext } = buildTurnLoopOptions({
    ...ctx,
    coreBridge,
    settings,
    apiConfig,
    contextTierId,
    modelRoute: plan.modelRoute || undefined,
    browserVision: resolveModelFacts(settings, plan.modelRoute || model).modality === 'vision',
    startParams: await buildStartParams(ctx, plan),
  })
  const call: ToolCallContext = {
    ...toolContext,
    ...(workspacePath && { workspacePath }),
    ...(plan.trigger === 'goal' && { planId: plan.id }),
  }
  const facts = { modelId: model, mutatingToolCalls: 0 }
  signal.addEventListener('abort', () => abortRun(call.runId), { once: true }) // which ends its commands

  let done: LoopResult
  try {
    done = await runRustAgentLoop({
      ...loopOptions,
      runSource: 'plan',
      turnEndSynthesis: true,
      onPhase(...event) {
        if (event[0] === 'start') call.runId = event[1].runId
        ctx.onPhase(...event)
      },
      async delegateTool(name, args) {
        const result = await ctx.toolBridge.executeAgentTool(name, args, call)
        if (isMutatingAgentTool(name) && isGiven(result) && fieldsOf(result).ok !== false) facts.mutatingToolCalls++
        return result
      },
    })
  } catch (error) {
    if (isAbortError(error)) return { ok: false, aborted: true, error: '已停止', summary: '已停止', ...facts }
    throw error
  } finally {
    clearRunAbortController(call.runId)
    clearToolHarnessSessionsForSession(sessionId)
  }

  const { trace = [], runId } = done
  const content = done.content.trim()
  if (!content) throw new Error(emptyTurnFailureMessage(countTraceTools(trace)))
  appendPlanLog(userData, plan, content)
  const opts = { sessionId, workspacePath, model, apiConfig, userText }
  // What knowledge makes of the run is its own affair.
  Promise.try(() => ctx.afterAgentRun?.({ result: { content, trace, runId, readiness: null }, opts })).catch(() => {})
  return { ok: true, content, summary: summaryOf(content, trace), ...facts }
}
