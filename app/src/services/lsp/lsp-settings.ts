// The diagnostics settings. They are read at each use, so that an edit by hand takes effect at once.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'

export interface LspSettings {
  enabled: boolean
  /** For one diagnosis by a server or a checker. */
  timeoutMs: number
  cacheTtlMs: number
  maxFiles: number
  maxPerFile: number
  minSeverity: 'error' | 'warning'
}

const LSP_SETTINGS_DEFAULTS: Readonly<LspSettings> = {
  enabled: true,
  timeoutMs: 8000,
  cacheTtlMs: 30_000,
  maxFiles: 6,
  maxPerFile: 20,
  minSeverity: 'warning',
}

const settingsPath = (userDataPath: string) => join(userDataPath, 'lsp-settings.json')

/**
 * Fields that are absent or unusable keep the base's value, so a damaged or partial file still
 * yields complete settings. Number() also takes numeric text such as "5000", while 0, null and NaN
 * fall back to the base. Negative numbers pass through here.
 */
function laidOver(base: LspSettings, fields: Record<string, unknown>): LspSettings {
  // The default applies to undefined alone: a null gets past it and then counts as enabled, since
  // only false disables.
  const { enabled = base.enabled, timeoutMs, cacheTtlMs, maxFiles, maxPerFile, minSeverity } = fields
  return {
    enabled: enabled !== false,
    timeoutMs: Number(timeoutMs) || base.timeoutMs,
    cacheTtlMs: Number(cacheTtlMs) || base.cacheTtlMs,
    maxFiles: Number(maxFiles) || base.maxFiles,
    maxPerFile: Number(maxPerFile) || base.maxPerFile,
    minSeverity: (minSeverity ?? base.minSeverity) === 'error' ? 'error' : 'warning',
  }
}

export const loadLspSettings = (userDataPath: string) =>
  laidOver(LSP_SETTINGS_DEFAULTS, fieldsOf(readJsonFile(settingsPath(userDataPath))))

/**
 * Merges into what the file holds now, so fields left out of the partial survive, and returns what
 * was written.
 */
export function saveLspSettings(userDataPath: string, partial: Partial<LspSettings>): LspSettings {
  const next = laidOver(loadLspSettings(userDataPath), partial)
  // The floors apply only on saving; a smaller number typed into the file is loaded as it is. A
  // timeoutMs of 200 is stored as 1000, a maxFiles of -3 as 1, but a maxFiles of 0 has already
  // become the current value.
  const settings = {
    ...next,
    timeoutMs: Math.max(1000, next.timeoutMs),
    cacheTtlMs: Math.max(1000, next.cacheTtlMs),
    maxFiles: Math.max(1, next.maxFiles),
    maxPerFile: Math.max(1, next.maxPerFile),
  }
  mkdirSync(userDataPath, { recursive: true })
  atomicWriteFileSync(settingsPath(userDataPath), JSON.stringify(settings, null, 2))
  return settings
}

/** What one request may set otherwise than the settings do. */
export interface RequestLimits {
  maxFiles?: number
  maxPerFile?: number
  minSeverity?: string
  timeoutMs?: number
}

/**
 * A count of 0 in the request stands, whereas a timeoutMs of 0 or an empty minSeverity gives way
 * to the settings.
 */
export const limitsOf = (request: RequestLimits, settings: Required<RequestLimits>): Required<RequestLimits> => ({
  maxFiles: request.maxFiles ?? settings.maxFiles,
  maxPerFile: request.maxPerFile ?? settings.maxPerFile,
  minSeverity: request.minSeverity || settings.minSeverity,
  timeoutMs: request.timeoutMs || settings.timeoutMs,
})
