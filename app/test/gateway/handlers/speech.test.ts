/*
 * Tests speech in both directions against a local service that records what it hears and is asked
 * to speak. Recordings go out as form data, texts come back as audio whose format is told from its
 * bytes. A test sets `transcribe` or `speak` on the service to choose the next reply, then
 * compares result and request. The cutting of long texts and the cache are tested directly at the
 * end.
 */
import { expect, test } from 'vitest'
import { createSpeechHandlers } from '../../../src/gateway/handlers/speech.ts'
import { normalizeTtsText } from '../../../src/services/speech/synthesize.ts'
import { MAX_AUDIO_BYTES } from '../../../src/services/speech/transcribe.ts'
import { createTtsCache } from '../../../src/services/speech/tts-cache.ts'
import { buildSilentWav } from '../../../src/services/speech/wav.ts'
import { freePort } from '../../fixtures/network/listen.ts'
import { loudnessOf, type SpeechReply, spokenAs, startSpeechService } from '../../fixtures/servers/speech-service.ts'

/**
 * One set of handlers serves the whole file, so what they keep between calls outlives a single
 * test.
 */
const {
  'speech.transcribe': transcribe,
  'speech.transcribe_probe': probe,
  'speech.synthesize': synthesize,
} = createSpeechHandlers()

const audioOf = (bytes: number) => Buffer.alloc(bytes, 7).toString('base64')
/**
 * Makes one string of either outcome, the JSON of a result or the code and message of an error.
 * Thus successes and failures can stand in one table.
 */
const failureOf = (call: Promise<unknown>) => call.then(JSON.stringify, ({ code, message }) => `${code} ${message}`)
/**
 * The placeholder needs a `sessionId`. The first test passes none and expects the header to be
 * left out, not sent empty.
 */
const headers = { 'X-Fixed': 'yes', 'X-Session': '{{sessionId}}' }

test('a recording travels as a form, up to the limit', async () => {
  const service = await startSpeechService()
  const { baseUrl } = service
  service.transcribe = () => ({ body: { data: { text: ' hello ' } } })
  const result = await transcribe({ baseUrl, apiKey: ' k ', headers, audioBase64: audioOf(MAX_AUDIO_BYTES) })
  expect(result).toEqual({ ok: true, text: 'hello', model: 'whisper-1' })
  const { form, headers: sent } = service.heard[0]!
  expect([...form.keys()]).toEqual(['file', 'model'])
  expect(form.get('file')).toMatchObject({ name: 'speech.webm', type: 'audio/webm', size: MAX_AUDIO_BYTES })
  expect([sent.authorization, sent['x-fixed'], sent['x-session']]).toEqual(['Bearer k', 'yes', undefined])

  // No row has a base URL, but only the last one is told so: the audio is checked first. The text
  // ! is not blank, yet it decodes to zero bytes. The limit applies to decoded bytes, so one byte
  // above it fails while the exact size passed before.
  for (const [audioBase64, failure] of [
    [' ', 'MISSING_AUDIO audioBase64 必填'],
    ['!', 'EMPTY_AUDIO 音频为空'],
    [audioOf(MAX_AUDIO_BYTES + 1), 'AUDIO_TOO_LARGE 录音文件过大'],
    [audioOf(1), 'MISSING_BASE_URL 未配置 API Base URL'],
  ] as const)
    expect(await failureOf(transcribe({ audioBase64 }))).toBe(failure)
})

test('the test of a transcription endpoint passes on silence, and on nothing that refuses', async () => {
  const service = await startSpeechService()
  const elsewhere = await startSpeechService()
  // Silence that yields no text is a pass, and so is a word that the model made up. An error in
  // the body fails the test even with a successful status. The redirect must not be followed, or
  // the recording and the key would go to another address; `elsewhere` has to hear nothing.
  const cases: [SpeechReply, string][] = [
    [{ body: { text: '' } }, '{"ok":true,"text":"","silent":true}'],
    [{ body: { text: 'you' } }, '{"ok":true,"text":"you","silent":false}'],
    [{ status: 404 }, 'NO_TRANSCRIBE_ENDPOINT'],
    [{ status: 401, body: { error: { message: 'bad key' } } }, 'TRANSCRIBE_HTTP Whisper 转写失败：bad key'],
    [{ body: { error: { message: 'no credit' } } }, 'TRANSCRIBE_HTTP Whisper 转写失败：no credit'],
    [{ status: 307, headers: { Location: `${elsewhere.baseUrl}/audio/transcriptions` } }, '转写失败：HTTP 307'],
  ]
  for (const [reply, outcome] of cases) {
    service.transcribe = () => reply
    expect(await failureOf(probe({ baseUrl: service.baseUrl, language: 'zh' }))).toContain(outcome)
  }
  expect(elsewhere.heard).toEqual([])
  const { form } = service.heard[0]!
  expect(form.get('language')).toBe('zh')
  expect(loudnessOf(await (form.get('file') as File).bytes())).toBe(-Infinity)
  expect(await failureOf(probe({ baseUrl: `http://127.0.0.1:${await freePort()}` }))).toMatch(/无法连接.*ECONNREFUSED/)
})

test('audio is named by its bytes, and made once for each text and voice', async () => {
  const service = await startSpeechService()
  // The call asks for ogg, the service is asked for mp3 and answers with a WAV. The result says
  // wav, because the bytes decide and neither the wish nor the request.
  const call = { baseUrl: service.baseUrl, model: 'm', text: ' 你好\r\n', format: 'ogg', headers, sessionId: 's1' }
  const audio = { audioBase64: buildSilentWav().toString('base64'), mimeType: 'audio/wav', format: 'wav' }
  const result = { ok: true, ...audio, model: 'm', chars: 2, truncated: false }
  expect(await synthesize(call)).toEqual(result)
  expect(await synthesize(call)).toEqual({ ...result, cached: true })
  expect(await synthesize({ ...call, skipCache: true })).toEqual(result)
  service.speak = () => spokenAs(Buffer.from('raw'), 'PCM')
  expect(await synthesize({ ...call, voice: 'v' })).toMatchObject({ mimeType: 'audio/wave' })

  const body = { model: 'm', messages: [{ role: 'assistant', content: '你好' }], modalities: ['text', 'audio'] }
  // Four calls lead to three requests: the second came from the cache, the third skipped it, and
  // the fourth has a voice and with it a key of its own.
  const sent = [{ format: 'mp3' }, { format: 'mp3' }, { format: 'mp3', voice: 'v' }].map((audio) => ({
    ...body,
    audio,
  }))
  expect(service.spoken.map(({ body }) => body)).toEqual(sent)
  expect(service.spoken[0]!.headers['x-session']).toBe('s1')

  const failures: [SpeechReply, string][] = [
    [
      { status: 400, body: { error: { message: 'unknown', param: 'voice' } } },
      'TTS_HTTP 语音合成失败：unknown（voice）',
    ],
    [{ body: 'not json' }, 'TTS_NO_AUDIO'],
    [{ body: { choices: [{ message: { audio: { data: '!' } } }] } }, 'TTS_EMPTY_AUDIO'],
  ]
  // Another text than before, so that no cached audio can hide the failure.
  for (const [reply, failure] of failures) {
    service.speak = () => reply
    expect(await failureOf(synthesize({ ...call, text: 'other' }))).toContain(failure)
  }
  expect(await failureOf(synthesize({ ...call, text: ' \n' }))).toContain('EMPTY_TEXT')
  expect(await failureOf(synthesize({ ...call, model: '' }))).toContain('MISSING_MODEL')
})

// The limit is 1200 code units. A full stop at index 700 gives a cut at 701, behind it; one at
// index 600 comes too early, so the text is cut at 1200. An emoji takes two units, and after 1199
// letters the limit would split it, so the text ends at 1199.
test.each([
  ['a'.repeat(1200), 1200, false],
  [`${'a'.repeat(700)}。${'b'.repeat(600)}`, 701, true],
  [`${'a'.repeat(600)}。${'b'.repeat(600)}`, 1200, true],
  [`${'a'.repeat(1199)}😀`, 1199, true],
])('a long text is cut at a sentence, and never inside a character: %#', (raw, length, truncated) => {
  expect(normalizeTtsText(raw)).toEqual({ text: raw.slice(0, length), truncated })
})

test('the cache gives up what was used longest ago', () => {
  // a, b and c fill 9 bytes, and reading a makes b the oldest. Adding d gives four entries, so b
  // goes. The 11 bytes of e exceed the whole cache: it is not stored and pushes nothing out.
  // `kept` reads in alphabetical order, which makes a the oldest again, so when d grows to 7 and
  // the sum to 13, a leaves.
  const cache = createTtsCache<string>({ maxBytes: 10, maxEntries: 3 })
  const kept = () => [...'abcde'].map((key) => cache.get(key) ?? '').join('')
  for (const key of 'abc') cache.set(key, key, 3)
  cache.get('a')
  cache.set('d', 'd', 1)
  cache.set('e', 'e', 11)
  expect(kept()).toBe('acd')
  cache.set('d', 'd', 7)
  expect(kept()).toBe('cd')
})
