// The tools with which the model manages the user's plans. Each takes the way that the window takes for the same action.

import { clipped } from '../../foundation/base/clipped.ts'
import { codeOf, fieldsOf, listOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { zolvarDefaultWorkspaceDir } from '../../foundation/home/agent-home.ts'
import { type ChangeFields, changeReceipt, fingerprintJson } from '../../foundation/home/change-receipt.ts'
import { keepRecord } from '../../foundation/home/kept-record.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { type PlanRecord, zonedTimeText } from '../plans/plan-record.ts'
import { findSkillIds } from '../plans/plan-skills.ts'
import { assertRuns, neverRuns, nextRun, scheduleFacts } from '../plans/recurrence.ts'
import { confirmWorkspaceBinding } from '../tool-calls/workspace-consent.ts'
import type { MainToolDeps, MainToolHandler, MainToolHandlers, ToolPlans } from './main-tool.ts'
import { refusal } from './refusal.ts'

const NO_STORE = '计划 API 不可用'
const NO_SCHEDULER = '计划调度未就绪'
const RUN_SUMMARY_CHARS = 300
/** A longer result loses its middle, and with it the very plan that the user asks about. */
const LIST_CHARS = 12_000
const BRIEF_FIELDS = [
  'id',
  'name',
  'enabled',
  'rrule',
  'onceAt',
  'prompt',
  'outcome',
  'nextAt',
  'lastRunAt',
  'lastRunOk',
]
const UPDATED_FIELDS = ['name', 'prompt', 'rrule', 'onceAt', 'skillIds', 'todos', 'workspace']
const LIMIT_FIX = '先用 plan_list 看现有计划：不再需要的 plan_delete，暂时不跑的先 plan_set_enabled(false)'

function descriptionOf({ description, text, prompt, todos }: ToolArgs) {
  const steps = listOf(todos).map((todo, index) => `${index + 1}. ${trimmed(todo)}`)
  return textOf(description || text || prompt) + (steps.length ? `\n\nTODO：\n${steps.join('\n')}` : '')
}

/** Told to delete the newsletter with the wrong price, the agent would say that it is not sent, while it is. */
const runningNote = ({ runState }: PlanRecord) =>
  runState?.sessionId ? '正在执行的这一次没有停下：要停下，用 plan_cancel。' : ''

function creationMessage(plan: PlanRecord) {
  const { name, trigger, goal } = plan
  if (trigger !== 'goal') return `已创建计划「${name}」`
  const checks = goal.checks.length
    ? `验收检查 ${goal.checks.map(({ command }) => `「${command}」`).join('、')}。`
    : '未声明检查（未验证模式：完成申请不会被代码核对）。'
  return `已创建目标型计划「${name}」：${checks}它会在后台一轮轮自动跑，跑到申请完成或预算用完为止 —— 别在这里等结果，需要看进度或停掉时用 plan_list / plan_run / plan_delete。`
}

function summaryOf(plan: PlanRecord) {
  const { id, name, enabled, trigger, rrule, onceAt, prompt, todos, attempt, outcome } = plan
  const { model, modelRoute, deliver } = plan
  const { objective, checks, cwd } = plan.goal
  const fact = plan.evidence.at(-1)
  const next = trigger === 'schedule' ? nextRun(plan) : null
  return {
    ...{ id, name, enabled, trigger, rrule, onceAt },
    // Asked to add a word to it, the model would write it anew from the name, and a phone number in it would be gone.
    ...{ prompt, todos },
    ...(trigger === 'goal' && { goal: { objective, checks: checks.map(({ command }) => command), cwd } }),
    ...{ attempt, outcome, model, modelRoute },
    workspace: plan.workspace || deliver.project || '', // its conversation may have moved to another project
    lastCheck: fact ? { command: fact.command, ok: fact.ok, exitCode: fact.exitCode, at: fact.at } : null,
    sessionId: deliver.sessionId,
    // The rule alone does not tell in which weeks an "every other week" comes.
    nextAt: next && zonedTimeText(new Date(next)),
    // Asked whether last night's backup went well, the model would take its time for a yes.
    running: plan.runState !== null,
    lastRunAt: plan.lastRunAt,
    lastRunOk: plan.lastRunOk,
    lastRunSummary: clipped(plan.lastRunSummary, RUN_SUMMARY_CHARS),
  }
}

const briefOf = (plan: PlanRecord) =>
  Object.fromEntries(
    Object.entries(summaryOf(plan)).filter(
      ([field, value]) => BRIEF_FIELDS.includes(field) && (value || value === false),
    ),
  )

const isOver = (plan: PlanRecord) =>
  plan.trigger === 'goal' ? !plan.enabled && plan.outcome === 'complete' : neverRuns({ ...plan, enabled: true })

/** Each reminder that has come stays stored. Those still to come stand before them. */
function listPlans(plans: PlanRecord[]) {
  const { live = [], over = [] } = Object.groupBy(plans, (plan) => (isOver(plan) ? 'over' : 'live'))
  const ordered = [...live, ...over.toReversed()]
  const summaries = ordered.map(summaryOf)
  return { plans: JSON.stringify(summaries).length > LIST_CHARS ? ordered.map(briefOf) : summaries }
}

/** The kind of a plan is fixed. Empty when the arguments fit it. */
function kindConflict({ trigger }: PlanRecord, args: ToolArgs): string {
  if ('goal' in args && trigger !== 'goal')
    return '这条计划不是目标型：要改成目标型请 plan_delete 后重新 plan_create（验收面整条换）'
  if (trigger === 'schedule' || !('rrule' in args || 'onceAt' in args)) return ''
  return trigger === 'goal'
    ? '这条计划是目标型：目标型不吃 rrule/onceAt。要改成定时型请 plan_delete 后重新 plan_create'
    : '这条计划是「空闲触发」的：它不看 rrule/onceAt（触发源是静默够久）。要改成定时型请 plan_delete 后重新 plan_create'
}

const patchOf = (plan: PlanRecord, args: ToolArgs) => ({
  ...plan,
  ...(trimmed(args.rrule) && { onceAt: '' }), // a single time would win over the new rule
  ...Object.fromEntries(Object.entries(args).filter(([field]) => UPDATED_FIELDS.includes(field))),
  goal: { ...plan.goal, ...fieldsOf(args.goal) },
})

export function createPlansHandlers(deps: MainToolDeps): MainToolHandlers {
  const { gateway, plans, plansCreateFromText, userDataPath } = deps
  const receipt = (id: string, states: Pick<ChangeFields, 'before' | 'after'>) =>
    changeReceipt(userDataPath, { target: `plan:${id}`, verifyWith: 'plan_list', ...states })

  const onPlan =
    (
      tool: string,
      absent: string,
      act: (plans: ToolPlans, plan: PlanRecord, args: ToolArgs) => object,
    ): MainToolHandler =>
    async (args) => {
      if (!plans) return refusal('PLANS_UNAVAILABLE', absent)
      const id = trimmed(args.id)
      if (!id) return refusal('MISSING_ARG', `${tool} 需要 id`)
      const plan = plans.plansStore.get(id)
      if (!plan) return refusal('PLAN_NOT_FOUND', `没有这个计划：${id}`)
      try {
        return act(plans, plan, args)
      } catch (error) {
        return refusal(codeOf(error) || `${tool.toUpperCase()}_FAILED`, messageOf(error))
      }
    }

  /** One that is not found stays as it was named: the plan's runs will say so. */
  const withSkillIds =
    (handler: MainToolHandler): MainToolHandler =>
    async (args, ctx) => {
      const { skillIds: named } = args
      if (!Array.isArray(named)) return handler(args, ctx)
      const place = { userData: userDataPath, workspacePath: trimmed(args.workspace) || ctx.workspacePath }
      const ids = await findSkillIds(place, named)
      return handler({ ...args, skillIds: ids.map((id, at) => id ?? named[at]) }, ctx)
    }

  /** A plan's runs may write in its workspace, so naming one must be no way around the sandbox. */
  const withConsent =
    (tool: string, handler: MainToolHandler): MainToolHandler =>
    async (args, ctx) => {
      const isElsewhere = gateway && trimmed(args.workspace) !== ctx.workspacePath
      const refused = isElsewhere && (await confirmWorkspaceBinding(gateway, tool, args, ctx.sessionId))
      ctx.signal?.throwIfAborted() // the user may have stopped the run instead of answering
      return refused || handler(args, ctx)
    }

  /** A goal gets a conversation of its own, and must not pursue it in whatever project is open when a round begins. */
  const createPlan: MainToolHandler = async (args, { sessionId, modelRoute, model, workspacePath }) => {
    if (!plansCreateFromText) return { error: NO_STORE }
    const { name, rrule, onceAt, prompt, todos, skillIds, goal } = args
    const workspace = trimmed(args.workspace) || (goal && (workspacePath || zolvarDefaultWorkspaceDir()))
    const structured = { name, rrule, onceAt, prompt, todos, skillIds, goal, workspace }
    try {
      const request = { text: descriptionOf(args), skillIds: listOf(skillIds).map(textOf), structured }
      const plan = await plansCreateFromText({ ...request, sessionId, modelRoute, model })
      const change = receipt(plan.id, { after: fingerprintJson(plan) })
      return { ok: true, plan, schedule: scheduleFacts(plan), change, message: creationMessage(plan) }
    } catch (error) {
      const failure = refusal(codeOf(error) || 'PLAN_CREATE_FAILED', messageOf(error) || '创建计划失败')
      return failure.errorCode === 'PLANS_LIMIT' ? { ...failure, suggestedFix: LIMIT_FIX } : failure
    }
  }

  const updatePlan = onPlan('plan_update', NO_STORE, ({ plansStore, reload }, old, args) => {
    const conflict = kindConflict(old, args)
    if (conflict) return refusal('PLAN_MODE_FIXED', conflict)
    const mustRun = Boolean(trimmed(args.rrule) || trimmed(args.onceAt))
    const plan = plansStore.upsert(patchOf(old, args), { mustRun })
    reload()
    const change = receipt(plan.id, { before: fingerprintJson(old), after: fingerprintJson(plan) })
    const kept = plan.prompt === old.prompt ? '' : `原来的内容保留在 ${keepRecord(old.id, old)}`
    const clock = plan.enabled ? '已按新规则重新上钟。' : '已修改，计划仍停用。'
    const note = `${runningNote(old)}${clock}运行态（轮次 / 检查事实 / 收尾结论）没有被改动。${kept}`
    return { ok: true, plan, schedule: scheduleFacts(plan), change, note }
  })

  return {
    plan_create: withConsent('plan_create', withSkillIds(createPlan)),
    plan_update: withConsent('plan_update', withSkillIds(updatePlan)),

    plan_list: async () => (plans ? listPlans(plans.plansStore.list()) : { error: NO_STORE }),

    async plan_delete(args) {
      if (!plans) return { error: NO_STORE }
      const id = trimmed(args.id)
      const old = plans.plansStore.get(id)
      const note = old
        ? `${runningNote(old)}计划「${old.name}」已删除，原来的内容保留在 ${keepRecord(id, old)}`
        : `没有这个计划：${id}`
      plans.plansStore.delete(id)
      plans.reload()
      return { ok: true, deleted: id, change: receipt(id, { before: old && fingerprintJson(old) }), note }
    },

    plan_set_enabled: onPlan('plan_set_enabled', NO_STORE, ({ plansStore, reload }, old, args) => {
      const enabled = args.enabled !== false
      assertRuns({ ...old, enabled })
      plansStore.setEnabled(old.id, enabled)
      reload()
      const states = { before: fingerprintJson({ enabled: old.enabled }), after: fingerprintJson({ enabled }) }
      const note = enabled
        ? '已启用：到点（或下个空闲窗口）会重新触发，跑过的轮次与检查事实都还在。'
        : '已停用：不再触发，但计划、跑过的轮次与检查事实都保留 —— 想恢复就 enabled=true。'
      return { ok: true, id: old.id, enabled, change: receipt(old.id, states), note: runningNote(old) + note }
    }),

    plan_run: onPlan('plan_run', NO_SCHEDULER, ({ runNow }, { id, name, onceAt }) => {
      void runNow(id) // a whole turn of its own, which must not hold up this one
      const isEarly = Date.parse(onceAt) > Date.now()
      const usedUp = isEarly ? '。它只执行一次：这次跑成后，原定时间不再执行' : ''
      const note = `已触发一次执行：结果会出现在该计划绑定的会话里，不要在这里等；要看跑没跑完就 plan_list 查该计划状态${usedUp}`
      return { ok: true, triggered: true, planId: id, name, note }
    }),

    async plan_cancel(args) {
      if (!plans) return refusal('PLANS_UNAVAILABLE', NO_SCHEDULER)
      const planId = trimmed(args.id)
      if (!planId) return refusal('MISSING_ARG', 'plan_cancel 需要 id')
      const result = plans.cancelPlanRun(planId)
      return { ok: result.ok, planId, result }
    },
  }
}
