/*
 * Checks how raw settings become normal ones and what is then decided from them: which address and
 * key a route uses, whether a model takes pictures, which model reads aloud, and what a supplier
 * is called. Nearly every case goes through normalizeSettings first, so the later tests depend on
 * its rules. They need no window or server, as plain objects go in and come out.
 */
import { expect, test } from 'vitest'
import { resolveApiConfigForRoute } from '../../../src/foundation/settings/model-api-config.ts'
import {
  getSpeechApiConfigFromSettings,
  getTtsApiConfigFromSettings,
  modelSupportsMultimodalInSettings,
  supplierModalitySummary,
} from '../../../src/renderer/models/model-capabilities.ts'
import { supplierDisplayName } from '../../../src/renderer/models/model-lookups.ts'
import { normalizeSettings } from '../../../src/renderer/models/normalize-settings.ts'

// Each row has a name, raw settings and the fields that matter in the result. In the reserve row
// 16384 − 8192 leaves 8192, so a reserve of 12288 is cut to that. In the dropped row the empty
// entry vanishes, but "b" is still named after its second place, model-2.
test.each([
  [
    'the single model of old settings',
    { model: 'x', baseUrl: 'u', apiKey: 'k' },
    { textModel: 'x', apiKey: 'k', customModels: [{ id: 'legacy-text', name: 'x', kind: 'text' }] },
  ],
  ['their single supplier', { builtinBaseUrl: ' u ' }, { modelSuppliers: [{ id: 'supplier-default', baseUrl: 'u' }] }],
  [
    'emptied lists stay empty',
    { builtinBaseUrl: 'u', baseUrl: 'u', apiKey: 'k', modelSuppliers: [], customModels: [] },
    { modelSuppliers: [], customModels: [], builtinBaseUrl: '', baseUrl: '', apiKey: '' },
  ],
  ['a dropped row keeps its position', { customModels: [{}, { name: 'b' }] }, { customModels: [{ id: 'model-2' }] }],
  [
    'the reserve fits beside the output',
    { contextWindow: 16384, maxOutputTokens: 8192, contextReserveTokens: 12288 },
    { contextReserveTokens: 8192 },
  ],
  [
    'null is a minimum for some, unset for others',
    { contextWindow: null, maxOutputTokens: null, agentMaxRounds: null },
    { contextWindow: 8192, maxTokens: 1024, agentMaxRounds: 500 },
  ],
  ['the temperature is not clamped', { temperature: 3 }, { temperature: 3 }],
  ['unknown fields pass', { later: 1, temperature: 'abc' }, { later: 1, temperature: 0.3 }],
])('settings: %s', (_, raw, expected) => {
  const normal = normalizeSettings(raw)
  expect(normal).toMatchObject(expected)
  // Normalizing twice must change nothing more, otherwise settings would drift each time they are
  // loaded and saved.
  expect(normalizeSettings(normal)).toEqual(normal)
})

test('rows and shortcuts keep only what is valid for them', () => {
  const { customModels, modelSuppliers, shortcuts } = normalizeSettings({
    shortcuts: { a: ' Alt+A ', b: 1, c: ' ' },
    customModels: [
      { id: 'a', name: ' a ', contextWindow: 4096, voice: 'v', contextTier: 'huge', thinkingSupport: 'maybe' },
      { id: 'b', name: 'b', kind: 'tts', contextWindow: 16384.9, voice: ' v ', contextTier: 'ctx-8k' },
    ],
    modelSuppliers: [
      { id: 's', baseUrl: 'u', contextTierByModel: { m: 'ctx-8k', n: 'huge' }, modelModalities: { m: 'film' } },
    ],
  })
  const blank = { baseUrl: '', apiKey: '' }
  // Row a loses its window of 4096, its voice as a text model, and the unknown tier and thinking
  // values. Row b keeps its trimmed voice, 16384.9 is cut to 16384, and its tier ctx-8k is raised
  // to ctx-16k.
  expect(customModels).toEqual([
    { ...blank, id: 'a', name: 'a', kind: 'text', modalitySetting: 'text' },
    {
      ...blank,
      id: 'b',
      name: 'b',
      kind: 'tts',
      modalitySetting: 'tts',
      contextWindow: 16384,
      voice: 'v',
      contextTier: 'ctx-16k',
    },
  ])
  // The same tier rule holds for suppliers: m is raised and the unknown value for n is dropped. An
  // unknown modality becomes text instead of disappearing.
  expect(modelSuppliers[0]!.contextTierByModel).toEqual({ m: 'ctx-16k' })
  expect(modelSuppliers[0]!.modelModalities).toEqual({ m: 'text' })
  // Shortcuts are trimmed; a number or a blank is no shortcut.
  expect(shortcuts).toEqual({ a: 'Alt+A' })
})

test("an endpoint without a key never gets another endpoint's", () => {
  const settings = normalizeSettings({
    customModels: [
      { id: 'paid', name: 'paid', baseUrl: 'https://paid', apiKey: 'secret' },
      { id: 'local', name: 'local', baseUrl: 'http://local' },
      { id: 'ears', name: 'ears', baseUrl: 'http://ears', kind: 'speech' },
      { id: 'same', name: 'same' },
    ],
  })
  // An address of its own without a key yields an empty key. The row "same" has neither and takes
  // both from "paid", so that key still goes to the address it belongs to.
  expect(resolveApiConfigForRoute(settings, 'custom:local')).toMatchObject({ baseUrl: 'http://local', apiKey: '' })
  expect(resolveApiConfigForRoute(settings, 'custom:same')).toMatchObject({ baseUrl: 'https://paid', apiKey: 'secret' })
  expect(settings.speechApiKey).toBe('')
  expect(getSpeechApiConfigFromSettings(settings)).toEqual({ baseUrl: 'http://ears', apiKey: '', model: 'ears' })
  // No row is of kind tts, and the answer is null rather than some other model's address.
  expect(getTtsApiConfigFromSettings(settings)).toBeNull()
})

/**
 * The same names stand for different abilities: m is text at supplier a and vision at b, and "own"
 * is both a text row and a vision row. Two tts entries are traps, "off" because it is disabled and
 * "mute" because it has no address.
 */
const TWINS = normalizeSettings({
  customModels: [
    { id: 'blind', name: 'own' },
    { id: 'seeing', name: 'own', kind: 'vision' },
    { id: 'nowhere', name: 'mute', kind: 'tts' },
  ],
  modelSuppliers: [
    { id: 'a', baseUrl: 'a', enabledModels: { m: true, off: false }, modelModalities: { off: 'tts' } },
    {
      id: 'b',
      baseUrl: 'b',
      authMode: 'x-api-key',
      enabledModels: { m: true, n: true, voice: true },
      modelModalities: { m: 'vision', n: 'vision', voice: 'tts' },
    },
  ],
})

// The route decides between models of the same name. With a supplier that does not exist, m still
// counts as taking pictures, and an empty model name does not, even on a route that would.
test.each([
  ['m', 'builtin:a:m', false],
  ['m', 'auto-builtin:a:m', false],
  ['m', 'builtin:b:m', true],
  ['m', 'builtin:gone:m', true],
  ['own', 'custom:blind', false],
  ['own', 'auto-custom:seeing', true],
  ['', 'builtin:b:m', false],
])('whether %j on route %s takes pictures', (model, route, expected) => {
  expect(modelSupportsMultimodalInSettings(TWINS, model, route)).toBe(expected)
})

test('reading aloud passes over a model without address and one that is switched off', () => {
  // The supplier's way of authenticating must come along with its address.
  expect(getTtsApiConfigFromSettings(TWINS)).toMatchObject({ baseUrl: 'b', model: 'voice', authMode: 'x-api-key' })
  // Supplier a gives an empty summary, as m is plain text and "off" is disabled. Supplier b counts
  // m and n as two and "voice" as one.
  expect(TWINS.modelSuppliers.map(supplierModalitySummary)).toEqual(['', '全模态×2 · 合成×1'])
})

// Port and path are left out of the name, and an address without a scheme is understood too. With
// no address a general word is used.
test.each([
  ['https://api.example.com:8443/v1', 'api.example.com'],
  ['api.example.com/v1', 'api.example.com'],
  ['', '供应商'],
])('a supplier at %j without a name is called %s', (baseUrl, name) => {
  expect(supplierDisplayName({ name: '', baseUrl })).toBe(name)
})
