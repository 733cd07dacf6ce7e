// How many tokens a request of a run may carry, and from which share of them on the core folds the history.

import { AGENT_LIMITS_DEFAULTS } from './agent-limits-schema.ts'
import { resolveModelContextWindowFromSettings } from './context-tier.ts'
import type { ModelSettingsInput } from './model-api-config.ts'
import { applyTierRuntime, computeEffectiveInputBudget, MIN_INPUT_BUDGET_TOKENS } from './model-runtime-by-tier.ts'
import { MODEL_RUNTIME_DEFAULTS } from './model-runtime-presets.ts'
import { loadModelSettings } from './model-settings.ts'
import { compaction } from './shared-constants.ts'

/** Small tiers can't hold the whole tool catalog: taken off in full, every request would fold, and in vain. */
const TOOLS_SCHEMA_DEDUCT_MAX_RATIO = 0.25
const CHARS_PER_TOKEN = AGENT_LIMITS_DEFAULTS.charsPerToken

export interface FoldSpec {
  tokenBudget: number
  /** The share of the budget at which the core starts to fold. */
  triggerRatio: number
}

export interface FoldSpecOptions {
  userData: string | null | undefined
  /** Route or id. */
  model?: string | null
  contextTierId?: string | null
  /** Length of the tool list as compact JSON. */
  toolsChars?: number
}

/** 0 is a value of its own, not a missing one. */
function wholeOr(value: unknown, fallback: number): number {
  const number = Math.floor(Number(value ?? Number.NaN))
  return Number.isFinite(number) && number >= 0 ? number : fallback
}

const reserveOf = (settings: ModelSettingsInput) =>
  wholeOr(settings?.contextReserveTokens, MODEL_RUNTIME_DEFAULTS.contextReserveTokens)

export function getEffectiveInputBudget(settings: ModelSettingsInput, modelRouteOrId?: string | null): number {
  return computeEffectiveInputBudget({
    contextWindow:
      resolveModelContextWindowFromSettings(settings, modelRouteOrId) ||
      Number(settings?.contextWindow) ||
      MODEL_RUNTIME_DEFAULTS.contextWindow,
    maxOutputTokens: wholeOr(settings?.maxOutputTokens, MODEL_RUNTIME_DEFAULTS.maxOutputTokens),
    contextReserveTokens: reserveOf(settings),
  })
}

/** The reserve has room for the tool schemas up to its own size. What goes beyond can't be folded, so it costs budget. */
export function applyToolSchemaDeduction(baseBudget: number, reserveTokens: number, toolsChars?: number): number {
  const base = Math.max(MIN_INPUT_BUDGET_TOKENS, Number(baseBudget) || 0)
  const toolTokens = Math.ceil(Math.max(0, Number(toolsChars) || 0) / CHARS_PER_TOKEN)
  const excess = Math.max(0, toolTokens - Math.max(0, reserveTokens))
  const cut = Math.min(excess, Math.floor(base * TOOLS_SCHEMA_DEDUCT_MAX_RATIO))
  return Math.max(MIN_INPUT_BUDGET_TOKENS, base - cut)
}

function getCompactionTriggerRatio(settings: ModelSettingsInput): number {
  const ratio = Number(settings?.compactionTriggerRatio)
  if (!Number.isFinite(ratio) || ratio <= 0) return MODEL_RUNTIME_DEFAULTS.compactionTriggerRatio
  return Math.min(compaction.triggerRatioMax, Math.max(compaction.triggerRatioMin, ratio))
}

/** With a positive `givenBudget` in place of the one that the settings make. */
export function resolveFoldSpec(options: FoldSpecOptions, givenBudget = 0): FoldSpec {
  const { userData, contextTierId, toolsChars } = options
  const model = options.model ?? undefined
  // The file holds the default tier's values only; another tier's window takes effect here.
  const settings = applyTierRuntime(loadModelSettings(userData), userData, {
    tierId: contextTierId ?? undefined,
    model,
  })
  const base = givenBudget > 0 ? givenBudget : getEffectiveInputBudget(settings, model)
  return {
    tokenBudget: applyToolSchemaDeduction(base, reserveOf(settings), toolsChars),
    triggerRatio: getCompactionTriggerRatio(settings),
  }
}
