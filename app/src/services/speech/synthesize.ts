// Turns text into audio. It asks the chat endpoint, because many self-hosted gateways have no other that speaks.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, listOf, trimmed, trimmedString } from '../../foundation/base/unknown-value.ts'
import { buildLlmHeaders, type HeaderVars, resolveLlmEndpoint } from '../../foundation/llm/llm-request.ts'
import { headOfText, withLineFeeds } from '../../foundation/messages/spoken-text.ts'
import { postToSpeechEndpoint, type SpeechEndpoint } from './exchange.ts'
import { createTtsCache, ttsCacheKey } from './tts-cache.ts'

const MAX_TTS_CHARS = 1200
/** Below the page's wait for the method, so that the page is told the cause. */
const TTS_TIMEOUT_MS = 170_000
const DEFAULT_TTS_FORMAT = 'mp3'
const SENTENCE_MARKS = [...'。！？.!?\n']

const AUDIO_MIME_BY_FORMAT = {
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  opus: 'audio/ogg',
  aac: 'audio/aac',
  flac: 'audio/flac',
  pcm: 'audio/wave',
}

export type TtsFormat = keyof typeof AUDIO_MIME_BY_FORMAT

export interface SynthesisOptions extends SpeechEndpoint {
  text: string
  voice?: string
  format?: string
  vars?: HeaderVars
  /** For a test of the endpoint, which remembered audio would pass with any key. */
  skipCache?: boolean
}

export interface SynthesisResult {
  ok: true
  audioBase64: string
  mimeType: string
  format: TtsFormat
  model: string
  chars: number
  truncated: boolean
  cached?: true
}

const ttsCache = createTtsCache<SynthesisResult>()

function normalizeTtsFormat(format: unknown) {
  const name = trimmed(format).toLowerCase()
  return Object.hasOwn(AUDIO_MIME_BY_FORMAT, name) ? (name as TtsFormat) : DEFAULT_TTS_FORMAT
}

/** A long text ends with a sentence, if that keeps more than half of what is allowed. */
export function normalizeTtsText(raw: string) {
  const text = withLineFeeds(raw).trim()
  if (text.length <= MAX_TTS_CHARS) return { text, truncated: false }
  const head = headOfText(text, MAX_TTS_CHARS)
  const mark = Math.max(...SENTENCE_MARKS.map((mark) => head.lastIndexOf(mark)))
  return { text: (mark > MAX_TTS_CHARS / 2 ? head.slice(0, mark + 1) : head).trim(), truncated: true }
}

function sniffAudioFormat(bytes: Buffer): TtsFormat | undefined {
  const head = bytes.toString('latin1', 0, 12)
  if (head.startsWith('RIFF') && head.slice(8) === 'WAVE') return 'wav'
  if (head.startsWith('OggS')) return 'opus'
  if (head.startsWith('fLaC')) return 'flac'
  return /^(?:ID3|\xff[\xe0-\xff])/.test(head) ? 'mp3' : undefined
}

/** Such models take the text only as their own words. No voice is the default: an unknown name would be refused. */
const buildTtsBody = (model: string, text: string, voice: string, format: TtsFormat) => ({
  model,
  messages: [{ role: 'assistant', content: text }],
  modalities: ['text', 'audio'],
  audio: { format, ...(voice && { voice }) },
})

/** The bytes decide the format, because servers may ignore the one that was asked for. */
function parseTtsAudio({ choices }: Record<string, unknown>) {
  const audio = fieldsOf(fieldsOf(fieldsOf(listOf(choices)[0]).message).audio)
  const base64 = trimmedString(audio.data)
  if (!base64) throw codedError('TTS_NO_AUDIO', '语音合成返回里没有音频（该模型可能不支持 chat 出音频）')
  const bytes = Buffer.from(base64, 'base64')
  if (!bytes.length) throw codedError('TTS_EMPTY_AUDIO', '语音合成返回空音频')
  return { bytes, format: sniffAudioFormat(bytes) ?? normalizeTtsFormat(audio.format) }
}

export async function synthesizeSpeech(options: SynthesisOptions): Promise<SynthesisResult> {
  const { text, truncated } = normalizeTtsText(options.text)
  if (!text) throw codedError('EMPTY_TEXT', '没有可朗读的文本')
  const model = trimmed(options.model)
  if (!model) throw codedError('MISSING_MODEL', '未配置语音合成模型（在模型设置里添加一个「语音合成」类型的模型）')
  const url = resolveLlmEndpoint(options.baseUrl, 'chat')
  if (!url) throw codedError('MISSING_BASE_URL', '未配置 API Base URL（请在模型设置中填写接口地址）')
  const voice = trimmed(options.voice)
  const wanted = normalizeTtsFormat(options.format)

  const key = ttsCacheKey(url, model, voice, wanted, text)
  const known = options.skipCache ? undefined : ttsCache.get(key)
  if (known) return { ...known, truncated, cached: true }

  const { apiKey, authMode, headers, userAgent, vars } = options
  const { ok, status, data, detail } = await postToSpeechEndpoint(url, {
    headers: buildLlmHeaders({ apiKey, authMode, headers, userAgent, vars }),
    body: JSON.stringify(buildTtsBody(model, text, voice, wanted)),
    timeoutMs: TTS_TIMEOUT_MS,
    timedOut: () => codedError('TTS_TIMEOUT', '语音合成超时'),
  })
  if (!ok) {
    const param = trimmed(fieldsOf(data.error).param)
    throw codedError('TTS_HTTP', `语音合成失败：${detail}${param && `（${param}）`}`, { status })
  }

  const { bytes, format } = parseTtsAudio(data)
  const audio = { audioBase64: bytes.toString('base64'), mimeType: AUDIO_MIME_BY_FORMAT[format], format }
  const result = { ok, ...audio, model, chars: text.length, truncated }
  ttsCache.set(key, result, bytes.length)
  return result
}
