// Whether a subtask is tried several times over. Only the user's limits say so, never the model's plan.
import { isRecord, parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'

const MOST_ATTEMPTS = 3

/** 0 is off. */
export const plannerBestOfNFromLimits = ({ plannerBestOfN }: Pick<AgentLimits, 'plannerBestOfN'>) =>
  plannerBestOfN >= 2 ? Math.min(MOST_ATTEMPTS, Math.floor(plannerBestOfN)) : 0

export const sanitizePlanBestOfN = <T extends object>(plan: T, count: number): T =>
  count ? plan : { ...plan, bestOfN: 0, best_of_n: 0 }

export function clampPlanContentBestOfN(content: string, count: number): string {
  const text = content.trim()
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}') + 1]
  const plan = count ? undefined : parseJsonOrUndefined(text.slice(start, end))
  return isRecord(plan)
    ? text.slice(0, start) + JSON.stringify(sanitizePlanBestOfN(plan, 0)) + text.slice(end)
    : content
}
