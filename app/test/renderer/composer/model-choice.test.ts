// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { getAgentLimits } from '../../../src/foundation/settings/agent-limits.ts'
import {
  AUTO_CHOICE,
  cleanupSessionComposerModelPick,
  loadComposerModelPickForSession,
  saveComposerModelPick,
} from '../../../src/renderer/composer/model-pick/model-pick.ts'
import {
  resolveComposerModelForSend,
  resolveComposerThinkingEffortForSend,
} from '../../../src/renderer/composer/model-pick/resolve-model.ts'
import {
  migrateLegacyBuiltinEnabledToSuppliers,
  refreshComposerBuiltinModels,
} from '../../../src/renderer/composer/model-pick/supplier-models.ts'
import { initModels } from '../../../src/renderer/models/init-models.ts'
import { listSelectableModelRoutes } from '../../../src/renderer/models/model-lookups.ts'
import { getActiveRuntimeSettings, getEffectiveInputBudget } from '../../../src/renderer/models/runtime-settings.ts'
import { followSettingsFile, saveSettings, settings } from '../../../src/renderer/models/settings-store.ts'
import { resetModelRuntimeValues, setModelRuntimeValues } from '../../../src/renderer/models/tier-values.ts'
import { currentSessionId, initChatState } from '../../../src/renderer/sessions/chat-state.ts'
import { until } from '../../fixtures/waiting.ts'

const main = vi.hoisted(() => {
  const zolvia = {
    getModelSettingsFromMain: vi.fn(),
    syncModelSettings: vi.fn(),
    getRuntimeByTierFromMain: async () => ({ 'ctx-128k': { temperature: 1 } }),
    syncRuntimeByTier: vi.fn(),
    getAgentLimitsFromMain: async () => ({ 'ctx-32k': { openFilesMax: 5 } }),
  }
  Object.assign(globalThis, { zolvia })
  return zolvia
})

/**
 * The model list holds one case of each kind: speech, vision, switched off, and a plain text model
 * whose id contains a colon, the very sign that separates the parts of a route. The custom model
 * names a tier and also a smaller window of its own.
 */
const STORED = {
  modelSuppliers: [
    {
      id: 's',
      name: 'S',
      baseUrl: 'http://s',
      apiKey: 'k',
      enabledModels: { ears: true, eyes: true, off: false, 'plain:free': true },
      modelModalities: { ears: 'speech', eyes: 'vision' },
      contextTierByModel: { 'plain:free': 'ctx-32k' },
      thinkingSupportByModel: { 'plain:free': 'supported' },
    },
  ],
  customModels: [{ id: 'c', name: 'mine', baseUrl: 'http://c', contextTier: 'ctx-16k', contextWindow: 8192 }],
}

/**
 * autoMode and selection have to agree, so the one is derived from the other.
 */
const choose = (selection: string) => saveComposerModelPick({ autoMode: selection === 'auto', selection })
const send = (hasImages = false) => resolveComposerModelForSend('', { sessionId: currentSessionId, hasImages })

// The order matters: the page's elements come before the chat state, the mocked answers before
// initModels, and the models before a pick is saved. The old pick of the session is cleared, since
// the tests share one storage.
beforeEach(async () => {
  document.body.innerHTML = '<textarea id="chat-input"></textarea><div id="agent-toast-stack"></div>'
  main.getModelSettingsFromMain.mockResolvedValue(STORED)
  main.syncModelSettings.mockReset().mockResolvedValue({ ok: true })
  initChatState()
  await initModels()
  refreshComposerBuiltinModels()
  cleanupSessionComposerModelPick(currentSessionId)
  saveComposerModelPick({ ...AUTO_CHOICE, thinking: 'high' })
})

// Auto takes "eyes" when there are pictures, while a model picked by hand stays even then. A
// switched-off model gives way to Auto, and an unknown custom one to the default text model. The
// level high gets through only for "plain:free", the one model marked as supporting it.
test.each([
  ['auto', false, 'plain:free', 'auto-builtin:s:plain:free', 'high'],
  ['auto', true, 'eyes', 'auto-builtin:s:eyes', ''],
  ['builtin:s:plain:free', true, 'plain:free', 'builtin:s:plain:free', 'high'],
  ['builtin:s:off', false, 'plain:free', 'auto-builtin:s:plain:free', 'high'],
  ['custom:c', false, 'mine', 'custom:c', ''],
  ['custom:gone', false, 'mine', 'default', ''],
])('the pick %s, with pictures: %s, sends to %s', (selection, hasImages, model, route, thinkingEffort) => {
  choose(selection)
  const baseUrl = model === 'mine' ? 'http://c' : 'http://s'
  expect(send(hasImages)).toMatchObject({ model, route, thinkingEffort, apiConfig: { baseUrl } })
})

test('a pick follows the settings: an old form is completed, and a removed model gives way to Auto', async () => {
  // The old form names no supplier. The refresh finds the one that offers "eyes" and writes its id
  // into the pick.
  choose('builtin:eyes')
  refreshComposerBuiltinModels()
  expect(loadComposerModelPickForSession().selection).toBe('builtin:s:eyes')
  // "ears" is missing because it is a speech model, "off" because it is switched off.
  expect(listSelectableModelRoutes().map(({ label }) => label)).toEqual(['S · eyes', 'S · plain:free', '自定义 · mine'])
  await saveSettings({ ...settings, modelSuppliers: [] })
  expect(loadComposerModelPickForSession()).toEqual({ ...AUTO_CHOICE, thinking: 'high' })
})

test('without a default text model, a pick whose model is gone is sent as Auto would', async () => {
  // In the table above a lost custom model was replaced by "mine". Here "mine" itself is removed,
  // which leaves the supplier's model.
  choose('custom:c')
  await saveSettings({ ...settings, customModels: [] })
  expect(send()).toMatchObject({ model: 'plain:free', apiConfig: { baseUrl: 'http://s' } })
})

test('while the settings file is damaged the page keeps its models, and a page that starts then keeps the pick', async () => {
  choose('builtin:s:eyes')
  // An empty object stands for the damaged file. Following it must not wipe the models in memory.
  main.getModelSettingsFromMain.mockResolvedValue({})
  await followSettingsFile()
  expect(send().model).toBe('eyes')
  // Now the page starts with no models at all. That the picked one can't be found is no proof that
  // it was removed, so the pick has to stay.
  await initModels()
  refreshComposerBuiltinModels()
  expect(loadComposerModelPickForSession().selection).toBe('builtin:s:eyes')
})

test("an older version's model list serves until its switches have moved into the first supplier", async () => {
  // The fingerprint contains the id, address and key of the supplier saved below, so the cached
  // list belongs to it.
  const cache = { suppliers: { s: [{ id: 'cached' }] }, at: Date.now(), fingerprint: 's:http://s::k' }
  window.localStorage.setItem('zolvia.composer.builtin.cache.v2', JSON.stringify(cache))
  window.localStorage.setItem('zolvia.composer.builtin.enabled.v1', '{"switched":true}')
  // This supplier has no enabledModels, which is why the cached list is used. Once the old
  // switches have been moved into it, they decide, and their old entry is removed.
  await saveSettings({ modelSuppliers: [{ id: 's', baseUrl: 'http://s', apiKey: 'k' }] })
  expect(send().model).toBe('cached')
  await migrateLegacyBuiltinEnabledToSuppliers()
  expect(send().model).toBe('switched')
  expect(window.localStorage.getItem('zolvia.composer.builtin.enabled.v1')).toBeNull()
})

test("budgets and limits go by the route of Auto's last send, or by the picked model's own window", () => {
  expect(getEffectiveInputBudget()).toBe(458752)
  // The send settles Auto's route on "plain:free", whose tier is ctx-32k. From then on the budget
  // is 16384, and the limit of 5 open files stored for that tier applies.
  send()
  expect(getEffectiveInputBudget()).toBe(16384)
  expect(getAgentLimits().openFilesMax).toBe(5)
  expect(resolveComposerThinkingEffortForSend(currentSessionId)).toBe('')
  // The model's own window of 8192 wins over the 16384 of its tier, and is split into 4096 for
  // output and 4096 in reserve. Asking for a tier by name passes the model's window by.
  choose('custom:c')
  expect(getActiveRuntimeSettings()).toMatchObject({
    contextWindow: 8192,
    maxOutputTokens: 4096,
    contextReserveTokens: 4096,
  })
  expect(getActiveRuntimeSettings({ tierId: 'ctx-16k' }).contextWindow).toBe(16384)
  expect(getActiveRuntimeSettings({ tierId: 'ctx-128k' }).temperature).toBe(1)
})

test("only the default tier's values reach the settings file", async () => {
  // 100 is below the lowest value allowed and is raised to 1024. The sync sends the whole table,
  // so the ctx-128k values loaded at the start must be in it, or they would be lost.
  expect(setModelRuntimeValues({ maxOutputTokens: 100 }, { tierId: 'ctx-64k' }).maxOutputTokens).toBe(1024)
  expect(main.syncRuntimeByTier).toHaveBeenLastCalledWith({
    'ctx-64k': { maxOutputTokens: 1024, maxTokens: 1024 },
    'ctx-128k': { temperature: 1 },
  })
  expect(main.syncModelSettings).not.toHaveBeenCalled()
  // The default tier is part of the settings themselves, so this change goes to the settings file.
  // The save is not awaited here, hence the polling.
  setModelRuntimeValues({ agentMaxRounds: 20 }, { tierId: 'default' })
  await until(() => main.syncModelSettings.mock.lastCall?.[0].agentMaxRounds).toBe(20)
  choose('custom:c')
  // The reset is for the default tier even while a custom model with another tier is picked:
  // agentMaxRounds goes from 20 back to 500.
  expect(resetModelRuntimeValues().contextTierId).toBe('default')
  expect(settings.agentMaxRounds).toBe(500)
})

test('a refused save says why, and after a failed load nothing is sent over the file', async () => {
  main.syncModelSettings.mockResolvedValue({ ok: false, error: 'the disk is full' })
  expect(await saveSettings({ ...settings, system: 'x' })).toBe(false)
  expect(document.body.textContent).toContain('the disk is full')

  // The reset also forgets the earlier calls, so the check below counts from here.
  main.syncModelSettings.mockReset()
  main.getModelSettingsFromMain.mockRejectedValue(new Error('no answer'))
  // After a failed load the page does not know what the file holds. A save would replace it with
  // defaults, so it is refused before it reaches the main process.
  await initModels()
  expect(await saveSettings({ ...settings, system: 'y' })).toBe(false)
  expect(main.syncModelSettings).not.toHaveBeenCalled()

  main.getModelSettingsFromMain.mockResolvedValue(STORED)
  main.syncModelSettings.mockResolvedValue({ ok: true })
  // A successful read lifts the block: the models are back, and saving works again without a new
  // start.
  await followSettingsFile()
  expect(send().model).toBe('plain:free')
  expect(await saveSettings({ ...settings, system: 'z' })).toBe(true)
})
