// Reads one of the agent limits for background maintenance, which must work with any record that it is given.
import { AGENT_LIMITS_DEFAULTS, type AgentLimitKey } from '../settings/agent-limits-schema.ts'

export type LimitsRecord = Partial<Record<AgentLimitKey, unknown>>

type NumericLimitKey = {
  [Key in AgentLimitKey]: (typeof AGENT_LIMITS_DEFAULTS)[Key] extends number ? Key : never
}[AgentLimitKey]

/** A whole number of 0 or more; anything else takes the default. */
export function retentionLimit(limits: LimitsRecord | null | undefined, key: NumericLimitKey): number {
  const given = limits?.[key]
  const value = given == null || given === '' ? Number.NaN : Math.floor(Number(given))
  return Number.isFinite(value) && value >= 0 ? value : AGENT_LIMITS_DEFAULTS[key]
}
