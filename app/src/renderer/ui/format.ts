// Every time, size and progress text that the window shows. A missing or unusable value gives the empty text.

import { clamp } from '../../foundation/base/clamp.ts'
import { MINUTE_MS } from '../../foundation/base/durations.ts'
import { t } from './i18n.ts'

/**
 * Turns times, percentages, byte counts and remote paths into short display text, reading the
 * language table only for relative phrases. The clock and date functions pass through one parser
 * that turns falsy or unparsable input into null, which they show as the empty text. The two
 * relative-time functions parse for themselves and round differently, so the same instant can read
 * differently in each. Nothing is kept between calls.
 */
type Time = number | string | null | undefined

const DEFAULT_BAR_WIDTH = 14

export const fmtPad2 = (value: number) => String(value).padStart(2, '0')

/**
 * Zero counts as missing here, because the test is for a falsy value and not only for null.
 */
function dateOf(time: Time) {
  const date = time ? new Date(time) : null
  return date && !Number.isNaN(date.getTime()) ? date : null
}

/** 09:15 */
export function fmtClock(time: Time) {
  const date = dateOf(time)
  return date ? `${fmtPad2(date.getHours())}:${fmtPad2(date.getMinutes())}` : ''
}

const monthDay = (date: Date) => `${fmtPad2(date.getMonth() + 1)}-${fmtPad2(date.getDate())}`

/** 03-14 14:35 */
export function fmtMonthDayClock(time: Time) {
  const date = dateOf(time)
  return date ? `${monthDay(date)} ${fmtClock(time)}` : ''
}

export const fmtDateTime = (time: Time) => dateOf(time)?.toLocaleString() ?? ''

/** 5m, 2h, 3d, then the date. Each unit rounds the rounded one before it. */
export function fmtRelShort(time: Time) {
  // Null becomes 0, the epoch, and so ends as a date; only undefined or an unparsable time gives
  // the empty text.
  const date = new Date(time === undefined ? Number.NaN : (time ?? 0))
  if (Number.isNaN(date.getTime())) return ''
  // A future time gives a negative count and therefore reads as "now".
  const minutes = Math.round((Date.now() - date.getTime()) / MINUTE_MS)
  if (minutes < 1) return t('history_time_now')
  if (minutes < 60) return `${minutes}m`
  // 90 minutes round to 2h, and 1410 minutes (23.5 hours) round to 24 hours and so show as 1d.
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${hours}h`
  const days = Math.round(hours / 24)
  if (days < 7) return `${days}d`
  const day = `${date.getMonth() + 1}/${date.getDate()}`
  return date.getFullYear() === new Date().getFullYear() ? day : `${date.getFullYear()}/${day}`
}

export interface RelativeTimeOptions {
  /** 'date': after a week, the date stands in place of the count of days. */
  fallback?: 'date' | 'none'
  /** So that all rows of one list are measured from the same instant. */
  now?: number
  empty?: string
}

export function fmtRelAgo(time: number | null | undefined, options: RelativeTimeOptions = {}) {
  const { fallback, now, empty = '' } = options
  if (!time) return empty
  // Rounded down at each step, unlike fmtRelShort: 119 minutes is still 1 hour.
  const minutes = Math.floor(((now || Date.now()) - time) / MINUTE_MS)
  if (minutes < 1) return t('ago_now')
  if (minutes < 60) return t('ago_minutes', minutes)
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return t('ago_hours', hours)
  const days = Math.floor(hours / 24)
  if (fallback !== 'date' || days < 7) return t('ago_days', days)
  const date = new Date(time)
  return `${date.getFullYear()}-${monthDay(date)}`
}

/** ██████▒▒▒▒▒▒▒▒ 40% */
export function fmtBar(percent: number | null | undefined, width?: number) {
  const cells = Math.max(1, Math.round(width || DEFAULT_BAR_WIDTH))
  // Clamping keeps `filled` between 0 and `cells`; `repeat` throws on a negative count.
  const shown = clamp(Math.round(percent || 0), 0, 100)
  // For 40% of 14 cells, 5.6 rounds to 6 filled, which leaves 8 light ones.
  const filled = Math.round((shown * cells) / 100)
  return `${'█'.repeat(filled)}${'▒'.repeat(cells - filled)} ${shown}%`
}

export function fmtBytes(count: number | null | undefined) {
  // Undefined becomes NaN and gives the empty text, while null becomes 0 and gives "0 B".
  const bytes = Number(count)
  if (!Number.isFinite(bytes) || bytes < 0) return ''
  if (bytes < 1024) return `${Math.round(bytes)} B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`
  if (bytes < 1024 ** 3) return `${(bytes / 1024 ** 2).toFixed(1)} MB`
  return `${(bytes / 1024 ** 3).toFixed(2)} GB`
}

export function parentRemotePath(remotePath = '/') {
  // Dropping empty segments ignores doubled and trailing slashes: "/a/b/" gives "/a", and "/"
  // stays "/".
  return `/${remotePath.split('/').filter(Boolean).slice(0, -1).join('/')}`
}
