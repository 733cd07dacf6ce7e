// The page's copy of the model settings. It lives in memory only, since it holds the keys in plain; the main process
// has the file.

import { isRecord, messageOf } from '../../foundation/base/unknown-value.ts'
import { differingFields, mergeSettingsEdits } from '../../foundation/settings/model-settings-edits.ts'
import { refreshComposerBuiltinModels } from '../composer/model-pick/supplier-models.ts'
import { bridge } from '../core/bridge.ts'
import { emitPageEvent } from '../core/page-events.ts'
import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { normalizeSettings, type PageSettings } from './normalize-settings.ts'

export let settings: PageSettings = normalizeSettings({})

/** What the file has, as far as this page knows. */
let inStep: PageSettings = settings
/** One save after the other: each is compared with the one before it. */
let pushing: Promise<string> = Promise.resolve('')

/** Why the file could not be read. While it is set, a save would put the defaults in place of the user's models. */
let loadFailure: string | undefined

/** In the page only; an edit of the user's goes through `saveSettings`. */
export function replaceSettings(raw: object) {
  settings = normalizeSettings(raw)
  emitPageEvent('zolvar:model-settings-change', null)
}

export async function loadSettings() {
  try {
    const stored = await bridge.getModelSettingsFromMain()
    if (!isRecord(stored)) throw new Error(t('model_settings_no_answer'))
    replaceSettings(stored)
    inStep = settings
    loadFailure = undefined
  } catch (error) {
    loadFailure = messageOf(error)
    showAgentToast(t('model_settings_load_failed'), loadFailure, { variant: 'error' })
  }
}

/**
 * The one way to change the settings: `saveSettings({ ...settings, ttsAutoRead: true })`. They hold in the page at
 * once. False when they did not reach the file; the user has then been told why.
 */
export async function saveSettings(changed: object): Promise<boolean> {
  replaceSettings(changed)
  pushing = pushing.then(syncModelSettingsToMain)
  const pushed = pushing
  refreshComposerBuiltinModels()
  refreshContextProgress()
  const refusal = await pushed
  if (refusal) showAgentToast(t('model_settings_save_failed'), refusal, { variant: 'error' })
  return !refusal
}

/** A file that is missing, damaged or just being written reads as the defaults, which have no model. */
export const hasModels = ({ modelSuppliers, customModels } = settings) =>
  modelSuppliers.length + customModels.length > 0

/** What the file has got since, with the page's own edits laid over it. */
function takeOver(now: PageSettings) {
  if (!differingFields(now, inStep).length) return
  const before = inStep
  inStep = now
  replaceSettings(mergeSettingsEdits({ ...before }, { ...settings }, { ...now }))
  refreshComposerBuiltinModels()
  refreshContextProgress()
}

/** When the user returns: another page, the command line or an editor may have changed the file. */
export function followSettingsFile() {
  pushing = pushing.then(async () => {
    if (loadFailure !== undefined) {
      await loadSettings() // a browser's line to the server may have been down
      refreshComposerBuiltinModels()
    }
    const stored = normalizeSettings(await bridge.getModelSettingsFromMain().catch(() => undefined))
    if (hasModels(stored) && loadFailure === undefined) takeOver(stored)
    return ''
  })
  return pushing
}

/** The reason of a refusal, or nothing. */
async function syncModelSettingsToMain(): Promise<string> {
  if (loadFailure !== undefined) return t('model_settings_not_loaded')
  try {
    const sent = settings
    const reply = await bridge.syncModelSettings({ ...sent, editedFrom: inStep })
    if (!reply.ok) return reply.error || t('model_settings_no_answer')
    inStep = sent
    if (reply.saved) takeOver(normalizeSettings(reply.settings))
    return ''
  } catch (error) {
    return messageOf(error)
  }
}
