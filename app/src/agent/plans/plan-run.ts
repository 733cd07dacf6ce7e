// The agent's work in one run of a plan. The turns of the plan's session are written by the caller.
import { join } from 'node:path'
import { fileNameOf } from '../../foundation/base/file-name.ts'
import { fieldsOf, isGiven, textOf } from '../../foundation/base/unknown-value.ts'
import { getRotatingLog } from '../../foundation/logs/rotating-log.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { mayHaveActed } from '../catalog/tool-sets.ts'
import { GOAL_TOOLS } from '../catalog/tools/goal-tools.ts'
import {
  buildCompletionMessagesFromHistory,
  completionHistoryHelpers,
  loadRecentTurnMessages,
} from '../context/session-transcript.ts'
import { playTurn, type TurnContext } from '../turn/play-turn.ts'
import { closingOf } from '../turn/turn-delivery.ts'
import { CORE_BUILD_COMMAND, resolveTurnModel } from '../turn/turn-model.ts'
import { buildPlanSystemMessage, saysUndone } from './plan-prompt.ts'
import { type PlanRecord, type PlanRunResult, planTimeText } from './plan-record.ts'

/** Asked of nobody: the user is away, or there is no window. */
const WITHOUT_CONSENT = ['SANDBOX_APPROVAL_TIMEOUT', 'SANDBOX_NO_CHANNEL']
const DIGEST_ROUNDS = 6
const DIGEST_THOUGHT_CHARS = 200

export interface PlanRunContext extends TurnContext {
  /** The run's user turn, as it is stored. */
  userText: string
  userMessageId?: number
}

export interface PlayedPlan {
  result: PlanRunResult
  trace?: readonly TraceEntry[]
  /** It ended before the model had finished. */
  status?: 'stopped'
}

/**
 * A model that the user has picked for the plan is never replaced by another supplier's. One that was picked for him, in
 * the conversation that asked for the plan, is: with it gone, no reminder would ever come again.
 */
function resolvePlanModel(userData: string, { modelRoute: route, model }: PlanRecord) {
  try {
    return resolveTurnModel({ userData, route, model, strict: true, tierHint: route })
  } catch (cause) {
    if (!route && !model) throw cause
    if (route.startsWith('auto-')) return resolveTurnModel({ userData })
    throw new Error(`计划绑定的模型不可用（${route || model}），请在「模型设置」检查该模型/供应商是否仍启用`, { cause })
  }
}

async function buildPlanMessages(ctx: PlanRunContext, plan: PlanRecord) {
  const system = await buildPlanSystemMessage(ctx, plan, ctx.userText)
  const history = await loadRecentTurnMessages(ctx.gateway, ctx.sessionId, undefined, ctx.userMessageId)
  return buildCompletionMessagesFromHistory(history, system, null, false, completionHistoryHelpers())
}

function summarizeTrace(trace: readonly TraceEntry[]): string {
  const lineOf = ({ fullThought, thought, tools }: TraceEntry) => {
    const thinking = (fullThought || thought).trim().slice(0, DIGEST_THOUGHT_CHARS)
    const calls = tools.map(({ name, failed }) => `${name}${failed ? '✗' : '✓'}`).join(', ')
    return [thinking && `思考: ${thinking}`, calls && `工具: ${calls}`].filter(Boolean).join(' · ')
  }
  return trace.slice(-DIGEST_ROUNDS).map(lineOf).filter(Boolean).join('\n')
}

function summaryOf(answer: string, trace: readonly TraceEntry[]) {
  const digest = summarizeTrace(trace)
  return digest ? `${answer.slice(0, 6000)}\n\n---\n${digest}` : answer.slice(0, 8000)
}

function appendPlanLog(userData: string, { id, name }: PlanRecord, text: string) {
  const log = getRotatingLog(join(userData, 'plans-logs', `${fileNameOf(id)}.md`))
  log?.write(`\n\n---\n## ${planTimeText(new Date())} · ${name}\n\n${text}`)
}

/** A stop is a result; every failure is an error whose message is for the user. */
export async function runPlanAgentLoop(ctx: PlanRunContext, plan: PlanRecord): Promise<PlayedPlan> {
  const { userData, userText } = ctx
  if (!plan.prompt) throw new Error('计划缺少 prompt')
  if (!ctx.coreBridge?.isReady()) throw new Error(`Agent 需要 zolvar-core 就绪（请运行 ${CORE_BUILD_COMMAND} 并重启）`)
  const turnModel = resolvePlanModel(userData, plan)
  const facts = { modelId: turnModel.llmModel, mutatingToolCalls: 0 }
  let isHostAway = false
  let lacksConsent = false
  let hasActed = false
  const turn: TurnContext = {
    ...ctx,
    route: plan.modelRoute || undefined,
    runSource: 'plan',
    ...(plan.trigger === 'goal' && { planId: plan.id, extraTools: GOAL_TOOLS }),
    async postTool(name, _args, result) {
      const { ok, errorCode } = fieldsOf(result)
      if (errorCode === 'SSH_NOT_CONNECTED') isHostAway = true
      if (WITHOUT_CONSENT.includes(textOf(errorCode))) lacksConsent = true
      if (!isGiven(result) || ok === false) return
      if (mayHaveActed(name)) hasActed = true
      const isChange = factsOf(name).changes === 'computer'
      if (isChange) facts.mutatingToolCalls++
      if (isChange || name.startsWith('fs_')) isHostAway = false // it has come back
    },
  }
  const played = await playTurn(turn, { turnModel, userText, buildMessages: () => buildPlanMessages(ctx, plan) })
  if (!played) return { result: { ok: false, aborted: true, error: '已停止', summary: '已停止', ...facts } }
  const { reply: content, trace, stopReason, isShort } = played
  const isTimed = plan.trigger === 'schedule'
  const isGoal = plan.trigger === 'goal' // its own tools tell how it has ended
  const isUndone = isGoal
    ? lacksConsent && !facts.mutatingToolCalls
    : lacksConsent || saysUndone(closingOf(content, trace)) // the report that was not sent may stand before it
  appendPlanLog(userData, plan, content)
  return {
    result: {
      ok: true,
      // The others would be run again for what the model's limits let them say.
      cutOff: stopReason !== null || isHostAway || (isTimed && isShort === true) || isUndone,
      isPartial: isUndone && hasActed,
      content,
      summary: summaryOf(content, trace),
      ...facts,
    },
    trace,
    ...(stopReason && { status: 'stopped' }),
  }
}
