// Tells the main process where the view is to be seen: on the pane's viewport area, unless the pane is hidden or covered.
import { bridge } from '../../core/bridge.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { $ } from '../../ui/dom.ts'

const CHAT_MIN_WIDTH_PX = 360
const BROWSER_PANEL_MIN_PX = 320
const SPLITTER_PX = 8
const PANEL_WIDTH = '--artifacts-panel-width'
const BLOCKING_OVERLAY_SELECTOR =
  ':is(.settings-overlay, .worktree-apply-overlay, .skill-detail-overlay, .execute-overlay)'

let lastSent = ''

function viewportBounds() {
  const { x, y, width, height } = $('browser-viewport').getBoundingClientRect()
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) }
}

export function syncBrowserBounds() {
  const isSeen =
    isPaneVisible('browser') &&
    !document.querySelector(`${BLOCKING_OVERLAY_SELECTOR}:not([hidden], dialog:not([open]))`)
  const state = isSeen ? { open: true, bounds: viewportBounds() } : { open: false }
  const text = JSON.stringify(state)
  if (text === lastSent) return
  lastSent = text
  bridge.browserSetPanelState?.(state).catch(() => {}) // the view stays where it was
}

/** The narrower width is not stored. */
export function clampBrowserPanelWidthToChatMin() {
  const area = $('agent-main').offsetWidth
  if (area <= CHAT_MIN_WIDTH_PX + BROWSER_PANEL_MIN_PX + SPLITTER_PX) return
  const largest = ((area - CHAT_MIN_WIDTH_PX - SPLITTER_PX) / area) * 100
  const root = document.documentElement
  if (Number.parseFloat(getComputedStyle(root).getPropertyValue(PANEL_WIDTH)) > largest)
    root.style.setProperty(PANEL_WIDTH, `${Math.floor(largest)}%`)
}

/** A dialog is shown by an attribute, or is added to the body whole. The chat's output is not watched. */
function setupBlockingOverlayWatch() {
  const isOverlay = (node: Node) => node instanceof Element && node.matches(BLOCKING_OVERLAY_SELECTOR)
  function syncIfTouched(changes: MutationRecord[]) {
    const touched = changes.flatMap(({ target, addedNodes, removedNodes }) => [target, ...addedNodes, ...removedNodes])
    if (touched.some(isOverlay)) syncBrowserBounds()
  }
  new MutationObserver(syncIfTouched).observe(document.body, { attributeFilter: ['hidden', 'open'], subtree: true })
  new MutationObserver(syncIfTouched).observe(document.body, { childList: true })
}

/** The area never moves without changing its size, and does that in every frame of the panel's transitions. */
export function initViewPlace() {
  new ResizeObserver(syncBrowserBounds).observe($('browser-viewport'))
  setupBlockingOverlayWatch()
}
