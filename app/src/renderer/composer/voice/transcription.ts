// Sends a recording to the speech model, or without one to the endpoint of the composer's model.

import { gatewayCall } from '../../core/gateway.ts'
import { readStored } from '../../core/stored-keys.ts'
import { getSpeechApiConfigFromSettings } from '../../models/model-capabilities.ts'
import { settings } from '../../models/settings-store.ts'
import { getLanguage, t } from '../../ui/i18n.ts'
import { recordingFileName, spokenLanguage } from '../../ui/voice/microphone.ts'
import { resolveComposerModelForSend } from '../model-pick/resolve-model.ts'

/**
 * Turns a recording into text with one gateway call, working out endpoint and language from the
 * current settings each time. An empty recording throws before anything is resolved or sent. A
 * stored language that is not blank goes before the one in the settings.
 */
export const getSpeechLanguage = () =>
  spokenLanguage(readStored('speechLanguage').trim() || settings.speechLanguage, getLanguage())

export async function transcribeVoiceBlob(audio: Blob) {
  if (!audio.size) throw new Error(t('voice_empty'))
  const speech = getSpeechApiConfigFromSettings(settings)
  // Only the endpoint falls back to the composer's. The model is written after the spread, so it
  // is the speech config's in both cases.
  const endpoint = speech.baseUrl ? speech : resolveComposerModelForSend('').apiConfig
  const { text } = await gatewayCall('speech.transcribe', {
    ...endpoint,
    model: speech.model,
    language: getSpeechLanguage(),
    audioBase64: (await audio.bytes()).toBase64(),
    mimeType: audio.type,
    filename: recordingFileName(audio),
  })
  return text
}
