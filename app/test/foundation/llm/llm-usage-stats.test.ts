/*
 * Checks how token usage in differing provider records is brought into one form, added up per
 * model and turned into a patch of daily counters. A record marked as estimated still counts its
 * tokens but stays out of the cache figures.
 */
import { expect, test } from 'vitest'
import {
  addUsageStats,
  computeCacheHitRatePercent,
  emptyUsageStats,
  estimateLlmRoundUsage,
  estimateStreamCompletionUsage,
  extractUsageStats,
  usageToActivityPatch,
} from '../../../src/foundation/llm/llm-usage-stats.ts'

const LONG_NAME = 'n'.repeat(130)

test.each([
  ['other field names', { prompt_tokens: 0, input_tokens: 12 }, { promptTokens: 12, totalTokens: 12 }],
  ['no total', { prompt_tokens: 100, completion_tokens: 20 }, { totalTokens: 120 }],
  ['a given total wins', { prompt_tokens: 100, completion_tokens: 20, total_tokens: 15 }, { totalTokens: 15 }],
  ['a wrapper with its model', { usage: { total_tokens: 5 }, model: ' m ' }, { modelUsage: { m: 5 } }],
  ['a long model name', { total_tokens: 5, model: LONG_NAME }, { modelUsage: { [LONG_NAME.slice(0, 120)]: 5 } }],
  ['names that normalise alike', { modelUsage: { a: 1, ' a ': 2, b: 0, ' ': 4 } }, { modelUsage: { a: 3 } }],
  [
    'cached tokens among the details',
    { input_tokens_details: { cache_read: 7 } },
    { cachedTokens: 7, cacheTelemetry: true },
  ],
  ['nothing', null, emptyUsageStats()],
])('extractUsageStats: %s', (_why, usage, expected) => {
  // toMatchObject compares only the fields a row names. In the row of alike names, 1 and 2 add up
  // to 3 because both keys are trimmed to a.
  expect(extractUsageStats(usage)).toMatchObject(expected)
})

test('only prompts whose provider speaks of caching count for the hit rate', () => {
  const silent = { prompt_tokens: 10, completion_tokens: 2 }
  // Zero cached tokens still show that the provider reports caching, so these 10 prompt tokens
  // enter the base of the hit rate; without the field they must not, or the rate would sink.
  const reporting = { ...silent, prompt_tokens_details: { cached_tokens: 0 } }
  const counted = { tokensToday: 12, promptTokensToday: 10, completionTokensToday: 2, modelUsage: { m: 12 } }
  const withCache = { ...counted, cachedTokensToday: 0, cacheHitPromptTokensToday: 10 }
  expect(usageToActivityPatch(silent, 'm')).toEqual(counted)
  expect(usageToActivityPatch(reporting, 'm')).toEqual(withCache)
  expect(usageToActivityPatch({ ...reporting, _estimated: true }, 'm')).toEqual(counted)
  // The page reports statistics instead of the provider's record.
  expect(usageToActivityPatch(extractUsageStats(silent, 'm'))).toEqual(counted)
  // The sign of cache reporting has to survive the extraction, since zero cached tokens alone
  // would not tell this record from the silent one.
  expect(usageToActivityPatch(extractUsageStats(reporting, 'm'))).toEqual(withCache)
  expect(usageToActivityPatch({ total_tokens: 0 })).toBeNull()
})

test('a sum merges the models', () => {
  const a = extractUsageStats({ prompt_tokens: 3, completion_tokens: 1 }, 'a')
  expect(addUsageStats(a, emptyUsageStats())).toEqual(a)
  const b = extractUsageStats({ prompt_tokens: 5 }, 'b')
  expect(addUsageStats(addUsageStats(a, b), a)).toMatchObject({ totalTokens: 13, modelUsage: { a: 8, b: 5 } })
})

test.each([
  [0, 0, '—'],
  [5, 0, '100%'],
  [1, 3, '33.3%'],
  [1, 2, '50%'],
  [3, 2, '100%'],
  [-1, 2, '0%'],
])('hit rate of %d in %d is %s', (cached, prompt, text) => {
  // The rate is held between 0 and 100 and has at most one decimal; a dash stands for nothing
  // cached out of nothing sent.
  expect(computeCacheHitRatePercent(cached, prompt)).toBe(text)
})

test('estimates count messages, tools, answer and reasoning, and give nothing for nothing', () => {
  const body = { messages: [{ role: 'user', content: 'hello there' }], tools: [{ type: 'function' }] }
  const estimate = estimateLlmRoundUsage(body, { content: 'answer', reasoning: 'thought' })!
  expect(estimate).toEqual(estimateStreamCompletionUsage(body, 'answer', 'thought'))
  expect(estimate.total_tokens).toBe(estimate.prompt_tokens + estimate.completion_tokens)
  expect(estimate.prompt_tokens).toBeGreaterThan(estimateLlmRoundUsage({ messages: body.messages })!.prompt_tokens)
  expect(estimate.completion_tokens).toBe(5)
  // An empty body with an empty answer gives null rather than a record of zeros, hence the
  // non-null assertions above.
  expect(estimateStreamCompletionUsage({}, '', '')).toBeNull()
})
