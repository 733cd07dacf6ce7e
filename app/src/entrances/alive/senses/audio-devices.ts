// How ffmpeg names, lists and opens the microphones of each platform, and where its player lies.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { resolveFfmpegPath, runFfmpeg } from '../../../services/cameras/ffmpeg.ts'

const LIST_DEVICES_TIMEOUT_MS = 8000

interface AudioBackend {
  inputFormat: string
  inputFor(device: string): string
  /** Without one the only device is "default". */
  listing?: { args: string[]; parse(log: string): string[] }
}

const isWindows = process.platform === 'win32'

const namesIn = (log: string, line: RegExp) => [...log.matchAll(line)].map((match) => match[1]!.trim())

const ALSA: AudioBackend = { inputFormat: 'alsa', inputFor: (device) => device }

const AUDIO_BACKENDS: Partial<Record<NodeJS.Platform, AudioBackend>> = {
  linux: ALSA,
  win32: {
    inputFormat: 'dshow',
    inputFor: (device) => `audio=${device}`,
    listing: {
      args: ['-list_devices', 'true', '-f', 'dshow', '-i', 'dummy'],
      parse: (log) => namesIn(log, /"([^"\n]+)"[ \t]*\(audio\)/g),
    },
  },
  darwin: {
    inputFormat: 'avfoundation',
    inputFor: () => ':0',
    listing: {
      args: ['-f', 'avfoundation', '-list_devices', 'true', '-i', ''],
      parse: (log) => namesIn(log.split('AVFoundation audio devices')[1] ?? '', /\[\d+\][ \t]+(.+)/g),
    },
  },
}

/** Empty on Windows when none is chosen: it has no name for its default. */
export const resolveMicDevice = (saved: string) =>
  trimmed(process.env['ZOLVAR_MIC_DEVICE']) || saved || (isWindows ? '' : 'default')

export function resolveFfplayPath(ffmpegPath: string) {
  const player = join(dirname(ffmpegPath), isWindows ? 'ffplay.exe' : 'ffplay')
  return ffmpegPath && existsSync(player) ? player : ''
}

export async function listAudioDevices(): Promise<string[]> {
  const backend = AUDIO_BACKENDS[process.platform]
  if (!backend?.listing) return backend ? ['default'] : []
  const ffmpegPath = resolveFfmpegPath()
  if (!ffmpegPath) return []
  const args = ['-hide_banner', ...backend.listing.args]
  return backend.listing.parse((await runFfmpeg(ffmpegPath, args, { timeoutMs: LIST_DEVICES_TIMEOUT_MS })).stderr)
}

export function recordArgs(platform: NodeJS.Platform, device: string, seconds: number, outFile: string) {
  const { inputFormat, inputFor } = AUDIO_BACKENDS[platform] ?? ALSA
  const input = ['-f', inputFormat, '-i', inputFor(device)]
  return ['-hide_banner', '-loglevel', 'error', ...input, '-t', String(seconds), '-y', outFile]
}

export function classifyRecordFailure(stderr: string) {
  if (/busy|in use|being used|0x8007000e|unavailable/i.test(stderr)) return 'DEVICE_BUSY'
  const missing = /no such|not found|could not find|invalid (device|argument)|permission|access is denied|拒绝访问/i
  return missing.test(stderr) ? 'DEVICE_UNAVAILABLE' : 'NO_AUDIO'
}
