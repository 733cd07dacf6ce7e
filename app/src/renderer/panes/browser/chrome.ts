// What the pane says about the shown page: its address, the status badge and the viewport chip.
import type { ViewStatePush } from '../../../services/browser/view/controller.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

const BADGE_TITLE_LENGTH = 12

/** The engine pushes all of it; the answer to a navigation has only a part. */
export type ChromeState = Partial<Omit<ViewStatePush, 'engine'>> & { engine?: string }

let shown: ChromeState = {}
/** A server on an SSH host is loaded through a local port, and shown under the address that was asked for. */
let browserPreviewAlias = { tunnel: '', display: '' }

export const urlInput = () => $<HTMLInputElement>('browser-url-input')

export function setPreviewAlias(tunnel = '', display = '') {
  browserPreviewAlias = { tunnel, display }
}

export function browserDisplayUrl(address = '') {
  const { tunnel, display } = browserPreviewAlias
  return tunnel && display && address.startsWith(tunnel) ? display + address.slice(tunnel.length) : address
}

function badgeOf({ loading, renderHealth, loadError, engine, title }: ChromeState): { text: string; problem?: string } {
  if (loading) return { text: t('browser_loading') }
  if (renderHealth?.likelyBlank) return { text: t('browser_blank'), problem: t('browser_blank_tip') }
  if (loadError?.errorDescription) return { text: t('browser_load_failed'), problem: loadError.errorDescription }
  if (engine === 'playwright') return { text: 'Playwright' }
  return { text: [...(title ?? '')].slice(0, BADGE_TITLE_LENGTH).join('') || t('browser_ready') }
}

export function drawChrome() {
  const { text, problem = '' } = badgeOf(shown)
  const badge = $('browser-status')
  setTextIfChanged(badge, text)
  badge.title = problem
  badge.classList.toggle('is-problem', problem !== '')
  badge.classList.toggle('is-plain', !problem && !shown.loading && shown.engine !== 'playwright')

  const { viewport } = shown
  const size = `${viewport?.width}×${viewport?.height}`
  const chip = $('browser-viewport-chip')
  chip.hidden = !viewport
  if (!viewport) return
  setTextIfChanged(chip, t('browser_viewport', size))
  chip.title = t('browser_viewport_tip', size)
}

export function showViewport(viewport: ChromeState['viewport']) {
  shown = { ...shown, viewport }
  drawChrome()
}

/** What the user types is never overwritten. */
export function updateBrowserChrome(state: ChromeState) {
  shown = { viewport: shown.viewport, ...state }
  if (state.url && document.activeElement !== urlInput()) urlInput().value = browserDisplayUrl(state.url)
  drawChrome()
}
