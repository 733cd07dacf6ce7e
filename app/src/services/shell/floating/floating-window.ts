// Joins a hidden page of the browser to the system's window that shows it.
import type { Browser } from '../browser/browser.ts'
import type { Session } from '../browser/link.ts'
import { createChannels } from '../channels.ts'
import type { Content } from '../content.ts'
import { hostPage } from '../page-host.ts'
import type { Rect, ShellOptions } from '../shell.ts'
import type { FloatingOptions, FloatingWindow, OpenSurface, PointerNews } from './floating.ts'
import { PICTURE_CHANNEL, type PictureMessage, POINTER_CHANNEL, unpackPicture } from './floating-wire.ts'

/** The browser hears of a changed display when we do, and is asked once it has taken that in. */
const DISPLAYS_SETTLE_MS = 700

export interface FloatingDeps {
  browser: Browser
  content: Content
  openSurface: OpenSurface
  log: ShellOptions['log']
}

/** No displays where the browser is too old to tell. */
async function readDisplays(page: Session) {
  const answer = await page.send('Emulation.getScreenInfos').catch(() => null)
  // The primary display comes first, and its scale then serves for all displays. Without an answer
  // the scale is 1 and there are no work areas.
  const screens = answer?.screenInfos.toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary)) ?? []
  return {
    scale: screens[0]?.devicePixelRatio ?? 1,
    workAreas: screens.map((s) => ({ x: s.availLeft, y: s.availTop, width: s.availWidth, height: s.availHeight })),
  }
}

/**
 * Displays are read first because `firstBounds` and the surface's pixels depend on them. `bounds`
 * stays in device-independent pixels throughout; only `inPixels` and `onPointer` convert.
 */
export async function openFloatingWindow(options: FloatingOptions, deps: FloatingDeps): Promise<FloatingWindow> {
  const { browser, content, openSurface, log } = deps
  const { session: mainPage } = await browser.page() // a hidden page knows of no display
  let displays = await readDisplays(mainPage)
  let bounds = options.firstBounds(displays.workAreas)
  let settling: NodeJS.Timeout | undefined
  let closed = false

  // Each length is rounded by itself: at a scale of 1.5, x 100 and width 33 become 150 and 50.
  function inPixels({ x, y, width, height }: Rect): Rect {
    const pixels = (length: number) => Math.round(length * displays.scale)
    return { x: pixels(x), y: pixels(y), width: pixels(width), height: pixels(height) }
  }

  // The way back from `inPixels`: at a scale of 1.5, pixel 300 is 200 on the screen, and with the
  // window at 150 the page gets a `clientX` of 50.
  function onPointer(news: PointerNews) {
    const [x, y] = [news.x / displays.scale, news.y / displays.scale]
    host.page?.send(POINTER_CHANNEL, { ...news, x, y, clientX: x - bounds.x, clientY: y - bounds.y })
  }

  // Each further change restarts the wait, so a burst of them leads to one reading.
  function onDisplaysChanged() {
    clearTimeout(settling)
    settling = setTimeout(async () => {
      displays = await readDisplays(mainPage)
      // Closing may happen during the reading, when clearing the timer no longer helps. With no
      // display reported the window stays where it is.
      if (closed || !displays.workAreas.length) return
      surface.place(inPixels(bounds))
      // The scale may have changed although the bounds did not, so the page is sized again in any
      // case.
      sizePage()
      options.onDisplaysChanged()
    }, DISPLAYS_SETTLE_MS)
  }

  // The page exists before its window, so a failure to open the surface has to close it, or it
  // would go on running unseen.
  const target = await browser.hiddenPage()
  const closePage = () => browser.root.tell('Target.closeTarget', { targetId: target.id })
  const surface = await openSurface({
    title: options.title,
    bounds: inPixels(bounds),
    onPointer,
    onDisplaysChanged,
  }).catch((error) => {
    closePage()
    throw error
  })

  function sizePage() {
    const metrics = { width: bounds.width, height: bounds.height, deviceScaleFactor: displays.scale, mobile: false }
    target.session.tell('Emulation.setDeviceMetricsOverride', metrics)
  }

  // Pictures already under way may arrive after the surface has been closed.
  function paint(picture: PictureMessage) {
    if (closed) return
    surface.setCursor(picture.cursor)
    surface.paint(unpackPicture(picture))
  }

  // The flag is set before anything is torn down, so a second call does nothing and the later end
  // of the browser is not reported as a loss.
  function close() {
    if (closed) return
    closed = true
    clearTimeout(settling)
    host.endDocument()
    surface.close()
    closePage()
  }

  function lose(what: 'page' | 'browser') {
    if (closed) return
    close()
    options.onLost(what)
  }

  // These channels belong to this window alone: its page reaches the given handlers and the
  // picture channel, nothing of the main window's. A given handler under the picture channel's
  // name makes `handle` throw.
  const channels = createChannels(log)
  for (const [channel, handler] of Object.entries(options.handlers)) channels.handle(channel, handler)
  channels.handle(PICTURE_CHANNEL, (_page, picture) => paint(picture as PictureMessage))
  // Sized before it is hosted, so that the page is not first laid out at another size.
  sizePage()
  const host = hostPage(target, { channels, content, options })
  target.session.on('Inspector.targetCrashed', () => lose('page'))
  void browser.ended.then(() => lose('browser'))

  return {
    get page() {
      return host.page
    },
    get bounds() {
      return bounds
    },
    get workAreas() {
      return displays.workAreas
    },
    // A mere move leaves the page alone. The object is kept, not copied: a caller that alters it
    // and passes it again would hide the change of size.
    setBounds(wanted) {
      const resized = wanted.width !== bounds.width || wanted.height !== bounds.height
      bounds = wanted
      surface.place(inPixels(bounds))
      if (resized) sizePage()
    },
    show: surface.show,
    setClickThrough: surface.setClickThrough,
    close,
  }
}
