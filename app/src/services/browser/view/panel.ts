// The browser pane as the window's page reports it. Only that page opens it: the engine can but ask.
import { setTimeout as sleep } from 'node:timers/promises'
import { fieldsOf, isRecord } from '../../../foundation/base/unknown-value.ts'
import type { AppWindow, Rect } from '../../shell/shell.ts'
import type { View } from '../../shell/views/view.ts'
import { numberOr } from '../call-args.ts'

const LEAST_SIDE = 8
const SURFACE_WAIT_MS = 1800
const SURFACE_POLL_MS = 80

export interface PanelState {
  open?: boolean
  bounds?: Rect
}

export interface PanelDeps {
  getMainWindow(): AppWindow | null | undefined
  shownView(): View | undefined
  onToggled(open: boolean): void
}

export type Panel = ReturnType<typeof createPanel>

function rectOf(given: unknown, read: (side: number) => number): Rect {
  const side = (name: keyof Rect) => read(numberOr(fieldsOf(given)[name], 0))
  return { x: side('x'), y: side('y'), width: side('width'), height: side('height') }
}

export function createPanel({ getMainWindow, shownView, onToggled }: PanelDeps) {
  let panelOpen = false
  let bounds: Rect | null = null
  let placed: View | undefined
  /** It was asked for in vain, since the user works in another pane. Nobody waits for it again until something changes. */
  let staysAway = false

  const hasRoom = () => panelOpen && bounds !== null && Math.min(bounds.width, bounds.height) >= LEAST_SIDE
  const hasPaintableSurface = () => hasRoom() && shownView() !== undefined

  /** The window shows one view at a time. */
  function applyBounds() {
    const view = shownView()
    if (placed !== view) placed?.display.place(null)
    placed = view
    view?.display.place(hasRoom() ? rectOf(bounds, (side) => Math.max(0, Math.round(side))) : null)
  }

  /** It opens only with a rectangle: at the last one it would cover whatever pane is there now. */
  function setPanelState(state: PanelState) {
    const wasOpen = panelOpen
    staysAway = false
    if (isRecord(state.bounds)) bounds = rectOf(state.bounds, Number)
    if (state.open === false || (state.open && isRecord(state.bounds))) panelOpen = state.open
    applyBounds()
    if (panelOpen !== wasOpen) onToggled(panelOpen)
    return { ok: true as const, panelOpen }
  }

  const requestAutoOpenPanel = () => void getMainWindow()?.page?.send('browser:auto-open')

  /** So that the user sees what is done, and the page does not change its size between a measurement and a click. */
  async function ensurePaintableSurface() {
    const window = getMainWindow()
    if (window?.state.minimised) window.show()
    requestAutoOpenPanel()
    for (let waited = 0; window?.page && !hasRoom() && !staysAway; waited += SURFACE_POLL_MS) {
      await sleep(SURFACE_POLL_MS)
      staysAway = waited >= SURFACE_WAIT_MS
    }
    await shownView()?.display.atRest()
  }

  return {
    state: () => ({ panelOpen, bounds }),
    setPanelState,
    applyBounds,
    hasPaintableSurface,
    requestAutoOpenPanel,
    ensurePaintableSurface,
  }
}
