// A window of the program. It outlives its page, its frame and even its browser: what it was set to is set again.

import { EventEmitter, once } from 'node:events'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { Browser } from './browser/browser.ts'
import type { Session } from './browser/link.ts'
import type { Channels } from './channels.ts'
import type { Content } from './content.ts'
import { listFolder, makeFolder } from './folders.ts'
import { createBrowserFrame, type Frame, type FrameState, fitWindow, primaryScreen } from './frame.ts'
import { hostPage, type PageHost } from './page-host.ts'
import { watchPage } from './page-watch.ts'
import type { Platform } from './platform.ts'
import type {
  AppWindow,
  MessageBox,
  ShellOptions,
  ViewScreen,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './shell.ts'
import { ORIGIN } from './wire.ts'

/** A window is seen without its page only when that takes longer. */
const REVEAL_WAIT_MS = 2000

export interface AppWindowDeps {
  channels: Channels
  content: Content
  log: ShellOptions['log']
  windowless: boolean
  platform: Platform
}

/** What the window consists of in one browser. */
interface Body {
  root: Session
  session: Session
  host: PageHost
  watch: ReturnType<typeof watchPage>
  /**
   * Missing until `open` has the frame, while the page may already call the host methods: hence
   * the optional calls on `own.frame`.
   */
  frame?: Frame
}

/** Loaded at first use: whatever this module imports delays the browser's start. */
async function openLink(url: string) {
  const { openExternalUrl } = await import('../commands/open-url.ts')
  await openExternalUrl(url)
}

/**
 * `state` holds what the frame and the page report, `wanted` what was asked for. Both outlive
 * `release`, so `open` can be called again with a new browser and puts the wishes onto it. Without
 * a `body`, some methods of `window` only note the wish, others do nothing or throw.
 */
export function createAppWindow(options: WindowOptions, deps: AppWindowDeps) {
  const { channels, content, log, windowless, platform } = deps
  const events = new EventEmitter<WindowEvents>()
  const state: WindowState = { shown: false, minimised: false, maximised: false, focused: true, loading: true }
  const wanted = { shown: options.shown, opacity: 1, zoom: 1 }
  // Settled by the first `open` that gets as far as the screen. A promise takes no second value,
  // so later browsers don't change it.
  const scaleFactor = Promise.withResolvers<number>()
  let body: Body | null = null
  let reloading = false
  let lastBox = 0

  function takeFrameState(change: Partial<FrameState>) {
    // The change goes into the same `state` object that `window` hands out, so the old values must
    // be copied first.
    const before = { ...state }
    Object.assign(state, change)
    const isInView = ({ shown, minimised }: FrameState) => shown && !minimised
    if (state.maximised !== before.maximised || state.focused !== before.focused) setUpWorld().catch(() => {})
    if (state.maximised !== before.maximised) events.emit('maximisedChanged', state.maximised)
    // Only the step into view counts: with `shown` true, `minimised` going from true to false
    // emits `shown`, while a window that is shown minimised emits nothing yet. `wanted` follows,
    // so that a window brought back from outside is also shown in the next browser.
    if (isInView(state) && !isInView(before)) {
      wanted.shown = true
      events.emit('shown')
    }
  }

  // Sends the whole set each time, so whoever changes one value need not know the others. Without
  // a world it does nothing, and `onWorld` makes up for that. `frameless` is false until the frame
  // is there, so `open` calls it once more after that.
  async function setUpWorld() {
    const frameless = Boolean(body?.frame?.drag)
    await body?.host.world?.call('setUp', {
      frameless,
      maximised: state.maximised,
      focused: state.focused,
      guardClose: !windowless,
      zoom: wanted.zoom,
    })
  }

  function requireWorld() {
    const world = body?.host.world
    if (!world) throw new Error('窗口尚未就绪')
    return world
  }

  async function open(browser: Browser) {
    const { root } = browser
    const frameOptions = { minSize: options.minSize, shown: wanted.shown, onChange: takeFrameState }
    // Read before the first wait, as reports of the new frame may overwrite it through
    // `takeFrameState`. `release` resets only `shown`, so this is still the value from the last
    // browser.
    const wasMaximised = state.maximised
    const takeOwnFrame = await platform.expectWindow(browser, frameOptions)
    const target = await browser.page()
    const { session } = target
    const watch = watchPage(root, session, () => !state.loading && events.emit('hung'))
    const host = hostPage(target, {
      channels,
      content,
      options,
      hostMethods: {
        editMenu: options.editMenu,
        edit: (action) => session.tell('Input.dispatchKeyEvent', { type: 'keyDown', commands: [action] }),
        drag: (grasp) => own.frame?.drag?.(grasp),
        resized: () => own.frame?.refresh?.(),
        openLink: (url) => void openLink(url).catch((error) => log.warn(`打开链接失败: ${messageOf(error)}`)),
        viewInput: (input) => void events.emit('viewInput', input),
        listFolder,
        makeFolder,
      },
      onLoading() {
        state.loading = true
      },
      onWorld: () => void setUpWorld().catch(() => {}), // the next document is set up in its turn
      onLoaded() {
        state.loading = reloading = false
        watch.pageLoaded()
        events.emit('loaded')
      },
    })
    // The rest of `open` works on `own`, as `release` may set `body` to null during any wait
    // below. `drag` and `resized` above use it too, and must not run before this line.
    const own: Body = { root, session, host, watch }
    body = own

    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (targetId !== target.id) return
      host.endDocument()
      events.emit('crashed', { reason: status === 'normal' ? 'clean-exit' : status, exitCode: errorCode })
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      // True only after our own `reload`, which may proceed. Any other attempt to leave is
      // declined, and `closing` is emitted instead. It is read now because `onLoaded` may clear
      // `reloading` before the command is answered.
      const accept = reloading
      // Only afterwards: while it asks, the browser brings its window forward.
      session.send('Page.handleJavaScriptDialog', { accept }).then(
        () => accept || events.emit('closing'),
        () => {},
      )
    })

    const screen = await primaryScreen(session)
    scaleFactor.resolve(screen?.devicePixelRatio ?? 1)
    if (screen) await fitWindow(root, target, screen).catch(() => {}) // it is no less usable than before
    own.frame = (await takeOwnFrame?.(screen)) ?? createBrowserFrame(root, target, frameOptions)
    // `show` or `hide` may have been called during the waits above, when there was no frame to
    // obey. If the frame was ordered with `shown` false and `show()` came since, `wanted.shown` is
    // true and the frame is shown here.
    if (wanted.shown !== frameOptions.shown) own.frame[wanted.shown ? 'show' : 'hide']()
    if (wasMaximised && wanted.shown) own.frame.setMaximised(true)
    setUpWorld().catch(() => {})
    // A `loaded` that has already fired doesn't come again: without the check, the wait would last
    // the full 2000 ms.
    if (state.loading) await withTimeout(once(events, 'loaded'), REVEAL_WAIT_MS, { mode: 'null' })
    own.frame.setOpacity?.(wanted.opacity)
  }

  /** Lets go of a browser that has ended, or is about to. */
  function release() {
    // `body` is emptied first, so that whatever the two calls below set off finds no page.
    // Clearing `shown` lets the next browser's frame emit `shown` again.
    const released = body
    body = null
    state.shown = false
    released?.watch.stop()
    released?.host.endDocument()
  }

  async function readClipboard() {
    const world = requireWorld()
    const permit = (setting: 'granted' | 'denied') =>
      body?.root.send('Browser.setPermission', { origin: ORIGIN, permission: { name: 'clipboard-read' }, setting })
    await permit('granted')
    // Reading is permitted for this one call: `finally` withdraws the permission even when the
    // page fails, and the items are handed on only after that.
    const items = await world.call('readClipboard').finally(() => permit('denied'))
    return items.map((item) =>
      Object.fromEntries(Object.entries(item).map(([type, base64]) => [type, Buffer.from(base64, 'base64')])),
    )
  }

  async function ask(box: MessageBox, stop?: AbortSignal) {
    const world = requireWorld()
    const id = ++lastBox
    const withdraw = () => void world.call('withdraw', id).catch(() => {})
    // A signal that has already fired sends no further `abort`, so nothing would withdraw the box.
    // It is answered with `cancel` unasked.
    if (stop?.aborted) return box.cancel
    stop?.addEventListener('abort', withdraw)
    return world.call('ask', box, id).finally(() => stop?.removeEventListener('abort', withdraw))
  }

  const ignore = () => {} // the page has gone, and the next one places the view anew
  const viewScreen: ViewScreen = {
    place: (at) => void body?.host.world?.call('placeView', at).catch(ignore),
    paint: async (picture) => body?.host.world?.call('paintView', picture).catch(ignore),
    setCursor: (cursor) => void body?.host.world?.call('setViewCursor', cursor).catch(ignore),
    writeClipboard: (text) => void body?.host.world?.call('writeClipboard', text).catch(ignore),
  }

  const window: AppWindow = {
    state,
    viewScreen,
    get page() {
      return body?.host.page ?? null
    },
    on<E extends keyof WindowEvents>(event: E, listener: (...details: WindowEvents[E]) => void) {
      const emitter: EventEmitter = events
      emitter.on(event, listener)
      return () => void emitter.off(event, listener)
    },
    show() {
      wanted.shown = true
      body?.frame?.show()
    },
    hide() {
      wanted.shown = false
      body?.frame?.hide()
    },
    minimise: () => body?.frame?.minimise(),
    setMaximised: (maximised) => body?.frame?.setMaximised(maximised),
    setOpacity(opacity) {
      wanted.opacity = opacity
      body?.frame?.setOpacity?.(opacity)
    },
    setZoom(factor) {
      wanted.zoom = factor
      return setUpWorld()
    },
    async reload() {
      // Set before the command goes out: the `beforeunload` question can arrive ahead of the
      // answer.
      reloading = true
      await body?.session.send('Page.reload', { ignoreCache: true })
    },
    async answers(waitMs) {
      // A refused command becomes `'gone'`, which is not null, so only silence yields false. With
      // a `waitMs` of 500, a reply after 20 ms gives true, and a page too busy to reply gives
      // false.
      const answer = body?.session.send('Runtime.evaluate', { expression: '1' }).catch(() => 'gone')
      return (await withTimeout(answer, waitMs, { mode: 'null' })) !== null
    },
    endPage: () => body?.session.tell('Page.crash'),
    repaint: async () => requireWorld().call('repaint'),
    // A page that goes away takes its boxes with it.
    ask: (box, stop) => ask(box, stop).catch(() => box.cancel),
    pick: async (what) => requireWorld().call('pick', what),
    readClipboard,
    readStored: async (key) => requireWorld().call('readStored', key),
    scaleFactor: () => scaleFactor.promise,
    processFigures: () => body?.watch.figures() ?? null,
  }

  return { window, open, release }
}
