// Joins the plans to the window, and answers the page's channels about them and about the goal of a session.

import { readGoalView } from '../../agent/goals/goal-view.ts'
import { clearGoal, pauseGoal, resumeGoal } from '../../agent/goals/session-goal.ts'
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'
import { neverRuns } from '../../agent/plans/recurrence.ts'
import type { Handlers } from '../../bridge/channel.ts'
import type { PLAN_CHANNELS, PlanRanPayload } from '../../bridge/channels/plans.ts'
import type { AgentService } from '../../entrances/agent-service.ts'
import { goesOn, isPlanDone, tellPhonesOfPlan } from '../../entrances/plans/plan-end.ts'
import { bootPlansRuntime, type PlansRuntime } from '../../entrances/plans/runtime.ts'
import type { Services } from '../../entrances/services.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { Page } from '../../services/shell/shell.ts'
import type { DesktopFrame } from '../desktop.ts'
import { replyOf } from './reply.ts'

/**
 * The plans runtime reports through callbacks, and this code turns each report into a tray notice,
 * an event for the page, or both. A finished run also goes to the phones. `startPlans` must run
 * first, since the handlers work on the runtime it returns, and it also lends the agent's tools
 * the way to create a plan from text. The goal channel is separate from the plans and goes through
 * the gateway of the session.
 */
const NOTICE_MAX_CHARS = 200
/**
 * The keys are the action names that the page sends to `agent:session-goal-panel`; each function
 * is called with the gateway and the session id.
 */
const GOAL_ACTIONS = { pause: pauseGoal, resume: resumeGoal, clear: clearGoal }

export function startPlans(
  services: Services,
  { windowTray, trayNotify }: DesktopFrame,
  agentService: AgentService,
): PlansRuntime {
  // Used for a finished run only; notices about held up, missed or damaged plans are written
  // straight in the callbacks below.
  function notifyScheduledPlanTray(plan: PlanRecord, result: PlanRunResult) {
    const { ok, summary, error } = result
    // `||` and not `??`, so that an empty summary or error also gives way to the fixed text and
    // the notice never has an empty body.
    const body = ok ? summary || '执行完成' : error || '未知错误'
    const title = isPlanDone(plan, result) ? '计划完成' : '计划失败'
    void trayNotify.notifyUpdateTray(`${title} · ${plan.name}`, body.slice(0, NOTICE_MAX_CHARS))
  }

  const plans = bootPlansRuntime(services, {
    onEvent: (event) => windowTray.sendRendererEvent('plans:phase', event),
    onHeldUp(plan) {
      const title = `到点了，等对话空闲、模型连得上时执行 · ${plan.name}`
      void trayNotify.notifyUpdateTray(title, plan.prompt.slice(0, NOTICE_MAX_CHARS))
    },
    // One notice for the whole list, with the names joined, rather than one for each missed plan.
    onMissed: (missed) =>
      void trayNotify.notifyUpdateTray('程序关闭期间，这些计划没有执行', missed.map(({ name }) => name).join(' · ')),
    onDamage: (message) => void trayNotify.notifyUpdateTray('计划文件已损坏', message),
    onFinished(plan, result) {
      // The defaults give the page plain values, so the payload carries `false` or an empty string
      // where the result left a field out.
      const { aborted: stopped = false, summary = '', error = '' } = result
      const ok = isPlanDone(plan, result)
      // A plan that succeeded and will run again stays silent in the tray. A run that is not done
      // is told even if the plan goes on, and so is the last success of a plan that ends. The page
      // gets its event in each case, with `isUntold` to tell them apart.
      const isUntold = ok && goesOn(plan)
      if (!isUntold) notifyScheduledPlanTray(plan, result)
      windowTray.sendRendererEvent('plans:ran', {
        planId: plan.id,
        planName: plan.name,
        sessionId: result.sessionId || plan.deliver.sessionId || null,
        ok,
        stopped,
        isUntold,
        summary,
        error,
      } satisfies PlanRanPayload)
      // Called for silent successes too: the `isUntold` check above guards the tray notice alone.
      tellPhonesOfPlan(agentService, plan, result)
    },
  })
  // Can be set only now, because `createFromText` belongs to the runtime that the call above has
  // just made.
  services.toolServices.plansCreateFromText = plans.createFromText
  return plans
}

export function createPlanHandlers({ plans, gateway, userData }: Services & { plans: PlansRuntime }) {
  return {
    'plans:list': plans.listPlansWithRuntime,
    'plans:save': async (_page, patch) => {
      // `neverRuns` is asked about the plan as saved, not about the patch, which may hold only
      // some of the fields. Such a plan is still saved, and the reply carries the answer beside
      // it.
      const plan = await plans.savePlan(patch)
      return { ok: true, plan, neverRuns: neverRuns(plan) }
    },
    'plans:delete': (_page, id) => {
      plans.plansStore.delete(id)
      // The line above changes the store directly and not through the runtime, so the reload must
      // follow it to bring the runtime in step.
      plans.reload()
      return { ok: true }
    },
    'plans:run-now': (_page, id) => plans.runNow(id),
    'plans:cancel': (_page, id) => plans.cancelPlanRun(id),
    'plans:create-from-text': async (_page, request) => ({
      ok: true,
      plan: await plans.createFromText({ ...request, sessionId: undefined }),
    }),

    'agent:session-goal-panel': async (_page, { sessionId, action }) => {
      // Checked before `replyOf`, so that an empty id gets this fixed code and the gateway is not
      // touched.
      if (!sessionId) return { ok: false, error: 'session_or_gateway_unavailable' }
      return replyOf(async () => {
        // Without an action the call is a read and returns the goal. With one it returns just `ok:
        // true`, so a page that wants the new state has to ask again.
        if (!action) return { goal: await readGoalView(gateway, sessionId, getAgentLimits(userData)) }
        await GOAL_ACTIONS[action](gateway, sessionId)
        return {}
      })
    },
  } satisfies Handlers<typeof PLAN_CHANNELS, Page>
}
