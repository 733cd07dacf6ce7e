// What phones are told when a plan that is due has to wait, and when its run has ended.
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'

/** As `isAwaited` below: a plan of its own conversation is watched by nobody. */
export const planDueEvent = ({ name, prompt, deliver }: PlanRecord) => ({
  type: 'plan.due' as const,
  at: Date.now(),
  name,
  prompt,
  isAwaited: deliver.isChat === true,
})

export function planEndEvent({ name, enabled, trigger, deliver }: PlanRecord, result: PlanRunResult) {
  const { ok, aborted, cutOff, outcome = 'complete', summary = '', error = '' } = result
  return {
    type: 'plan.ended' as const,
    at: Date.now(),
    sessionId: result.sessionId || deliver.sessionId,
    name,
    ok,
    unfinished: cutOff === true || outcome !== 'complete',
    summary: ok ? summary : error,
    /** It was asked for in a conversation, and is to be heard of there. A goal that goes on has nothing to tell yet. */
    isAwaited: deliver.isChat === true && !aborted && !(trigger === 'goal' && enabled),
  }
}
