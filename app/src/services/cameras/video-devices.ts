// The cameras of this computer: how each system names them, and which of them is meant.
import { readdir } from 'node:fs/promises'
import { resolveFfmpegPath, runFfmpeg } from './ffmpeg.ts'

const LIST_TIMEOUT_MS = 8000

export interface CameraBackend {
  inputFormat: string
  /** What stands before a device's name in ffmpeg's input. */
  inputPrefix: string
  /** Makes ffmpeg print the devices, and finds a name in a line of that. Without it they are files. */
  listing?: { args: string[]; name: RegExp }
  virtual: RegExp
}

export const BACKENDS: Partial<Record<NodeJS.Platform, CameraBackend>> = {
  win32: {
    inputFormat: 'dshow',
    inputPrefix: 'video=',
    listing: { args: ['-list_devices', 'true', '-f', 'dshow', '-i', 'dummy'], name: /"([^"]+)"\s*\(video\)/ },
    virtual: /\b(virtual|obs)\b|manycam|snap camera|droidcam/i,
  },
  darwin: {
    inputFormat: 'avfoundation',
    inputPrefix: '',
    listing: { args: ['-f', 'avfoundation', '-list_devices', 'true', '-i', ''], name: /\[\d+\]\s+(.+)$/ },
    virtual: /\b(virtual|obs)\b|manycam/i,
  },
  linux: { inputFormat: 'v4l2', inputPrefix: '', virtual: /virtual/i },
}

export const isVirtualCamera = (name: string, platform: NodeJS.Platform) =>
  BACKENDS[platform]?.virtual.test(name) ?? false

async function listVideoNodes(): Promise<string[]> {
  const entries = await readdir('/dev').catch(() => [])
  return entries.flatMap((entry) => (/^video\d+$/.test(entry) ? `/dev/${entry}` : [])).sort()
}

/** Never rejects. */
export async function listVideoDevices({ platform = process.platform, ffmpegPath = resolveFfmpegPath() } = {}) {
  if (platform === 'linux') return listVideoNodes()
  const listing = BACKENDS[platform]?.listing
  if (!listing || !ffmpegPath) return []
  const { stderr } = await runFfmpeg(ffmpegPath, ['-hide_banner', ...listing.args], { timeoutMs: LIST_TIMEOUT_MS })
  return stderr.split(/\r?\n/).flatMap((line) => listing.name.exec(line)?.[1]?.trim() ?? [])
}

/** By its whole name, else by a part of it. */
export const findByName = (names: readonly string[], wanted: string) =>
  names.find((name) => name === wanted) ?? names.find((name) => name.includes(wanted))

/** The preferred one, else the first real one, else the first. Empty when there is none. */
export function pickDevice(devices: readonly string[], preferred = '', platform = process.platform): string {
  const wanted = preferred.trim()
  const named = wanted && findByName(devices, wanted)
  return named || (devices.find((name) => !isVirtualCamera(name, platform)) ?? devices[0] ?? '')
}
