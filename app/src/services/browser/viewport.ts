// Viewport and emulation requests as clean values.
import { clamp } from '../../foundation/base/clamp.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isRecord, listOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { EmulateArgs, ViewportArgs } from './engine.ts'

const VIEWPORT_MIN = 120
const VIEWPORT_MAX = 4096
const DSF_MIN = 0.5
const DSF_MAX = 4
const DEFAULT_ACCURACY = 100
/**
 * Frozen because the one object is shared by whoever imports it.
 */
export const VIEWPORT_DEFAULT = Object.freeze({ width: 1280, height: 800 })

/**
 * The tuple is both the run-time list that requests are filtered by and the source of the union
 * type below, so adding a name here changes both.
 */
const EMULATE_PERMISSIONS = [
  'geolocation',
  'notifications',
  'clipboard-read',
  'clipboard-sanitized-write',
  'midi',
  'midiSysex',
] as const
export type EmulatedPermission = (typeof EMULATE_PERMISSIONS)[number]

export interface Viewport {
  width: number
  height: number
  deviceScaleFactor: number
  mobile: boolean
}

/**
 * Holds values after normalisation: null, an empty string or an empty list means that nothing is
 * emulated for that field.
 */
export interface Emulation {
  /** The accuracy is in metres. */
  geolocation: { latitude: number; longitude: number; accuracy: number } | null
  timezone: string
  locale: string
  permissions: EmulatedPermission[]
}

/**
 * Builds a new object at each call, so a caller that changes its permissions list does not change
 * another's.
 */
export const noEmulation = (): Emulation => ({ geolocation: null, timezone: '', locale: '', permissions: [] })

/**
 * Objects are turned away first, since Number([5]) would pass as 5. Undefined gives null here, but
 * a null value converts to 0.
 */
function numberOf(value: unknown): number | null {
  const number = value && typeof value === 'object' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : null
}

/**
 * Both ends belong to the range. What lies outside gives null and is not moved to the edge, unlike
 * a viewport's size.
 */
function numberBetween(value: unknown, min: number, max: number): number | null {
  const number = numberOf(value)
  return number !== null && number >= min && number <= max ? number : null
}

/** A size out of range is corrected; a missing one throws VIEWPORT_REQUIRED. */
export function normalizeViewport(args: ViewportArgs): Viewport {
  const [width, height] = [numberOf(args.width), numberOf(args.height)]
  // Compared with null, since 0 is a number too: it passes here and is raised to 120 below.
  if (width === null || height === null)
    throw codedError('VIEWPORT_REQUIRED', 'browser_viewport 需要合法的 width 与 height')
  // Rounds before clamping, so the result is a whole number: 799.6 becomes 800, and 5000 becomes
  // 4096.
  const side = (length: number) => clamp(Math.round(length), VIEWPORT_MIN, VIEWPORT_MAX)
  return {
    width: side(width),
    height: side(height),
    deviceScaleFactor: clamp(numberOf(args.deviceScaleFactor) ?? 1, DSF_MIN, DSF_MAX),
    mobile: Boolean(args.mobile),
  }
}

/**
 * One bad coordinate drops the whole place, as a latitude of 91 does. A bad accuracy does not: it
 * falls back to 100.
 */
function geolocationOf(place: unknown): Emulation['geolocation'] {
  if (!isRecord(place)) return null
  const latitude = numberBetween(place.latitude, -90, 90)
  const longitude = numberBetween(place.longitude, -180, 180)
  if (latitude === null || longitude === null) return null
  return { latitude, longitude, accuracy: numberBetween(place.accuracy, 1, 100_000) ?? DEFAULT_ACCURACY }
}

/** What is invalid is dropped. */
export function normalizeEmulation(args: EmulateArgs): Emulation {
  // The set removes repeated names and keeps the order of the request. An unknown name then
  // matches nothing in the allowed list and disappears.
  const names = new Set(listOf(args.permissions).map(trimmed))
  return {
    geolocation: geolocationOf(args.geolocation),
    timezone: trimmed(args.timezone),
    locale: trimmed(args.locale),
    permissions: [...names].flatMap((name) => EMULATE_PERMISSIONS.filter((allowed) => allowed === name)),
  }
}
