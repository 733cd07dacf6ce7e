// The pet's settings: their defaults, their bounds and their file.
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { type ColorId, DEFAULT_COLOR, isValidColorId } from './pet-looks.ts'

export interface PetSettings {
  enabled: boolean
  /** The vitals drive its motion, and a wake turn gets its tools. */
  aliveBind: boolean
  count: number
  size: number
  motion: number
  dotScale: number
  color: ColorId
  /** The window's upper left corner; null until it was first moved. */
  x: number | null
  y: number | null
}

export type PetPatch = Partial<Record<keyof PetSettings, unknown>>

const FARTHEST = 20_000

const settingsFile = (userData: string) => join(userData, 'pet', 'settings.json')

const within = <Fallback>(value: unknown, min: number, max: number, fallback: Fallback) =>
  Number.isFinite(value) ? clampNumber(value, min, max, min) : fallback

export function normalizePetSettings(raw: unknown): PetSettings {
  const { enabled, aliveBind, count, size, motion, dotScale, color, x, y } = fieldsOf(raw)
  return {
    enabled: enabled === true,
    aliveBind: aliveBind !== false,
    count: Math.round(within(count, 64, 512, 128)),
    size: within(size, 0.6, 1.8, 0.75),
    motion: within(motion, 0, 2, 1),
    dotScale: within(dotScale, 0.5, 2, 0.7),
    color: isValidColorId(color) ? color : DEFAULT_COLOR,
    x: within(x, -FARTHEST, FARTHEST, null),
    y: within(y, -FARTHEST, FARTHEST, null),
  }
}

export const loadPetSettings = (userData: string) => normalizePetSettings(readJsonFile(settingsFile(userData)))

export function patchPetSettings(userData: string, patch: PetPatch): PetSettings {
  const settings = normalizePetSettings({ ...loadPetSettings(userData), ...patch })
  const file = settingsFile(userData)
  mkdirSync(dirname(file), { recursive: true })
  atomicWriteFileSync(file, JSON.stringify(settings, null, 2))
  return settings
}
