// The usage counters: key presses, clicks and tokens, by day, by month and by model.
import { join } from 'node:path'
import { atomicWriteFileSync } from '../foundation/base/atomic-file.ts'
import { readJsonFile } from '../foundation/base/json-file.ts'
import { fieldsOf, messageOf, textOf } from '../foundation/base/unknown-value.ts'
import {
  normalizeUsageModelName,
  toTokenCount,
  type UsageActivityPatch,
  usageToActivityPatch,
} from '../foundation/llm/llm-usage-stats.ts'
import type { Log } from '../foundation/logs/log.ts'

const FILE = 'activity-stats.json'
const SAVE_DELAY_MS = 1500

/** In the order of the stored file. */
const COUNTERS = [
  'keystrokesToday',
  'mouseClicksToday',
  'tokensToday',
  'tokensTotal',
  'promptTokensToday',
  'completionTokensToday',
  'cachedTokensToday',
  'cachedTokensTotal',
  'cacheHitPromptTokensToday',
  'cacheHitPromptTokensMonth',
  'promptTokensMonth',
  'completionTokensMonth',
  'cachedTokensMonth',
] as const
export type ActivityCounter = (typeof COUNTERS)[number]

/** The counters that each number of a patch adds to. */
const FEEDS = [
  ['keystrokesToday'],
  ['mouseClicksToday'],
  ['tokensToday', 'tokensTotal'],
  ['promptTokensToday', 'promptTokensMonth'],
  ['completionTokensToday', 'completionTokensMonth'],
  ['cacheHitPromptTokensToday', 'cacheHitPromptTokensMonth'],
  ['cachedTokensToday', 'cachedTokensTotal', 'cachedTokensMonth'],
] as const

export type ActivityStats = Record<ActivityCounter, number> & {
  modelUsageToday: Record<string, number>
  modelUsageMonth: Record<string, number>
  lastResetDate: string
  lastResetMonth: string
}

export interface ActivityPatch extends Partial<UsageActivityPatch> {
  keystrokesToday?: number
  mouseClicksToday?: number
}

export interface ActivityStatsDeps {
  userData: string
  log: Pick<Log, 'info' | 'warn'>
  onChanged?(): void
}

export type ActivityStatsStore = ReturnType<typeof createActivityStats>

export const normalizeModelUsageKey = (model: unknown) => normalizeUsageModelName(model) || '未知模型'

const today = () => new Date().toDateString()
const thisMonth = (now = new Date()) => `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}`

export function createActivityStats({ userData, log, onChanged }: ActivityStatsDeps) {
  const file = join(userData, FILE)
  const stats = statsFrom({})
  let loaded = false
  let saveTimer: NodeJS.Timeout | undefined

  function loadActivityStats() {
    Object.assign(stats, statsFrom(fieldsOf(readJsonFile(file))))
    loaded = true
    resetDailyStats()
  }

  function saveActivityStats() {
    clearTimeout(saveTimer)
    if (!loaded) return // the empty record of the start must not replace the stored one
    try {
      atomicWriteFileSync(file, JSON.stringify(stats, null, 2))
    } catch (error) {
      log.warn(`保存活动统计失败: ${messageOf(error)}`)
    }
  }

  function resetDailyStats() {
    const isNewDay = stats.lastResetDate !== today()
    const isNewMonth = stats.lastResetMonth !== thisMonth()
    if (isNewDay) {
      resetPeriod('Today')
      stats.lastResetDate = today()
      log.info('每日统计已重置')
    }
    if (isNewMonth) {
      resetPeriod('Month')
      stats.lastResetMonth = thisMonth()
      log.info('每月模型用量统计已重置')
    }
    if (isNewDay || isNewMonth) saveActivityStats()
  }

  function resetPeriod(period: 'Today' | 'Month') {
    for (const counter of COUNTERS) if (counter.endsWith(period)) stats[counter] = 0
    stats[`modelUsage${period}`] = {}
  }

  function bumpActivityStats(given: ActivityPatch) {
    // Cached tokens and the prompts that they are measured against must cover the same responses.
    const patch = given.cacheHitPromptTokensToday ? given : { ...given, cachedTokensToday: 0 }
    const fed = FEEDS.filter(([field]) => patch[field])
    const modelUsage = sumByModel(patch.modelUsage)
    if (!fed.length && !Object.keys(modelUsage).length) return

    for (const counters of fed) for (const counter of counters) stats[counter] += patch[counters[0]] ?? 0
    stats.modelUsageToday = sumByModel(stats.modelUsageToday, modelUsage)
    stats.modelUsageMonth = sumByModel(stats.modelUsageMonth, modelUsage)
    clearTimeout(saveTimer)
    saveTimer = setTimeout(saveActivityStats, SAVE_DELAY_MS)
    onChanged?.()
  }

  function clearAllStats() {
    Object.assign(stats, statsFrom({}))
    saveActivityStats()
    onChanged?.()
    return { ok: true as const, clearedAt: Date.now() }
  }

  function recordLlmUsageFromApi(usage: unknown, model: string) {
    const patch = usageToActivityPatch(usage, model)
    if (!patch) return
    resetDailyStats()
    bumpActivityStats(patch)
  }

  return {
    loadActivityStats,
    resetDailyStats,
    bumpActivityStats,
    clearAllStats,
    recordLlmUsageFromApi,
    /** The live record. */
    getStats: (): Readonly<ActivityStats> => stats,
    dispose: saveActivityStats,
  }
}

function statsFrom(stored: Record<string, unknown>): ActivityStats {
  const entries = COUNTERS.map((counter) => [counter, Number(stored[counter]) || 0])
  const counters = Object.fromEntries(entries) as Record<ActivityCounter, number>
  return {
    ...counters,
    // Older versions wrote other names, and no totals.
    mouseClicksToday: Number(stored.mouseClicksToday ?? stored.mouseClicks) || 0,
    tokensTotal: counters.tokensTotal || counters.tokensToday,
    cachedTokensTotal: counters.cachedTokensTotal || counters.cachedTokensToday,
    modelUsageToday: sumByModel(stored.modelUsageToday),
    modelUsageMonth: sumByModel(stored.modelUsageMonth),
    lastResetDate: textOf(stored.lastResetDate) || today(),
    lastResetMonth: textOf(stored.lastResetMonth) || thisMonth(),
  }
}

function sumByModel(...maps: unknown[]): Record<string, number> {
  const sums = new Map<string, number>()
  for (const [model, value] of maps.flatMap((map) => Object.entries(fieldsOf(map)))) {
    const [key, tokens] = [normalizeModelUsageKey(model), toTokenCount(value)]
    if (tokens) sums.set(key, (sums.get(key) ?? 0) + tokens)
  }
  return Object.fromEntries(sums)
}
