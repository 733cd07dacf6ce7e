import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createActivityStats } from '../../src/main/activity-stats.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'

function createStore(stored?: object) {
  vi.useFakeTimers({ now: new Date(2026, 11, 30, 12) })
  const userData = tempDir()
  const file = join(userData, 'activity-stats.json')
  if (stored) writeFileSync(file, JSON.stringify(stored))
  const onChanged = vi.fn()
  const store = createActivityStats({ userData, log: { info() {}, warn() {} }, onChanged })
  return { ...store, file, onChanged, saved: () => JSON.parse(readFileSync(file, 'utf8')) }
}

const usage = { prompt_tokens: 100, completion_tokens: 10, prompt_tokens_details: { cached_tokens: 40 } }

test('tokens are counted by day, month and model; only the totals outlast both', () => {
  const store = createStore()
  store.loadActivityStats()
  store.recordLlmUsageFromApi(usage, 'm')
  store.bumpActivityStats({ cachedTokensToday: 7 }) // without the prompts that it is measured against
  expect(store.onChanged).toHaveBeenCalledOnce()

  vi.setSystemTime(new Date(2026, 11, 31))
  store.recordLlmUsageFromApi(usage, 'm')
  expect(store.getStats()).toMatchObject({
    tokensToday: 110,
    tokensTotal: 220,
    cachedTokensToday: 40,
    cachedTokensMonth: 80,
    cacheHitPromptTokensMonth: 200,
    completionTokensMonth: 20,
    modelUsageToday: { m: 110 },
    modelUsageMonth: { m: 220 },
    lastResetDate: 'Thu Dec 31 2026',
  })

  vi.setSystemTime(new Date(2027, 0, 1))
  store.resetDailyStats()
  expect(store.saved()).toMatchObject({ tokensToday: 0, promptTokensMonth: 0, tokensTotal: 220, cachedTokensTotal: 80 })
  expect(store.saved().modelUsageMonth).toEqual({})

  store.clearAllStats()
  expect(store.saved()).toMatchObject({ tokensTotal: 0, cachedTokensTotal: 0, lastResetMonth: '2027-01' })
})

test('the file is written after a pause, or at the end', () => {
  const store = createStore()
  store.loadActivityStats()
  for (let i = 0; i < 3; i++) {
    store.bumpActivityStats({ keystrokesToday: 1 })
    vi.advanceTimersByTime(1000)
  }
  expect(existsSync(store.file)).toBe(false)
  vi.advanceTimersByTime(500)
  expect(store.saved().keystrokesToday).toBe(3)
  store.bumpActivityStats({ keystrokesToday: 1 })
  store.dispose()
  expect(store.saved().keystrokesToday).toBe(4)
})

test('an older file is read, and an end before the reading leaves it as it is', () => {
  const long = 'x'.repeat(120)
  const modelUsageToday = { [`${long}a`]: 2.9, [`${long}b`]: 3, ' ': 1, none: 0, below: -4, word: 'x' }
  const older = { mouseClicks: 5, tokensToday: 9, modelUsageToday }
  const store = createStore(older)
  store.dispose()
  expect(store.saved()).toEqual(older)
  store.loadActivityStats()
  expect(store.getStats()).toMatchObject({ mouseClicksToday: 5, tokensToday: 9, tokensTotal: 9 })
  expect(store.getStats().modelUsageToday).toEqual({ [long]: 5, 未知模型: 1 })
})
