// What phones are told when the run of a plan has ended.
import type { PlanRecord, PlanRunResult } from '../../agent/plans/plan-record.ts'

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
