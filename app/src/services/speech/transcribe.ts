// Turns a recording into text at the provider's transcription endpoint, and tests that endpoint.
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, trimmed, trimmedString } from '../../foundation/base/unknown-value.ts'
import { buildLlmHeaders, resolveLlmEndpoint } from '../../foundation/llm/llm-request.ts'
import { postToSpeechEndpoint, type SpeechEndpoint } from './exchange.ts'
import { buildSilentWav } from './wav.ts'

/**
 * 15,728,640 bytes; a recording of exactly this size still passes.
 */
export const MAX_AUDIO_BYTES = 15 * 1024 * 1024
const TRANSCRIBE_TIMEOUT_MS = 120_000

export interface TranscriptionEndpoint extends SpeechEndpoint {
  language?: string
}

export interface TranscriptionOptions extends TranscriptionEndpoint {
  audioBuffer: Uint8Array<ArrayBuffer>
  filename?: string
  mimeType?: string
}

/**
 * Size, address and model are settled before anything is sent, so an empty or too long recording
 * costs no request. Each failure found here has its own code, and probeTranscription relies on two
 * of the results: the code for an empty transcript and the HTTP status.
 */
export async function transcribeWhisper(options: TranscriptionOptions) {
  const { audioBuffer, apiKey, authMode, headers, userAgent } = options
  if (!audioBuffer.length) throw codedError('EMPTY_AUDIO', '音频为空')
  if (audioBuffer.length > MAX_AUDIO_BYTES) throw codedError('AUDIO_TOO_LARGE', '录音过长，请缩短后重试')
  const url = resolveLlmEndpoint(options.baseUrl, 'transcriptions')
  if (!url) throw codedError('MISSING_BASE_URL', '未配置 API Base URL（请在模型设置中填写供应商地址）')
  const model = trimmed(options.model) || 'whisper-1'
  // Blank becomes undefined, so that the form carries no `language` field at all instead of an
  // empty one.
  const language = trimmed(options.language) || undefined

  const body = new FormData()
  // The default type and the default file name belong together, both webm. A caller with another
  // format has to give both, as the probe does for wav.
  const audio = new Blob([audioBuffer], { type: trimmed(options.mimeType) || 'audio/webm' })
  body.append('file', audio, trimmed(options.filename) || 'speech.webm')
  body.append('model', model)
  if (language) body.append('language', language)
  // The body is a form and not JSON, hence `json: false` for the headers.
  const { ok, status, data, detail } = await postToSpeechEndpoint(url, {
    headers: buildLlmHeaders({ apiKey, authMode, headers, userAgent, json: false }),
    body,
    timeoutMs: TRANSCRIBE_TIMEOUT_MS,
    timedOut: () => codedError('TRANSCRIBE_TIMEOUT', '语音转写超时'),
  })

  // The text may lie at the top of the answer or one level down, under `data`.
  const text = trimmedString(data.text) || trimmedString(fieldsOf(data.data).text)
  // Some services refuse with status 200, which must not pass for silence.
  if (!ok || (!text && data.error)) throw codedError('TRANSCRIBE_HTTP', `Whisper 转写失败：${detail}`, { status })
  // Reached only after a good status with no error in the answer, so this code means that the
  // service worked and heard nothing.
  if (!text) throw codedError('EMPTY_TRANSCRIPT', '转写结果为空')
  return { ok: true as const, text, model, language }
}

/** A real transcription, of silence: it meets the faults that a recording would meet, and needs no microphone. */
export async function probeTranscription(endpoint: TranscriptionEndpoint) {
  const silence = { audioBuffer: buildSilentWav(), filename: 'probe.wav', mimeType: 'audio/wav' }
  try {
    // The silence is spread last and so replaces any audio, while address, model, language and
    // keys stay those under test.
    const { ok, text } = await transcribeWhisper({ ...endpoint, ...silence })
    // Some text came back although nothing was said; the endpoint still passes, and the text is
    // handed on.
    return { ok, text, silent: false }
  } catch (error) {
    // For silence an empty transcript is the expected answer, so here it counts as success.
    if (codeOf(error) === 'EMPTY_TRANSCRIPT') return { ok: true as const, text: '', silent: true }
    // Only a 404 is reworded below. A refused key (401), a timeout or a missing address goes on to
    // the caller as it came.
    if (fieldsOf(error).status !== 404) throw error
    throw codedError(
      'NO_TRANSCRIBE_ENDPOINT',
      '这个地址没有 /v1/audio/transcriptions 转写端点（LM Studio / Ollama / llama.cpp 都不提供；需要 whisper 类服务）',
    )
  }
}
