// The window's warnings about a model connection that breaks or keeps failing. All sessions share their clock and count.

import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { supplierDisplayName } from '../../models/model-lookups.ts'
import { settings } from '../../models/settings-store.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { describeApiHost } from './model-errors.ts'
import { isUserAbortError } from './user-abort.ts'

const LLM_RECONNECT_TOAST_MIN_INTERVAL_MS = 45_000
const MAX_HINTS = 4

let consecutiveFailures = 0
/**
 * Zero lies so far in the past that the next toast is due at once.
 */
let lastReconnectToastAt = 0

/**
 * Never below 1, so a wait of 200 ms is not announced as 0 seconds.
 */
export const waitSeconds = (ms: number) => Math.max(1, Math.round(ms / 1000))
/**
 * Rounds up: 61,000 ms gives 2, and any positive remainder gives at least 1.
 */
export const remainingMinutes = (ms: number) => Math.ceil(ms / 60_000)

export function maybeShowLlmReconnectToast(title: string, body: string, { force = false } = {}): boolean {
  if (!force && Date.now() - lastReconnectToastAt < LLM_RECONNECT_TOAST_MIN_INTERVAL_MS) return false
  // A forced toast restarts the interval too, so the unforced one right after it stays silent.
  lastReconnectToastAt = Date.now()
  showAgentToast(title, body, { variant: 'warn' })
  return true
}

/** Configured endpoints on other hosts than the given one. */
function listAlternateModelHints(currentBaseUrl: string): string[] {
  const endpoints = [
    ...settings.customModels.map(({ name, baseUrl }) => ({ label: trimmed(name), baseUrl })),
    ...settings.modelSuppliers.map((row) => ({
      label: t('turn_supplier', supplierDisplayName(row)),
      baseUrl: row.baseUrl,
    })),
    { label: settings.textModel || t('turn_text_model'), baseUrl: settings.baseUrl },
  ]
  // Starts with the failing host, so that no endpoint on it is suggested. Each further host is
  // listed once, under the first usable label: custom models come before suppliers, and the main
  // text model comes last.
  const seen = new Set([describeApiHost(currentBaseUrl).toLowerCase()])
  const hints: string[] = []
  for (const { label, baseUrl } of endpoints) {
    const host = describeApiHost(baseUrl)
    // An entry without a label or address is skipped before its host is marked, so a later entry
    // can still name that host.
    if (!label || !trimmed(baseUrl) || seen.has(host.toLowerCase())) continue
    seen.add(host.toLowerCase())
    hints.push(t('with_remark', label, host))
  }
  return hints.slice(0, MAX_HINTS)
}

export function noteLlmFailure(error: unknown, baseUrl: string) {
  // The order matters: a stop by the user returns before the increment and leaves the count alone.
  // The first real failure is counted silently; the second shows the toast with the number 2, as
  // does each one after it until a success.
  if (isUserAbortError(error) || ++consecutiveFailures < 2) return
  const hints = listAlternateModelHints(baseUrl)
  const advice = hints.length ? t('turn_try_others', hints.join(t('list_separator'))) : t('turn_test_model')
  showAgentToast(t('turn_unsteady'), t('turn_failures_in_a_row', consecutiveFailures, advice), { variant: 'warn' })
}

export function noteLlmSuccess() {
  consecutiveFailures = 0
  // Resetting the clock lets the next broken connection be announced without delay.
  lastReconnectToastAt = 0
}
