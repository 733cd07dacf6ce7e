// Where the window gets the sound of a text, and what it says of one that does not play.
import type { SynthesizeParams } from '../../../gateway/handlers/speech.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { t } from '../../ui/i18n.ts'

export async function synthesizeSound(params: SynthesizeParams) {
  const { audioBase64, mimeType } = await gatewayCall('speech.synthesize', params)
  if (!audioBase64) throw new Error(t('tts_empty_audio'))
  return new Blob([Uint8Array.fromBase64(audioBase64)], { type: mimeType })
}

export const mediaFailure = ({ code, message }: MediaError) =>
  new Error(t('tts_audio_error', code) + (message && `：${message}`))
