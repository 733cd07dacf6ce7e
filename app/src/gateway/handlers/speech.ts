// The methods that listen and speak. They read no settings: each call names its endpoint.
import { codedError } from '../../foundation/base/coded-error.ts'
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { SpeechEndpoint } from '../../services/speech/exchange.ts'
import { type SynthesisOptions, synthesizeSpeech } from '../../services/speech/synthesize.ts'
import {
  MAX_AUDIO_BYTES,
  probeTranscription,
  type TranscriptionEndpoint,
  type TranscriptionOptions,
  transcribeWhisper,
} from '../../services/speech/transcribe.ts'
import type { RpcHandlers } from '../handler-deps.ts'

/**
 * Checks what a speech call cannot do without, an endpoint and for transcription a recording,
 * before anything goes to the speech services. A recording arrives as base64 text and is turned
 * into bytes and measured here, while the remaining options pass through as the caller gave them.
 * A failed check throws a coded error, so the service function is not called.
 */
type TranscribeParams = Omit<TranscriptionOptions, 'audioBuffer'> & { audioBase64: string }
export type SynthesizeParams = Omit<SynthesisOptions, 'vars'> & { sessionId?: string }

/**
 * Hands back the same object, base URL untrimmed; the generic keeps the caller's full type for the
 * spread.
 */
function withBaseUrl<Endpoint extends SpeechEndpoint>(endpoint: Endpoint) {
  if (!trimmed(endpoint.baseUrl)) throw codedError('MISSING_BASE_URL', '未配置 API Base URL')
  return endpoint
}

function decodeRecording(audioBase64: string) {
  if (!trimmed(audioBase64)) throw codedError('MISSING_AUDIO', 'audioBase64 必填')
  // Buffer.from skips characters outside base64 and does not throw, so text such as "!!!!" decodes
  // to zero bytes and is caught by the length check.
  const audio = Buffer.from(trimmed(audioBase64), 'base64')
  if (!audio.length) throw codedError('EMPTY_AUDIO', '音频为空')
  // A recording of exactly MAX_AUDIO_BYTES still passes.
  if (audio.length > MAX_AUDIO_BYTES) throw codedError('AUDIO_TOO_LARGE', '录音文件过大')
  return audio
}

export function createSpeechHandlers() {
  return {
    'speech.transcribe': async ({ audioBase64, ...options }: TranscribeParams) => {
      const audioBuffer = decodeRecording(audioBase64)
      return transcribeWhisper({ ...withBaseUrl(options), audioBuffer })
    },
    'speech.transcribe_probe': async (endpoint: TranscriptionEndpoint) => probeTranscription(withBaseUrl(endpoint)),
    'speech.synthesize': async ({ text, sessionId, ...options }: SynthesizeParams) =>
      synthesizeSpeech({ ...withBaseUrl(options), text: textOf(text), vars: { sessionId, model: options.model } }),
  } satisfies RpcHandlers
}
