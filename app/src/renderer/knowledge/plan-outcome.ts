// Tells the upkeep of knowledge what became of a plan's changes: it learns only from those that the user kept.
import type { PlanOutcome } from '../../agent/knowledge/upkeep/maintainer.ts'
import { bridge } from '../core/bridge.ts'

export function reportKnowledgePlanOutcome(sessionId: string, outcome: PlanOutcome, appliedPaths: string[] = []) {
  bridge.agentKnowledgePlanOutcome?.({ sessionId, outcome, appliedPaths }).catch(console.warn)
}
