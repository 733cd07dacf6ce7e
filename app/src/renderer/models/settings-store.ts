// The page's copy of the model settings. It lives in memory only, since it holds the keys in plain; the main process
// has the file.

import { isRecord, messageOf } from '../../foundation/base/unknown-value.ts'
import { refreshComposerBuiltinModels } from '../composer/model-pick/supplier-models.ts'
import { bridge } from '../core/bridge.ts'
import { emitPageEvent } from '../core/page-events.ts'
import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { normalizeSettings, type PageSettings } from './normalize-settings.ts'

export let settings: PageSettings = normalizeSettings({})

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
  const pushed = syncModelSettingsToMain()
  refreshComposerBuiltinModels()
  refreshContextProgress()
  const refusal = await pushed
  if (refusal) showAgentToast(t('model_settings_save_failed'), refusal, { variant: 'error' })
  return !refusal
}

/** The reason of a refusal, or nothing. */
async function syncModelSettingsToMain(): Promise<string> {
  if (loadFailure !== undefined) return t('model_settings_not_loaded')
  try {
    const reply = await bridge.syncModelSettings(settings)
    return reply.ok ? '' : reply.error || t('model_settings_no_answer')
  } catch (error) {
    return messageOf(error)
  }
}
