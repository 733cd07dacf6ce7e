/*
 * Tests how model settings are read from and written to model-settings.json, and how they reach
 * the parts that use them. Loading fills in defaults, converts older fields and decrypts keys;
 * saving encrypts them and merges with what the file holds by then. Which keys can be read depends
 * on an encryptor set for the whole module, so the tests switch it to play different processes on
 * one file. The order of those switches and of the loads and saves between them is what many cases
 * are about.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { onFileMistake } from '../../../src/foundation/home/hand-written-file.ts'
import type { SecretEncryptor } from '../../../src/foundation/home/secret-store.ts'
import {
  buildEmbeddingCoreConfig,
  currentEmbeddingCoreConfig,
} from '../../../src/foundation/settings/embedding-core-config.ts'
import { supplierModelIds } from '../../../src/foundation/settings/model-api-config.ts'
import { resolveTextApiConfig } from '../../../src/foundation/settings/model-request-config.ts'
import {
  applyModelSettings,
  loadModelSettings,
  saveModelSettings,
  setModelSettingsEncryptor,
} from '../../../src/foundation/settings/model-settings.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

let dir: string
let file: string
// The encryptor outlives a test, so it is set back to none here; otherwise a key could be
// encrypted in a test that expects plain text.
beforeEach(() => {
  dir = tempDir()
  file = join(dir, 'model-settings.json')
  setModelSettingsEncryptor(null)
})

const write = (data: unknown) => writeFileSync(file, JSON.stringify(data))
const text = () => readFileSync(file, 'utf8')

/** Two of these with different names cannot read each other's secrets, like the desktop and the headless program. */
const encryptor = (name: string): SecretEncryptor => ({
  // The name goes in front and the text is reversed: for desktop, sk-1 becomes "desktop", a line
  // break and "1-ks". A search for sk- in the file therefore finds only keys that were left in
  // plain.
  isEncryptionAvailable: () => true,
  encryptString: (plain) => Buffer.from(`${name}\n${[...plain].reverse().join('')}`),
  decryptString: (bytes) => {
    const [owner, secret = ''] = Buffer.from(bytes).toString().split('\n')
    // Throwing stands for a failed decryption, which is how a process meets a key that another one
    // has encrypted.
    if (owner !== name) throw new Error('another key')
    return [...secret].reverse().join('')
  },
})

test('without a file, or with a damaged one, the defaults count', () => {
  const defaults = loadModelSettings(dir)
  expect(defaults).toMatchObject({
    textModel: 'mimo-v2.5-pro',
    apiKey: '',
    maxTokens: 32768,
    embeddingModels: [],
    embeddingEnabled: false,
    embeddingDimensions: 1024,
    speechWhisperModel: 'whisper-1',
  })
  // The JSON breaks off after the colon; loading must give the same defaults as a missing file and
  // not throw.
  writeFileSync(file, '{ "apiKey": ')
  expect(loadModelSettings(dir)).toEqual(defaults)
})

// Each row pairs file content with the fields it must yield. An old name counts only where the new
// one is absent, and both output limits always agree: 500 is raised to 1024 and the stored 9 is
// ignored. With a window of 8192 and an output of 32768 no room is left, so the reserve is 0. Only
// a real boolean switches something on, not 'true' or 1. An embeddingModels field of the wrong
// type still stops the conversion of the old single model.
test.each([
  [{ model: 'old' }, { textModel: 'old' }],
  [{ model: 'old', textModel: 'new' }, { textModel: 'new' }],
  [{ maxTokens: 4096 }, { maxOutputTokens: 4096, maxTokens: 4096 }],
  [
    { maxOutputTokens: 500, maxTokens: 9 },
    { maxOutputTokens: 1024, maxTokens: 1024 },
  ],
  [{ maxOutputTokens: 'x' }, { maxOutputTokens: 32768 }],
  [{ contextWindow: 8192, maxOutputTokens: 32768 }, { contextReserveTokens: 0 }],
  [
    { reviewerEnabled: 'true', codebaseAutoIncremental: 1 },
    { reviewerEnabled: false, codebaseAutoIncremental: false },
  ],
  [{ ownKey: { b: 1, a: 2 } }, { ownKey: { b: 1, a: 2 }, graphAutoIncremental: true }],
  [{ embeddingModel: 'e', embeddingBaseUrl: 'u' }, { embeddingModels: [{ id: 'embedding-legacy', active: true }] }],
  [
    { embeddingModels: 0, embeddingModel: 'e', embeddingBaseUrl: 'u' },
    { embeddingModels: [], embeddingModel: '' },
  ],
  [
    { embeddingModels: [{ builtin: true }, { name: 'e', baseUrl: 'u', active: true, headers: 'A: b' }] },
    { embeddingModels: [{ id: 'embedding-1', headers: 'A: b' }], embeddingModel: 'e', embeddingEnabled: true },
  ],
])('stored %j loads as %j', (stored, expected) => {
  write(stored)
  // Only the listed fields are compared, because a load also returns the defaults of the others.
  expect(loadModelSettings(dir)).toMatchObject(expected)
})

test('a first try needs three lines written by hand', () => {
  write({ baseUrl: 'https://a.test/v1', apiKey: 'sk-plain', textModel: 'm' })
  const config = { baseUrl: 'https://a.test/v1', apiKey: 'sk-plain', model: 'm' }
  expect(resolveTextApiConfig(loadModelSettings(dir))).toEqual(config)
  // Another model may be asked for by name; address and key still come from the settings, also in
  // strict mode.
  expect(resolveTextApiConfig(loadModelSettings(dir), { model: 'n', strict: true })).toEqual({ ...config, model: 'n' })
})

test('a key written by hand is protected at the first load that can, and nothing else changes', () => {
  write({ textModel: 'm', apiKey: 'sk-top', customModels: [{ name: 'c', apiKey: 'sk-custom' }] })
  // Without an encryptor a load leaves the file alone; the rewriting happens on the next load,
  // when one is set.
  const plain = loadModelSettings(dir)
  expect(text()).toContain('sk-top')
  setModelSettingsEncryptor(encryptor('desktop'))
  expect(loadModelSettings(dir)).toEqual(plain)
  const apiKey = expect.stringMatching(/^zolvar-secret:/)
  // Exact equality matters here: neither defaults nor an id for the custom model may slip into the
  // file when its keys are encrypted.
  expect(JSON.parse(text())).toEqual({ textModel: 'm', apiKey, customModels: [{ name: 'c', apiKey }] })
  expect(loadModelSettings(dir)).toEqual(plain)
})

test('a save protects every key, plain ones in the file too', () => {
  write({ apiKey: 'sk-top', customModels: [{ id: 'c', name: 'm', apiKey: 'sk-custom' }] })
  setModelSettingsEncryptor(encryptor('desktop'))
  const settings = loadModelSettings(dir)
  // Header values count as keys by their name: api-key is encrypted, x-title stays readable, and
  // so does x-session-key, since its value is just a placeholder to be filled in later.
  const headers = { 'api-key': 'sk-header', 'x-session-key': '{{sessionId}}', 'x-title': 'mine' }
  const modelSuppliers = [{ id: 's', apiKey: 'sk-supplier', headers }]
  saveModelSettings(dir, { ...settings, modelSuppliers, builtinApiKey: 'sk-b', headers: 'api-key: sk-line' })
  expect(text()).not.toContain('sk-')
  expect(text()).toMatch(/\{\{sessionId\}\}.*"mine"/s)
  expect(loadModelSettings(dir)).toMatchObject({
    apiKey: 'sk-top',
    builtinApiKey: 'sk-b',
    customModels: [{ apiKey: 'sk-custom' }],
    modelSuppliers,
    headers: 'api-key: sk-line',
  })
})

test('a process without encryption neither writes a new key in plain nor loses a stored one', () => {
  setModelSettingsEncryptor(encryptor('desktop'))
  saveModelSettings(dir, { apiKey: 'sk-top', modelSuppliers: [{ id: 's', apiKey: 'sk-supplier' }] })
  setModelSettingsEncryptor(null)
  const settings = loadModelSettings(dir)
  expect(settings).toMatchObject({ apiKey: '', modelSuppliers: [{ id: 's', apiKey: '' }] })
  // The keys were loaded as blanks because they could not be decrypted, so a blank saved here must
  // not delete them. The new supplier comes first to show that the stored key is found by id and
  // not by position.
  saveModelSettings(dir, { ...settings, temperature: 1, modelSuppliers: [{ id: 'new' }, { id: 's' }] })
  const before = text()
  const lines: string[] = []
  // Unlike saveModelSettings, this reports a failure in its result and in the log instead of
  // throwing, and the file stays byte for byte as it was.
  const result = applyModelSettings({
    userData: dir,
    gateway: { syncCoreConfig() {} },
    settings: { apiKey: 'sk-new' },
    log: (line) => lines.push(line),
  })
  expect(result).toEqual({ ok: false, saved: false, error: expect.stringContaining('无法加密') })
  expect(lines[0]).toMatch(/^模型设置落盘失败：当前系统无法加密/)
  expect(text()).toBe(before)
  setModelSettingsEncryptor(encryptor('desktop'))
  expect(loadModelSettings(dir)).toMatchObject({
    temperature: 1,
    apiKey: 'sk-top',
    modelSuppliers: [{ id: 'new' }, { id: 's', apiKey: 'sk-supplier' }],
  })
})

test('a plain key written by hand survives a save without encryption', () => {
  write({ modelSuppliers: [{ id: 's', apiKey: 'sk-hand' }] })
  const settings = loadModelSettings(dir)
  // This key stands in the file in plain already, so saving it again reveals nothing new and goes
  // through, even when it is also given to another field. A key the file does not hold, such as
  // sk-new above, is refused.
  saveModelSettings(dir, { ...settings, builtinApiKey: 'sk-hand', temperature: 1 })
  expect(loadModelSettings(dir)).toMatchObject({ temperature: 1, modelSuppliers: [{ apiKey: 'sk-hand' }] })
})

test('two processes with different encryption keep their keys side by side', () => {
  setModelSettingsEncryptor(encryptor('desktop'))
  saveModelSettings(dir, { apiKey: 'sk-1' })
  const told: string[] = []
  onFileMistake((mistake) => told.push(mistake))
  setModelSettingsEncryptor(encryptor('headless'))
  expect(loadModelSettings(dir).apiKey).toBe('')
  // The listener may hear of other files too, hence the filter; for this one a single message must
  // arrive.
  expect(told.filter((mistake) => mistake.startsWith(file))).toEqual([expect.stringContaining('API Key 读不出来')])
  saveModelSettings(dir, { apiKey: 'sk-2' })
  expect(loadModelSettings(dir).apiKey).toBe('sk-2')
  setModelSettingsEncryptor(encryptor('desktop'))
  // The headless save of sk-2 was added next to the desktop's sk-1 and did not replace it.
  expect(loadModelSettings(dir).apiKey).toBe('sk-1')
  // The desktop could read its key, so its blank is a real deletion, and it removes the headless
  // key as well.
  saveModelSettings(dir, { apiKey: '' })
  setModelSettingsEncryptor(encryptor('headless'))
  expect(loadModelSettings(dir).apiKey).toBe('')

  // But the key that only the other one can read stays behind when the address becomes another service's.
  const rowAt = (baseUrl: string, apiKey = '') => ({ customModels: [{ id: 'c', baseUrl, apiKey }] })
  for (const [baseUrl, apiKey] of [
    ['http://a/v2', 'sk-a'],
    ['http://b', ''],
  ] as const) {
    setModelSettingsEncryptor(encryptor('desktop'))
    saveModelSettings(dir, rowAt('http://a', 'sk-a'))
    setModelSettingsEncryptor(encryptor('headless'))
    saveModelSettings(dir, rowAt(baseUrl, 'sk-typed'))
    setModelSettingsEncryptor(encryptor('desktop'))
    expect(loadModelSettings(dir)).toMatchObject(rowAt(baseUrl, apiKey))
  }
})

test('a damaged file is set aside before it is replaced', () => {
  // The trailing comma makes this invalid JSON although the key is still legible, so overwriting
  // the file without a copy would lose it.
  writeFileSync(file, '{ "apiKey": "sk-hand", }')
  saveModelSettings(dir, {})
  const backup = readdirSync(dir).find((name) => name.startsWith('model-settings.json.corrupt-'))
  expect(readFileSync(join(dir, backup ?? ''), 'utf8')).toContain('sk-hand')
})

test('applied settings reach the file, the phones and the gateway in this order', () => {
  const steps: unknown[] = []
  const speech = { model: 'w', language: 'zh', ttsReady: false, ttsModel: '', ttsAutoRead: false }
  const services = {
    gateway: {
      syncCoreConfig: () => steps.push('core'),
    },
    mobileBridge: {
      // The settings are read back from disk during the broadcast, so 'hi' among the steps proves
      // that the file was written before the phones were told.
      broadcast: (event: { type: string }) => void steps.push(event.type, loadModelSettings(dir).system),
    },
    agentService: { getSpeechSettings: () => speech },
  }
  // Without settings nothing is written, not even the defaults; the gateway alone is synchronised,
  // which gives the first 'core'.
  expect(applyModelSettings({ userData: dir, ...services })).toEqual({ ok: true, saved: false })
  expect(readdirSync(dir)).toEqual([])
  expect(applyModelSettings({ userData: dir, settings: { system: 'hi', temperature: 9 }, ...services })).toMatchObject({
    ok: true,
    saved: true,
    settings: { system: 'hi', temperature: 2 },
  })
  expect(steps).toEqual(['core', 'settings.speech', 'hi', 'core'])
})

test('the core is told of the remote endpoint and of a complete local model', () => {
  const settings = {
    embeddingProvider: ' LOCAL ',
    embeddingModels: [
      {
        id: 'e',
        name: 'e',
        baseUrl: 'u',
        apiKey: 'k',
        dimensions: 256,
        active: true,
        headers: 'A: {{model}}\nB: {{runId}}',
      },
    ],
  }
  const env = { ZOLVAR_ORT_LIB: '/no/such/lib.so' }
  // The provider is trimmed and lowercased, {{model}} becomes e, and header B is dropped because
  // no run id exists at this point. The library path is passed on although no such file exists.
  expect(buildEmbeddingCoreConfig(settings, { userData: dir, env })).toEqual({
    disabled: false,
    provider: 'local',
    baseUrl: 'u',
    apiKey: 'k',
    model: 'e',
    dimensions: 256,
    headers: { 'Content-Type': 'application/json', Authorization: 'Bearer k', A: 'e' },
    authMode: '',
    localRuntimeLib: '/no/such/lib.so',
  })
  expect(buildEmbeddingCoreConfig(settings, { userData: dir, env, allowLocal: false }).localRuntimeLib).toBeUndefined()
  expect(currentEmbeddingCoreConfig()?.localRuntimeLib).toBe(env.ZOLVAR_ORT_LIB) // not what the host was told
})

test('models that are named by a number keep their place through loading and saving', () => {
  const userData = tempDir()
  const file = join(userData, 'model-settings.json')
  // The file is written as raw text because JavaScript lists integer-like keys first: an object
  // literal would already turn big, 360, small into 360, big, small. The supplier's name looks
  // like such a key inside a string and must survive unchanged.
  writeFileSync(
    file,
    '{"modelSuppliers":[{"id":"s","name":"\\"7\\":","enabledModels":{"big":true,"360":true,"small":true}}]}',
  )
  // The trip through JSON drops whatever JSON cannot carry, so the order has to survive in the
  // plain data itself.
  saveModelSettings(userData, JSON.parse(JSON.stringify(loadModelSettings(userData))))
  expect(supplierModelIds(loadModelSettings(userData).modelSuppliers?.[0])).toEqual(['big', '360', 'small'])
  expect(readFileSync(file, 'utf8')).not.toContain('modelOrder')
})

test('a page stores what it has changed, and leaves alone what the file has got since', () => {
  const rowOf = (id: string, name = id) => ({ id, name, baseUrl: 'http://m', apiKey: '' })
  // This is the state the page started from. A field counts as changed by the page only if it
  // differs from this, and otherwise the file's present value stays.
  const editedFrom = {
    ttsAutoRead: false,
    system: 'old',
    customModels: ['kept', 'changed', 'gone'].map((id) => rowOf(id)),
  }
  const now = [rowOf('kept', 'renamed since'), rowOf('changed'), rowOf('added since')]
  write({ ...editedFrom, system: 'new', customModels: now })
  // Seen from editedFrom, the page has added one row, renamed another and moved kept. The two
  // other rows it sends as they were, so the newer name of kept wins and gone stays deleted. The
  // page's order leads, and the row added since goes to the end.
  const edited = [rowOf('added'), rowOf('changed', 'renamed'), rowOf('kept'), rowOf('gone')]
  saveModelSettings(dir, { ...editedFrom, ttsAutoRead: true, customModels: edited, editedFrom })
  const { customModels = [], ...others } = loadModelSettings(dir)
  expect(others).toMatchObject({ system: 'new', ttsAutoRead: true })
  expect(others).not.toHaveProperty('editedFrom')
  expect(customModels.map(({ name }) => name)).toEqual(['added', 'renamed', 'renamed since', 'added since'])

  // The cases below save keys that the file does not hold yet, which is refused without
  // encryption.
  setModelSettingsEncryptor(encryptor('desktop'))
  const supplier = { id: 's', baseUrl: 'http://a', apiKey: 'old', enabledModels: { m: true, n: true } }
  for (const [since, change, expected] of [
    [{ apiKey: 'new' }, { enabledModels: { n: false, m: true } }, { apiKey: 'new', enabledModels: { n: false } }],
    [
      { enabledModels: { m: true, n: false } },
      { enabledModels: { m: false, n: true } },
      { enabledModels: { m: false, n: false } },
    ],
    [{ baseUrl: 'http://b', apiKey: 'for b' }, { apiKey: 'for a' }, { baseUrl: 'http://a', apiKey: 'for a' }],
  ]) {
    write({ modelSuppliers: [{ ...supplier, ...since }] })
    const sent = { modelSuppliers: [{ ...supplier, ...change }], editedFrom: { modelSuppliers: [supplier] } }
    saveModelSettings(dir, sent)
    expect(loadModelSettings(dir).modelSuppliers).toMatchObject([expected])
  }
})
