// What the title bar and the About tab say of an update's state.

import type { UpdateUiState } from '../../../bridge/channels/updates.ts'
import { clampNumber } from '../../../foundation/base/clamp.ts'
import { fmtBar, fmtBytes } from '../../ui/format.ts'
import { shownReport, t } from '../../ui/i18n.ts'

/**
 * Turns an update state into words without touching the page or keeping anything. The title bar
 * gets a short text with a tooltip, or null; the About tab gets a sentence for each phase. Both
 * draw on the same helpers for sizes and reported messages.
 */
const UPDATE_BAR_WIDTH = 14

const statusOf = ({ message = '' }: UpdateUiState) => shownReport(message)

/**
 * Empty as long as either number is missing or zero, so that callers can fall back to something
 * else with `||`.
 */
const sizesOf = ({ transferred, total }: UpdateUiState) =>
  transferred && total ? `${fmtBytes(transferred)} / ${fmtBytes(total)}` : ''

/**
 * Only an installation can be without a measure; a download lacking a percentage still goes to
 * `fmtBar`.
 */
export const isIndeterminate = ({ phase, percent }: UpdateUiState) =>
  phase === 'installing' && !Number.isFinite(percent)

function progressLine(state: UpdateUiState) {
  const bar = isIndeterminate(state) ? `${'▒'.repeat(UPDATE_BAR_WIDTH)} …` : fmtBar(state.percent)
  // While downloading, sizes win over the version: without them, version 1.2.0 gives "· v1.2.0",
  // and with neither the bar stands alone.
  const suffix =
    state.phase === 'installing' ? statusOf(state) : sizesOf(state) || (state.version && `v${state.version}`)
  return suffix ? `update: ${bar} · ${suffix}` : `update: ${bar}`
}

/** Null while there is nothing to say: a flash at every periodic check would be noise. */
export function titlebarUpdateTexts(state: UpdateUiState): { text: string; tooltip: string } | null {
  const { phase, version } = state
  if (phase === 'downloading' || phase === 'installing') {
    const text = progressLine(state)
    return { text, tooltip: text }
  }
  if (phase === 'ready')
    return { text: 'update', tooltip: version ? t('update_bar_ready', version) : t('update_bar_ready_plain') }
  if (phase !== 'error') return null
  const detail = statusOf(state) || t('update_bar_error')
  return { text: t('update_bar_failed'), tooltip: `${detail}\n${t('update_bar_see')}` }
}

function downloadLabel(state: UpdateUiState) {
  const { version, percent } = state
  const share = Number.isFinite(percent) ? `${Math.round(clampNumber(percent, 0, 100, 0))}%` : ''
  const sizes = sizesOf(state) && t('update_sizes', sizesOf(state))
  // For version 1.2.0 at 41.6 percent without sizes, the English text is "Downloading v1.2.0…
  // 42%". With no share and no sizes the pattern ends in a blank, which the trim removes.
  return t('update_downloading', version ? ` v${version}` : '', share + sizes).trim()
}

export function aboutUpdateLabel(state: UpdateUiState): string {
  switch (state.phase) {
    case 'checking':
      return t('update_checking')
    case 'downloading':
      return downloadLabel(state)
    case 'ready':
      return t('update_ready', state.version ? `v${state.version} ` : '')
    case 'installing':
      return t('update_installing')
    case 'error':
      return t('update_failed', statusOf(state) || t('update_unknown_error'))
    case 'idle':
      // An idle state may carry a message, which then replaces "up to date". A state with no phase
      // at all falls to the default, "not checked yet".
      return statusOf(state) || t('update_newest')
    default:
      return t('update_unchecked')
  }
}
