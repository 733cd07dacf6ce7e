/*
 * Tests the runtime values kept per context tier: their limits, their display, and the overrides
 * stored on top of a tier's preset. Overrides live as a JSON file in a folder or as text in the
 * page's localStorage, and both hold only what differs from the preset, so a value equal to it
 * disappears. The tests share the folder in dir, made anew for each one; the page test also
 * replaces window and needs a freshly loaded module.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ModelSettings } from '../../../src/foundation/settings/model-api-config.ts'
import {
  applyTierRuntime,
  computeEffectiveInputBudget,
  loadRuntimeByTierFromMain,
  saveRuntimeByTierToMain,
} from '../../../src/foundation/settings/model-runtime-by-tier.ts'
import {
  foldLegacyContextTierRecord,
  getModelRuntimePresetById,
  MODEL_RUNTIME_PRESETS,
} from '../../../src/foundation/settings/model-runtime-presets.ts'
import {
  clampModelRuntimeValue,
  formatModelRuntimeValue,
  MODEL_RUNTIME_SCHEMA_BY_KEY,
} from '../../../src/foundation/settings/model-runtime-schema.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

let dir: string
beforeEach(() => {
  dir = tempDir()
})
// The page test defines a global window; left in place, it would be seen by the tests after it.
afterEach(() => {
  vi.unstubAllGlobals()
})

test('an entry under its current tier id wins over one of a retired id, in either order', () => {
  const a = { temperature: 1 }
  const b = { temperature: 2 }
  expect(foldLegacyContextTierRecord({ 'ctx-8k': a, 'ctx-16k': b })).toEqual({ 'ctx-16k': b })
  expect(foldLegacyContextTierRecord({ 'ctx-16k': b, 'ctx-8k': a })).toEqual({ 'ctx-16k': b })
  // Ids are trimmed before the lookup, and values that are not plain objects (null, an array, a
  // number) are dropped.
  expect(foldLegacyContextTierRecord({ ' ctx-8k ': a, x: null, y: [], z: 1 })).toEqual({ 'ctx-16k': a })
  expect(getModelRuntimePresetById('ctx-8k')?.id).toBe('ctx-16k')
})

test.each([
  ['contextWindow', 4096, 8192],
  ['contextWindow', 65536.9, 65536],
  ['contextWindow', 'x', 524288],
  ['contextWindow', undefined, 524288],
  ['contextWindow', null, 8192],
  ['temperature', 0.35, 0.35],
  ['temperature', 2.5, 2],
  ['compactionTriggerRatio', 0.99, 0.95],
  ['agentMaxRounds', 600.7, 600],
  ['contextReserveTokens', -5, 0],
  ['unknown', 7, 7],
])('%s of %j is held at %j', (key, value, expected) => {
  expect(clampModelRuntimeValue(key, value)).toBe(expected)
})

test.each([
  ['contextWindow', 1000000, '1,000,000'],
  ['agentMaxRounds', 599.5, '600'],
  ['temperature', 0.25, '0.3'],
  ['compactionTriggerRatio', 0.125, '0.13'],
])('%s of %j shows as %s', (key, value, text) => {
  const item = MODEL_RUNTIME_SCHEMA_BY_KEY.get(key)
  expect(item && formatModelRuntimeValue(item, value)).toBe(text)
})

test('the input budget of every tier', () => {
  expect(MODEL_RUNTIME_PRESETS.map(({ values }) => computeEffectiveInputBudget(values))).toEqual([
    458752, 8192, 16384, 40960, 78848, 134464, 458752, 901696, 1901696,
  ])
  // A negative or unreadable amount takes nothing off the window, so 20000 stays 20000.
  expect(computeEffectiveInputBudget({ contextWindow: 20000, maxOutputTokens: -5, contextReserveTokens: 'x' })).toBe(
    20000,
  )
  expect(computeEffectiveInputBudget(null)).toBe(8192)
})

test('the file holds differences of known tiers only', () => {
  // The ctx-32k values equal their preset and leave no entry, ctx-9k is unknown, and ctx-8k is
  // filed as ctx-16k, whose window is 16384 anyway, so one field remains.
  saveRuntimeByTierToMain(dir, {
    'ctx-32k': getModelRuntimePresetById('ctx-32k')?.values,
    'ctx-8k': { contextWindow: 16384, contextReserveTokens: 20000 },
    'ctx-9k': { temperature: 1 },
  })
  const file = join(dir, 'model-runtime-by-tier.json')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ 'ctx-16k': { contextReserveTokens: 20000 } })
  // The file keeps 20000 as given; the limit comes with applying, where the reserve leaves 4096 of
  // the 16384 window: 12288.
  expect(applyTierRuntime({ textModel: 'm' }, dir, { tierId: 'ctx-16k' })).toMatchObject({
    textModel: 'm',
    contextWindow: 16384,
    contextReserveTokens: 12288,
  })
  writeFileSync(file, '{"ctx-16k":')
  expect(loadRuntimeByTierFromMain(dir)).toEqual({})
})

test('the settings of the default tier pass unchanged, an unknown tier counts as it', () => {
  saveRuntimeByTierToMain(dir, { default: { temperature: 1 } })
  const settings: Partial<ModelSettings> = { temperature: 0.5 }
  expect(applyTierRuntime(settings, dir, { tierId: 'default' })).toBe(settings)
  // A given tier id, even an unknown one, outranks the model name; the name picks the tier only
  // when no id is passed.
  expect(applyTierRuntime(settings, dir, { tierId: 'ctx-9k', model: 'x-32k' })).toBe(settings)
  expect(applyTierRuntime(settings, dir, { model: 'x-32k' }).contextWindow).toBe(32768)
})

test('the page stores what differs from the preset', async () => {
  const storage = new Map<string, string>()
  vi.stubGlobal('window', {
    localStorage: {
      getItem: (key: string) => storage.get(key) ?? null,
      setItem: (key: string, text: string) => storage.set(key, text),
    },
  })
  // The static import above has already loaded this module without a window, so the cache is
  // emptied to have it evaluated again with one.
  vi.resetModules()
  const page = await import('../../../src/foundation/settings/model-runtime-by-tier.ts')
  // 0.30001 is close enough to the preset's 0.3 to count as equal. Once 0.7 has been taken over, a
  // later global value no longer replaces it.
  expect(page.migrateGlobalSettingsToDefaultTier({ temperature: 0.30001, contextWindow: null })).toBe(false)
  expect(page.migrateGlobalSettingsToDefaultTier({ temperature: '0.7' })).toBe(true)
  expect(page.migrateGlobalSettingsToDefaultTier({ temperature: 0.9 })).toBe(false)
  expect(page.setRuntimeValuesForTier('ctx-8k', { contextWindow: 20000, maxTokens: 4000 })).toMatchObject({
    contextWindow: 20000,
    temperature: 0.3,
    maxTokens: 4000,
  })
  expect(JSON.parse(storage.get(page.STORAGE_KEY) ?? '')).toEqual({
    default: { temperature: 0.7 },
    'ctx-16k': { contextWindow: 20000, maxTokens: 4000 },
  })
  page.setRuntimeValuesForTier('default', { temperature: 0.3 })
  expect(Object.keys(page.getAllRuntimeByTier())).toEqual(['ctx-16k'])
  // Hydrating replaces the whole record instead of merging, so ctx-16k is gone afterwards.
  expect(page.hydrateRuntimeByTier({ 'ctx-64k': { temperature: 1 } })).toBe(true)
  expect(page.reloadRuntimeByTier()).toEqual({ 'ctx-64k': { temperature: 1 } })
  expect(page.hydrateRuntimeByTier({ 'ctx-64k': { temperature: 0.3 } })).toBe(false)
  expect(page.getAllRuntimeByTier()).toEqual({})
})
