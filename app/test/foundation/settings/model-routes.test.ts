import { expect, test } from 'vitest'
import { inferContextTierFromModelName, resolveModelFacts } from '../../../src/foundation/settings/context-tier.ts'
import {
  type ModelSettings,
  parseModelRoute,
  pickSupplierModelId,
  requestOptionsFrom,
  resolveApiConfigForRoute,
  resolveDefaultApiConfig,
} from '../../../src/foundation/settings/model-api-config.ts'
import {
  getEmbeddingConfig,
  resolveSpeechApiConfig,
  resolveTextApiConfig,
  resolveTtsApiConfig,
} from '../../../src/foundation/settings/model-request-config.ts'
import {
  isThinkingSupported,
  normalizeThinkingLevel,
  thinkingSupportFromSettings,
} from '../../../src/foundation/settings/thinking-effort.ts'

const settings: Partial<ModelSettings> = {
  baseUrl: 'https://top.test',
  apiKey: 'top-key',
  authMode: 'x-api-key',
  textModel: 'single',
  modelSuppliers: [
    { id: 'bare', baseUrl: 'https://bare.test', apiKey: '' },
    {
      id: 's1',
      baseUrl: ' https://s1.test ',
      apiKey: 'k1',
      contextTier: 'ctx-16k',
      enabledModels: { whisper: true, off: false },
      modelModalities: { whisper: 'speech', 'big:free': 'text', off: 'text', reader: 'tts' },
    },
    {
      id: 's2',
      baseUrl: 'https://s2.test',
      apiKey: 'k2',
      contextTierByModel: { 'gpt-4o': 'ctx-200k', off: '' },
      thinkingSupportByModel: { 'gpt-4o': 'supported' },
      headers: 'X-Session: {{sessionId}}\nHost: evil.test',
    },
  ],
  customModels: [
    { id: 'c:1', name: 'mine', authMode: 'bearer', contextWindow: 4096 },
    { id: 'c2', name: 'x-8k', baseUrl: 'https://c2.test', apiKey: 'k3', contextTier: 'ctx-32k' },
  ],
}
const at = (host: string, apiKey: string, model: string) => ({ baseUrl: `https://${host}.test`, apiKey, model })
const nothing = { baseUrl: '', apiKey: '', model: '' }

test.each([
  ['  ', { kind: 'default' }],
  ['custom:', { kind: 'plain', name: 'custom:' }],
  ['auto-custom:a:b', { kind: 'custom', customId: 'a:b' }],
  ['Custom:a', { kind: 'plain', name: 'Custom:a' }],
  ['builtin', { kind: 'builtin', supplierId: '', modelId: '' }],
  ['auto-builtin:m', { kind: 'builtin', supplierId: '', modelId: 'm' }],
  ['builtin::m:free', { kind: 'builtin', supplierId: '', modelId: 'm:free' }],
  ['builtin:s:m:free', { kind: 'builtin', supplierId: 's', modelId: 'm:free' }],
  ['builtinx', { kind: 'plain', name: 'builtinx' }],
])('route %j', (route, parsed) => expect(parseModelRoute(route)).toEqual(parsed))

test.each([
  ['', at('s1', 'k1', 'big:free'), at('s1', 'k1', 'big:free')],
  ['custom:c:1', { ...at('top', 'top-key', 'mine'), authMode: 'x-api-key' }, 'same'],
  ['custom:gone', at('s1', 'k1', 'big:free'), nothing],
  ['builtin:gone:m', nothing, nothing],
  ['builtin:bare:m', at('bare', '', 'm'), 'same'],
  ['builtin:s1:off', at('s1', 'k1', 'off'), 'same'],
  ['builtin', at('s1', 'k1', 'big:free'), 'same'],
  ['x-8k', { ...at('c2', 'k3', 'x-8k'), authMode: 'x-api-key' }, 'same'],
  ['off', { ...at('s2', 'k2', 'off'), headers: { 'X-Session': '{{sessionId}}' } }, 'same'],
  ['unheard-of', at('s1', 'k1', 'big:free'), { ...at('top', 'top-key', 'single'), authMode: 'x-api-key' }],
])('route %j resolves, also when nothing may be substituted', (route, loose, strict) => {
  expect(resolveApiConfigForRoute(settings, route)).toEqual(loose)
  expect(resolveApiConfigForRoute(settings, route, { strict: true })).toEqual(strict === 'same' ? loose : strict)
})

test('the command line names a supplier by its bare id and may add a model', () => {
  const cli = (route: string, model?: string) => resolveTextApiConfig(settings, { route, model, strict: true })
  expect(cli('s1')).toEqual(at('s1', 'k1', 'big:free'))
  expect(cli('s1', 'other')).toEqual(at('s1', 'k1', 'other'))
  // Every other route fixes the model itself.
  expect(cli('builtin:s1:big:free', 'other').model).toBe('big:free')
  const sameName = { ...settings, customModels: [{ id: 'c', name: 's1', baseUrl: 'https://c.test', apiKey: 'k' }] }
  expect(resolveTextApiConfig(sameName, { route: 's1' }).baseUrl).toBe('https://c.test')
})

test('a default model that the user wrote down wins over the order of suppliers', () => {
  expect(resolveDefaultApiConfig({ ...settings, textModel: 'gpt-4o' })).toMatchObject(at('s2', 'k2', 'gpt-4o'))
  expect(resolveDefaultApiConfig({ baseUrl: 'https://one.test', apiKey: 'k', textModel: 'm' })).toEqual(
    at('one', 'k', 'm'),
  )
  expect(resolveTextApiConfig({ textModel: 'm' }, { route: 'default' })).toEqual({ ...nothing, model: 'm' })
  expect(resolveTextApiConfig(settings, { route: 'default', model: 'gpt-4o' })).toMatchObject(at('s2', 'k2', 'gpt-4o'))
})

test('damaged settings resolve to empty fields', () => {
  const damaged = { modelSuppliers: 'x', customModels: [null], enabledModels: 3 } as unknown as Partial<ModelSettings>
  expect(resolveDefaultApiConfig(damaged)).toEqual(nothing)
  expect(pickSupplierModelId({ id: 's', enabledModels: [] as never })).toBe('')
  expect(requestOptionsFrom({ authMode: ' x-api-key ', headers: { Host: 'x' } })).toEqual({ authMode: 'x-api-key' })
})

test.each([
  ['gemini-1.5-pro', 'ctx-1m'],
  ['gpt-4.1-mini', 'ctx-1m'],
  ['gpt-4o-mini', 'ctx-128k'],
  ['Qwen3-235B', 'ctx-128k'],
  ['mistral-large-2407', 'ctx-64k'],
  ['gpt-3.5-turbo-16k', 'ctx-16k'],
  ['claude-x-1m', 'ctx-1m'],
  ['model 2 m', 'ctx-2m'],
  ['model_2m', 'default'],
  ['gpt-35-turbo', 'default'],
])('the name %s tells the tier %s', (name, tier) => expect(inferContextTierFromModelName(name)).toBe(tier))

test.each([
  ['', 'default', null, ''],
  ['custom:c:1', 'default', 8192, 'mine'],
  ['custom:gone', 'default', null, ''],
  ['x-8k', 'ctx-32k', null, 'x-8k'],
  ['builtin:s2:gpt-4o', 'ctx-200k', null, 'gpt-4o'],
  ['builtin:s1:gpt-4o', 'ctx-16k', null, 'gpt-4o'],
  ['builtin:gone:claude-x', 'ctx-200k', null, 'claude-x'],
  // Only s2 offers it, so the tier of the first supplier does not count.
  ['gpt-4o', 'ctx-200k', null, 'gpt-4o'],
])('the facts of route %j', (route, contextTierId, contextWindow, modelId) => {
  expect(resolveModelFacts(settings, route)).toMatchObject({ contextTierId, contextWindow, modelId })
})

test('speech, read-aloud and embedding each have their own endpoint', () => {
  expect(resolveSpeechApiConfig(settings)).toEqual({ ...at('s1', 'k1', 'whisper'), language: 'zh' })
  // No key goes to an address that it was not given for.
  const modelSuppliers = [{ id: 'bare', baseUrl: 'https://bare.test', apiKey: '' }]
  expect(resolveSpeechApiConfig({ modelSuppliers })).toEqual({ ...at('bare', '', 'whisper-1'), language: 'zh' })
  const speech = { modelSuppliers, speechApiKey: 'k', builtinBaseUrl: 'https://own.test', builtinApiKey: 'k4' }
  expect(resolveSpeechApiConfig(speech)).toMatchObject(at('bare', 'k', 'whisper-1'))
  expect(resolveSpeechApiConfig({ ...speech, speechApiKey: '', speechBaseUrl: 'https://own.test' })).toMatchObject(
    at('own', 'k4', 'whisper-1'),
  )
  expect(resolveTtsApiConfig(settings)).toEqual({ ...at('s1', 'k1', 'reader'), voice: '', format: '' })
  expect(resolveTtsApiConfig({ ...settings, customModels: [{ id: 't', name: 'tts', kind: 'tts' }] })).toBeNull()
  const embeddingModels = [
    { id: 'a', name: 'off', baseUrl: 'https://a.test', apiKey: '', dimensions: 9, active: false },
    { id: 'b', name: 'on', baseUrl: 'https://b.test', apiKey: 'k', dimensions: 9, active: true, headers: 'A: b' },
    { id: 'c', name: 'late', baseUrl: 'https://c.test', apiKey: 'k', dimensions: 9, active: true },
  ]
  expect(getEmbeddingConfig({ embeddingModels })).toEqual({ ...at('b', 'k', 'on'), dimensions: 64, headers: 'A: b' })
  expect(getEmbeddingConfig({})).toMatchObject({ disabled: true, dimensions: 0 })
})

test('only a model that declares support takes a thinking level', () => {
  expect(isThinkingSupported(thinkingSupportFromSettings(settings, 'gpt-4o', 'builtin:s2:gpt-4o'))).toBe(true)
  expect(thinkingSupportFromSettings(settings, 'gpt-4o', 'builtin:s1:gpt-4o')).toBe('')
  expect(thinkingSupportFromSettings(settings, 'gpt-4o', 'builtin')).toBe('') // it goes to s1
  expect(thinkingSupportFromSettings(settings, 'gpt-4o', '')).toBe('supported')
  expect(['none', 'off', 'high', '', 'max'].map(normalizeThinkingLevel)).toEqual([
    'off',
    'off',
    'high',
    'default',
    'default',
  ])
})
