// How the run of a plan has ended, and what phones hear of it.
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'
import type { AgentService } from '../agent-service.ts'

/** Neither what was cut off nor a goal that is given up, which has switched its plan off. */
export const isPlanDone = ({ enabled }: PlanRecord, { ok, cutOff, outcome = 'complete' }: PlanRunResult) =>
  ok && !cutOff && (outcome === 'complete' || enabled)

/** A goal whose next round follows: only this one has ended. */
export const goesOn = ({ trigger, enabled }: PlanRecord) => trigger === 'goal' && enabled

/** What was asked for in a conversation is awaited there: it ends like a turn of it. */
export function tellPhonesOfPlan(
  agentService: Pick<AgentService, 'completeTask'>,
  plan: PlanRecord,
  result: PlanRunResult,
) {
  const { deliver } = plan
  if (!deliver.isChat || result.aborted || goesOn(plan)) return
  const status = !result.ok ? 'failed' : isPlanDone(plan, result) ? 'completed' : 'blocked'
  const sessionId = result.sessionId || deliver.sessionId
  agentService.completeTask({ requestId: '', sessionId, status, summary: result.summary, error: result.error })
}
