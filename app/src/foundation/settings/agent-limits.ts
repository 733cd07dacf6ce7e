// Reads and changes the agent limits of a context tier, and turns them into the numbers that a run starts with.
// With a user-data path the answer comes from the main process's file, without one from the page's store.
import { isRecord } from '../base/unknown-value.ts'
import {
  cleanLimitsByTier,
  completeLimits,
  extractLimitOverrides,
  foldLimitsByTier,
  getAllLimitsByTier,
  getLimitsForTier,
  isLimitsByTierShape,
  type LimitOverrides,
  type LimitsByTier,
  resetLimitsForTier,
  setLimitsForTier,
} from './agent-limits-by-tier.ts'
import {
  AGENT_LIMITS_DEFAULTS,
  AGENT_LIMITS_SCHEMA,
  type AgentLimitKey,
  type AgentLimits,
  formatAgentLimitValue,
  normalizeAgentLimits,
} from './agent-limits-schema.ts'
import { isValidContextTierId, normalizeContextTierId } from './context-tier.ts'
import type { ModelSettingsInput } from './model-api-config.ts'
import { getEditingContextTierId } from './model-runtime-by-tier.ts'
import { type ContextTierId, remapLegacyContextTierId } from './model-runtime-presets.ts'
import { clampModelRuntimeValue } from './model-runtime-schema.ts'
import { isDataFileDamaged, nodePath, pageWindow, readDataFile, writeDataFile } from './tier-storage.ts'

export { AGENT_LIMITS_DEFAULTS, AGENT_LIMITS_SCHEMA, type AgentLimits, formatAgentLimitValue, normalizeAgentLimits }

const AGENT_LIMITS_BY_TIER_FILE = 'agent-limits-by-tier.json'
const LEGACY_LIMITS_FILE = 'agent-limits.json'
const LLM_MAX_RETRY_DELAY_MS = 60000

export interface AgentLimitsReadOptions {
  tierId?: string
  /** The tier that the settings page edits. */
  editing?: boolean
  sessionId?: string
}

export interface AgentLoopSpec {
  maxToolCalls: number
  maxRounds: number
  llmMaxRetries: number
  llmRetryBaseMs: number
  llmMaxRetryDelayMs: number
  llmReconnectMaxWaitMs: number
}

type LimitsSource = string | AgentLimitsReadOptions | null

/** What page scripts publish and this module, which they load, can't import. */
interface PageGlobals {
  resolveContextTierId?: (opts: AgentLimitsReadOptions) => string
  zolvia?: { syncAgentLimits?: (record: LimitsByTier) => unknown }
}
const pageGlobals = () => globalThis as PageGlobals

// Reading

/** A tier id or a route with a slash must not pass for a path; a page has no path rules and goes by the separator. */
function isUserDataPath(value: unknown): value is string {
  if (typeof value !== 'string' || !value) return false
  return nodePath()?.isAbsolute(value) ?? /[/\\]/.test(value)
}

function resolveAgentLimitsTierId(opts: AgentLimitsReadOptions = {}): string {
  const named = remapLegacyContextTierId(opts.tierId)
  if (isValidContextTierId(named)) return named
  if (opts.editing === true) return getEditingContextTierId()
  const { resolveContextTierId } = pageGlobals()
  return typeof resolveContextTierId === 'function' ? resolveContextTierId(opts) : 'default'
}

export function getAgentLimits(source?: LimitsSource, tierId?: string): AgentLimits {
  if (isUserDataPath(source)) return readTierFromMain(source, tierId)
  const options = isRecord(source) ? source : {}
  return getLimitsForTier(resolveAgentLimitsTierId(options))
}

export function getAgentLimit<K extends AgentLimitKey>(key: K, source?: LimitsSource, tierId?: string): AgentLimits[K] {
  return getAgentLimits(source, tierId)[key]
}

// The main process's file, read once for each path

let cache: { userDataPath: string; byTier: LimitsByTier } | undefined

function cachedByTier(userDataPath: string): LimitsByTier {
  if (cache?.userDataPath !== userDataPath) cache = { userDataPath, byTier: loadLimitsByTierFromDisk(userDataPath) }
  return cache.byTier
}

function readTierFromMain(userDataPath: string | null | undefined, tierId?: string): AgentLimits {
  return completeLimits(userDataPath ? cachedByTier(userDataPath)[normalizeContextTierId(tierId)] : undefined)
}

export function loadLimitsByTierFromDisk(userDataPath?: string | null): LimitsByTier {
  if (!userDataPath) return {}
  const stored = readDataFile(userDataPath, AGENT_LIMITS_BY_TIER_FILE)
  if (isRecord(stored)) return foldLimitsByTier(stored)
  const legacy = readDataFile(userDataPath, LEGACY_LIMITS_FILE)
  if (!isRecord(legacy) || isLimitsByTierShape(legacy)) return {}
  try {
    const migrated: LimitsByTier = { default: extractLimitOverrides(legacy) }
    saveLimitsByTierToDisk(userDataPath, migrated)
    return migrated
  } catch {
    return {} // the old file is still there for the next start
  }
}

/** For what deletes by them: as stored now, and never the defaults in place of what can't be read. */
export function readLimitsForDeletion(userDataPath: string): AgentLimits {
  if (isDataFileDamaged(userDataPath, AGENT_LIMITS_BY_TIER_FILE))
    throw new Error(`${AGENT_LIMITS_BY_TIER_FILE} 无法解析，保留期限未知`)
  return completeLimits(loadLimitsByTierFromDisk(userDataPath).default)
}

function saveLimitsByTierToDisk(userDataPath: string | null | undefined, byTier: unknown): LimitsByTier {
  if (!userDataPath) return {}
  const cleaned = cleanLimitsByTier(byTier)
  writeDataFile(userDataPath, AGENT_LIMITS_BY_TIER_FILE, cleaned)
  if (cache?.userDataPath === userDataPath) cache.byTier = cleaned
  return cleaned
}

/** Keeps what the page sends: all tiers, or the flat record of the default tier that older pages had. */
export function saveAgentLimitsToDisk(
  userDataPath: string | null | undefined,
  limits: unknown,
): LimitsByTier | AgentLimits {
  if (!userDataPath) return normalizeAgentLimits(limits)
  if (!isRecord(limits)) return cachedByTier(userDataPath)
  if (!Object.keys(limits).length || isLimitsByTierShape(limits)) return saveLimitsByTierToDisk(userDataPath, limits)
  return saveLimitsByTierToDisk(userDataPath, { ...cachedByTier(userDataPath), default: extractLimitOverrides(limits) })
}

// Changes on the page

function announce(limits: AgentLimits, contextTierId: ContextTierId) {
  const detail = { ...limits, contextTierId }
  pageWindow()?.dispatchEvent(new CustomEvent('zolvar:agent-limits-change', { detail }))
}

/** Not awaited: the page's store keeps a change that the main process could not take, and the next one carries it. */
export async function sendLimitsToMain() {
  try {
    await pageGlobals().zolvia?.syncAgentLimits?.(getAllLimitsByTier())
  } catch {
    // See above.
  }
}

function changeTier(opts: AgentLimitsReadOptions, change: (tierId: ContextTierId) => AgentLimits): AgentLimits {
  const tierId = normalizeContextTierId(resolveAgentLimitsTierId(opts))
  const limits = change(tierId)
  void sendLimitsToMain()
  announce(limits, tierId)
  return limits
}

export function setAgentLimits(partial: LimitOverrides, opts: AgentLimitsReadOptions = {}): AgentLimits {
  return changeTier(opts, (tierId) => setLimitsForTier(tierId, partial))
}

export function resetAgentLimits(opts: AgentLimitsReadOptions = {}): AgentLimits {
  return changeTier(opts, resetLimitsForTier)
}

// Runs

function resolveLoopToolCallLimit(settings: ModelSettingsInput): number {
  return clampModelRuntimeValue('agentToolCallLimit', settings?.agentToolCallLimit)
}

function resolveAgentMaxRounds(settings: ModelSettingsInput): number {
  return clampModelRuntimeValue('agentMaxRounds', settings?.agentMaxRounds)
}

export function resolveAgentLoopSpec(
  settings: ModelSettingsInput,
  userDataPath?: string | null,
  tierId?: string,
): AgentLoopSpec {
  // The schema's clamp has already put every one of these numbers into its range.
  const { streamRoundMaxAttempts, llmRetryBaseMs, llmReconnectMaxWaitMs } = readTierFromMain(userDataPath, tierId)
  return {
    maxToolCalls: resolveLoopToolCallLimit(settings),
    maxRounds: resolveAgentMaxRounds(settings),
    llmMaxRetries: streamRoundMaxAttempts,
    llmRetryBaseMs,
    llmMaxRetryDelayMs: LLM_MAX_RETRY_DELAY_MS,
    llmReconnectMaxWaitMs,
  }
}
