// The system's window around a page, and what can be done with it through the browser alone, on any system.

import type { Target } from './browser/browser.ts'
import type { Session } from './browser/link.ts'
import type { ScreenInfo, WindowBounds } from './browser/protocol.ts'
import type { Size, WindowState } from './shell.ts'
import type { Grasp } from './wire.ts'

export type FrameState = Omit<WindowState, 'loading'>

export interface FrameOptions {
  minSize: Size
  shown: boolean
  /** Also tells what the user does through the window manager. */
  onChange(change: Partial<FrameState>): void
}

/** A system's adapter offers what it can; the rest is absent. */
export interface Frame {
  show(): void
  hide(): void
  minimise(): void
  setMaximised(maximised: boolean): void
  setOpacity?(opacity: number): void
  /** Only a window without decorations has it. Lasts until the pointer's button is released. */
  drag?(grasp: Grasp): void
  /** The page has a new size: for a frame that hears of no changes by itself. */
  refresh?(): void
}

/** Undefined where the browser is too old to tell. */
export async function primaryScreen(page: Session): Promise<ScreenInfo | undefined> {
  const answer = await page.send('Emulation.getScreenInfos').catch(() => null)
  return answer?.screenInfos.find(({ isPrimary }) => isPrimary)
}

/** The browser opens its window as large as it is told, also where the screen is smaller: the composer would lie below it. */
export async function fitWindow(root: Session, { id: targetId }: Target, screen: ScreenInfo) {
  const { availLeft, availTop, availWidth, availHeight } = screen
  const { windowId, bounds } = await root.send('Browser.getWindowForTarget', { targetId })
  const [width, height] = [Math.min(bounds.width, availWidth), Math.min(bounds.height, availHeight)]
  if (width === bounds.width && height === bounds.height) return
  const [left, top] = [availLeft + ((availWidth - width) >> 1), availTop + ((availHeight - height) >> 1)]
  await root.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
}

export function createBrowserFrame(
  root: Session,
  { id: targetId, session: page }: Target,
  options: FrameOptions,
): Frame {
  const { onChange } = options
  let maximised = false
  let queue: Promise<unknown> = Promise.resolve()

  function withWindow(use: (window: { windowId: number; bounds: WindowBounds }) => unknown) {
    queue = queue
      .then(() => root.send('Browser.getWindowForTarget', { targetId }))
      .then(use)
      .catch(() => {}) // the window has gone
  }

  function setState(windowState: WindowBounds['windowState']) {
    withWindow(async ({ windowId, bounds }) => {
      if (bounds.windowState === windowState) return
      // From one special state to another the browser goes only by way of the normal one.
      if (bounds.windowState !== 'normal' && windowState !== 'normal')
        await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
      await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    })
    refresh()
  }

  function refresh() {
    withWindow(({ bounds: { windowState } }) => {
      const minimised = windowState === 'minimized'
      if (!minimised) maximised = windowState === 'maximized'
      onChange({ shown: true, minimised, maximised, focused: !minimised })
    })
  }

  const minimise = () => setState('minimized')
  if (options.shown) refresh()
  else minimise()

  return {
    show() {
      setState(maximised ? 'maximized' : 'normal')
      page.tell('Page.bringToFront')
    },
    hide: minimise,
    minimise,
    setMaximised: (wanted) => setState(wanted ? 'maximized' : 'normal'),
    refresh,
  }
}
