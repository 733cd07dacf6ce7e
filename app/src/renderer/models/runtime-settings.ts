// Which context tier a session runs in, the settings as that tier makes them, and the token budgets that follow.
// Nothing is cached: a change of settings, pick or tier shows in the next read.

import {
  isValidContextTierId,
  normalizeContextTierId,
  resolveContextTierIdFromSettings,
  resolveModelContextWindowFromSettings,
} from '../../foundation/settings/context-tier.ts'
import {
  computeEffectiveInputBudget,
  getEditingContextTierId,
  getRuntimeValuesForTier,
} from '../../foundation/settings/model-runtime-by-tier.ts'
import type { ContextTierId, ModelRuntimeValues } from '../../foundation/settings/model-runtime-presets.ts'
import { isAutoPick, resolveComposerModelPickForSend } from '../composer/model-pick/model-pick.ts'
import { currentSessionId } from '../sessions/chat-state.ts'
import { normalizeSettings, type PageSettings } from './normalize-settings.ts'
import { settings } from './settings-store.ts'

export interface TierOptions {
  /** The viewed session when absent. */
  sessionId?: string
  tierId?: string
  /** The tier that the settings page edits. */
  editing?: boolean
}

/** Auto chooses for each message, so its budgets go by the route that the session's last send took. */
const resolvedModelRouteBySession = new Map<string, string>()

export const resolveActiveSessionId = (id?: string) => id?.trim() || currentSessionId

export function noteResolvedModelRoute(sessionId: string | undefined, route: string) {
  const id = resolveActiveSessionId(sessionId)
  if (route && route !== 'default') resolvedModelRouteBySession.set(id, route)
  else resolvedModelRouteBySession.delete(id)
}

export function forgetResolvedModelRoute(sessionId: string) {
  resolvedModelRouteBySession.delete(sessionId)
}

const getResolvedModelRoute = (sessionId?: string) =>
  resolvedModelRouteBySession.get(resolveActiveSessionId(sessionId)) ?? ''

/** Empty while Auto has not sent yet. */
function resolveActiveModelRoute({ sessionId }: TierOptions = {}): string {
  const pick = resolveComposerModelPickForSend(resolveActiveSessionId(sessionId))
  return isAutoPick(pick) ? getResolvedModelRoute(sessionId) : pick.selection
}

export function resolveContextTierId(opts: TierOptions = {}, knownRoute?: string): ContextTierId {
  if (isValidContextTierId(opts.tierId)) return normalizeContextTierId(opts.tierId)
  if (opts.editing) return getEditingContextTierId()
  return resolveContextTierIdFromSettings(settings, knownRoute ?? resolveActiveModelRoute(opts))
}

export function buildSettingsWithRuntimeTier(base: PageSettings, tierId: string): PageSettings {
  const values = getRuntimeValuesForTier(tierId)
  return normalizeSettings({ ...base, ...values, maxTokens: values.maxOutputTokens })
}

/** A model's own window beats its tier's, unless the caller asks for a tier by name. */
export function getActiveRuntimeSettings(opts: TierOptions = {}): PageSettings {
  const route = resolveActiveModelRoute(opts)
  const ofTier = buildSettingsWithRuntimeTier(settings, resolveContextTierId(opts, route))
  const contextWindow = opts.tierId ? null : resolveModelContextWindowFromSettings(settings, route)
  return contextWindow ? normalizeSettings({ ...ofTier, contextWindow }) : ofTier
}

// Without an argument these read the viewed session's values.
export const getContextWindowTokens = (of: ModelRuntimeValues = getActiveRuntimeSettings()) => of.contextWindow
export const getMaxOutputTokens = (of: ModelRuntimeValues = getActiveRuntimeSettings()) => of.maxOutputTokens
export const getContextReserveTokens = (of: ModelRuntimeValues = getActiveRuntimeSettings()) => of.contextReserveTokens
export const getEffectiveInputBudget = (of: ModelRuntimeValues = getActiveRuntimeSettings()) =>
  computeEffectiveInputBudget(of)
