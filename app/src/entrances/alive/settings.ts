// The user's switches for the heartbeat. While it is off, this is the only module of it that is loaded.

import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { readOwnRecord } from '../../foundation/home/damaged-file.ts'
import { ALIVE_DIR_NAME, ALIVE_SETTINGS_FILE } from '../../foundation/home/user-data-dir.ts'
import { AGENT_LIMITS_DEFAULTS, getAgentLimits } from '../../foundation/settings/agent-limits.ts'

export const WAKE_POWERS = ['read', 'write', 'exec'] as const
export const SENSES = ['drawer', 'eyes', 'voice'] as const

type WakePower = (typeof WAKE_POWERS)[number]
export type Sense = (typeof SENSES)[number]
export type AliveSettings = ReturnType<typeof readSettings>

const DEVICE_MAX_CHARS = 200
const ROUTE_MAX_CHARS = 160
const PATH_MAX_CHARS = 500

export const aliveRootDir = (userData: string) => join(userData, ALIVE_DIR_NAME)

const settingsFile = (userData: string) => join(userData, ALIVE_SETTINGS_FILE)

export const aliveLimits = (userData: string) => getAgentLimits(userData, 'default')

const normalizeWakePower = (value: unknown): WakePower =>
  WAKE_POWERS.find((power) => power === trimmed(value).toLowerCase()) ?? AGENT_LIMITS_DEFAULTS.aliveWakePowerDefault

function clipSetupText(value: unknown, max: number) {
  const text = textOf(value).replaceAll('\r\n', '\n').trim()
  return max > 0 ? text.slice(0, max).trimEnd() : text
}

/** Also on reading: the file may be edited by hand, and the setup goes into a prompt. */
function normalizeSettings(userData: string, raw: Record<string, unknown>) {
  const { drawer = true, eyes, voice } = fieldsOf(raw.senses)
  return {
    enabled: raw.enabled === true,
    /** Where its turns are stored; empty before the first. */
    sessionId: textOf(raw.sessionId),
    senses: { drawer: drawer === true, eyes: eyes === true, voice: voice === true },
    voiceSpontaneous: raw.voiceSpontaneous === true,
    micDevice: trimmed(raw.micDevice).slice(0, DEVICE_MAX_CHARS),
    cameraDevice: trimmed(raw.cameraDevice).slice(0, DEVICE_MAX_CHARS),
    wakeLookCamera: raw.wakeLookCamera === true,
    wakeLookScreen: raw.wakeLookScreen === true,
    modelRoute: trimmed(raw.modelRoute).slice(0, ROUTE_MAX_CHARS),
    wakePower: normalizeWakePower(raw.wakePower),
    wakeWorkspace: trimmed(raw.wakeWorkspace).slice(0, PATH_MAX_CHARS),
    setup: clipSetupText(raw.setup, aliveLimits(userData).aliveSetupMaxChars),
  }
}

export const readSettings = (userData: string) =>
  normalizeSettings(userData, readOwnRecord(settingsFile(userData)) ?? {})

/** Answers what was stored. */
export function writeSettings(userData: string, patch: { [Field in keyof AliveSettings]?: unknown }): AliveSettings {
  const settings = normalizeSettings(userData, { ...readSettings(userData), ...patch })
  atomicWriteFileSync(settingsFile(userData), `${JSON.stringify(settings, null, 2)}\n`)
  return settings
}
