// The heartbeat's mouth and ears: one sentence through the speakers, a few seconds from the microphone. No audio is kept.
import { randomBytes } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MINUTE_MS } from '../../../foundation/base/durations.ts'
import { codeOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import { raceAbortable } from '../../../foundation/llm/llm-reconnect-retry.ts'
import { resolveSpeechApiConfig, resolveTtsApiConfig } from '../../../foundation/settings/model-request-config.ts'
import type { ModelSettings } from '../../../foundation/settings/model-settings.ts'
import { type FfmpegRunResult, resolveFfmpegPath, runFfmpeg } from '../../../services/cameras/ffmpeg.ts'
import { synthesizeSpeech } from '../../../services/speech/synthesize.ts'
import { transcribeWhisper } from '../../../services/speech/transcribe.ts'
import { type AliveState, clamp, type Moment } from '../vitals/state.ts'
import { classifyRecordFailure, recordArgs, resolveFfplayPath, resolveMicDevice } from './audio-devices.ts'

const LISTEN_MAX_SECONDS = 15
const LISTEN_DEFAULT_SECONDS = 5
const SPEAK_MAX_CHARS = 300
const SPAWN_TIMEOUT_MARGIN_MS = 20_000
const PLAYBACK_TIMEOUT_MS = 60_000
const ERROR_TAIL_CHARS = 200

export const ALIVE_SPEAK_TOOL: CoreToolSchema = {
  type: 'function',
  function: {
    name: 'alive_speak',
    description: [
      '用这台机器的音箱**说一句**（合成语音直接播放，不留文件）。',
      `它不是聊天：没有人正在等你说话，说完也没有回复。所以只说一句必要的，最多 ${SPEAK_MAX_CHARS} 字。`,
      '如果房间里没人，说了也白说 —— 由你判断值不值得说。',
    ].join('\n'),
    parameters: {
      type: 'object',
      properties: { text: { type: 'string', description: `要说的一句话（≤${SPEAK_MAX_CHARS} 字）` } },
      required: ['text'],
    },
  },
}

export const ALIVE_LISTEN_TOOL: CoreToolSchema = {
  type: 'function',
  function: {
    name: 'alive_listen',
    description: [
      '用这台机器的麦克风**听几秒**，把听到的话转成文字（录音不落盘，听完即删）。',
      `最多 ${LISTEN_MAX_SECONDS} 秒、默认 ${LISTEN_DEFAULT_SECONDS} 秒。别把它当成"一直听着"：每次都要你主动听，而且只有这几秒。`,
      '没有麦克风 / 没有语音转写配置时会明确告诉你，不会假装听到了。',
    ].join('\n'),
    parameters: {
      type: 'object',
      properties: {
        seconds: { type: 'number', description: `听几秒（1–${LISTEN_MAX_SECONDS}，默认 ${LISTEN_DEFAULT_SECONDS}）` },
      },
    },
  },
}

const PROBLEM_TEXTS = {
  NO_FFMPEG: '这台机器上找不到 ffmpeg：装不了嘴也当不了耳朵。装好后重启应用（或设置环境变量 ZOLVAR_FFMPEG 指向它）。',
  NO_FFPLAY: '有 ffmpeg 但没有 ffplay（要和 ffmpeg 一起装）：能听，但说不出来。',
  NO_SPEECH_CONFIG: '没有配置语音转写（设置 → 定义模型）：录了也听不懂，所以不会录音。',
  NO_TTS_CONFIG: '没有配置语音合成（设置 → 定义模型）：它说不出来。',
  NO_MIC_DEVICE: '还没选麦克风（Windows 必须指定设备名）：下面挑一个，或者设 ZOLVAR_MIC_DEVICE。',
}

type VoiceProblem = keyof typeof PROBLEM_TEXTS

export type VoiceResult =
  | { ok: true; text: string; chars?: number; seconds?: number; error?: string }
  | { ok: false; errorCode: string; error: string }

const failure = (errorCode: string, error: string): VoiceResult => ({ ok: false, errorCode, error })

export const clampListenSeconds = (seconds: unknown) =>
  clamp(Number(seconds) || LISTEN_DEFAULT_SECONDS, 1, LISTEN_MAX_SECONDS)

/** Starts no process: the page asks every few seconds. */
export function describeVoiceCapability(models: ModelSettings, savedMic: string) {
  const ffmpegPath = resolveFfmpegPath()
  const ttsConfig = resolveTtsApiConfig(models)
  const found = {
    hasFfmpeg: !!ffmpegPath,
    hasFfplay: !!resolveFfplayPath(ffmpegPath),
    hasSpeechConfig: !!resolveSpeechApiConfig(models).baseUrl,
    hasTtsConfig: !!(ttsConfig?.baseUrl && ttsConfig.model),
    micDevice: resolveMicDevice(savedMic),
  }
  const checks: [VoiceProblem, isMet: unknown][] = [
    [found.hasFfmpeg ? 'NO_FFPLAY' : 'NO_FFMPEG', found.hasFfplay],
    ['NO_SPEECH_CONFIG', found.hasSpeechConfig],
    ['NO_TTS_CONFIG', found.hasTtsConfig],
    ['NO_MIC_DEVICE', found.micDevice],
  ]
  const problems = checks.flatMap(([code, isMet]) => (isMet ? [] : { code, text: PROBLEM_TEXTS[code] }))
  return { ok: !problems.length, ...found, ffmpegPath, problems }
}

/** Whether it may speak or listen unasked. A cap or an interval of 0 is none. */
export function voicePolicy(allowSpontaneous: boolean, state: AliveState, { cfg, nowMs }: Moment) {
  const refusal = (reason: string, error: string) => ({ ok: false as const, reason, error })
  if (!allowSpontaneous)
    return refusal(
      'not-allowed',
      '用户还没有允许它主动出声/收音（「设置 → 拟态 → 生命 → 嘴巴与耳朵」里的二级开关）。这不是故障，重试也不会成功。',
    )
  if (cfg.voiceMaxPerDay > 0 && state.voiceCountToday >= cfg.voiceMaxPerDay)
    return refusal(
      'daily-cap',
      `今天已经主动开口 ${state.voiceCountToday} 次（上限 ${cfg.voiceMaxPerDay}），明天再说。`,
    )
  const waitMs = state.lastVoiceAt + cfg.voiceMinIntervalMs - nowMs
  if (!state.lastVoiceAt || waitMs <= 0) return { ok: true as const }
  const interval = Math.round(cfg.voiceMinIntervalMs / MINUTE_MS)
  return refusal('cooldown', `距上次开口还不到 ${interval} 分钟，再等 ${Math.ceil(waitMs / MINUTE_MS)} 分钟。`)
}

/** The file is made here, for this user alone, since all users of the machine share its folder. */
async function withAudioFile<Result>(extension: string, audio: Uint8Array, use: (file: string) => Promise<Result>) {
  const name = `zolvar-alive-${process.pid}-${Date.now()}-${randomBytes(3).toString('hex')}.${extension}`
  const file = join(tmpdir(), name)
  try {
    await writeFile(file, audio, { flag: 'wx', mode: 0o600 })
    return await use(file)
  } finally {
    await rm(file, { force: true })
  }
}

function recordingFailure({ timedOut, stderr }: FfmpegRunResult, device: string, seconds: number) {
  const code = timedOut ? 'NO_AUDIO' : classifyRecordFailure(stderr)
  const sentences = {
    DEVICE_BUSY: `麦克风「${device}」被别的程序占用了，这次没听着。`,
    DEVICE_UNAVAILABLE: `找不到麦克风「${device}」：可能拔了、被禁用，或名字变了（重新选一次设备）。`,
    NO_AUDIO: `没有录到声音（${device}）：可能静音、音量太低，或设备不可用。`,
  }
  const sentence = timedOut ? `录音超时（${seconds} 秒没有返回）：设备可能被别的程序占着。` : sentences[code]
  const tail = stderr.trim().split(/\r?\n/).slice(-2).join(' ').slice(0, ERROR_TAIL_CHARS)
  return failure(code, tail ? `${sentence}（${tail}）` : sentence)
}

export async function listen(models: ModelSettings, savedMic: string, seconds: number): Promise<VoiceResult> {
  const { ffmpegPath, micDevice, hasSpeechConfig } = describeVoiceCapability(models, savedMic)
  if (!ffmpegPath)
    return failure('NO_FFMPEG', '这台机器上找不到 ffmpeg，听不了。请让用户装 ffmpeg 或设置 ZOLVAR_FFMPEG。')
  if (!micDevice)
    return failure(
      'NO_MIC_DEVICE',
      '还没选麦克风，听不了（Windows 上必须指定设备名）。请让用户在「设置 → 拟态 → 生命」里挑一个麦克风，或设置 ZOLVAR_MIC_DEVICE。',
    )
  if (!hasSpeechConfig)
    return failure('NO_SPEECH_CONFIG', '没有配置语音转写（「设置 → 定义模型」），录了也听不懂，所以没有录。')

  async function record(file: string) {
    const timeoutMs = seconds * 1000 + SPAWN_TIMEOUT_MARGIN_MS
    const run = await runFfmpeg(ffmpegPath, recordArgs(process.platform, micDevice, seconds, file), { timeoutMs })
    return { run, audioBuffer: await readFile(file) }
  }

  try {
    const { run, audioBuffer } = await withAudioFile('wav', new Uint8Array(), record)
    getStopOfCall()?.throwIfAborted() // what was heard until then goes nowhere
    // The file tells, not the exit: a recording that was cut short still holds words.
    if (!audioBuffer.length) return recordingFailure(run, micDevice, seconds)
    const recording = { audioBuffer, mimeType: 'audio/wav', filename: 'alive-listen.wav' }
    const { text } = await transcribeWhisper({ ...resolveSpeechApiConfig(models), ...recording })
    return { ok: true, text, seconds }
  } catch (error) {
    if (codeOf(error) !== 'EMPTY_TRANSCRIPT') return failure('LISTEN_FAILED', `没听清：${messageOf(error)}`)
    return { ok: true, text: '', seconds, error: '这几秒里没有听清任何话' }
  }
}

export async function speak(models: ModelSettings, said: unknown): Promise<VoiceResult> {
  const text = trimmed(said).slice(0, SPEAK_MAX_CHARS)
  if (!text) return failure('EMPTY_TEXT', '要说的内容是空的')
  const config = resolveTtsApiConfig(models)
  if (!config?.baseUrl || !config.model)
    return failure('NO_TTS_CONFIG', '没有配置语音合成（「设置 → 定义模型」），说不出来。')
  const player = resolveFfplayPath(resolveFfmpegPath())
  if (!player)
    return failure('NO_FFPLAY', '这台机器上没有 ffplay（和 ffmpeg 一起装），说不出来。请让用户装 ffmpeg 全套。')
  const play = (file: string) =>
    runFfmpeg(player, ['-nodisp', '-autoexit', '-loglevel', 'quiet', file], { timeoutMs: PLAYBACK_TIMEOUT_MS })
  try {
    const speech = synthesizeSpeech({ ...config, text, format: 'wav', skipCache: true })
    const { audioBase64, format } = await raceAbortable(speech, getStopOfCall())
    const { timedOut } = await withAudioFile(format, Buffer.from(audioBase64, 'base64'), play)
    getStopOfCall()?.throwIfAborted()
    return timedOut ? failure('PLAY_TIMEOUT', '播放超时（设备可能被占用）') : { ok: true, chars: text.length, text }
  } catch (error) {
    if (codeOf(error) === 'TTS_EMPTY_AUDIO') return failure('TTS_EMPTY', '合成返回了空音频')
    return failure('SPEAK_FAILED', `说不出来：${messageOf(error)}`)
  }
}
