// Reads the token usage that providers report under many names, adds it up, and estimates it where none was sent.

import { listOf } from '../base/unknown-value.ts'
import { estimateMessagesTokens, estimateTextTokens, estimateToolsTokens } from './token-estimate.ts'

/**
 * Trimmed names that agree in their first 120 characters count as one model in the per-model maps.
 */
const MODEL_NAME_MAX = 120

/**
 * Counts built here are whole and never negative. totalTokens may differ from prompt plus
 * completion, because a total sent by the provider wins over the sum.
 */
export interface UsageStats {
  totalTokens: number
  promptTokens: number
  completionTokens: number
  cachedTokens: number
  /** The provider said something about prompt caching, even if it was 0. */
  cacheTelemetry: boolean
  /** Tokens by model name. */
  modelUsage: Record<string, number>
}

export interface EstimatedUsage {
  prompt_tokens: number
  completion_tokens: number
  total_tokens: number
  /** Keeps an estimate from ever counting as cache telemetry. */
  _estimated: true
  /**
   * Lets an estimate pass where a plain string-keyed record is asked for; an interface without an
   * index signature would not.
   */
  [field: string]: unknown
}

/** What the activity statistics add to their counters. */
export interface UsageActivityPatch {
  tokensToday: number
  promptTokensToday: number
  completionTokensToday: number
  modelUsage: Record<string, number>
  /**
   * Present only together with cacheHitPromptTokensToday, so that both halves of the hit rate
   * cover the same requests.
   */
  cachedTokensToday?: number
  /** Denominator of the hit rate: only prompts whose provider reported on caching. */
  cacheHitPromptTokensToday?: number
}

type Fields = Record<string, unknown>

/**
 * Arrays pass as well. Strings, numbers, functions and null give undefined, which the callers
 * catch with `??` or an early return.
 */
const fieldsOf = (value: unknown): Fields | undefined =>
  typeof value === 'object' && value !== null ? (value as Fields) : undefined

export function toTokenCount(value: unknown): number {
  // Numeric text counts too: "12.7" becomes 12. Negative, infinite and non-numeric values become
  // 0, and so does 0.5 by rounding down.
  const count = Number(value)
  return Number.isFinite(count) && count > 0 ? Math.floor(count) : 0
}

function firstTokenCount(...values: unknown[]): number {
  for (const value of values) {
    const count = toTokenCount(value)
    // A 0 does not end the search: with promptTokens 0 and prompt_tokens 80 the answer is 80.
    if (count) return count
  }
  return 0
}

export function normalizeUsageModelName(model: unknown): string {
  return String(model ?? '')
    .trim()
    .slice(0, MODEL_NAME_MAX)
}

/** Adds up several per-model maps; names that normalise alike are one model. */
function mergeModelMaps(...maps: unknown[]): Record<string, number> {
  // A Map has no inherited keys, so a model called "constructor" starts from 0 like any other.
  const merged = new Map<string, number>()
  for (const [model, value] of maps.flatMap((map) => Object.entries(fieldsOf(map) ?? {}))) {
    const name = normalizeUsageModelName(model)
    const count = toTokenCount(value)
    // Blank names and zero counts are dropped. The maps " m ": 3 and "m": 4 end as "m": 7.
    if (name && count) merged.set(name, (merged.get(name) ?? 0) + count)
  }
  return Object.fromEntries(merged)
}

export const normalizeUsageModelMap = (value: unknown) => mergeModelMaps(value)

const DETAIL_CACHE_FIELDS = ['cached_tokens', 'cache_read', 'cache_read_tokens']
const CACHE_FIELDS = [
  'prompt_cache_hit_tokens',
  'promptCacheHitTokens',
  'cachedTokens',
  'cached_tokens',
  'cache_read_input_tokens',
  'cache_read_tokens',
]

/** Every place where a record may speak of cached tokens, best first. */
function cacheFieldsOf(usage: Fields): [holder: Fields, names: string[]][] {
  // The empty objects stand in for missing details, so that `in` and field lookups work on every
  // holder. The order decides which count extractCachedTokensFromUsage finds first.
  return [
    [fieldsOf(usage.prompt_tokens_details ?? usage.prompt_token_details) ?? {}, DETAIL_CACHE_FIELDS],
    [fieldsOf(usage.input_tokens_details ?? usage.input_token_details) ?? {}, DETAIL_CACHE_FIELDS],
    [usage, CACHE_FIELDS],
  ]
}

function usageReportsCacheTelemetry(usage: unknown): boolean {
  const record = fieldsOf(usage)
  if (!record || record._estimated) return false
  // Statistics that the page reports always have a count; its 0 says nothing unless they say so themselves.
  if (record.cacheTelemetry === false && !toTokenCount(record.cachedTokens)) return false
  // The presence of a field is enough, whatever its value: a reported 0 is a miss, while no field
  // at all means that caching is unknown.
  return cacheFieldsOf(record).some(([holder, names]) => names.some((name) => name in holder))
}

function extractCachedTokensFromUsage(usage: unknown): number {
  const record = fieldsOf(usage)
  if (!record) return 0
  // Takes one value instead of adding them, since a provider may repeat the same tokens under
  // several names. A 0 in the details still lets a positive top-level count through.
  return firstTokenCount(...cacheFieldsOf(record).flatMap(([holder, names]) => names.map((name) => holder[name])))
}

export function computeCacheHitRatePercent(cachedTokens: unknown, promptTokens: unknown): string {
  const cached = Math.max(0, Number(cachedTokens) || 0)
  const prompt = Math.max(0, Number(promptTokens) || 0)
  // Without prompt tokens there is nothing to divide by: a dash, or 100% if cached tokens were
  // counted nevertheless.
  if (!prompt) return cached ? '100%' : '—'
  // More cached than prompt tokens is capped at 100%. One decimal stays unless it is 0: 1 of 3
  // gives 33.3%, 50 of 100 gives 50%, and 2999 of 3000 rounds up to 100%.
  return `${Math.min(100, (cached / prompt) * 100)
    .toFixed(1)
    .replace(/\.0$/, '')}%`
}

/**
 * A function, so that each caller gets a modelUsage object of its own to change.
 */
export const emptyUsageStats = (): UsageStats => ({
  totalTokens: 0,
  promptTokens: 0,
  completionTokens: 0,
  cachedTokens: 0,
  cacheTelemetry: false,
  modelUsage: {},
})

/** Accepts a usage record or an object that holds one as `usage`. */
export function extractUsageStats(input: unknown, model?: unknown): UsageStats {
  const wrapper = fieldsOf(input)
  // Without a nested record the input itself is read. The camelCase names are accepted too, so
  // finished statistics can go through again.
  const usage = fieldsOf(wrapper?.usage) ?? wrapper
  if (!wrapper || !usage) return emptyUsageStats()
  const promptTokens = firstTokenCount(usage.promptTokens, usage.prompt_tokens, usage.input_tokens)
  const completionTokens = firstTokenCount(usage.completionTokens, usage.completion_tokens, usage.output_tokens)
  // With input_tokens 120, output_tokens 30 and no total, this gives 150; a reported total of 160
  // would stand.
  const totalTokens = firstTokenCount(usage.totalTokens, usage.total_tokens, promptTokens + completionTokens)
  const name =
    normalizeUsageModelName(model) || normalizeUsageModelName(wrapper.model) || normalizeUsageModelName(usage.model)
  // A known model name takes the whole total, and a reported modelUsage is then ignored. That map
  // is used only when the name or the total is missing.
  return {
    totalTokens,
    promptTokens,
    completionTokens,
    cachedTokens: extractCachedTokensFromUsage(usage),
    cacheTelemetry: usageReportsCacheTelemetry(usage),
    modelUsage:
      name && totalTokens ? { [name]: totalTokens } : normalizeUsageModelMap(wrapper.modelUsage ?? usage.modelUsage),
  }
}

/** The sum says nothing about cache telemetry: its parts may differ in that. */
export function addUsageStats(a?: Partial<UsageStats> | null, b?: Partial<UsageStats> | null): UsageStats {
  // Either side may be null or lack fields; what is missing adds 0.
  const sum = (field: 'totalTokens' | 'promptTokens' | 'completionTokens' | 'cachedTokens') =>
    toTokenCount(a?.[field]) + toTokenCount(b?.[field])
  return {
    totalTokens: sum('totalTokens'),
    promptTokens: sum('promptTokens'),
    completionTokens: sum('completionTokens'),
    cachedTokens: sum('cachedTokens'),
    cacheTelemetry: false,
    modelUsage: mergeModelMaps(a?.modelUsage, b?.modelUsage),
  }
}

export function hasUsageStats(stats?: Partial<UsageStats> | null): boolean {
  if (!stats) return false
  // A per-model map alone is enough. cacheTelemetry alone is not, because it carries no tokens.
  return (
    firstTokenCount(stats.totalTokens, stats.promptTokens, stats.completionTokens, stats.cachedTokens) > 0 ||
    Object.keys(normalizeUsageModelMap(stats.modelUsage)).length > 0
  )
}

export function usageToActivityPatch(input: unknown, model?: unknown): UsageActivityPatch | null {
  const stats = extractUsageStats(input, model)
  if (!hasUsageStats(stats)) return null
  // Without telemetry the two cache fields are left out, not set to 0. If one request reports 400
  // cached of 1000 and another of 1000 reports nothing, the rate is 40%, not 20%.
  return {
    tokensToday: stats.totalTokens || stats.promptTokens + stats.completionTokens,
    promptTokensToday: stats.promptTokens,
    completionTokensToday: stats.completionTokens,
    modelUsage: stats.modelUsage,
    ...(stats.cacheTelemetry && {
      cachedTokensToday: stats.cachedTokens,
      cacheHitPromptTokensToday: stats.promptTokens,
    }),
  }
}

const estimateTokensFromText = (text: unknown) => estimateTextTokens(text)
const estimatePromptTokensFromMessages = (messages: unknown) => estimateMessagesTokens(listOf(messages))
const estimateToolDefinitionTokens = (tools: unknown) => estimateToolsTokens(listOf(tools))

/**
 * Uses provider field names, so extractUsageStats reads an estimate like a real report. Null means
 * that neither side had anything to count.
 */
function buildEstimatedUsageObject(promptTokens: unknown, completionTokens: unknown): EstimatedUsage | null {
  const prompt = toTokenCount(promptTokens)
  const completion = toTokenCount(completionTokens)
  if (!prompt && !completion) return null
  return {
    prompt_tokens: prompt,
    completion_tokens: completion,
    total_tokens: prompt + completion,
    _estimated: true,
  }
}

export function estimateStreamCompletionUsage(
  body: { messages?: unknown; tools?: unknown } | null | undefined,
  content?: unknown,
  reasoning?: unknown,
): EstimatedUsage | null {
  // Empty parts are filtered out before joining, so a lone content or reasoning is not charged for
  // a line break. Joining also means that the estimate is rounded up once, not for each part.
  return buildEstimatedUsageObject(
    estimatePromptTokensFromMessages(body?.messages) + estimateToolDefinitionTokens(body?.tools),
    estimateTokensFromText([content, reasoning].filter(Boolean).join('\n')),
  )
}

/**
 * Without a response only the prompt side is estimated.
 */
export const estimateLlmRoundUsage = (
  body: { messages?: unknown; tools?: unknown } | null | undefined,
  response?: { content?: unknown; reasoning?: unknown } | null,
) => estimateStreamCompletionUsage(body, response?.content, response?.reasoning)
